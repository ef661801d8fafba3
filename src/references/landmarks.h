// Data that were made anew have other numbers for the same things. What users had set, and what bookmarks remember, is led over by names.
#pragma once
#include <optional>
#include <unordered_map>

#include "references/placements.h"

namespace qxDMD {

/// Of the data as they are; the stored ones while they aren't there. Objects have to be those that some placement has changed, in their
/// order.
RefLandmarks REF_landmarks(const RefSource& source, const std::vector<uint32_t>& changedObjects);
/// Those that the file has removed or dressed, or that whoever shows it has.
void REF_add_changed_objects(const RefFile& file, std::vector<uint32_t>& objects);
/// In their order, each once.
void REF_sort_objects(std::vector<uint32_t>& objects);

/// By their numbers, each once.
void REF_sort_layers(std::vector<RefLayerSettings>& layers);

class RefRenumbering {
 public:
    RefRenumbering(const RefLandmarks& before, const RefContents& now);

    /// Nothing for a layer that isn't there any more.
    std::optional<int32_t> layer(int32_t number) const;
    // These leave out what has gone.
    void apply(std::vector<RefLayerSettings>& layers) const;
    void apply(std::vector<uint64_t>& goneObjects) const;
    void apply(std::vector<RefWorn>& worn) const;
    void apply(RefPlacement& placement) const { apply(placement.layers), apply(placement.goneObjects); }
    void apply(RefShownAs& shown) const { apply(shown.layers), apply(shown.goneObjects), apply(shown.worn); }

 private:
    std::unordered_map<int32_t, int32_t> m_layers;
    std::unordered_map<uint32_t, uint32_t> m_objects;
};

}  // namespace qxDMD
