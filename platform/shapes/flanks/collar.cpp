#include "shapes/flanks/collar.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/evaluate/evaluate.h"
#include "shapes/flanks/edge_fit.h"
#include "shapes/flanks/ground.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// So much of the noise may be left out of the line: else the surface would have all of it.
constexpr double kNoise = 3;

Vector unit(Vector v) {
    v.normalize();
    return v;
}

/// From one corner to the next.
struct Side {
    ZqOwned<zq_spline> edge, outer;
    std::vector<Ground> ground;
    double length = 0;
    bool isRing = false;
    Vector ends[2] = {};  ///< from the edge's ends to the outer ones
};

Vector wayOf(const zq_spline& edge, double t) {
    Point at;
    Vector way;
    zq_eval_bs_1(t, &edge, at.data(), way.data());
    return unit(way);
}

/// Out of the mesh's end, in its tangent plane. `isEnd` is 1 for the side's end.
Vector outwardAt(const Side& side, int isEnd) {
    return cross(wayOf(*side.edge, isEnd), isEnd ? side.ground.back().normal : side.ground.front().normal);
}

/// Two sides meet there: as far from both, and in the tangent planes of both. None where they turn back.
std::optional<Vector> mitre(const Side& before, const Side& behind, double length) {
    constexpr double kTangent = 10, kLongest = 6, kStraight = 0.95;
    Eigen::Matrix<double, 4, 3> rows;
    const Vector planes[2] = {before.ground.back().normal, behind.ground.front().normal},
                 ways[2] = {outwardAt(before, 1), outwardAt(behind, 0)};
    if (dot(ways[0], ways[1]) > kStraight) return unit(ways[0] + ways[1]) * length;
    for (const int i : {0, 1})
        for (int k = 0; k < 3; ++k) rows(i, k) = kTangent * planes[i][k], rows(2 + i, k) = ways[i][k];
    const Eigen::Vector3d found = rows.colPivHouseholderQr().solve(Eigen::Vector4d(0, 0, length, length));
    if (!found.allFinite() || found.norm() > kLongest * length) return {};
    return Vector(found[0], found[1], found[2]);
}

/// Everywhere in the mesh's tangent plane, as far away as `length` says. Towards corners it leans over.
bool growOutward(Side& side, double length) {
    const double lean[2] = {dot(side.ends[0], wayOf(*side.edge, 0)), dot(side.ends[1], wayOf(*side.edge, 1))};
    constexpr double kLeast = 0.02;  // of its length: else both ends have crossed
    if (side.length + lean[1] - lean[0] < kLeast * side.length) return false;
    std::vector<Point> points;
    const std::vector<double> samples = MS_edge_samples(*side.edge, 3 * side.ground.size());
    for (const double share : samples) {
        Point at;
        zq_eval_bs_0(share, side.edge.get(), at.data());
        const Vector way = wayOf(*side.edge, share), normal = MS_normal_at(side.ground, share * side.length);
        points.push_back(at + unit(cross(way, normal)) * length + way * std::lerp(lean[0], lean[1], share));
    }
    points.front() = Point(side.edge->cv(0)) + side.ends[0];
    points.back() = Point(side.edge->cv(side.edge->cvCount() - 1)) + side.ends[1];
    side.outer.reset(zq_bs_copy(side.edge.get()));
    return MS_move_edge(*side.outer, samples, points, side.isRing);
}

/// One surface, with an edge across it at each corner.
ZqOwned<zq_surface> joined(const std::vector<Side>& sides) {
    const int degree = sides[0].edge->degree;
    double length = 0, way = 0;
    int spans = -(degree - 1);
    for (const Side& side : sides) length += side.length, spans += side.edge->spans + degree - 1;
    ZqOwned<zq_surface> collar(zq_bld_srf(3, degree, 1, spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    if (!collar) return nullptr;
    collar->u.knots.clear();
    collar->v.knots = {0, 1};
    int row = 0;
    for (const Side& side : sides) {
        for (size_t i = way > 0 ? size_t(degree) : 0; i < side.edge->knots.size(); ++i)
            collar->u.knots.push_back((way + side.edge->knots[i] * side.length) / length);
        for (int i = row > 0 ? 1 : 0; i < side.edge->cvCount(); ++i, ++row) {
            std::copy_n(side.edge->cv(i), 3, collar->cv(row, 0));
            std::copy_n(side.outer->cv(i), 3, collar->cv(row, 1));
        }
        way += side.length;
    }
    return collar;
}

}  // namespace

ZqOwned<zq_surface> MS_grow_collar(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                   std::span<const Point> given, const CollarOptions& options,
                                   double tolerance) {
    std::vector<Point> points;
    for (const Point& point : given)
        if (points.empty() || distance(point, points.back()) > 0) points.push_back(point);
    bool isClosed = false;
    while (points.size() > 3 && distance(points.front(), points.back()) <= tolerance)
        points.pop_back(), isClosed = true;
    if (isClosed) points.push_back(points.front());
    if (points.size() < 2 || !(options.length > 0)) return nullptr;
    const BorderLine line(std::move(points));
    const GroundReader reader(mesh, places, line);

    std::vector<Side> sides;
    const double noise = std::max(reader.noise(), line.raggedness());
    for (const BorderLine& part : line.parts(reader.side(), tolerance, noise)) {
        Side& next = sides.emplace_back();
        next.length = part.length();
        next.isRing = part.isRing();
        next.ground = reader.along(part);
        if (next.ground.empty()) return nullptr;
        const BorderLine calm = MS_line_on_ground(part, next.ground, reader.noise());
        // What is left of the noise isn't worth following.
        const double left = calm.points() == part.points() ? 0 : reader.noise();
        next.edge =
            MS_fit_edge(calm, {options.degree, options.spans,
                               std::max({tolerance, kNoise * calm.raggedness(), left, calm.vagueness()})});
        if (!next.edge) return nullptr;
    }
    for (const int end : {0, 1}) {
        Side& last = end ? sides.back() : sides.front();
        last.ends[end] = outwardAt(last, end) * options.length;
    }
    for (size_t i = line.isClosed() ? 0 : 1; i < sides.size(); ++i) {
        Side& before = i > 0 ? sides[i - 1] : sides.back();
        const std::optional<Vector> shared = mitre(before, sides[i], options.length);
        if (!shared) return nullptr;
        before.ends[1] = sides[i].ends[0] = *shared;
        // Each side has left out the noise by itself.
        std::copy_n(before.edge->cv(before.edge->cvCount() - 1), 3, sides[i].edge->cv(0));
    }
    for (Side& side : sides)
        if (!growOutward(side, options.length)) return nullptr;
    return joined(sides);
}
