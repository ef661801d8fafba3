#include "shapes/regions/onto_surface.h"

#include <algorithm>
#include <cmath>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "shapes/chains/pieces.h"
#include "shapes/regions/uv_clip.h"

namespace {

using Spline = ZqOwned<zq_spline>;

/// Those that nothing passes.
class Sides {
 public:
    explicit Sides(const zq_surface& surface) : m_view(surface) {
        const zq_mmbox& box = *zq_box(&surface);
        m_size = std::hypot(box.max[0] - box.min[0], box.max[1] - box.min[1], box.max[2] - box.min[2]);
        const bool repeats[] = {m_view.periodicU, m_view.periodicV};
        const zq_surface::Direction* const directions[] = {&surface.u, &surface.v};
        for (const int c : {0, 1})
            if (!repeats[c]) m_low[c] = directions[c]->start(), m_high[c] = directions[c]->end();
    }

    /// How far a curve's control points lie beyond a side, as a share of the surface's size: in its parameters or in space,
    /// whichever is less. Next to a pole, parameters far apart are one place.
    double reachBeyond(const zq_spline& curve) const {
        double reach = 0;
        for (int i = 0; i < curve.cvCount(); ++i) {
            const double uv[] = {curve.cv(i)[0] / curve.weight(i), curve.cv(i)[1] / curve.weight(i)};
            const double on[] = {std::clamp(uv[0], m_low[0], m_high[0]),
                                 std::clamp(uv[1], m_low[1], m_high[1])};
            if (uv[0] == on[0] && uv[1] == on[1]) continue;
            double at[9] = {};
            nurbs::evaluate(m_view, on[0], on[1], 1, at);
            for (const int c : {0, 1}) {
                const double beyond = std::abs(uv[c] - on[c]), *const step = at + 3 + 3 * c;
                if (beyond == 0) continue;
                reach = std::max(reach, std::min(beyond / (m_high[c] - m_low[c]),
                                                 beyond * std::hypot(step[0], step[1], step[2]) / m_size));
            }
        }
        return reach;
    }

    void bringBack(zq_spline& curve) const {
        for (int i = 0; i < curve.cvCount(); ++i)
            for (const int c : {0, 1}) {
                const double weight = curve.weight(i);
                double& t = curve.cv(i)[c];
                t = std::clamp(t, weight * m_low[c], weight * m_high[c]);
            }
        zq_boxdel(&curve);
    }

 private:
    nurbs::SurfaceView m_view;
    double m_size = 0;
    double m_low[2] = {-HUGE_VAL, -HUGE_VAL}, m_high[2] = {HUGE_VAL, HUGE_VAL};
};

bool isSpeck(const zq_spline& curve) {
    const zq_mmbox* const box = zq_box(&curve);
    return std::hypot(box->max[0] - box->min[0], box->max[1] - box->min[1]) <= ZQ_tol_dist;
}

/// What lies outside is cut off and laid onto the side, so that the rest keeps its shape. False where it reaches too far.
bool appendOnSurface(const zq_spline& piece, const std::vector<CurveStretch>& inside, const Sides& sides,
                     std::vector<Spline>& loop) {
    constexpr double kRounding = 1e-5;  // nobody sees a curve move by that, and it stays in one piece
    constexpr double kHair = 2e-3;      // control points lie up to twice as far out as their curve
    if (sides.reachBeyond(piece) <= kRounding) {
        loop.emplace_back(zq_bs_copy(&piece));
        sides.bringBack(*loop.back());
        return true;
    }
    const auto append = [&](double from, double to, bool isInside) {
        if (to - from <= ZQ_tol_knot) return true;
        Spline part(zq_bs_trim(from, to, &piece));
        if (!part || (!isInside && sides.reachBeyond(*part) > kHair)) return false;
        if (!isInside) sides.bringBack(*part);
        if (!isSpeck(*part)) loop.push_back(std::move(part));
        return true;
    };
    double from = piece.start();
    for (const CurveStretch& stretch : inside) {
        if (!append(from, stretch.from, false) || !append(stretch.from, stretch.to, true)) return false;
        from = stretch.to;
    }
    return append(from, piece.end(), false);
}

/// Null where it reaches too far.
ZqOwned<zq_curve> broughtBack(const zq_curve& loop, const zq_surface& surface, const Sides& sides) {
    std::vector<Spline> pieces;
    bool isNear = true;
    zq_for_ring(loop.first, [&](const zq_spline* piece) {
        isNear = isNear &&
                 appendOnSurface(*piece, MO_uv_stretches_in_domain(piece, &surface, true), sides, pieces);
    });
    if (!isNear) return nullptr;
    zq_spline* chain = nullptr;
    for (Spline& piece : pieces) chain = zq_bs_app_bsl(chain, piece.release());
    ZqOwned<zq_curve> closed(DT_closeCurve(chain));
    if (!closed) zq_db_bs_loop(&chain);
    return closed;
}

}  // namespace

bool bringOntoSurface(std::vector<zq_curve*>& loops, const zq_surface& surface) {
    const ZqOwned<zq_surface> closing(zq_srf_copy(&surface));  // it may not know yet where it closes
    zq_set_formuv(closing.get());
    const Sides sides(*closing);
    std::vector<ZqOwned<zq_curve>> moved(loops.size());
    for (size_t i = 0; i < loops.size(); ++i) {
        const bool leaves = zq_find_in_ring(loops[i]->first, [&](const zq_spline* piece) {
            return MO_uv_curve_place(piece, closing.get(), true) != UvPlace::Inside;
        });
        if (leaves && !(moved[i] = broughtBack(*loops[i], *closing, sides))) return false;
    }
    for (size_t i = 0; i < loops.size(); ++i)
        if (moved[i]) {
            zq_delete(&loops[i]);
            loops[i] = moved[i].release();
        }
    return true;
}
