/*
 * The constructor copies the curves and turns their crossings into equations, solved once with the
 * dragged curve's control points left as symbols. Each drag then only puts numbers in for these
 * symbols, which moves the copies without intersecting or solving again.
 */
#include "shapes/networks/dragged_curve.h"

#include "nurbs/fitting/least_squares.h"
#include "shapes/curves/samples.h"

struct DraggedCurve::Follow {
    ZqModification modification;
};

DraggedCurve::DraggedCurve(std::span<const zq_spline* const> curves, std::span<const char> held,
                           size_t dragged, double gap)
    : m_dragged(dragged) {
    std::vector<zq_ob*> objects;
    for (const zq_spline* curve : curves) objects.push_back(m_curves.emplace_back(zq_copy(curve)).get());
    const auto model = zq_mvls_obs(objects);
    if (!model || dragged >= curves.size()) return;
    // The dragged curve stays free even if marked held, since the equations below steer it.
    for (size_t i = 0; i < curves.size(); ++i)
        if (held[i] && i != dragged) zq_mvls_con_mvs(model.get(), static_cast<int>(i));
    if (zq_mvls_fix(model.get()) != 0) return;

    // Its control points are what will be told.
    for (int i = 0; i < curves[dragged]->cvCount(); ++i) {
        ZqEquation told;
        zq_mvls_peq_mxi(told, static_cast<int>(dragged), i, 0, 1);
        zq_mvls_peq_sym(told, i, -1);
        // A hard constraint: control point i minus symbol i is zero.
        zq_mvls_submit_hc(model.get(), told);
    }
    constexpr double kMeet = 1e4, kAlike = 1e-3, kCalm = 1e-9;  // held curves may contradict each other
    for (size_t i = 0; i < curves.size(); ++i)
        for (size_t j = i + 1; j < curves.size(); ++j)
            for (const zq_ccxd& hit : MO_intersect_curves_scaled(curves[i], curves[j], gap).hits) {
                // Crossings keep the parameters found here, however far the curves move later.
                ZqEquation meets;
                zq_mvls_peq_dPi(meets, {static_cast<int>(i), hit.t1}, 1);
                zq_mvls_peq_dPi(meets, {static_cast<int>(j), hit.t2}, -1);
                zq_mvls_submit_sc(model.get(), meets, kMeet);
            }
    for (int i = 0; i < static_cast<int>(curves.size()); ++i) {
        // Soft weights rank the aims: meeting counts 1e7 times as much as keeping shape.
        zq_mvls_haze_same(model.get(), i, kAlike);
        zq_haze_bs_smooth(model.get(), i, kCalm);
    }
    if (ZqModification solved = zq_mvls_solve_sym(model.get()))
        m_follow = std::make_unique<Follow>(Follow{std::move(solved)});
}
DraggedCurve::~DraggedCurve() = default;

const std::vector<ZqOwned<zq_spline>>& DraggedCurve::drag(std::span<const double> controlPoints) {
    const int count = m_curves[m_dragged]->cvCount();
    // Six control points need 18 numbers; with another count the curves come back unchanged.
    for (int i = 0; m_follow && i < count && controlPoints.size() == 3u * count; ++i)
        zq_mvls_mod_set(m_follow->modification.get(), i, controlPoints.data() + 3 * i);
    return m_curves;
}
