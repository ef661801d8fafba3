#include "shapes/fillets/blend_ways.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "nurbs/evaluate/evaluate.h"
#include "shapes/fillets/surface_blends.h"
#include "shapes/joints/joint_shares.h"

using qxLinear::Vector;

namespace {

constexpr double kBeside = 1e-6;  // shares of a line: right beside a corner, where there is one direction

/// About the normal, onto a line that may run either way.
double turnTo(const Vector& way, const Vector& line, const Vector& normal) {
    double along = dot(way, line), aside = dot(cross(normal, way), line);
    if (along < 0) along = -along, aside = -aside;
    constexpr double kSteepest = 1.2;  // beyond, it runs along the side rather than off it
    const double turn = std::atan2(aside, along);
    return std::abs(turn) < kSteepest ? turn : 0;
}

/// Beside a corner sections leave in one direction, and in the tangent planes of both its sides. Those of a crease have only its own.
Vector commonWay(const Vector& before, const Vector& behind, const JointGround& ground,
                 const JointGround& next) {
    constexpr double kCrease = 0.1;  // radians
    const Vector between = before + behind, crease = cross(ground.normal, next.normal);
    if (crease.length() < kCrease) return between;
    return dot(crease, between) < 0 ? -crease : crease;
}

}  // namespace

BlendWays::BlendWays(const Joint& first, const Joint& second, const BlendOptions& options, bool isRing)
    : m_joints{&first, &second},
      m_options(options),
      m_leans{options.leavesStraight[0] ? 0. : 1., options.leavesStraight[1] ? 0. : 1.} {
    for (const int i : {0, 1})
        if (hasTangent(i)) chooseSide(i);
    for (const int i : {0, 1})
        if (isRing && hasTangent(i) && options.leavesStraight[i]) m_leans[i] = leanNeeded(i);
    for (const int i : {0, 1})
        if (hasTangent(i)) followLeads(i);
    const std::vector<double> leaps = MS_leaps_along(m_joints, m_options);
    for (const int i : {0, 1})
        if (hasTangent(i)) easeLeaps(i, leaps, isRing);
}

bool BlendWays::hasTangent(int side) const {
    return m_options.orders[side] != JointOrder::Position;
}

std::optional<BlendWays::Grounds> BlendWays::groundsAt(double share) const {
    const bool bulges = m_options.crown.share != 0 || m_options.crown.height != 0;
    Grounds grounds;
    for (const int i : {0, 1}) {
        const double at = std::lerp(m_options.from[i], m_options.to[i], share);
        std::optional<JointGround> ground;
        // To bulge, sections have to know where up is.
        if (bulges && !hasTangent(i)) ground = m_joints[i]->at(at, JointOrder::Tangent);
        if (!ground) ground = m_joints[i]->at(at, m_options.orders[i]);
        if (!ground) return std::nullopt;
        grounds[i] = *ground;
        if (!hasTangent(i) || ground->beyond.length2() > 0) continue;
        const auto beside =
            m_joints[i]->at(at + kBeside < 1 ? at + kBeside : at - kBeside, JointOrder::Tangent);
        if (beside && beside->beyond.length2() > 0)
            grounds[i].beyond = beside->beyond;
        else
            grounds[i].beyond = m_sides[i] * rightOf(i, at, *ground);
    }
    return grounds;
}

/// To the right of the line, off it.
Vector BlendWays::rightOf(int side, double at, const JointGround& ground) const {
    constexpr double kStep = 0.5 * kBeside;
    const bool isEnd = at + kStep > 1;
    const auto there = m_joints[side]->at(isEnd ? at - kStep : at + kStep, JointOrder::Position);
    Vector right = there ? ground.rightOf((isEnd ? -1 : 1) * (there->place - ground.place)) : Vector();
    right.normalize();
    return right;
}

/// A line inside a face is left to one side all along: to that where more of the other line lies, and for rings inwards where that doesn't
/// tell. Where a part of the line is an edge, its side counts.
void BlendWays::chooseSide(int side) {
    constexpr int kPlaces = 32, kFew = 8;
    const auto isInside = [&](int k) {
        const double at = std::lerp(m_options.from[side], m_options.to[side], (k + 0.5) / kFew);
        const auto ground = m_joints[side]->at(at, JointOrder::Tangent);
        return ground && ground->beyond.length2() == 0;
    };
    if (std::ranges::none_of(std::views::iota(0, kFew), isInside)) return;
    constexpr double kInwards = 0.05, kFirm = 100;
    std::vector<Grounds> places;
    Vector middle;
    for (int k = 0; k < kPlaces; ++k)
        if (const auto grounds = groundsAt((k + 0.5) / kPlaces))
            places.push_back(*grounds), middle += Vector(grounds->at(side).place) / kPlaces;
    double towards = 0;
    for (size_t k = 0; k < places.size(); ++k) {
        const JointGround& ground = places[k][side];
        const double at = std::lerp(m_options.from[side], m_options.to[side], (k + 0.5) / kPlaces);
        const Vector way = places[k][1 - side].place - ground.place;
        towards += dot(ground.beyond.length2() > 0 ? kFirm * way.length() * ground.beyond
                                                   : way + kInwards * (middle - Vector(ground.place)),
                       rightOf(side, at, ground));
    }
    m_sides[side] = towards < 0 ? -1 : 1;
}

/// Where a ring's side leans inwards, as the shoulder of a long bottle does, sections that leave it straight ahead run into those from across
/// before they get to a neck that is far away from most of them.
double BlendWays::leanNeeded(int side) const {
    constexpr int kPlaces = 32;
    struct Leg {
        Vector from, way;  ///< halfway over to the other line
    };
    std::vector<Leg> legs;
    for (int k = 0; k < kPlaces; ++k) {
        const auto grounds = groundsAt((k + 0.5) / kPlaces);
        const auto way = grounds ? plainWay(side, *grounds) : std::nullopt;
        if (!way) return 0;
        const Vector from(grounds->at(side).place), to(grounds->at(1 - side).place);
        legs.push_back({from, (to - from).length() / 2 * *way});
    }
    // By how much of the way between them legs come together. The fourth powers of all count, as the worst pair alone would leap with where
    // the ring begins.
    double sum = 0;
    for (const Leg& leg : legs)
        for (const Leg& other : legs)
            if (const Vector across = other.from - leg.from; across.length2() > 0)
                sum += std::pow(std::max(0., dot(leg.way - other.way, across) / across.length2()), 4);
    const double nearing = std::pow(sum / (kPlaces * kPlaces), 0.25);
    constexpr double kFree = 0.1, kCrowded = 0.5;
    const double needed = std::clamp((nearing - kFree) / (kCrowded - kFree), 0., 1.);
    return needed * needed * (3 - 2 * needed);
}

/// As far as the way straight ahead turns about the normal to get to the other side, but never along the edge, or back over its side: so it
/// changes little by little wherever the other line lies.
std::optional<Vector> BlendWays::plainWay(int side, const Grounds& grounds) const {
    const JointGround& ground = grounds[side];
    Vector straight = ground.beyond - dot(ground.beyond, ground.normal) * ground.normal,
           way = grounds[1 - side].place - ground.place;
    const bool isAway = way.normalize();
    if (!straight.normalize()) return isAway ? std::optional(way) : std::nullopt;  // from a curve in space
    const double lean = m_leans[side];
    if (lean == 0 || !isAway) return straight;
    const Vector aside = cross(ground.normal, straight);
    const double turn = 2 * lean * std::atan2(dot(way, aside), 1 + dot(way, straight));
    constexpr double kSlant = 0.5, kBack = 2.4;  // up to 60 degrees, and 74 at most
    const double ahead = std::cos(turn), back = std::max(0., kSlant - ahead);
    Vector into = (ahead + kBack * back * back * back) * straight + std::sin(turn) * aside;
    into.normalize();
    return into;
}

std::optional<Vector> BlendWays::from(int side, double share, const Grounds& grounds) const {
    const auto way = plainWay(side, grounds);
    const auto stretch = std::ranges::upper_bound(m_turns[side], share, {}, &Stretch::end);
    const zq_spline* const turns =
        m_turns[side].empty()
            ? nullptr
            : (stretch == m_turns[side].end() ? m_turns[side].back() : *stretch).turn.spline();
    double turn = 0;
    if (!way) return way;
    if (turns) zq_eval_bs_0(share, turns, &turn);
    turn += m_easings[side].at(share);
    if (turn == 0) return way;
    return std::cos(turn) * *way + std::sin(turn) * cross(grounds[side].normal, *way);
}

/// Sections follow their leads, and beside a corner they leave in one direction on both sides of it. In between they turn little by little.
void BlendWays::followLeads(int side) {
    struct Stop {
        double share;
        Vector way;          ///< 0: as it would by itself
        bool isLed = false;  ///< else it only counts where the line has a corner
    };
    std::vector<Stop> stops;
    const auto add = [&](double share, const Vector& way = {}, bool isLed = false) {
        const auto isThere = [=](const Stop& stop) { return std::abs(stop.share - share) < kBeside; };
        if (share >= 0 && share <= 1 && std::ranges::none_of(stops, isThere))
            stops.push_back({share, way, isLed});
    };
    for (const BlendLead& lead : m_options.leads[side]) add(lead.share, lead.way, true);
    add(0), add(1);
    const double from = m_options.from[side], to = m_options.to[side];
    for (const Crossing& its : m_joints[side]->breaks) add((its.share - from) / (to - from));
    std::ranges::sort(stops, {}, &Stop::share);

    const auto first = m_joints[side]->at(from, JointOrder::Position),
               last = m_joints[side]->at(to, JointOrder::Position);
    const bool isRing =
        first && last && distance(first->place, last->place) < 1e-6 && groundsAt(0) && groundsAt(1);
    if (!isRing && stops.size() == 2 && m_options.leads[side].empty()) return;
    MO_ValueLaw turn;
    for (const Stop& stop : stops) {
        const bool isFirst = stop.share == 0, isLast = stop.share == 1;
        const double behind = isLast ? (isRing ? kBeside : 1 - kBeside) : stop.share + kBeside,
                     before = isFirst ? (isRing ? 1 - kBeside : kBeside) : stop.share - kBeside;
        const auto grounds = groundsAt(before), next = groundsAt(behind);
        const auto way = grounds ? plainWay(side, *grounds) : std::nullopt,
                   nextWay = next ? plainWay(side, *next) : std::nullopt;
        if (!way || !nextWay) continue;
        constexpr double kSame = 100 * kBeside;  // what turns evenly goes no farther on the way between them
        const bool isCorner = (*nextWay - *way).length() > kSame;
        if (!isCorner && !isFirst && !isLast && !stop.isLed) continue;
        const Vector asked = stop.way.length2() > 0 || !isCorner
                                 ? stop.way
                                 : commonWay(*way, *nextWay, grounds->at(side), next->at(side));
        if (isCorner && !isFirst) {
            turn.add(stop.share, turnTo(*way, asked, grounds->at(side).normal));
            m_turns[side].push_back({stop.share, std::exchange(turn, {})});
        }
        if (!isCorner || !isLast) turn.add(stop.share, turnTo(*nextWay, asked, next->at(side).normal));
    }
    if (!turn.samples.empty()) m_turns[side].push_back({1, turn});
    for (Stretch& stretch : m_turns[side]) stretch.turn.buildSpline(false);
}

/// Where a line bends otherwise all at once, the ways off it turn at another speed from there on. Between lines that don't face each other
/// squarely the surface would have an edge there. So they turn a little more or less up to the next such place.
void BlendWays::easeLeaps(int side, const std::vector<double>& leaps, bool isRing) {
    /// How much faster they turn where the line arrives, and where it goes on.
    const auto easedAt = [&](double arrives, double leaves) -> std::optional<std::array<double, 2>> {
        const auto before = turningBeside(side, arrives, -1), behind = turningBeside(side, leaves, 1);
        constexpr double kSquare = 1e-3, kCorner = 1e-3, kTogether = 1e-6;
        const auto last = groundsAt(arrives), next = groundsAt(leaves);
        if (!before || !behind || !last || !next || (behind->along - before->along).length() > kCorner ||
            distance(last->at(side).place, next->at(side).place) > kTogether)
            return std::nullopt;
        const Vector across = next->at(1 - side).place - next->at(side).place;
        if (std::abs(dot(across, behind->along)) <= kSquare * across.length()) return std::nullopt;
        const double leap = behind->turn - before->turn;
        return std::array{leap / 2 * before->speed, -leap / 2 * behind->speed};
    };
    Easing easing(leaps, isRing);
    for (Easing::Stop& stop : easing.stops)
        if (stop.share > 0 && stop.share < 1)
            if (const auto its = easedAt(stop.share, stop.share))
                stop.before = its->at(0), stop.behind = its->at(1);
    if (!isRing && !leaps.empty())  // one that is closed may begin at the other one's corner
        if (const auto its = easedAt(1, 0))
            easing.stops.back().before = its->at(0), easing.stops.front().behind = its->at(1);
    m_easings[side] = std::move(easing);
}

/// On one side of a place.
std::optional<BlendWays::Turning> BlendWays::turningBeside(int side, double share, int direction) const {
    constexpr double kStep = 1e-5, kSlope[] = {-2.5, 4, -1.5};  // at 0, of a parabola through 1, 2 and 3
    const double step = direction * kStep;
    Vector along, turning, way, normal;
    for (int k = 3; k > 0; --k) {
        const auto grounds = groundsAt(share + k * step);
        const auto its = grounds ? from(side, share + k * step, *grounds) : std::nullopt;
        if (!its) return std::nullopt;
        const JointGround& ground = grounds->at(side);
        along += kSlope[k - 1] / step * Vector(ground.place), turning += kSlope[k - 1] / step * *its;
        way = *its, normal = ground.normal;
    }
    const double speed = along.length();
    if (!along.normalize()) return std::nullopt;
    return Turning{along, speed, dot(cross(way, turning), normal) / speed};
}

Easing::Easing(const std::vector<double>& leaps, bool isRing) : isRing(isRing) {
    if (leaps.empty()) return;
    if (!isRing) stops.push_back({0});
    for (const double share : leaps) stops.push_back({share});
    if (!isRing) stops.push_back({1});
}

double Easing::at(double share) const {
    const auto next = std::ranges::upper_bound(stops, share, {}, &Stop::share);
    const bool isFirst = next == stops.begin(), isLast = next == stops.end();
    if (stops.empty() || (!isRing && (isFirst || isLast))) return 0;
    const Stop &from = isFirst ? stops.back() : next[-1], &to = isLast ? stops.front() : *next;
    const double start = from.share - (isFirst ? 1 : 0), wide = to.share + (isLast ? 1 : 0) - start,
                 x = (share - start) / wide, y = 1 - x;
    return wide * x * y * (y * from.behind - x * to.before);
}

std::vector<double> MS_leaps_along(std::span<const Joint* const> lines, const BlendOptions& options) {
    constexpr double kAtEnd = 1e-4;  // or where a ring closes: there is no looking to both sides
    std::vector<double> leaps;
    for (size_t i = 0; i < lines.size(); ++i) {
        const double from = options.from[i > 0], to = options.to[i > 0];
        for (const Crossing& turn : lines[i]->breaks) {
            const double share = (turn.share - from) / (to - from);
            if (share > kAtEnd && share < 1 - kAtEnd && turn.smooth < 2 && !runsOnAt(*lines[i], turn.share))
                leaps.push_back(share);
        }
    }
    std::ranges::sort(leaps);
    constexpr double kOne = 1e-5;  // both lines bend there, and a span between them would be a sliver
    const auto areOne = [](double a, double b) { return b - a < kOne; };
    leaps.erase(std::ranges::unique(leaps, areOne).begin(), leaps.end());
    return leaps;
}
