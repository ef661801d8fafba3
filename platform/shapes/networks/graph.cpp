#include "shapes/networks/field_ends.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <set>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/segments.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {

std::array<Vector, 4> derivativesAt(const zq_spline& curve, double t, nurbs::Side side) {
    double out[12] = {};
    nurbs::evaluate(nurbs::SplineView(curve), t, 3, out, t >= curve.end() ? nurbs::Side::Left : side);
    return {Vector(out), Vector(out + 3), Vector(out + 6), Vector(out + 9)};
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

namespace {

Vector unit(Vector v) {
    v.normalize();
    return v;
}

/// From parameters near by. Beyond that, as across a seam, the surface is searched.
bool standOn(const Edge& edge, const Vector& place, double* uv) {
    constexpr double kNear = 1e-3;  // of the edge
    return qxZQ::closestPointNearUV(edge.neighbour, place.data(), uv, kNear * edge.length) == 0;
}

JointGround onNeighbour(const Edge& edge, double t, const Vector& place, const Vector& normal,
                        JointOrder order) {
    const double step = std::clamp(t, 0., 1.) * (edge.feet.size() - 1);
    const size_t i = std::min<size_t>(step, edge.feet.size() - 2);
    const double share = step - i;
    JointGround ground;
    ground.place = Point(place + (1 - share) * edge.aside[i] + share * edge.aside[i + 1]);
    if (order == JointOrder::Position) return ground;
    ground.normal = normal;
    double uv[2];
    for (const int c : {0, 1}) uv[c] = std::lerp(edge.feet[i][c], edge.feet[i + 1][c], share);
    const zq_surface& neighbour = *edge.neighbour;
    const Point at = ground.place;
    if (!standOn(edge, place, uv)) return ground;
    if (const auto found = groundOn(neighbour, uv, order)) ground = *found;
    if (dot(ground.normal, normal) < 0) {  // the faces have their own upside
        ground.normal = -ground.normal;
        const Vector x = ground.normal.orthogonalVector(), y = cross(ground.normal, x);
        const Vector xx = ground.height.second(x), yy = ground.height.second(y), x3 = ground.height.third(x),
                     y3 = ground.height.third(y);
        ground.height = SurfaceHeight(x, y, {-dot(xx, x), -dot(xx, y), -dot(yy, y)},
                                      {-dot(x3, x), -dot(x3, y), -dot(y3, x), -dot(y3, y)});
    }
    ground.beyond = {}, ground.place = at;
    return ground;
}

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

}  // namespace

void Edge::findFeet() {
    constexpr int kSteps = 16;
    feet.resize(kSteps + 1), aside.resize(kSteps + 1);
    for (int i = 0; i <= kSteps; ++i) {
        double place[4];
        zq_eval_bs_0(double(i) / kSteps, curve.get(), place);
        if (i == 0) zq_cls_pt_srf(neighbour, place, feet[0].data());
        if (i > 0) feet[i] = feet[i - 1];
        standOn(*this, Vector(place), feet[i].data());
        Point foot;
        zq_eval_srf_0(feet[i][0], feet[i][1], neighbour, foot.data());
        aside[i] = foot - Point(place);
    }
}

void Edge::findTilts(const std::vector<Vertex>& vertices) {
    if (!frames) frames = std::make_shared<const RailFrames>(*curve);
    for (const int end : {0, 1}) {
        const RailFrame frame = frames->at(end);
        const Vector normal = (end ? sign : 1) * vertices[this->vertices[end]].normal;
        tilts[end][0] = std::atan2(dot(normal, frame.y), dot(normal, frame.x));
    }
    tilts[1][0] = tilts[0][0] + std::remainder(tilts[1][0] - tilts[0][0], 2 * std::numbers::pi);
    for (const int end : {0, 1}) {
        const Vertex& vertex = vertices[this->vertices[end]];
        offSheet[end] = 0;
        if (!sheet || !vertex.isFixed) continue;
        const auto d = derivativesAt(*curve, end);
        const Vector normal = sheet->groundAt(Point(d[0]), d[1], JointOrder::Tangent).normal;
        const double off =
            std::atan(dot(cross(normal, vertex.normal), unit(d[1])) / dot(normal, vertex.normal));
        if (std::abs(off) < kNearSheet) offSheet[end] = off;
    }
}

std::array<double, 2> Edge::leanAt(double t, const std::array<Vector, 4>& d, const RailFrame& frame) const {
    if (!(keepsWay > 0)) return {};
    const Vector turn = ways[1] - ways[0], way = ways[0] + t * turn, up = cross(d[1], way), normal = unit(up),
                 change = cross(d[2], way) + cross(d[1], turn);
    const double even = std::lerp(tilts[0][0], tilts[1][0], t),
                 tilt = std::atan2(dot(normal, frame.y), dot(normal, frame.x));
    return {keepsWay * (even + std::remainder(tilt - even, 2 * std::numbers::pi)),
            keepsWay * dot(change, cross(frame.along, normal)) / up.length()};
}
double Edge::widthAt(double t, const Vector& place) const {
    const Vector start(curve->cv(0)), end(curve->cv(curve->cvCount() - 1));
    return std::lerp(widths[0], widths[1], t) - dot(place - start - t * (end - start), narrowing);
}
double Edge::wideningAt(const Vector& way) const {
    const Vector start(curve->cv(0)), end(curve->cv(curve->cvCount() - 1));
    return widths[1] - widths[0] - dot(way - (end - start), narrowing);
}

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
    field.turn = turn * cross(frame.along, field.normal) - dot(field.normal, d[2]) / d[1].length2() * d[1];
    if (neighbour) return field;
    const Cubic cubic(t);
    const double width = widthAt(t, d[0]), widening = wideningAt(d[1]);
    double bend = dot(field.normal, bow), change = dot(field.turn, bow);
    for (const int end : {0, 1})
        for (int k = 0; k < 2; ++k)
            bend += cubic.value[2 * end + k] * rest[end][k],
                change += cubic.slope[2 * end + k] * rest[end][k];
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
        const double off = quintic.value[0] * offSheet[0] + quintic.value[3] * offSheet[1];
        ground.normal = unit(ground.normal + off * cross(unit(d[1]), ground.normal));
        return ground;
    }
    CurveField field = fieldAt(t, side);
    if (neighbour) return onNeighbour(*this, t, d[0], field.normal, order);
    constexpr double kTip = 1e-3;  // no width is left there to divide by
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
        const double near = std::max(0., 1 - (end ? 1 - t : t) / kFades);
        ground.doubt.angle += near * near * doubtOfAngle[end];
        if (strongest > 0) ground.doubt.curvature += near * near * doubtOfBend[end] / strongest;
    }
    return ground;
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
    const double t = part.parameterAt(share);
    const Edge& edge = edges[part.edge];
    JointGround ground = edge.groundAt(t, order, t >= part.to ? nurbs::Side::Left : nurbs::Side::Right);
    const double more = std::lerp(edge.bendsMore[0], edge.bendsMore[1], t);
    if (order < JointOrder::Curvature || (more == 0 && !part.across)) return ground;
    const Vector x = unit(derivativesAt(*edge.curve, t)[1]), y = unit(cross(ground.normal, x));
    const SurfaceHeight& its = ground.height;
    const Vector xx = its.second(x), x3 = its.third(x), y3 = its.third(y);
    const double across =
        part.across ? std::lerp((*part.across)[0], (*part.across)[1], t) : dot(its.second(y), y) + more;
    ground.height = SurfaceHeight(x, y, {dot(xx, x), dot(xx, y), across},
                                  {dot(x3, x), dot(x3, y), dot(y3, x), dot(y3, y)});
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

// ---- Planes

CarriedNormal::CarriedNormal(const Vector& normal, const Vector& way)
    : normal(unit(normal - dot(normal, way) * way)), way(way) {}
double CarriedNormal::turnTo(const Vector& next) {
    const Vector axis = cross(way, next);
    const double cosine = dot(way, next), sine = axis.length();
    // The normal's part along the axis stays as it is, so a step may reach round a whole corner.
    const double turn = sine > 0 ? dot(normal, axis) / sine * std::atan2(sine, cosine) : 0;
    normal -= dot(normal, next) / (1 + std::max(0., cosine)) * (way + next);
    *this = CarriedNormal(normal, next);
    return turn;
}

Vector carried(const zq_spline& curve, Vector normal, bool backwards) {
    constexpr int kSteps = 40;
    const auto wayAt = [&](int step) {
        const double t = double(step) / kSteps;
        return unit(derivativesAt(curve, backwards ? 1 - t : t)[1]);
    };
    CarriedNormal its(normal, wayAt(0));
    for (int k = 1; k <= kSteps; ++k) its.turnTo(wayAt(k));
    return its.normal;
}

Vector Graph::wayFrom(const std::pair<int, bool>& end) const {
    const Vector way = unit(derivativesAt(*edges[end.first].curve, end.second)[1]);
    return end.second ? -way : way;
}

bool Graph::areOneCrease(const std::pair<int, bool>& end, const std::pair<int, bool>& other) const {
    const Edge &a = edges[end.first], &b = edges[other.first];
    return end.first != other.first && a.source >= 0 && a.source == b.source && a.from == b.from &&
           a.to == b.to;
}
bool Graph::hasFadingCrease(const Vertex& vertex) const {
    for (size_t i = 0; i < vertex.ends.size(); ++i)
        for (size_t k = 0; k < i; ++k)
            if (areOneCrease(vertex.ends[i], vertex.ends[k])) return true;
    return false;
}

namespace {

/// The edges round a ring that nothing else meets, as they leave their crossings. None where the crossing lies on no such ring.
std::vector<std::pair<int, bool>> ringThrough(const Graph& graph, const Vertex& vertex) {
    constexpr size_t kMostEdges = 100;
    std::vector<std::pair<int, bool>> ring;
    const Vertex* at = &vertex;
    while (at->ends.size() == 2 && ring.size() < kMostEdges) {
        ring.push_back(
            at->ends[!ring.empty() && at->ends[0] == std::pair(ring.back().first, !ring.back().second)]);
        at = &graph.vertices[graph.edges[ring.back().first].vertices[!ring.back().second]];
        if (at == &vertex) return ring;
    }
    return {};
}

/// Across the ring that a crossing lies on, if nothing else meets it.
Vector acrossRing(const Graph& graph, const Vertex& vertex) {
    constexpr int kSteps = 20;
    Vector area, before;
    for (const auto& [edge, isEnd] : ringThrough(graph, vertex))
        for (int step = 1; step <= kSteps; ++step) {
            const double t = double(step) / kSteps;
            const Vector place =
                Point(derivativesAt(*graph.edges[edge].curve, isEnd ? 1 - t : t)[0]) - vertex.at;
            area += cross(before, place), before = place;
        }
    return area;
}

/// Across the plane in which the edges of a crossing bend.
Vector acrossEdges(const Graph& graph, const Vertex& vertex) {
    constexpr int kSteps = 20;
    Vector sum;
    for (const auto& [edge, isEnd] : vertex.ends) {
        Vector area, before;
        for (int k = 1; k <= kSteps; ++k) {
            const double t = double(k) / kSteps;
            const Vector place =
                Point(derivativesAt(*graph.edges[edge].curve, isEnd ? 1 - t : t)[0]) - vertex.at;
            area += cross(before, place), before = place;
        }
        sum += dot(sum, area) < 0 ? -area : area;
    }
    return sum;
}

/// Normals of the planes on both sides of an edge where it leaves a crossing, on the side that the crossing calls up.
struct Beside {
    Vector left, right;
};
Beside planesBeside(const Graph& graph, const Vertex& vertex, const std::pair<int, bool>& end) {
    const auto leaving = [&](const std::pair<int, bool>& its) { return graph.wayFrom(its); };
    const auto angleOf = [&](const Vector& way) {
        const Flat flat = vertex.flat(way);
        return std::atan2(flat[1], flat[0]);
    };
    const Vector way = leaving(end), up = unit(vertex.normal - dot(vertex.normal, way) * way);
    Beside beside{up, up};
    double least = HUGE_VAL, most = 0;
    for (const auto& its : vertex.ends) {
        if (its == end) continue;
        const Vector other = leaving(its), normal = cross(way, other);
        double angle = angleOf(other) - angleOf(way);
        if (angle < 0) angle += 2 * std::numbers::pi;
        constexpr double kInLine = 0.1;
        const Vector plane = normal.length() < kInLine ? up : unit(dot(normal, up) < 0 ? -normal : normal);
        if (angle < least) least = angle, beside.left = plane;
        if (angle > most) most = angle, beside.right = plane;
    }
    return beside;
}

/// Whether the surface that an edge lies on has the same upside as its crossing: 1 or -1, and 0 where they stand across each other.
int sideOnNeighbour(const Edge& edge, int end, const Vertex& vertex) {
    constexpr double kAcross = 0.5;
    if (!edge.neighbour) return 0;
    const auto ground =
        groundOn(*edge.neighbour, end ? edge.feet.back().data() : edge.feet[0].data(), JointOrder::Tangent);
    const double agreement = ground ? dot(ground->normal, vertex.normal) : 0;
    return (agreement > kAcross) - (agreement < -kAcross);
}

/// To which side of an edge others leave it at a crossing: 1 for the left, -1 for the right, and 0 for both or none.
int sideOfOthers(const Graph& graph, const Vertex& vertex, const std::pair<int, bool>& end) {
    const Vector left = cross(vertex.normal, graph.wayFrom(end));
    bool isLeft = false, isRight = false;
    for (const auto& other : vertex.ends) {
        constexpr double kInLine = 0.1;
        const double aside = dot(graph.wayFrom(other), left);
        isLeft |= aside > kInLine, isRight |= aside < -kInLine;
    }
    return isLeft - isRight;
}

/// Whether the planes next door stand across that of an outline's corner, as upright walls do.
bool hasUprightWalls(const Graph& graph, const Vertex& corner) {
    constexpr double kUpright = 0.2;
    return std::ranges::all_of(corner.ends, [&](const std::pair<int, bool>& end) {
        const Edge& edge = graph.edges[end.first];
        const Vector& beside = graph.vertices[edge.vertices[!end.second]].normal;
        return std::abs(dot(carried(*edge.curve, corner.normal, end.second), beside)) < kUpright;
    });
}

/// Whether what leaves an edge at both ends meets after a few more, and one end is an outline's corner: so all of them enclose one face. A
/// wall that leads round a corner has five sides. Where walls stand upright, a lid on them has its outline's corners for itself.
bool isBesideOneFace(const Graph& graph, int number) {
    const Edge& edge = graph.edges[number];
    const auto corner =
        std::ranges::find_if(edge.vertices, [&](int v) { return graph.vertices[v].ends.size() == 2; });
    if (corner == std::end(edge.vertices)) return false;
    const int mostSides = hasUprightWalls(graph, graph.vertices[*corner]) ? 4 : 5;
    std::set<int> reached{edge.vertices[0]};
    for (int side = 1; side < mostSides; ++side) {
        std::set<int> next;
        for (const int v : reached)
            for (const auto& [other, isEnd] : graph.vertices[v].ends)
                if (const int there = graph.edges[other].vertices[!isEnd]; other != number)
                    next.insert(there);
        if (next.contains(edge.vertices[1])) return true;
        next.erase(edge.vertices[0]), reached = std::move(next);
    }
    return false;
}

/// From a crossing along an outline to the next one, round corners at which nothing else is drawn.
using Stretch = std::vector<std::pair<int, bool>>;
Stretch stretchFrom(const Graph& graph, const std::pair<int, bool>& end) {
    constexpr size_t kMostEdges = 100;
    Stretch stretch{end};
    while (stretch.size() < kMostEdges) {
        const auto& [edge, isEnd] = stretch.back();
        const std::vector<std::pair<int, bool>>& ends =
            graph.vertices[graph.edges[edge].vertices[!isEnd]].ends;
        if (ends.size() != 2) return stretch;
        stretch.push_back(ends[ends[0] == std::pair(edge, !isEnd)]);
    }
    return {};
}
Vector carriedAlong(const Graph& graph, const Stretch& stretch, Vector normal) {
    for (size_t i = 0; i < stretch.size(); ++i) {
        const auto& [edge, isEnd] = stretch[i];
        if (i > 0) {
            CarriedNormal its(normal, -graph.wayFrom({stretch[i - 1].first, !stretch[i - 1].second}));
            its.turnTo(graph.wayFrom(stretch[i]));
            normal = its.normal;
        }
        normal = carried(*graph.edges[edge].curve, normal, isEnd);
    }
    return normal;
}
/// Above 0 where both ends of it call the same side up. What leaves them in planes of their own tells that for what lies beside it.
double sameUpside(const Graph& graph, const Stretch& stretch) {
    const std::pair<int, bool> first = stretch[0], last{stretch.back().first, !stretch.back().second};
    const auto vertexAt = [&](const std::pair<int, bool>& end) -> const Vertex& {
        return graph.vertices[graph.edges[end.first].vertices[end.second]];
    };
    const Vertex &from = vertexAt(first), &to = vertexAt(last);
    if (!from.isFolded && !to.isFolded) return dot(carriedAlong(graph, stretch, from.normal), to.normal);
    const Beside start = planesBeside(graph, from, first), end = planesBeside(graph, to, last);
    const Vector left = carriedAlong(graph, stretch, start.left),
                 right = carriedAlong(graph, stretch, start.right);
    // Seen from the end, left and right are exchanged.
    return std::max(dot(left, end.right), dot(right, end.left)) -
           std::max(-dot(left, end.left), -dot(right, end.right));
}

/// Not negative where both ends of an edge call the same side up; the nearer to 0, the less is that certain. Where one is the corner of a
/// fold, its normal stands between those of its faces and may tell nothing: but one face at least goes on beside the edge, from end to end.
double sameUpside(const Graph& graph, int number) {
    const Edge& edge = graph.edges[number];
    const Vertex &from = graph.vertices[edge.vertices[0]], &to = graph.vertices[edge.vertices[1]];
    if (!from.isFolded && !to.isFolded) {
        // The surface that it lies on goes on from end to end.
        if (const int both = sideOnNeighbour(edge, 0, from) * sideOnNeighbour(edge, 1, to)) return both;
        const double agreement = dot(carried(*edge.curve, from.normal, false), to.normal);
        constexpr double kAcross = 0.5;
        if (std::abs(agreement) >= kAcross) return agreement;
        // Between corners that stand across each other that tells nothing. Those of an outline have its own upside.
        if (const Vector up = acrossRing(graph, from); up.length() > 0)
            return dot(up, from.normal) * dot(up, to.normal) / up.length2();
        // As at the foot of a wall, where a line ends on the floor's side: what leaves in other planes borders other faces.
        const int both = sideOfOthers(graph, from, {number, false}) * sideOfOthers(graph, to, {number, true});
        if (both == 0) return agreement;
        // Seen from the end, left and right are exchanged.
        return isBesideOneFace(graph, number) ? -both : both;
    }
    return sameUpside(graph, Stretch{{number, false}});
}

/// Which edges have one upside. Round an outline that comes back as it was: else the least certain edge told it wrongly.
void findSigns(Graph& graph) {
    std::vector<double> certainty;
    for (size_t i = 0; i < graph.edges.size(); ++i) {
        certainty.push_back(sameUpside(graph, static_cast<int>(i)));
        graph.edges[i].sign = certainty[i] >= 0 ? 1 : -1;
    }
    // The plane of an outline's corner lies across upright walls, and tells nothing of them: what lies before it and behind it does.
    const auto agreementAlong = [&](int number) {
        const Edge& edge = graph.edges[number];
        return std::abs(dot(carried(*edge.curve, graph.vertices[edge.vertices[0]].normal, false),
                            graph.vertices[edge.vertices[1]].normal));
    };
    for (const Vertex& vertex : graph.vertices)
        for (const std::pair<int, bool>& end : vertex.ends) {
            const Stretch stretch = vertex.ends.size() > 2 ? stretchFrom(graph, end) : Stretch();
            if (stretch.size() < 2) continue;
            constexpr double kSure = 0.5;
            const int across = std::ranges::min(stretch, {}, [&](const auto& its) {
                                   return agreementAlong(its.first);
                               }).first;
            if (agreementAlong(across) >= kSure) continue;
            double its = sameUpside(graph, stretch);
            if (std::abs(its) < kSure) continue;
            for (const auto& [edge, isEnd] : stretch) its *= graph.edges[edge].sign;
            if (its < 0) graph.edges[across].sign *= -1;
        }
    std::vector<char> isDone(graph.edges.size());
    for (const Vertex& vertex : graph.vertices) {
        if (vertex.ends.size() != 2 || isDone[vertex.ends[0].first]) continue;
        double product = 1;
        int least = vertex.ends[0].first;
        for (const auto& [edge, isEnd] : ringThrough(graph, vertex)) {
            isDone[edge] = true, product *= graph.edges[edge].sign;
            if (std::abs(certainty[edge]) < std::abs(certainty[least])) least = edge;
        }
        graph.edges[least].sign *= product;
    }
}

/// Whether two ways lean together as above and below a sharp tail: they part across the plane, not in it.
bool hasSharpEdge(const std::vector<Vector>& ways, const Vector& normal) {
    constexpr double kTouch = 0.06, kSharp = 0.5, kAcross = 0.9;
    for (size_t i = 0; i < ways.size(); ++i)
        for (size_t k = 0; k < i; ++k) {
            const Vector apart = ways[i] - ways[k];
            const double length = apart.length();
            if (length > kTouch && length < kSharp && std::abs(dot(apart, normal)) > kAcross * length)
                return true;
        }
    return false;
}

void setPlane(Vertex& vertex, const Vector& normal, const Vector& x) {
    vertex.normal = normal, vertex.x = x, vertex.y = cross(normal, x);
}

}  // namespace

/// Where all curves touch, or one has a kink and no other crosses it, the plane is the one next door.
void Graph::findPlanesNextDoor() {
    std::vector<char> isOpen(vertices.size());
    std::vector<int> open;
    std::vector<Vector> ways(vertices.size());
    for (size_t v = 0; v < vertices.size(); ++v) {
        Vertex& vertex = vertices[v];
        if (vertex.isFixed || vertex.ends.empty()) continue;
        const Vector first = wayFrom(vertex.ends[0]), last = wayFrom(vertex.ends.back());
        constexpr double kTouch = 0.02, kKink = 0.5;
        const bool isKink = vertex.ends.size() == 2 && dot(first, last) < 0;  // else it is a narrow corner
        const double most = isKink ? kKink : kTouch;
        if (std::ranges::any_of(vertex.ends,
                                [&](const auto& end) { return cross(first, wayFrom(end)).length() > most; }))
            continue;
        ways[v] = dot(first, last) < 0 ? unit(first - last) : first;
        if (vertex.around) {
            const Vector& area = vertex.around->normal;
            setPlane(vertex, unit(area - dot(ways[v], area) * ways[v]), ways[v]);
            vertex.misfit = 0;
            continue;
        }
        isOpen[v] = true, open.push_back(static_cast<int>(v));
    }
    while (!open.empty()) {
        std::vector<std::pair<int, Vector>> found;
        for (const int v : open) {
            Vector sum;
            for (const auto& [edge, isEnd] : vertices[v].ends) {
                const int other = edges[edge].vertices[!isEnd];
                if (isOpen[other]) continue;
                const Vector normal = carried(*edges[edge].curve, vertices[other].normal, !isEnd);
                sum += dot(sum, normal) < 0 ? -normal : normal;
            }
            if (sum.length() > 0) found.emplace_back(v, sum);
        }
        if (found.empty()) {  // outlines without corners
            for (const int v : open)
                if (const Vector area = acrossRing(*this, vertices[v]); area.length() > 0)
                    found.emplace_back(v, area);
        }
        if (found.empty()) found.emplace_back(open[0], acrossEdges(*this, vertices[open[0]]));
        for (const auto& [v, normal] : found) {
            Vertex& vertex = vertices[v];
            const Vector across = normal - dot(ways[v], normal) * ways[v];
            if (across.length() > 0) setPlane(vertex, unit(across), ways[v]);
            vertex.misfit = std::asin(std::min(1., std::abs(dot(vertex.normal, wayFrom(vertex.ends[0])))));
            isOpen[v] = false;
        }
        std::erase_if(open, [&](int v) { return !isOpen[v]; });
    }
}

void Graph::findPlanes() {
    for (Vertex& vertex : vertices) vertex.ends.clear();
    for (size_t i = 0; i < edges.size(); ++i) {
        Edge& edge = edges[i];
        for (const int end : {0, 1})
            vertices[edge.vertices[end]].ends.push_back({static_cast<int>(i), end == 1});
        edge.length = 0;
        constexpr int kParts = 10;
        for (int k = 0; k < kParts; ++k)
            edge.length += derivativesAt(*edge.curve, (k + 0.5) / kParts)[1].length() / kParts;
        if (edge.neighbour && edge.feet.empty()) edge.findFeet();
    }
    const auto leaving = [&](const std::pair<int, bool>& end) { return wayFrom(end); };
    for (Vertex& vertex : vertices) {
        if (vertex.isFixed || vertex.ends.empty()) continue;
        Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
        Vector sum;
        std::vector<Vector> ways;
        for (const auto& end : vertex.ends) {
            const Vector way = ways.emplace_back(leaving(end));
            const Eigen::Vector3d w(way[0], way[1], way[2]);
            spread += w * w.transpose(), sum += way;
        }
        const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(spread);
        setPlane(vertex, Vector(axes.eigenvectors().col(0).data()),
                 Vector(axes.eigenvectors().col(2).data()));
        vertex.misfit = 0, vertex.isFolded = false;
        for (const auto& end : vertex.ends)
            vertex.misfit =
                std::max(vertex.misfit, std::asin(std::min(1., std::abs(dot(vertex.normal, leaving(end))))));
        constexpr double kNoPlane = 0.25;  // the curves leave to all sides: the plane lies across their sum
        if (sum.length() > 0.5 && (vertex.misfit > kNoPlane || hasSharpEdge(ways, vertex.normal))) {
            const Vector up = unit(sum);
            setPlane(vertex, up, up.orthogonalVector());
            vertex.isFolded = true;
            if (const auto view = clearerView(*this, vertex))
                setPlane(vertex, *view, view->orthogonalVector());
        }
    }
    findPlanesNextDoor();
    findSigns(*this);
}

}  // namespace curvenet
