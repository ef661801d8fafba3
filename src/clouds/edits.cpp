/*
 * Turns relative edits into the absolute ones of clouds.h: each reads what the transform holds
 * now, adds or multiplies, and sets the result.
 */
#include "clouds/edits.h"

#include <algorithm>
#include <cmath>

#include "scene/places/transform.h"

using qxLinear::Vector;

void CD_move_by(CD_Cloud& cloud, const Vector& way) {
    CD_move_to(cloud, DAG_get_rotate_pivot(cloud.transform) + way);
}
void CD_turn_by(CD_Cloud& cloud, const Vector& degrees) {
    CD_set_rotation(cloud, Vector(cloud.transform.rotation) + degrees);
}
void CD_scale_by(CD_Cloud& cloud, const Vector& factors) {
    const double* const now = cloud.transform.scale;
    CD_set_scale(cloud, {now[0] * factors[0], now[1] * factors[1], now[2] * factors[2]});
}
void CD_grow_by(CD_Cloud& cloud, const Vector& added) {
    CD_set_scale(cloud, Vector(cloud.transform.scale) + added);
}
void CD_grow_by(CD_Cloud& cloud, double added) {
    const double* const now = cloud.transform.scale;
    // Compared without signs but taken with its own: factors 1, 2, 4 grown by 2 are multiplied by
    // 6 / 4 and become 1.5, 3, 6.
    const double largest = *std::max_element(
        now, now + 3, [](double a, double b) { return std::abs(a) < std::abs(b); });  // never 0
    CD_set_scale(cloud, Vector(now) * ((largest + added) / largest));
}

void CD_edit_picked(const std::function<void(CD_Cloud& cloud)>& edit) {
    // Collected before the first edit, because an edit may delete clouds or change what is picked.
    // Those that have gone by their turn are passed over.
    std::vector<std::pair<CD_Cloud*, std::weak_ptr<const char>>> picked;
    for (CD_Cloud* cloud = CD_first_cloud(); cloud; cloud = CD_next_cloud(cloud))
        if (cloud->has(CD_Cloud::Picked)) picked.emplace_back(cloud, cloud->life);
    for (const auto& [cloud, life] : picked)
        if (!life.expired()) edit(*cloud);
}
