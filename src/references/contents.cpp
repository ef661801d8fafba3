#include "references/contents.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "base/os/files.h"

namespace qxDMD {

std::string_view RefContents::name(size_t object) const {
    const uint32_t from = object ? nameEnds[object - 1] : 0;
    return {reinterpret_cast<const char*>(names.data()) + from, nameEnds[object] - from - 1};
}

size_t RefContents::partOf(size_t object) const {
    return static_cast<size_t>(std::ranges::upper_bound(firstOf, object) - firstOf.begin()) - 1;
}

size_t RefContents::sizeInBytes() const {
    return sizeof *this + layers.size() * sizeof(RefLayerData) + looks.size() * sizeof(RefLook) +
           nested.size() * sizeof(RefNested) + firstOf.size() * 20 + names.size() +
           numObjects() * (1 + 4 * sizeof(int32_t) + sizeof boxes[0]);
}

// Programs store the same scene again within a second, and no longer than before.
bool RefContents::isUpToDate(const qxOS::FileStatus& now) const {
    const bool haveBoth = sourceNanoseconds != 0 && now.nanoseconds != 0;
    return sourceTime == now.modificationTime && sourceSize == now.size &&
           (!haveBoth || sourceNanoseconds == now.nanoseconds);
}

namespace {

bool isBefore(int32_t place, size_t i) {
    return place >= -1 && place < static_cast<int32_t>(i);
}

bool layersAreSound(const std::vector<RefLayerData>& layers) {
    std::unordered_set<int32_t> numbers;
    for (size_t i = 0; i < layers.size(); ++i) {
        const int32_t folder = layers[i].folder;
        if (!isBefore(folder, i) || !numbers.insert(layers[i].number).second) return false;
        if (folder >= 0 && !layers[static_cast<size_t>(folder)].isFolder) return false;
    }
    return true;
}

bool partsAreSound(const RefContents& c) {
    const size_t parts = c.firstOf.size();
    if (c.picturesAt.size() != parts || c.geometryAt.size() != parts || (parts == 0) != (c.numObjects() == 0))
        return false;
    for (size_t i = 0; i < parts; ++i)
        if (i ? c.firstOf[i] <= c.firstOf[i - 1] : c.firstOf[0] != 0) return false;
    return parts == 0 || c.firstOf.back() < c.numObjects();
}

}  // namespace

bool contentsAreSound(const RefContents& c) {
    const size_t count = c.numObjects();
    for (const size_t size :
         {c.layerOf.size(), c.groupOf.size(), c.lookOf.size(), c.boxes.size(), c.nameEnds.size()})
        if (size != count) return false;
    if (count > INT32_MAX || !layersAreSound(c.layers) || !partsAreSound(c)) return false;
    for (size_t i = 0; i < c.nested.size(); ++i)
        if (!isBefore(c.nested[i].parent, i)) return false;

    uint32_t nameEnd = 0;
    for (size_t i = 0; i < count; ++i) {
        const int32_t group = c.groupOf[i];
        if (c.kinds[i] > static_cast<uint8_t>(RefKind::Group) || !isBefore(group, i)) return false;
        if (group >= 0 && c.kind(static_cast<size_t>(group)) != RefKind::Group) return false;
        if (c.layerOf[i] < 0 || !isBefore(c.layerOf[i], c.layers.size())) return false;
        if (!isBefore(c.lookOf[i], c.looks.size()) || c.nameEnds[i] <= nameEnd) return false;
        nameEnd = c.nameEnds[i];
        if (nameEnd > c.names.size() || c.names[nameEnd - 1] != 0) return false;
        if (!std::ranges::all_of(c.boxes[i], [](double number) { return std::isfinite(number); }))
            return false;
    }
    return true;
}

}  // namespace qxDMD
