#include "construction/contacts/shown_shapes.h"

#include <algorithm>

#include "application/tolerances.h"
#include "geometry/meshes/tessellation.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"

using qxLinear::Point;

std::vector<Point> MO_corners_of(const DagNodeInstance& shape) {
    std::vector<Point> corners;
    if (const zq_surface* surface = DAG_get_zq_surface(shape.node())) {
        for (const double v : {surface->v.start(), surface->v.end()})
            for (const double u : {surface->u.start(), surface->u.end()})
                corners.push_back(nurbs::pointAt(*surface, u, v));
    } else if (const zq_spline* curve = DAG_get_zq_spline(shape.node())) {
        for (const double t : {curve->start(), curve->end()}) corners.push_back(nurbs::pointAt(*curve, t));
    }
    const qxLinear::AffineMatrix toWorld = shape.worldMatrix();
    for (Point& corner : corners) corner = corner * toWorld;
    return corners;
}

ShownShapes::ShownShapes() {
    const auto isShape = [](const Dag_node* node) {
        return !DAG_get_templated(node) && (DAG_get_zq_spline(node) || DAG_get_zq_surface(node));
    };
    constexpr int kMirrored = 2;
    m_shapes = MO_shown_appearances(nullptr, isShape);
    std::erase_if(m_shapes, [](const DagNodeInstance& shape) { return shape.symmetrySide() == kMirrored; });
    for (size_t i = 0; i < m_shapes.size(); ++i)
        for (const Point& corner : MO_corners_of(m_shapes[i])) m_corners.push_back({corner, i});
    m_tree = qx::BoxTree(m_corners.size(),
                         [this](int32_t i) { return qx::Box(m_corners[i].place, m_corners[i].place); });
}

std::vector<const DagNodeInstance*> ShownShapes::at(const Point& place) const {
    const double gap = get_max_continuity_gap();
    std::vector<size_t> near;
    m_tree.find([&](const qx::Box& box) { return box.contains(place, gap); },
                [&](int32_t i) {
                    if (distance(m_corners[i].place, place) <= gap) near.push_back(m_corners[i].shape);
                    return false;
                });
    std::ranges::sort(near);
    const auto twice = std::ranges::unique(near);
    near.erase(twice.begin(), twice.end());
    std::vector<const DagNodeInstance*> shapes;
    for (const size_t i : near) shapes.push_back(&m_shapes[i]);
    return shapes;
}
