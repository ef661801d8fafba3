/*
 * Finds the parameter at which a curve in a surface's parameter plane comes closest to a point in
 * space. The point is first dropped onto the surface and the foot's u and v are then looked up on
 * the curve, so the distance from the point to the curve itself isn't what is minimised. Seams and
 * poles give one place several parameter pairs: each is searched in the plane, and the hits are
 * compared in space. An empty result means unusable input or no hit.
 */
#include "nurbs/closest/curve_on_surface.h"

#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

namespace nurbs {

CurveOnSurfaceSearch::CurveOnSurfaceSearch(const zq_surface* surface, const zq_spline* uvCurve)
    : CurveOnSurfaceSearch(surface, uvCurve, CurveSearch(uvCurve)) {}
CurveOnSurfaceSearch::CurveOnSurfaceSearch(const zq_surface* surface, const zq_curve* uvCurve)
    : CurveOnSurfaceSearch(surface, uvCurve, CurveSearch(uvCurve)) {}

// Keeps the pointers, so surface and curve have to outlive the search.
CurveOnSurfaceSearch::CurveOnSurfaceSearch(const zq_surface* surface, const zq_ob* curve, CurveSearch search)
    : m_surface(surface), m_curve(curve), m_search(std::move(search)) {
    m_isUsable = isSound(surface) && m_search.isUsable();
    if (!m_isUsable) return;
    const SurfaceView view(*surface);
    m_isClosed[0] = view.periodicU, m_isClosed[1] = view.periodicV;
    // By direction, then start and end: u starts at edge 3 and ends at 1, v starts at 0 and ends
    // at 2. `closestTo` relies on this order.
    constexpr int kEdges[2][2] = {{3, 1}, {0, 2}};
    for (int k = 0; k < 2; ++k)
        for (int end = 0; end < 2; ++end) m_isPole[k][end] = zq_q_srf_sing(surface, kEdges[k][end]);
    double domain[2], place[5];
    if (zq_domain(curve, domain) != 0) return;
    for (int end = 0; end < 2; ++end)
        if (zq_eval1_0(domain[end], curve, place) == 0) m_ends[end] = {place[0], place[1]};
}

std::optional<double> CurveOnSurfaceSearch::closest(const double* point, const SurfaceSearch& places) const {
    SurfacePoint foot;
    if (!m_isUsable || !point || !places.closest(point, foot)) return {};
    return closestTo(foot.u, foot.v);
}

std::optional<double> CurveOnSurfaceSearch::closestTo(double u, double v) const {
    if (!m_isUsable) return {};
    const zq_surface::Direction* directions[2] = {&m_surface->u, &m_surface->v};
    std::vector<std::array<double, 2>> twins{{u, v}};
    for (int k = 0; k < 2; ++k) {
        const double from = directions[k]->start(), to = directions[k]->end();
        // Counted before twins are added, so none is shifted twice in one direction. The second
        // direction takes up those of the first: closed both ways without poles, 1 becomes 3, then
        // 9.
        const size_t count = twins.size();
        for (size_t i = 0; i < count; ++i) {
            std::array<double, 2> twin = twins[i];
            if (m_isClosed[k])
                for (const double periods : {-1, 1}) {
                    twin[k] = twins[i][k] + periods * (to - from);
                    twins.push_back(twin);
                }
            // A curve comes to a pole with one of its ends.
            const double near = kSameParameter * (to - from);
            if ((m_isPole[k][0] && std::abs(twin[k] - from) <= near) ||
                (m_isPole[k][1] && std::abs(twin[k] - to) <= near))
                for (const auto& end : m_ends) {
                    // At a pole the other parameter doesn't change the place, so the foot's own
                    // value says nothing. With u at a pole and a curve from v = 0.2 to 0.7, both
                    // values are tried.
                    twin[1 - k] = end[1 - k];
                    twins.push_back(twin);
                }
        }
    }
    double place[5], there[5], uv[5];
    if (zq_eval2_0(u, v, m_surface, place) != 0) return {};
    std::optional<double> best;
    double least = HUGE_VAL;
    for (const auto& twin : twins) {
        const double at[5] = {twin[0], twin[1]};
        CurvePoint found;
        if (!m_search.closest(at, found) || zq_eval1_0(found.t, m_curve, uv) != 0 ||
            zq_eval2_0(uv[0], uv[1], m_surface, there) != 0)
            continue;
        // Lengths in the parameter plane don't compare with those in space. On a tie the earlier
        // twin stays.
        if (const double off = zq_v_dist(there, place, m_surface->dim); off < least)
            least = off, best = found.t;
    }
    return best;
}

}  // namespace nurbs

using namespace nurbs;

namespace {

template <class Curve>
std::optional<double> measure(const zq_surface* surface, const Curve* uvCurve, const double* point,
                              const SurfaceSearch* places) {
    const CurveOnSurfaceSearch search(surface, uvCurve);
    // Given places must belong to this surface, as their u and v are evaluated on it.
    return places ? search.closest(point, *places)
                  : search.closest(point, SurfaceSearch(surface, SurfaceSearch::Use::Once));
}

}  // namespace

std::optional<double> MS_closest_point_measure(const zq_surface* surface, const zq_spline* uvCurve,
                                               const double* point, const SurfaceSearch* places) {
    return measure(surface, uvCurve, point, places);
}
std::optional<double> MS_closest_point_measure_crv(const zq_surface* surface, const zq_curve* uvCurve,
                                                   const double* point, const SurfaceSearch* places) {
    return measure(surface, uvCurve, point, places);
}
