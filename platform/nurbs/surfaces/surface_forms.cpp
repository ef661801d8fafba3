/*
 * Finds out what shape a surface has: open, closed or periodic directions, edges shrunk to a
 * point, planes and surfaces of revolution. Periodic is read off knots and control points; closed
 * is judged by sampled points of both edges, after a cheap look at two corners. zq_get_srf_type
 * tries a plane first, then looks for rings about an axis in u and in v, and names the surface by
 * the meridian they leave. The setters store forms and poles in the surface, and the functions
 * that change how weights are kept also drop its box.
 */
#include "nurbs/surfaces/surface_forms.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/linear.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using namespace nurbs;
using Direction = zq_surface::Direction;
using qxLinear::Vector;

namespace {

bool repeats(const zq_surface& s, bool v, double knotTolerance, double distanceTolerance) {
    const Direction &d = directionOf(s, v), &other = directionOf(s, !v);
    // As many rows as the degree are compared at each end, one period apart. With degree 3 and 4
    // spans, rows 0, 1, 2 have to equal rows 4, 5, 6.
    if (d.degree > d.spans) return false;
    const double period = d.end() - d.start();
    for (int i = 0; i + d.spans < d.knotCount(); ++i)
        if (!(std::abs(d.knots[i + d.spans] - d.knots[i] - period) <= knotTolerance)) return false;
    for (int k = 0; k < other.cvCount(); ++k)
        for (int i = 0; i < d.degree; ++i) {
            const double* a = v ? s.cv(k, i) : s.cv(i, k);
            const double* b = v ? s.cv(k, i + d.spans) : s.cv(i + d.spans, k);
            // The whole stride is compared, so weights have to repeat as well.
            if (!zq_q_dist(a, b, distanceTolerance, s.stride())) return false;
        }
    return true;
}

/// Compares the points of two parameter lines, span by span.
bool linesMeet(const zq_surface& s, bool v, double a, double b, double tolerance) {
    const Direction& along = directionOf(s, !v);
    const SurfaceView view(s);
    for (int span = 0; span < along.spans; ++span) {
        const double from = along.knots[along.degree - 1 + span], to = along.knots[along.degree + span];
        for (int i = 0; i <= along.degree && from < to; ++i) {
            // One point more than the degree for each span, ends included: degree 3 takes 0, 1/3,
            // 2/3 and the end. The end is used as it stands, so that rounding can't carry it past
            // the span.
            const double t = i == along.degree ? to : from + (to - from) * i / along.degree;
            double p[5], q[5];
            const bool known =
                evaluate(view, v ? t : a, v ? a : t, 0, p) && evaluate(view, v ? t : b, v ? b : t, 0, q);
            // A point that can't be evaluated counts as a gap.
            if (!known || !zq_q_dist(p, q, tolerance, view.dim)) return false;
        }
    }
    return true;
}

/// Most surfaces are open, and those that end in their control points tell so by two of them.
bool beginApart(const zq_surface& s, bool v, double tolerance) {
    const auto isExact = [](const Direction& d) {
        return d.knots.front() == d.start() && d.knots.back() == d.end();
    };
    // Corner control points lie on the surface if the outer knots coincide with the ends of the
    // range; otherwise they tell nothing, and the sampled test decides.
    if (!isExact(s.u) || !isExact(s.v)) return false;
    const double* a = s.cv(0, 0);
    const double* b = v ? s.cv(0, s.v.cvCount() - 1) : s.cv(s.u.cvCount() - 1, 0);
    double distance2 = 0;
    for (int i = 0; i < s.dim; ++i) {
        const double way = a[i] / s.weightOf(a) - b[i] / s.weightOf(b);
        distance2 += way * way;
    }
    // Only a gap of more than twice the tolerance settles it; closer calls are left to linesMeet.
    return distance2 > 4 * tolerance * tolerance;
}

bool edgesMeet(const zq_surface& s, bool v, double tolerance) {
    if (beginApart(s, v, tolerance)) return false;
    return linesMeet(s, v, directionOf(s, v).start(), directionOf(s, v).end(), tolerance);
}

int formOf(const zq_surface& s, bool v, double knotTolerance, double distanceTolerance) {
    // A direction of degree 1 is at best closed, even if its rows repeat.
    if (directionOf(s, v).degree > 1 && repeats(s, v, knotTolerance, distanceTolerance))
        return ZQ_FORM_PERIODIC;
    return edgesMeet(s, v, distanceTolerance) ? ZQ_FORM_CLOSED : ZQ_FORM_OPEN;
}

int isClamped(const zq_surface* s, bool v) {
    if (!isMesh(s)) return 0;
    const Direction& d = directionOf(*s, v);
    return d.start() - d.knots.front() <= ZQ_tol_knot && d.knots.back() - d.end() <= ZQ_tol_knot;
}

/// Control points out of their weights, where there are any.
std::vector<Vector> plainPoints(const zq_surface& s) {
    std::vector<Vector> points;
    points.reserve(s.cvs.size() / s.stride());
    for (size_t i = 0; i < s.cvs.size(); i += s.stride()) {
        const double* cv = &s.cvs[i];
        // A weight of 0 leaves the coordinates undivided. Those beyond the surface's dimension
        // become 0.
        const double weight = s.rational && cv[s.dim] != 0 ? cv[s.dim] : 1;
        points.push_back(Vector(cv[0], s.dim > 1 ? cv[1] : 0, s.dim > 2 ? cv[2] : 0) / weight);
    }
    return points;
}

template <class Measure>
const Vector& farthest(const std::vector<Vector>& points, Measure measure) {
    // The list must not be empty, and the result refers into it.
    return *std::max_element(points.begin(), points.end(),
                             [&](const Vector& a, const Vector& b) { return measure(a) < measure(b); });
}

int setRational(zq_surface* s, int value) {
    if (!s) return -1;
    // The mark alone changes, not the numbers, and a surface without weights stays without. The
    // box is dropped in both cases.
    if (s->rational) s->rational = value;
    zq_boxdel(s);
    return 0;
}

}  // namespace

// Forms

int zq_q_srfp(const zq_surface* surface, double knotTolerance, double distanceTolerance, int* formU,
              int* formV) {
    // Either output may be null if it isn't wanted.
    if (!isMesh(surface)) return -1;
    if (formU) *formU = formOf(*surface, false, knotTolerance, distanceTolerance);
    if (formV) *formV = formOf(*surface, true, knotTolerance, distanceTolerance);
    return 0;
}

int zq_q_srf_u_per(const zq_surface* s) {
    return isMesh(s) && formOf(*s, false, ZQ_tol_knot, ZQ_tol_dist) == ZQ_FORM_PERIODIC;
}
int zq_q_srf_v_per(const zq_surface* s) {
    return isMesh(s) && formOf(*s, true, ZQ_tol_knot, ZQ_tol_dist) == ZQ_FORM_PERIODIC;
}
int zq_q_srf_clsd_u_eps(const zq_surface* s, double tolerance) {
    return isMesh(s) && edgesMeet(*s, false, tolerance);
}
int zq_q_srf_clsd_v_eps(const zq_surface* s, double tolerance) {
    return isMesh(s) && edgesMeet(*s, true, tolerance);
}
int zq_q_srf_mek_u(const zq_surface* s) {
    return isClamped(s, false);
}
int zq_q_srf_mek_v(const zq_surface* s) {
    return isClamped(s, true);
}

int zq_set_formuv(zq_surface* surface) {
    if (!isMesh(surface)) return -1;
    for (const bool v : {false, true}) {
        Direction& d = directionOf(*surface, v);
        // A periodic mark is kept as long as the rows repeat within kStillPeriodic, for knots and
        // points alike. Any other direction is judged by the usual tolerances.
        if (d.form == ZQ_FORM_PERIODIC && repeats(*surface, v, kStillPeriodic, kStillPeriodic)) continue;
        d.form = static_cast<ZqForm>(formOf(*surface, v, ZQ_tol_knot, ZQ_tol_dist));
    }
    return 0;
}

int zq_set_closeduv(zq_surface* surface) {
    if (!isMesh(surface)) return -1;
    for (const bool v : {false, true}) {
        Direction& d = directionOf(*surface, v);
        // Periodic marks stay without a test, and no new ones are given here.
        if (d.form == ZQ_FORM_PERIODIC) continue;
        d.form = ZQ_FORM_OPEN;  // closed ones are evaluated beyond their ends, too
        const double start = d.start(), end = d.end();
        // Edges also meet where the surface has no width in this direction. So the start is
        // compared with a line inside, over [0, 10] the one at 3.7; if these coincide as well, the
        // direction stays open.
        const auto isAsWideAsALine = [&] {
            return linesMeet(*surface, v, start, std::lerp(start, end, 0.37), ZQ_tol_dist);
        };
        if (edgesMeet(*surface, v, ZQ_tol_dist) && !isAsWideAsALine()) d.form = ZQ_FORM_CLOSED;
    }
    return 0;
}

int zq_set_poleuv(zq_surface* surface) {
    if (!isMesh(surface)) return -1;
    // Edge 3 sets bit 0 and edge 1 bit 1, so 3 means a pole at both; v does the same with edges 0
    // and 2.
    surface->u.pole = zq_q_srf_sing(surface, 3) | zq_q_srf_sing(surface, 1) << 1;
    surface->v.pole = zq_q_srf_sing(surface, 0) | zq_q_srf_sing(surface, 2) << 1;
    return 0;
}

int zq_q_srf_sing(const zq_surface* surface, int edge) {
    // The curve belongs to this function and is deleted at the end, so the loop must not return
    // early. An edge that can't be had counts as no pole.
    zq_spline* curve = zq_bs_srf_e(surface, edge);
    if (!curve) return 0;
    const auto weight = [&](int i) {
        return curve->rational && curve->cv(i)[curve->dim] != 0 ? curve->cv(i)[curve->dim] : 1;
    };
    bool onePoint = true;
    for (int i = 1; onePoint && i < curve->cvCount(); ++i) {
        double distance2 = 0;
        for (int c = 0; c < curve->dim; ++c) {
            const double gap = curve->cv(i)[c] / weight(i) - curve->cv(0)[c] / weight(0);
            distance2 += gap * gap;
        }
        // Measured from the first control point, after division by the weights, and squared on
        // both sides.
        onePoint = distance2 <= ZQ_tol_dist2;
    }
    zq_delete(&curve);
    return onePoint;
}

// Weights

int zq_srf_to_rat(zq_surface* surface) {
    if (!surface) return -1;
    // Weights that are there already stay as they are, whichever way they are marked.
    if (surface->rational) return 0;
    std::vector<double> weighted;
    weighted.reserve(surface->cvs.size() / surface->dim * (surface->dim + 1));
    // Steps by the dimension, as there are no weights between the points yet: 12 numbers in three
    // dimensions become 16.
    for (auto point = surface->cvs.begin(); point != surface->cvs.end(); point += surface->dim) {
        weighted.insert(weighted.end(), point, point + surface->dim);
        weighted.push_back(1);
    }
    surface->cvs = std::move(weighted);
    surface->rational = 1;
    zq_boxdel(surface);
    return 0;
}

int zq_srf_to_hom(zq_surface* s) {
    return setRational(s, -1);
}
int zq_srf_to_real(zq_surface* s) {
    return setRational(s, 1);
}

// Shapes

int zq_q_srf_plnr(const zq_surface* surface, double tolerance, double* point, double* normal) {
    // The negated comparison also refuses a tolerance that is not a number. Whenever the answer is
    // 0, the outputs are left untouched.
    if (!isSound(surface) || surface->dim > 3 || !(tolerance >= 0)) return 0;
    const std::vector<Vector> points = plainPoints(*surface);
    const Vector origin = points.front();
    // The longest way from the first control point, and then the point farthest off that line,
    // give a normal that suffers least from rounding. If all points coincide, there is no plane to
    // name.
    const Vector along = farthest(points, [&](const Vector& p) { return (p - origin).length2(); }) - origin;
    if (!(along.length2() > ZQ_tol_mach2)) return 0;
    const auto across = [&](const Vector& p) { return cross(along, p - origin); };
    // The product's length is that of `along` times the distance from the line, so the test below
    // compares this distance with the length of `along`, whatever the surface's size.
    Vector n = across(farthest(points, [&](const Vector& p) { return across(p).length2(); }));
    // All on one line: any plane through it will do.
    if (!(n.length() > ZQ_tol_mach * along.length2())) n = along.orthogonalVector();
    n /= n.length();
    // Both start at 0, the height of the origin. Heights from -0.01 to 0.03 make a thickness of
    // 0.04, which passes with a tolerance of 0.025.
    double low = 0, high = 0;
    for (const Vector& p : points) {
        const double height = dot(p - origin, n);
        low = std::min(low, height), high = std::max(high, height);
    }
    if (high - low > 2 * tolerance) return 0;

    double own[3];
    // The normal's sign follows the surface's own normal in the middle of its range; where that
    // can't be had, it stays as it came out.
    const double u = (surface->u.start() + surface->u.end()) / 2,
                 v = (surface->v.start() + surface->v.end()) / 2;
    if (surface->dim == 3 && zq_eval2_normal(u, v, surface, ZQ_AFTER, own) == 0 && dot(n, Vector(own)) < 0)
        n = -n;
    const Vector middle = origin + n * (dot(n, n) > 0 ? (low + high) / 2 : 0);
    if (point) std::copy_n(middle.data(), 3, point);
    if (normal) std::copy_n(n.data(), 3, normal);
    return 1;
}

namespace {

struct Circle {
    Vector centre, axis;
    double radius;
};

std::optional<Circle> circleThrough(const Vector& a, const Vector& b, const Vector& c) {
    double centre[3], axis[3], radius;
    if (!nurbs::circleThrough(a.data(), b.data(), c.data(), centre, axis, &radius)) return {};
    return Circle{Vector(centre), Vector(axis), radius};
}

/// Points on a curve of constant parameter, as many per span as say what its polynomials are.
std::vector<double> samplesOf(const Direction& d) {
    std::vector<double> samples;
    // Samples sit in the middle of equal parts, so none falls on a knot or on a pole at the end:
    // degree 2 over [0, 1] gives 0.1, 0.3, 0.5, 0.7, 0.9.
    const int count = 2 * d.degree + 1;
    for (int span = 0; span < d.spans; ++span) {
        const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
        for (int i = 0; i < count && from < to; ++i)
            samples.push_back(from + (to - from) * (i + 0.5) / count);
    }
    return samples;
}

/// The surface as rings about an axis: every curve along `round` is a circle about it, or a point on it.
struct Rings {
    Vector origin, axis;
    std::vector<std::pair<double, double>> meridian;  ///< (height, radius)
};

std::optional<Rings> ringsAlong(const zq_surface& s, bool round) {
    const SurfaceView view(s);
    // `along` runs in the direction that is to go round, `across` in the other one, whichever of
    // them is u.
    const auto at = [&](double across, double along) {
        double p[5] = {};
        evaluate(view, round ? across : along, round ? along : across, 0, p);
        return Vector(p);
    };
    const std::vector<double> along = samplesOf(directionOf(s, round)),
                              across = samplesOf(directionOf(s, !round));
    // There are at least three samples for each span that has a length, so the three points below
    // have different parameters.
    const size_t third = along.size() / 3;

    // The widest circle fixes the axis most precisely; near a pole, small errors would tilt it a
    // lot.
    std::optional<Circle> widest;
    for (const double t : across)
        if (const auto c = circleThrough(at(t, along.front()), at(t, along[third]), at(t, along[2 * third])))
            if (!widest || c->radius > widest->radius) widest = c;
    if (!widest) return {};

    Rings rings{widest->centre, widest->axis, {}};
    const auto heightOf = [&](const Vector& p) { return dot(p - rings.origin, rings.axis); };
    const auto fromAxis = [&](const Vector& p) { return p - rings.origin - rings.axis * heightOf(p); };
    // The meridian comes from the first sample round the axis, and the loop below holds all the
    // others against it. A part of a turn passes just as a whole one does.
    for (const double t : across) {
        const Vector first = at(t, along.front());
        rings.meridian.emplace_back(heightOf(first), fromAxis(first).length());
    }
    for (const double a : along) {
        // A meridian stays in one half plane, and is the same one everywhere.
        Vector outwards;
        for (size_t i = 0; i < across.size(); ++i) {
            const Vector p = at(across[i], a), radial = fromAxis(p);
            if (std::abs(heightOf(p) - rings.meridian[i].first) > ZQ_tol_dist) return {};
            if (std::abs(radial.length() - rings.meridian[i].second) > ZQ_tol_dist) return {};
            // The longest radial gives the direction for this meridian, since one near the axis
            // hardly has any.
            if (radial.length() > outwards.length()) outwards = radial;
        }
        // Divided by the length of `outwards`, the product is a point's distance from the line
        // along it, so this is a plain distance test. Points on the axis pass.
        for (const double t : across)
            if (cross(fromAxis(at(t, a)), outwards).length() > ZQ_tol_dist * outwards.length()) return {};
    }
    return rings;
}

int typeOf(const Rings& rings) {
    const auto& m = rings.meridian;
    // The meridian is drawn in a plane, with the height as x and the radius as y.
    const auto point = [](const std::pair<double, double>& p) { return Vector(p.first, p.second, 0); };
    const Vector first = point(m.front()), last = point(m.back()), chord = last - first;
    const auto onChord = [&](const auto& p) {
        return cross(chord, point(p) - first).length() <= ZQ_tol_dist * chord.length();
    };
    // From (0, 5) to (8, 5) the radius stays and it is a cylinder; from (0, 5) to (8, 3) it
    // changes by 2 and it is a cone.
    if (std::all_of(m.begin(), m.end(), onChord))
        return std::abs(chord.y()) <= ZQ_tol_dist ? ZQ_SRF_CYLINDER : ZQ_SRF_CONE;
    const auto circle = circleThrough(first, point(m[m.size() / 2]), last);
    const auto onCircle = [&](const auto& p) {
        return std::abs((point(p) - circle->centre).length() - circle->radius) <= ZQ_tol_dist;
    };
    // The missing circle has to be asked for first, as onCircle reads it. The centre's y is its
    // distance from the axis: 0 makes a sphere, while a tube about a ring of radius 10 has 10 and
    // makes a torus.
    if (!circle || !std::all_of(m.begin(), m.end(), onCircle)) return ZQ_SRF_REVOLVED;
    return std::abs(circle->centre.y()) <= ZQ_tol_dist ? ZQ_SRF_SPHERE : ZQ_SRF_TORUS;
}

}  // namespace

int zq_get_srf_type(const zq_surface* surface) {
    if (!isSound(surface) || surface->dim != 3 || surface->rational < 0) return ZQ_SRF_GENERAL;
    // Has to come before the rings: a flat disc has those too, and its straight meridian with a
    // changing radius would make it a cone.
    if (zq_q_srf_plnr(surface, ZQ_tol_dist, nullptr, nullptr)) return ZQ_SRF_PLANE;
    for (const bool round : {false, true})
        if (const auto rings = ringsAlong(*surface, round)) return typeOf(*rings);
    return ZQ_SRF_GENERAL;
}
