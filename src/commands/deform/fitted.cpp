#include "commands/deform/fitted.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "base/os/tasks.h"
#include "commands/trim/stage_read.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/transform.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/shells.h"

using qxLinear::Point, qxLinear::Vector;

// ---- Shapes

DeformShape DeformShape::copy() const {
    return {ZqOwned<zq_surface>(surface ? zq_srf_copy(surface.get()) : nullptr),
            ZqOwned<zq_spline>(curve ? zq_bs_copy(curve.get()) : nullptr),
            mesh ? std::make_unique<qxGeom::CompactMesh>(*mesh) : nullptr};
}

void DeformShape::transform(const qxLinear::AffineMatrix& matrix) {
    double rows[4][4];
    matrix.get(rows);
    if (surface) zq_transform(surface.get(), rows);
    if (curve) zq_transform(curve.get(), rows);
    if (mesh) qxGeom::meshTransform(*mesh, qxLinear::AffineMatrixFlt(matrix));
}

std::vector<Point> DeformShape::places() const {
    constexpr int kAlong = 8, kOfMesh = 500;
    std::vector<Point> result;
    Point at;
    if (mesh) {
        const auto& vertices = mesh->vertices;
        const size_t step = vertices.size() / kOfMesh + 1;
        for (size_t i = 0; i < vertices.size(); i += step) result.emplace_back(vertices[i].data());
    }
    for (int i = 0; i <= kAlong; ++i) {
        const double share = static_cast<double>(i) / kAlong;
        if (curve && nurbs::evaluate(nurbs::SplineView(*curve),
                                     std::lerp(curve->start(), curve->end(), share), 0, at.data()))
            result.push_back(at);
        for (int j = 0; j <= kAlong && surface; ++j) {
            const zq_surface& s = *surface;
            if (nurbs::evaluate(nurbs::SurfaceView(s), std::lerp(s.u.start(), s.u.end(), share),
                                std::lerp(s.v.start(), s.v.end(), static_cast<double>(j) / kAlong), 0,
                                at.data()))
                result.push_back(at);
        }
    }
    return result;
}

std::vector<Point> DeformShape::corners() const {
    std::vector<Point> result;
    if (mesh)
        for (const qxGeom::Float3& vertex : mesh->vertices) result.emplace_back(vertex.data());
    for (int i = 0; curve && i < curve->cvCount(); ++i) result.push_back(nurbs::controlPoint(*curve, i));
    for (int j = 0; surface && j < surface->v.cvCount(); ++j)
        for (int i = 0; i < surface->u.cvCount(); ++i) result.push_back(nurbs::controlPoint(*surface, i, j));
    return result;
}

std::array<Vector, 2> DeformShape::ways() const {
    const std::vector<Point> places = this->places();
    if (places.empty() || mesh) return {};
    if (curve) return {places.back() - places.front(), Vector()};
    const size_t row = static_cast<size_t>(std::sqrt(places.size())), last = row * (row - 1);
    std::array<Vector, 2> result;
    for (size_t i = 0; i < row; ++i) {
        result[0] += places[last + i] - places[i];
        result[1] += places[i * row + row - 1] - places[i * row];
    }
    return result;
}

Vector DeformShape::area() const {
    const std::vector<Point> places = surface ? this->places() : std::vector<Point>();
    const size_t row = static_cast<size_t>(std::sqrt(places.size()));
    Vector area;
    if (mesh)
        for (const auto& [a, b, c] : mesh->triangles) {
            const Point corner(mesh->vertices[a].data());
            area +=
                cross(Point(mesh->vertices[b].data()) - corner, Point(mesh->vertices[c].data()) - corner) / 2;
        }
    for (size_t i = 1; i < row; ++i)
        for (size_t j = 1; j < row; ++j) {
            const Point *a = &places[(i - 1) * row + j - 1], *b = &places[i * row + j - 1];
            area += cross(b[1] - a[0], b[0] - a[1]) / 2;
        }
    return area;
}

DeformShape deformShapeOf(const DagNodeInstance& target, bool endsAtTrims) {
    DeformShape shape;
    if (target.hasMesh())
        shape.mesh = std::make_unique<qxGeom::CompactMesh>(DAG_get_mesh(target.node())->mesh);
    else if (target.isSurface()) {
        shape.surface.reset(zq_srf_copy(DAG_get_zq_surface(target.node())));
        if (endsAtTrims) MS_shrink_to_trim_box(shape.surface.get(), MO_faces_read(target.node()).get());
    } else if (const zq_spline* curve = DAG_get_zq_spline(target.node()); curve && curve->spans > 0)
        shape.curve.reset(zq_bs_copy(curve));
    shape.transform(target.worldMatrix());
    return shape;
}

// ---- What a warp makes of them

namespace {

/// Cuts spans evenly until there are at least so many.
void cutSpans(nurbs::Polygon& polygon, bool isPeriodic, int least) {
    const auto first = polygon.knots.begin() + polygon.degree - 1;
    std::vector<double> ends(first, first + polygon.spans + 1), inside;
    ends.erase(std::ranges::unique(ends).begin(), ends.end());
    const int count = static_cast<int>(ends.size()) - 1;
    if (count < 1 || count >= least) return;
    const int pieces = (least + count - 1) / count;
    for (int i = 0; i < count; ++i)
        for (int k = 1; k < pieces; ++k)
            inside.push_back(std::lerp(ends[i], ends[i + 1], static_cast<double>(k) / pieces));
    isPeriodic ? nurbs::insertKnotsPeriodic(polygon, inside) : nurbs::insertKnots(polygon, inside);
}

}  // namespace

DeformShape deformWarpedMesh(const qxGeom::CompactMesh& mesh, const nurbs::Warp& warp) {
    DeformShape result;
    result.mesh = std::make_unique<qxGeom::CompactMesh>(mesh);
    std::vector<qxGeom::Float3>& vertices = result.mesh->vertices;
    std::atomic<bool> isDone = true;
    qxUtil::parallelFor(vertices.size(), 1024, [&](size_t begin, size_t end) {
        std::vector<Point> points;
        for (size_t i = begin; i < end; ++i) points.emplace_back(vertices[i].data());
        if (!warp(points)) isDone = false;
        for (size_t i = begin; i < end; ++i)
            for (int c = 0; c < 3; ++c) vertices[i][c] = static_cast<float>(points[i - begin][c]);
    });
    if (!isDone) return {};
    result.mesh->cacheMark.changed(qxGeom::MeshChange::Moved);
    qxGeom::meshComputeNormals(*result.mesh);
    result.mesh->triangleNormals.clear();
    return result;
}

DeformShape deformFitted(const DeformShape& shape, const nurbs::Warp& warp, const DeformFit& how) {
    DeformShape result;
    double& off = result.off;
    int spans = 0;
    if (shape.surface) {
        const ZqOwned<zq_surface> raised(zq_srf_copy(shape.surface.get()));
        if (!nurbs::raiseDegrees(*raised, how.degree)) return result;
        for (const bool v : {false, true}) {
            nurbs::Polygon polygon = nurbs::polygonOf(*raised, v);
            cutSpans(polygon, nurbs::directionOf(*raised, v).form == ZQ_FORM_PERIODIC, how.spans);
            setPolygon(*raised, v, std::move(polygon));
        }
        result.surface =
            nurbs::fitWarped(*raised, warp, how.knots, how.tolerance, off, how.mostSpans, how.foci);
        if (result.surface) spans = std::max(result.surface->u.spans, result.surface->v.spans);
    } else if (shape.curve) {
        const ZqOwned<zq_spline> raised(zq_bs_copy(shape.curve.get()));
        if (!nurbs::raiseDegrees(*raised, how.degree)) return result;
        nurbs::Polygon polygon = nurbs::polygonOf(*raised);
        cutSpans(polygon, raised->form == ZQ_FORM_PERIODIC, how.spans);
        setPolygon(*raised, std::move(polygon));
        result.curve =
            nurbs::fitWarped(*raised, warp, how.knots, how.tolerance, off, how.mostSpans, how.foci);
        if (result.curve) spans = result.curve->spans;
    }
    // A warp with an edge is never met, however many knots there are.
    constexpr double kHopeless = 10;
    const bool isFull = 2 * (spans + 1) > how.mostSpans;
    if (how.knots == nurbs::WarpKnots::AsNeeded && !isFull && off > kHopeless * how.tolerance) return {};
    return result;
}
