#include "shapes/flanks/collar.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <optional>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/flanks/edge_fit.h"
#include "shapes/flanks/ground.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// So much of the noise may be left out of the line: else the surface would have all of it.
constexpr double kNoise = 3;
constexpr double kUneven = 1e-3;  ///< of its length, that a collar may be longer or shorter

Vector unit(Vector v) {
    v.normalize();
    return v;
}

/// From one corner to the next.
struct Side {
    ZqOwned<zq_spline> edge, outer;
    std::vector<Ground> ground;
    double length = 0;
    double tolerance = 0;  ///< of the outer edge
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

/// Two sides meet there: as far from both, and in the tangent planes of both. None where they turn back. Where facets of a twisted wall
/// meet, the line between their planes may lead anywhere.
std::optional<Vector> mitre(const Side& before, const Side& behind, double length) {
    constexpr double kTangent = 10, kLongest = 6, kStraight = 0.95, kAstray = 1.2;
    Eigen::Matrix<double, 4, 3> rows;
    const Vector planes[2] = {before.ground.back().normal, behind.ground.front().normal},
                 ways[2] = {outwardAt(before, 1), outwardAt(behind, 0)};
    if (std::min(dot(ways[0], ways[1]), dot(planes[0], planes[1])) > kStraight)
        return unit(ways[0] + ways[1]) * length;
    for (const int i : {0, 1})
        for (int k = 0; k < 3; ++k) rows(i, k) = kTangent * planes[i][k], rows(2 + i, k) = ways[i][k];
    const Eigen::Vector3d found = rows.colPivHouseholderQr().solve(Eigen::Vector4d(0, 0, length, length));
    const Vector between = (ways[0] + ways[1]) * (length / (1 + dot(ways[0], ways[1])));
    if (found.allFinite() && found.norm() <= kAstray * between.length())
        return Vector(found[0], found[1], found[2]);
    return between.length() <= kLongest * length ? std::optional(between) : std::nullopt;
}

/// Everywhere in the mesh's tangent plane, as far away as `length` says. Towards corners it leans over.
struct Outside {
    const Side& side;
    const double length, lean[2];

    Vector outwardAt(double share) const {
        return unit(cross(wayOf(*side.edge, share), MS_normal_at(side.ground, share * side.length)));
    }
    Point at(double share) const {
        if (share <= 0) return Point(side.edge->cv(0)) + side.ends[0];
        if (share >= 1) return Point(side.edge->cv(side.edge->cvCount() - 1)) + side.ends[1];
        Point on;
        zq_eval_bs_0(share, side.edge.get(), on.data());
        return on + outwardAt(share) * length + wayOf(*side.edge, share) * std::lerp(lean[0], lean[1], share);
    }
    /// The place next to the one that lies as far along as the point.
    double beside(double share, const Point& point) const {
        constexpr double kStep = 1e-4;
        const double from = std::max(share - kStep, 0.), to = std::min(share + kStep, 1.);
        const Vector way = (at(to) - at(from)) / (to - from);
        const double speed2 = way.length2();
        return speed2 > 0 ? std::clamp(share + dot(point - at(share), way) / speed2, 0., 1.) : share;
    }
};

/// Where a straight line runs into a round corner, what lies outside of it becomes faster or slower all at once. So the outer edge may be
/// ahead or behind there, as long as it is as far away. Answers how far it isn't, at each sample; nothing when it can't be laid.
std::vector<double> layOuter(Side& side, const Outside& outside, const std::vector<double>& samples) {
    constexpr int kRounds = 20;
    std::vector<double> shares = samples, off(samples.size());
    std::vector<Point> points(samples.size());
    side.outer.reset(zq_bs_copy(side.edge.get()));
    for (int round = 0; round < kRounds; ++round) {
        std::ranges::transform(shares, points.begin(), [&](double share) { return outside.at(share); });
        if (!MS_move_edge(*side.outer, samples, points, side.isRing)) return {};
        std::vector<double> next = shares;
        for (size_t i = 1; i + 1 < samples.size(); ++i) {
            Point on;
            zq_eval_bs_0(samples[i], side.outer.get(), on.data());
            off[i] = std::abs(dot(on - points[i], outside.outwardAt(shares[i])));
            // None overtakes another.
            next[i] = std::clamp(outside.beside(shares[i], on), std::midpoint(shares[i - 1], shares[i]),
                                 std::midpoint(shares[i], shares[i + 1]));
        }
        if (std::ranges::max(off) <= side.tolerance) break;
        shares = std::move(next);
    }
    return off;
}

/// Spans where the outer edge is too far off get a knot. Beside the worst ones others follow by themselves.
void addKnots(zq_spline& edge, const std::vector<double>& samples, const std::vector<double>& off,
              double least) {
    constexpr double kFromEnds = 0.15;
    std::map<double, std::pair<double, double>> worstIn;  // by where the span ends
    for (size_t i = 0; i < samples.size(); ++i) {
        if (off[i] < least) continue;
        const auto end = std::ranges::upper_bound(edge.knots, samples[i]);
        const double place =
            std::clamp(samples[i], std::lerp(end[-1], *end, kFromEnds), std::lerp(*end, end[-1], kFromEnds));
        std::pair<double, double>& worst = worstIn[*end];
        worst = std::max(worst, {off[i], place});
    }
    for (const auto& [end, worst] : worstIn) zq_bs_add_kn(worst.second, 1, &edge);
}

bool growOutward(Side& side, double length) {
    const double lean[2] = {dot(side.ends[0], wayOf(*side.edge, 0)), dot(side.ends[1], wayOf(*side.edge, 1))};
    constexpr double kLeast = 0.02;  // of its length: else both ends have crossed
    if (side.length + lean[1] - lean[0] < kLeast * side.length) return false;
    for (int divisions = 5;; --divisions) {
        const std::vector<double> samples = MS_edge_samples(*side.edge, 3 * side.ground.size()),
                                  off = layOuter(side, {side, length, {lean[0], lean[1]}}, samples);
        if (off.empty()) return false;
        const double worst = std::ranges::max(off);
        if (worst <= side.tolerance || divisions == 0) return true;
        addKnots(*side.edge, samples, off, std::max(side.tolerance, worst / 3));
    }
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
        const double near = std::max({tolerance, kNoise * calm.raggedness(), left});
        next.tolerance = std::max(near, kUneven * options.length);
        next.edge = MS_fit_edge(calm, {options.degree, options.spans, std::max(near, calm.vagueness())});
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
