#include "construction/contacts/shown_shapes.h"

#include <algorithm>

#include "application/tolerances.h"
#include "geometry/tessellation.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"

using qxLinear::Point;

std::vector<Point> MO_corners_of(const DagNodeInstance& shape) {
    std::vector<Point> corners;
    if (const zq_surface* surface = DAG_get_zq_surface(shape.node())) {
        for (const double v : {surface->v.start(), surface->v.end()})
            for (const double u : {surface->u.start(), surface->u.end()})
                zq_eval_srf_0(u, v, surface, corners.emplace_back().data());
    } else if (const zq_spline* curve = DAG_get_zq_spline(shape.node())) {
        for (const double t : {curve->start(), curve->end()})
            zq_eval_bs_0(t, curve, corners.emplace_back().data());
    }
    const qxLinear::AffineMatrix toWorld = shape.worldMatrix();
    for (Point& corner : corners) corner = corner * toWorld;
    return corners;
}

namespace {

/// Along a direction that the corners of rasters don't share.
double along(const Point& place) {
    return 0.6180 * place.x() + 0.5437 * place.y() + 0.5679 * place.z();
}

}  // namespace

ShownShapes::ShownShapes() {
    const auto isShape = [](const Dag_node* node) {
        return !DAG_get_templated(node) && (DAG_get_zq_spline(node) || DAG_get_zq_surface(node));
    };
    constexpr int kMirrored = 2;
    m_shapes = MO_shown_appearances(nullptr, isShape);
    std::erase_if(m_shapes, [](const DagNodeInstance& shape) { return shape.symmetrySide() == kMirrored; });
    for (size_t i = 0; i < m_shapes.size(); ++i)
        for (const Point& corner : MO_corners_of(m_shapes[i]))
            m_corners.push_back({along(corner), corner, i});
    std::ranges::sort(m_corners, {}, &Corner::along);
}

std::vector<const DagNodeInstance*> ShownShapes::at(const Point& place) const {
    const double gap = get_max_continuity_gap();
    std::vector<size_t> near;
    auto corner = std::ranges::lower_bound(m_corners, along(place) - gap, {}, &Corner::along);
    for (; corner != m_corners.end() && corner->along <= along(place) + gap; ++corner)
        if (distance(corner->place, place) <= gap) near.push_back(corner->shape);
    std::ranges::sort(near);
    const auto twice = std::ranges::unique(near);
    near.erase(twice.begin(), twice.end());
    std::vector<const DagNodeInstance*> shapes;
    for (const size_t i : near) shapes.push_back(&m_shapes[i]);
    return shapes;
}
