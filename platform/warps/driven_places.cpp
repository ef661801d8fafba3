/*
 * Gathers pairs of places, where something rests and where it goes, so that `rest` and `goals`
 * match index by index. `addPairs` first makes rings run alike, then takes one rotation from all
 * pairs together, and last adds the places and, for curves, others close beside them that tell how
 * space turns around the curve. `samples` counts what `add` takes, not the places beside.
 */
#include "warps/driven_places.h"

#include <algorithm>
#include <cmath>

#include "base/linear/shapes.h"
#include "warps/drivers.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

// The chord between both neighbours, not normalized; at an end, the one to the sole neighbour. A
// single place gives zero. The list must not be empty, or size() - 1 would wrap around.
Vector directionAt(const std::vector<Point>& places, size_t i) {
    return places[std::min(i + 1, places.size() - 1)] - places[i > 0 ? i - 1 : 0];
}

/// The shortest turn between two directions.
Vector turned(const Vector& v, Vector from, Vector to) {
    if (!from.normalize() || !to.normalize()) return v;
    Vector axis = cross(from, to);
    const double sine = axis.length(), cosine = dot(from, to);
    // Parallel directions need no turn, and opposite ones leave the axis open; both would divide
    // by zero below.
    if (!(sine > 0)) return v;
    axis /= sine;
    return v * cosine + cross(axis, v) * sine + axis * (dot(axis, v) * (1 - cosine));
}

/// Goals in the order in which they lie nearest to their sources: two rings may begin anywhere and run either way.
std::vector<Point> matched(const std::vector<Point>& sources, const std::vector<Point>& goals) {
    const auto count = static_cast<long>(goals.size());
    double least = HUGE_VAL;
    std::vector<Point> best = goals;
    for (long start = 0; start < count; ++start)
        for (const long step : {-1, 1}) {
            std::vector<Point> order;
            double sum = 0;
            // An order is given up once its sum reaches the least, so a list cut short is never
            // taken. There must be at least as many sources as goals.
            for (long i = 0; i < count && sum < least; ++i) {
                // Adding `count` keeps the index from going negative: of 4 goals, start 0 and step
                // -1 at i = 3 give (0 - 3 + 4) % 4 = 1.
                order.push_back(goals[(start + step * i + count) % count]);
                sum += distance2(sources[i], order.back());
            }
            if (sum < least) least = sum, best = std::move(order);
        }
    return best;
}

void matchRings(std::vector<Point>& sources, std::vector<Point>& goals) {
    qxLinear::Range3d box;
    for (const Point& place : sources) box.include(place);
    constexpr double kClosed = 1e-6;
    const double gap = kClosed * (box.max() - box.min()).length();
    const auto isClosed = [=](const std::vector<Point>& places) {
        return places.size() > 2 && distance(places.front(), places.back()) < gap;
    };
    const bool isRing = isClosed(sources), leadsToRing = isClosed(goals);
    // The repeated end must go before matching, or a shifted start would leave it amid the ring.
    // It goes from both or neither, which keeps the lists equally long.
    if (isRing && leadsToRing) sources.pop_back(), goals.pop_back();
    if (isRing || leadsToRing) goals = matched(sources, goals);
}

}  // namespace

namespace qxWarp {

void DrivenPlaces::add(const std::vector<Point>& from, const std::vector<Point>& to) {
    rest.insert(rest.end(), from.begin(), from.end());
    goals.insert(goals.end(), to.begin(), to.end());
    samples += from.size();
}

void DrivenPlaces::addBeside(const std::vector<Point>& from, const std::vector<Point>& to, double distance,
                             const qxLinear::AffineMatrix& turn, const std::vector<Neighbour>& neighbours) {
    for (size_t i = 0; i < from.size(); ++i) {
        // On both sides, or space would be calmer on one of them; so every other place is enough.
        if (i % 2 != 0 && i + 1 < from.size()) continue;
        const Vector along = directionAt(from, i), now = directionAt(to, i);
        const auto tellsOtherwise = [&](const Neighbour& other) {
            constexpr double kAcross = 0.7, kOtherwise = 0.01;  // a cosine, and an angle
            const Vector way = other.rest - from[i];
            const double cosine = dot(way, along), way2 = way.length2();
            // Neighbours out of reach don't count, nor those less than about 45 degrees off the
            // curve's direction, as they say little about what happens across it.
            if (way2 > other.reach * other.reach ||
                cosine * cosine > kAcross * kAcross * along.length2() * way2)
                return false;
            // How far the neighbour's goal is from where the curve's own turn would carry it; more
            // than a hundredth of its distance rules out places beside this one.
            const Vector off = other.goal - to[i] - turned(way * turn, along * turn, now);
            return off.length2() > kOtherwise * kOtherwise * way2;
        };
        if (std::ranges::any_of(neighbours, tellsOtherwise)) continue;
        Vector x = along.length2() > 0 ? along.orthogonalVector() : Vector(1, 0, 0), y = cross(along, x);
        if (!y.normalize()) y = Vector(0, 1, 0);
        for (const Vector& side : {x, -x, y, -y}) {
            rest.push_back(from[i] + side * distance);
            goals.push_back(to[i] + turned(side * turn, along * turn, now) * distance);
        }
        // Without a direction, four places would leave z open, so two more make it six.
        if (along.length2() > 0) continue;
        for (const Vector& side : {Vector(0, 0, distance), Vector(0, 0, -distance)})
            rest.push_back(from[i] + side), goals.push_back(to[i] + side * turn);
    }
}

void DrivenPlaces::addPairs(std::vector<DrivenPair> pairs, double beside) {
    DrivenPlaces all;
    for (DrivenPair& pair : pairs) {
        if (pair.isCurve) matchRings(pair.rest, pair.goals);
        all.add(pair.rest, pair.goals);
    }
    const bool isAnyHeld = std::ranges::any_of(pairs, &DrivenPair::isHeld);
    // Rings have to be matched by now, as wrongly paired places would spoil the rotation. One held
    // pair is enough to do without it.
    const qxLinear::AffineMatrix turn = isAnyHeld ? qxLinear::AffineMatrix() : turnOf(all.rest, all.goals);
    for (const DrivenPair& pair : pairs) {
        add(pair.rest, pair.goals);
        if (pair.isCurve) addBeside(pair.rest, pair.goals, beside, turn);
    }
}

qxLinear::AffineMatrix turnOf(const std::vector<Point>& from, const std::vector<Point>& to) {
    constexpr double kStraight = 1e-3;
    if (from.empty() || from.size() != to.size()) return {};
    const auto distanceTo = [](const Point& place) {
        return [&](const Point& each) { return distance2(place, each); };
    };
    const Point end = *std::ranges::max_element(from, {}, distanceTo(from[0]));
    const Vector along = *std::ranges::max_element(from, {}, distanceTo(end)) - end;
    const bool isInLine = std::ranges::all_of(from, [&](const Point& place) {
        // Divided by the length of `along`, the cross product is the distance from the line: at a
        // length of 10, up to 0.01 counts as straight. Places in line leave the turn about that
        // line undetermined.
        return cross(along, place - end).length() <= kStraight * along.length2();
    });
    if (isInLine) return {};
    qxLinear::AffineMatrix turn = nearestRigid(from, to);
    turn.setTranslation({0, 0, 0});
    return turn;
}

}  // namespace qxWarp
