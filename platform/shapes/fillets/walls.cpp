// A wall is a function of two shares: along the rail, and up its lines. Where two walls meet in a corner, each is cut off or goes on as
// that function says, along the line that both have in common. Its sections slide over to there little by little, and stay in the wall.
#include "shapes/fillets/walls.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>

#include "base/os/tasks.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/fillets/accelerated_section.h"
#include "shapes/fillets/accelerated_walls.h"
#include "shapes/fillets/fillet_fit.h"
#include "shapes/fillets/framed_line.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// From a place of the rail one length up.
struct WallLine {
    Point foot;
    Vector up;      ///< the wall's length at this place
    Vector across;  ///< to the side to which it leans outwards
    Point at(double height) const { return foot + height * up; }
};

/// Beyond its ends a law goes on as it ran there: a kink in a corner would take many spans.
double valueAt(const FlangeLaw& law, double share) {
    const double end = std::clamp(share, 0., 1.), value = law(end);
    if (share == end) return value;
    constexpr double kStep = 1e-3, kLeast = 0.1;  // of the value
    const double step = share < 0 ? kStep : -kStep,
                 slope = (4 * law(end + step) - law(end + 2 * step) - 3 * value) / (2 * step),
                 there = value + (share - end) * slope;
    return there * value < kLeast * value * value ? kLeast * value : there;
}

class Wall {
 public:
    Wall(const Joint& line, const WallTask& task, int side, const std::optional<double>& acceleration = {})
        : m_task(task), m_acceleration(acceleration), m_line(line, side) {
        const auto middle = line ? m_line.atParameter(0.5) : std::nullopt;
        if (const auto stand = middle ? standAt(*middle, 0.5) : std::nullopt) {
            // Walls lean off their surface, or, where they run on from it, to the side of its normal. The middle tells for all.
            const double off = dot(stand->out, middle->outwards), over = dot(stand->out, middle->normal);
            m_lean = (std::abs(off) > 0.1 ? off : over) < 0 ? -1 : 1;
        }
    }
    bool measure() { return m_line.measure(); }
    const FramedLine& rail() const { return m_line; }
    const WallTask& task() const { return m_task; }

    std::optional<WallLine> lineAt(double share) const { return lineOf(m_line.at(share), share); }
    std::optional<WallLine> lineAtParameter(double t) const { return lineOf(m_line.atParameter(t), t); }

    /// Beyond that end, where it otherwise goes on as it turns there.
    void goStraightOn(bool atEnd) { (atEnd ? m_endsStraight : m_startsStraight) = true; }
    /// Height counts in lengths.
    std::optional<Point> at(double share, double height) const {
        const bool isStraight = share < 0 ? m_startsStraight : share > 1 && m_endsStraight;
        const auto line = lineOf(isStraight ? m_line.at(share) : m_line.turningOn(share), share);
        if (!line || hasStraightLines()) return line ? std::optional(line->at(height)) : std::nullopt;
        Point points[kCurved + 1];
        if (!sectionAt(*line, share, points)) return std::nullopt;
        const double u = (height - m_task.lowest) / (m_task.highest - m_task.lowest);
        for (int last = kCurved; last > 0; --last)
            for (int i = 0; i < last; ++i) points[i] += u * (points[i + 1] - points[i]);
        return points[0];
    }

    bool hasStraightLines() const { return !m_task.crown && !m_acceleration; }
    static constexpr int kCurved = MS_section_degree(SectionOrder::Position);
    /// Of one that isn't straight, at the line's share of the rail.
    bool sectionAt(const WallLine& line, double share, Point* points) const {
        if (!m_acceleration)
            return MS_crowned_section(line.at(m_task.lowest), line.at(m_task.highest), line.across,
                                      *m_task.crown, points);
        const double length = line.up.length();
        if (!(length > 0)) return false;
        MS_accelerated_section({line.foot, line.up / length, line.across, m_line.bendAt(share)}, length,
                               *m_acceleration, points);
        return true;
    }

 private:
    /// The direction in which a wall stands upright, and the one to which it leans.
    struct Stand {
        Vector pull;  ///< what it is told to go by
        Vector up, out;
        double level;  ///< the cosine of the rail's slope against it
    };
    std::optional<Stand> standAt(const LineFrame& frame, double share) const {
        Vector pull = m_task.pull ? m_task.pull(std::clamp(share, 0., 1.)) : frame.normal;
        if (!pull.normalize()) return std::nullopt;
        if (!m_task.pull && m_task.isTurned) pull = -pull;
        Stand stand{pull, pull - dot(pull, frame.along) * frame.along, {}, 0};
        stand.level = stand.up.length();
        constexpr double kAlong = 1e-4;
        if (!(stand.level > kAlong) || !stand.up.normalize()) return std::nullopt;
        stand.out = cross(frame.along, stand.up);
        return stand;
    }

    std::optional<WallLine> lineOf(const std::optional<LineFrame>& frame, double share) const {
        if (m_acceleration && frame)
            return WallLine{frame->at, valueAt(m_task.length, share) * frame->outwards, frame->normal};
        const auto stand = frame ? standAt(*frame, share) : std::nullopt;
        if (!stand) return std::nullopt;
        const double angle = m_lean * valueAt(m_task.angle, share);
        auto direction = directionOf(*frame, *stand, angle);
        if (!direction) return std::nullopt;
        WallLine line{frame->at, *direction, m_lean * cross(frame->along, *direction)};
        if (!line.across.normalize()) return std::nullopt;
        if (m_task.pull && m_task.isTurned) line.up = -line.up;
        if (m_task.beside) line.foot += m_task.beside(std::clamp(share, 0., 1.)) * line.across;
        double length = valueAt(m_task.length, share);
        if (m_task.target) {
            const auto reach = reachOf(line, length);
            if (!reach) return std::nullopt;
            length = *reach;
        } else if (m_task.isHeight) {
            length /= std::abs(std::cos(angle));
        }
        line.up = length * line.up;
        return line;
    }

    std::optional<Vector> directionOf(const LineFrame& frame, const Stand& stand, double angle) const {
        const double upright = std::cos(angle), outwards = std::sin(angle);
        const Vector across = upright * stand.up + outwards * stand.out;
        if (!m_task.pull) {
            if (!m_task.lead) return across;
            Vector led = cross(cross(frame.along, across), cross(stand.up, *m_task.lead));
            if (!led.normalize()) return std::nullopt;
            return dot(led, across) < 0 ? -led : led;
        }
        if (m_task.lean == WallTask::Lean::Across) return across;
        constexpr double kLying = 1e-6;
        if (m_task.lean == WallTask::Lean::Radial || std::abs(upright) < kLying)
            return upright * stand.pull + outwards * stand.out;
        // The wall touches the cone of all lines that have the angle.
        const double sine = outwards / stand.level;
        if (std::abs(sine) > 1) return std::nullopt;
        const double cosine = std::copysign(std::sqrt(1 - sine * sine), upright);
        const Vector normal = cosine * stand.out - sine * stand.up;
        return (stand.pull + outwards * normal) / upright;
    }

    /// Where the line meets the target: from plane to plane.
    std::optional<double> reachOf(const WallLine& line, double guess) const {
        double reach = std::max(guess, 1e-6);
        constexpr int kMostSteps = 100;
        for (int i = 0; i < kMostSteps; ++i) {
            const Point end = line.foot + reach * line.up;
            const auto place = m_task.target->nearest(end, HUGE_VAL);
            Foot foot;
            if (!place || !m_task.target->footAt(place->face, place->uv, foot)) return std::nullopt;
            const double steep = dot(line.up, foot.normal),
                         next = dot(foot.at - line.foot, foot.normal) / steep;
            if (!(std::abs(steep) > 1e-6) || !(next > 0)) return std::nullopt;
            const bool isThere = std::abs(next - reach) < 1e-10 * next;
            reach = next;
            if (isThere)
                return distance(line.foot + reach * line.up, foot.at) < 1e-6 * (1 + reach)
                           ? std::optional(reach)
                           : std::nullopt;
        }
        return std::nullopt;
    }

    const WallTask& m_task;
    const std::optional<double> m_acceleration;  ///< see `MS_accelerated_walls`
    FramedLine m_line;
    double m_lean = 1;
    bool m_startsStraight = false, m_endsStraight = false;
};

// ---- Corners

/// Where sections end that a corner has moved: a line up the wall in its own two shares, at even heights.
constexpr int kHeights = 5;
struct Slant {
    double slide[kHeights + 1] = {};  ///< along the rail, as a share of it
    double lift[kHeights + 1] = {};
};

/// Closer together at both edges, or a section would leave these at another angle than its wall.
double placeUp(int i) {
    return (1 - std::cos(std::numbers::pi * i / kHeights)) / 2;
}
double heightOf(const WallTask& task, int i) {
    return std::lerp(task.lowest, task.highest, placeUp(i));
}

enum class Corner : char { None, Closed, Open };

/// Both slides in lengths, and both heights.
using Meeting = Eigen::Vector4d;

/// At a height, from a guess. Nothing where the end of one wall doesn't meet the start of the other.
std::optional<Meeting> meetingAt(double height, Meeting x, const Wall& first, const Wall& second,
                                 double unit) {
    const double lengths[2] = {first.rail().length(), second.rail().length()};
    const auto apart = [&](const Meeting& at) -> std::optional<Eigen::Vector4d> {
        const auto P = first.at(1 + at[0] / lengths[0], at[2]), Q = second.at(at[1] / lengths[1], at[3]);
        if (!P || !Q) return std::nullopt;
        const Vector off = (*P - *Q) / unit;
        return Eigen::Vector4d(off[0], off[1], off[2], at[2] + at[3] - 2 * height);
    };
    auto left = apart(x);
    constexpr int kMostSteps = 12;
    constexpr double kThere = 1e-10, kNear = 1e-5;  // the latter where rounding allows no more
    for (int step = 0; left && left->norm() > kThere && step < kMostSteps; ++step) {
        Eigen::Matrix4d change;
        for (int c = 0; c < 4; ++c) {
            constexpr double kBy = 1e-5;
            Meeting beside = x;
            beside[c] += kBy * (c < 2 ? unit : 1);
            const auto moved = apart(beside);
            if (!moved) return std::nullopt;
            change.col(c) = (*moved - *left) / kBy;
        }
        // Walls in one plane, as those of a collar, have all of it in common: the least step leads to their mitre.
        constexpr double kInOnePlane = 1e-7;
        Eigen::CompleteOrthogonalDecomposition<Eigen::Matrix4d> steps;
        steps.setThreshold(kInOnePlane);
        Meeting by = steps.compute(change).solve(*left);
        by.head<2>() *= unit;
        x -= by;
        if (!x.allFinite()) return std::nullopt;
        left = apart(x);
    }
    constexpr double kFar = 5;  // lengths: they all but run on into each other
    if (!left || left->norm() > kNear || x.head<2>().norm() > kFar * unit * std::abs(height))
        return std::nullopt;
    return x;
}

/// Walls that bend off each other just beyond an edge part ever faster up to there: no section follows their line.
bool isFollowed(const std::array<Meeting, kHeights + 1>& line, const Wall& first, const Wall& second,
                double unit) {
    constexpr double kAskew = 0.02;  // radians
    const auto isFollowedTo = [&](int edge) {
        const double u = std::midpoint(placeUp(edge), placeUp(edge ? edge - 1 : 1)),
                     height = std::lerp(first.task().lowest, first.task().highest, u);
        Meeting there = Meeting::Zero();
        for (int i = 0; i <= kHeights; ++i) {
            double share = 1;
            for (int k = 0; k <= kHeights; ++k)
                if (k != i) share *= (u - placeUp(k)) / (placeUp(i) - placeUp(k));
            there += share * line[i];
        }
        const auto met = meetingAt(height, there, first, second, unit);
        const double away = std::abs(heightOf(first.task(), edge) - height);
        return met && (*met - there).head<2>().norm() <= kAskew * unit * away;
    };
    const bool beginsOnRail = first.task().lowest == 0;
    return isFollowedTo(kHeights) && (beginsOnRail || isFollowedTo(0));
}

/// The line that the end of one wall and the start of another have in common. No change where there is none.
Corner meet(const Wall& first, const Wall& second, Slant& end, Slant& start) {
    const auto last = first.lineAt(1), next = second.lineAt(0);
    if (!last || !next) return Corner::None;
    const double unit = last->up.length();
    constexpr double kSame = 1e-4;
    const auto areAlike = [](Vector a, Vector b) {
        return a.normalize() && b.normalize() && (a - b).length() < kSame;
    };
    // One runs on into the other.
    if (areAlike(last->up, next->up) && areAlike(last->across, next->across)) return Corner::None;
    std::array<Meeting, kHeights + 1> line;
    line.fill(Meeting::Zero());
    Meeting x = Meeting::Zero();
    double before = 0;
    for (int i = 0; i <= kHeights; ++i) {
        const double height = heightOf(first.task(), i);
        if (height == 0) continue;
        if (before * height > 0)
            x.head<2>() *= height / before;
        else
            x.head<2>().setZero();
        x[2] = x[3] = before = height;
        const auto met = meetingAt(height, x, first, second, unit);
        if (!met) return Corner::Open;
        line[i] = x = *met;
    }
    if (!isFollowed(line, first, second, unit)) return Corner::Open;
    for (int i = 0; i <= kHeights; ++i) {
        const double height = heightOf(first.task(), i);
        end.slide[i] = line[i][0] / first.rail().length(), end.lift[i] = line[i][2] - height;
        start.slide[i] = line[i][1] / second.rail().length(), start.lift[i] = line[i][3] - height;
    }
    return Corner::Closed;
}

/// From its points at `placeUp`, a Bezier curve's control points.
const Eigen::Matrix<double, kHeights + 1, kHeights + 1>& controlsOfPlaces() {
    static const auto inverse = [] {
        Eigen::Matrix<double, kHeights + 1, kHeights + 1> values;
        for (int i = 0; i <= kHeights; ++i) {
            const double u = placeUp(i);
            double binomial = 1;
            for (int k = 0; k <= kHeights; ++k) {
                values(i, k) = binomial * std::pow(u, k) * std::pow(1 - u, kHeights - k);
                binomial = binomial * (kHeights - k) / (k + 1);
            }
        }
        return values.inverse().eval();
    }();
    return inverse;
}

/// A wall whose ends corners may have moved.
class WallBetweenCorners {
 public:
    /// Null where an end stays as it is.
    WallBetweenCorners(const Wall& wall, const Slant* start, const Slant* end, const FlangeOptions& options)
        : m_wall(wall), m_start(start), m_end(end), m_isStraight(wall.hasStraightLines()) {
        for (const Crossing& leap : wall.rail().leaps(options)) {
            if (leap.smooth >= 2 || !(leap.share > 0 && leap.share < 1)) continue;  // others' parts
            if (start && m_startsReach == 1 && hasRoom(*start, 1, leap.share)) m_startsReach = leap.share;
            if (end && hasRoom(*end, -1, 1 - leap.share)) m_endsReach = 1 - leap.share;
        }
    }

    /// False where hardly anything is left of the rail, or the wall can't be followed.
    bool measure(double gap) {
        if (!isSlanted()) return true;
        for (int i = 0; i <= kHeights; ++i) {
            constexpr double kLeast = 0.02;  // of the rail
            if (1 + (m_end ? m_end->slide[i] : 0) - (m_start ? m_start->slide[i] : 0) < kLeast) return false;
        }
        constexpr int kLooks = 16;
        for (int look = 0; look <= kLooks && m_isStraight; ++look) {
            const double share = double(look) / kLooks;
            Point places[kHeights + 1];
            if (!placesAt(share, places)) return false;
            for (int i = 1; i < kHeights; ++i) {
                const Point even = places[0] + placeUp(i) * (places[kHeights] - places[0]);
                m_isStraight &= distance(even, places[i]) < 0.1 * gap;
            }
        }
        return true;
    }

    int degree() const { return m_isStraight ? 1 : Wall::kCurved; }
    /// Writes the control points of a section.
    bool at(double share, Point* controls) const {
        const WallTask& task = m_wall.task();
        if (!isSlanted()) {
            const auto line = m_wall.lineAt(share);
            if (!line) return false;
            if (!m_wall.hasStraightLines()) return m_wall.sectionAt(*line, share, controls);
            controls[0] = line->at(task.lowest), controls[1] = line->at(task.highest);
            return true;
        }
        Point places[kHeights + 1];
        if (!placesAt(share, places)) return false;
        if (m_isStraight) {
            controls[0] = places[0], controls[1] = places[kHeights];
            return true;
        }
        for (int i = 0; i <= kHeights; ++i) {
            Vector sum;
            for (int k = 0; k <= kHeights; ++k) sum += controlsOfPlaces()(i, k) * (places[k] - places[0]);
            controls[i] = places[0] + sum;
        }
        return true;
    }

 private:
    bool isSlanted() const { return m_start || m_end; }
    /// Sections that slide over a place where the wall bends otherwise all at once can't follow it. So they stand still there, if that is
    /// far enough from the corner.
    static bool hasRoom(const Slant& corner, int inwards, double reach) {
        constexpr double kRoom = 3, kFar = 10;
        return std::ranges::all_of(corner.slide, [&](double slide) {
            return reach >= std::max(kRoom * inwards * slide, -inwards * slide / kFar);
        });
    }
    /// How much of a corner's slant a section has.
    static double partOf(double away, double reach) {
        const double part = std::max(0., 1 - away / reach);
        return reach < 1 ? part * part : part;
    }
    /// A section's, at even heights.
    bool placesAt(double share, Point* places) const {
        const double first = partOf(share, m_startsReach), last = partOf(1 - share, m_endsReach);
        for (int i = 0; i <= kHeights; ++i) {
            const double slide =
                             (m_start ? first * m_start->slide[i] : 0) + (m_end ? last * m_end->slide[i] : 0),
                         lift =
                             (m_start ? first * m_start->lift[i] : 0) + (m_end ? last * m_end->lift[i] : 0);
            const auto place = m_wall.at(share + slide, heightOf(m_wall.task(), i) + lift);
            if (!place) return false;
            places[i] = *place;
        }
        return true;
    }

    const Wall& m_wall;
    const Slant *const m_start, *const m_end;
    double m_startsReach = 1, m_endsReach = 1;  ///< so far along the rail corners move sections
    bool m_isStraight;
};

SheetAlong fitted(const Wall& wall, const Slant* start, const Slant* end, const FlangeOptions& options) {
    WallBetweenCorners part(wall, start, end, options);
    if (!part.measure(options.gap)) return {};
    const ZqOwned<zq_spline> section = MS_empty_section(part.degree());
    Sections sections{*section, [&](double share, double* points) {
                          return part.at(share, reinterpret_cast<Point*>(points));
                      }};
    sections.leavesEndsExactly = options.leavesEndsExactly;
    const WallTask& task = wall.task();
    const auto middle = wall.lineAt(0.5);
    const double height = middle ? middle->up.length() * std::abs(task.highest - task.lowest) : 0;
    const double gap = MS_gap_of_sheet(options.gap, options.angle, height);
    return MS_fit_along(wall.rail(), sections, gap, options);
}

/// Without `turns` none is accelerated.
std::vector<SheetAlong> wallsAlong(std::span<const WallSide> sides, std::span<const double> turns,
                                   bool isClosed) {
    const size_t count = sides.size();
    std::vector<SheetAlong> made(count);
    std::vector<std::optional<Wall>> walls(count);
    qxUtil::parallelFor(count, 1, [&](size_t i) {
        if (sides[i].line)
            walls[i].emplace(sides[i].line, sides[i].task, sides[i].options.side,
                             turns.empty() ? std::nullopt : std::optional(turns[i]));
        if (walls[i] && !walls[i]->measure()) walls[i].reset();
    });
    // Each corner belongs to the wall that ends there.
    std::vector<Slant> ends(count), starts(count);
    std::vector<Corner> corners(count);
    qxUtil::parallelFor(count, 1, [&](size_t i) {
        const size_t next = (i + 1) % count;
        const FlangeOptions &its = sides[i].options, &others = sides[next].options;
        const bool isEnd = next == 0 && !isClosed, isWhole = its.to == 1 && others.from == 0;
        if (isEnd || its.isClosed || !isWhole || !walls[i] || !walls[next]) return;
        corners[i] = meet(*walls[i], *walls[next], ends[i], starts[next]);
        if (corners[i] != Corner::Open) return;
        // Sides that bend off each other never come together.
        walls[i]->goStraightOn(true), walls[next]->goStraightOn(false);
        corners[i] = meet(*walls[i], *walls[next], ends[i], starts[next]);
    });
    qxUtil::parallelFor(count, 1, [&](size_t i) {
        const Corner before = corners[(i + count - 1) % count], behind = corners[i];
        if (!walls[i]) return;
        made[i] = fitted(*walls[i], before == Corner::Closed ? &starts[i] : nullptr,
                         behind == Corner::Closed ? &ends[i] : nullptr, sides[i].options);
        made[i].isOpen = before == Corner::Open || behind == Corner::Open;
    });
    return made;
}

}  // namespace

std::vector<SheetAlong> MS_walls(std::span<const WallSide> sides, bool isClosed) {
    return wallsAlong(sides, {}, isClosed);
}
std::vector<SheetAlong> MS_accelerated_walls(std::span<const WallSide> sides, std::span<const double> turns,
                                             bool isClosed) {
    return wallsAlong(sides, turns, isClosed);
}

SheetAlong MS_wall(const Joint& line, const WallTask& task, const FlangeOptions& options) {
    if (!line) return {};
    Wall wall(line, task, options.side);
    return wall.measure() ? fitted(wall, nullptr, nullptr, options) : SheetAlong();
}

std::optional<std::array<Point, 2>> MS_wall_line(const Joint& line, const WallTask& task, double t,
                                                 int side) {
    const auto made = line ? Wall(line, task, side).lineAtParameter(t) : std::nullopt;
    return made ? std::optional(std::array{made->at(task.lowest), made->at(task.highest)}) : std::nullopt;
}

ZqOwned<zq_surface> MS_shifted_wall(const zq_surface& wall, bool isTurned, const FlangeLaw& distance,
                                    const FlangeOptions& options) {
    const ZqOwned<zq_spline> straight = MS_empty_section(1);
    const auto& v = wall.v;
    Sections sections{*straight, [&](double at, double* points) {
                          const double far = distance((at - v.start()) / (v.end() - v.start()));
                          for (const double u : {wall.u.start(), wall.u.end()}) {
                              Vector normal;
                              if (zq_eval2_0normal(u, at, &wall, points, normal.data()) != 0) return false;
                              for (int c = 0; c < 3; ++c) points[c] += (isTurned ? -far : far) * normal[c];
                              points += 3;
                          }
                          return true;
                      }};
    sections.from = v.start(), sections.to = v.end(), sections.closed = options.isClosed;
    sections.leavesEndsExactly = true;  // fillets lean on it beyond these
    for (const Crossing& bend : options.bends)
        sections.joints.push_back(std::lerp(v.start(), v.end(), bend.share));
    // Off a wall that bends otherwise all at once, lengths change there, too.
    for (auto knot = v.knots.begin(); knot != v.knots.end();) {
        const auto next = std::upper_bound(knot, v.knots.end(), *knot);
        if (*knot > v.start() && *knot < v.end() && next - knot > v.degree - 2)
            sections.joints.push_back(*knot);
        knot = next;
    }
    std::ranges::sort(sections.joints);
    return fitSections(sections, {options.gap, 0, 0, 0}, options.mostSpans).surface;
}
