// What follows from a layer's flags, the folders around it and the current layer. Drawing and picking ask this for every node, so each
// universe keeps the answers until the layer or a folder above it changes.
#pragma once
#include <vector>

#include "universe/managers.h"

struct MO_Layer;

/// What the folders around a layer make of it. Of several special ones the outermost decides.
enum class LayerFolders : uint8_t { Plain, Reference, Inactive };
LayerFolders LY_folder_state(const MO_Layer* layer);

struct LayerCacheData {
    const MO_Layer* layer = nullptr;  ///< null: not computed
    bool visible = false;
    bool effectivelyVisible = false;
    bool reference = false;  ///< snapped to, but not picked
    bool effectivelyReference = false;
    bool inactive = false;  ///< not picked
    bool effectivelyUnpickable = false;
    bool snappable = false;
    bool effectivelySnappable = false;
    bool symmetric = false;
    bool effectivelySymmetric = false;

    /// Geometry on the layer may be drawn shaded: asks the display options, which aren't the universe's.
    bool drawnShaded() const;

    void compute(const MO_Layer& of);
};

class WrapLayersCache final : public qxDMD::PerUniverseManager {
 public:
    /// Computes what isn't known.
    LayerCacheData states(const MO_Layer& layer);
    void erase(int number);
    void clear() { m_byNumber.clear(); }
    bool holds(int number) const;

    bool mergeFrom(PerUniverseManager*) override;

    bool symmetryDisplaySuspended = false;

 private:
    std::vector<LayerCacheData> m_byNumber;
};

/// The current universe's cache, null without a universe.
WrapLayersCache* LY_cache();

/// Of a layer of the current universe. Nothing is kept while its layer table is loading.
LayerCacheData LY_layer_states(const MO_Layer& layer);

/// Call it after a change: the layer and all inside it are computed anew when somebody asks next.
void LayerCache_invalidate_subtree(const MO_Layer& layer);

/// Reads the options that say whether inactive and reference layers are drawn shaded. With `redraw`, layers that look
/// different from then on are announced.
void LY_shade_options_changed(bool redraw);
bool LY_shade_inactive_layers();
bool LY_shade_reference_layers();
