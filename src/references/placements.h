// Where this scene shows others, and what the user has set there. A placement costs the same whatever it shows: what it has in common
// with others lies in their data (data.h), and its layers and objects become records when somebody asks for one.
//
// All of it is changed through references/edits.h.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "application/change.h"
#include "base/linear/matrix.h"
#include "events/followers.h"
#include "references/contents.h"
#include "universe/managers.h"

struct AR_ObjectInfo;
struct IR_ShaderEntry;

namespace qxDMD {

class RefData;
class RefFile;
class RefFileset;
class RefLayer;
class RefObject;
class RefRenumbering;
struct RefPicture;

// ---- What notices tell has changed, one bit each. Programs know these numbers.

struct RefDrawAttributesModification {
    enum : int { Visibility = 1, Colour = 2 };
    int changes = 0;
};
struct RefLayerModification {
    enum : int { Visibility = 1, Colour = 2, Picked = 4, Symmetry = 8, Name = 16 };
    int changes = 0;
};
struct RefFileModification {
    enum : int {
        Visibility = 1,
        Colour = 2,
        Picked = 4,
        ObjectsPicked = 16,
        Loaded = 32,
        Box = 64,
        Marks = 128,
        Shading = 256,
        ForNested = Visibility | Colour | Picked | 8 | Marks | Shading,  ///< nested files tell of these, too
    };
    int changes = 0;
};
struct RefFilesetModification {
    enum : int { Visibility = 1, Colour = 2, Picked = 4, Box = 8, Name = 16, Files = 32, Order = 64 };
    int changes = 0;
};

/// How a data file and its scene are. Programs know these numbers.
enum class RefStatus : int { DataMissing, SceneModified, UpToDate, SceneMissing, Unknown };

// ---- What the user sets. These are stored with the scene.

struct RefPlacement {
    bool isVisible = true;
    RefColour colour;
    RefTransform transform;
    std::vector<RefLayerSettings> layers;  ///< by number
    std::vector<uint64_t> goneObjects;     ///< a bit for each; those behind the last are there
};
void announceVisibility(RefFile* file);
void announceColour(RefFile* file);
void announceChange(RefFile* file);
template <class Io>
void fields(Io& io, RefPlacement& p) {
    io("isVisible", p.isVisible, Announce<RefFile>(announceVisibility));
    io("colour", p.colour, Announce<RefFile>(announceColour));
    io("transform", p.transform);
    io("layers", p.layers);
    io("goneObjects", p.goneObjects);
}

struct RefFilesetSettings {
    std::string name;
    bool isVisible = true;
    RefColour colour;
    RefTransform transform;
};
void announceVisibility(RefFileset* fileset);
void announceColour(RefFileset* fileset);
void announceChange(RefFileset* fileset);
template <class Io>
void fields(Io& io, RefFilesetSettings& s) {
    io("name", s.name, NotCopied);
    io("isVisible", s.isVisible, Announce<RefFileset>(announceVisibility));
    io("colour", s.colour, Announce<RefFileset>(announceColour));
    io("transform", s.transform);
}

// ---- Files, their layers and objects

/// A data file, be it there or not. All placements that show it share this one.
struct RefSource {
    std::string dataPath;
    std::string scene;  ///< that the data was made from
    std::array<uint32_t, 4> uuid{};
    RefLandmarks landmarks;         ///< as they were stored; data that are there tell their own
    std::shared_ptr<RefData> data;  ///< null while the file is missing
};

/// Data that have taken the place of others.
struct RefRenewed {
    std::array<uint32_t, 4> before{};
    std::shared_ptr<RefSource> source;
    std::shared_ptr<const RefRenumbering> numbers;
};

class RefLayer {
 public:
    RefLayer(RefFile& f, uint32_t n) : file(&f), place(n) {}
    RefFile* const file;
    const uint32_t place;  ///< among those of the data

    bool isPicked() const;
    const RefLayerData& data() const;
    RefLayer* folder() const;
    bool isGone() const;
    bool isVisible() const;  ///< by itself
    bool isShown() const;    ///< with all above it
    std::optional<LayerColour> colour() const;
    /// The outermost thing above it that has a colour decides.
    std::optional<LayerColour> shownColour() const;
    const std::string& name() const;
    RefSymmetry symmetry() const;
    /// Folders without symmetry switch it off for what they hold.
    bool isReflected() const;
    bool showsOriginal() const;  ///< false where the reflection takes its place
    qxLinear::AffineMatrix reflection() const;

    /// What the user has set here; null where it is as in its scene.
    const RefLayerSettings* ownSettings() const;
    /// The same, or what stands for it.
    RefLayerSettings settings() const { return ownSettings() ? *ownSettings() : sceneSettings(); }
    RefLayerSettings sceneSettings() const;
};

/// What a tool draws beside an object. The object owns it.
class RefMark {
 public:
    explicit RefMark(const void* tool) : key(tool) {}
    virtual ~RefMark() = default;
    const void* const key;
    void invalidate() { m_isOld = true; }
    /// False, and nothing done, while nothing has changed.
    bool updateIfOld() {
        if (!m_isOld) return false;
        update();
        m_isOld = false;
        return true;
    }

 private:
    virtual void update() = 0;
    bool m_isOld = true;
};

class RefObject {
 public:
    RefObject(RefFile& f, uint32_t n) : file(&f), index(n) {}
    RefFile* const file;
    const uint32_t index;  ///< among those of the data

    bool isPicked() const;
    RefKind kind() const;
    std::string_view name() const;
    RefLayer* layer() const;
    RefObject* group() const;  ///< null at the top
    bool isGone() const;
    bool isShown() const;
    /// From its scene into the world.
    qxLinear::AffineMatrix worldMatrix() const;

    /// Null for groups, and when the file can't be read any more.
    std::shared_ptr<const RefPicture> picture() const;

    void addMark(std::unique_ptr<RefMark> mark);
    RefMark* findMark(const void* key) const;
    bool removeMark(const void* key);

 private:
    std::unique_ptr<std::vector<std::unique_ptr<RefMark>>> m_marks;
};

/// What of a file is picked, by place.
struct RefPicks {
    std::vector<uint32_t> layers, objects;
    bool operator==(const RefPicks&) const = default;
};

class RefFile : public RefPlacement {
 public:
    /// In no place yet: it belongs to who made it.
    explicit RefFile(std::shared_ptr<RefSource> shown, RefFile* original = nullptr);
    ~RefFile();
    RefFile(const RefFile&) = delete;
    RefFile& operator=(const RefFile&) = delete;

    std::shared_ptr<RefSource> source;  ///< another one only when scenes become one
    RefFile* const original;            ///< in alternatives, the file that this one stands for
    /// One above it shows the same scene, which would go on without end: this one shows nothing.
    bool closesCircle = false;

    RefFileset* fileset = nullptr;  ///< null while it is in no place
    RefFile* parent = nullptr;
    RefFile *next = nullptr, *prev = nullptr;
    RefFile *firstChild = nullptr, *lastChild = nullptr;  ///< which it owns
    bool isPicked = false;
    std::unique_ptr<RefPicks> picks;  ///< null for none
    /// By the scene above it. Null for a file that the user has put there.
    std::unique_ptr<const RefShownAs> shownAs;
    /// Objects with shaders of this scene, by their places; see looks.h.
    std::map<uint32_t, std::unique_ptr<AR_ObjectInfo>> worn;

    /// Null while its data isn't there, and where it closes a circle.
    const RefContents* contents() const;
    /// Looks at its files. Who listens hears of a change since it was last asked.
    RefStatus status();
    // Its first reader makes it tell that more of it is there. Null for groups, and when the data can't be read any more.
    std::shared_ptr<const RefPicture> picture(size_t object);
    IR_ShaderEntry* shaders();
    std::string name() const;
    bool isShown() const;
    std::optional<LayerColour> shownColour() const;

    // In its own space, that of the file above it, and that of the world
    qxLinear::AffineMatrix localMatrix() const;
    /// Without the fileset's.
    qxLinear::AffineMatrix globalMatrix() const;
    /// What its own transform is given in.
    qxLinear::AffineMatrix parentSpace() const;
    qxLinear::AffineMatrix worldMatrix() const { return localMatrix() * parentSpace(); }

    // Made when somebody asks for the first one. Null for what there isn't.
    RefLayer* layer(size_t place);
    RefLayer* layerOfNumber(int32_t number);
    RefObject* object(size_t index);
    /// Whether somebody has asked: nobody else holds on to one.
    bool hasParts() const { return m_parts != nullptr; }
    /// An object's picture, for who may use it as long as the file is there.
    const RefPicture* lend(size_t index);
    /// By itself or with the layer that it lies on.
    bool isObjectGone(size_t index) const;
    bool isLayerGone(size_t place) const;  ///< the same, with the folder that it lies in
    /// What the user has set; null where the layer is as in its scene.
    const RefLayerSettings* settingsOf(int32_t layer) const;

 private:
    struct Parts {
        std::vector<RefLayer> layers;
        std::vector<RefObject> objects;
        std::unordered_map<size_t, std::shared_ptr<const RefPicture>> lent;
    };
    Parts* parts();
    void tellNews();
    std::unique_ptr<Parts> m_parts;
    RefStatus m_status = RefStatus::Unknown;
};

/// The file behind it in a walk through the tree, parents first; null at the end. With a root, what lies below that.
RefFile* nextFile(const RefFile* file, const RefFile* root = nullptr);

/// Files that are shown together. The first one is the scene's own; others are alternatives to it, which hold instances of its files.
class RefFileset : public RefFilesetSettings {
 public:
    explicit RefFileset(bool alternative) : isAlternative(alternative) {}
    ~RefFileset();
    RefFileset(const RefFileset&) = delete;
    RefFileset& operator=(const RefFileset&) = delete;

    const bool isAlternative;
    RefFile *first = nullptr, *last = nullptr;  ///< those that no other file shows
    bool isPlaced = false;                      ///< in the scene's list
    bool isPicked = false;

    bool isShown() const;
    std::optional<LayerColour> shownColour() const;
    qxLinear::AffineMatrix matrix() const;
};

/// All of it, of one universe.
class RefUniverse : public PerUniverseManager {
 public:
    /// Of the current universe. Null without one.
    static RefUniverse* current();
    /// Null as well while the universe has never shown another scene.
    static RefUniverse* find(const VO_Universe* universe);
    ~RefUniverse() override;

    std::vector<RefFileset*> filesets;  ///< owned
    bool isVisible = true;              ///< alternatives go by these two
    RefColour colour;
    void announce(int changes) const;

    /// Made when there is none yet.
    RefFileset& original();
    /// Whether nothing is shown at all.
    bool isEmpty() const;
    /// In the scene's own fileset.
    RefFile* findFile(const std::array<uint32_t, 4>& uuid) const;

    /// Null for one that nobody shows.
    std::shared_ptr<RefSource> knownSource(const std::array<uint32_t, 4>& uuid) const;
    void remember(const std::shared_ptr<RefSource>& source);
    /// The one of that data file, which may be this one: there is one in each universe.
    std::shared_ptr<RefSource> adopt(const std::shared_ptr<RefSource>& source);

    Followers<RefFile> instances;           ///< by their originals, also those that wait in the history
    std::unordered_set<RefFile*> unplaced;  ///< that programs have made; owned
    uint64_t changes = 0;                   ///< that may concern a box
    /// Where data files will lie for who opens the scene that is being stored, for those that are elsewhere now.
    std::unordered_map<const RefSource*, std::string> pathsToStore;
    // By their numbers in the file that is being written, and in the one that was read: see links.h.
    std::unordered_map<const RefFile*, int32_t> numbers;
    std::vector<RefFile*> numbered;  ///< null for those that have gone
    /// Data that were made anew: commands and bookmarks name them, and are read later.
    std::vector<RefRenewed> renewed;
    /// What users have to hear of when the scene joins theirs: message codes, with the file's name.
    std::vector<std::pair<int32_t, std::string>> problems;

    bool mergeFrom(PerUniverseManager*) override { return true; }

 private:
    std::unordered_map<qxOS::Uuid, std::weak_ptr<RefSource>> m_sources;
};

// ---- Walks

/// Those of a file and of all that it shows, but for groups.
size_t countObjects(const RefFile& root);

/// Every object of a file and of those that it shows, in their order. Groups only if wanted.
template <class Visit>
void eachObject(RefFile& root, bool withGroups, Visit visit) {
    for (RefFile* file = &root; file; file = nextFile(file, &root)) {
        const RefContents* contents = file->contents();
        for (size_t i = 0; contents && i < contents->numObjects(); ++i)
            if (!file->isObjectGone(i) && (withGroups || contents->kind(i) != RefKind::Group))
                visit(*file->object(i));
    }
}
template <class Visit>
void eachObject(RefFileset& fileset, bool withGroups, Visit visit) {
    for (RefFile* file = fileset.first; file; file = file->next) eachObject(*file, withGroups, visit);
}
/// Of a layer, and of those in it.
template <class Visit>
void eachObject(RefLayer& top, bool withGroups, Visit visit) {
    const RefContents& contents = *top.file->contents();
    std::vector<bool> isInside(contents.layers.size());
    isInside[top.place] = true;
    for (size_t i = top.place + 1; i < isInside.size(); ++i)
        isInside[i] =
            contents.layers[i].folder >= 0 && isInside[static_cast<size_t>(contents.layers[i].folder)];
    for (size_t i = 0; i < contents.numObjects(); ++i)
        if (isInside[static_cast<size_t>(contents.layerOf[i])] && !top.file->isObjectGone(i) &&
            (withGroups || contents.kind(i) != RefKind::Group))
            visit(*top.file->object(i));
}
/// The object itself, or what lies in a group.
template <class Visit>
void eachObject(RefObject& top, Visit visit) {
    if (top.kind() != RefKind::Group) return visit(top);
    const RefContents& contents = *top.file->contents();
    std::vector<bool> isInside(contents.numObjects() - top.index);
    isInside[0] = true;
    for (size_t i = 1; i < isInside.size(); ++i) {  // what a group holds stands behind it
        const size_t index = top.index + i;
        const int32_t group = contents.groupOf[index];
        isInside[i] =
            group >= static_cast<int32_t>(top.index) && isInside[static_cast<size_t>(group) - top.index];
        if (isInside[i] && contents.kind(index) != RefKind::Group && !top.file->isObjectGone(index))
            visit(*top.file->object(index));
    }
}

}  // namespace qxDMD
