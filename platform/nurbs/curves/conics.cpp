// Conics as rational quadratics, after "The NURBS Book", chapter 7: the middle control point of a piece lies where the tangents
// at its ends meet, and its weight makes the conic.
#include "nurbs/curves/conics.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>
#include <vector>

#include "base/finite.h"
#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

using qxLinear::Vector;
using std::numbers::pi;

namespace {

// Points in the plane get z = 0, so that cross products and distances serve both dimensions.
Vector inSpace(const double* p, int dim) {
    return {p[0], p[1], dim > 2 ? p[2] : 0};
}

// The dimension is tested first, so no point is read with another one than 2 or 3.
bool isUsable(int dim, std::initializer_list<const double*> points) {
    return (dim == 2 || dim == 3) && std::all_of(points.begin(), points.end(),
                                                 [dim](const double* p) { return qx::areFinite(p, dim); });
}

// Results are optional: a null pointer is passed over, here and in copyNumber.
void give(const Vector& v, double* out, int dim) {
    if (out) std::copy_n(v.data(), dim, out);
}

void copyNumber(double value, double* out) {
    if (out) *out = value;
}

zq_spline* withError(zq_spline* spline, int* error) {
    if (error) *error = spline ? 0 : -1;
    return spline;
}

zq_curve* asCurve(zq_spline* spline) {
    return zq_crv_bs(spline);
}

/// Quadratic pieces of equal width. Within one, the curve passes from its first point to its last; the middle one is
/// where the tangents meet, and its weight makes the conic. Equal pieces meet with the same speed.
template <class PointAt, class TangentsMeet>
zq_spline* conic(int dim, double t0, double t1, int pieces, double weight, PointAt pointAt,
                 TangentsMeet tangentsMeet) {
    // Each piece ends at a double knot, so `pieces` real spans have `pieces` - 1 empty ones
    // between them, and 2 * `pieces` + 1 control points.
    zq_spline* s = zq_bld_bs(dim, nullptr, nullptr, 0, 2, 2 * pieces - 1, 1, ZQ_FORM_OPEN);
    if (!s) return nullptr;
    // The last bound is t1 itself, not a rounded sum, so callers may rely on both ends being
    // exact.
    const auto bound = [=](int i) { return i == pieces ? t1 : t0 + (t1 - t0) * i / pieces; };
    const auto put = [&](int i, const Vector& p, double w) {
        // Control points are stored multiplied by their weight.
        for (int c = 0; c < dim; ++c) s->cv(i)[c] = w * p[c];
        s->cv(i)[dim] = w;
    };
    // Even places get the points on the curve with weight 1, odd ones the meeting points of the
    // tangents. The last round only closes the curve. Two pieces fill the points 0 to 4 and six
    // knots.
    for (int i = 0; i <= pieces; ++i) {
        s->knots[2 * i] = s->knots[2 * i + 1] = bound(i);
        put(2 * i, pointAt(bound(i)), 1);
        if (i < pieces) put(2 * i + 1, tangentsMeet(bound(i), bound(i + 1)), weight);
    }
    return s;
}

/// Ellipses turn a quarter at most in one piece, give or take what measured angles are off: half a turn has two pieces, whoever draws it.
int piecesOf(double sweep) {
    constexpr double kMeasured = 1e-6;
    // Half a turn that measures a hair too much gives 2.0000001 quarters, which would round up to
    // 3; with the allowance taken off it stays 2.
    return std::max(1, static_cast<int>(std::ceil(sweep / (pi / 2) - kMeasured)));
}

zq_spline* ellipse(const Vector& centre, const Vector& A, const Vector& B, double t0, double t1, int dim) {
    // Turning B and the signs of the parameters around leaves the points as they are, since
    // cos(-t) = cos(t) and -B sin(-t) = B sin(t). The knots then rise from -t0 to -t1.
    if (t1 < t0) return ellipse(centre, A, -B, -t0, -t1, dim);
    const double sweep = t1 - t0;
    // Written as negations so that NaN fails as well. Parallel or vanishing axes span no ellipse.
    if (!(sweep > ZQ_tol_mach) || sweep > 2 * pi + nurbs::kSameAngle || !(cross(A, B).length2() > 0))
        return nullptr;
    const int pieces = piecesOf(sweep);
    // The cosine of half a piece's angle, 0.7071 for a quarter turn. As no piece exceeds about a
    // quarter, it stays well above 0.
    const double weight = std::cos(sweep / pieces / 2);
    const auto at = [&](double t, double scale) {
        return centre + (A * std::cos(t) + B * std::sin(t)) * scale;
    };
    // The tangents at a and b meet in the direction halfway between, 1 / weight as far out as the
    // curve. A and B may have any lengths and angle between them, for affine maps keep tangents
    // and weights.
    zq_spline* s = conic(
        dim, t0, t1, pieces, weight, [&](double t) { return at(t, 1); },
        [&](double a, double b) { return at((a + b) / 2, 1 / weight); });
    if (s && std::abs(sweep - 2 * pi) <= nurbs::kSameAngle) {
        // cos and sin of a whole turn aren't exactly those of 0, so the last point is copied from
        // the first to close the curve without a gap.
        std::copy_n(s->cv(0), s->stride(), s->cv(s->cvCount() - 1));
        s->form = ZQ_FORM_CLOSED;
    }
    return s;
}

/// The frame of a circle: the direction from which angles count, and the one a quarter turn on.
bool circleFrame(const double* centre, const double* normal, const double* start, int dim, Vector& first,
                 Vector& second) {
    // In the plane only the side counts from which the circle is looked at.
    Vector axis = dim == 2 ? Vector(0, 0, normal && normal[2] < 0 ? -1 : 1) : Vector(normal);
    if (!(axis.length() > 0)) return false;
    axis /= axis.length();
    first = inSpace(start, dim) - inSpace(centre, dim);
    const double size = first.length();
    // Only the part of the direction across the axis counts, so `start` needn't lie in the
    // circle's plane. If next to nothing is left, it lies on the axis and gives no direction.
    first -= axis * dot(first, axis);
    if (!(first.length() > ZQ_tol_mach * size)) return false;
    first /= first.length();
    // With this order angles grow counterclockwise as seen from the tip of the normal.
    second = cross(axis, first);
    return true;
}

/// Circle through three points: centre and normal. False for points on a line.
bool circumcircle(const Vector& a, const Vector& b, const Vector& c, Vector& centre, Vector& normal) {
    const Vector p = b - a, q = c - a, n = cross(p, q);
    const double n2 = n.length2();
    // Compares the squared sine of the angle at a with a bound, whatever the size of the triangle.
    // Points that coincide make both sides 0 and fail too.
    if (!(n2 > ZQ_tol_mach2 * p.length2() * q.length2())) return false;
    // For (0, 0), (2, 0) and (0, 2), n is (0, 0, 4), the two terms are (0, 32) and (32, 0), and
    // divided by 2 * 16 they give the centre (1, 1).
    centre = a + (cross(n, p) * q.length2() + cross(q, n) * p.length2()) / (2 * n2);
    normal = n / std::sqrt(n2);
    return true;
}

/// The angle from one direction to another about a normal, from 0 up to a whole turn.
double angleAbout(const Vector& first, const Vector& second, const Vector& to) {
    // `first` and `second` must be equally long and at right angles, but needn't be unit vectors.
    // A part of `to` along the normal has no influence.
    const double angle = std::atan2(dot(to, second), dot(to, first));
    return angle < 0 ? angle + 2 * pi : angle;
}

}  // namespace

bool nurbs::circleThrough(const double* a, const double* b, const double* c, double* centre, double* normal,
                          double* radius) {
    // On failure the results stay untouched.
    Vector middle, axis;
    if (!circumcircle(Vector(a), Vector(b), Vector(c), middle, axis)) return false;
    give(middle, centre, 3);
    give(axis, normal, 3);
    copyNumber((Vector(a) - middle).length(), radius);
    return true;
}

// Lines

zq_spline* zq_bs_line_t2pt(double t0, double t1, const double* from, const double* to, int dim) {
    // The comparison also turns away NaN, and the test of the difference catches infinite ends and
    // a width that overflows.
    if (dim < 1 || dim > 4 || !from || !to || !(t0 < t1) || !std::isfinite(t1 - t0)) return nullptr;
    for (int c = 0; c < dim; ++c)
        if (!std::isfinite(from[c]) || !std::isfinite(to[c])) return nullptr;
    zq_spline* s = zq_bld_bs(dim, nullptr, nullptr, 1, 1, 1, 0, ZQ_FORM_OPEN);
    s->knots = {t0, t1};
    std::copy_n(from, dim, s->cv(0));
    std::copy_n(to, dim, s->cv(1));
    return s;
}

zq_spline* zq_bs_line_2pt(const double* from, const double* to, int dim) {
    return zq_bs_line_t2pt(0, 1, from, to, dim);
}
zq_curve* zq_crv_line_2pt(const double* from, const double* to, int dim) {
    return asCurve(zq_bs_line_2pt(from, to, dim));
}
zq_curve* zq_crv_line_t2pt(double t0, double t1, const double* from, const double* to, int dim) {
    return asCurve(zq_bs_line_t2pt(t0, t1, from, to, dim));
}

// Circles

zq_spline* zq_bs_carc_ang(const double* centre, const double* normal, double radius, const double* start,
                          double angle0, double angle1, int dim) {
    Vector first, second;
    // In the plane the normal may be null, as circleFrame reads just its side, so it is checked
    // for dimension 3 alone.
    if (!isUsable(dim, {centre, start}) || (dim == 3 && !isUsable(3, {normal})) || !(radius > 0))
        return nullptr;
    if (!std::isfinite(radius) || !circleFrame(centre, normal, start, dim, first, second)) return nullptr;
    // `start` gives only the direction of angle 0; the size comes from `radius`, even if `start`
    // lies at another distance.
    return ellipse(inSpace(centre, dim), first * radius, second * radius, angle0, angle1, dim);
}

zq_curve* zq_crv_carc_ang(const double* centre, const double* normal, double radius, const double* start,
                          double angle0, double angle1, int dim) {
    return asCurve(zq_bs_carc_ang(centre, normal, radius, start, angle0, angle1, dim));
}

zq_spline* zq_bs_carc_radius(const double* start, const double* end, const double* centre,
                             const double* normal, double radius, int dim, int* error) {
    Vector first, second;
    const bool usable = isUsable(dim, {start, end, centre}) && (dim == 2 || isUsable(3, {normal})) &&
                        circleFrame(centre, normal, start, dim, first, second);
    if (!usable) return withError(nullptr, error);
    // The end, too, counts by its direction alone: the arc stops where the ray from the centre to
    // it cuts the circle.
    const double sweep = angleAbout(first, second, inSpace(end, dim) - inSpace(centre, dim));
    // Ends in the same direction mean a whole circle, not an empty arc.
    const double whole = sweep <= nurbs::kSameAngle ? 2 * pi : sweep;
    return withError(zq_bs_carc_ang(centre, normal, radius, start, 0, whole, dim), error);
}

zq_spline* zq_bs_carc_3pt(const double* start, const double* middle, const double* end, int dim) {
    Vector centre, normal;
    if (!isUsable(dim, {start, middle, end})) return nullptr;
    const Vector a = inSpace(start, dim), b = inSpace(end, dim);
    if (!circumcircle(a, inSpace(middle, dim), b, centre, normal)) return nullptr;
    // From start over the middle to the end the circle turns about this normal.
    const Vector A = a - centre, B = cross(normal, A);
    // The normal comes from the order start, middle, end, so the angle to the end, between 0 and a
    // whole turn, includes the middle point.
    zq_spline* s = ellipse(centre, A, B, 0, angleAbout(A, B, b - centre), dim);
    if (!s) return nullptr;
    // The given points replace the computed ones, so neighbouring curves meet exactly. End weights
    // are 1, so the plain coordinates can be stored.
    std::copy_n(start, dim, s->cv(0));
    std::copy_n(end, dim, s->cv(s->cvCount() - 1));
    const double sweep = s->end();
    // Angles from 0 to the sweep become 0 to 1; the end is set to 1 instead of being divided.
    for (double& knot : s->knots) knot = knot == sweep ? 1 : knot / sweep;
    return s;
}

zq_spline* zq_bs_cir_3pt(const double* a, const double* b, const double* c, int dim) {
    Vector centre, normal;
    if (!isUsable(dim, {a, b, c})) return nullptr;
    if (!circumcircle(inSpace(a, dim), inSpace(b, dim), inSpace(c, dim), centre, normal)) return nullptr;
    const Vector A = inSpace(a, dim) - centre;
    // Starts at a and passes b before c, with the angle as its parameter.
    return ellipse(centre, A, cross(normal, A), 0, 2 * pi, dim);
}

zq_spline* zq_bs_cir_CrN(const double* centre, double radius, const double* normal, int dim, int* error) {
    if (!isUsable(dim, {centre}) || !isUsable(3, {normal})) return withError(nullptr, error);
    // A circle needs some point to count from: the x direction in the plane, in space one across
    // the normal.
    const Vector start =
        inSpace(centre, dim) + (dim == 2 ? Vector(1, 0, 0) : Vector(normal).orthogonalVector());
    return withError(zq_bs_carc_ang(centre, normal, radius, start.data(), 0, 2 * pi, dim), error);
}

// A piece climbs from one end to the other without knowing its angle in between; short ones do it evenly enough.
zq_spline* zq_bs_helix(double pitch, double angle0, double angle1, double tolerance) {
    constexpr int kMostPieces = 1 << 16;
    // For a falling angle the parameter is its negative, since knots must rise.
    const double direction = angle1 < angle0 ? -1 : 1, sweep = std::abs(angle1 - angle0);
    if (!std::isfinite(pitch) || !(sweep <= kMostPieces * pi / 2) || !(sweep > ZQ_tol_mach) ||
        !(tolerance > 0))
        return nullptr;
    // The largest distance, in units of the pitch, by which a piece's height departs from that of
    // a true helix at the same angle. It compares the share of the turn with the share of the
    // climb.
    const auto unevenness = [&](int pieces) {
        const double angle = sweep / pieces, w = std::cos(angle / 2);
        double worst = 0;
        // One half of the piece is enough, as the other mirrors it.
        for (int i = 1; i < 16; ++i) {
            const double s = i / 32.0, a = (1 - s) * (1 - s), b = 2 * w * s * (1 - s), c = s * s;
            // The point's angle from the middle of the piece, and its share of the climb.
            const double x = (a + c) * w + b / w, y = (c - a) * std::sin(angle / 2);
            worst = std::max(worst, std::abs(std::atan2(y, x) / angle - (c + b / 2) / (a + b + c) + 0.5));
        }
        // The shares differ by a fraction of the piece's climb, which is the pitch times the
        // piece's part of a turn.
        return worst * std::abs(pitch) * angle / (2 * pi);
    };
    // Begins with the fewest pieces a circle needs and grows by about half each time: 1, 2, 3, 5,
    // 8.
    int pieces = piecesOf(sweep);
    while (pieces < kMostPieces && unevenness(pieces) > tolerance) pieces += (pieces + 1) / 2;

    const double t0 = direction * angle0, t1 = direction * angle1, weight = std::cos(sweep / pieces / 2);
    // With `direction` in front of both the sine and the height, t stands for the angle
    // `direction` * t. The height is 0 at angle0 and changes by the pitch in each turn.
    const auto at = [&](double t, double scale) {
        return Vector(scale * std::cos(t), scale * direction * std::sin(t),
                      direction * pitch * (t - t0) / (2 * pi));
    };
    // The scale moves the middle points outwards only; their height stays halfway between the
    // ends, so the piece climbs steadily overall.
    return conic(
        3, t0, t1, pieces, weight, [&](double t) { return at(t, 1); },
        [&](double a, double b) { return at((a + b) / 2, 1 / weight); });
}

// Other conics

zq_spline* zq_bs_ell(const double* centre, const double* A, const double* B, double t0, double t1, int dim) {
    // A and B carry the half axes in their lengths and aren't normalized.
    if (!isUsable(dim, {centre, A, B}) || !std::isfinite(t1 - t0)) return nullptr;
    return ellipse(inSpace(centre, dim), inSpace(A, dim), inSpace(B, dim), t0, t1, dim);
}

namespace {

/// The plane of a conic, moved across itself to where its first point lies.
struct ConicPlane {
    Vector centre, U, V;

    ConicPlane(const double* c, const double* u, const double* v, const double* from, int dim)
        : centre(inSpace(c, dim)), U(inSpace(u, dim)), V(inSpace(v, dim)) {
        U /= U.length();
        V /= V.length();
        const Vector normal = cross(U, V);
        // Moves along the normal only. In the plane the normal has just a z part and this adds
        // nothing.
        centre += normal * dot(inSpace(from, dim) - centre, normal);
    }
    Vector at(double x, double y) const { return centre + U * x + V * y; }
};

void runFrom0To1(zq_spline* s) {
    if (!s) return;
    const double start = s->start(), end = s->end();
    // The end is set to 1 rather than computed, and the start comes out as exactly 0.
    for (double& knot : s->knots) knot = knot == end ? 1 : (knot - start) / (end - start);
}

}  // namespace

zq_spline* zq_bs_hyper(const double* centre, const double* U, const double* V, double a, double b,
                       const double* from, const double* to, int dim) {
    if (!isUsable(dim, {centre, U, V, from, to}) || !(a > 0) || !(b > 0)) return nullptr;
    const ConicPlane plane(centre, U, V, from, dim);
    const Vector start = inSpace(from, dim) - plane.centre, end = inSpace(to, dim) - plane.centre;
    // A point of the branch is (a cosh t, b sinh t), so its height along V alone gives t. Ends
    // that lie off the hyperbola are thus moved onto it along U.
    const double t0 = std::asinh(dot(start, plane.V) / b), t1 = std::asinh(dot(end, plane.V) / b);
    const double side = dot(start, plane.U) < 0 ? -1 : 1;
    // Both ends must lie on the same branch, since no arc leads from one to the other.
    if (dot(end, plane.U) * side < 0 || !(std::abs(t1 - t0) > ZQ_tol_mach)) return nullptr;

    // At most 2 in t for each piece keeps the weight, a hyperbolic cosine, at or below cosh(1):
    // from -1.5 to 1.5 there are two pieces.
    const int pieces = std::max(1, static_cast<int>(std::ceil(std::abs(t1 - t0) / 2)));
    // Greater than 1, as it is for hyperbolas; the tangents meet at 1 / weight of the point
    // halfway in t.
    const double weight = std::cosh((t1 - t0) / pieces / 2);
    // As with ellipses, a falling t is negated to make the knots rise, and the sign before the
    // sinh brings the points back.
    const double forwards = t0 < t1 ? 1 : -1;
    const auto at = [&](double t, double scale) {
        return plane.at(side * a * std::cosh(t) * scale, forwards * b * std::sinh(t) * scale);
    };
    zq_spline* s = conic(
        dim, forwards * t0, forwards * t1, pieces, weight, [&](double t) { return at(t, 1); },
        [&](double p, double q) { return at((p + q) / 2, 1 / weight); });
    runFrom0To1(s);
    return s;
}

zq_spline* zq_bs_parab(const double* vertex, const double* U, const double* V, double focal,
                       const double* from, const double* to, int dim) {
    if (!isUsable(dim, {vertex, U, V, from, to}) || !(focal > 0)) return nullptr;
    const ConicPlane plane(vertex, U, V, from, dim);
    // The ends count by their heights along V; the place along U follows from height^2 / (4
    // focal).
    const double y0 = dot(inSpace(from, dim) - plane.centre, plane.V);
    const double y1 = dot(inSpace(to, dim) - plane.centre, plane.V);
    if (!(std::abs(y1 - y0) > ZQ_tol_mach)) return nullptr;
    const auto height = [&](double t) { return y0 + t * (y1 - y0); };
    // Weight 1 makes a parabola, so one piece is exact for any length. With focal 1 and heights 0
    // and 4 the ends are (0, 0) and (4, 4), and the tangents meet at (0, 2).
    return conic(
        dim, 0, 1, 1, 1, [&](double t) { return plane.at(height(t) * height(t) / (4 * focal), height(t)); },
        [&](double, double) { return plane.at(y0 * y1 / (4 * focal), (y0 + y1) / 2); });
}

zq_spline* zq_bs_cnc_rr_bl(const double* A, const double* TA, const double* B, const double* TB, int dim,
                           int* error) {
    if (!isUsable(dim, {A, TA, B, TB})) return withError(nullptr, error);
    const Vector a = inSpace(A, dim), b = inSpace(B, dim);
    double onA[3], onB[3];
    const Vector ta = inSpace(TA, dim), tb = inSpace(TB, dim);
    if (zq_dist_ray_ray(a.data(), ta.data(), b.data(), tb.data(), onA, onB, 3) != 0)
        return withError(nullptr, error);
    // The tangents may miss each other slightly in space, so the middle between their nearest
    // points is taken, provided these lie within the distance tolerance.
    const Vector meet = (Vector(onA) + Vector(onB)) / 2;
    const Vector first = meet - a, last = b - meet;
    // The meeting point must lie ahead of A along TA and before B along TB. This also rules out
    // that it coincides with an end, so the lengths divided by below aren't 0.
    const bool meets =
        (Vector(onA) - Vector(onB)).length() <= ZQ_tol_dist && dot(first, ta) > 0 && dot(last, tb) > 0;
    if (!meets) return withError(nullptr, error);
    // Half the angle by which the tangents turn.
    const double cosine = dot(first, last) / (first.length() * last.length());
    // Cosine of half the turn by (1 + cos) / 2: tangents at a right angle give 0.7071, a quarter
    // circle if both legs are equally long. max() catches a cosine rounded below -1.
    const double weight = std::sqrt(std::max(0.0, (1 + cosine) / 2));
    // Tangents that turn back by half a turn would need the weight 0.
    if (!(weight > ZQ_tol_mach)) return withError(nullptr, error);
    // The bounds of a single piece are exactly 0 and 1, so the comparison picks the right end.
    return withError(conic(
                         dim, 0, 1, 1, weight, [&](double t) { return t == 0 ? a : b; },
                         [&](double, double) { return meet; }),
                     error);
}

// Equations

int zq_coef_type(const double* k, int dim, double* centre, double* U, double* V, double* a, double* b) {
    // The coefficients stand for k[0] x^2 + k[1] xy + k[2] y^2 + k[3] x + k[4] y + k[5] = 0. For
    // ZQ_CONIC_NONE and ZQ_CONIC_LINE the results stay untouched.
    if (!qx::areFinite(k, 6)) return ZQ_CONIC_NONE;
    // Below this, beside the largest quadratic term, rounding of the coefficients decides.
    const double size = std::max({std::abs(k[0]), std::abs(k[1]), std::abs(k[2])});
    if (size == 0) return k[3] != 0 || k[4] != 0 ? ZQ_CONIC_LINE : ZQ_CONIC_NONE;
    // The largest quadratic coefficient becomes 1 in size, so the fixed noise bounds below fit
    // equations of any scale.
    const double A = k[0] / size, B = k[1] / size, C = k[2] / size, D = k[3] / size, E = k[4] / size,
                 F = k[5] / size;

    // Axes along which there is no mixed term: l1 x^2 + l2 y^2 + ...
    const double angle = B == 0 ? 0 : std::atan2(B, A - C) / 2;
    double ux = std::cos(angle), uy = std::sin(angle);
    // For xy = 1 the axes turn by 45 degrees, and l1 = 0.5, l2 = -0.5.
    double l1 = A * ux * ux + B * ux * uy + C * uy * uy, l2 = A * uy * uy - B * ux * uy + C * ux * ux;
    // Takes ux and uy as they are when called, after any turn. V is U turned on by a quarter.
    const auto answer = [&](int kind, double x, double y, double first, double second) {
        const Vector u(ux, uy, 0), v(-uy, ux, 0);
        give(Vector(x, y, 0), centre, dim);
        give(u, U, dim);
        give(v, V, dim);
        copyNumber(first, a);
        copyNumber(second, b);
        return kind;
    };
    // Makes the old V the new U and swaps the two coefficients with it, so that l1 still belongs
    // to U.
    const auto quarterTurn = [&] {
        std::swap(l1, l2);
        ux = std::exchange(uy, ux) * -1;
    };

    // One square is missing: a parabola, or parallel lines if no linear term along U remains.
    if (std::abs(l1 * l2) <= qx::kNoise) {
        if (std::abs(l1) > std::abs(l2)) quarterTurn();  // the square is along V
        double along = D * ux + E * uy;
        if (std::abs(along) <= qx::kNoise * std::max({std::abs(D), std::abs(E), 1.0})) return ZQ_CONIC_LINE;
        // Turns U around so that the parabola opens towards +U, which needs opposite signs here.
        // `across` is computed afterwards because V turns with it.
        if (along * l2 > 0) ux = -ux, uy = -uy, along = -along;
        const double across = E * ux - D * uy;
        // y completes the square along V and x then solves the equation, both along the turned
        // axes. For y^2 - 4x = 0, `along` is -4 and l2 is 1, so the vertex is 0 and the focal
        // length 1.
        const double y = -across / (2 * l2), x = -(l2 * y * y + across * y + F) / along;
        const double focal = -along / (4 * l2);
        return answer(ZQ_CONIC_PARABOLA, x * ux - y * uy, x * uy + y * ux, focal, focal);
    }

    const double determinant = 4 * A * C - B * B;
    // The centre is where both partial derivatives vanish; the determinant isn't near 0, as that
    // case was handled above.
    const double x = (B * E - 2 * C * D) / determinant, y = (B * D - 2 * A * E) / determinant;
    // The value at the centre. What remains is l1 u^2 + l2 v^2 + `rest` = 0, which gives the
    // squared half axes below.
    const double rest = F + (D * x + E * y) / 2;
    const double first2 = -rest / l1, second2 = -rest / l2;
    if (l1 * l2 > 0) {
        // No real points, or just a single one.
        if (!(first2 > 0)) return ZQ_CONIC_NONE;
        if (std::abs(l1 - l2) <= qx::kNoise)
            return answer(ZQ_CONIC_CIRCLE, x, y, std::sqrt(first2), std::sqrt(first2));
        const double longer = std::sqrt(std::max(first2, second2)),
                     shorter = std::sqrt(std::min(first2, second2));
        // U has to point along the longer axis. x^2 + 4y^2 = 4 has the squares 4 and 1 and stays;
        // 4x^2 + y^2 = 4 has 1 and 4 and is turned.
        if (first2 < second2) quarterTurn();
        return answer(ZQ_CONIC_ELLIPSE, x, y, longer, shorter);
    }
    // A hyperbola through its own centre has shrunk to two crossing lines.
    if (std::abs(rest) <= qx::kNoise * std::max(std::abs(F), qx::kNoise)) return ZQ_CONIC_LINE;
    // Only one square is positive, and its axis meets the curve. xy = 1 has 2 and -2, so both
    // lengths are the root of 2 and U points at the vertex (1, 1).
    const double towards = std::sqrt(std::max(first2, second2)),
                 beside = std::sqrt(-std::min(first2, second2));
    if (first2 < second2) quarterTurn();
    return answer(ZQ_CONIC_HYPERBOLA, x, y, towards, beside);
}

int zq_coef_ell_hyp(const double* centre, const double* U, double a, const double* V, double b, int hyperbola,
                    int dim, double* k) {
    if (!k || !isUsable(dim, {centre, U, V}) || !(a > 0) || !(b > 0)) return -1;
    // Only x and y count, even for dimension 3; the directions are normalized by these two alone.
    const double lengthU = std::hypot(U[0], U[1]), lengthV = std::hypot(V[0], V[1]);
    if (!(lengthU > 0) || !(lengthV > 0)) return -1;
    // (u (p - centre) / a)^2 +- (v (p - centre) / b)^2 = 1
    const double ux = U[0] / lengthU / a, uy = U[1] / lengthU / a, vx = V[0] / lengthV / b,
                 vy = V[1] / lengthV / b;
    const double sign = hyperbola ? -1 : 1, x = centre[0], y = centre[1];
    // The squares multiplied out. Radius 2 around (1, 0) gives 0.25, 0, 0.25, -0.5, 0, -0.75,
    // which is 0 at (3, 0).
    k[0] = ux * ux + sign * vx * vx;
    k[1] = 2 * (ux * uy + sign * vx * vy);
    k[2] = uy * uy + sign * vy * vy;
    k[3] = -2 * k[0] * x - k[1] * y;
    k[4] = -2 * k[2] * y - k[1] * x;
    k[5] = k[0] * x * x + k[1] * x * y + k[2] * y * y - 1;
    return 0;
}

int zq_coef_parab(const double* direction, const double* vertex, double focal, int dim, double* k) {
    if (!k || !isUsable(dim, {direction, vertex}) || !(focal > 0) || !std::isfinite(focal)) return -1;
    const double length = std::hypot(direction[0], direction[1]);
    if (!(length > 0)) return -1;
    // (v (p - vertex))^2 = 4 focal u (p - vertex)
    const double ux = direction[0] / length, uy = direction[1] / length, x = vertex[0], y = vertex[1];
    // The vertex's coordinate along v = (-uy, ux), the direction across the axis.
    const double across = -uy * x + ux * y;
    k[0] = uy * uy;
    k[1] = -2 * ux * uy;
    k[2] = ux * ux;
    // The signs are such that the parabola opens along `direction`: (1, 0) with the vertex 0 and
    // focal 1 gives y^2 - 4x.
    k[3] = 2 * uy * across - 4 * focal * ux;
    k[4] = -2 * ux * across - 4 * focal * uy;
    k[5] = across * across + 4 * focal * (ux * x + uy * y);
    return 0;
}

// Circles found

int zq_cen_rad_bs(const zq_spline* spline, double t, double* centre, double* radius) {
    double P[5] = {}, normal[3], curvature = 0;
    if (zq_eval_bs_0(t, spline, P) != 0 ||
        zq_eval_bs_frenet(t, spline, nullptr, &curvature, normal, nullptr, nullptr) != 0)
        return -1;
    // 1 means a straight place without a circle, as distinct from -1 for a failed evaluation.
    if (!(curvature > ZQ_tol_mach)) return 1;
    // The centre lies one radius from the point along the normal.
    if (centre) zq_V_ApbB(P, 1 / curvature, normal, centre, spline->dim);
    copyNumber(1 / curvature, radius);
    return 0;
}

int zq_pro_cir(const zq_spline* spline, double* centre, double* radius, double* normal) {
    if (!spline || spline->dim < 2 || spline->dim > 3 || spline->spans < 1) return 0;
    const auto at = [&](double share) {
        double p[5] = {};
        zq_eval_bs_0(spline->start() + share * (spline->end() - spline->start()), spline, p);
        return inSpace(p, spline->dim);
    };
    Vector middle, axis;
    // Thirds rather than both ends, as these coincide on a closed curve and would give no circle.
    if (!circumcircle(at(0), at(1.0 / 3), at(2.0 / 3), middle, axis)) return 0;
    const double r = (at(0) - middle).length();
    // The number of samples grows with the control points. The curve is judged by these samples
    // alone.
    const int samples = 4 * spline->cvCount();
    for (int i = 0; i <= samples; ++i) {
        const Vector p = at(static_cast<double>(i) / samples) - middle;
        const double height = dot(p, axis), off = (p - axis * height).length() - r;
        // Distance from the circle in space: height above its plane and error of the radius
        // together. The negation makes NaN fail.
        if (!(height * height + off * off <= ZQ_tol_dist2)) return 0;
    }
    give(middle, centre, spline->dim);
    give(axis, normal, 3);
    copyNumber(r, radius);
    return 1;
}

int zq_set_cir_tan_3pt(const double* a, const double* b, const double* c, double* tangent) {
    Vector centre, normal;
    if (!tangent || !isUsable(3, {a, b, c}) || !circumcircle(Vector(a), Vector(b), Vector(c), centre, normal))
        return -1;
    // Points the way the circle runs from a over b to c, because the normal comes from that order.
    const Vector along = cross(normal, Vector(a) - centre);
    give(along / along.length(), tangent, 3);
    return 0;
}
