#include "shapes/fillets/ball_paths.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "shapes/fillets/ball_search.h"
#include "shapes/fillets/guided_balls.h"
#include "shapes/fillets/ring_start.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// What a path knows near a place, on the same side of all changes, so that feet lie on the right faces.
class StopsAround {
 public:
    StopsAround(const BallPath& path, double way) : m_way(way) {
        double from = -HUGE_VAL, to = HUGE_VAL, away = HUGE_VAL;
        const auto change = std::ranges::upper_bound(path.changes, way, {}, &BallPath::Change::way);
        if (change != path.changes.begin()) {
            const BallPath::Change& last = *(change - 1);
            from = last.way, m_nearest = &last.after, away = way - from;
        }
        if (change != path.changes.end()) {
            to = change->way;
            if (to - way < away) m_nearest = &change->before, away = to - way;
        }
        const auto next = std::ranges::lower_bound(path.stops, way, {}, &BallPath::Stop::way);
        const auto eachBeside = [&](int most, const auto& visit) {
            for (auto stop = next - std::min<ptrdiff_t>(next - path.stops.begin(), most);
                 stop != path.stops.end() && stop - next < most; ++stop)
                if (stop->way > from && stop->way < to) visit(*stop);
        };
        eachBeside(3, [&](const BallPath::Stop& stop) {
            if (std::abs(stop.way - way) < away) away = std::abs(stop.way - way), m_nearest = &stop.contact;
        });
        if (!m_nearest) return;
        eachBeside(2, [&](const BallPath::Stop& stop) {
            if (std::ranges::equal(stop.contact.faces, m_nearest->faces)) m_stops[m_count++] = &stop;
        });
    }

    /// Null where there is none.
    const BallContact* nearest() const { return m_nearest; }
    /// On the same faces as that one.
    std::span<const BallPath::Stop* const> stops() const { return {m_stops.data(), m_count}; }
    bool areOnBothSides() const {
        return m_count > 1 && m_way >= m_stops[0]->way && m_way <= m_stops[m_count - 1]->way;
    }
    /// On the cubic through them, which is so near that one step is left to do.
    BallContact between() const {
        BallContact ball = *m_nearest;
        for (auto& uv : ball.uv) std::ranges::fill(uv, 0);
        for (const BallPath::Stop* const stop : stops()) {
            double share = 1;
            for (const BallPath::Stop* const other : stops())
                if (other != stop) share *= (m_way - other->way) / (stop->way - other->way);
            for (int c = 0; c < 6; ++c) ball.uv[c / 2][c % 2] += share * stop->contact.uv[c / 2][c % 2];
        }
        return ball;
    }

 private:
    const double m_way;
    const BallContact* m_nearest = nullptr;
    std::array<const BallPath::Stop*, 4> m_stops = {};
    size_t m_count = 0;
};

/// The ball that rolls along the path comes by there. Between its stops the path may leave their curve by more than a small ball's width,
/// as where a straight wall passes to a round one.
bool isOn(const BallTask& task, const BallPath& path, const BallContact& contact) {
    const double size = contact.width();
    constexpr double kSame = 0.05, kMostBeside = 0.1;  // of its width, and of the step between both stops
    const auto isBeside = [&](const Point& at, const Vector& ahead) {
        const Vector off = contact.middle - at;
        return (off - dot(off, ahead) * ahead).length() < kSame * size;
    };
    for (size_t i = 1; i < path.stops.size(); ++i) {
        const Point& from = path.stops[i - 1].contact.middle;
        const Vector step = path.stops[i].contact.middle - from;
        const double length = step.length();
        if (!(length > 0)) continue;
        const double along = dot(contact.middle - from, step) / length;
        if (along < -1e-3 * size || along > length + 1e-3 * size) continue;
        const double way = path.stops[i - 1].way + along;
        const CrossPlane plane = path.planeAt(way);
        if (isBeside(plane.at, plane.normal)) return true;
        BallContact there;
        if (distance(plane.at, contact.middle) < kMostBeside * length && path.contactAt(task, way, there) &&
            isBeside(there.middle, there.ahead))
            return true;
    }
    return false;
}

/// Wherever the search has met it.
BallPath fromItsStart(const BallTask& task, BallPath path) {
    const auto start = path.isClosed ? MS_start_of_ring(task, path) : std::nullopt;
    if (!start) return path;
    BallPath ring = MS_ball_path_through(task, *start);
    return ring.isClosed ? ring : path;
}

/// A side turns back there, as a wall does whose direction lies along its line: what a foot may be off turns the normal. The ball would roll
/// along that as along an edge, and nobody would find its feet again.
bool restsOnFold(const BallTask& task, const BallContact& ball) {
    constexpr double kExact = 1e-9, kMostTurn = 1e-3;  // of the radius; in radians
    return std::any_of(ball.feet, ball.feet + task.sides(), [&](const Foot& foot) {
        const Vector along = foot.du / foot.du.length();
        const double bend = foot.bendAlong(along) + foot.bendAlong(cross(foot.normal, along));
        return kExact * ball.radius * std::abs(bend) > kMostTurn;
    });
}

void addRolled(const BallTask& even, const BallContact& start, bool isFound, double mostGap,
               std::vector<BallPath>& rolled) {
    if (restsOnFold(even, start) ||
        std::ranges::any_of(rolled, [&](const BallPath& path) { return isOn(even, path, start); }))
        return;
    BallPath path = MS_ball_path_through(even, start, mostGap);
    if (path.stops.size() < 2) return;
    if (isFound) path = fromItsStart(even, std::move(path));
    // From a crumb behind a gap a ball comes to what others have left for its border.
    std::erase_if(rolled, [&](const BallPath& other) {
        return isOn(even, path, other.stops[other.stops.size() / 2].contact);
    });
    rolled.push_back(std::move(path));
}

/// Of the law in its middle, or of half of what is beside that where it leaves next to nothing there.
double sizeToRoll(const BallTask& task) {
    const double size = task.sizeAt(0.5), beside = std::max(task.sizeAt(0.25), task.sizeAt(0.75));
    return size < 0.1 * beside ? 0.5 * beside : size;
}

/// A law runs along the path, which is known only when a ball has rolled, or one of half its size and so on where it has no room.
/// `isFound`: by a search, so that nothing else tells where a path begins and ends.
template <class Starts>
std::vector<BallPath> pathsFrom(const BallTask& task, bool isFound, const Starts& startsOf) {
    std::vector<BallPath> rolled;
    if (!(task.radius > 0) || !std::isfinite(task.radius)) return rolled;
    constexpr int kMostTries = 6;
    // A law runs over the gaps between its fillets. Along an edge, what lies behind a rib is another edge's.
    const double mostGap = task.law ? HUGE_VAL : isFound ? 1 : 0.25;
    double size = sizeToRoll(task);
    for (int i = 0; i < (task.law ? kMostTries : 1) && rolled.empty(); ++i, size /= 2) {
        const BallTask even = task.ofSize(task.radius * size, task.width * size);
        for (const BallContact& start : startsOf(even)) addRolled(even, start, isFound, mostGap, rolled);
    }
    return task.law ? MS_guided_balls(task, std::move(rolled), isFound) : rolled;
}

}  // namespace

double BallPath::shareAt(double way) const {
    if (guide) return guide->shareAt(way);
    return lawEnds ? (way - (*lawEnds)[0]) / ((*lawEnds)[1] - (*lawEnds)[0]) : way / length();
}

double BallPath::wayAt(double share) const {
    if (guide) return guide->wayAt(share);
    return lawEnds ? std::lerp((*lawEnds)[0], (*lawEnds)[1], share) : share * length();
}

double BallPath::onPath(double way) const {
    if (!isClosed || (way >= from() && way <= to())) return way;
    const double round = to() - from();
    return way - round * std::floor((way - from()) / round);
}

CrossPlane BallPath::planeAt(double way) const {
    if (guide) return guide->planeAt(way);
    const auto after = std::upper_bound(stops.begin() + 1, stops.end() - 1, way,
                                        [](double w, const Stop& stop) { return w < stop.way; });
    const BallContact &a = (after - 1)->contact, &b = after->contact;
    const double step = after->way - (after - 1)->way;
    return planeBetween({a.middle, a.ahead}, {b.middle, b.ahead}, step, (way - (after - 1)->way) / step);
}

void BallPath::addChange(double way, const BallContact& before, const BallContact& after) {
    double angle = 0;  // a foot that isn't there has no normal
    for (const int i : {0, 1, 2})
        angle = std::max(angle, cross(before.feet[i].normal, after.feet[i].normal).length());
    changes.push_back({way, angle, before, after});
}

bool BallPath::contactAt(const BallTask& task, double way, BallContact& contact) const {
    const StopsAround around(*this, way);
    if (!around.nearest()) return false;
    const auto settlesFrom = [&](const BallContact& start) {
        contact = start;
        return task.settle(planeAt(way), shareAt(way), contact);
    };
    if (!around.areOnBothSides()) return settlesFrom(*around.nearest());
    const auto isBeside = [&](const Stop* stop) {
        return distance(contact.middle, stop->contact.middle) <=
               2 * std::abs(way - stop->way) + 0.01 * contact.radius;
    };
    const BallContact guess = around.between();
    for (const bool isAnywhere : {false, true}) {  // the plane may cut the path in other places, too
        const auto isFoundFrom = [&](const BallContact& start) {
            return settlesFrom(start) && (isAnywhere || std::ranges::all_of(around.stops(), isBeside));
        };
        // Beside a bend, a long step between short ones sends the cubic far off.
        if (isFoundFrom(guess) ||
            std::ranges::any_of(around.stops(), [&](const Stop* stop) { return isFoundFrom(stop->contact); }))
            return true;
    }
    return false;
}

std::vector<BallPath> MS_ball_paths(const BallTask& task) {
    return pathsFrom(task, true, [](const BallTask& even) { return MS_find_balls(even); });
}

std::vector<BallPath> MS_ball_paths_from(const BallTask& task, const Point& start) {
    // The law belongs to an edge, as far as that goes.
    return pathsFrom(task, false, [&](const BallTask& even) {
        const auto contact = MS_ball_near(even, start);
        return contact ? std::vector{*contact} : std::vector<BallContact>();
    });
}

ContactWay MS_contact_way(const BallTask& task, const BallPath& path, int side) {
    ContactWay way;
    way.at = [&task, &path, side](double t) -> std::optional<FacePlace> {
        BallContact contact;
        if (!path.contactAt(task, path.onPath(t), contact)) return std::nullopt;
        return FacePlace{contact.faces[side], {contact.uv[side][0], contact.uv[side][1]}};
    };
    way.surface = [&task, side](int face) { return task.side(side)[face].surface; };
    way.from = path.from(), way.to = path.to();
    way.passes.emplace();
    for (const int round : {0, 1})
        for (const BallPath::Change& change : path.changes)
            if (change.before.faces[side] != change.after.faces[side] && (round == 0 || path.isClosed))
                way.passes->push_back(change.way + round * (path.to() - path.from()));
    return way;
}
