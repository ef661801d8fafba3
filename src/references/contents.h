// What a data file holds of a scene that others show, shapes aside: all that has to be read when it is opened. What there is of
// many stands in columns.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/fields.h"
#include "base/uuid.h"
#include "references/conversion.h"
#include "scene/layers/table.h"
#include "scene/records.h"

namespace qxOS {
struct FileStatus;
}

namespace qxDMD {

/// Programs and files know these numbers.
enum class RefKind : uint8_t { Curve, Surface, Shell, Mesh, Group };

/// Whether a layer shows its objects as they are, or reflected, or both. Programs and files know these numbers.
enum class RefSymmetry : int32_t { None = 1, ReflectionOnly = 2, Both = 3 };

struct RefLayerData {
    std::string name;
    int32_t number = 0;   ///< in its scene
    int32_t folder = -1;  ///< its place among the layers, before this one; -1 at the top level
    bool isFolder = false;
    bool isVisible = true;
    bool hasColour = false;
    LayerColour colour{};
    RefSymmetry symmetry = RefSymmetry::None;
    LayerPlane plane;
};

/// The shaders that objects wear, and how they look in diagnostic shading.
struct RefLook {
    std::vector<std::string> shaders;  ///< by name; from the layer on top down
    std::string combined;              ///< the layered or switch shader that they came through
    bool hasDiagnosis = false;
    /// Red, green, blue, alpha; transparency; specularity
    std::array<float, 6> diagnosis = {0.8F, 0.8F, 0.8F, 1, 0, 0.1F};
    bool operator==(const RefLook&) const = default;
};

struct RefTransform : DagTransform {
    bool operator==(const RefTransform&) const = default;
};

struct RefColour {
    bool isSet = false;
    LayerColour rgba{};
    bool operator==(const RefColour&) const = default;
};

/// Of a layer that isn't as its own scene has it.
struct RefLayerSettings {
    int32_t number = 0;     ///< of the layer in its scene
    std::string sceneName;  ///< its name there: when the data is made anew, that one counts
    std::string name;
    bool isVisible = true;
    bool hasOwnColour = false;  ///< in place of the one in its scene
    RefColour colour;
    RefSymmetry symmetry = RefSymmetry::None;
    bool isGone = false;
    bool operator==(const RefLayerSettings&) const = default;
};

/// What an object wears that doesn't look as in its own scene.
struct RefWorn {
    uint32_t object = 0;
    RefLook look;
    std::array<uint32_t, 4> scene{};  ///< the data that have its shaders; zero: those that tell of it
    bool operator==(const RefWorn&) const = default;
};

/// How a scene shows another one, before the user changes it here.
struct RefShownAs {
    bool isVisible = true;
    RefColour colour;
    RefTransform transform;
    std::vector<RefLayerSettings> layers;  ///< by number
    std::vector<uint64_t> goneObjects;     ///< a bit for each; those behind the last are there
    std::vector<RefWorn> worn;             ///< by object
};

/// By what layers and objects are found again when data are made anew: all numbers may be others then.
struct RefLandmarks {
    // For each layer
    std::vector<int32_t> layers;  ///< its number
    std::vector<std::string> layerNames;
    // For each object that some placement has changed
    std::vector<uint32_t> objects;  ///< its place in the data
    std::vector<std::string> objectNames;
    std::vector<uint32_t> namesakes;  ///< how many of its name stand before it
};

/// A scene that this one shows in its turn.
struct RefNested {
    std::string dataPath, source;
    std::array<uint32_t, 4> uuid{};
    int32_t parent = -1;  ///< its place among these, before this one; -1: the scene itself shows it
    RefShownAs shown;
    RefLandmarks landmarks;  ///< none where no layer and no object is changed
};

struct RefContents {
    std::array<uint32_t, 4> uuid{};  ///< another one whenever the file is made anew
    std::string source;
    int64_t sourceTime = 0, sourceSize = 0;             ///< of the source when it was read
    int64_t sourceNanoseconds = 0;                      ///< of its time
    double curveTolerance = -1, surfaceTolerance = -1;  ///< of the source; -1 where it doesn't tell
    RefConversion conversion;
    std::vector<RefLayerData> layers;
    std::vector<RefLook> looks;
    std::vector<RefNested> nested;

    // For each object. A group stands before what it holds.
    std::vector<uint8_t> kinds;    ///< RefKind
    std::vector<int32_t> layerOf;  ///< a place among the layers
    std::vector<int32_t> groupOf;  ///< the group it lies in, or -1
    std::vector<int32_t> lookOf;   ///< -1 for what wears nothing
    std::vector<std::array<double, 6>>
        boxes;  ///< least and greatest x, y, z in the scene; groups have none, from 1 to 0
    std::vector<uint32_t> nameEnds;
    std::vector<uint8_t> names;  ///< one behind another, each with a 0 at its end

    // Shapes lie in parts, which are read one by one. For each part:
    std::vector<uint32_t> firstOf;                ///< its first object
    std::vector<int64_t> picturesAt, geometryAt;  ///< where it lies in the file
    int64_t shadersAt = 0;                        ///< 0: there are none

    size_t numObjects() const { return kinds.size(); }
    RefKind kind(size_t object) const { return static_cast<RefKind>(kinds[object]); }
    std::string_view name(size_t object) const;  ///< with a 0 behind it
    size_t partOf(size_t object) const;
    size_t endOfPart(size_t part) const {
        return part + 1 < firstOf.size() ? firstOf[part + 1] : numObjects();
    }
    size_t sizeInBytes() const;
    /// Whether the source is as it was.
    bool isUpToDate(const qxOS::FileStatus& sourceNow) const;
};

/// Columns of one length, places that exist, numbers that are numbers, and no circles: what comes out of a file may be anything.
bool contentsAreSound(const RefContents& contents);

// The lists of fields. Columns have no names: a walk by name would look at each number.

template <class Io>
void fields(Io& io, RefLayerData& l) {
    io("name", l.name);
    io("number", l.number);
    io("folder", l.folder);
    io("isFolder", l.isFolder);
    io("isVisible", l.isVisible);
    io("hasColour", l.hasColour);
    io("colour", l.colour);
    io("symmetry", l.symmetry, Range(RefSymmetry::None, RefSymmetry::Both));
    io("origin", l.plane.origin);
    io("normal", l.plane.normal);
}
template <class Io>
void fields(Io& io, RefLook& l) {
    io("shaders", l.shaders);
    io("combined", l.combined);
    io("hasDiagnosis", l.hasDiagnosis);
    io("diagnosis", l.diagnosis, Range(0, 1));
}
template <class Io>
void fields(Io& io, RefTransform& t) {
    io("translation", t.translation);
    io("rotation", t.rotation);
    io("scale", t.scale);
    io("negRotatePivot", t.negRotatePivot);
    io("rotatePivotPlusTranslation", t.rotatePivotPlusTranslation);
    io("negScalePivot", t.negScalePivot);
    io("scalePivotPlusTranslation", t.scalePivotPlusTranslation);
}
template <class Io>
void fields(Io& io, RefColour& c) {
    io("isSet", c.isSet);
    io("rgba", c.rgba);
}
template <class Io>
void fields(Io& io, RefLayerSettings& l) {
    io("number", l.number);
    io("sceneName", l.sceneName);
    io("name", l.name);
    io("isVisible", l.isVisible);
    io("hasOwnColour", l.hasOwnColour);
    io("colour", l.colour);
    io("symmetry", l.symmetry, Range(RefSymmetry::None, RefSymmetry::Both));
    io("isGone", l.isGone);
}
template <class Io>
void fields(Io& io, RefWorn& w) {
    io("object", w.object);
    io("look", w.look);
    io("scene", w.scene);
}
template <class Io>
void fields(Io& io, RefShownAs& s) {
    io("isVisible", s.isVisible);
    io("colour", s.colour);
    io("transform", s.transform);
    io("layers", s.layers, Since(2));
    io("goneObjects", s.goneObjects, Since(2));
    io("worn", s.worn, Since(2));
}
template <class Io>
void fields(Io& io, RefLandmarks& l) {
    io("layers", l.layers);
    io("layerNames", l.layerNames);
    io("objects", l.objects);
    io("objectNames", l.objectNames);
    io("namesakes", l.namesakes);
}
template <class Io>
void fields(Io& io, RefNested& n) {
    io("dataPath", n.dataPath);
    io("source", n.source);
    io("uuid", n.uuid);
    io("parent", n.parent);
    io("shown", n.shown);
    io("landmarks", n.landmarks);
}
template <class Io>
void fields(Io& io, RefContents& c) {
    io(c.uuid, c.source, c.sourceTime, c.sourceSize, c.curveTolerance, c.surfaceTolerance, c.conversion,
       c.layers, c.looks, c.nested);
    io(c.kinds, c.layerOf, c.groupOf, c.lookOf, c.boxes, c.nameEnds, c.names);
    io(c.firstOf, c.picturesAt, c.geometryAt, c.shadersAt);
    io.chunk();
    io(c.sourceNanoseconds);
}

}  // namespace qxDMD
