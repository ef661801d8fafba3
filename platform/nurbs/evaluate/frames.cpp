// Directions: tangents, curvature and frames of curves, normals of surfaces, also where derivatives vanish.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/linear.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"

using namespace nurbs;
using qxLinear::Vector;

namespace {

/// Beside the other direction's speed a vanishing derivative is this small, or two have the same direction.
constexpr double kVanishing = 1e-9;

Vector inSpace(const double* values, int dim) {
    return {values[0], dim > 1 ? values[1] : 0, dim > 2 ? values[2] : 0};
}

void give(const Vector& v, double* out, int dim = 3) {
    if (out) std::copy_n(v.data(), dim, out);
}

/// A surface at one parameter pair, with the way that leads inside from there.
struct Patch {
    SurfaceView surface;
    double u, v;
    Side sideU, sideV;

    double lengthU() const { return surface.knotsU[surface.degreeU - 1 + surface.spansU] - startU(); }
    double lengthV() const { return surface.knotsV[surface.degreeV - 1 + surface.spansV] - startV(); }
    double startU() const { return surface.knotsU[surface.degreeU - 1]; }
    double startV() const { return surface.knotsV[surface.degreeV - 1]; }
    /// Beside a knot where the surface stands still it would lead there, not away from it, and so would it at a pole.
    static double inwards(double t, const double* knots, int spans, Side side) {
        const double rounding = kVanishing * (knots[spans] - knots[0]);
        if (t >= knots[spans] - rounding) return -1;
        if (t <= knots[0] + rounding) return 1;
        constexpr double kBeside = 0.05;  // of a span
        const double *next = std::upper_bound(knots, knots + spans, t), before = next[-1];
        const double beside = kBeside * (*next - before);
        if (t > before && t < before + beside) return 1;
        if (t > *next - beside) return -1;
        return side == Side::Right ? 1 : -1;
    }
    double inwardsU() const {
        return inwards(u, surface.knotsU + surface.degreeU - 1, surface.spansU, sideU);
    }
    double inwardsV() const {
        return inwards(v, surface.knotsV + surface.degreeV - 1, surface.spansV, sideV);
    }
};

/// The faster direction's speed is nothing but rounding errors, beside which the other one's may look like something.
bool isAtRest(const Patch& p, double speed) {
    const SurfaceView& s = p.surface;
    const int last = (s.spansU + s.degreeU) * (s.spansV + s.degreeV) - 1, middle = last / 2;
    double size = 0;
    for (int c = 0; c < 3; ++c)
        size = std::max({size, std::abs(s.cvs[middle * s.stride + c] - s.cvs[c]),
                         std::abs(s.cvs[last * s.stride + c] - s.cvs[c])});
    constexpr double kRounding = 1e-13;
    return speed <= kRounding * size;
}

bool isNormal(const Vector& n, double sizes) {
    return n.length() > kVanishing * sizes;
}

/// The normal from the first derivatives. Fails where one of them vanishes or they are parallel.
bool plainNormal(const Patch& p, Vector& normal, double* values) {
    if (!evaluate(p.surface, p.u, p.v, 1, values, p.sideU, p.sideV)) return false;
    // Speeds over the whole domain compare whatever the parameters are scaled to.
    const Vector pu = Vector(values + 3) * p.lengthU(), pv = Vector(values + 6) * p.lengthV();
    const double fast = std::max(pu.length(), pv.length()), slow = std::min(pu.length(), pv.length());
    normal = cross(pu, pv);
    return slow > kVanishing * fast && isNormal(normal, fast * slow) && !isAtRest(p, fast);
}

/// Towards the inside the normal grows with the first step; that step's share of it has its direction.
bool limitNormal(const Patch& p, Vector& normal) {
    double values[18];
    if (!evaluate(p.surface, p.u, p.v, 2, values, p.sideU, p.sideV)) return false;
    const double a = p.lengthU(), b = p.lengthV();
    const Vector pu = Vector(values + 3) * a, pv = Vector(values + 6) * b;
    const Vector puu = Vector(values + 9) * (a * a), puv = Vector(values + 12) * (a * b),
                 pvv = Vector(values + 15) * (b * b);
    normal =
        (cross(puu, pv) + cross(pu, puv)) * p.inwardsU() + (cross(puv, pv) + cross(pu, pvv)) * p.inwardsV();
    const double speed = std::max(pu.length(), pv.length());
    return isNormal(normal, speed * (puu.length() + puv.length() + pvv.length())) && !isAtRest(p, speed);
}

/// Where even that vanishes, what the surface does a little further inside.
bool normalInside(Patch p, Vector& normal) {
    const double u = p.u, v = p.v;
    for (const double step : {1e-6, 1e-5, 1e-4, 1e-3, 1e-2}) {
        p.u = u + p.inwardsU() * step * p.lengthU();
        p.v = v + p.inwardsV() * step * p.lengthV();
        double values[9];
        if (plainNormal(p, normal, values)) return true;
    }
    return false;
}

/// Behind a pole normals are turned round, and rounding to single precision may lead there.
double notBeyond(const zq_surface::Direction& direction, double t) {
    if (direction.form != ZQ_FORM_OPEN) return t;
    constexpr double kRounding = 2e-7;
    const double start = direction.start(), end = direction.end();
    const double inside = std::clamp(t, start, end),
                 most = kRounding * std::max({end - start, std::abs(start), std::abs(end)});
    return std::abs(t - inside) <= most ? inside : t;
}

int evalNormal(double u, double v, const zq_ob* object, int quadrant, double* P, double* Pu, double* Pv,
               double* N) {
    if (!object) return -1;
    const zq_face* face = object->kind == ZqKind::Face ? static_cast<const zq_face*>(object) : nullptr;
    const zq_surface* surface = face                              ? face->surface
                                : object->kind == ZqKind::Surface ? static_cast<const zq_surface*>(object)
                                                                  : nullptr;
    if (!surface || surface->dim != 3 || surface->rational < 0 || zq_eval2_0(u, v, surface, nullptr) != 0)
        return -1;

    const bool beforeU = quadrant == ZQ_BEFORE_U || quadrant == ZQ_BEFORE_BOTH;
    const bool beforeV = quadrant == ZQ_BEFORE_V || quadrant == ZQ_BEFORE_BOTH;
    const Patch patch{SurfaceView(*surface), notBeyond(surface->u, u), notBeyond(surface->v, v),
                      beforeU ? Side::Left : Side::Right, beforeV ? Side::Left : Side::Right};
    double values[9];
    Vector normal;
    if (!plainNormal(patch, normal, values) && !limitNormal(patch, normal) && !normalInside(patch, normal))
        return -1;
    normal /= normal.length();
    if (patch.u != u || patch.v != v) evaluate(patch.surface, u, v, 1, values, patch.sideU, patch.sideV);
    give(Vector(values), P);
    give(Vector(values + 3), Pu);
    give(Vector(values + 6), Pv);
    give(face && face->flipNormal ? -normal : normal, N);
    return 0;
}

/// From the place of a standstill towards the next control point, or from the last one before; at an end the only way there
/// is.
bool directionOfPolygon(const zq_spline& spline, double t, bool leaving, const double* P, double* tangent) {
    const int dim = spline.dim, spans = spline.spans;
    const int span =
        findSpan(spline.knots.data(), spline.degree, spans, t, leaving ? Side::Right : Side::Left);
    const auto look = [&](bool ahead) {
        for (int k = 0; k < spline.cvCount(); ++k) {
            int i = ahead ? span + k : span + spline.degree - k;
            if (spline.form == ZQ_FORM_PERIODIC) i = (i % spans + spans) % spans;
            if (i < 0 || i >= spline.cvCount()) return false;
            const double sign = ahead ? 1 : -1, weight = spline.weight(i);
            double way[3];
            zq_V_aApbB(sign / weight, spline.cv(i), -sign, P, way, dim);
            if (zq_V_unit_eps(way, dim, ZQ_tol_dist) != 0) continue;
            std::copy_n(way, dim, tangent);
            return true;
        }
        return false;
    };
    return look(leaving) || look(!leaving);
}

/// Whether t comes before the place where a spline stands still, or behind it. Within a span, what little speed is left there tells; at a
/// knot it may come from control points that only nearly lie in one place.
bool isBeforeRest(const zq_spline& spline, double t, bool leaving, const double* derivatives) {
    const int dim = spline.dim;
    const double* const knots = spline.knots.data();
    const int span = findSpan(knots, spline.degree, spline.spans, t, Side::Right);
    const double from = knots[span + spline.degree - 1], to = knots[span + spline.degree];
    constexpr double kRounding = 1e-13;
    const double rounding = kRounding * spline.degree * (1 + zq_v_len(derivatives, dim)) / (to - from);
    if (!(from < t && t < to && zq_v_len(derivatives + dim, dim) > rounding)) return !leaving;
    return zq_v_dot(derivatives + dim, derivatives + 2 * dim, dim) < 0;
}

/// The part of the second derivative across the first one, over the squared speed.
Vector bendOf(const Vector& d1, const Vector& d2) {
    const double speed2 = d1.length2();
    return cross(cross(d1, d2), d1) / (speed2 * speed2);
}

/// The first derivative as well. False where there is none.
bool curvatureAt(double t, const zq_spline* spline, Vector& d1, Vector& curvature) {
    double first[5], second[5];
    if (zq_eval_bs_2(t, spline, nullptr, first, second) != 0 || spline->dim > 3) return false;
    d1 = inSpace(first, spline->dim);
    if (!(d1.length2() > std::numeric_limits<double>::min())) return false;
    curvature = bendOf(d1, inSpace(second, spline->dim));
    return true;
}

Side insideOf(const zq_spline& spline, double t) {
    return t < spline.end() ? Side::Right : Side::Left;
}

/// The span that begins at t, or ends there with the spline. Negative for the latter.
double spanBeside(const zq_spline& spline, double t) {
    const Side side = insideOf(spline, t);
    const int span = findSpan(spline.knots.data(), spline.degree, spline.spans, t, side);
    const double length = spline.knots[span + spline.degree] - spline.knots[span + spline.degree - 1];
    return side == Side::Right ? length : -length;
}

/// A bend as its direction and its amount.
struct Bend {
    Vector normal;
    double curvature;
};

/// What the spline does next to the place tells where that leads.
bool bendAtRest(const zq_spline& spline, double t, const Vector& tangent, Bend& bend) {
    constexpr double kBeside = 1e-3, kGrows = 1.2, kRounding = 1e-14;
    const double step = kBeside * spanBeside(spline, t);
    Vector ways[2], bends[2];
    for (const int i : {0, 1})
        if (!curvatureAt(t + step * (i ? 0.5 : 1), &spline, ways[i], bends[i])) return false;
    double place[5] = {}, second[5] = {};
    zq_eval_bs_2(t + step / 2, &spline, place, nullptr, second);
    const double speed = ways[1].length(), curvature = bends[1].length(),
                 away = inSpace(place, spline.dim).length() / std::abs(step / kBeside);
    bend = {tangent.orthogonalVector(), 0};
    if (curvature * speed * speed <=
        kRounding * (speed + away) / speed * inSpace(second, spline.dim).length())
        return true;
    const bool isInfinite = curvature > kGrows * bends[0].length();
    Vector limit =
        isInfinite ? 2 * bends[1] / curvature - bends[0] / bends[0].length() : 2 * bends[1] - bends[0];
    limit -= dot(limit, tangent) * tangent;
    const double length = limit.length();
    if (length > 0) bend = {limit / length, isInfinite ? std::numeric_limits<double>::infinity() : length};
    return true;
}

}  // namespace

bool nurbs::isAtRest(const zq_spline& spline, double t, const Vector& first, const Vector& second,
                     const Vector& third) {
    const double span = std::abs(spanBeside(spline, t));
    return first.length() <= kVanishing * span * std::max(second.length(), third.length() * span);
}

bool nurbs::unitTangent(const zq_spline& spline, double t, Side side, double* P, double* tangent) {
    if (spline.dim > 3 || !(t >= spline.start() && t <= spline.end())) return false;
    const bool leaving = side == Side::Right;
    if (spline.form == ZQ_FORM_PERIODIC && t == (leaving ? spline.end() : spline.start()))
        t = leaving ? spline.start() : spline.end();
    double derivatives[12] = {};
    if (!evaluate(SplineView(spline), t, 3, derivatives, side)) return false;
    std::copy_n(derivatives, spline.dim, P);
    // Where the first derivatives vanish, the next one tells the direction: of odd order both sides agree, of even order
    // the curve turns back.
    for (int order = 1; order <= 3; ++order) {
        double unit[3] = {};
        std::copy_n(derivatives + order * spline.dim, spline.dim, unit);
        if (zq_V_unit_eps(unit, spline.dim, ZQ_tol_dist) != 0) continue;
        if (order == 2 && isBeforeRest(spline, t, leaving, derivatives)) zq_V_neg(unit, spline.dim);
        std::copy_n(unit, spline.dim, tangent);
        return true;
    }
    return directionOfPolygon(spline, t, leaving, P, tangent);
}

int zq_eval1_t(double t, const zq_ob* object, double* tangent) {
    double d1[5] = {};
    if (!tangent || zq_eval1_1(t, object, nullptr, d1) != 0) return -1;
    const int dim = object->kind == ZqKind::Curve ? static_cast<const zq_curve*>(object)->dim
                                                  : static_cast<const zq_spline*>(object)->dim;
    if (zq_V_unit(d1, dim) == 0) {
        zq_V_copy(d1, tangent, dim);
        return 0;
    }
    if (object->kind != ZqKind::Spline) return -1;
    const auto& spline = static_cast<const zq_spline&>(*object);
    return unitTangent(spline, t, insideOf(spline, t), d1, tangent) ? 0 : -1;
}

int zq_eval_bs_frenet(double t, const zq_spline* spline, double* tangent, double* curvature, double* normal,
                      double* binormal, double* torsion) {
    double first[5], second[5], third[5];
    if (!spline || spline->dim > 3 || zq_eval1_3(t, spline, nullptr, first, second, third) != 0) return -1;
    const Vector d1 = inSpace(first, spline->dim), d2 = inSpace(second, spline->dim);
    if (isAtRest(*spline, t, d1, d2, inSpace(third, spline->dim))) {
        Vector along;
        double place[3];
        Bend limit;
        if (!unitTangent(*spline, t, insideOf(*spline, t), place, along.data()) ||
            !bendAtRest(*spline, t, along, limit))
            return -1;
        give(along, tangent);
        give(limit.normal, normal);
        give(cross(along, limit.normal), binormal);
        if (curvature) *curvature = limit.curvature;
        if (torsion) *torsion = 0;
        return 0;
    }
    const Vector bend = bendOf(d1, d2);
    const Vector axis = cross(d1, d2);
    const double k = bend.length(), axis2 = axis.length2();
    const Vector along = d1 / d1.length();
    const bool straight = !(k > std::numeric_limits<double>::min());
    const Vector across = straight ? along.orthogonalVector() : bend / k;
    give(along, tangent);
    give(across, normal);
    give(cross(along, across), binormal);
    if (curvature) *curvature = straight ? 0 : k;
    if (torsion) *torsion = straight || !(axis2 > 0) ? 0 : dot(axis, inSpace(third, spline->dim)) / axis2;
    return 0;
}

int zq_curva_V_bs(double t, const zq_spline* spline, double* curvature) {
    Vector d1, bend;
    if (!curvatureAt(t, spline, d1, bend)) return -1;
    give(bend, curvature, spline->dim);
    return 0;
}

int zq_eval2_normal(double u, double v, const zq_ob* object, int quadrant, double* N) {
    return evalNormal(u, v, object, quadrant, nullptr, nullptr, nullptr, N);
}

int zq_eval2_0normal(double u, double v, const zq_ob* object, double* P, double* N) {
    return evalNormal(u, v, object, ZQ_AFTER, P, nullptr, nullptr, N);
}

int zq_eval2_1normal(double u, double v, const zq_ob* object, int quadrant, double* P, double* Pu, double* Pv,
                     double* N) {
    return evalNormal(u, v, object, quadrant, P, Pu, Pv, N);
}
