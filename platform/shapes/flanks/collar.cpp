#include "shapes/flanks/collar.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "shapes/curves/point_fit.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How wide a strip the way on is read from, by the triangles' sides: so much noise cancels out, and it bends as one parabola.
constexpr double kStripWidth = 15;

/// So much of the noise may be left out of the line: else the surface would have all of it.
constexpr double kNoise = 3;

double meanSide(const qxGeom::CompactMesh& mesh, std::span<const qxGeom::MeshCoordinate> places) {
    double sum = 0;
    for (const qxGeom::MeshCoordinate& place : places) {
        const qxGeom::Triangle& t = mesh.triangles[place.triangle];
        for (int k = 0; k < 3; ++k)
            sum += distance(Point(mesh.vertices[t[k]].data()), Point(mesh.vertices[t[(k + 1) % 3]].data()));
    }
    return sum / (3 * double(places.size()));
}

/// Evenly, by lengths. Borders turn from triangle to triangle: so far apart their way is the line's.
std::vector<Point> spaced(std::span<const Point> line, int count) {
    std::vector<double> ways{0};
    for (size_t i = 1; i < line.size(); ++i) ways.push_back(ways.back() + distance(line[i], line[i - 1]));
    std::vector<Point> points;
    for (int k = 0; k <= count; ++k) {
        const double way = ways.back() * k / count;
        const size_t i =
            std::clamp<size_t>(std::ranges::lower_bound(ways, way) - ways.begin(), 1, line.size() - 1);
        const double step = ways[i] - ways[i - 1];
        points.push_back(line[i - 1] + (line[i] - line[i - 1]) * (step > 0 ? (way - ways[i - 1]) / step : 0));
    }
    return points;
}

double lengthOf(std::span<const Point> line) {
    double length = 0;
    for (size_t i = 1; i < line.size(); ++i) length += distance(line[i], line[i - 1]);
    return length;
}

/// The spline of the given kind nearest to points at parameters from 0 to 1.
ZqOwned<zq_spline> like(const zq_spline& kind, std::span<const Point> points) {
    ZqOwned<zq_spline> spline(zq_bs_copy(&kind));
    std::vector<const double*> values;
    std::vector<double> parameters;
    for (size_t i = 0; i < points.size(); ++i) {
        values.push_back(points[i].data());
        parameters.push_back(std::lerp(kind.start(), kind.end(), double(i) / double(points.size() - 1)));
    }
    if (zq_bs_lsq_fit_1(spline.get(), int(points.size()), values.data(), parameters.data(), {}, 1e-12) != 0)
        return nullptr;
    return spline;
}

}  // namespace

ZqOwned<zq_surface> MS_grow_collar(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                   std::span<const Point> line, const CollarOptions& options,
                                   double tolerance) {
    const double length = lengthOf(line);
    if (!(length > 0) || !(options.length > 0)) return nullptr;

    // The line's own course, and the mesh inside of it
    std::vector<qxGeom::MeshCoordinate> feet;
    for (const Point& point : spaced(line, 50)) {
        qxGeom::MeshCoordinate foot;
        if (!meshClosestPoint(mesh.mesh, mesh.tree, point.data(), HUGE_VAL, foot)) return nullptr;
        feet.push_back(foot);
    }
    const double side = meanSide(mesh.mesh, feet), width = std::min(kStripWidth * side, length);
    const int count = std::clamp(int(length / (3 * side)), 8, 400);
    const std::vector<Point> corners = spaced(line, count);
    const bool isClosed = line.front() == line.back();
    const auto wayAt = [&](int i) {
        const int before = i > 0      ? i - 1
                           : isClosed ? count - 1
                                      : 0,
                  behind = i < count  ? i + 1
                           : isClosed ? 1
                                      : count;
        Vector way = corners[behind] - corners[before];
        way.normalize();
        return way;
    };
    std::vector<StripSection> sections;
    for (int i = 0; i <= count; ++i) {
        StripSection& section = sections.emplace_back();
        section[0] = corners[i];
        for (const int place : {1, 2}) {  // on over the mesh, half the way each time
            qxGeom::MeshCoordinate foot;
            meshClosestPoint(mesh.mesh, mesh.tree, section[place - 1].data(), HUGE_VAL, foot);
            Vector across = cross(meshOutward(mesh.mesh, places, foot, true), wayAt(i));
            if (!across.normalize()) return nullptr;
            const Point next = section[place - 1] + across * (width / 2);
            meshClosestPoint(mesh.mesh, mesh.tree, next.data(), HUGE_VAL, foot);
            section[place] = Point(foot.point);
        }
    }
    const std::vector<Point> points = MS_mesh_points_near(mesh, places, line, width);
    const Strip strip = MS_lay_strip({sections, 0, width, 5, count / 2}, points);
    if (!strip.surface) return nullptr;

    MO_FitRecord how;
    how.method = FIT_HULL;
    how.degree = std::clamp(options.degree, 1, 9);
    how.mostSpans = std::max(200, options.spans);
    how.tolerance = std::max(tolerance, kNoise * strip.rest);
    ZqOwned<zq_spline> edge = MO_fit_curve_geometry(line, how).curve;
    if (!edge) return nullptr;
    zq_bs_chv_ln01(edge.get());

    // On in the strip's tangent planes
    const int samples = 4 * (edge->spans + edge->degree) + 20;
    std::vector<Point> far;
    for (int i = 0; i <= samples; ++i) {
        Point at, on;
        Vector along, across;
        zq_eval_bs_0(double(i) / samples, edge.get(), at.data());
        double uv[2] = {double(i) / samples, 0};
        if (rma_clspt_srf(strip.surface.get(), at.data(), 1, uv) != 0 ||
            zq_eval2_1(uv[0], uv[1], strip.surface.get(), on.data(), along.data(), across.data()) != 0)
            return nullptr;
        if (along.normalize()) across -= along * dot(across, along);
        if (!across.normalize()) return nullptr;
        far.push_back(at - across * options.length);
    }
    const ZqOwned<zq_spline> outer = like(*edge, far);
    if (!outer) return nullptr;
    ZqOwned<zq_surface> collar(zq_bld_srf(3, edge->degree, 1, edge->spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    collar->u.knots = edge->knots;
    collar->v.knots = {0, 1};
    for (int i = 0; i < collar->u.cvCount(); ++i) {
        std::copy_n(edge->cv(i), 3, collar->cv(i, 0));
        std::copy_n(outer->cv(i), 3, collar->cv(i, 1));
    }
    return collar;
}
