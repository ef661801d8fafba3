/*
 * Builds surfaces from points, axes and curves: swept and revolved ones, planes, ruled ones and
 * patches between four sides. Sweeps and revolutions go through one product of two curves, in
 * which a rule places a control point for each pair of theirs. Spheres, cones and tori only
 * prepare a profile and have it revolved. Ruled surfaces join two curves made compatible first,
 * and the patch between four curves is a sum of such ruled ones. Unusable input gives null, and a
 * surface that is answered belongs to the caller.
 */
#include "nurbs/surfaces/primitives.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <numbers>

#include "base/linear.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using namespace nurbs;
using qxLinear::Vector;
using std::numbers::pi;

namespace {

using Spline = ZqOwned<zq_spline>;
using Surface = ZqOwned<zq_surface>;

// Null pointers count as not finite, so callers need no test of their own. Three coordinates are
// read from each.
bool areFinite(std::initializer_list<const double*> points) {
    return std::all_of(points.begin(), points.end(), [](const double* p) {
        return p && std::isfinite(p[0]) && std::isfinite(p[1]) && std::isfinite(p[2]);
    });
}

zq_surface* finished(zq_surface* surface) {
    zq_set_poleuv(surface);
    zq_set_formuv(surface);
    return surface;
}

// Failure shows in the null surface alone: with a surface the error becomes 0, whatever code was
// passed. Callers may leave the error out.
zq_surface* withError(zq_surface* surface, int code, int* error) {
    if (error) *error = surface ? 0 : code;
    return surface;
}

void give(const Vector& v, double* out) {
    std::copy_n(v.data(), 3, out);
}

/// The point P of a profile turned as the unit vector Q of the xy plane has turned from the x axis, and moved along the
/// axis by Q's height. `data` holds a point on the axis and its unit direction.
void turned(const double* P, const double* Q, const double* data, double* out) {
    const Vector point(data), axis(data + 3), fromPoint = Vector(P) - point;
    const Vector height = axis * dot(fromPoint, axis), radial = fromPoint - height;
    // For Q = (0, 1, 0), a quarter turn, the radial part is replaced by its cross product with the
    // axis while the height stays. A point on the axis has no radial part and is merely moved by
    // Q's height.
    give(point + height + axis * Q[2] + radial * Q[0] + cross(axis, radial) * Q[1], out);
}
// The same with the arguments changed over, for products in which the turning curve comes first
// and runs in u.
void turnedBy(const double* Q, const double* P, const double* data, double* out) {
    turned(P, Q, data, out);
}

// An own copy with exactly three coordinates, lifted from fewer if need be. Null for an unusable
// spline or one of more than three dimensions, so callers need only test the result.
Spline spaceCopy(const zq_spline* spline) {
    Spline copy(isSound(spline) && spline->rational >= 0 ? zq_bs_copy(spline) : nullptr);
    while (copy && copy->dim < 3) zq_bs_dim_up(copy.get());
    return copy && copy->dim == 3 ? std::move(copy) : nullptr;
}

/// Revolves a profile as a curve about the z axis, at distance 1, tells; u runs along that curve or the profile.
zq_surface* revolveAlong(const Spline& arc, const zq_spline* profile, const Vector& point, Vector axis,
                         bool aboutInU) {
    const Spline p = spaceCopy(profile);
    const double length = axis.length();
    if (!p || !(length > ZQ_tol_mach)) return nullptr;
    // The rule takes the axis as a unit vector. At any other length the heights and the turned
    // parts would be scaled.
    axis /= length;
    double data[6];
    give(point, data);
    give(axis, data + 3);
    // Callers hand over the curve straight from its builder, so a failure there arrives here as
    // null.
    if (!arc) return nullptr;
    // The first curve runs in u, and the rule gets its point first. That is why the order of
    // curves and the rule change together.
    return finished(aboutInU ? zq_srf_aff(arc.get(), p.get(), turnedBy, data)
                             : zq_srf_aff(p.get(), arc.get(), turned, data));
}

zq_surface* revolve(const zq_spline* profile, const Vector& point, const Vector& axis, double angle0,
                    double angle1, bool aboutInU) {
    constexpr double origin[] = {0, 0, 0}, x[] = {1, 0, 0}, z[] = {0, 0, 1};
    // On the unit circle the rule's Q is the cosine and sine of the angle with height 0, which
    // makes it a pure turn.
    return revolveAlong(Spline(zq_bs_carc_ang(origin, z, 1, x, angle0, angle1)), profile, point, axis,
                        aboutInU);
}

}  // namespace

// Two curves

zq_surface* zq_srf_aff(const zq_spline* alongU, const zq_spline* alongV, ZqSurfaceRule rule,
                       const double* data) {
    // The rule has to be affine in each of its two points while the other is held. Only then does
    // placing control points give the same surface as placing the curves' points, as with a sum or
    // a turn.
    const Spline a = spaceCopy(alongU), b = spaceCopy(alongV);
    if (!a || !b || !rule) return nullptr;
    zq_surface* s = zq_bld_srf_uv_bs(a.get(), b.get());
    const auto plain = [](const zq_spline& spline, int i, double* point) {
        const double weight = spline.weight(i);
        for (int c = 0; c < 3; ++c) point[c] = spline.cv(i)[c] / weight;
        return weight;
    };
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            double P[3], Q[3], *cv = s->cv(i, j);
            // The rule sees true places, with the weights divided out, and the new weight is the
            // product of both. Weights 0.5 and 0.8 give 0.4, by which the placed point is
            // multiplied again below.
            const double weight = plain(*a, i, P) * plain(*b, j, Q);
            rule(P, Q, data, cv);
            // Without weights a control point has three numbers, and there is no fourth to write.
            if (!s->rational) continue;
            for (int c = 0; c < 3; ++c) cv[c] *= weight;
            cv[3] = weight;
        }
    if (!isSound(s)) zq_delete(&s);
    return s;
}

void zq_fn_srf_sum(const double* P, const double* Q, const double* data, double* out) {
    for (int c = 0; c < 3; ++c) out[c] = P[c] + Q[c] + data[c];
}

zq_surface* zq_srf_extr_bs(const zq_spline* profile, const double* direction, double distance, double v0,
                           double v1) {
    constexpr double origin[3] = {};
    // A distance of 0 would leave a surface without area. A negative one is fine and goes against
    // the direction.
    if (!areFinite({direction}) || !std::isfinite(distance) || distance == 0) return nullptr;
    const Vector way(direction);
    if (!(way.length() > ZQ_tol_mach)) return nullptr;
    // The direction's own length doesn't count: (0, 0, 2) with distance 5 ends at (0, 0, 5).
    const Vector end = way * (distance / way.length());
    const Spline line(zq_bs_line_t2pt(v0, v1, origin, end.data()));
    // The line starts at the origin and nothing is added, so the profile itself is the edge at v0.
    return line ? finished(zq_srf_aff(profile, line.get(), zq_fn_srf_sum, origin)) : nullptr;
}

zq_surface* zq_tab_cyl(const zq_spline* directrix, const zq_spline* generatrix) {
    double start[5] = {};
    if (zq_set_pt_soe_bs(generatrix, 0, start) != 0) return nullptr;
    // Taking off the generatrix's start makes the directrix the surface's first edge in v. A
    // generatrix from (1, 2, 3) gets the offset (-1, -2, -3).
    for (double& x : start) x = -x;
    return finished(zq_srf_aff(directrix, generatrix, zq_fn_srf_sum, start));
}

// About an axis

zq_surface* zq_srf_rev_fit(const zq_spline* profile, const double* p1, const double* p2, int* error) {
    if (!areFinite({p1, p2})) return withError(nullptr, -1, error);
    // The axis runs from the first point to the second. If they coincide it has no length and the
    // revolution gives null, which becomes error -1.
    return withError(revolve(profile, Vector(p1), Vector(p2) - Vector(p1), 0, 2 * pi, true), -1, error);
}

zq_surface* zq_srf_rev_seg_fit(const zq_spline* profile, const double* point, const double* axis,
                               double angle0, double angle1, int* error) {
    // Testing the difference covers both angles, since it isn't finite when either of them isn't.
    if (!areFinite({point, axis}) || !std::isfinite(angle1 - angle0)) return withError(nullptr, -1, error);
    // Here the profile runs in u and the angle in v, the other way round than in zq_srf_rev_fit.
    return withError(revolve(profile, Vector(point), Vector(axis), angle0, angle1, false), -1, error);
}

zq_surface* zq_srf_rev_seg_fit_helix(const zq_spline* profile, const double* point, const double* axis,
                                     double pitch, double angle0, double angle1, double tolerance,
                                     int* error) {
    if (!areFinite({point, axis}) || !std::isfinite(angle1 - angle0)) return withError(nullptr, -1, error);
    // The helix' height moves the profile along the axis while its turn revolves it. A helix that
    // couldn't be made is caught in revolveAlong.
    const Spline helix(zq_bs_helix(pitch, angle0, angle1, tolerance));
    return withError(revolveAlong(helix, profile, Vector(point), Vector(axis), false), -1, error);
}

zq_surface* zq_srf_rev_along(const zq_spline* profile, const zq_spline* way, const double* point,
                             const double* axis) {
    if (!isSound(way) || !areFinite({point, axis})) return nullptr;
    // The way is read about the z axis, and its distance from there scales the profile's: at
    // distance 2 the profile lies twice as far from the axis.
    return revolveAlong(Spline(zq_bs_copy(way)), profile, Vector(point), Vector(axis), false);
}

zq_surface* zq_srf_sph(const double* centre, double radius) {
    // Turning about -y leads from x up to z, so the meridian runs from the lowest point to the
    // highest. The poles thereby lie at the two ends of v.
    constexpr double x[] = {1, 0, 0}, y[] = {0, -1, 0};
    if (!areFinite({centre}) || !(radius > 0)) return nullptr;
    const Vector c(centre), start = c + Vector(x);
    const Spline meridian(zq_bs_carc_ang(centre, y, radius, start.data(), -pi / 2, pi / 2));
    return meridian ? revolve(meridian.get(), c, Vector::zAxis, 0, 2 * pi, true) : nullptr;
}

zq_surface* zq_srf_cyl(const double* from, const double* to, double radius) {
    return zq_srf_cne(from, to, radius, radius);
}

zq_surface* zq_srf_cne(const double* from, const double* to, double r0, double r1) {
    // One radius may be 0, which gives a tip, but not both. The negated comparisons also turn away
    // radii that aren't numbers.
    if (!areFinite({from, to}) || !(r0 >= 0) || !(r1 >= 0) || !(r0 + r1 > 0) || !std::isfinite(r0 + r1))
        return nullptr;
    const Vector a(from), b(to), axis = b - a;
    if (!(axis.length() > ZQ_tol_mach)) return nullptr;
    const Vector out = axis.orthogonalVector();
    // The line's parameter goes from 0 to the axis' length, so v is the height above the first
    // point.
    const Spline line(zq_bs_line_t2pt(0, axis.length(), (a + out * r0).data(), (b + out * r1).data()));
    return line ? revolve(line.get(), a, axis, 0, 2 * pi, true) : nullptr;
}

zq_surface* zq_srf_tor(const double* centre, const double* axis, double major, double minor) {
    if (!areFinite({centre, axis}) || !(Vector(axis).length() > ZQ_tol_mach)) return nullptr;
    const Vector start = Vector(axis).orthogonalVector();
    // At an angle of pi the tube is major - minor away from the axis, which is 0 when both are
    // equal. A range from -pi to pi puts that place at both ends.
    const double v0 = major == minor ? -pi : 0;  // touching the axis is a pole, which belongs at the ends
    return zq_srf_tor_seg(centre, axis, major, minor, start.data(), 0, 2 * pi, v0, v0 + 2 * pi);
}

zq_surface* zq_srf_tor_seg(const double* centre, const double* axis, double major, double minor,
                           const double* start, double u0, double u1, double v0, double v1, int* error) {
    // Ranges may exceed a full turn by kSameAngle, so that one computed with rounding still
    // passes.
    const bool sized = major > 0 && minor > 0 && std::isfinite(major + minor) && u0 < u1 && v0 < v1 &&
                       u1 - u0 <= 2 * pi + kSameAngle && v1 - v0 <= 2 * pi + kSameAngle;
    // Error 1 stands for sizes and ranges, and for a failure while building; 2 for points and
    // directions that can't be used.
    if (!sized) return withError(nullptr, 1, error);
    if (!areFinite({centre, axis, start})) return withError(nullptr, 2, error);
    Vector along(axis), out(start);
    const double size = out.length();
    if (!(along.length() > ZQ_tol_mach)) return withError(nullptr, 2, error);
    along /= along.length();
    // The start direction needn't be square to the axis: with the axis along z, (1, 0, 5) becomes
    // (1, 0, 0).
    out -= along * dot(out, along);
    // Measured against the length before, as a start along the axis leaves nothing here but
    // rounding.
    if (!(out.length() > ZQ_tol_mach * std::max(size, 1.0))) return withError(nullptr, 2, error);
    out /= out.length();
    const Vector middle = Vector(centre) + out * major;
    // The tube begins outside and turns towards the axis' direction.
    const Spline tube(zq_bs_ell(middle.data(), (out * minor).data(), (along * minor).data(), v0, v1));
    zq_surface* torus = tube ? revolve(tube.get(), Vector(centre), along, u0, u1, true) : nullptr;
    return withError(torus, 1, error);
}

// Planes

zq_surface* zq_srf_bilin(const double* P00, const double* P01, const double* P10, const double* P11,
                         int dim) {
    constexpr double knots[] = {0, 1};
    if (!P00 || !P01 || !P10 || !P11 || dim < 1 || dim > 4) return nullptr;
    double points[16];
    int i = 0;
    // Control points go along u first, and the first digit of a name belongs to u. So P10 comes
    // before P01 here, unlike in the arguments.
    for (const double* p : {P00, P10, P01, P11}) std::copy_n(p, dim, points + dim * i++);
    return zq_srf_from_array(dim, 0, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, points, knots, knots);
}

namespace {

/// origin + u A + v B over a range of both.
zq_surface* planeOver(const Vector& origin, const Vector& A, const Vector& B, const double* low,
                      const double* high) {
    // Compares the sine of the angle between the directions, whatever their lengths. A direction
    // of length 0 fails as well.
    if (!(cross(A, B).length() > ZQ_tol_mach * A.length() * B.length())) return nullptr;
    const auto at = [&](double u, double v) { return origin + A * u + B * v; };
    zq_surface* s = zq_srf_bilin(at(low[0], low[1]).data(), at(low[0], high[1]).data(),
                                 at(high[0], low[1]).data(), at(high[0], high[1]).data());
    // The patch comes with parameters from 0 to 1. Stretching them to the ranges asked for makes
    // (u, v) lie at origin + u A + v B.
    if (s && (zq_srf_chv_lnu(s, low[0], high[0]) != 0 || zq_srf_chv_lnv(s, low[1], high[1]) != 0))
        zq_delete(&s);
    return s;
}

}  // namespace

zq_surface* zq_srf_pln(const double* P, const double* Q, const double* R) {
    constexpr double low[] = {0, 0}, high[] = {1, 1};
    if (!areFinite({P, Q, R})) return nullptr;
    // P lies at (0, 0), Q at (1, 0) and R at (0, 1); three points in a line are turned away by
    // planeOver.
    return planeOver(Vector(P), Vector(Q) - Vector(P), Vector(R) - Vector(P), low, high);
}

zq_surface* zq_srf_ipl(const double* point, const double* normal, const zq_mmbox* box) {
    if (!areFinite({point, normal}) || !box || !areFinite({box->min, box->max})) return nullptr;
    Vector axis(normal), u, v;
    if (zq_V_basis_3d(axis.data(), u.data(), v.data()) != 0) return nullptr;
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    for (int corner = 0; corner < 8; ++corner) {
        // The three bits choose between least and greatest in x, y and z: corner 5 takes the
        // greatest x, the least y and the greatest z.
        const Vector p((corner & 1 ? box->max : box->min)[0], (corner & 2 ? box->max : box->min)[1],
                       (corner & 4 ? box->max : box->min)[2]);
        // Measured from the given point, which therefore has the parameters (0, 0) even where it
        // lies outside the box.
        const double place[] = {dot(p - Vector(point), u), dot(p - Vector(point), v)};
        for (int c = 0; c < 2; ++c)
            low[c] = std::min(low[c], place[c]), high[c] = std::max(high[c], place[c]);
    }
    // The box of a straight line along an axis may have no width in the plane: as wide as it is long, then.
    for (int c = 0; c < 2; ++c)
        if (const double half = (high[1 - c] - low[1 - c]) / 2; high[c] - low[c] <= ZQ_tol_dist && half > 0)
            low[c] -= half, high[c] += half;
    return planeOver(Vector(point), u, v, low, high);
}

zq_surface* zq_pln_from_axes_and_box(const double* origin, const double* A, const double* B,
                                     const zq_mmbox* box) {
    if (!areFinite({origin, A, B}) || !box) return nullptr;
    // The box is no box in space here: its first two coordinates are the ranges of u and v,
    // counted in lengths of A and B.
    return planeOver(Vector(origin), Vector(A), Vector(B), box->min, box->max);
}

// Between curves

zq_surface* zq_srf_rule(const zq_spline* a, const zq_spline* b, double t0, double t1, int direction) {
    if (!isSound(a) || !isSound(b) || a->dim != b->dim || !(t0 < t1) || !std::isfinite(t1 - t0))
        return nullptr;
    const Spline first(zq_bs_copy(a)), last(zq_bs_copy(b));
    // Curves that already share degree, knots and kind of weights are taken as they are, point by
    // point.
    const bool alike = a->degree == b->degree && a->knots == b->knots && a->rational == b->rational;
    if (!alike && zq_bs_compat(last.get(), first.get()) != 0) return nullptr;
    const zq_spline& curve = *first;
    zq_surface* s =
        zq_bld_srf(curve.dim, curve.degree, 1, curve.spans, 1, curve.rational, curve.form, ZQ_FORM_OPEN);
    s->u.knots = curve.knots;
    s->v.knots = {t0, t1};
    s->cvs = curve.cvs;
    // Points along u lie next to each other, so the first curve is the row at t0 and the second
    // simply follows as the row at t1.
    s->cvs.insert(s->cvs.end(), last->cvs.begin(), last->cvs.end());
    // A form taken from the first curve holds for the surface only if the second has the same one
    // and neither was changed.
    if (!alike || a->form != b->form) s->u.form = ZQ_FORM_INVALID;
    // For direction 0 the parameters are exchanged, and the given curves run in v instead of u.
    if (direction == 0) zq_srf_trns(s);
    return finished(s);
}

namespace {

/// Cuts a spline into pieces so short that within each the length grows evenly with the parameter.
void addEvenPieces(zq_spline& s, double tolerance) {
    struct Stretch {
        double from, to;
        int depth;
    };
    std::vector<Stretch> open;
    std::vector<double> cuts;
    // Twelve halvings at most, so one span gives no more than 4096 pieces even if it never gets
    // even.
    for (int i = 0; i < s.spans; ++i) open.push_back({s.knots[s.degree - 1 + i], s.knots[s.degree + i], 12});
    while (!open.empty()) {
        const auto [from, to, depth] = open.back();
        open.pop_back();
        if (!(to - from > ZQ_tol_knot)) continue;
        cuts.push_back(from);
        const double middle = (from + to) / 2;
        // Both halves of an arc are as long as each other, and it isn't even nevertheless.
        double quarters[4], length = 0;
        for (int i = 0; i < 4; ++i)
            length += quarters[i] = zq_len_seg_Rom(&s, std::lerp(from, to, i / 4.0),
                                                   std::lerp(from, to, (i + 1) / 4.0), tolerance);
        // Quarters of 1, 1.2, 1.2 and 1 have a mean of 1.1, so a tolerance of 0.05 halves the
        // stretch, although its halves are both 2.2 long.
        const bool isEven = std::ranges::all_of(
            quarters, [&](double quarter) { return std::abs(quarter - length / 4) <= tolerance; });
        if (depth == 0 || isEven) continue;
        open.push_back({from, middle, depth - 1});
        open.push_back({middle, to, depth - 1});
    }
    // Knots go in only when all lengths are measured, so the spline isn't changed while it is
    // being read.
    for (const double t : cuts)
        if (t > s.start()) zq_bs_add_kn(t, s.degree, &s);
}

}  // namespace

zq_surface* zq_srf_rul_albs(const zq_curve* pair, double tolerance) {
    if (!pair || pair->pieces != 2 || !(tolerance > 0)) return nullptr;
    const Spline curves[] = {Spline(zq_bs_copy(pair->first)), Spline(zq_bs_copy(pair->first->next))};
    for (const Spline& curve : curves) {
        if (zq_bs_end_trim(curve.get()) != 0) return nullptr;
        // A ruling joins equal parameters of both curves. Pieces in which length grows evenly let
        // it join places equally far along them.
        addEvenPieces(*curve, tolerance);
        // Failure isn't final here: the curve then goes through zq_bs_chv_ln01 instead, and the
        // surface is still built.
        if (zq_bs_Bez_to_pc_al(curve.get(), 1) != 0) zq_bs_chv_ln01(curve.get());
    }
    return zq_srf_rule(curves[0].get(), curves[1].get(), 0, 1);
}

namespace {

// End 0 is the start and 1 the end. The array has room for more than the three coordinates that
// are used.
Vector endOf(const Spline& curve, int end) {
    double p[5] = {};
    zq_set_pt_soe_bs(curve.get(), end, p);
    return Vector(p);
}

double gap(const Spline& a, int endA, const Spline& b, int endB) {
    return (endOf(a, endA) - endOf(b, endB)).length();
}

/// Turns four curves so that each ends where the next one starts, or as near as any choice of directions gets. Closed ones do that either
/// way: then opposite ones run beside each other, and the first ones stay as they are.
void orient(Spline (&ring)[4]) {
    // Ends and quarter points are read once, so the sixteen choices can be compared without
    // reversing a curve.
    Vector ends[4][2], quarters[4][2];
    for (const int i : {0, 1, 2, 3})
        for (const int end : {0, 1}) {
            ends[i][end] = endOf(ring[i], end);
            double place[5] = {};
            zq_eval_bs_0(std::lerp(ring[i]->start(), ring[i]->end(), end ? 0.75 : 0.25), ring[i].get(),
                         place);
            quarters[i][end] = Vector(place);
        }
    constexpr double kBeside = 1e-3, kBetter = 1 - 1e-6;
    int best = 0;
    double least = std::numeric_limits<double>::max();
    for (int turned = 0; turned < 16; ++turned) {
        // The first curve has the highest bit: 8 turns it alone, 1 only the last. Counting up
        // tries turns of the later curves first, and among equals the earlier choice stays.
        const auto isTurned = [=](int i) { return turned >> (3 - i) & 1; };
        double off = 0;
        for (const int i : {0, 1, 2, 3}) {
            const int next = (i + 1) % 4;
            // A curve that isn't turned leaves at its end 1 and is entered at its end 0; for a
            // turned one it is the other way round.
            off += (ends[i][!isTurned(i)] - ends[next][isTurned(next)]).length();
        }
        for (const int i : {0, 1})
            for (const int end : {0, 1}) {
                // Opposite sides of a ring run against each other. If both are turned or neither
                // is, the first quarter of one lies beside the last quarter of the other.
                const int itsEnd = isTurned(i) == isTurned(i + 2) ? !end : end;
                off += kBeside * (quarters[i][end] - quarters[i + 2][itsEnd]).length();
            }
        // A choice has to be better by more than a millionth, so rounding can't turn curves that
        // fit equally well either way.
        if (off < kBetter * least) least = off, best = turned;
    }
    for (const int i : {0, 1, 2, 3})
        if (best >> (3 - i) & 1) zq_bs_dir_rev(ring[i].get());
}

/// Ends of weight 1, so that curves agree at their corners as weighted points too. Unequal ends take a common factor in
/// all coordinates, which costs a degree and changes nothing else.
bool normaliseWeights(zq_spline& s) {
    zq_bs_make_rat(&s);
    const double first = s.cv(0)[s.dim], last = s.cv(s.cvCount() - 1)[s.dim];
    // End weights of 0 or of different signs have no common factor that makes both 1 without
    // passing through 0.
    if (!(first * last > 0)) return false;
    if (std::abs(first - last) <= kRounding * std::abs(first)) {
        // Dividing coordinates and weights alike moves no point of the curve.
        for (double& x : s.cvs) x /= first;
        return true;
    }
    if (s.degree >= kMaxDegree) return false;
    // The factor goes evenly from one end to the other: weights 2 and 4 take 0.5 at the start and
    // 0.25 at the end, and both become 1.
    setPolygon(s, timesLinear(polygonOf(s), 1 / first, 1 / last));
    return true;
}

// Moves both ends to their middle, weights included, so that they agree exactly afterwards. The
// curves need the same number of values in a control point.
void meetAt(zq_spline& a, int endA, zq_spline& b, int endB) {
    double* p = a.cv(endA ? a.cvCount() - 1 : 0);
    double* q = b.cv(endB ? b.cvCount() - 1 : 0);
    for (int c = 0; c < a.stride(); ++c) p[c] = q[c] = (p[c] + q[c]) / 2;
}

/// The side that is missing, from the end of one neighbour to the next: whichever ends are nearer to each other.
Spline closing(const Spline& before, const Spline& opposite, const Spline& after) {
    const auto freeEnd = [&](const Spline& curve) {
        const double atStart = std::min(gap(curve, 0, opposite, 0), gap(curve, 0, opposite, 1));
        const double atEnd = std::min(gap(curve, 1, opposite, 0), gap(curve, 1, opposite, 1));
        // The end nearer to the opposite side is taken as joined to it, so the other one is free:
        // a nearer start selects end 1.
        return endOf(curve, atStart < atEnd);
    };
    return Spline(zq_bs_line_2pt(freeEnd(before).data(), freeEnd(after).data()));
}

}  // namespace

zq_surface* zq_srf_4bs(const zq_spline* a, const zq_spline* b, const zq_spline* c, const zq_spline* d) {
    const zq_spline* given[] = {a, b, c, d};
    // One side may be missing, as its neighbours then tell where it goes. With two missing that
    // can't be told.
    if (std::count(given, given + 4, nullptr) > 1) return nullptr;
    Spline ring[4];
    for (int i = 0; i < 4; ++i)
        if (given[i]) {
            ring[i] = spaceCopy(given[i]);
            if (!ring[i] || zq_bs_end_trim(ring[i].get()) != 0) return nullptr;
        }
    // For a missing second side these are the first, the fourth and the third. Their directions
    // aren't settled yet, which closing allows for.
    for (int i = 0; i < 4; ++i)
        if (!ring[i]) ring[i] = closing(ring[(i + 3) % 4], ring[(i + 2) % 4], ring[(i + 1) % 4]);
    // Needs all four sides, so it comes after the missing one is filled in.
    orient(ring);

    const bool weighted = std::any_of(ring, ring + 4, [](const Spline& s) { return s->rational != 0; });
    // One weighted side makes all of them weighted: the corners are averaged with their weights
    // and must have the same layout.
    if (weighted && !std::all_of(ring, ring + 4, [](const Spline& s) { return normaliseWeights(*s); }))
        return nullptr;
    zq_spline &atV0 = *ring[0], &atU1 = *ring[1], &atV1 = *ring[2], &atU0 = *ring[3];
    // Round the ring opposite sides run against each other. With these two reversed, both pairs
    // run the same way, from 0 to 1 in u or in v.
    zq_bs_dir_rev(&atV1);
    zq_bs_dir_rev(&atU0);
    // Opposite sides get a common degree and common knots here, so either of a pair can later
    // stand for both.
    if (zq_bs_compat(&atV1, &atV0) != 0 || zq_bs_compat(&atU1, &atU0) != 0) return nullptr;
    // The four corners in turn, each shared by one side along u and one along v. If they differed,
    // the parts added below wouldn't cancel along the edges.
    meetAt(atV0, 0, atU0, 0);
    meetAt(atV0, 1, atU1, 0);
    meetAt(atV1, 0, atU0, 1);
    meetAt(atV1, 1, atU1, 1);

    // Ruled one way, plus ruled the other way, less what both have in common: the surface between the corners.
    const Surface across(zq_srf_rule(&atV0, &atV1, atU0.start(), atU0.end(), 1));
    const Surface along(zq_srf_rule(&atU0, &atU1, atV0.start(), atV0.end(), 0));
    const Spline startLine(zq_bs_line_2pt(atV0.cv(0), atV0.cv(atV0.cvCount() - 1), 3));
    const Spline endLine(zq_bs_line_2pt(atV1.cv(0), atV1.cv(atV1.cvCount() - 1), 3));
    // The surface through the four corners alone, which both ruled surfaces contain.
    const Surface corners(zq_srf_rule(startLine.get(), endLine.get(), atU0.start(), atU0.end(), 1));
    // The straight sides have their own range in u; the three surfaces can only be combined over
    // the same one.
    zq_srf_chv_lnu(corners.get(), atV0.start(), atV0.end());
    for (const Surface* s : {&across, &along, &corners}) {
        // All three need the same degrees and then the same knots, since they are added control
        // point by control point.
        if (!*s || zq_srf_up_mu_mv(s->get(), atV0.degree, atU0.degree) != 0) return nullptr;
        zq_srf_crv_knots(s->get(), &atV0, 0);
        zq_srf_crv_knots(s->get(), &atU0, 1);
    }
    // Along v0 the first surface gives the side itself, and the second the straight line between
    // its corners. Taking off the corner surface removes that line again and leaves the side.
    const Surface sum(zq_srf_merge(across.get(), along.get(), 1));
    return sum ? finished(zq_srf_merge(sum.get(), corners.get(), 0)) : nullptr;
}
