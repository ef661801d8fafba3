// Surfaces of every kind, and how far an edit moved one.
#pragma once
#include "fixtures.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

namespace surface_tests {

struct DeleteSurface {
    void operator()(zq_surface* s) const { zq_delete(&s); }
};
using Surface = std::unique_ptr<zq_surface, DeleteSurface>;

/// A random surface with the knots of two random splines; periodic directions repeat.
inline Surface makeSurface(const Kind& u, const Kind& v, int spansU = 6, int spansV = 5) {
    const Spline alongU = makeSpline(u, spansU), alongV = makeSpline(v, spansV, 9);
    Surface s(zq_bld_srf_uv_bs(alongU.get(), alongV.get()));
    std::mt19937 engine(u.degree * 100 + v.degree);
    std::uniform_real_distribution<double> unit(0, 1);
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < s->u.cvCount(); ++i) {
            const int fromI = u.ends == Kind::Periodic ? i % s->u.spans : i;
            const int fromJ = v.ends == Kind::Periodic ? j % s->v.spans : j;
            double* cv = s->cv(i, j);
            if (fromI != i || fromJ != j) {
                std::copy_n(s->cv(fromI, fromJ), s->stride(), cv);
                continue;
            }
            const double weight = s->rational ? std::exp2(2 * unit(engine) - 1) : 1;
            for (int c = 0; c < s->dim; ++c) cv[c] = weight * 10 * (unit(engine) - 0.5);
            if (s->rational) cv[s->dim] = weight;
        }
    return s;
}

/// The largest distance between a at (u, v) and b at map(u, v), over the domain of a.
template <class Map>
double deviation(const zq_surface& a, const zq_surface& b, Map map) {
    double worst = 0, p[5], q[5];
    for (int i = 0; i <= 23; ++i)
        for (int j = 0; j <= 23; ++j) {
            const double u = i == 23 ? a.u.end() : a.u.start() + (a.u.end() - a.u.start()) * i / 23;
            const double v = j == 23 ? a.v.end() : a.v.start() + (a.v.end() - a.v.start()) * j / 23;
            const auto [toU, toV] = map(u, v);
            if (zq_eval_srf_0(u, v, &a, p) != 0 || zq_eval_srf_0(toU, toV, &b, q) != 0) return HUGE_VAL;
            for (int c = 0; c < a.dim; ++c) worst = std::max(worst, std::abs(p[c] - q[c]));
        }
    return worst;
}
inline double deviation(const zq_surface& a, const zq_surface& b) {
    return deviation(a, b, [](double u, double v) { return std::pair(u, v); });
}

/// Degrees that differ, weights or none, and every kind of end.
inline std::vector<std::pair<Kind, Kind>> surfaceKinds() {
    std::vector<std::pair<Kind, Kind>> kinds;
    for (const auto& [m, n] : {std::pair(1, 3), {3, 2}, {5, 1}, {2, 8}, {11, 3}, {13, 12}})
        for (const bool rational : {false, true})
            for (const auto& [endsU, endsV] : {std::pair(Kind::Clamped, Kind::Clamped),
                                               {Kind::Periodic, Kind::Loose},
                                               {Kind::Clamped, Kind::Periodic},
                                               {Kind::Periodic, Kind::Periodic}})
                kinds.push_back({{m, 3, rational, endsU}, {n, 3, rational, endsV}});
    return kinds;
}

}  // namespace surface_tests

using namespace surface_tests;
