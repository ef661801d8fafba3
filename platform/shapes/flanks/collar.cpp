#include "shapes/flanks/collar.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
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
    Vector ends[2] = {};  ///< from the edge's ends to the outer ones
};

/// So many for each span, at least
std::vector<double> samplesOf(const zq_spline& kind, size_t most = 0) {
    const int kEach = std::max(12, int(most) / kind.spans);
    std::vector<double> samples;
    for (int i = 0; i < kind.spans; ++i) {
        const double from = kind.knots[kind.degree - 1 + i], to = kind.knots[kind.degree + i];
        for (int k = 0; k < kEach; ++k) samples.push_back(std::lerp(from, to, double(k) / kEach));
    }
    samples.push_back(kind.end());
    return samples;
}

/// The control points move to where the spline is nearest to points at its samples. Its ends are the first and the last one.
bool moveTo(zq_spline& spline, const std::vector<double>& samples, const std::vector<Point>& points) {
    std::vector<const double*> values;
    for (const Point& point : points) values.push_back(point.data());
    const ZqHeldEnds ends{points.front().data(), nullptr, points.back().data(), nullptr};
    return zq_bs_lsq_fit_1(&spline, int(points.size()), values.data(), samples.data(), ends, 1e-12) == 0;
}

/// A spline near a line, by the way along that from 0 to 1.
struct LineFit {
    ZqOwned<zq_spline> spline;
    std::vector<double> off;  ///< for each span
};

LineFit fitOn(const BorderLine& line, int degree, const std::vector<double>& stops) {
    const int spans = int(stops.size()) - 1;
    LineFit fit{ZqOwned<zq_spline>(zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, 1)),
                {}};
    if (!fit.spline) return fit;
    std::vector<double>& knots = fit.spline->knots;
    knots.assign(degree - 1, 0);
    knots.insert(knots.end(), stops.begin(), stops.end());
    knots.insert(knots.end(), degree - 1, 1);
    const std::vector<double> samples = samplesOf(*fit.spline);
    std::vector<Point> points;
    for (const double share : samples)
        points.push_back(share < 1 ? line.at(share * line.length()) : line.points().back());
    if (!moveTo(*fit.spline, samples, points)) return {};
    fit.off.resize(spans);
    const size_t each = (samples.size() - 1) / fit.off.size();
    for (size_t i = 0; i < samples.size(); ++i) {
        Point on;
        zq_eval_bs_0(samples[i], fit.spline.get(), on.data());
        double& off = fit.off[std::min(i / each, fit.off.size() - 1)];
        off = std::max(off, distance(on, points[i]));
    }
    return fit;
}

/// Spans are halved where it is too far off, and those that turn out needless join their neighbours: there are many where the line
/// turns, and few elsewhere.
ZqOwned<zq_spline> edgeAlong(const BorderLine& line, const CollarOptions& options, double tolerance) {
    constexpr size_t kMost = 200;
    const int degree = std::clamp(options.degree, 1, 9), least = std::max(options.spans, 1);
    std::vector<double> stops;
    for (int i = 0; i <= least; ++i) stops.push_back(double(i) / least);
    LineFit fit = fitOn(line, degree, stops);
    while (fit.spline && std::ranges::max(fit.off) > tolerance) {
        // Beside the worst ones others follow by themselves.
        const double most = std::max(tolerance, std::ranges::max(fit.off) / 3);
        std::vector<double> next{0};
        for (size_t i = 0; i < fit.off.size(); ++i) {
            if (fit.off[i] > most) next.push_back((stops[i] + stops[i + 1]) / 2);
            next.push_back(stops[i + 1]);
        }
        if (next.size() > kMost) return std::move(fit.spline);
        stops = std::move(next);
        fit = fitOn(line, degree, stops);
    }
    for (size_t i = 1; fit.spline && i + 1 < stops.size() && int(stops.size()) > least + 1;) {
        std::vector<double> next = stops;
        next.erase(next.begin() + ptrdiff_t(i));
        LineFit fewer = fitOn(line, degree, next);
        if (fewer.spline && std::ranges::max(fewer.off) <= tolerance)
            fit = std::move(fewer), stops = std::move(next);
        else
            ++i;
    }
    return std::move(fit.spline);
}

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
    const std::vector<double> samples = samplesOf(*side.edge, 3 * side.ground.size());
    for (const double share : samples) {
        Point at;
        zq_eval_bs_0(share, side.edge.get(), at.data());
        const Vector way = wayOf(*side.edge, share), normal = MS_normal_at(side.ground, share * side.length);
        points.push_back(at + unit(cross(way, normal)) * length + way * std::lerp(lean[0], lean[1], share));
    }
    points.front() = Point(side.edge->cv(0)) + side.ends[0];
    points.back() = Point(side.edge->cv(side.edge->cvCount() - 1)) + side.ends[1];
    side.outer.reset(zq_bs_copy(side.edge.get()));
    return moveTo(*side.outer, samples, points);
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
        next.ground = reader.along(part);
        if (next.ground.empty()) return nullptr;
        const BorderLine calm = MS_line_on_ground(part, next.ground, reader.noise());
        // What is left of the noise isn't worth following.
        const double left = calm.points() == part.points() ? 0 : reader.noise();
        next.edge = edgeAlong(calm, options, std::max({tolerance, kNoise * calm.raggedness(), left}));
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
    }
    for (Side& side : sides)
        if (!growOutward(side, options.length)) return nullptr;
    return joined(sides);
}
