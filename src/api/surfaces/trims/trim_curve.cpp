/*
 * Presents one trim edge, both as a spline in the surface's parameters and as curves in space.
 * Counts, form, control points and evaluation read the wrapper's spline; parents, twin and
 * neighbours follow the links of the edge record. The space copies start from the edge record
 * instead, are drawn within a tolerance, and may be turned round or transformed before they enter
 * the scene. The surface record kept in each wrapper is what leads back to the scene's node.
 */
#include "vorel/VoTrimCurve.h"

#include <algorithm>
#include <memory>

#include "api/curves/splines.h"
#include "api/scene/walks.h"
#include "api/surfaces/queries.h"
#include "api/surfaces/trims/trim_edges.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoTM.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimRegion.h"

// The surface record is borrowed and handed on to every wrapper made from this one.
VoTrimCurve::VoTrimCurve(Spline_surface* surface) : m_parent(surface) {}
VoTrimCurve::~VoTrimCurve() = default;

VoObjectType VoTrimCurve::type() const {
    return kTrimCurveType;
}
VoObject* VoTrimCurve::copyWrapper() const {
    return VoFriend::construct<VoTrimCurve>(key(), m_parent);
}

VoTrimBoundary* VoTrimCurve::parentBoundary() const {
    const auto* edge = recordOf<zq_tedge>(this);
    return edge ? VoFriend::constructTrimBoundary(edge->boundary, m_parent) : nullptr;
}
VoTrimRegion* VoTrimCurve::parentRegion() const {
    const auto* edge = recordOf<zq_tedge>(this);
    // An edge that is not yet in a boundary has no region, so both links are tested before the
    // face is read.
    return edge && edge->boundary ? VoFriend::constructTrimRegion(edge->boundary->face, m_parent) : nullptr;
}
VoDagNode* VoTrimCurve::parentDagNode() const {
    return isValid() ? VoFriend::constructDagNode(DAG_ss_get_dag_node(m_parent)) : nullptr;
}

// ---- The others

namespace {

/// Null where the ring comes round to the boundary's first curve.
zq_tedge* neighbour(const VoTrimCurve* curve, zq_tedge* zq_tedge::*link) {
    // An edge outside any boundary has no first curve to stop at, so it counts as having no
    // neighbours. In a boundary of edges a, b and c, next gives null from c, which ends a walk
    // begun at a.
    const auto* edge = recordOf<zq_tedge>(curve);
    if (!edge || !edge->boundary) return nullptr;
    zq_tedge* other = edge->*link;
    return other == edge->boundary->first ? nullptr : other;
}

// A wrapper needs the edge and its spline together, so each new curve gets both here.
VoTrimCurve* newCurve(zq_tedge* edge, Spline_surface* parent) {
    return VoFriend::constructTrimCurve(edge, VoFriend::createSplineOnTEdge(edge), parent);
}

}  // namespace

VoTrimCurve* VoTrimCurve::getTwinCurve() const {
    const auto* edge = recordOf<zq_tedge>(this);
    return edge ? newCurve(edge->twin, m_parent) : nullptr;
}
VoTrimCurve* VoTrimCurve::nextCurve() const {
    return newCurve(neighbour(this, &zq_tedge::next), m_parent);
}
VoTrimCurve* VoTrimCurve::prevCurve() const {
    return newCurve(neighbour(this, &zq_tedge::prev), m_parent);
}
// Moves this wrapper on, so pointers to it stay good; nextCurve makes a new wrapper instead.
VoStatusCode VoTrimCurve::nextCurveD() {
    return api::moveOn(this, neighbour(this, &zq_tedge::next));
}
VoStatusCode VoTrimCurve::prevCurveD() {
    return api::moveOn(this, neighbour(this, &zq_tedge::prev));
}

// ---- In the surface's parameters

namespace {

// All the counts go through here, so each gives -1 where the wrapper has no spline, which no real
// count can be.
template <class Count>
int countOf(const VoTrimCurve* curve, Count count) {
    const zq_spline* spline = VoFriend::splineOf(curve);
    return spline ? count(*spline) : -1;
}

// The third value is the weight, not a height: trim curves lie in the plane of u and v. Callers
// need room for three doubles.
void copyUVW(const zq_spline& spline, int i, double* out) {
    const double* cv = spline.cv(i);
    out[0] = cv[0], out[1] = cv[1];
    out[2] = spline.weightOf(cv);
}

}  // namespace

int VoTrimCurve::degree() const {
    return countOf(this, [](const zq_spline& s) { return s.degree; });
}
int VoTrimCurve::numberOfSpans() const {
    return countOf(this, [](const zq_spline& s) { return s.spans; });
}
int VoTrimCurve::numberOfCVs() const {
    return countOf(this, [](const zq_spline& s) { return s.cvCount(); });
}
int VoTrimCurve::numberOfKnots() const {
    // Counts the places where spans meet, both ends included: 4 spans give 5. realNumberOfKnots
    // counts the whole vector, with the knots before and after that range.
    return countOf(this, [](const zq_spline& s) { return s.spans + 1; });
}
int VoTrimCurve::realNumberOfKnots() const {
    return countOf(this, [](const zq_spline& s) { return s.knotCount(); });
}

// A periodic spline is known by its flag; for others the stored flag is passed over and the ends
// are compared. The weight is part of the distance, so ends at the same u and v with clearly
// different weights count as open. A missing spline also gives kOpen.
curveFormType VoTrimCurve::form() const {
    const zq_spline* spline = VoFriend::splineOf(this);
    if (!spline) return kOpen;
    if (spline->form == ZQ_FORM_PERIODIC) return kPeriodic;
    double first[3], last[3];
    copyUVW(*spline, 0, first);
    copyUVW(*spline, spline->cvCount() - 1, last);
    const double apart = std::hypot(first[0] - last[0], first[1] - last[1], first[2] - last[2]);
    return apart < ZQ_tol_dist ? kClosed : kOpen;
}

VoStatusCode VoTrimCurve::CVsUVPosition(double knots[], double CVs[][3]) const {
    const zq_spline* spline = VoFriend::splineOf(this);
    if (!spline) return kInvalidWrapper;
    // Skips the degree - 1 knots in front of the first span. A cubic with 4 spans copies five
    // knots, from index 2 to index 6. Both arrays are optional, and a null one is passed over.
    if (knots) std::copy_n(spline->knots.data() + spline->degree - 1, spline->spans + 1, knots);
    for (int i = 0; CVs && i < spline->cvCount(); ++i) copyUVW(*spline, i, CVs[i]);
    return kSuccess;
}
// Copies the vector whole, so the array needs room for every knot of the spline and not just for
// the spans + 1 that CVsUVPosition writes.
VoStatusCode VoTrimCurve::realKnotVector(double knots[]) const {
    const zq_spline* spline = VoFriend::splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (!knots) return kInvalidArgument;
    std::ranges::copy(spline->knots, knots);
    return kSuccess;
}

VoStatusCode VoTrimCurve::eval(double t, double* P, double* dP, double* ddP) const {
    const zq_spline* spline = VoFriend::splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (!P && !dP && !ddP) return kInvalidArgument;
    double found[3][4];
    // All three are worked out into local buffers, so a caller may leave out any two of them and a
    // failure leaves the outputs as they were.
    if (zq_eval1_2(t, spline, found[0], found[1], found[2]) < 0) return kFailure;
    double* const wanted[] = {P, dP, ddP};
    // Only u and v are handed out, so each array needs room for two doubles.
    for (int i = 0; i < 3; ++i)
        if (wanted[i]) std::copy_n(found[i], 2, wanted[i]);
    return kSuccess;
}

// Changes the wrapper's spline in place. Code 52000 covers a missing spline as well as one that
// isn't periodic; 52001 means the conversion itself failed.
VoStatusCode VoTrimCurve::periodicToNonPeriodic() {
    if (!isValid()) return kInvalidWrapper;
    zq_spline* spline = VoFriend::splineOf(this);
    if (!spline || spline->form != ZQ_FORM_PERIODIC) return fail(52000);
    return zq_bs_mek(spline, 0) == 0 ? kSuccess : fail(52001);
}

// ---- In space

bool VoTrimCurve::isReversed() const {
    return zq_te_runs_back(recordOf<zq_tedge>(this));
}

namespace {

/// A new curve on a new node, drawn from the edge's curve in the surface's parameters.
VoCurve* draw(const VoTrimCurve* curve, double tolerance, const double (*matrix)[4] = nullptr,
              bool turned = false) {
    // The drawn spline belongs to this function: the scene curve is copied from it, and it is
    // freed below even if no curve came out.
    zq_spline* spline = api::drawInSpace(recordOf<zq_tedge>(curve), tolerance);
    if (!spline) return nullptr;
    if (turned) zq_bs_dir_rev(spline);
    if (matrix) MO_transform_zq_spline(matrix, spline);
    VoCurve* drawn = api::curveCopyFromZQSpline(spline);
    zq_delete(&spline);
    return drawn;
}

}  // namespace

VoCurve* VoTrimCurve::unaffected3DCopy(double tolerance) const {
    return draw(this, tolerance);
}
VoCurve* VoTrimCurve::unaffected3DCopyNoReverse(double tolerance) const {
    // Turns the drawn curve round only where the edge runs back; for other edges the result is the
    // same as from unaffected3DCopy.
    return draw(this, tolerance, nullptr, isReversed());
}
VoCurve* VoTrimCurve::affected3DCopy(const VoTM& tm, double tolerance) const {
    return draw(this, tolerance, VoFriend::getMatrix(tm));
}
VoCurve* VoTrimCurve::worldSpace3DCopy(double tolerance) const {
    // Tested here because the node is looked up through m_parent before draw gets to see the edge.
    if (!isValid()) return nullptr;
    return affected3DCopy(api::trueWorldMatrix(DAG_ss_get_dag_node(m_parent)), tolerance);
}
