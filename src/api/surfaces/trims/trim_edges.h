// Trim curves show programs one spline for each trim edge, which the library keeps.
#pragma once
#include "api/core/friend.h"
#include "application/undo.h"
#include "base/signals.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "scene/places/matrices.h"
#include "scene/shapes/geometry.h"

namespace api {

/// The edges of these faces have changed: their splines are made anew when somebody asks.
inline void forgetEdgeSplines(const zq_face* faces) {
    zq_for_ring_edges(faces, VoFriend::deleteSplineOnTEdge);
}

/// Comes before the surface under the region changes for good: recorded steps that would give it former knots or control vertices
/// leave the history, and neither its bounding box nor its lines count any more.
inline void forgetFormerShape(const VoTrimRegion* region) {
    Spline_surface* record = VoFriend::parentOf(region);
    if (!record) return;
    record->drawCache.reset();
    qxHearthBase::undoForget(record);
    if (record->node) MO_signal_node_changed().send(record->node);
}

/// Curves without weights, within the tolerance for trim curves. In a ring of faces, here and below. A node is what carries them.
void makeEdgesNonRational(zq_face* faces, const Dag_node* node);
/// A knot wherever an edge crosses a knot line of its surface. False when one can't have it.
bool addKnotsToEdges(zq_face* faces);
/// Cuts the regions where they run across seams, and with `apart` lets each part have its own edges there. Answers how many faces there
/// are more.
int detachPeriodic(zq_face* faces, bool apart);
/// Cuts them in the middle of each direction in which their surface closes within the tolerance. With `own`, each part gets a surface that
/// is no larger than it needs. False where there was nothing to cut.
bool openClosedSurfaces(zq_face* faces, double tolerance, bool own);
/// The same between two poles.
bool cutBetweenPoles(zq_face* faces, bool own);

/// What the edge's curve in the parameters draws in space, in its direction, as one new spline. Null where there is nothing to draw.
zq_spline* drawInSpace(const zq_tedge* edge, double tolerance);

}  // namespace api
