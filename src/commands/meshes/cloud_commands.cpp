/*
 * Lays curves and surfaces onto the mesh of a cloud. The curve is moved out before the cloud, its
 * lines along a direction are found on the mesh, and a new curve is fitted to their points. For
 * the surface a grid is spanned between four sides, its inner points are drawn to the nearest
 * places on the mesh, and a surface is fitted to the grid. Both search in the mesh's space and fit
 * in the world.
 */
#include "commands/meshes/cloud_commands.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "clouds/clouds.h"
#include "clouds/meshes.h"
#include "commands/meshes/mesh_input.h"
#include "commands/registry.h"
#include "display/entities/displayables.h"
#include "nurbs/evaluate/places.h"
#include "shapes/scans/scan_fit.h"

using qxLinear::Point;

namespace {

const CommandRow curveRow(CloudCurve::kNumber, kPlainCommand, makeCommand<CloudCurve>);
const CommandRow surfaceRow(CloudSurface::kNumber, kPlainCommand, makeCommand<CloudSurface>);

/// Far enough for the line to lie before all of the box.
double wayBefore(const qxLinear::Range3d& box, const std::vector<Point>& line) {
    // Box and line both lie in the joint box, so along no direction are two of their points
    // further apart than its diagonal.
    qxLinear::Range3d all = box;
    for (const Point& each : line) all.include(each);
    return distance(all.min(), all.max());
}

/// Whether the place lies on the line through the point.
bool isAlong(const Point& place, const Point& point, const qxLinear::Vector& direction, double tolerance) {
    // The cross product is the distance from the line times the length of the direction, so the
    // direction needn't be a unit vector.
    return cross(place - point, direction).length() <= tolerance * direction.length();
}

}  // namespace

template class CommandOf<CloudCurve>;
template class CommandOf<CloudSurface>;

int CloudCurve::run() {
    const ReadMesh mesh(CD_skin(**cloud), CD_matrix(**cloud));
    const zq_spline* const spline = curve->xyzCurve(true);
    if (!mesh || !spline) return 1;
    if (vector && !(*vector)->direction(direction)) direction = {0, 0, 1};
    qxLinear::Vector to = direction;
    // A direction without length can't be normalized, so z stands in. The copy leaves the length
    // of the field alone.
    if (!to.normalize()) to = {0, 0, 1};

    // The side that is nearest to the line is meant: so it has to lie before the cloud.
    std::vector<Point> line = mesh.pointsOf(*spline, tolerance);
    // The cloud's box is in the world, so the points go there to be moved and then back into the
    // mesh's space.
    for (Point& each : line) each = each * mesh.toWorld();
    const double way = wayBefore(CD_box(**cloud), line) * (isFromBehind ? 1 : -1);
    for (Point& each : line) each = (each + way * to) * mesh.toMesh();

    std::vector<Point> points;
    for (const qxGeom::MeshLine& part : meshLinesAlong(mesh.sorted(), line, to * mesh.toMesh()))
        for (const qxGeom::MeshCoordinate& place : part)
            points.push_back(Point(place.point) * mesh.toWorld());
    if (points.empty()) return 1;
    // The line was moved only along the direction, so its ends still lie on the same straight
    // lines as before and serve for this test.
    const Point ends[] = {line.front() * mesh.toWorld(), line.back() * mesh.toWorld()};
    if (!mayEndEarly &&
        !(isAlong(points.front(), ends[0], to, tolerance) && isAlong(points.back(), ends[1], to, tolerance)))
        return -2;
    ZqOwned<zq_spline> made = MO_curve_near_points(points, tolerance);
    return made && show(result, made.release(), "cloudcrv") ? 0 : 1;
}

// ---- A surface between curves

int CloudSurface::validate() const {
    if (!cloud.value) return -2;
    // Both run() and sidesInOrder() take the sides by the numbers 0 to 3, so any other count has
    // to be stopped here.
    return sides.size() == 4 ? CommandOf::validate() : -4;
}

namespace {

constexpr int kSteps = 60;  // along each side
using Side = std::array<Point, kSteps + 1>;

/// The sides as they follow each other. Nothing when they don't meet.
std::optional<std::array<Side, 4>> sidesInOrder(const std::vector<Input<MoContact>>& curves) {
    std::array<Side, 4> sides;
    for (size_t i = 0; i < 4; ++i) {
        const zq_spline* const curve = curves[i]->xyzCurve(true);
        if (!curve) return std::nullopt;
        // The steps are even in the parameter, not in length, and both ends are among the 61
        // points.
        for (int k = 0; k <= kSteps; ++k)
            sides[i][size_t(k)] =
                nurbs::pointAt(*curve, std::lerp(curve->start(), curve->end(), double(k) / kSteps));
    }
    const auto gap = [&](size_t i, const Point& end) {
        return std::min(distance(end, sides[i].front()), distance(end, sides[i].back()));
    };
    // The first side has to end where the second one is. If it runs from x = 1 to x = 0 and the
    // second touches x = 1, its front is nearer and it is turned round.
    if (gap(1, sides[0].front()) < gap(1, sides[0].back())) std::ranges::reverse(sides[0]);
    double length = 0, worst = 0;
    for (size_t i = 0; i < 4; ++i) {
        const Point& end = sides[i].back();
        Side& next = sides[(i + 1) % 4];
        // The last round only measures the gap back to the first side, whose direction is settled
        // already.
        if (i < 3 && distance(end, next.back()) < distance(end, next.front())) std::ranges::reverse(next);
        worst = std::max(worst, distance(end, next.front()));
        length = std::max(length, distance(sides[i].front(), end));
    }
    constexpr double kOpen = 0.05;
    // The widest gap is measured against the longest distance between the ends of a side: at 10,
    // gaps up to 0.5 pass.
    return worst <= kOpen * length ? std::optional(sides) : std::nullopt;
}

/// Between the sides, as if they were spanned.
Point between(const std::array<Side, 4>& sides, int i, int k) {
    const double u = double(i) / kSteps, v = double(k) / kSteps;
    // The sides run round the outline, so the top and the left one are read backwards to go the
    // same way as those opposite.
    const qxLinear::Vector bottom(sides[0][size_t(i)]), right(sides[1][size_t(k)]),
        top(sides[2][size_t(kSteps - i)]), left(sides[3][size_t(kSteps - k)]);
    const qxLinear::Vector a(sides[0][0]), b(sides[1][0]), c(sides[2][0]), d(sides[3][0]);
    // Each corner is in two sides and is taken off once. At i = k = 0 this is bottom + left - a,
    // which is the corner itself where the sides meet.
    return Point(bottom * (1 - v) + top * v + left * (1 - u) + right * u - a * ((1 - u) * (1 - v)) -
                 b * (u * (1 - v)) - c * (u * v) - d * ((1 - u) * v));
}

}  // namespace

int CloudSurface::run() {
    const ReadMesh mesh(CD_skin(**cloud), CD_matrix(**cloud));
    const auto outline = mesh ? sidesInOrder(sides) : std::nullopt;
    if (!outline) return 1;
    std::vector<Point> points;
    std::vector<qxGeom::Triangle> triangles;
    for (int k = 0; k <= kSteps; ++k)
        for (int i = 0; i <= kSteps; ++i) {
            Point at = between(*outline, i, k);
            qxGeom::MeshCoordinate nearest;
            const Point from = at * mesh.toMesh();
            // Points on the rim stay on the curves; only those within are drawn to the cloud, or
            // stay as spanned if no place is found.
            const bool isInside = i > 0 && k > 0 && i < kSteps && k < kSteps;
            if (isInside && meshClosestPoint(mesh.sorted().mesh, mesh.sorted().tree, from.data(),
                                             std::numeric_limits<double>::max(), nearest))
                at = Point(nearest.point) * mesh.toWorld();
            points.push_back(at);
            // Rows hold 61 points: i = 2, k = 1 is point 63, and the one above it is 124. Points
            // of the last row and column are added too, but begin no cell.
            const int32_t here = k * (kSteps + 1) + i, above = here + kSteps + 1;
            if (i == kSteps || k == kSteps) continue;
            triangles.push_back({here, here + 1, above + 1});
            triangles.push_back({here, above + 1, above});
        }
    const Point corners[] = {(*outline)[0][0], (*outline)[1][0], (*outline)[2][0], (*outline)[3][0]};
    ScanSurface made = MS_surface_from_scan({.points = points, .triangles = triangles, .corners = corners},
                                            degree, spans, {.tolerance = tolerance});
    if (!made.surface || !show(surface, made.surface.release())) return 1;
    // A surface that is off by more than the tolerance is still shown, and status 3 tells of it.
    return made.fit.deviation <= tolerance ? 0 : 3;
}
