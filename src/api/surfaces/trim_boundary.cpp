/*
 * Lets a caller step through the trim boundaries of a face and the curves on each of them. Every
 * step reads the boundary's record afresh through recordOf, and the wrappers made here carry on
 * the same m_parent. The stepping methods share one helper, which takes the ring link to follow as
 * a member pointer. The plain versions hand back a new wrapper, while those ending in D pass this
 * wrapper itself to api::moveOn.
 */
#include "vorel/VoTrimBoundary.h"

#include "api/scene/walks.h"
#include "nurbs/records.h"
#include "scene/node.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimRegion.h"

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
    // The node is looked up through m_parent, so validity is checked before that pointer is used.
    return isValid() ? VoFriend::constructDagNode(DAG_ss_get_dag_node(m_parent)) : nullptr;
}

VoTrimCurve* VoTrimBoundary::firstCurve() const {
    const auto* boundary = recordOf<zq_boundary>(this);
    zq_tedge* first = boundary ? boundary->first : nullptr;
    return VoFriend::constructTrimCurve(first, VoFriend::createSplineOnTEdge(first), m_parent);
}
VoStatusCode VoTrimBoundary::applyIteratorToCurves(VoIterator* iterator, int& result) const {
    // Checked apart from the walk, so that an invalid wrapper gets its own status.
    if (!isValid()) return kInvalidWrapper;
    return api::walk(firstCurve(), iterator, result,
                     [](const VoTrimCurve& last) { return last.nextCurve(); });
}

// ---- The others

namespace {

/// Null where the ring comes round to the face's first boundary.
zq_boundary* neighbour(const VoTrimBoundary* wrapper, zq_boundary* zq_boundary::*link) {
    const auto* boundary = recordOf<zq_boundary>(wrapper);
    // The end of the ring is recognised by the face's outer boundary, so a boundary without a face
    // has no neighbour to offer.
    if (!boundary || !boundary->face) return nullptr;
    zq_boundary* other = boundary->*link;
    // With next in a ring A, B, C where A is outer, C leads to A and gives null, which ends a
    // caller's loop. A lone boundary is its own next and gives null at once.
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
    return api::moveOn(this, neighbour(this, &zq_boundary::next));
}
VoStatusCode VoTrimBoundary::prevBoundaryD() {
    return api::moveOn(this, neighbour(this, &zq_boundary::prev));
}
