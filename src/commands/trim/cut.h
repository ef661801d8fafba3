// One stage of a trim as geometry: the curves of a surface cut faces into regions, and picked points say which are meant. A region
// is known again when the curves have moved: by the sides of the curves that it lies on.
#pragma once
#include <optional>
#include <vector>

#include "construction/trim_records.h"
#include "geometry/surfaces/uv_regions.h"
#include "scene/shapes/trim_edits.h"

struct TrimCut {
    /// Without faces the whole surface is cut.
    TrimCut(const Dag_node* surface, const zq_face* faces, std::vector<MO_Curve_on_Surface*> cuttingCurves);

    /// The first region that holds the selector's point.
    std::optional<size_t> regionAt(const trim_selector& selector) const;
    /// The one that lies as the selector remembers it. None when the curves no longer cut it off.
    std::optional<size_t> regionOf(const trim_selector& selector) const;
    /// The selector stands for this region from now on, and its point lies there.
    void remember(trim_selector& selector, size_t region) const;

    std::vector<MO_Curve_on_Surface*> curves;
    std::vector<UvRegion> regions;

 private:
    bool isCut(size_t region) const;
};

/// What the curves of a stage do from then on: they bound the faces that it has left, or would if these came to them again.
std::vector<CurveRole> MO_trim_roles(const std::vector<MO_Curve_on_Surface*>& curves, const zq_face* left,
                                     int stage);
