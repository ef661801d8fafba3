/*
 * Picks the normal that offsets of a curve are measured against, and remembers it in the curve's
 * own space. Each call takes the remembered normals through the current placement, lets them
 * settle the sign or plane, and stores the result for the next call. Calls therefore depend on
 * earlier ones until the wanted direction changes.
 */
#include "shapes/offsets/offset_side.h"

#include <cmath>

#include "base/linear/matrix.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/samples.h"

using qxLinear::Vector;

namespace {

constexpr double kUpright = 1e-3;
const Vector kViews[] = {{0, -1, 0}, {1, 0, 0}};

/// Of the planes that hold a line, the one that faces there most.
Vector planeOfLine(const zq_spline& line, const Vector& wanted) {
    double from[3], to[3];
    zq_eval_bs_0(line.start(), &line, from), zq_eval_bs_0(line.end(), &line, to);
    Vector along = qxLinear::Point(to) - qxLinear::Point(from);
    if (!along.normalize()) return wanted;
    // A view almost along the line leaves too short a remainder to trust: for a line along z with
    // z wanted, (0, -1, 0) decides.
    for (const Vector& view : {wanted, kViews[0], kViews[1]}) {
        Vector normal = view - along * dot(view, along);
        if (normal.length() > kUpright * view.length() && normal.normalize()) return normal;
    }
    return wanted;
}

}  // namespace

void OffsetSide::choose(const zq_spline& curve, const qxLinear::AffineMatrix& place, bool findsPlane,
                        MC_Offset& how) {
    const Vector wanted = how.normal;
    if (towards != wanted) towards = wanted, last = withoutPlane = {};
    Vector own;
    const int isFlat = MO_bs_plane_normal(&curve, own.data(), 2 * how.tolerance);
    how.planar = isFlat != 0 || !findsPlane;
    if (!findsPlane) return;
    // What lies to the left of a curve lies to the right in a mirror.
    const double hand = place.det3x3() < 0 ? -1 : 1;
    const auto inWorld = [&](const Vector& normal) {
        Vector now = normal * place * hand;
        now.normalize();
        return now;
    };
    // A placement without an inverse gives zero, which later counts as nothing remembered.
    const auto inOwn = [&](const Vector& normal) {
        const auto back = place.inverse();
        return back ? normal * *back * hand : Vector();
    };
    const Vector before = inWorld(last), known = inWorld(withoutPlane);
    if (isFlat <= 0) {
        const bool isKnown = known.length2() > 0;
        const Vector facing = isKnown ? known : before.length2() > 0 ? before : wanted;
        own = isFlat ? planeOfLine(curve, facing) : facing;
        // Returns before `withoutPlane` could be rewritten, so bending the curve further doesn't
        // let it drift.
        if (isKnown) {
            how.normal = own, last = inOwn(own);
            return;
        }
    }
    // The remembered side comes first, so a turned curve doesn't flip. Zero vectors are skipped,
    // as 0 <= 0.
    for (const Vector& to : {before, wanted, kViews[0], kViews[1]}) {
        const double same = dot(own, to);
        if (std::abs(same) <= kUpright * to.length()) continue;
        how.normal = same < 0 ? -own : own;
        last = inOwn(how.normal);
        if (isFlat <= 0) withoutPlane = last;
        return;
    }
}
