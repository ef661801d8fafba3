#include "shapes/networks/graph.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/segments.h"

using qxLinear::Vector;

namespace curvenet {

std::array<Vector, 4> derivativesAt(const zq_spline& curve, double t, nurbs::Side side) {
    double out[12] = {};
    nurbs::evaluate(nurbs::SplineView(curve), t, 3, out, t >= curve.end() ? nurbs::Side::Left : side);
    return {Vector(out), Vector(out + 3), Vector(out + 6), Vector(out + 9)};
}

Vector bendOf(const std::array<Vector, 4>& d) {
    return cross(cross(d[1], d[2]), d[1]) / (d[1].length2() * d[1].length2());
}

double wayPast(const Vector& off, const Vector& along, const Vector& bend) {
    const double on = dot(off, along), turn = bend.length();
    return turn > 0 ? std::atan2(turn * on, 1 - dot(off, bend)) / turn : on;
}

bool hardlyTurns(const zq_spline& curve) {
    constexpr int kSteps = 4;
    constexpr double kHardly = 0.05;  // radians
    const Vector first = derivativesAt(curve, curve.start())[1];
    for (int k = 1; k <= kSteps; ++k) {
        const Vector way = derivativesAt(curve, std::lerp(curve.start(), curve.end(), double(k) / kSteps))[1];
        if (!(dot(first, way) > 0 && cross(first, way).length() < kHardly * first.length() * way.length()))
            return false;
    }
    return true;
}

bool isStraight(const zq_spline& curve) {
    constexpr int kSteps = 8;
    constexpr double kNothing = 1e-3;
    const Vector chord = derivativesAt(curve, 1)[0] - derivativesAt(curve, 0)[0];
    for (int k = 0; k <= kSteps; ++k) {
        const Vector way = derivativesAt(curve, double(k) / kSteps)[1];
        if (!(cross(chord, way).length() <= kNothing * chord.length() * way.length())) return false;
    }
    return true;
}

double exactGap(double gap, double size) {
    constexpr double kShare = 5e-5;
    return std::min(gap, kShare * size);
}
double exactGap(double gap, const zq_ob& shape) {
    zq_mmbox box;
    return zq_box_get(&shape, &box) == 0 ? exactGap(gap, zq_v_dist(box.min, box.max, 3)) : gap;
}

std::vector<Crossing> breaksOf(const zq_spline& curve) {
    std::vector<Crossing> breaks;
    constexpr int kSmooth = 3;
    for (auto knot = std::ranges::upper_bound(curve.knots, curve.start()); *knot < curve.end();) {
        const auto next = std::upper_bound(knot, curve.knots.end(), *knot);
        const int smooth = curve.degree - static_cast<int>(next - knot);
        if (smooth < kSmooth)
            breaks.push_back({(*knot - curve.start()) / (curve.end() - curve.start()), smooth});
        knot = next;
    }
    return breaks;
}

Vector Graph::wayFrom(const std::pair<int, bool>& end) const {
    const Vector way = unit(derivativesAt(*edges[end.first].curve, end.second)[1]);
    return end.second ? -way : way;
}

bool Graph::areOneCrease(const std::pair<int, bool>& end, const std::pair<int, bool>& other) const {
    return end.first != other.first && edges[end.first].curve == edges[other.first].curve;
}

double Pace::speedAt(double x) const {
    return 1 + (first - 1) * (1 - x) * (1 - 3 * x) + (last - 1) * x * (3 * x - 2);
}
double Pace::whereAt(double way) const {
    if (isEven()) return way;
    constexpr int kSteps = 60;  // halves, down to the last bits
    double from = 0, to = 1;
    for (int k = 0; k < kSteps; ++k) {
        const double middle = (from + to) / 2;
        (at(middle) < way ? from : to) = middle;
    }
    return (from + to) / 2;
}
Pace Pace::between(double from, double to) const {
    if (isEven()) return *this;
    const double mean = (at(to) - at(from)) / (to - from);
    return {speedAt(from) / mean, speedAt(to) / mean};
}

const Part& Side::partAt(double share) const {
    const auto part = std::ranges::find_if(parts, [=](const Part& p) { return share <= p.end; });
    return part == parts.end() ? parts.back() : *part;
}
double Side::shareAt(int edge, double parameter) const {
    const auto isThere = [&](const Part& part) {
        return part.edge == edge && part.from <= parameter && parameter <= part.to;
    };
    const auto part = std::ranges::find_if(parts, isThere);
    return (part != parts.end() ? part : std::ranges::find(parts, edge, &Part::edge))->shareAt(parameter);
}
double Side::settled(double share) const {
    constexpr double kSliver = 1e-3;
    for (const Part& part : parts)
        if (std::abs(part.end - share) < kSliver) return part.end;
    return share < kSliver ? 0 : share;
}
Side Side::turned() const {
    Side side;
    for (auto part = parts.rbegin(); part != parts.rend(); ++part)
        side.parts.push_back({part->edge,
                              !part->isReversed,
                              part->from,
                              part->to,
                              1 - part->end,
                              1 - part->start,
                              {part->pace.last, part->pace.first},
                              part->across});
    return side;
}
Side Side::between(double start, double end) const {
    start = settled(start), end = settled(end);
    Side side;
    for (Part part : parts) {
        const double a = std::max(part.start, start), b = std::min(part.end, end);
        if (b - a < 1e-9) continue;
        const auto [from, to] = std::minmax({part.parameterAt(a), part.parameterAt(b)});
        part.pace = part.pace.between((a - part.start) / (part.end - part.start),
                                      (b - part.start) / (part.end - part.start));
        part.from = from, part.to = to;
        part.start = (a - start) / (end - start), part.end = (b - start) / (end - start);
        side.parts.push_back(part);
    }
    return side;
}

namespace {

/// A cut right beside a knot moves there, but for its very end: no surface bends in so short a span.
ZqOwned<zq_spline> pieceOf(const zq_spline& curve, double from, double to) {
    constexpr double kNothing = 1e-4;
    const double near = kNothing * (to - from);
    double ends[] = {from, to};
    for (const double knot : curve.knots)
        for (double& end : ends)
            if (std::abs(knot - end) < near) end = knot;
    ZqOwned<zq_spline> piece(MC_bs_segment(ends[0], ends[1], &curve));
    if (!piece) return piece;
    std::copy_n(derivativesAt(curve, from)[0].data(), 3, piece->cv(0));
    std::copy_n(derivativesAt(curve, to)[0].data(), 3, piece->cv(piece->cvCount() - 1));
    return piece;
}

/// It runs on at its ends as it did.
ZqOwned<zq_spline> lineAt(const Pace& pace, const zq_spline& line) {
    ZqOwned<zq_spline> made(zq_bld_bs(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN));
    const double length = line.end() - line.start();
    const auto start = derivativesAt(line, line.start()), end = derivativesAt(line, line.end());
    const Vector points[] = {start[0], start[0] + pace.first * length / 3 * start[1],
                             end[0] - pace.last * length / 3 * end[1], end[0]};
    for (int i = 0; i < 4; ++i) std::copy_n(points[i].data(), 3, made->cv(i));
    made->knots = {0, 0, 0, 1, 1, 1};
    return made;
}

}  // namespace

ZqOwned<zq_spline> Graph::curveOf(const Side& side) const {
    if (side.parts.empty()) return nullptr;
    int degree = 0;
    for (const Part& part : side.parts) degree = std::max(degree, edges[part.edge].curve->degree);
    ZqOwned<zq_spline> whole;
    for (const Part& part : side.parts) {
        const zq_spline& edge = *edges[part.edge].curve;
        ZqOwned<zq_spline> piece = pieceOf(edge, part.from, part.to);
        if (!piece) return nullptr;
        if (part.isReversed) zq_bs_dir_rev(piece.get());
        if (!part.pace.isEven()) piece = lineAt(part.pace, *piece);
        if (piece->degree < degree) zq_set_deg_bs(piece.get(), degree);
        zq_bs_chv_ln(piece.get(), part.start, part.end);
        if (!whole) {
            whole = std::move(piece);
            continue;
        }
        ZqOwned<zq_spline> both(zq_bld_bs(3, nullptr, nullptr, 0, degree,
                                          whole->cvCount() + piece->cvCount() - 1 - degree, 0, ZQ_FORM_OPEN));
        both->knots = whole->knots, both->cvs = whole->cvs;
        both->knots.insert(both->knots.end(), piece->knots.begin() + degree, piece->knots.end());
        both->cvs.insert(both->cvs.end(), piece->cvs.begin() + 3, piece->cvs.end());
        whole = std::move(both);
    }
    constexpr double kNothing = 1e-6;
    if (side.parts.size() > 1) zq_bs_rem_kn_red(whole.get(), kNothing);
    zq_bs_chv_ln01(whole.get());
    return whole;
}

JointGround Graph::groundAt(const Side& side, double share, JointOrder order) const {
    const Part& part = side.partAt(share);
    return groundAt(part, part.parameterAt(share), order);
}
JointGround Graph::groundAt(const Part& part, double t, JointOrder order) const {
    const Edge& edge = edges[part.edge];
    JointGround ground = edge.groundAt(t, order, t >= part.to ? nurbs::Side::Left : nurbs::Side::Right);
    const auto& [from, to] = edge.ownBends;
    const double share = std::lerp(from.share, to.share, t);
    if (order < JointOrder::Curvature || (share == 0 && !part.across)) return ground;
    // The tangent planes stay all along the edge, also where that turns: what the face bends more goes with the square of the way from there.
    const auto d = derivativesAt(*edge.curve, t);
    const double speed = d[1].length();
    const Vector x = d[1] / speed, y = unit(cross(ground.normal, x));
    const SurfaceHeight& its = ground.height;
    const Vector xx = its.second(x), x3 = its.third(x), y3 = its.third(y);
    const double turning = dot(d[2], y) / (speed * speed);
    const auto [before, changed] = edge.bendAcross(t, ground);
    const double own = std::lerp(from.across, to.across, t);
    double across = std::lerp(before, own, share),
           change = std::lerp(changed, (to.across - from.across) / speed, share) +
                    (to.share - from.share) / speed * (own - before);
    if (part.across) {
        const auto& [start, end] = *part.across;
        across = std::lerp(start, end, t), change = (end - start) / speed;
    }
    ground.height = SurfaceHeight(x, y, {dot(xx, x), dot(xx, y), across},
                                  {dot(x3, x), dot(x3, y) - turning * (across - before),
                                   change + 2 * turning * dot(xx, y), dot(y3, y)});
    return ground;
}

std::array<double, 2> leastAngles(const Graph& graph, const Face& face, size_t side) {
    const size_t count = face.sides.size();
    const Side &its = face.sides[side], &before = face.sides[(side + count - 1) % count],
               &after = face.sides[(side + 1) % count];
    const auto apart = [&](double share, const Side& next, double nextShare) {
        if (next.parts.empty()) return 0.;
        const Part& part = next.partAt(nextShare);
        Vector way = derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(nextShare))[1];
        way.normalize();
        const Vector normal = graph.groundAt(its, share, JointOrder::Tangent).normal;
        return std::asin(std::min(1., std::abs(dot(normal, way))));
    };
    return {apart(0, before, 1), apart(1, after, 0)};
}

CornerKinks::CornerKinks(const Graph& graph, const Face& face, size_t side) {
    const std::vector<Part>& parts = face.sides[side].parts;
    if (std::ranges::all_of(parts, [&](const Part& part) { return graph.edges[part.edge].neighbour; }) &&
        !parts.empty())
        m_angles = leastAngles(graph, face, side);
}
double CornerKinks::at(double share) const {
    constexpr double kFades = 0.3;  // of the side
    const auto near = [](double far) { return std::pow(std::max(0., 1 - far / kFades), 2); };
    return near(share) * m_angles[0] + near(1 - share) * m_angles[1];
}

double Graph::middleOf(const Side& side) const {
    constexpr double kNear = 0.1 + 1e-6;  // a tenth is near, whatever its last digits say
    double below = -1, above = 2;
    const auto pass = [&](double share) {
        if (share < 0.5) below = std::max(below, share);
        if (share >= 0.5) above = std::min(above, share);
    };
    for (const Part& part : side.parts) {
        pass(part.start);
        for (const Crossing& at : breaksOf(*edges[part.edge].curve))
            if (at.share > part.from && at.share < part.to) pass(part.shareAt(at.share));
    }
    const bool isBelow = 0.5 - below < kNear, isAbove = above - 0.5 < kNear;
    return isBelow == isAbove && above > 0.5 ? 0.5 : isAbove ? above : below;
}

Graph::Turns Graph::turnsOf(const Side& side, const Vector& up) const {
    Turns turned{};
    Vector before;
    for (int k = 0; k < kTurnSteps; ++k) {
        const double share = (k + 0.5) / kTurnSteps;
        const Part& part = side.partAt(share);
        Vector way = derivativesAt(*edges[part.edge].curve, part.parameterAt(share))[1];
        way -= dot(way, up) * up;
        if (part.isReversed) way = -way;
        if (k > 0) turned[k] = turned[k - 1] + angle(before, way);
        before = way;
    }
    return turned;
}

std::optional<double> Graph::roundCornerOf(const Side& side, const Vector& up) const {
    constexpr double kCorner = 1, kNearlyAll = 0.85;  // radians; of the side's turn
    if (side.parts.empty()) return std::nullopt;
    const Turns turned = turnsOf(side, up);
    double most = 0;
    for (int k = 0; k < kTurnSteps / 2; ++k) most = std::max(most, turned[k + kTurnSteps / 2] - turned[k]);
    if (turned.back() < kCorner || most < kNearlyAll * turned.back()) return std::nullopt;
    const double half = turned.back() / 2;
    const auto next = std::ranges::upper_bound(turned, half) - turned.begin();
    return (next - 0.5 + (half - turned[next - 1]) / (turned[next] - turned[next - 1])) / kTurnSteps;
}

bool Graph::turnsAtEnd(const Side& side) const {
    constexpr double kSlightly = 0.1, kMost = 0.75;  // radians; of the side's turn
    constexpr int kNear = kTurnSteps / 4;
    if (side.parts.empty()) return false;
    const Turns turned = turnsOf(side, {});
    const double all = turned.back();
    return all > kSlightly && std::max(turned[kNear], all - turned[kTurnSteps - 1 - kNear]) > kMost * all;
}

}  // namespace curvenet
