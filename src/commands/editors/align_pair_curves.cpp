// Where a pair joins curves: in space, or on the surface that both lie on.
#include <algorithm>
#include <cmath>

#include "commands/editors/align_pair.h"
#include "geometry/edits/reshape.h"
#include "nurbs/curves/knots.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

using Spline = ZqOwned<zq_spline>;

/// As it stands in the world, whichever way the contact runs.
Spline worldCurve(const MoContact& contact) {
    // A free curve is taken from its node and moved into the world, since the node holds it in its
    // own coordinates; other contacts give their world curve. Null when there is none.
    if (!contact.isFreeCurve())
        return Spline(contact.xyzCurve(true) ? zq_copy(contact.xyzCurve(true)) : nullptr);
    const zq_spline* own = DAG_get_spline_n(contact.node(), contact.contact().curveNumber);
    if (!own || own->spans < 1) return nullptr;
    Spline curve(zq_copy(own));
    double toWorld[4][4];
    contact.instance().worldMatrixArray(toWorld);
    zq_transform(curve.get(), toWorld);
    return curve;
}

// Compares exactly, which works because both stem from the same numbers: a curve that no step has
// touched is equal to the last bit.
bool isSameCurve(const zq_spline& a, const zq_spline& b) {
    return a.knots == b.knots && a.cvs == b.cvs;
}

double placeOf(const zq_spline& curve, const AlignPartner& partner) {
    switch (partner.at) {
        case AlignPartner::At::Start:
            return curve.start();
        case AlignPartner::At::End:
            return curve.end();
        default:
            return std::lerp(curve.start(), curve.end(), partner.share);
    }
}

}  // namespace

/// One end or place after the other: position, tangent, curvature.
int AlignPair::bringTogether(zq_spline& a, zq_spline& b) {
    const double ta = placeOf(a, partners[0]), tb = placeOf(b, partners[1]);
    const int position = positionAsked();
    // Counted from what was applied before: 2 asked after 1 gives a factor of 2, and 1 in the next
    // run. A curve uses just the first of its two numbers.
    const auto factor = [&](int i) { return partners[i].tangents[0] / appliedTangents[2 * i]; };
    const auto bulge = [&](int i) { return partners[i].bulges[0] - appliedBulges[2 * i]; };
    int status = MO_align_crv_C0(&a, ta, &b, tb, position);
    if (status == ALIGN_DONE) status = MO_align_crv_G1(&a, ta, &b, tb, tangentAsked(), factor(0), factor(1));
    if (status == ALIGN_DONE) status = MO_align_crv_G2(&a, ta, &b, tb, curvatureAsked(), bulge(0), bulge(1));
    // Too few points isn't the end: what was reached stays, and the answer is NotSmooth.
    const bool isSmooth = status != ALIGN_TOO_FEW_POINTS;  // a polyline meets a bent curve
    if (isSmooth && status != ALIGN_DONE) return status;
    for (const int i : {0, 1}) {
        if (tangent != ALIGN_NONE) appliedTangents[2 * i] = partners[i].tangents[0];
        if (curvature != ALIGN_NONE) appliedBulges[2 * i] = partners[i].bulges[0];
        // The edge of a surface gets no knots in joinCurves: they would make its copy differ from
        // the one before, and the answer would be that it can't move.
        const bool isOwnCurve = areOnOneSurface() || (i ? *second : *first).isFreeCurve();
        if (partners[i].knots > 0 && isOwnCurve) zq_bs_add_kn(i ? tb : ta, partners[i].knots, i ? &b : &a);
    }
    return isSmooth ? int(ALIGN_DONE) : NotSmooth;
}

// Both curves are joined as copies in the world; then the free ones that changed go back to their
// nodes.
int AlignPair::joinCurves() {
    const MoContact* const contacts[] = {&*first, &*second};
    Spline curves[] = {worldCurve(*first), worldCurve(*second)};
    if (!curves[0] || !curves[1]) return ALIGN_NO_CURVE;
    const Spline before[] = {Spline(zq_copy(curves[0].get())), Spline(zq_copy(curves[1].get()))};
    int status = bringTogether(*curves[0], *curves[1]);
    if (status != ALIGN_DONE && status != NotSmooth) return status;
    for (const int i : {0, 1}) {
        if (isSameCurve(*curves[i], *before[i])) continue;
        const JoinedRows end{{false, partners[i].at == AlignPartner::At::End}, orderAsked()};
        // A fold counts at an end of the curve, not at a place inside, and just if it wasn't there
        // before.
        if (partners[i].at != AlignPartner::At::Inside && runsBack(*sheetOf(*curves[i]), end) &&
            !runsBack(*sheetOf(*before[i]), end))
            status |= NotSmooth;
        // This one would have had to move but isn't a free curve: nothing is written, and the
        // answer gets a flag beside whatever else it holds.
        if (!contacts[i]->isFreeCurve()) {
            status |= i ? SecondCannotMove : FirstCannotMove;
            continue;
        }
        // Unchanged curves have left the loop above, so the way to the world and back doesn't
        // round them.
        double toNode[4][4];
        contacts[i]->instance().inverseWorldMatrixArray(toNode);
        zq_transform(curves[i].get(), toNode);
        MO_reshape_curve(contacts[i]->node(), contacts[i]->contact().curveNumber, *curves[i]);
    }
    return status;
}

/// In the parameters of the surface that both lie on.
int AlignPair::joinOnSurface() {
    MO_Curve_on_Surface* const curves[] = {first->contact().curve, second->contact().curve};
    if (curves[0] == curves[1]) return ALIGN_NO_CURVE;
    Spline now[] = {Spline(zq_copy(curves[0]->spline)), Spline(zq_copy(curves[1]->spline))};
    const int status = bringTogether(*now[0], *now[1]);
    if (status != ALIGN_DONE && status != NotSmooth) return status;
    // release() hands the new curve over; an unchanged one is freed along with now.
    for (const int i : {0, 1})
        if (!isSameCurve(*now[i], *curves[i]->spline))
            DAG_replace_curve_on_surface(curves[i], now[i].release(), MO_cos_sides(curves[i]));
    return status;
}
