#include "shapes/fillets/ball_paths.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <ranges>
#include <utility>

#include "shapes/fillets/ball_search.h"
#include "shapes/fillets/ring_start.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

double angleBetween(const BallContact& a, const BallContact& b) {
    double most = 0;  // a foot that isn't there has no normal
    for (const int i : {0, 1, 2}) most = std::max(most, cross(a.feet[i].normal, b.feet[i].normal).length());
    return most;
}

/// Halves a stretch until both ends are as near; `isGood` holds at the first one.
template <class IsGood>
double lastGood(double good, double bad, double exact, const IsGood& isGood) {
    while (std::abs(bad - good) > exact) {
        const double middle = (good + bad) / 2;
        if (middle == good || middle == bad) break;
        (isGood(middle) ? good : bad) = middle;
    }
    return good;
}

/// Whatever trims have left of them.
bool isOnSurfaces(const BallTask& task, const BallContact& ball) {
    for (int i = 0; i < task.sides(); ++i)
        for (const int c : {0, 1}) {
            const FaceSide& side = task.side(i);
            const int face = ball.faces[i];
            const double t = ball.uv[i][c];
            if (!side.isClosed(face, c) && (t < side.domainStart(face)[c] || t > side.domainEnd(face)[c]))
                return false;
        }
    return true;
}

// ---- Rolling

class Roll {
 public:
    /// `mostGap`: in widths of the fillet, which trims may have taken of a side where it goes on.
    Roll(const BallTask& task, const BallContact& start, double mostGap = 1)
        : m_task(task), m_start(start), m_mostGap(mostGap) {}

    BallPath run() {
        BallPath ahead = half(1);
        if (ahead.isClosed) return ahead;
        const BallPath behind = half(-1);
        if (behind.isClosed) ahead.stops.resize(1), ahead.changes.clear();  // it has come by all that
        BallPath whole;
        whole.isClosed = behind.isClosed;
        const double way = behind.stops.back().way;
        for (size_t i = behind.stops.size(); i-- > 1;) {
            whole.stops.push_back({way - behind.stops[i].way, behind.stops[i].contact});
            whole.stops.back().contact.ahead = -behind.stops[i].contact.ahead;
        }
        for (size_t i = behind.changes.size(); i-- > 0;) {
            const BallPath::Change& change = behind.changes[i];
            whole.changes.push_back({way - change.way, change.angle, change.after, change.before});
        }
        for (BallPath::Stop stop : ahead.stops) stop.way += way, whole.stops.push_back(stop);
        for (BallPath::Change change : ahead.changes) change.way += way, whole.changes.push_back(change);
        return whole;
    }

 private:
    static constexpr int kMostStops = 20000;
    static constexpr double kLook = 0.25;  // of the ball's width

    BallPath half(int direction) {
        BallPath path;
        BallContact here = m_start;
        here.ahead = direction * m_start.ahead;
        const double size = m_task.third ? here.radius : here.width();
        double way = 0, step = 0.2 * size, toBorder = 0, beyond = 0, behindGap = -size;
        bool hasLookedBehind = false;  // of the place where a face ends, from here
        path.stops.push_back({0, here});
        while (path.stops.size() < kMostStops && step > 1e-7 * size) {
            BallContact next = here;
            const BallStep went = rollOn(here, step, next);
            const double turn = dot(next.ahead, here.ahead), moved = distance(next.middle, here.middle);
            constexpr double kRough = 0.995, kSmooth = 0.9988;  // cosines: 0.1 and 0.05 rad
            // Where a foot passes from a round to a flat part of its side, or back, its speed leaps, and the way turns at once.
            constexpr double kKink = 0.8, kAtKink = 1e-3;
            const bool mayTurn = step < kAtKink * size;
            // Faces that meet as nearly as they were made may leave a leap that no step is short enough for.
            constexpr double kShortest = 1e-6;
            const double leap = went == BallStep::Over && step < kShortest * size ? kAtKink * size : 0;
            const bool isRough =
                went != BallStep::End && (turn < (mayTurn ? kKink : kRough) || moved > 1.3 * step + leap);
            if (isRough) {
                step /= 2;
                continue;
            }
            // Who may run on beyond the last face still has to pass on to others, which lie nearest at the border. So does the foot on one
            // side where the other side has ended.
            const bool runsOn = went == BallStep::On && !m_task.staysInside(next, here);
            const double border = went == BallStep::Over || runsOn ? whereFacesEnd(here, step) : 0;
            if (runsOn && step != toBorder) {
                const double behind = border + 1e-5 * size;
                BallContact there = here;
                if (behind < step && rollOn(here, behind, there) == BallStep::Over) {
                    step = toBorder = behind;
                    continue;
                }
            }
            // A stop at the border tells what lies before it from what lies behind, as a wall from a round. Along a crack between faces
            // there is none.
            constexpr double kStraight = 0.99999;
            if (went == BallStep::Over && step != toBorder && border > 0 &&
                (turn < kStraight || passesMore(here, next, border))) {
                step = toBorder = std::min(step, border + 1e-5 * size);
                continue;
            }
            if (const double bend =
                    went == BallStep::On && step != toBorder ? whereOneBends(here, next, step) : 0;
                bend > 0) {
                step = toBorder = std::min(step, bend + 1e-5 * size);
                continue;
            }
            if (went == BallStep::End) {
                if (step > 0.02 * size) {  // until it is plain that nothing but the border ends it
                    step /= 2;
                    continue;
                }
                BallContact last = here;
                const double by = lastGood(0, step, 1e-9 * size, [&](double middle) {
                    BallContact there = here;
                    const bool isGood =
                        rollOn(here, middle, there) == BallStep::On && !leaps(here, there, size);
                    if (isGood) last = there;
                    return isGood;
                });
                // A longer step has left the next face by more than the reach, however near that begins.
                const double behind = by + 1e-5 * size;
                BallContact there = here;
                if (step != toBorder && !std::exchange(hasLookedBehind, true) &&
                    rollOn(here, behind, there) == BallStep::Over) {
                    step = toBorder = behind;
                    continue;
                }
                // It may have begun in the gap, or right before it.
                const auto closesOn = [&](const BallContact& ball) {
                    if (close(path, here, ball, distance(here.middle, ball.middle), way)) return true;
                    way += arcBetween(here, ball), here = ball;
                    path.stops.push_back({way, here});
                    return false;
                };
                if (by > 1e-6 * size && closesOn(last)) break;
                if (way - behindGap < 1e-6 * size) break;  // it would creep on from gap to gap
                const std::vector<BallContact> over = overGap(last, size);
                if (over.empty() || std::ranges::any_of(over | std::views::drop(1), closesOn)) break;
                behindGap = way;
                continue;
            }
            if (close(path, here, next, step, way)) break;
            if (m_task.runsOn > 0 &&
                !m_task.isInside(next)) {  // trims may have left much of the surfaces there
                const double inside = m_task.isInside(here) ? border : 0,
                             left = m_task.runsOn - beyond + inside;
                if (step > left + 1e-3 * size) {
                    step = left;
                    continue;
                }
                beyond += step - inside;
            } else {
                beyond = 0;
            }
            if (went == BallStep::Over) addChange(path, here, next, way, border);
            way += arcBetween(here, next);
            path.stops.push_back({way, next});
            if (beyond > 0 && beyond > m_task.runsOn - 1e-3 * size) break;
            here = next, hasLookedBehind = false;
            if (turn > kSmooth) step *= 1.5;
        }
        return path;
    }

    /// A ring ends where it began, if the ball comes by there on this step.
    bool close(BallPath& path, const BallContact& here, const BallContact& next, double step, double way) {
        const BallContact& first = path.stops.front().contact;
        const double left = dot(first.middle - here.middle, here.ahead);
        if (way <= 2 * step || left <= 0 || left > step ||
            distance(first.middle, next.middle) >= 1.01 * step || dot(next.ahead, first.ahead) <= 0.9)
            return false;
        const BallContact start = startBeside(first, here);
        if (!std::ranges::equal(start.faces, here.faces))
            addChange(path, here, start, way, whereFacesEnd(here, left));
        path.stops.push_back({way + arcBetween(here, start), start});
        return path.isClosed = true;
    }

    BallStep rollOn(const BallContact& here, double by, BallContact& next) const {
        const BallStep went = m_task.place({here.middle + by * here.ahead, here.ahead}, 0, next);
        const bool isThere = went != BallStep::End && staysOpen(here, next) &&
                             (went == BallStep::Over || !leapsOver(here, by, next));
        return isThere ? went : BallStep::End;
    }
    /// Where both feet come together the fillet ends, as between pipes of one size. Beyond that place lies another one.
    bool staysOpen(const BallContact& here, const BallContact& next) const {
        constexpr double kLeastWidth = 1e-4;  // of the radius
        const auto sense = [&](const BallContact& contact) {
            const Vector &a = contact.feet[0].normal, &b = contact.feet[1].normal;
            const Vector& c = contact.feet[2].normal;
            return dot(m_task.third ? cross(a - c, b - c) : cross(a, b), contact.ahead);
        };
        return next.width() >= kLeastWidth * next.radius && sense(here) * sense(next) >= 0;
    }

    /// The fillet ends where trims have taken more of a side than it is wide, however long the step is.
    bool leapsOver(const BallContact& here, double by, const BallContact& next) const {
        const double size = here.width(), exact = 1e-6 * size;
        if (by <= m_mostGap * size || !m_task.isInside(here) || !m_task.isInside(next)) return false;
        const auto isThere = [&](double at) { return isBetween(here, by, next, at); };
        const int looks = static_cast<int>(std::ceil(by / (kLook * size)));
        double last = 0, taken = -1;  // where a gap begins
        for (int i = 1; i <= looks; ++i) {
            const double at = by * i / looks;
            const bool isOn = i == looks || isThere(at);
            if (taken < 0 && !isOn) taken = lastGood(last, at, exact, isThere);
            if (taken >= 0 && (isOn ? lastGood(at, last, exact, isThere) : at) - taken > m_mostGap * size)
                return true;
            if (isOn) taken = -1;
            last = at;
        }
        return false;
    }
    bool isBetween(const BallContact& here, double by, const BallContact& next, double at) const {
        BallContact there = here;
        for (int i = 0; i < m_task.sides(); ++i)
            for (const int c : {0, 1}) there.uv[i][c] = std::lerp(here.uv[i][c], next.uv[i][c], at / by);
        return m_task.isInside(there) || (settleAfter(here, at, there) && m_task.isInside(there));
    }
    /// From the border on over what is missing, up to where the ball lies on its sides again. Nothing where that is too much.
    std::vector<BallContact> overGap(const BallContact& border, double size) const {
        if (!m_task.isInside(border)) return {};
        std::vector<BallContact> balls{border};
        constexpr double kStep = 1. / 16;
        for (double far = kStep; far <= (isOnSurfaces(m_task, balls.back()) ? m_mostGap : 1); far += kStep) {
            const BallContact before = balls.back();
            BallContact next = before;
            const auto isBehind = [&](double step) {
                BallContact there = before;
                const bool isGood = settleAfter(before, step, there) && m_task.isInside(there);
                if (isGood) next = there;
                return isGood;
            };
            if (!settleAfter(before, kStep * size, next) || !m_task.hasRoom(next) || !staysOpen(before, next))
                return {};
            const bool isLast = m_task.isInside(next);
            if (isLast)
                lastGood(kStep * size, 0, 1e-9 * size, isBehind);  // a ring may have begun right behind
            // A bend that is narrower than the ball isn't a gap: it would creep through that by next to nothing at a time.
            if (!m_task.hasRoom(next) || leaps(before, next, size)) return {};
            balls.push_back(next);
            if (isLast) return balls;
        }
        return {};
    }
    /// To another place that the plane cuts, as where a side folds.
    static bool leaps(const BallContact& from, const BallContact& to, double size) {
        constexpr double kMostAside = 1.3, kNothing = 1e-3;  // of the step; of the ball's width
        return distance(from.middle, to.middle) >
               kMostAside * dot(to.middle - from.middle, from.ahead) + kNothing * size;
    }
    static double arcBetween(const BallContact& a, const BallContact& b) {
        return distance(a.middle, b.middle) * (1 + (1 - std::min(1., dot(a.ahead, b.ahead))) / 12);
    }

    /// The start again. On closed surfaces parameters have gone on by whole periods.
    BallContact startBeside(BallContact start, const BallContact& here) const {
        for (int i = 0; i < m_task.sides(); ++i)
            for (const int c : {0, 1}) {
                const FaceSide& side = m_task.side(i);
                const int face = start.faces[i];
                if (face != here.faces[i] || !side.isClosed(face, c)) continue;
                const double period = side.domainEnd(face)[c] - side.domainStart(face)[c];
                start.uv[i][c] += period * std::round((here.uv[i][c] - start.uv[i][c]) / period);
            }
        return start;
    }

    bool settleAfter(const BallContact& here, double by, BallContact& contact) const {
        return m_task.settle({here.middle + by * here.ahead, here.ahead}, 0, contact);
    }
    double whereFacesEnd(const BallContact& here, double step) const {
        return lastGood(0, step, 1e-7 * step, [&](double middle) {
            BallContact there = here;
            return settleAfter(here, middle, there) && m_task.staysInside(there, here);
        });
    }
    /// The same for a face that bends otherwise all at once; 0 where none does.
    double whereOneBends(const BallContact& here, const BallContact& next, double step) const {
        double first = 0;
        for (int side = 0; side < m_task.sides(); ++side)
            for (const int c : {0, 1})
                for (const double knot : m_task.leapsBetween(here, next, side, c)) {
                    const auto isBefore = [&](double middle) {
                        BallContact there = here;
                        return settleAfter(here, middle, there) &&
                               (there.uv[side][c] < knot) == (here.uv[side][c] < knot);
                    };
                    const double at = lastGood(0, step, 1e-7 * step, isBefore);
                    first = first > 0 ? std::min(first, at) : at;
                }
        return first;
    }
    /// On both sides at once, as people draw them, or one after the other; or a narrow face lies between both.
    bool passesMore(const BallContact& here, const BallContact& next, double border) const {
        int passed = 0;
        for (int i = 0; i < m_task.sides(); ++i) passed += next.faces[i] != here.faces[i];
        if (passed > 1) return true;
        BallContact there = next;
        if (!settleAfter(here, border, there)) return true;  // the next face is too far away
        double away = 0;
        for (int i = 0; i < m_task.sides(); ++i) away = std::max(away, m_task.beyond(there, i));
        return away > m_task.reach;
    }
    void addChange(BallPath& path, const BallContact& here, const BallContact& next, double way, double by) {
        BallContact before = here, after = next;
        if (!settleAfter(here, by, before) || !settleAfter(here, by, after)) return;
        // The path counts a turn behind the border for all of its step, however long that is.
        const double passed = arcBetween(here, before), left = arcBetween(before, next);
        const double arc = arcBetween(here, next) * passed / (passed + left);
        path.changes.push_back({way + arc, angleBetween(before, after), before, after});
    }

    const BallTask& m_task;
    const BallContact m_start;
    const double m_mostGap;
};

// ---- Sizes that vary

/// Balls in the planes of a guide, wherever they fit.
class Followed {
 public:
    Followed(const BallTask& task, std::shared_ptr<const BallPath> guide)
        : m_task(task), m_guide(std::move(guide)), m_length(m_guide->length()) {}

    std::vector<BallPath> run() {
        const double step = m_length / kParts;
        std::vector<BallPath> paths;
        BallContact last;
        bool isOpen = false;
        for (int i = 0; i <= kParts; ++i) {
            const double way = i == kParts ? m_length : i * step;
            BallContact here = last;
            const bool fits = isOpen ? reach(way, here) || start(way, here) : start(way, here);
            if (fits && isOpen) passOver(last, way - step, way, here);
            if (fits && !isOpen) {
                paths.emplace_back().guide = m_guide;
                if (i > 0) {
                    BallContact end = here;
                    const double at = border(way, way - step, end);
                    if (at < way) paths.back().stops.push_back({at, end});
                }
                paths.back().stops.push_back({way, here});
            } else if (fits) {
                if (here.faces[0] != last.faces[0] || here.faces[1] != last.faces[1])
                    addChange(paths.back(), last, here, way - step, way);
                paths.back().stops.push_back({way, here});
            } else if (isOpen) {
                BallContact end = last;
                const double at = border(way - step, way, end);
                if (at > way - step) paths.back().stops.push_back({at, end});
            }
            isOpen = fits, last = here;
        }
        passHoles(paths);
        for (BallPath& path : paths)
            for (const bool atEnd : {false, true})
                if (!path.endsAtHole[atEnd]) endCalmly(path, atEnd);
        std::erase_if(paths, [](const BallPath& path) { return path.stops.size() < 2; });
        if (paths.size() == 1 && m_guide->isClosed && paths[0].from() == 0 && paths[0].to() == m_length)
            paths[0].isClosed = distance(paths[0].stops.front().contact.middle,
                                         paths[0].stops.back().contact.middle) < 1e-6 * m_length;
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
        if (!Followed(beyond, m_guide).start(last.way, there)) return last.way;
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
                !isOnSurfaces(m_task, ball))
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
        if (at(way, before) && at(way, after))
            path.changes.push_back({way, angleBetween(before, after), before, after});
    }

    const BallTask& m_task;
    const std::shared_ptr<const BallPath> m_guide;
    const double m_length;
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

/// Where sides bend or end askew, balls of another size leave them before the guide's does, or after it. So the guide ends with those that
/// the law has there, and the law runs from end to end. One that runs on beyond its sides stays as long, and knows where the law ends.
BallPath endedByLaw(const BallTask& task, BallPath guide) {
    if (guide.isClosed) return guide;
    const auto whole = std::make_shared<BallPath>(std::move(guide));
    const auto taskAt = [&](int atEnd) {
        constexpr double kLeast = 1e-3;  // for one that fades out there
        const double size = std::max(kLeast, task.sizeAt(atEnd));
        return task.ofSize(size * task.radius, size * task.width);
    };
    if (task.runsOn > 0) {
        BallPath longer = *whole;
        const std::array ends{Followed(taskAt(0), whole).leavesWithin(false),
                              Followed(taskAt(1), whole).leavesWithin(true)};
        if (ends[0] < ends[1]) longer.lawEnds = ends;
        return longer;
    }
    BallPath::Stop ends[] = {whole->stops.front(), whole->stops.back()};
    for (const int atEnd : {0, 1}) {
        const BallTask last = taskAt(atEnd);
        ends[atEnd].way = Followed(last, whole).leavesAt(atEnd);
        const CrossPlane plane = whole->planeAt(ends[atEnd].way);
        ends[atEnd].contact.middle = plane.at, ends[atEnd].contact.ahead = plane.normal;
    }
    BallPath ended;
    ended.stops.push_back(ends[0]);
    for (size_t i = 1; i + 1 < whole->stops.size(); ++i)
        if (whole->stops[i].way > ends[0].way && whole->stops[i].way < ends[1].way)
            ended.stops.push_back(whole->stops[i]);
    ended.stops.push_back(ends[1]);
    for (BallPath::Stop& stop : ended.stops) stop.way -= ends[0].way;
    return asGuide(std::move(ended));
}

/// Wherever the search has met it.
BallPath fromItsStart(const BallTask& task, BallPath path) {
    const auto start = path.isClosed ? MS_start_of_ring(task, path) : std::nullopt;
    if (!start) return path;
    BallPath ring = Roll(task, *start).run();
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
    BallPath path = Roll(even, start, mostGap).run();
    if (path.stops.size() < 2) return;
    if (isFound) path = fromItsStart(even, std::move(path));
    // From a crumb behind a gap a ball comes to what others have left for its border.
    std::erase_if(rolled, [&](const BallPath& other) {
        return isOn(even, path, other.stops[other.stops.size() / 2].contact);
    });
    rolled.push_back(std::move(path));
}

std::vector<BallPath> followLaw(const BallTask& task, std::vector<BallPath> rolled, bool isFound) {
    std::vector<BallPath> paths;
    for (BallPath& path : rolled) {
        BallPath guide = asGuide(std::move(path));
        if (isFound) guide = endedByLaw(task, std::move(guide));
        std::ranges::move(Followed(task, std::make_shared<BallPath>(std::move(guide))).run(),
                          std::back_inserter(paths));
    }
    return paths;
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
    const double mostGap = task.law ? HUGE_VAL : 1;  // a law runs over the gaps between its fillets
    double size = sizeToRoll(task);
    for (int i = 0; i < (task.law ? kMostTries : 1) && rolled.empty(); ++i, size /= 2) {
        const BallTask even = task.ofSize(task.radius * size, task.width * size);
        for (const BallContact& start : startsOf(even)) addRolled(even, start, isFound, mostGap, rolled);
    }
    return task.law ? followLaw(task, std::move(rolled), isFound) : rolled;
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

bool BallPath::contactAt(const BallTask& task, double way, BallContact& contact) const {
    // A start from a stop on the same side of all changes, so that the feet lie on the right faces.
    double from = -HUGE_VAL, to = HUGE_VAL, away = HUGE_VAL;
    const BallContact* nearest = nullptr;
    const auto change = std::ranges::upper_bound(changes, way, {}, &Change::way);
    if (change != changes.begin()) {
        const Change& last = *(change - 1);
        from = last.way, nearest = &last.after, away = way - from;
    }
    if (change != changes.end()) {
        to = change->way;
        if (to - way < away) nearest = &change->before, away = to - way;
    }
    const auto next = std::lower_bound(stops.begin(), stops.end(), way,
                                       [](const Stop& stop, double w) { return stop.way < w; });
    constexpr int kAround = 3;
    for (auto stop = next - std::min<ptrdiff_t>(next - stops.begin(), kAround);
         stop != stops.end() && stop - next < kAround; ++stop)
        if (stop->way > from && stop->way < to && std::abs(stop->way - way) < away)
            away = std::abs(stop->way - way), nearest = &stop->contact;
    if (!nearest) return false;
    contact = *nearest;

    // Between neighbours on the same faces a cubic is so near that one step is left to do.
    const Stop* around[4];
    int count = 0;
    for (auto stop = next - std::min<ptrdiff_t>(next - stops.begin(), 2);
         stop != stops.end() && stop - next < 2; ++stop)
        if (stop->way > from && stop->way < to && std::ranges::equal(stop->contact.faces, contact.faces))
            around[count++] = &*stop;
    if (count > 1 && way >= around[0]->way && way <= around[count - 1]->way) {
        for (auto& uv : contact.uv) std::ranges::fill(uv, 0);
        for (int i = 0; i < count; ++i) {
            double share = 1;
            for (int k = 0; k < count; ++k)
                if (k != i) share *= (way - around[k]->way) / (around[i]->way - around[k]->way);
            for (int c = 0; c < 6; ++c)
                contact.uv[c / 2][c % 2] += share * around[i]->contact.uv[c / 2][c % 2];
        }
        const BallContact guess = contact;
        const auto isBeside = [&](const Stop* stop) {
            return distance(contact.middle, stop->contact.middle) <=
                   2 * std::abs(way - stop->way) + 0.01 * contact.radius;
        };
        for (const bool isAnywhere : {false, true}) {  // the plane may cut the path in other places, too
            const auto settlesFrom = [&](const BallContact& start) {
                contact = start;
                return task.settle(planeAt(way), shareAt(way), contact) &&
                       (isAnywhere || std::all_of(around, around + count, isBeside));
            };
            // Beside a bend, a long step between short ones sends the cubic far off.
            if (settlesFrom(guess) || std::any_of(around, around + count, [&](const Stop* stop) {
                    return settlesFrom(stop->contact);
                }))
                return true;
        }
        return false;
    }
    return task.settle(planeAt(way), shareAt(way), contact);
}

std::vector<BallPath> MS_ball_paths(const BallTask& task) {
    return pathsFrom(task, true, [](const BallTask& even) { return MS_find_balls(even); });
}

BallPath MS_ball_path_through(const BallTask& task, const BallContact& start) {
    return Roll(task, start).run();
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
