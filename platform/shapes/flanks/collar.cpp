#include "shapes/flanks/collar.h"

#include <algorithm>
#include <cmath>
#include <optional>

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

/// Plates and lines end at turns by so much.
constexpr double kSharp = 0.6;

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

/// The line in even steps. A closed one goes round and round.
struct Course {
    std::vector<Point> corners;
    int steps = 0;
    bool isClosed = false;

    Point at(int i) const {
        return corners[isClosed ? (i % steps + steps) % steps : std::clamp(i, 0, steps)];
    }
    Vector wayAt(int i) const {
        Vector way = at(i + 1) - at(i - 1);
        way.normalize();
        return way;
    }
};

/// A strip folds where it is wider than the circle that the line makes.
double widthBeside(const Course& course, double side) {
    constexpr double kLeast = 4, kMostTurn = 0.7;
    const double step = distance(course.corners[0], course.corners[1]);
    double width = kStripWidth * side;
    const auto turns = [&] {
        const int ahead = std::max(1, int(width / step));
        for (int i = 0; i < course.steps; ++i)
            if (angle(course.wayAt(i), course.wayAt(i + ahead)) > kMostTurn) return true;
        return false;
    };
    while (width > kLeast * side && turns()) width *= 0.8;
    return width;
}

/// On over the mesh, to the left of the line.
std::optional<StripSection> sectionAt(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                      const Course& course, int i, double width) {
    StripSection section{course.at(i), {}, {}};
    for (const int place : {1, 2}) {
        qxGeom::MeshCoordinate foot;
        if (!meshClosestPoint(mesh.mesh, mesh.tree, section[place - 1].data(), HUGE_VAL, foot)) return {};
        Vector across = cross(meshOutward(mesh.mesh, places, foot, true), course.wayAt(i));
        if (!across.normalize()) return {};
        const Point next = section[place - 1] + across * (width / 2);
        meshClosestPoint(mesh.mesh, mesh.tree, next.data(), HUGE_VAL, foot);
        section[place] = Point(foot.point);
    }
    return section;
}

/// The way on from the middle of a step: at its ends two sides of a box may meet.
Vector acrossFrom(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places, const Course& course,
                  int i) {
    const int before = !course.isClosed && i >= course.steps ? course.steps - 1
                       : !course.isClosed && i < 0           ? 0
                                                             : i;
    const Vector way = course.at(before + 1) - course.at(before);
    const Point middle = course.at(before) + way * 0.5;
    qxGeom::MeshCoordinate foot;
    if (!meshClosestPoint(mesh.mesh, mesh.tree, middle.data(), HUGE_VAL, foot)) return {};
    Vector across = cross(meshOutward(mesh.mesh, places, foot, false), way);
    across.normalize();
    return across;
}

/// Of places between its ends, these go to the points.
std::optional<StripSection> straightSectionAt(const qxGeom::SortedMesh& mesh,
                                              const qxGeom::MeshPlaces& places, const Course& course, int i,
                                              double width, std::vector<Point>& points) {
    constexpr int kSteps = 8;
    const Vector across = acrossFrom(mesh, places, course, i);
    StripSection section;
    for (int k = 0; k <= kSteps; ++k) {
        const Point at = course.at(i) + across * (width * k / kSteps);
        qxGeom::MeshCoordinate foot;
        if (!meshClosestPoint(mesh.mesh, mesh.tree, at.data(), HUGE_VAL, foot)) return {};
        points.emplace_back(foot.point);
        if (k % (kSteps / 2) == 0) section[k / (kSteps / 2)] = points.back();
    }
    return section;
}

/// Straight on over the mesh, as far as it has no sharp edge: nothing behind that says how it leaves the line.
double widthBeforeEdges(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                        const Course& course, double width) {
    constexpr double kSteps = 16;
    for (int i = 0; i < course.steps; ++i) {
        const Vector across = acrossFrom(mesh, places, course, i);
        const Point from = course.at(i) + (course.at(i + 1) - course.at(i)) * 0.5;
        for (int k = 1; k <= kSteps; ++k) {
            const double way = width * k / kSteps;
            const Point at = from + across * way;
            qxGeom::MeshCoordinate foot;
            if (!meshClosestPoint(mesh.mesh, mesh.tree, at.data(), HUGE_VAL, foot)) break;
            const Vector here = meshOutward(mesh.mesh, places, foot, false);
            const Vector first = cross(course.at(i + 1) - course.at(i), across);
            if (angle(here, first) < kSharp) continue;
            width *= std::max(k - 1, 1) / kSteps;
            break;
        }
    }
    return width;
}

/// Where the strip's tangent planes lead from the edge, away from the strip.
std::vector<Point> beyond(const zq_spline& edge, const zq_surface& strip, const Course& course, int overlap,
                          double length) {
    const int samples = 4 * (edge.spans + edge.degree) + 20;
    std::vector<Point> points;
    for (int i = 0; i <= samples; ++i) {
        const double share = double(i) / samples;
        double uv[2] = {(overlap + share * course.steps) / (course.steps + 2 * overlap), 0};
        Point at, on;
        Vector along, across;
        zq_eval_bs_0(share, &edge, at.data());
        if (zq_pt_nrm_srf_it3(&strip, at.data(), uv) != 0 ||
            zq_eval2_1(uv[0], uv[1], &strip, on.data(), along.data(), across.data()) != 0)
            return {};
        if (along.normalize()) across -= along * dot(across, along);
        if (!across.normalize()) return {};
        points.push_back(at - across * length);
    }
    if (course.isClosed) points.back() = points.front();
    return points;
}

}  // namespace

ZqOwned<zq_surface> MS_grow_collar(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                   std::span<const Point> line, const CollarOptions& options,
                                   double tolerance) {
    const double length = line.size() < 2 ? 0 : lengthOf(line);
    if (!(length > 0) || !(options.length > 0)) return nullptr;
    std::vector<qxGeom::MeshCoordinate> feet;
    for (const Point& point : spaced(line, 50))
        if (!meshClosestPoint(mesh.mesh, mesh.tree, point.data(), HUGE_VAL, feet.emplace_back()))
            return nullptr;
    const double side = meanSide(mesh.mesh, feet);
    Course course;
    course.steps = std::clamp(int(length / (3 * side)), 12, 400);
    course.corners = spaced(line, course.steps);
    course.isClosed = line.front() == line.back();

    const double calm = std::min(widthBeside(course, side), length),
                 width = widthBeforeEdges(mesh, places, course, calm);
    const int overlap = course.isClosed ? course.steps / 6 : 0;  // so the strip runs on past its ends
    std::vector<StripSection> sections;
    std::vector<Point> points = MS_mesh_points_near(mesh, places, line, width);
    // Plates may be two triangles, and end at sharp edges: then places between those count, not vertices.
    constexpr size_t kFew = 72;
    const bool isPlate = width < calm || points.size() < kFew;
    if (isPlate) {
        points.clear();
        // Around its corners there is no smooth way.
        for (int i = 1; i < course.steps; ++i)
            if (angle(course.at(i) - course.at(i - 1), course.at(i + 1) - course.at(i)) > kSharp)
                return nullptr;
    }
    for (int i = -overlap; i <= course.steps + overlap; ++i) {
        const std::optional<StripSection> section =
            isPlate ? straightSectionAt(mesh, places, course, i, width, points)
                    : sectionAt(mesh, places, course, i, width);
        if (!section) return nullptr;
        sections.push_back(*section);
    }
    const Strip strip = MS_lay_strip({sections, 0, width, 5, course.steps / 2}, points);
    if (!strip.surface) return nullptr;

    MO_FitRecord how;
    how.method = FIT_HULL;
    how.degree = std::clamp(options.degree, 1, 9);
    how.mostSpans = 200;
    how.tolerance = std::max(tolerance, kNoise * strip.rest);
    ZqOwned<zq_spline> edge = MO_fit_curve_geometry(line, how).curve;
    if (edge && edge->spans < options.spans) {
        how.method = FIT_UNIFORM;
        how.mostSpans = options.spans;
        edge = MO_fit_curve_geometry(line, how).curve;
    }
    if (!edge) return nullptr;
    zq_bs_chv_ln01(edge.get());
    const std::vector<Point> far = beyond(*edge, *strip.surface, course, overlap, options.length);
    const ZqOwned<zq_spline> outer = far.empty() ? nullptr : like(*edge, far);
    if (!outer) return nullptr;
    if (course.isClosed) std::copy_n(outer->cv(0), 3, outer->cv(outer->spans + outer->degree - 1));
    ZqOwned<zq_surface> collar(zq_bld_srf(3, edge->degree, 1, edge->spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    collar->u.knots = edge->knots;
    collar->v.knots = {0, 1};
    for (int i = 0; i < collar->u.cvCount(); ++i) {
        std::copy_n(edge->cv(i), 3, collar->cv(i, 0));
        std::copy_n(outer->cv(i), 3, collar->cv(i, 1));
    }
    return collar;
}
