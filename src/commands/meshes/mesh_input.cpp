#include "commands/meshes/mesh_input.h"

#include "application/tolerances.h"
#include "commands/meshes/cut_mesh.h"
#include "geometry/meshes.h"
#include "meshes/mesh_cache.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/points.h"
#include "nurbs/fitting/fit.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "shapes/curves/polylines.h"

using qxGeom::MeshLine;
using qxLinear::Point;

MeshInput::MeshInput(const Dag_node* node, int32_t& cuts)
    : m_mesh(MO_mesh_before_cuts(node, cuts)),
      m_toWorld(MO_true_global_affine(node, true)),
      m_toMesh(m_toWorld.inverse()) {
    if (m_mesh) m_tree = qxGeom::MeshCache::instance().getOctree(*m_mesh);
}

const qxGeom::MeshPlaces& MeshInput::places() const {
    if (!m_places) m_places = qxGeom::MeshCache::instance().getPlaces(*m_mesh);
    return *m_places;
}

std::vector<Point> MeshInput::pointsOf(const zq_spline& curveInWorld) const {
    std::vector<Point> points;
    const ZqOwned<zq_spline> polyline(MC_polyline_within(&curveInWorld, get_crv_fit_tolerance() / 4));
    for (int i = 0; polyline && i <= polyline->spans; ++i)
        points.push_back(Point(polyline->cv(i)) * toMesh());
    return points;
}

std::vector<ZqOwned<zq_spline>> MeshInput::curvesAlong(std::span<const MeshLine> lines) const {
    std::vector<ZqOwned<zq_spline>> curves;
    for (const MeshLine& line : lines) {
        std::vector<Point> points;
        for (const qxGeom::MeshCoordinate& place : line) points.push_back(Point(place.point) * m_toWorld);
        if (auto curve = MO_curve_near_points(points, get_crv_fit_tolerance()))
            curves.push_back(std::move(curve));
    }
    return curves;
}

ZqOwned<zq_spline> MO_curve_near_points(std::span<const Point> points, double tolerance) {
    zq_cpl list;
    for (const Point& point : points) zq_cpl_app_pt(&list, point.data());
    zq_cpl_rem_dup(&list, 1e-3 * tolerance);
    if (points.size() < 2 || list.count() < 2) return nullptr;
    ZqOwned<zq_spline> curve(zq_bs_cub_fit_cpl(&list, tolerance));
    if (points.size() > 3 && points.front() == points.back()) {
        // Rings are smooth all around, unless their corners make that costly.
        ZqOwned<zq_spline> ring(zq_bsp_cub_fit_cpl(&list, tolerance));
        if (ring && (!curve || ring->spans <= 2 * curve->spans)) curve = std::move(ring);
    }
    zq_bs_make_rat(curve.get());
    return curve;
}
