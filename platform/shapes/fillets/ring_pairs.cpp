#include "shapes/fillets/ring_pairs.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "nurbs/numbers/integrate.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/joints/joint_shares.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr int kPlaces = 32;

double inTurn(double share) {
    return share - std::floor(share);
}
Vector unit(Vector v) {
    v.normalize();
    return v;
}

class Ring {
 public:
    struct Place {
        Point at;
        Vector along, off;  ///< off what it lies on; 0 where that ends nowhere
        Vector right;       ///< of the line, on what it lies on
    };

    explicit Ring(const Joint& joint) : m_joint(joint) {
        for (int i = 0; i < kPlaces; ++i) m_places.push_back(placeAt(double(i) / kPlaces));
        Vector middle;
        for (const Place& place : m_places) middle += Vector(place.at) / kPlaces;
        for (const Place& place : m_places) m_size += (Vector(place.at) - middle).length() / kPlaces;
        findCorners();
    }

    /// Beyond its ends it goes on.
    Place placeAt(double share) const {
        const auto ground = m_joint.at(inTurn(share), JointOrder::Tangent);
        if (!ground) return {};
        const Vector along = unit(pointAt(share + kStep) - pointAt(share - kStep));
        return {ground->place, along, ground->beyond, ground->rightOf(along)};
    }
    const std::vector<Place>& places() const { return m_places; }
    const std::vector<double>& corners() const { return m_corners; }
    /// Where it may bend otherwise all at once, and where it begins.
    const std::vector<double>& breaks() const { return m_breaks; }
    /// Where it bends otherwise all at once, if it has no corners.
    const std::vector<double>& leaps() const {
        if (m_leaps) return *m_leaps;
        m_leaps.emplace();
        for (const double share : m_breaks)
            if (!runsOnAt(jointPart(m_joint, share - 0.5, share + 0.5), 0.5)) m_leaps->push_back(share);
        return *m_leaps;
    }
    double size() const { return m_size; }
    /// Where it begins, or a little further on, if it bends otherwise there all at once: a surface that closes there would sway.
    double calmStart() const {
        constexpr double kNear = 1e-3, kAlike = 0.5;  // radians on all of its length
        const auto turnTo = [&](double share) {
            return 2 / share * (placeAt(share).along - placeAt(share / 2).along);
        };
        if (m_joint.breaks.empty() || (turnTo(kNear) - turnTo(-kNear)).length() < kAlike) return 0;
        return m_joint.breaks[0].share / 2;
    }
    /// What it lies on ends in the same direction on both sides of each corner, as the walls of a duct do, or would if it ended there.
    bool endsSteadily() const {
        return std::ranges::all_of(m_corners, [&](double share) {
            constexpr double kBeside = 1.1 * kStep, kSame = 0.01;  // radians
            const Place before = placeAt(share - kBeside), behind = placeAt(share + kBeside);
            const bool isEdge = before.off.length2() > 0 || behind.off.length2() > 0;
            return (isEdge ? behind.off - before.off : behind.right - before.right).length() < kSame;
        });
    }
    /// It leaves what it lies on round corners, as the rim of a window does. The edge of a duct has round corners, too, but leaves that in
    /// one direction.
    bool endsRoundCorners() const {
        constexpr double kRound = 0.3;  // radians
        for (size_t i = 0; i < leaps().size(); ++i) {
            const Place before = placeAt(i > 0 ? leaps()[i - 1] : leaps().back()),
                        behind = placeAt(leaps()[i]);
            const bool isEdge = behind.off.length2() > 0;
            if ((isEdge ? behind.off - before.off : behind.right - before.right).length() > kRound)
                return true;
        }
        return false;
    }

 private:
    static constexpr double kStep = 1e-5;  ///< to either side of a place, to see how the line runs there
    Point pointAt(double share) const {
        const auto ground = m_joint.at(inTurn(share), JointOrder::Position);
        return ground ? ground->place : Point();
    }
    void findCorners() {
        constexpr double kSame = 1e-6;
        for (const Crossing& its : m_joint.breaks)
            if (its.smooth < 2 && its.share > m_breaks.back() + kSame && its.share < 1 - kSame)
                m_breaks.push_back(its.share);
        for (const double share : m_breaks) {
            constexpr double kStep = 1e-5, kSmooth = 0.01;  // radians
            const Point here = pointAt(share);
            const Vector before = unit(here - pointAt(share - kStep)),
                         behind = unit(pointAt(share + kStep) - here);
            if ((behind - before).length() > kSmooth) m_corners.push_back(share);
        }
    }

    const Joint& m_joint;
    std::vector<Place> m_places;
    std::vector<double> m_breaks{0}, m_corners;
    mutable std::optional<std::vector<double>> m_leaps;
    double m_size = 0;
};

/// How far a surface would have to turn about its way from one place to the other, and how long that is.
double strain(const Ring::Place& a, const Ring::Place& b, bool isOpposite, double size) {
    const Vector way = b.at - a.at;
    const Vector leaves = a.off.length2() > 0 ? a.off : unit(way),
                 arrives = b.off.length2() > 0 ? -b.off : unit(way);
    const Vector up = unit(cross(leaves, a.along)),
                 upThere = unit(cross(arrives, isOpposite ? -b.along : b.along)),
                 carried = MC_turned_along(MC_turned_along(up, leaves, way), way, arrives);
    constexpr double kTurn = 4;  // rather longer than twisted
    return kTurn * size * size * (carried - upThere).length2() + way.length2();
}

/// How far sections may lean from the right angle where parallel lines change their speeds all at once, and the surface doesn't show it.
/// Round corners with one middle face each other squarely. What leaves ducts straight ahead hardly bends for that, and through several
/// rings not at all.
double mostLean(std::span<const Ring> rings) {
    constexpr double kSquare = 1e-3, kStraight = 0.06;
    if (std::ranges::any_of(rings, &Ring::endsRoundCorners)) return kSquare;
    const auto isFree = [](const Ring& ring) { return ring.places()[0].off.length2() == 0; };
    return rings.size() > 2 || std::ranges::all_of(rings, isFree) ? 1 : kStraight;
}

/// Goes on round both rings.
JointLead leadRound(const std::vector<JointLead::Stop>& once) {
    std::vector<JointLead::Stop> stops;
    for (const int turn : {-1, 0, 1})
        for (const auto& [from, to, runsOn] : once) stops.push_back({from + turn, to + turn, runsOn});
    return JointLead(std::move(stops));
}

bool beginTogether(const std::vector<JointLead::Stop>& stops) {
    constexpr double kSame = 1e-6;
    return std::abs(leadRound(stops).at(0)) < kSame;
}

/// Where two smooth rings bend otherwise all at once, once round from a pair on. None where one of them does so more often.
std::vector<JointLead::Stop> leapsTogether(const Ring& first, const Ring& second, const RingPair& start) {
    const int side = start.isOpposite ? -1 : 1;
    const auto waysTo = [](std::vector<double> leaps, double start, int side) {
        for (double& leap : leaps) leap = inTurn(side * (leap - start));
        std::ranges::sort(leaps);
        return leaps;
    };
    const std::vector<double> from = waysTo(first.leaps(), start.first, 1),
                              to = waysTo(second.leaps(), start.second, side);
    const int count = static_cast<int>(from.size());
    if (count < 2 || to.size() != from.size()) return {};
    const auto mayLeap = [&](const JointLead::Stop& stop) {
        constexpr double kParallel = 1e-3;
        const Ring::Place a = first.placeAt(start.first + stop.from),
                          b = second.placeAt(start.second + side * stop.to);
        return (side * b.along - a.along).length() < kParallel &&
               std::abs(dot(unit(b.at - a.at), a.along)) <= start.lean;
    };
    std::vector<JointLead::Stop> best;
    double least = HUGE_VAL;
    for (const int by : {0, 1, -1}) {
        double apart = 0;
        std::vector<JointLead::Stop> stops;
        for (int i = 0; i < count; ++i) {
            const int k = i + by;
            stops.push_back({from[i], to[(k + count) % count] + (k < 0 ? -1 : k < count ? 0 : 1)});
            apart += std::abs(stops.back().to - from[i]);
        }
        for (JointLead::Stop& stop : stops) stop.runsOn = !mayLeap(stop);
        if (beginTogether(stops)) return stops;  // they were paired like this before
        if (apart < least * (1 - 1e-6)) least = apart, best = std::move(stops);
    }
    return best;
}

class Pairing {
 public:
    /// `isLater`: the first one has begun already, and smooth ones keep to that.
    Pairing(const Joint& first, const Joint& second, double lean, bool goesByLeaps = true,
            bool isLater = false)
        : m_first(first), m_second(second), m_lean(lean), m_goesByLeaps(goesByLeaps), m_isLater(isLater) {}

    RingPair best() const {
        RingPair best;
        double least = HUGE_VAL;
        const bool areSharp = !m_first.corners().empty() && !m_second.corners().empty();
        for (const bool isOpposite : {false, true}) {
            const RingPair its = areSharp ? atCorners(isOpposite) : amongPlaces(isOpposite);
            const double strained = sum(its);
            if (strained < least * (1 - 1e-6)) least = strained, best = its;
        }
        if (!areSharp) best = refined(best);
        best.lean = m_lean;
        const bool isSteady = m_first.endsSteadily() && m_second.endsSteadily(),
                   isAhead = areSmooth() && lieAhead(best);
        best.mayLeaveStraight = {isSteady && !(isAhead && m_first.endsRoundCorners()),
                                 isSteady && !(isAhead && m_second.endsRoundCorners())};
        return best;
    }

 private:
    double sum(const RingPair& pair) const {
        constexpr int kEven = 8;
        const int side = pair.isOpposite ? -1 : 1;
        std::vector<double> bounds;
        for (int i = 0; i <= kEven; ++i) bounds.push_back(double(i) / kEven);
        const auto addBreaks = [&](const Ring& ring, double start, int side) {
            if (ring.breaks().size() > kPlaces) return;  // of many none tells
            for (const double its : ring.breaks()) bounds.push_back(inTurn(side * (its - start)));
        };
        addBreaks(m_first, pair.first, 1), addBreaks(m_second, pair.second, side);
        std::ranges::sort(bounds);
        return nurbs::sumBetween(bounds, [&](double way) {
            return strain(m_first.placeAt(pair.first + way), m_second.placeAt(pair.second + side * way),
                          pair.isOpposite, size());
        });
    }
    double size() const { return std::midpoint(m_first.size(), m_second.size()); }
    bool areSmooth() const { return m_first.corners().empty() && m_second.corners().empty(); }
    /// Sections that leave round corners straight ahead would come together before they get to what lies there.
    bool lieAhead(const RingPair& pair) const {
        for (int i = 0; i < kPlaces; ++i) {
            const double share = double(i) / kPlaces;
            const Ring::Place a = m_first.placeAt(pair.first + share),
                              b = m_second.placeAt(pair.second + (pair.isOpposite ? -share : share));
            constexpr double kLittle = 0.01;
            const Vector way = unit(b.at - a.at);
            if (dot(way, a.off) < -kLittle || dot(way, b.off) > kLittle) return false;
        }
        return true;
    }

    /// The same where all corners come together.
    double sumBetweenCorners(size_t from, bool isOpposite) const {
        const std::vector<double>&a = m_first.corners(), &b = m_second.corners();
        const int count = int(a.size()), side = isOpposite ? -1 : 1;
        double all = 0, ways = 0;
        for (int k = 0; k < count; ++k) {
            const double start = a[k], startThere = b[(int(from) + side * k + 2 * count) % count],
                         way = k + 1 < count ? a[k + 1] - start : 1 + a[0] - start;
            const double end = b[(int(from) + side * (k + 1) + 2 * count) % count];
            double wayThere = inTurn(side * (end - startThere));
            if (wayThere == 0) wayThere = 1;
            constexpr int kBetween = 4;
            for (int i = 0; i < kBetween; ++i) {
                const double share = (i + 0.5) / kBetween;
                all +=
                    way * strain(m_first.placeAt(start + share * way),
                                 m_second.placeAt(startThere + side * share * wayThere), isOpposite, size());
            }
            ways += kBetween * way;
        }
        return all / ways;
    }

    RingPair atCorners(bool isOpposite) const {
        constexpr size_t kMost = 32;
        const size_t count = m_second.corners().size();
        const bool areAlike = count == m_first.corners().size() && count <= kMost;
        RingPair best{m_first.corners()[0], m_second.corners()[0], isOpposite};
        double least = HUGE_VAL;
        for (size_t i = 0; i < count; i += (count - 1) / kMost + 1) {  // of a polyline that is all but smooth
            const RingPair its{m_first.corners()[0], m_second.corners()[i], isOpposite};
            const double strained = areAlike ? sumBetweenCorners(i, isOpposite) : sum(its);
            if (strained < least) least = strained, best = its;
        }
        return best;
    }

    RingPair amongPlaces(bool isOpposite) const {
        const auto sumAt = [&](int shift) {
            double all = 0;
            for (int i = 0; i < kPlaces; ++i)
                all += strain(m_first.places()[i],
                              m_second.places()[(shift + (isOpposite ? kPlaces - i : i)) % kPlaces],
                              isOpposite, size());
            return all;
        };
        int best = 0;
        double least = HUGE_VAL;
        for (int shift = 0; shift < kPlaces; ++shift)
            if (const double its = sumAt(shift); its < least * (1 - 1e-9)) least = its, best = shift;
        return {0, double(best) / kPlaces, isOpposite};
    }

    /// Places alone would tell another pair wherever the rings begin: it lies where the sum is as large on both sides.
    RingPair refined(RingPair pair) const {
        const bool isOpposite = pair.isOpposite;
        constexpr double kStep = 0.5 / kPlaces, kStill = 1e-7;
        double moved = 1;
        for (int i = 0; i < 10 && std::abs(moved) > kStill; ++i) {
            const auto besideIt = [&](double way) { return sum({0, pair.second + way, isOpposite}); };
            const double before = besideIt(-kStep), here = besideIt(0), behind = besideIt(kStep),
                         bend = before + behind - 2 * here;
            moved = bend > 0 ? std::clamp((before - behind) / (2 * bend), -1., 1.) * kStep : 0;
            pair.second += moved;
        }
        constexpr double kSame = 1e-5;  // where both begin, one knot does for them
        pair.second = inTurn(pair.second);
        if (std::min(pair.second, 1 - pair.second) < kSame) pair.second = 0;
        if (areSmooth()) {
            const double start = m_isLater ? 0 : m_first.calmStart();
            return amongLeaps({start, inTurn(pair.second + (isOpposite ? -start : start)), isOpposite});
        }
        const bool isFirst = m_second.corners().empty();
        const double corner = (isFirst ? m_first : m_second).corners()[0],
                     onFirst = isFirst      ? corner
                               : isOpposite ? pair.second - corner
                                            : corner - pair.second,
                     onSecond = isFirst ? pair.second + (isOpposite ? -corner : corner) : corner;
        return {inTurn(onFirst), inTurn(onSecond), isOpposite};
    }

    /// Where they bend otherwise as often, both begin where they come together.
    RingPair amongLeaps(RingPair pair) const {
        if (!m_goesByLeaps) return pair;
        pair.lean = m_lean;
        const std::vector<JointLead::Stop> stops = leapsTogether(m_first, m_second, pair);
        if (stops.empty()) return pair;
        const double there = leadRound(stops).at(0);
        pair.second = inTurn(pair.second + (pair.isOpposite ? -there : there));
        return pair;
    }

    const Ring m_first, m_second;
    const double m_lean;
    const bool m_goesByLeaps, m_isLater;
};

}  // namespace

/// Both begin together, each at a corner if it has any.
static std::optional<JointLead> cornersTogether(const Joint& first, const Joint& second, double lean) {
    const Ring rings[] = {Ring(first), Ring(second)};
    std::vector<double> from = rings[0].corners(), to = rings[1].corners();
    if (from.empty() && to.empty()) {
        std::vector<JointLead::Stop> stops = leapsTogether(rings[0], rings[1], {.lean = lean});
        if (stops.empty()) return std::nullopt;
        if (!beginTogether(stops)) stops.insert(stops.begin(), {0, 0, true});  // as was asked for
        return leadRound(stops);
    }
    std::erase(from, 0), std::erase(to, 0);
    if (from.empty() || from.size() != to.size()) return std::nullopt;
    std::vector<JointLead::Stop> stops{{0, 0}};
    for (size_t i = 0; i < from.size(); ++i) stops.push_back({from[i], to[i]});
    return leadRound(stops);
}

/// Once round, from a place on.
static Joint ringFrom(const Joint& joint, double start, bool isBackwards) {
    start = inTurn(start);
    if (!isBackwards) return jointPart(joint, start, start + 1);
    return start > 0 ? jointPart(joint, start, start - 1) : reversedJoint(joint);
}

std::optional<JointLead> MS_bring_together(Joint (&rings)[2], const RingPair& pair) {
    rings[0] = ringFrom(rings[0], pair.first, false);
    rings[1] = ringFrom(rings[1], pair.second, pair.isOpposite);
    std::optional<JointLead> lead = cornersTogether(rings[0], rings[1], pair.lean);
    if (lead) std::ranges::move(lead->together({std::move(rings[0]), std::move(rings[1])}), rings);
    return lead;
}

/// Where an open line has a corner or bends otherwise all at once, with its ends.
static std::vector<double> stopsAlong(const Joint& line) {
    constexpr double kSame = 1e-6;
    std::vector<double> stops{0};
    for (const Crossing& its : line.breaks)
        if (its.smooth < 2 && its.share > stops.back() + kSame && its.share < 1 - kSame &&
            !runsOnAt(line, its.share))
            stops.push_back(its.share);
    stops.push_back(1);
    return stops;
}

bool MS_has_bends(const Joint& line) {
    return stopsAlong(line).size() > 2;
}

std::optional<JointLead> MS_bring_bends_together(Joint (&lines)[2]) {
    const std::vector<double> first = stopsAlong(lines[0]), second = stopsAlong(lines[1]);
    if (first.size() < 3 || first.size() != second.size()) return std::nullopt;
    constexpr double kStep = 1e-5, kAlike = 0.2;  // radians
    const auto pointAt = [](const Joint& line, double share) {
        const auto ground = line.at(share, JointOrder::Position);
        return ground ? ground->place : Point();
    };
    const auto wayBehind = [&](const Joint& line, double share) {
        return unit(pointAt(line, share + kStep) - pointAt(line, share));
    };
    const auto turnBetween = [&](const Joint& line, double from, double to) {
        return angle(wayBehind(line, from), wayBehind(line, to - kStep));
    };
    std::vector<JointLead::Stop> stops{{0, 0}};
    for (size_t i = 1; i < first.size(); ++i) {
        const double turns[] = {turnBetween(lines[0], first[i - 1], first[i]),
                                turnBetween(lines[1], second[i - 1], second[i])};
        if (!(std::abs(turns[0] - turns[1]) < kAlike)) return std::nullopt;
        stops.push_back({first[i], second[i], true});
    }
    JointLead lead(std::move(stops));
    std::ranges::move(lead.together({std::move(lines[0]), std::move(lines[1])}), lines);
    return lead;
}

RingPair MS_pair_rings(const Joint& first, const Joint& second) {
    const Ring rings[] = {Ring(first), Ring(second)};
    return Pairing(first, second, mostLean(rings)).best();
}

RingRow MS_bring_in_row(std::span<Joint> rings) {
    std::vector<size_t> corners, leaps;
    const std::vector<Ring> asDrawn(rings.begin(), rings.end());
    for (const Ring& ring : asDrawn)
        corners.push_back(ring.corners().size()), leaps.push_back(ring.leaps().size());
    const double lean = mostLean(asDrawn);
    // A ring that goes by its leaps runs faster on one side of each than on the other. Where others don't, the surface would have an edge.
    const bool goesByLeaps = std::ranges::count(corners, 0) == std::ssize(corners) &&
                             std::ranges::count(leaps, leaps[0]) == std::ssize(leaps);
    RingRow row;
    // Each from the ring before: where that runs faster all at once, the next one has to as well.
    std::vector<JointLead> leads;
    Joint last;
    for (size_t i = 1; i < rings.size(); ++i) {
        // Corners go by those of the last ring that has some.
        size_t beside = i - 1;
        while (corners[i] > 0 && beside > 0 && corners[beside] == 0) --beside;
        if (corners[beside] == 0) beside = i - 1;
        const Joint& from = leads.empty() ? rings[beside] : last;
        const RingPair pair = Pairing(from, rings[i], lean, goesByLeaps, i > 1).best();
        for (const int end : {0, 1}) row.mayLeaveStraight[end] &= pair.mayLeaveStraight[end];
        Joint first = ringFrom(from, pair.first, false),
              second = ringFrom(rings[i], pair.second, pair.isOpposite);
        if (goesByLeaps) last = second;
        if (const auto lead =
                goesByLeaps || corners[i] > 0 ? cornersTogether(first, second, lean) : std::nullopt) {
            second = jointLedBy(std::move(second), *lead);
            if (goesByLeaps) leads.push_back(*lead);
        }
        for (size_t k = leads.size(); k-- > 1;) second = jointLedBy(std::move(second), leads[k - 1]);
        if (i == 1) rings[0] = std::move(first), row.start = pair.first;
        rings[i] = i == 1 ? std::move(second) : ringFrom(second, -pair.first, false);
    }
    const auto sharp = std::ranges::find_if(corners, [](size_t count) { return count > 0; });
    if (sharp == corners.end()) return row;
    const double start = Ring(rings[sharp - corners.begin()]).corners()[0];
    if (start > 0)
        for (Joint& ring : rings) ring = ringFrom(ring, start, false);
    row.start = inTurn(row.start + start);
    return row;
}
