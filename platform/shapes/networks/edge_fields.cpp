// How the surface lies and bends along an edge.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/networks/field_ends.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// From parameters near by. Beyond that, as across a seam, the surface is searched.
bool standOn(const zq_surface& surface, const Vector& place, double length, double* uv) {
    // The guess in uv is both where the search starts and what it overwrites. On an edge of length
    // 10 the reach is 0.01.
    constexpr double kNear = 1e-3;  // of the edge
    return qxZQ::closestPointNearUV(&surface, place.data(), uv, kNear * length) == 0;
}

// Offsets from curve to surface are interpolated between the two feet around t, and so is a first
// guess of the parameters. The surface itself is asked only when more than a place is wanted.
// There must be two feet at least, so findFeet has to run before.
JointGround onNeighbour(const Edge& edge, double t, const Vector& place, const Vector& normal,
                        JointOrder order) {
    t = std::clamp(t, 0., 1.);
    const auto after = std::ranges::upper_bound(edge.feet, t, {}, &Foot::at);
    // Where two stretches meet, both have a foot at the same t. The search passes both, so the
    // pair lies on one surface and next.at exceeds foot.at. At t = 1 the last two feet serve, with
    // a share of 1.
    const Foot &next = after == edge.feet.end() ? edge.feet.back() : *after, &foot = *(&next - 1);
    const double share = (t - foot.at) / (next.at - foot.at);
    JointGround ground;
    ground.place = Point(place + (1 - share) * foot.aside + share * next.aside);
    if (order == JointOrder::Position) return ground;
    ground.normal = normal;
    double uv[2];
    for (const int c : {0, 1}) uv[c] = std::lerp(foot.uv[c], next.uv[c], share);
    const Point at = ground.place;
    if (!standOn(*foot.on, place, edge.length, uv)) return ground;
    if (const auto found = groundOn(*foot.on, uv, order)) ground = *found;
    if (dot(ground.normal, normal) < 0) {  // the faces have their own upside
        ground.normal = -ground.normal;
        const Vector x = ground.normal.orthogonalVector(), y = cross(ground.normal, x);
        // Seen from behind, a height changes its sign, and with it the second and third
        // derivatives, taken anew here along directions square to the flipped normal.
        const Vector xx = ground.height.second(x), yy = ground.height.second(y), x3 = ground.height.third(x),
                     y3 = ground.height.third(y);
        ground.height = SurfaceHeight(x, y, {-dot(xx, x), -dot(xx, y), -dot(yy, y)},
                                      {-dot(x3, x), -dot(x3, y), -dot(y3, x), -dot(y3, y)});
    }
    // The ground found brought its own place along. Putting the interpolated one back gives the
    // same point whether only a place is asked for or more.
    ground.beyond = {}, ground.place = at;
    return ground;
}

/// Up to there an edge lies on this surface.
struct Stretch {
    double end;
    const zq_surface* on;
};

/// It goes on to the next surface where the curve on that begins.
std::vector<Stretch> stretchesOf(const Edge& edge, std::span<const Source> drawn) {
    std::vector<Stretch> stretches{{1, edge.neighbour}};
    std::vector<const zq_surface*> surfaces;
    for (const int number : edge.curves)
        if (number < std::ssize(drawn) && drawn[number].neighbour)
            surfaces.push_back(drawn[number].neighbour);
    if (std::ranges::adjacent_find(surfaces, std::not_equal_to()) == surfaces.end()) return stretches;
    constexpr double kNear = 1e-3;  // of the edge
    for (const int number : edge.curves) {
        if (number >= std::ssize(drawn)) continue;
        const zq_spline& its = *drawn[number].curve;
        for (const double end : {its.start(), its.end()}) {
            const Vector place = derivativesAt(its, end)[0];
            double t;
            // A curve's end cuts the edge only if it lies on it and clear of the edge's own ends,
            // so with t between 0.001 and 0.999.
            if (qxZQ::closestPoint(edge.curve.get(), place.data(), &t) == 0 && t > kNear && t < 1 - kNear &&
                (derivativesAt(*edge.curve, t)[0] - place).length() < kNear * edge.length)
                stretches.push_back({t, edge.neighbour});
        }
    }
    std::ranges::sort(stretches, {}, &Stretch::end);
    // Curves that meet give nearly the same cut twice. Of cuts closer than 0.001 the first stays:
    // 0.4 and 0.4004 leave 0.4.
    const auto same = std::ranges::unique(
        stretches, [](const Stretch& one, const Stretch& next) { return next.end - one.end < kNear; });
    stretches.erase(same.begin(), same.end());
    stretches.back().end = 1;
    double start = 0;
    for (Stretch& its : stretches) {
        const Vector middle = derivativesAt(*edge.curve, std::midpoint(start, its.end))[0];
        // Cuts don't tell which surface belongs to which stretch, so the one nearest to its middle
        // is taken. One where the search fails counts as infinitely far.
        its.on = *std::ranges::min_element(surfaces, {}, [&](const zq_surface* surface) {
            double uv[2];
            Point foot;
            if (zq_cls_pt_srf(surface, middle.data(), uv) != 1) return HUGE_VAL;
            zq_eval_srf_0(uv[0], uv[1], surface, foot.data());
            return distance(foot, Point(middle));
        });
        start = its.end;
    }
    return stretches;
}

}  // namespace

// Sums the speed at the middles of ten parts of the parameter, from 0 to 1. The tolerances of
// findFeet and onNeighbour scale with the result, so it comes first.
void Edge::findLength() {
    constexpr int kParts = 10;
    length = 0;
    for (int k = 0; k < kParts; ++k) length += derivativesAt(*curve, (k + 0.5) / kParts)[1].length() / kParts;
}

void Edge::findFeet(std::span<const Source> drawn) {
    constexpr int kSteps = 16;
    feet.clear();
    double start = 0;
    for (const auto& [end, on] : stretchesOf(*this, drawn)) {
        for (int i = 0; i <= kSteps; ++i) {
            Foot foot{std::lerp(start, end, double(i) / kSteps), on, {}, {}};
            const Vector place = derivativesAt(*curve, foot.at)[0];
            // Just the first foot of a stretch is searched for on the whole surface. The others
            // start from the one before, so parameters run on from foot to foot, as interpolating
            // them needs.
            if (i == 0)
                zq_cls_pt_srf(on, place.data(), foot.uv.data());
            else
                foot.uv = feet.back().uv;
            standOn(*on, place, length, foot.uv.data());
            Point at;
            zq_eval_srf_0(foot.uv[0], foot.uv[1], on, at.data());
            foot.aside = at - Point(place);
            feet.push_back(foot);
        }
        start = end;
    }
}

// Measures the vertex normals as angles about the curve, in its frame at each end. It also makes
// the frames if there are none, and fieldAt can't do without them.
void Edge::findTilts(const std::vector<Vertex>& vertices) {
    if (!frames) frames = std::make_shared<const RailFrames>(*curve);
    for (const int end : {0, 1}) {
        const RailFrame frame = frames->at(end);
        const Vector normal = (end ? sign : 1) * vertices[this->vertices[end]].normal;
        tilts[end][0] = std::atan2(dot(normal, frame.y), dot(normal, frame.x));
    }
    // Takes the shorter way round: 3 and -3 differ by -6, which becomes 0.283, so the second tilt
    // is 3.283 and the surface doesn't turn nearly all the way back.
    tilts[1][0] = tilts[0][0] + std::remainder(tilts[1][0] - tilts[0][0], 2 * std::numbers::pi);
    for (const int end : {0, 1}) {
        const Vertex& vertex = vertices[this->vertices[end]];
        offSheet[end] = 0;
        if (!sheet || !vertex.isFixed) continue;
        const auto d = derivativesAt(*curve, end);
        const Vector normal = sheet->groundAt(Point(d[0]), d[1], JointOrder::Tangent).normal;
        // Sine over cosine is the same for a normal pointing the opposite way, so the two upsides
        // needn't agree. Angles not below kNearSheet leave 0, and the sheet's own normal stays.
        const double off =
            std::atan(dot(cross(normal, vertex.normal), unit(d[1])) / dot(normal, vertex.normal));
        if (std::abs(off) < kNearSheet) offSheet[end] = off;
    }
}

// Answers a tilt and its slope in t, for a direction across that goes evenly from ways[0] to
// ways[1], both weighted by keepsWay. Without weight both are 0.
std::array<double, 2> Edge::leanAt(double t, const std::array<Vector, 4>& d, const RailFrame& frame) const {
    if (!(keepsWay > 0)) return {};
    const Vector turn = ways[1] - ways[0], way = ways[0] + t * turn, up = cross(d[1], way), normal = unit(up),
                 change = cross(d[2], way) + cross(d[1], turn);
    const double even = std::lerp(tilts[0][0], tilts[1][0], t),
                 tilt = std::atan2(dot(normal, frame.y), dot(normal, frame.x));
    // Whole turns are taken off until the tilt is within half a turn of the even one. The slope
    // has no term for the frame, which is taken not to roll about the curve.
    return {keepsWay * (even + std::remainder(tilt - even, 2 * std::numbers::pi)),
            keepsWay * dot(change, cross(frame.along, normal)) / up.length()};
}
// Between the ends, the width also changes with how far the curve strays from its chord, measured
// along `narrowing`. wideningAt is the derivative of this, so the two must change together.
double Edge::widthAt(double t, const Vector& place) const {
    const Vector start(curve->cv(0)), end(curve->cv(curve->cvCount() - 1));
    return std::lerp(widths[0], widths[1], t) - dot(place - start - t * (end - start), narrowing);
}
double Edge::wideningAt(const Vector& way) const {
    const Vector start(curve->cv(0)), end(curve->cv(curve->cvCount() - 1));
    return widths[1] - widths[0] - dot(way - (end - start), narrowing);
}

// The tilt adds up what leanAt tells, a quintic for what the ends ask beyond `leans`, and the
// humps. Each term goes into `tilt` and its slope `turn` alike; one left out of either would make
// normal and turn disagree.
CurveField Edge::fieldAt(double t, nurbs::Side side) const {
    const auto d = derivativesAt(*curve, t, side);
    const Quintic quintic(t);
    CurveField field;
    std::ranges::copy(d, field.curve);
    const RailFrame frame = frames->at(t, side);
    auto [tilt, turn] = leanAt(t, d, frame);
    for (const int end : {0, 1})
        for (int k = 0; k < 3; ++k) {
            const double rest = tilts[end][k] - leans[end][k];
            tilt += quintic.value[3 * end + k] * rest, turn += quintic.slope[3 * end + k] * rest;
        }
    if (humps != decltype(humps){}) {
        const Humps all(t);
        for (int k = 0; k < kHumps; ++k) tilt += humps[k] * all.value[k], turn += humps[k] * all.slope[k];
    }
    field.normal = std::cos(tilt) * frame.x + std::sin(tilt) * frame.y;
    // The first term turns the normal about the curve. The second keeps it square to d[1]: their
    // product stays 0, so its derivative does too, and that fixes the part along d[1].
    field.turn = turn * cross(frame.along, field.normal) - dot(field.normal, d[2]) / d[1].length2() * d[1];
    if (neighbour) return field;
    const Cubic cubic(t);
    const double width = widthAt(t, d[0]), widening = wideningAt(d[1]);
    double bend = dot(field.normal, bow), change = dot(field.turn, bow);
    for (const int end : {0, 1})
        for (int k = 0; k < 2; ++k)
            bend += cubic.value[2 * end + k] * rest[end][k],
                change += cubic.slope[2 * end + k] * rest[end][k];
    // This is the quotient rule. With bend 2, width 4, change 1 and widening 2, across is 0.5 and
    // its change (1 - 0.5 * 2) / 4 = 0.
    field.across = bend / width, field.change = (change - field.across * widening) / width;
    return field;
}

namespace {

/// The ends of an edge don't always tell whether what crosses it keeps its way or turns with it, as on a line that runs the same way at
/// both of them. So far apart the tilts are then.
double doubtOfWay(const Edge& edge, double t, const std::array<Vector, 4>& d, nurbs::Side side) {
    if (!(edge.keepsWay > 0)) return 0;
    const double kept = edge.leanAt(t, d, edge.frames->at(t, side))[0] / edge.keepsWay,
                 even = std::lerp(edge.tilts[0][0], edge.tilts[1][0], t);
    // The weight is 0 where keepsWay is 1 and highest, 1, at 0.5. At 0.9 it is 0.36, so tilts 0.2
    // apart give 0.072.
    return 4 * edge.keepsWay * (1 - edge.keepsWay) * std::abs(kept - even);
}

}  // namespace

JointGround Edge::groundAt(double t, JointOrder order, nurbs::Side side) const {
    if (order == JointOrder::Position) {  // which is asked for most often
        JointGround ground;
        nurbs::evaluate(nurbs::SplineView(*curve), t, 0, ground.place.data(), side);
        return neighbour ? onNeighbour(*this, t, Vector(ground.place), {}, order) : ground;
    }
    const auto d = derivativesAt(*curve, t, side);
    if (sheet) {
        JointGround ground = sheet->groundAt(Point(d[0]), d[1], order);
        const Quintic quintic(t);
        // At each end the normal turns by all of offSheet there, to meet the vertex normal, and by
        // less further in. Adding the cross product is a turn for small angles.
        const double off = quintic.value[0] * offSheet[0] + quintic.value[3] * offSheet[1];
        ground.normal = unit(ground.normal + off * cross(unit(d[1]), ground.normal));
        return ground;
    }
    CurveField field = fieldAt(t, side);
    if (neighbour) return onNeighbour(*this, t, d[0], field.normal, order);
    constexpr double kTip = 1e-3;  // no width is left there to divide by
    // Only the bend across and its change are borrowed from 0.001 inside; place, normal and turn
    // stay those of t.
    if (pole >= 0 && std::abs(t - pole) < kTip) {
        const CurveField beside = fieldAt(pole ? 1 - kTip : kTip, side);
        field.across = beside.across, field.change = beside.change;
    }
    JointGround ground = groundAlong(field);
    if (isRim()) {  // no other face relies on it
        constexpr double kMuch = 10, kBends = 10;
        const double doubt = kMuch * doubtOfWay(*this, t, d, side);
        ground.doubt.angle += doubt;
        ground.doubt.curvature += kBends * doubt, ground.doubt.change += kBends * doubt;
    }
    const double strongest = ground.height.strongest();
    for (const int end : {0, 1}) {
        constexpr double kFades = 0.3;  // of the edge
        // Falls from 1 at the end to 0 at 0.3 of the edge, then gets squared: at t = 0.15 a
        // quarter of the start's doubt counts, at 0.5 none of either.
        const double near = std::max(0., 1 - (end ? 1 - t : t) / kFades);
        ground.doubt.angle += near * near * doubtOfAngle[end];
        if (strongest > 0) ground.doubt.curvature += near * near * doubtOfBend[end] / strongest;
    }
    return ground;
}

}  // namespace curvenet
