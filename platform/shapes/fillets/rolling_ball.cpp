#include <algorithm>
#include <cmath>
#include <optional>
#include <ranges>
#include <span>
#include <utility>

#include "shapes/fillets/ball_paths.h"
#include "shapes/fillets/last_good.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

double arcBetween(const BallContact& a, const BallContact& b) {
    return distance(a.middle, b.middle) * (1 + (1 - std::min(1., dot(a.ahead, b.ahead))) / 12);
}

/// To another place that the plane cuts, as where a side folds.
bool leaps(const BallContact& from, const BallContact& to, double size) {
    constexpr double kMostAside = 1.3, kNothing = 1e-3;  // of the step; of the ball's width
    return distance(from.middle, to.middle) >
           kMostAside * dot(to.middle - from.middle, from.ahead) + kNothing * size;
}

/// How a ball gets on from where it lies.
class RollingBall {
 public:
    RollingBall(const BallTask& task, double mostGap) : task(task), mostGap(mostGap) {}

    const BallTask& task;
    const double mostGap;  ///< in widths of the fillet

    BallStep rollOn(const BallContact& here, double by, BallContact& next) const {
        const BallStep went = task.place({here.middle + by * here.ahead, here.ahead}, 0, next);
        const bool isThere = went != BallStep::End && staysOpen(here, next) &&
                             (went == BallStep::Over || !leapsOver(here, by, next));
        return isThere ? went : BallStep::End;
    }
    /// From the border on over what is missing, up to where the ball lies on its sides again. Nothing where that is too much.
    std::vector<BallContact> overGap(const BallContact& border, double size) const {
        if (!task.isInside(border)) return {};
        std::vector<BallContact> balls{border};
        constexpr double kStep = 1. / 16;
        for (double far = kStep; far <= (task.isOnSurfaces(balls.back()) ? mostGap : 1); far += kStep) {
            const BallContact before = balls.back();
            BallContact next = before;
            const auto isBehind = [&](double step) {
                BallContact there = before;
                const bool isGood = settleAfter(before, step, there) && task.isInside(there);
                if (isGood) next = there;
                return isGood;
            };
            if (!settleAfter(before, kStep * size, next) || !task.hasRoom(next) || !staysOpen(before, next))
                return {};
            const bool isLast = task.isInside(next);
            if (isLast)
                lastGood(kStep * size, 0, 1e-9 * size, isBehind);  // a ring may have begun right behind
            // A bend that is narrower than the ball isn't a gap: it would creep through that by next to nothing at a time.
            if (!task.hasRoom(next) || leaps(before, next, size)) return {};
            balls.push_back(next);
            if (isLast) return hangsOver(balls) ? std::vector<BallContact>() : balls;
        }
        return {};
    }

    /// On a step, a foot leaves its face there.
    double whereFacesEnd(const BallContact& here, double step) const {
        return lastGood(0, step, 1e-7 * step, [&](double middle) {
            BallContact there = here;
            return settleAfter(here, middle, there) && task.staysInside(there, here);
        });
    }
    /// The same for a face that bends otherwise all at once; 0 where none does.
    double whereOneBends(const BallContact& here, const BallContact& next, double step) const {
        double first = 0;
        for (int side = 0; side < task.sides(); ++side)
            for (const int c : {0, 1})
                for (const double knot : task.leapsBetween(here, next, side, c)) {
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
        for (int i = 0; i < task.sides(); ++i) passed += next.faces[i] != here.faces[i];
        if (passed > 1) return true;
        BallContact there = next;
        if (!settleAfter(here, border, there)) return true;  // the next face is too far away
        double away = 0;
        for (int i = 0; i < task.sides(); ++i) away = std::max(away, task.beyond(there, i));
        return away > task.reach;
    }
    /// The foot passes on `by` ahead of here, which lies at `way`.
    void addChange(BallPath& path, const BallContact& here, const BallContact& next, double way,
                   double by) const {
        BallContact before = here, after = next;
        if (!settleAfter(here, by, before) || !settleAfter(here, by, after)) return;
        // The path counts a turn behind the border for all of its step, however long that is.
        const double passed = arcBetween(here, before), left = arcBetween(before, next);
        path.addChange(way + arcBetween(here, next) * passed / (passed + left), before, after);
    }

 private:
    bool settleAfter(const BallContact& here, double by, BallContact& contact) const {
        return task.settle({here.middle + by * here.ahead, here.ahead}, 0, contact);
    }
    /// Where both feet come together the fillet ends, as between pipes of one size. Beyond that place lies another one.
    bool staysOpen(const BallContact& here, const BallContact& next) const {
        constexpr double kLeastWidth = 1e-4;  // of the radius
        const auto sense = [&](const BallContact& contact) {
            const Vector &a = contact.feet[0].normal, &b = contact.feet[1].normal;
            const Vector& c = contact.feet[2].normal;
            return dot(task.third ? cross(a - c, b - c) : cross(a, b), contact.ahead);
        };
        return next.width() >= kLeastWidth * next.radius && sense(here) * sense(next) >= 0;
    }
    /// The fillet ends where trims have taken more of a side than it is wide, however long the step is.
    bool leapsOver(const BallContact& here, double by, const BallContact& next) const {
        const double size = here.width(), exact = 1e-6 * size;
        if (by <= mostGap * size || !task.isInside(here) || !task.isInside(next)) return false;
        const auto isThere = [&](double at) { return isBetween(here, by, next, at); };
        constexpr double kLook = 0.25;  // of the ball's width
        const int looks = static_cast<int>(std::ceil(by / (kLook * size)));
        double last = 0, taken = -1;  // where a gap begins
        for (int i = 1; i <= looks; ++i) {
            const double at = by * i / looks;
            const bool isOn = i == looks || isThere(at);
            if (taken < 0 && !isOn) taken = lastGood(last, at, exact, isThere);
            if (taken >= 0 && (isOn ? lastGood(at, last, exact, isThere) : at) - taken > mostGap * size)
                return true;
            if (isOn) taken = -1;
            last = at;
        }
        return false;
    }
    /// The straight way tells where the ball's own hardly bends off it.
    bool isBetween(const BallContact& here, double by, const BallContact& next, double at) const {
        const double bend = by * (next.ahead - here.ahead).length() / 8;
        BallContact there = here;
        for (int i = 0; i < task.sides(); ++i)
            for (const int c : {0, 1}) there.uv[i][c] = std::lerp(here.uv[i][c], next.uv[i][c], at / by);
        return (bend <= task.reach && task.isInside(there)) ||
               (settleAfter(here, at, there) && task.isInside(there));
    }
    /// Nothing is missing where the balls have passed the border: the way has bent out there, and comes back.
    bool hangsOver(std::span<const BallContact> balls) const {
        const BallContact &first = balls.front(), &middle = balls[balls.size() / 2], &last = balls.back();
        for (int i = 0; i < task.sides(); ++i) {
            const Point &from = first.feet[i].at, &out = middle.feet[i].at;
            const Vector straight = last.feet[i].at - from,
                         back = from + dot(out - from, straight) / straight.length2() * straight - out;
            constexpr double kInside = 1.1;  // the straight way may be the border itself
            if (task.beyond(middle, i) > 0 && back.length() > task.reach &&
                task.isThere(middle, i, kInside * back))
                return true;
        }
        return false;
    }
};

/// From its start on, in one direction, until its sides end or it has come round.
class WayAhead {
 public:
    WayAhead(const RollingBall& ball, const BallContact& start)
        : m_ball(ball),
          m_task(ball.task),
          m_size(m_task.third ? start.radius : start.width()),
          m_here(start),
          m_step(0.2 * m_size),
          m_behindGap(-m_size) {
        m_path.stops.push_back({0, start});
    }

    BallPath run() {
        constexpr int kMostStops = 20000;
        while (!m_hasEnded && m_path.stops.size() < kMostStops && m_step > 1e-7 * m_size) tryStep();
        return std::move(m_path);
    }

 private:
    /// One that turns out to be too long is only made shorter.
    void tryStep() {
        BallContact next = m_here;
        const BallStep went = m_ball.rollOn(m_here, m_step, next);
        if (went != BallStep::End && isRough(went, next)) {
            m_step /= 2;
            return;
        }
        // Who may run on beyond the last face still has to pass on to others, which lie nearest at the border. So does the foot on one
        // side where the other side has ended.
        const bool leavesFace =
            went == BallStep::Over || (went == BallStep::On && !m_task.staysInside(next, m_here));
        const auto border = leavesFace ? std::optional(m_ball.whereFacesEnd(m_here, m_step)) : std::nullopt;
        if (const std::optional<double> joint = stepToJoint(went, next, border)) {
            m_step = m_toJoint = *joint;
            return;
        }
        if (went == BallStep::End) {
            passEnd();
            return;
        }
        m_hasEnded = comesRound(next, m_step);
        if (m_hasEnded || !mayRunOn(next, border.value_or(0))) return;
        if (went == BallStep::Over) m_ball.addChange(m_path, m_here, next, m_way, *border);
        constexpr double kSmooth = 0.9988;  // cosine of 0.05 rad
        if (dot(next.ahead, m_here.ahead) > kSmooth) m_step *= 1.5;
        goTo(next);
        m_hasLookedBehind = false;
        m_hasEnded = m_beyond > 0 && m_beyond > m_task.runsOn - 1e-3 * m_size;
    }

    void goTo(const BallContact& next) {
        m_way += arcBetween(m_here, next), m_here = next;
        m_path.stops.push_back({m_way, next});
    }

    bool isRough(BallStep went, const BallContact& next) const {
        constexpr double kRough = 0.995;  // cosine of 0.1 rad
        // Where a foot passes from a round to a flat part of its side, or back, its speed leaps, and the way turns at once.
        constexpr double kKink = 0.8, kAtKink = 1e-3;
        // Faces that meet as nearly as they were made may leave a leap that no step is short enough for.
        constexpr double kShortest = 1e-6;
        const double leap = went == BallStep::Over && m_step < kShortest * m_size ? kAtKink * m_size : 0;
        return dot(next.ahead, m_here.ahead) < (m_step < kAtKink * m_size ? kKink : kRough) ||
               distance(next.middle, m_here.middle) > 1.3 * m_step + leap;
    }

    /// A stop at a joint tells what lies before it from what lies behind, as a wall from a round. Nothing where none is needed.
    std::optional<double> stepToJoint(BallStep went, const BallContact& next,
                                      const std::optional<double>& border) const {
        if (m_step == m_toJoint || went == BallStep::End) return std::nullopt;
        if (went == BallStep::Over) {
            // Along a crack between faces there is none.
            constexpr double kStraight = 0.99999;
            const bool isJoint = *border > 0 && (dot(next.ahead, m_here.ahead) < kStraight ||
                                                 m_ball.passesMore(m_here, next, *border));
            return isJoint ? std::optional(std::min(m_step, behind(*border))) : std::nullopt;
        }
        if (border && behind(*border) < m_step && passesOver(behind(*border))) return behind(*border);
        const double bend = m_ball.whereOneBends(m_here, next, m_step);
        return bend > 0 ? std::optional(std::min(m_step, behind(bend))) : std::nullopt;
    }
    double behind(double border) const { return border + 1e-5 * m_size; }
    bool passesOver(double by) const {
        BallContact there = m_here;
        return m_ball.rollOn(m_here, by, there) == BallStep::Over;
    }

    /// There is no ball after the step. Where only trims have taken its ground, it goes on behind that.
    void passEnd() {
        if (m_step > 0.02 * m_size) {  // until it is plain that nothing but the border ends it
            m_step /= 2;
            return;
        }
        BallContact last = m_here;
        const double by = lastGood(0, m_step, 1e-9 * m_size, [&](double middle) {
            BallContact there = m_here;
            const bool isGood =
                m_ball.rollOn(m_here, middle, there) == BallStep::On && !leaps(m_here, there, m_size);
            if (isGood) last = there;
            return isGood;
        });
        // A longer step has left the next face by more than the reach, however near that begins.
        if (m_step != m_toJoint && !std::exchange(m_hasLookedBehind, true) && passesOver(behind(by))) {
            m_step = m_toJoint = behind(by);
            return;
        }
        m_hasEnded = (by > 1e-6 * m_size && closesOrGoesTo(last)) ||
                     m_way - m_behindGap < 1e-6 * m_size ||  // it would creep on from gap to gap
                     !passGap(last);
        m_behindGap = m_way;
    }
    bool passGap(const BallContact& border) {
        const std::vector<BallContact> over = m_ball.overGap(border, m_size);
        return !over.empty() &&
               std::ranges::none_of(over | std::views::drop(1),
                                    [&](const BallContact& ball) { return closesOrGoesTo(ball); });
    }
    /// The ring may have begun in the gap, or right before it.
    bool closesOrGoesTo(const BallContact& ball) {
        if (comesRound(ball, distance(m_here.middle, ball.middle))) return true;
        goTo(ball);
        return false;
    }

    /// A ring ends where it began, if the ball comes by there on this step.
    bool comesRound(const BallContact& next, double step) {
        const BallContact& first = m_path.stops.front().contact;
        const double left = dot(first.middle - m_here.middle, m_here.ahead);
        if (m_way <= 2 * step || left <= 0 || left > step ||
            distance(first.middle, next.middle) >= 1.01 * step || dot(next.ahead, first.ahead) <= 0.9)
            return false;
        const BallContact start = startBeside(first);
        if (!std::ranges::equal(start.faces, m_here.faces))
            m_ball.addChange(m_path, m_here, start, m_way, m_ball.whereFacesEnd(m_here, left));
        goTo(start);
        return m_path.isClosed = true;
    }
    /// The start again. On closed surfaces parameters have gone on by whole periods.
    BallContact startBeside(BallContact start) const {
        for (int i = 0; i < m_task.sides(); ++i)
            for (const int c : {0, 1}) {
                const FaceSide& side = m_task.side(i);
                const int face = start.faces[i];
                if (face != m_here.faces[i] || !side.isClosed(face, c)) continue;
                const double period = side.domainEnd(face)[c] - side.domainStart(face)[c];
                start.uv[i][c] += period * std::round((m_here.uv[i][c] - start.uv[i][c]) / period);
            }
        return start;
    }

    /// Beyond its sides' ends the ball goes on as far as it may, though trims may have left much of the surfaces there. False where the
    /// step was too long for that.
    bool mayRunOn(const BallContact& next, double border) {
        if (!(m_task.runsOn > 0) || m_task.isInside(next)) {
            // What begins behind a wider gap is another corner's, as on the other side of a rib.
            if (m_beyond > 0 && m_beyond + m_step > m_ball.mostGap * m_size) {
                constexpr double kNear = 0.01;
                m_step /= 2, m_hasEnded = m_step < kNear * m_size;
                return false;
            }
            m_beyond = 0;
            return true;
        }
        const double inside = m_task.isInside(m_here) ? border : 0, left = m_task.runsOn - m_beyond + inside;
        const bool isTooLong = m_step > left + 1e-3 * m_size;
        if (isTooLong)
            m_step = left;
        else
            m_beyond += m_step - inside;
        return !isTooLong;
    }

    const RollingBall& m_ball;
    const BallTask& m_task;
    const double m_size;
    BallPath m_path;
    BallContact m_here;
    double m_way = 0, m_step;
    double m_toJoint = 0;            ///< the step that was made to end right behind one
    double m_beyond = 0;             ///< so far the ball is beyond its sides' ends
    double m_behindGap;              ///< the way at which it came over the last one
    bool m_hasLookedBehind = false;  ///< of the place where a face ends, from here
    bool m_hasEnded = false;
};

/// Both begin at the same ball.
BallPath joined(const BallPath& behind, const BallPath& ahead) {
    BallPath whole;
    whole.isClosed = behind.isClosed;
    const double way = behind.to();
    for (const BallPath::Stop& stop : behind.stops | std::views::drop(1) | std::views::reverse) {
        whole.stops.push_back({way - stop.way, stop.contact});
        whole.stops.back().contact.ahead = -stop.contact.ahead;
    }
    for (const BallPath::Change& change : behind.changes | std::views::reverse)
        whole.changes.push_back({way - change.way, change.angle, change.after, change.before});
    for (BallPath::Stop stop : ahead.stops) stop.way += way, whole.stops.push_back(stop);
    for (BallPath::Change change : ahead.changes) change.way += way, whole.changes.push_back(change);
    return whole;
}

}  // namespace

BallPath MS_ball_path_through(const BallTask& task, const BallContact& start, double mostGap) {
    const RollingBall ball(task, mostGap);
    BallPath ahead = WayAhead(ball, start).run();
    if (ahead.isClosed) return ahead;
    BallContact turned = start;
    turned.ahead = -start.ahead;
    const BallPath behind = WayAhead(ball, turned).run();
    if (behind.isClosed) ahead.stops.resize(1), ahead.changes.clear();  // it has come by all that
    return joined(behind, ahead);
}
