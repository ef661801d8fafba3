#include "geometry/trims/left_behind.h"

#include <algorithm>
#include <unordered_set>

#include "geometry/trims/loose_ends.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

using Window = std::unordered_set<const MO_Curve_on_Surface*>;

/// Adds the pieces that met one of the window's when these edges were noted.
bool addNeighbours(const std::vector<trim_selector::Edge>& edges, const EndsOnSurface& ends, Window& window) {
    const auto endsOf = [](const trim_selector::Edge& edge) {
        return UvEnds{edge.course.start, edge.course.end};
    };
    const size_t count = window.size();
    for (const trim_selector::Edge& edge : edges)
        if (!window.contains(edge.curve) && std::ranges::any_of(edges, [&](const trim_selector::Edge& other) {
                return window.contains(other.curve) && ends.doMeet(endsOf(edge), endsOf(other));
            }))
            window.insert(edge.curve);
    return window.size() > count;
}

Window windowOf(const MO_Curve_on_Surface* curve, std::span<const trim_selector> picks,
                const EndsOnSurface& ends) {
    Window window{curve};
    for (bool isGrowing = true; isGrowing;) {
        isGrowing = false;
        for (const trim_selector& pick : picks) {
            isGrowing |= addNeighbours(pick.edges, ends, window);
            if (pick.asPicked) isGrowing |= addNeighbours(pick.asPicked->edges, ends, window);
        }
    }
    return window;
}

}  // namespace

void MO_leave_out_left_behind(const Dag_node* surface, std::span<const trim_selector> picks,
                              std::vector<MO_Curve_on_Surface*>& curves) {
    if (std::ranges::none_of(curves, DAG_stays_curve_behind)) return;
    const EndsOnSurface ends(*DAG_get_zq_surface(surface));
    const auto goesOn = [=](const MO_Curve_on_Surface* piece) {
        return piece && piece->surfaceNode == surface &&
               (DAG_is_curve_waiting(piece) || !DAG_stays_curve_behind(piece));
    };
    std::erase_if(curves, [&](const MO_Curve_on_Surface* curve) {
        return DAG_stays_curve_behind(curve) && std::ranges::any_of(windowOf(curve, picks, ends), goesOn);
    });
}
