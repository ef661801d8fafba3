#include "references/boxes.h"

#include <algorithm>
#include <vector>

#include "base/linear/matrix.h"
#include "references/data.h"
#include "references/placements.h"

using qxLinear::AffineMatrix;
using qxLinear::Range3d;

namespace qxDMD {

namespace {

Range3d rangeOf(const std::array<double, 6>& box) {
    return box[0] > box[3] ? Range3d() : Range3d({box[0], box[1], box[2]}, {box[3], box[4], box[5]});
}

void add(Range3d& range, const Range3d& other) {
    if (!other.isEmpty()) range.include(other);
}
void add(Range3d& range, const Range3d& other, const AffineMatrix& matrix) {
    if (!other.isEmpty()) range.include(other * matrix);
}

std::vector<Range3d> boxesOfLayers(const RefContents& contents, const RefFile* file) {
    std::vector<Range3d> boxes(contents.layers.size());
    for (size_t i = 0; i < contents.numObjects(); ++i)
        if (!file || !file->isObjectGone(i))
            add(boxes[static_cast<size_t>(contents.layerOf[i])], rangeOf(contents.boxes[i]));
    return boxes;
}

Range3d reflected(const Range3d& box, const LayerPlane& plane) {
    AffineMatrix matrix;
    matrix.mirror({qxLinear::Point(plane.origin), qxLinear::Normal(qxLinear::Vector(plane.normal))});
    return box.isEmpty() ? box : box * matrix;
}

/// All layers of a file, without a record for each. Folders come first, so one walk tells what they mean for what they hold.
Range3d uniteLayers(const RefContents& contents, const std::vector<Range3d>& boxes,
                    const std::vector<RefLayerSettings>& settings, bool shownOnly) {
    struct State {
        bool isShown, maySymmetry, isThere;
    };
    std::vector<State> states(contents.layers.size());
    Range3d all;
    for (size_t i = 0; i < states.size(); ++i) {
        const RefLayerData& layer = contents.layers[i];
        const auto own = std::ranges::lower_bound(settings, layer.number, {}, &RefLayerSettings::number);
        const bool isSet = own != settings.end() && own->number == layer.number;
        const RefSymmetry symmetry = isSet ? own->symmetry : layer.symmetry;
        const State above =
            layer.folder < 0 ? State{true, true, true} : states[static_cast<size_t>(layer.folder)];
        const bool isVisible = isSet ? own->isVisible : layer.isVisible;
        states[i] = {above.isShown && isVisible, above.maySymmetry && symmetry != RefSymmetry::None,
                     above.isThere && !(isSet && own->isGone)};
        if (!states[i].isThere || (shownOnly && !states[i].isShown)) continue;
        if (!states[i].maySymmetry || symmetry == RefSymmetry::Both) add(all, boxes[i]);
        if (states[i].maySymmetry) add(all, reflected(boxes[i], layer.plane));
    }
    return all;
}

/// Of the file alone, in its own space.
Range3d boxOf(const RefFile& file, bool shownOnly) {
    const RefContents* const contents = file.contents();
    if (!contents) return {};
    const RefBoxes& common = file.source->data->boxes();
    if (file.layers.empty() && file.goneObjects.empty()) return shownOnly ? common.shown : common.all;
    return uniteLayers(*contents, file.goneObjects.empty() ? common.layers : boxesOfLayers(*contents, &file),
                       file.layers, shownOnly);
}

/// With all that it shows, seen through a matrix.
void addTree(Range3d& range, const RefFile& top, const AffineMatrix& matrix, bool shownOnly) {
    struct Open {
        const RefFile* file;
        AffineMatrix matrix;
    };
    std::vector<Open> open = {{&top, matrix}};
    while (!open.empty()) {
        const Open next = open.back();
        open.pop_back();
        if (shownOnly && !next.file->isVisible) continue;
        add(range, boxOf(*next.file, shownOnly), next.matrix);
        for (const RefFile* child = next.file->firstChild; child; child = child->next)
            open.push_back({child, child->localMatrix() * next.matrix});
    }
}

void addFileset(Range3d& range, const RefFileset& fileset, const AffineMatrix& matrix, bool shownOnly) {
    for (const RefFile* file = fileset.first; file; file = file->next)
        addTree(range, *file, file->localMatrix() * matrix, shownOnly);
}

Range3d inWorld(const Range3d& range, const RefFile& file, bool world) {
    return world && !range.isEmpty() ? range * file.worldMatrix() : range;
}

Range3d withReflection(const Range3d& range, const RefLayer& layer) {
    Range3d all;
    if (layer.showsOriginal()) add(all, range);
    if (layer.isReflected()) add(all, reflected(range, layer.data().plane));
    return all;
}

}  // namespace

RefBoxes::RefBoxes(const RefContents& contents)
    : layers(boxesOfLayers(contents, nullptr)),
      all(uniteLayers(contents, layers, {}, false)),
      shown(uniteLayers(contents, layers, {}, true)) {}

Range3d REF_object_range(const RefObject& object, bool world) {
    const RefContents& contents = *object.file->contents();
    Range3d range;
    if (object.kind() != RefKind::Group) {
        range = rangeOf(contents.boxes[object.index]);
        if (world) range = withReflection(range, *object.layer());
        return inWorld(range, *object.file, world);
    }
    eachObject(*object.file->object(object.index),
               [&](const RefObject& inside) { add(range, REF_object_range(inside, world)); });
    return range;
}

Range3d REF_layer_range(const RefLayer& layer, bool world) {
    RefFile& file = *layer.file;
    const RefContents& contents = *file.contents();
    const std::vector<Range3d> own = boxesOfLayers(contents, &file);
    std::vector<bool> isInside(own.size());
    Range3d range;
    for (size_t i = layer.place; i < own.size(); ++i) {
        const int32_t folder = contents.layers[i].folder;
        isInside[i] = i == layer.place || (folder >= 0 && isInside[static_cast<size_t>(folder)]);
        if (isInside[i] && !file.layer(i)->isGone()) add(range, withReflection(own[i], *file.layer(i)));
    }
    return inWorld(range, file, world);
}

Range3d REF_file_range(const RefFile& file, bool world) {
    Range3d range;
    addTree(range, file, world ? file.worldMatrix() : AffineMatrix(), false);
    return range;
}

Range3d REF_fileset_range(const RefFileset& fileset, bool world) {
    Range3d range;
    addFileset(range, fileset, world ? fileset.matrix() : AffineMatrix(), false);
    return range;
}

Range3d REF_all_range(const RefUniverse& universe) {
    Range3d range;
    for (const RefFileset* fileset : universe.filesets) addFileset(range, *fileset, fileset->matrix(), false);
    return range;
}

Range3d REF_shown_range(const RefUniverse& universe) {
    Range3d range;
    for (const RefFileset* fileset : universe.filesets)
        if (fileset->isShown()) addFileset(range, *fileset, fileset->matrix(), true);
    return range;
}

}  // namespace qxDMD
