// Areas by Gauss's rules of three and six points on each patch, quartered where they differ. Curvatures from the fundamental
// forms, after any book on the geometry of surfaces.
#include "nurbs/surfaces/surface_measure.h"

#include <algorithm>
#include <cmath>

#include "base/linear.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"

using namespace nurbs;
using qxLinear::Vector;

namespace {

struct Rectangle {
    double u0, u1, v0, v1;
};

struct GaussRule {
    int count;
    double x[6], w[6];
};
constexpr GaussRule threePoints{3, {-0.7745966692414834, 0, 0.7745966692414834}, {5 / 9.0, 8 / 9.0, 5 / 9.0}};
constexpr GaussRule sixPoints{6,
                              {-0.9324695142031521, -0.6612093864662645, -0.2386191860831969,
                               0.2386191860831969, 0.6612093864662645, 0.9324695142031521},
                              {0.1713244923791704, 0.3607615730481386, 0.4679139345726910, 0.4679139345726910,
                               0.3607615730481386, 0.1713244923791704}};

/// Area of a part of one patch.
double gaussArea(const SurfaceView& s, const Rectangle& r, const GaussRule& rule) {
    const double middleU = (r.u0 + r.u1) / 2, halfU = (r.u1 - r.u0) / 2;
    const double middleV = (r.v0 + r.v1) / 2, halfV = (r.v1 - r.v0) / 2;
    double sum = 0;
    for (int i = 0; i < rule.count; ++i)
        for (int j = 0; j < rule.count; ++j) {
            double values[9];
            evaluate(s, middleU + halfU * rule.x[i], middleV + halfV * rule.x[j], 1, values);
            sum += rule.w[i] * rule.w[j] * cross(Vector(values + 3), Vector(values + 6)).length();
        }
    return sum * halfU * halfV;
}

/// Quarters a part until both rules agree; then the better one is right to twice as many digits. Where the surface folds
/// back on itself the speed has a crease; only the parts along it go on, so each half way down may be wrong by half as
/// much. The depth ends the search, and the number of quarterings where there is nothing but noise to measure.
double area(const SurfaceView& s, const Rectangle& r, double rough, double tolerance, int depth,
            int& quarterings) {
    const double fine = gaussArea(s, r, sixPoints);
    if (!(std::abs(fine - rough) > tolerance) || depth == 0 || --quarterings < 0) return fine;
    const double u = (r.u0 + r.u1) / 2, v = (r.v0 + r.v1) / 2;
    double sum = 0;
    for (const Rectangle& quarter :
         {Rectangle{r.u0, u, r.v0, v}, {u, r.u1, r.v0, v}, {r.u0, u, v, r.v1}, {u, r.u1, v, r.v1}})
        sum += area(s, quarter, gaussArea(s, quarter, threePoints), tolerance / 2, depth - 1, quarterings);
    return sum;
}

const zq_surface* surfaceOf(const zq_ob* object) {
    if (!object) return nullptr;
    if (object->kind == ZqKind::Surface) return static_cast<const zq_surface*>(object);
    return object->kind == ZqKind::Face ? static_cast<const zq_face*>(object)->surface : nullptr;
}

/// First and second fundamental form at a point.
struct Forms {
    Vector pu, pv, normal;
    double E, F, G, L, M, N;

    double speed2(double du, double dv) const { return E * du * du + 2 * F * du * dv + G * dv * dv; }
    double bend(double du, double dv) const {
        return (L * du * du + 2 * M * du * dv + N * dv * dv) / speed2(du, dv);
    }
};

bool formsAt(double u, double v, const zq_ob* object, Forms& f) {
    const zq_surface* s = surfaceOf(object);
    double pu[5], pv[5], puu[5], puv[5], pvv[5], n[3];
    if (!s || s->dim != 3 || s->rational < 0 || zq_eval2_2(u, v, s, nullptr, pu, pv, puu, puv, pvv) != 0)
        return false;
    f.pu = Vector(pu), f.pv = Vector(pv);
    f.E = f.pu.length2(), f.F = dot(f.pu, f.pv), f.G = f.pv.length2();
    // At a pole one direction says nothing, and curvatures have no value. Speeds over the whole domain compare whatever
    // the parameters are scaled to.
    const double acrossU = s->u.end() - s->u.start(), acrossV = s->v.end() - s->v.start();
    const double fastU = f.E * acrossU * acrossU, fastV = f.G * acrossV * acrossV;
    constexpr double kNothing = 1e-18;  // of squares: speeds and sines a billion times smaller are rounding
    if (!(std::min(fastU, fastV) > kNothing * std::max(fastU, fastV))) return false;
    if (!(f.E * f.G - f.F * f.F > kNothing * f.E * f.G)) return false;
    if (zq_eval2_normal(u, v, object, ZQ_AFTER, n) != 0) return false;
    f.normal = Vector(n);
    f.L = dot(Vector(puu), f.normal), f.M = dot(Vector(puv), f.normal), f.N = dot(Vector(pvv), f.normal);
    return true;
}

/// The step whose image is nearest to a direction in space.
void stepTowards(const Vector& pu, const Vector& pv, const Vector& to, double& du, double& dv) {
    const double E = pu.length2(), F = dot(pu, pv), G = pv.length2(), a = dot(to, pu), b = dot(to, pv);
    const double determinant = E * G - F * F;
    du = (a * G - b * F) / determinant;
    dv = (b * E - a * F) / determinant;
}

void give(const Vector& v, double* out) {
    if (out) std::copy_n(v.data(), 3, out);
}

}  // namespace

double zq_area_srf(const zq_surface* surface, double tolerance, int* error) {
    const bool usable = isSound(surface) && surface->dim == 3 && surface->rational >= 0;
    if (error) *error = usable ? 0 : -1;
    if (!usable) return 0;
    const SurfaceView view(*surface);
    struct Part {
        Rectangle where;
        double estimate;
    };
    std::vector<Part> parts;
    double sum = 0;
    const auto &ku = surface->u.knots, &kv = surface->v.knots;
    for (int j = 0; j < surface->v.spans; ++j)
        for (int i = 0; i < surface->u.spans; ++i) {
            const Rectangle r{ku[surface->u.degree - 1 + i], ku[surface->u.degree + i],
                              kv[surface->v.degree - 1 + j], kv[surface->v.degree + j]};
            if (!(r.u0 < r.u1 && r.v0 < r.v1)) continue;
            parts.push_back({r, gaussArea(view, r, threePoints)});
            sum += parts.back().estimate;
        }
    // Errors of creased patches have either sign.
    const double allowed = worthMeasuring(tolerance, sum) / std::sqrt(parts.size());
    int quarterings = 10000 + 100 * static_cast<int>(parts.size());
    double total = 0;
    for (const Part& part : parts) total += area(view, part.where, part.estimate, allowed, 8, quarterings);
    return total;
}

int zq_curva_srf(double u, double v, const zq_ob* object, double* k1, double* k2, double* direction1,
                 double* direction2) {
    Forms f;
    if (!formsAt(u, v, object, f)) return -1;
    // In a frame of unit vectors at right angles: e1 along pu, e2 beside it.
    const double length = std::sqrt(f.E), beside = std::sqrt(f.G - f.F * f.F / f.E);
    const double along = f.F / length;
    const double a = f.L / f.E;
    const double b = (f.M - along / length * f.L) / (length * beside);
    const double c = (f.N - 2 * along / length * f.M + along * along / f.E * f.L) / (beside * beside);
    const double mean = (a + c) / 2, spread = std::hypot((a - c) / 2, b);
    if (k1) *k1 = mean + spread;
    if (k2) *k2 = mean - spread;
    const Vector e1 = f.pu / length, e2 = (f.pv - e1 * along) / beside;
    const double angle =
        spread > ZQ_tol_mach * std::max(std::abs(mean), 1.0) ? std::atan2(b, (a - c) / 2) / 2 : 0;
    give(e1 * std::cos(angle) + e2 * std::sin(angle), direction1);
    give(e2 * std::cos(angle) - e1 * std::sin(angle), direction2);
    return 0;
}

int zq_curva_srf_ns(double u, double v, const zq_ob* object, const double* direction, int reversed,
                    double* curvature) {
    Forms f;
    if (!direction || !formsAt(u, v, object, f)) return -1;
    double du, dv;
    stepTowards(f.pu, f.pv, Vector(direction), du, dv);
    if (!(f.speed2(du, dv) > 0)) return -1;
    if (curvature) *curvature = reversed ? -f.bend(du, dv) : f.bend(du, dv);
    return 0;
}

int zq_srf_duv_map_dV(double u, double v, const zq_surface* surface, const double* duv, double* point,
                      double* dV) {
    double P[5] = {}, pu[5] = {}, pv[5] = {};
    if (!duv || zq_eval2_1(u, v, surface, P, pu, pv) != 0) return -1;
    for (int c = 0; c < surface->dim; ++c) {
        if (point) point[c] = P[c];
        if (dV) dV[c] = duv[0] * pu[c] + duv[1] * pv[c];
    }
    return 0;
}

int zq_srf_dV_map_duv(double u, double v, const zq_surface* surface, const double* dV, double* duv) {
    double pu[5] = {}, pv[5] = {}, step[2];
    if (!dV || !duv || zq_eval2_1(u, v, surface, nullptr, pu, pv) != 0 || surface->dim > 3) return -1;
    stepTowards(Vector(pu), Vector(pv), surface->dim == 3 ? Vector(dV) : Vector(dV[0], dV[1], 0), step[0],
                step[1]);
    if (!std::isfinite(step[0]) || !std::isfinite(step[1])) return -1;
    duv[0] = step[0], duv[1] = step[1];
    return 0;
}
