/*
 * Samples a curve or surface at places spread over it and keeps, for each, the way to the nearest
 * point of a cloud. follow() builds these teeth anew, teeth() settles the measure before it hands
 * them out, and the extremes are looked up among them on each call. DISP_clouds_listen() has to
 * run once for measures to hear that their cloud was modified or deleted.
 */
#include "display/measures/cloud_minmax.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "clouds/clouds.h"
#include "display/entities/telling.h"
#include "events/events.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

DISP_CloudMinMax::DISP_CloudMinMax(CD_Cloud* cloud, Dag_node* shape) : m_cloud(cloud) {
    constexpr int kOnCurves = 25, kOnSurfaces = 5;
    node = shape;
    const int density = DAG_get_zq_spline(shape) ? kOnCurves : kOnSurfaces;
    // Both directions get the same number, here and in setDensity(), so density() can answer with
    // u alone.
    m_grid = {density, density, true};
}

void DISP_CloudMinMax::follow() {
    m_teeth.clear();
    if (!isSupported() || m_cloud->points.empty()) return;
    if (const ZqOwned<zq_spline> curve = MO_copy_world_spline(node)) {
        const int count = curve->spans * density();
        // Both ends count: 3 spans at a density of 25 make 75 steps and 76 places. The steps are
        // even over the whole parameter range, whatever the length of the single spans.
        m_teeth.resize(static_cast<size_t>(count) + 1);
        for (int i = 0; i <= count; ++i)
            zq_eval_bs_0(std::lerp(curve->start(), curve->end(), double(i) / count), curve.get(),
                         m_teeth[i].place.data());
    } else if (const ZqOwned<zq_surface> surface = MO_copy_world_surface(node)) {
        const std::vector<Place> places = placesOn(node, *surface);
        m_teeth.resize(places.size());
        for (size_t i = 0; i < places.size(); ++i)
            zq_eval_srf_0(places[i].u, places[i].v, surface.get(), m_teeth[i].place.data());
    }
    CD_nearest_point(*m_cloud, {});  // sorts the points, before many ask at once
    // The teeth have their final number by now, and each task writes to its own one alone.
    qxUtil::parallelFor(m_teeth.size(), 32, [&](size_t i) {
        Tooth& tooth = m_teeth[i];
        if (const auto nearest = CD_nearest_point(*m_cloud, tooth.place)) tooth.way = *nearest - tooth.place;
    });
}

const std::vector<DISP_CloudMinMax::Tooth>& DISP_CloudMinMax::teeth() const {
    DISP_settle(this);
    return m_teeth;
}
double DISP_CloudMinMax::least() const {
    const auto& all = teeth();
    // Without teeth there is no element to read, so the answer is 0. A shape that touches the
    // cloud gives 0 too; teeth() tells the two apart.
    return all.empty() ? 0 : std::ranges::min_element(all, {}, &Tooth::distance)->distance();
}
double DISP_CloudMinMax::most() const {
    const auto& all = teeth();
    return all.empty() ? 0 : std::ranges::max_element(all, {}, &Tooth::distance)->distance();
}

void DISP_CloudMinMax::setDensity(int density) {
    density = std::clamp(density, 1, 100);
    setGrid({density, density, true});
}

std::unique_ptr<DISP_CloudMinMax> DISP_create_cloud_minmax(CD_Cloud* cloud, Dag_node* shape) {
    const bool isShape = DAG_get_zq_spline(shape) || DAG_get_zq_surface(shape);
    return cloud && isShape ? std::make_unique<DISP_CloudMinMax>(cloud, shape) : nullptr;
}

// ---- Clouds aren't nodes: what rests on one hears of it here

namespace {

// Gathered before anybody is told, so that the list isn't walked while measures are freed from it.
std::vector<VO_Displayable*> measuresOf(const CD_Cloud* cloud) {
    std::vector<VO_Displayable*> found;
    if (const DisplayableList* list = VO_getDisplayableList())
        for (const auto& each : list->all)
            if (each->kind() == DISP_CLOUD_MINMAX &&
                static_cast<const DISP_CloudMinMax&>(*each).cloud() == cloud)
                found.push_back(each.get());
    return found;
}

}  // namespace

void DISP_clouds_listen() {
    MSG_connect_cloud_modified(
        [](int, CD_Cloud* cloud) { std::ranges::for_each(measuresOf(cloud), DISP_changed); });
    // Nothing brings a cloud back.
    MSG_connect_cloud_deleted([](int, CD_Cloud* cloud) {
        // Whoever is told of one freed measure may delete another that was gathered too. While
        // this lives, such a one can still be read when its turn comes.
        const DisplayablesInUse inUse;
        for (VO_Displayable* each : measuresOf(cloud)) DISP_free(&each);
    });
}
