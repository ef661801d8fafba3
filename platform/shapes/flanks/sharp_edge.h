// The sharp edge behind a round one: where the mesh's surfaces on both sides would meet if they went on.
#pragma once
#include <functional>
#include <optional>

#include "shapes/flanks/strip.h"

struct SharpEdgeOptions {
    double flankLength = 1;  ///< how much of a section is drawn as its flanks, by the band's radius
    bool smoothFlanks = true;
    int32_t flankDegree = 3;
    int32_t flankSpans = 1;
};

/// The mesh cut across the band.
struct EdgeSection {
    double t = 0;  ///< of the guide; outside of its domain where the edge goes on beyond its ends
    qxLinear::Plane plane;
    ZqOwned<zq_spline> flanks[2];  ///< from where the section leaves the band; null where it doesn't
    std::optional<qxLinear::Point> corner;
};

/// A guide that wanders about the band, as those do that are drawn by hand or follow a scan's noise, goes to its middle. It keeps its
/// parameters. Null where the flanks don't show, and after a stop by the user, which `progress` tells.
ZqOwned<zq_spline> MS_middle_of_band(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                     const zq_spline& guide, const std::function<double(double t)>& radiusAt,
                                     qxUtil::Progress* progress = nullptr);

/// The guide runs roughly along the round band, which lies within the radius about it: that reaches a little further than the band
/// does. Open ones are followed beyond their ends up to the mesh's border, where that is no farther than twice the radius. In the
/// order of the guide; a closed one has its first section again at the end. After a stop nothing is found.
std::vector<EdgeSection> MS_find_sharp_edge(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                            const zq_spline& guide,
                                            const std::function<double(double t)>& radiusAt,
                                            const SharpEdgeOptions& options,
                                            qxUtil::Progress* progress = nullptr);
