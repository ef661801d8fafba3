/*
 * Presents one boundary of a trimmed region, steps to its neighbours and turns its curves into a
 * polyline in the surface's parameters. The boundary record leads to the face and to the first
 * edge, while the surface record kept beside it leads to the scene's node, so it is passed on to
 * each wrapper made here. Boundaries and edges lie in rings, and stepping ends where a ring comes
 * back to its first member.
 */
#include "vorel/VoTrimBoundary.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "api/scene/walks.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "scene/node.h"
#include "shapes/regions/uv_polylines.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimRegion.h"

// The surface record is borrowed, not owned; it must be the one the boundary belongs to, as
// parentDagNode asks it for the node.
VoTrimBoundary::VoTrimBoundary(Spline_surface* surface) : m_parent(surface) {}
VoTrimBoundary::~VoTrimBoundary() = default;

VoObjectType VoTrimBoundary::type() const {
    return kTrimBoundaryType;
}
VoObject* VoTrimBoundary::copyWrapper() const {
    return VoFriend::construct<VoTrimBoundary>(key(), m_parent);
}

VoTrimRegion* VoTrimBoundary::parentRegion() const {
    const auto* boundary = recordOf<zq_boundary>(this);
    return boundary ? VoFriend::constructTrimRegion(boundary->face, m_parent) : nullptr;
}
VoDagNode* VoTrimBoundary::parentDagNode() const {
    return isValid() ? VoFriend::constructDagNode(DAG_ss_get_dag_node(m_parent)) : nullptr;
}

VoTrimCurve* VoTrimBoundary::firstCurve() const {
    const auto* boundary = recordOf<zq_boundary>(this);
    zq_tedge* first = boundary ? boundary->first : nullptr;
    return VoFriend::constructTrimCurve(first, VoFriend::createSplineOnTEdge(first), m_parent);
}
VoStatusCode VoTrimBoundary::applyIteratorToCurves(VoIterator* iterator, int& result) const {
    if (!isValid()) return kInvalidWrapper;
    // Each step asks the last curve for nextCurve(), which stops at the ring's first edge, so
    // every curve is visited once at most.
    return api::walk(firstCurve(), iterator, result,
                     [](const VoTrimCurve& last) { return last.nextCurve(); });
}

VoStatusCode VoTrimBoundary::convertToUVPolyline(int& count, double*& points) const {
    // Both outputs are cleared first, so a caller that gets an error finds no points and has
    // nothing to free.
    count = 0;
    points = nullptr;
    const auto* boundary = recordOf<zq_boundary>(this);
    if (!boundary) return kInvalidWrapper;
    if (!boundary->face || !DAG_ss_get_dag_node(m_parent)) return kFailure;
    UvSampling sampling;
    sampling.outside = UvSampling::Stay;
    std::vector<double> corners;
    // Two rings are walked, the edges of the boundary and then the spline pieces of each edge; an
    // edge without a parameter curve adds nothing.
    zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, [&](const zq_spline* piece) {
            for (const UvRun& run : MO_uv_polyline(piece, boundary->face->surface, sampling))
                for (const UvSample& sample : run) {
                    // A point is dropped when both u and v match the last one kept, within the
                    // tolerance. Where one edge ends at (1,0) and the next starts there, (1,0) is
                    // stored once. The last point is not compared with the first, so a closing
                    // point stays.
                    const bool isNew = corners.empty() ||
                                       std::abs(corners.end()[-2] - sample.u) > ZQ_tol_knot ||
                                       std::abs(corners.end()[-1] - sample.v) > ZQ_tol_knot;
                    if (isNew) corners.insert(corners.end(), {sample.u, sample.v});
                }
        });
    });
    if (corners.empty()) return kFailure;
    // Counts points, not doubles: eight stored values make 4.
    count = static_cast<int>(corners.size() / 2);
    // The array belongs to the caller, who frees it with delete[].
    std::ranges::copy(corners, points = new double[corners.size()]);
    return kSuccess;
}

// ---- The others

namespace {

/// Null where the ring comes round to the face's first boundary.
zq_boundary* neighbour(const VoTrimBoundary* wrapper, zq_boundary* zq_boundary::*link) {
    // The link says which way to go. With a ring of outer, A and B, next gives A from outer, B
    // from A and null from B.
    const auto* boundary = recordOf<zq_boundary>(wrapper);
    if (!boundary || !boundary->face) return nullptr;
    zq_boundary* other = boundary->*link;
    return other == boundary->face->outer ? nullptr : other;
}

}  // namespace

VoTrimBoundary* VoTrimBoundary::nextBoundary() const {
    return VoFriend::constructTrimBoundary(neighbour(this, &zq_boundary::next), m_parent);
}
VoTrimBoundary* VoTrimBoundary::prevBoundary() const {
    return VoFriend::constructTrimBoundary(neighbour(this, &zq_boundary::prev), m_parent);
}
VoStatusCode VoTrimBoundary::nextBoundaryD() {
    // Moves this wrapper along the ring, where nextBoundary leaves it alone and makes another.
    return api::moveOn(this, neighbour(this, &zq_boundary::next));
}
VoStatusCode VoTrimBoundary::prevBoundaryD() {
    return api::moveOn(this, neighbour(this, &zq_boundary::prev));
}
