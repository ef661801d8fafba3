#include "shapes/fillets/guided_balls.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <memory>
#include <utility>

#include "shapes/fillets/last_good.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Balls in the planes of a guide, wherever they fit.
class GuidedBall {
 public:
    GuidedBall(const BallTask& task, std::shared_ptr<const BallPath> guide)
        : m_task(task), m_guide(std::move(guide)), m_length(m_guide->length()) {}

    std::vector<BallPath> run() const {
        const double step = m_length / kParts;
        std::vector<BallPath> paths;
        BallContact last;
        bool isOpen = false;
        for (int i = 0; i <= kParts; ++i) {
            const double way = i == kParts ? m_length : i * step, before = way - step;
            BallContact here = last;
            const bool fits = (isOpen && reach(way, here)) || start(way, here);
            if (fits && isOpen)
                goOn(paths.back(), last, before, here, way);
            else if (fits)
                paths.push_back(begun(before, here, way));
            else if (isOpen)
                end(paths.back(), last, before, way);
            isOpen = fits, last = here;
        }
        passHoles(paths);
        for (BallPath& path : paths)
            for (const bool atEnd : {false, true})
                if (!path.endsAtHole[atEnd]) endCalmly(path, atEnd);
        std::erase_if(paths, [](const BallPath& path) { return path.stops.size() < 2; });
        if (paths.size() == 1) paths[0].isClosed = comesRound(paths[0]);
        return paths;
    }

    /// Where a ball of the task's size, which has no law here, leaves its sides at that end of the guide, before it or behind it. The
    /// guide's own end where it has no room there.
    double leavesAt(bool atEnd) const {
        const BallPath::Stop& last = atEnd ? m_guide->stops.back() : m_guide->stops.front();
        const double out = atEnd ? 1 : -1;
        BallTask beyond = m_task;
        constexpr double kFar = 4;
        beyond.runsOn = kFar * std::max(m_task.radius, last.contact.radius);
        BallContact there;
        if (!GuidedBall(beyond, m_guide).start(last.way, there)) return last.way;
        double aside = 0;
        for (const int i : {0, 1})
            aside = std::max(aside, distance(there.feet[i].at, last.contact.feet[i].at));
        const double most = std::min(kMostLean * aside, m_length / 4), exact = 1e-8 * m_length;
        const auto fits = [&](double way) {
            BallContact ball = there;
            return beyond.place(m_guide->planeAt(way), 0, ball) != BallStep::End && beyond.isInside(ball);
        };
        const bool isOn = fits(last.way);
        const double other = last.way + (isOn ? out : -out) * most;
        if (most < exact || fits(other) == isOn) return last.way;
        const double border =
            isOn ? lastGood(last.way, other, exact, fits) : lastGood(other, last.way, exact, fits);
        if (!isOn && !isAtEnd(border, out, last.contact, there)) return last.way;
        return border - out * exact;  // so that it is on its sides there, whatever rounding does
    }

    /// The same where the guide itself goes on beyond them.
    double leavesWithin(bool atEnd) const {
        const auto fits = [&](double way) {
            BallContact ball;
            return start(way, ball) && m_task.isInside(ball);
        };
        const double end = atEnd ? m_length : 0;
        double out = end;
        for (int i = 0; i <= kParts; ++i) {
            const double way = std::lerp(end, m_length - end, double(i) / kParts);
            if (fits(way)) return i == 0 ? end : lastGood(way, out, 1e-8 * m_length, fits);
            out = way;
        }
        return end;
    }

 private:
    static constexpr int kParts = 200;
    static constexpr double kMostLean = 1.25;  ///< of an end, along the way by across it

    /// The first ball that fits, and the border between it and the place before, where none did.
    BallPath begun(double before, const BallContact& here, double way) const {
        BallPath path;
        path.guide = m_guide;
        BallContact first = here;
        const double at = way > 0 ? border(way, before, first) : way;
        if (at < way) path.stops.push_back({at, first});
        path.stops.push_back({way, here});
        return path;
    }
    void goOn(BallPath& path, const BallContact& last, double before, BallContact& here, double way) const {
        passOver(last, before, way, here);
        if (here.faces[0] != last.faces[0] || here.faces[1] != last.faces[1])
            addChange(path, last, here, before, way);
        path.stops.push_back({way, here});
    }
    void end(BallPath& path, BallContact last, double before, double way) const {
        const double at = border(before, way, last);
        if (at > before) path.stops.push_back({at, last});
    }
    bool comesRound(const BallPath& path) const {
        return m_guide->isClosed && path.from() == 0 && path.to() == m_length &&
               distance(path.stops.front().contact.middle, path.stops.back().contact.middle) <
                   1e-6 * m_length;
    }

    /// Whether a ball leaves its sides over their end there. Else they are too narrow for it, though they go on.
    bool isAtEnd(double way, double out, const BallContact& guides, BallContact ball) const {
        if (!m_task.settle(m_guide->planeAt(way), 0, ball)) return false;
        for (const int i : {0, 1}) {
            const Foot& foot = ball.feet[i];
            Vector aside = guides.feet[i].at - foot.at;
            aside -= dot(aside, ball.ahead) * ball.ahead;
            if (!aside.normalize()) continue;
            constexpr double kStep = 1e-3;  // of the radius
            const Vector step = kStep * ball.radius * (aside + out * kMostLean * ball.ahead);
            const auto by = foot.along(step - dot(step, foot.normal) * foot.normal);
            const double uv[] = {ball.uv[i][0] + by[0], ball.uv[i][1] + by[1]};
            if (m_task.side(i).beyond(ball.faces[i], uv, foot, ball.ahead) > 0) return true;
        }
        return false;
    }

    /// From a ball of another size, in steps.
    bool reach(double way, BallContact& contact) const {
        const double wanted = m_task.sizeAt(m_guide->shareAt(way)), before = contact.radius;
        if (!(wanted > 0)) return false;
        const double goal = m_task.width > 0 ? before : wanted * m_task.radius;
        double done = 0, step = 1;
        while (done < 1) {
            const double next = std::min(1., done + step);
            const BallTask task =
                m_task.ofSize(std::lerp(before, goal, next), next == 1 ? wanted * m_task.width : 0);
            BallContact there = contact;
            const BallStep went = task.place(m_guide->planeAt(way), 0, there);
            const double leap = 0.5 * std::max(there.radius, contact.radius) + 0.1 * m_length;
            if (went == BallStep::End || distance(there.middle, contact.middle) > leap) {
                step /= 2;
                if (step < 1. / 256) return false;
                continue;
            }
            contact = there, done = next;
        }
        return true;
    }
    bool start(double way, BallContact& contact) const {
        const auto away = [way](const BallPath::Stop& stop) { return std::abs(stop.way - way); };
        const BallContact nearest = std::ranges::min_element(m_guide->stops, {}, away)->contact;
        contact = nearest;
        if (reach(way, contact)) return true;
        // On a straight way that stop may be far off: the guide's own ball rolls on from there first.
        const CrossPlane plane = m_guide->planeAt(way);
        contact = nearest;
        return m_task.ofSize(nearest.radius, 0).settle(plane, 0, contact) &&
               distance(contact.middle, plane.at) < 0.5 * nearest.radius && reach(way, contact);
    }
    /// A ball that may run on beyond the last face has done so beside another one: from the border it finds that.
    void passOver(const BallContact& last, double from, double to, BallContact& here) const {
        if (!(m_task.runsOn > 0) || !m_task.isInside(last) || m_task.isInside(here)) return;
        const double way = lastGood(from, to, 1e-9 * m_length, [&](double middle) {
            BallContact there = last;
            return reach(middle, there) && std::ranges::equal(there.faces, last.faces) &&
                   m_task.isInside(there);
        });
        const double behind = way + 1e-5 * last.width();
        BallContact there = last;
        if (behind < to && reach(behind, there) && !std::ranges::equal(there.faces, last.faces) &&
            reach(to, there))
            here = there;
    }
    /// Balls between both places, on the surfaces that trims have taken there. None where anything else ends the first path.
    std::vector<BallPath::Stop> overHole(const BallPath::Stop& from, const BallPath::Stop& to) const {
        constexpr int kSteps = 16;
        constexpr double kSame = 0.05;  // of its width
        std::vector<BallPath::Stop> stops;
        BallContact ball = from.contact;
        for (int i = 1; i <= kSteps; ++i) {
            const double way = std::lerp(from.way, to.way, double(i) / kSteps);
            if (!m_task.settle(m_guide->planeAt(way), m_guide->shareAt(way), ball) || !m_task.hasRoom(ball) ||
                !m_task.isOnSurfaces(ball))
                return {};
            if (i < kSteps) stops.push_back({way, ball});
        }
        const bool isThere = std::ranges::equal(ball.faces, to.contact.faces) &&
                             distance(ball.middle, to.contact.middle) < kSame * ball.width();
        return isThere ? stops : std::vector<BallPath::Stop>();
    }
    /// As balls of one size do: over those that are no longer than the fillet is wide.
    void passHoles(std::vector<BallPath>& paths) const {
        for (size_t i = 1; i < paths.size();) {
            BallPath &before = paths[i - 1], &behind = paths[i];
            const BallPath::Stop &from = before.stops.back(), &to = behind.stops.front();
            const std::vector<BallPath::Stop> between = overHole(from, to);
            const bool isPassed = !between.empty() && distance(from.contact.middle, to.contact.middle) <=
                                                          between[between.size() / 2].contact.width();
            if (!isPassed) {
                before.endsAtHole[1] = behind.endsAtHole[0] = !between.empty();
                ++i;
                continue;
            }
            std::ranges::copy(between, std::back_inserter(before.stops));
            std::ranges::move(behind.stops, std::back_inserter(before.stops));
            std::ranges::move(behind.changes, std::back_inserter(before.changes));
            paths.erase(paths.begin() + i);
        }
    }
    /// Where a ball has grown as far as its sides let it, its feet have run off ever faster, as a root does. No line follows them to
    /// the end, so the path stops a little before it.
    void endCalmly(BallPath& path, bool atEnd) const {
        auto& stops = path.stops;
        const double end = atEnd ? path.to() : path.from();
        if (stops.size() < 4 || end == (atEnd ? m_length : 0)) return;
        const double least = m_length / kParts / 2;
        size_t back = 1;
        const auto stop = [&](size_t i) { return atEnd ? stops.end() - 1 - i : stops.begin() + i; };
        while (std::abs(stop(back)->way - end) < least && back + 2 < stops.size()) ++back;
        BallContact there = stop(back)->contact;
        constexpr double kQuarter = 0.25,
                         kMostInQuarter = 0.4;  // of the way that feet take; a root takes half of it
        if (!reach(std::lerp(end, stop(back)->way, kQuarter), there)) return;
        for (const int i : {0, 1}) {
            const Point& last = stop(0)->contact.feet[i].at;
            if (distance(there.feet[i].at, last) >
                kMostInQuarter * distance(stop(back)->contact.feet[i].at, last)) {
                atEnd ? stops.erase(stops.end() - back, stops.end())
                      : stops.erase(stops.begin(), stops.begin() + back);
                return;
            }
        }
    }
    double border(double good, double bad, BallContact& contact) const {
        return lastGood(good, bad, 1e-8 * m_length, [&](double middle) {
            BallContact there = contact;
            if (!reach(middle, there)) return false;
            contact = there;
            return true;
        });
    }
    void addChange(BallPath& path, const BallContact& last, const BallContact& next, double from,
                   double to) const {
        const auto at = [&](double way, BallContact& contact) {
            return m_task.settle(m_guide->planeAt(way), m_guide->shareAt(way), contact);
        };
        const double way = lastGood(from, to, 1e-9 * m_length, [&](double middle) {
            BallContact there = last;
            return at(middle, there) && m_task.isInside(there);
        });
        BallContact before = last, after = next;
        if (at(way, before) && at(way, after)) path.addChange(way, before, after);
    }

    const BallTask& m_task;
    const std::shared_ptr<const BallPath> m_guide;
    const double m_length;
};

/// Where a foot passes from a round face to a flat one the way turns at once. There planes across it would turn so fast that a ball of
/// another size had to roll back for them: they get room.
BallPath asGuide(BallPath path) {
    constexpr double kRoom = 0.2, kStraight = 0.995;  // of the ball's width; the cosine of 0.1 rad
    std::vector<BallPath::Stop> stops{path.stops.front()};
    for (size_t i = 1; i < path.stops.size(); ++i) {
        const BallPath::Stop& stop = path.stops[i];
        const bool isLast = i + 1 == path.stops.size();
        const auto isBeside = [&](const BallPath::Stop& other) {
            return stop.way - other.way < kRoom * stop.contact.width() &&
                   dot(stop.contact.ahead, other.contact.ahead) > kStraight;
        };
        while (isLast && stops.size() > 1 && isBeside(stops.back())) stops.pop_back();
        if (isLast || !isBeside(stops.back())) stops.push_back(stop);
    }
    path.stops = std::move(stops);
    return path;
}

/// The law's first or last ball, and all others like it.
BallTask withSizeAtEnd(const BallTask& task, bool atEnd) {
    constexpr double kLeast = 1e-3;  // for one that fades out there
    const double size = std::max(kLeast, task.sizeAt(atEnd));
    return task.ofSize(size * task.radius, size * task.width);
}

/// One that runs on beyond its sides stays as long, and knows where the law ends.
BallPath knowingLawEnds(const BallTask& task, const std::shared_ptr<const BallPath>& guide) {
    BallPath longer = *guide;
    const std::array ends{GuidedBall(withSizeAtEnd(task, false), guide).leavesWithin(false),
                          GuidedBall(withSizeAtEnd(task, true), guide).leavesWithin(true)};
    if (ends[0] < ends[1]) longer.lawEnds = ends;
    return longer;
}

/// Where sides bend or end askew, balls of another size leave them before the guide's does, or after it. So the guide ends with those that
/// the law has there, and the law runs from end to end.
BallPath endedByLaw(const BallTask& task, BallPath guide) {
    if (guide.isClosed) return guide;
    const auto whole = std::make_shared<const BallPath>(std::move(guide));
    if (task.runsOn > 0) return knowingLawEnds(task, whole);
    const auto endAt = [&](bool atEnd) {
        BallPath::Stop end = atEnd ? whole->stops.back() : whole->stops.front();
        end.way = GuidedBall(withSizeAtEnd(task, atEnd), whole).leavesAt(atEnd);
        const CrossPlane plane = whole->planeAt(end.way);
        end.contact.middle = plane.at, end.contact.ahead = plane.normal;
        return end;
    };
    const BallPath::Stop first = endAt(false), last = endAt(true);
    BallPath ended;
    ended.stops.push_back(first);
    for (size_t i = 1; i + 1 < whole->stops.size(); ++i)
        if (whole->stops[i].way > first.way && whole->stops[i].way < last.way)
            ended.stops.push_back(whole->stops[i]);
    ended.stops.push_back(last);
    for (BallPath::Stop& stop : ended.stops) stop.way -= first.way;
    return asGuide(std::move(ended));
}

}  // namespace

std::vector<BallPath> MS_guided_balls(const BallTask& task, std::vector<BallPath> guides, bool endsWithLaw) {
    std::vector<BallPath> paths;
    for (BallPath& rolled : guides) {
        BallPath guide = asGuide(std::move(rolled));
        if (endsWithLaw) guide = endedByLaw(task, std::move(guide));
        std::ranges::move(GuidedBall(task, std::make_shared<BallPath>(std::move(guide))).run(),
                          std::back_inserter(paths));
    }
    return paths;
}
