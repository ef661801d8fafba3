// Data that were made anew have other numbers for the same things. What users had set, and what bookmarks remember, is led over by names.
#pragma once
#include <bit>
#include <optional>
#include <unordered_map>

#include "references/placements.h"

namespace qxDMD {

/// Of the data as they are; the stored ones while they aren't there. Objects have to be removed ones of any placement, in their order.
RefLandmarks REF_landmarks(const RefSource& source, const std::vector<uint32_t>& removedObjects);

class RefRenumbering {
 public:
    RefRenumbering(const RefLandmarks& before, const RefContents& now);

    /// Nothing for a layer that isn't there any more.
    std::optional<int32_t> layer(int32_t number) const;
    /// Leaves out what has gone.
    void apply(RefPlacement& placement) const;

 private:
    std::unordered_map<int32_t, int32_t> m_layers;
    std::unordered_map<uint32_t, uint32_t> m_objects;
};

/// Calls `visit(index)` for each removed object.
template <class Visit>
void eachGoneObject(const RefPlacement& placement, Visit visit) {
    for (size_t word = 0; word < placement.goneObjects.size(); ++word)
        for (uint64_t bits = placement.goneObjects[word]; bits; bits &= bits - 1)
            visit(static_cast<uint32_t>(word * 64 + static_cast<size_t>(std::countr_zero(bits))));
}

}  // namespace qxDMD
