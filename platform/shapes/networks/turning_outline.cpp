#include "shapes/networks/turning_outline.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "shapes/networks/field_ends.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {

TurningOutline::TurningOutline(const Graph& graph, std::vector<Side> sides, const Point& start,
                               const Vector& up)
    : m_sides(std::move(sides)), m_start(start), m_up(up) {
    for (const Side& side : m_sides) m_curves.push_back(graph.curveOf(side));
    for (int i = 0; i < static_cast<int>(m_curves.size()); ++i) {
        if (!m_curves[i]) return;
        std::vector<double> cuts{0};
        for (const Crossing& its : breaksOf(*m_curves[i])) cuts.push_back(its.share);
        cuts.push_back(1);
        for (size_t k = 0; k + 1 < cuts.size(); ++k)
            if (cuts[k + 1] > cuts[k] && !add(i, cuts[k], cuts[k + 1])) return;
    }
    m_isUsable = true;
}
Vector TurningOutline::startWay() const {
    return isPoint() ? Vector() : unit(wayAt(m_pieces[0], m_pieces[0].from));
}
void TurningOutline::turnBy(double angle) {
    for (Piece& its : m_pieces) its.first += angle, its.last += angle;
}
void TurningOutline::addAngles(std::vector<double>& angles) const {
    for (const Piece& its : m_pieces) angles.insert(angles.end(), {its.first, its.last});
}
std::vector<std::array<double, 2>> TurningOutline::corners() const {
    std::vector<std::array<double, 2>> corners;
    for (size_t i = 1; i < m_pieces.size(); ++i)
        if (m_pieces[i].side != m_pieces[i - 1].side)
            corners.push_back({m_pieces[i - 1].last, m_pieces[i].first});
    return corners;
}
double TurningOutline::placeBeside(const std::array<double, 2>& corner) const {
    constexpr int kSteps = 32;  // of each piece
    double mean = 0;
    for (const Piece& its : m_pieces)
        for (int k = 0; k < kSteps; ++k) {
            const double angle = angleAt(its, std::lerp(its.from, its.to, (k + 0.5) / kSteps)),
                         passed = (angle - corner[0]) / std::max(kSameWay, corner[1] - corner[0]);
            mean += (its.to - its.from) / kSteps * (1 - std::clamp(passed, 0., 1.));
        }
    const double halfway = (corner[0] + corner[1]) / 2,
                 place = std::clamp(mean, before(halfway).share, behind(halfway).share);
    return std::clamp(place, mean / 2, (1 + mean) / 2);
}
Point TurningOutline::at(const Place& place) const {
    return isPoint() ? m_start : Point(derivativesAt(*m_curves[place.side], place.share)[0]);
}
Vector TurningOutline::slopeAt(const Place& place, nurbs::Side side) const {
    return isPoint() ? Vector() : derivativesAt(*m_curves[place.side], place.share, side)[1];
}
TurningOutline::Place TurningOutline::before(double angle) const {
    for (const Piece& its : m_pieces) {
        if (angle <= its.first + kSameWay) return {its.side, its.from};
        if (angle <= its.last + kSameWay) return within(its, angle);
    }
    return isPoint() ? Place() : Place{m_pieces.back().side, m_pieces.back().to};
}
TurningOutline::Place TurningOutline::behind(double angle) const {
    for (auto its = m_pieces.rbegin(); its != m_pieces.rend(); ++its) {
        if (angle >= its->last - kSameWay) return {its->side, its->to};
        if (angle >= its->first - kSameWay) return within(*its, angle);
    }
    return isPoint() ? Place() : Place{m_pieces[0].side, m_pieces[0].from};
}
Vector TurningOutline::wayAt(const Piece& its, double share) const {
    const nurbs::Side side = share < its.to ? nurbs::Side::Right : nurbs::Side::Left;
    return derivativesAt(*m_curves[its.side], share, side)[1];
}
double TurningOutline::angleBetween(const Vector& one, const Vector& other) const {
    return std::atan2(dot(m_up, cross(one, other)), dot(one, other));
}
bool TurningOutline::add(int side, double from, double to) {
    constexpr int kSteps = 8;
    Piece its{side, from, to, 0, 0};
    Vector way = wayAt(its, from);
    if (!m_pieces.empty()) {
        const Piece& before = m_pieces.back();
        its.first = before.last + angleBetween(wayAt(before, before.to), way);
        if (its.first < before.last - kSameWay) return false;
    }
    its.last = its.first;
    for (int k = 1; k <= kSteps; ++k) {
        const Vector next = wayAt(its, std::lerp(from, to, double(k) / kSteps));
        const double turn = angleBetween(way, next);
        if (turn < -kSameWay / kSteps) return false;
        its.last += turn, way = next;
    }
    if (!m_pieces.empty()) {
        Piece& before = m_pieces.back();
        const bool isCorner = its.first - before.last > kSameWay;
        if (before.side == side && !isCorner && before.isStraight() == its.isStraight()) {
            before.to = to, before.last = its.last;
            return true;
        }
    }
    m_pieces.push_back(its);
    return true;
}
TurningOutline::Place TurningOutline::within(const Piece& its, double angle) const {
    if (angle <= its.first + kSameWay) return {its.side, its.from};
    if (angle >= its.last - kSameWay) return {its.side, its.to};
    constexpr int kHalvings = 40;
    double low = its.from, high = its.to;
    for (int k = 0; k < kHalvings; ++k) {
        const double middle = (low + high) / 2;
        (angleAt(its, middle) < angle ? low : high) = middle;
    }
    return {its.side, (low + high) / 2};
}
double TurningOutline::angleAt(const Piece& its, double share) const {
    const double turn = angleBetween(wayAt(its, its.from), wayAt(its, share));
    return its.first + (turn < -kSameWay ? turn + 2 * std::numbers::pi : turn);
}

EvenTurn::EvenTurn(const TurningOutline& outline, const Stretch& its, double from, double to)
    : m_outline(outline), m_side(its.from.side) {
    const double last = its.isPlace ? its.from.share : its.to.share;  // a corner may end the next side, too
    for (int k = 0; k <= kSteps; ++k) {
        const double t = double(k) / kSteps;
        const bool isInside = to > from && k > 0 && k < kSteps;
        m_shares[k] =
            isInside ? outline.before(std::lerp(from, to, t)).share : std::lerp(its.from.share, last, t);
    }
}
Point EvenTurn::at(double t) const {
    const int k = std::clamp(static_cast<int>(t * kSteps), 0, kSteps - 1);
    const Cubic cubic(t * kSteps - k);
    return m_outline.at({m_side, cubic.value[0] * m_shares[k] + cubic.value[1] * slopeAt(k) +
                                     cubic.value[2] * m_shares[k + 1] + cubic.value[3] * slopeAt(k + 1)});
}
Vector EvenTurn::slope(bool atEnd) const {
    const int k = atEnd ? kSteps : 0;
    return kSteps * slopeAt(k) *
           m_outline.slopeAt({m_side, m_shares[k]}, atEnd ? nurbs::Side::Left : nurbs::Side::Right);
}
double EvenTurn::slopeAt(int k) const {
    if (k == 0) return (4 * m_shares[1] - 3 * m_shares[0] - m_shares[2]) / 2;
    if (k == kSteps) return (m_shares[k - 2] + 3 * m_shares[k] - 4 * m_shares[k - 1]) / 2;
    return (m_shares[k + 1] - m_shares[k - 1]) / 2;
}

PacedPassage::PacedPassage(const TurningOutline& outline, const Stretch& its,
                           const std::array<double, 2>& speeds)
    : m_outline(outline),
      m_side(its.from.side),
      m_ends{its.from.share, its.isPlace ? its.from.share : its.to.share} {
    for (const int end : {0, 1}) m_slopes[end] = speeds[end] / wayAt(end).length();
}
Point PacedPassage::at(double t) const {
    const Cubic cubic(t);
    return m_outline.at({m_side, cubic.value[0] * m_ends[0] + cubic.value[1] * m_slopes[0] +
                                     cubic.value[2] * m_ends[1] + cubic.value[3] * m_slopes[1]});
}
Vector PacedPassage::wayAt(bool atEnd) const {
    return m_outline.slopeAt({m_side, m_ends[atEnd]}, atEnd ? nurbs::Side::Left : nurbs::Side::Right);
}

}  // namespace curvenet
