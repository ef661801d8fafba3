/*
 * Builds a surface for a four-sided face by leading lines, or arcs about an axis, from one section
 * to the opposite one. The sides are first put in an order in which opposite curves run alike,
 * then both ribs are tested for being straight, for a turned face after rolling the sides out.
 * Sections are passed by shares of their length, and a pairing tells which shares lie opposite of
 * each other: equal ones where a section is merely moved, else those whose tangent planes agree.
 * What leads across is then fitted as a function of that share. A failed test or fit gives
 * nothing.
 */
#include "shapes/networks/ruled.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/folds.h"
#include "shapes/networks/turned_space.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// From one end to the other. Nothing where it bends.
std::optional<Vector> straightWay(const zq_spline& side, double tolerance) {
    constexpr int kSteps = 8;
    const Vector start = derivativesAt(side, 0)[0];
    Vector way = derivativesAt(side, 1)[0] - start;
    if (!(way.length() > tolerance)) return std::nullopt;
    way.normalize();
    // The cross product with a unit vector is the distance from the straight line, so the
    // tolerance is a length. Both ends lie on that line anyway, which leaves seven places to test.
    for (int k = 1; k < kSteps; ++k)
        if (cross(derivativesAt(side, double(k) / kSteps)[0] - start, way).length() > tolerance)
            return std::nullopt;
    return way;
}

// Measured straight from end to end: that is the length of a straight side, but only the chord of
// an arc. A half circle of radius 5 gives 10.
double lengthOf(const zq_spline& line) {
    return (derivativesAt(line, 1)[0] - derivativesAt(line, 0)[0]).length();
}

std::pair<double, double> reachAlong(const zq_spline& curve, const Vector& way) {
    constexpr int kSteps = 8;
    std::pair reach{HUGE_VAL, -HUGE_VAL};
    for (int k = 0; k <= kSteps; ++k) {
        const double its = dot(way, derivativesAt(curve, double(k) / kSteps)[0]);
        reach = {std::min(reach.first, its), std::max(reach.second, its)};
    }
    return reach;
}

/// One end of a face, passed as evenly as it goes on when it is seen along a way, or in space without one.
class Section {
 public:
    // Keeps a reference to the side, which therefore has to outlive the section. The copy is
    // flattened across a unit way: along (0, 0, 1) the control point (3, 4, 7) becomes (3, 4, 0).
    // Its passage is measured only after that, so sections that differ just in height along the
    // way get the same shares.
    Section(const zq_spline& side, const Vector& way) : m_side(side), m_seen(zq_bs_copy(&side)) {
        for (int i = 0; i < m_seen->cvCount(); ++i) {
            const Vector place(m_seen->cv(i)), across = place - dot(place, way) * way;
            std::copy_n(across.data(), 3, m_seen->cv(i));
        }
        m_passage.emplace(*m_seen, kEven);
    }
    double length() const { return m_passage->length(); }
    /// Where it goes on from a line into an arc, or bends otherwise all at once.
    std::vector<double> bends() const {
        const std::vector<CurveBend> bends = MC_bends_along(*m_seen);
        std::vector<double> shares;
        for (const double way : m_passage->joints()) {
            constexpr double kSame = 1e-5;
            const double at = m_passage->parameterAt(way);
            if (std::ranges::any_of(bends,
                                    [=](const CurveBend& its) { return std::abs(its.t - at) < kSame; }))
                shares.push_back(way / length());
        }
        return shares;
    }
    Vector placeAt(double share) const { return derivativesAt(m_side, parameterAt(share))[0]; }
    /// How it goes on there. What lies behind an end does so the same way.
    Vector slopeAt(double share) const {
        // The chain rule: per share the parameter moves by the length over the speed of the
        // flattened copy, 10 / 20 = 0.5 for instance, and the side's own derivative is scaled by
        // that. Where the side climbs along the way, the slope is thus longer than length().
        const double at = parameterAt(share);
        return length() / derivativesAt(*m_seen, at)[1].length() * derivativesAt(m_side, at)[1];
    }
    Vector seenAt(double share) const { return derivativesAt(*m_seen, parameterAt(share))[0]; }

 private:
    static constexpr double kEven = 1e-6;
    double parameterAt(double share) const { return m_passage->parameterAt(share * length()); }

    const zq_spline& m_side;
    ZqOwned<zq_spline> m_seen;
    std::optional<EvenSpeed> m_passage;
};

/// By which angle the tangent plane turns along the line from a place of one section to one of the other.
double twistBetween(const Section& from, const Section& to, double a, double b) {
    // The result is the sine of the angle, signed about the line, as both normals are unit vectors
    // across it. Normals that point opposite ways give 0, too, since the plane is the same. The
    // two places have to differ, or the line has no direction.
    Vector line = to.placeAt(b) - from.placeAt(a);
    line.normalize();
    Vector one = cross(from.slopeAt(a), line), other = cross(to.slopeAt(b), line);
    one.normalize(), other.normalize();
    return dot(cross(one, other), line);
}

/// Which places of two sections have one tangent plane. Where the face is flat all do: there the second one is passed at a speed that goes
/// over smoothly from bend to bend.
class Pairing {
 public:
    Pairing(const Section& from, const Section& to) {
        // Bends are matched by their order alone. If one section has more of them than the other,
        // both lists are dropped and there is a single stretch from 0 to 1.
        std::vector<double> ends = from.bends(), others = to.bends();
        if (ends.size() != others.size()) ends.clear(), others.clear();
        ends.insert(ends.begin(), 0), others.insert(others.begin(), 0);
        ends.push_back(1), others.push_back(1);
        // Where two stretches meet, the place is entered once: 17 places without a bend, 33 with
        // one. So bends and ends sit at multiples of kEach, by which settle() recognizes them.
        for (size_t i = 0; i + 1 < ends.size(); ++i)
            for (int k = i == 0 ? 0 : 1; k <= kEach; ++k)
                m_places.push_back(std::lerp(ends[i], ends[i + 1], double(k) / kEach));
        const int count = static_cast<int>(m_places.size());
        m_values.resize(2 * count);
        for (int k = 0; k < count; ++k) {
            const int i = std::min(k / kEach, static_cast<int>(ends.size()) - 2);
            const double rise = others[i + 1] - others[i];
            m_values[2 * k] = others[i] + rise * (k - i * kEach) / kEach;
            m_values[2 * k + 1] = rise / (ends[i + 1] - ends[i]);
        }
        settle(from, to);
    }
    /// Whether there are such places for all, one after the other.
    bool isFound() const {
        // Each place has to gain more than a fifth of what the first section gains, 0.0125 for
        // places 0.0625 apart, so the pairing neither runs back nor stalls. The negated comparison
        // also refuses values that aren't numbers.
        constexpr double kHardly = 0.02, kSlowest = 0.2;
        for (size_t k = 0; k + 1 < m_places.size(); ++k)
            if (!(m_values[2 * k + 2] - m_values[2 * k] > kSlowest * (m_places[k + 1] - m_places[k])))
                return false;
        return m_twist < kHardly;
    }
    std::array<double, 2> at(double share) const {
        const auto next = std::upper_bound(m_places.begin() + 1, m_places.end() - 1, share);
        const auto k = next - m_places.begin() - 1;
        const double h = *next - next[-1], x = (share - next[-1]) / h, y = 1 - x;
        const double from = m_values[2 * k], to = m_values[2 * k + 2], slope = m_values[2 * k + 1],
                     last = m_values[2 * k + 3];
        // A cubic with given values and slopes at both places, then its derivative. Halfway from 0
        // to 0.0625, with h = 0.0625 and both slopes 1, that is 0.03125 and 1.5 - 0.25 - 0.25 = 1.
        return {y * y * (1 + 2 * x) * from + x * x * (1 + 2 * y) * to + h * x * y * (y * slope - x * last),
                6 * x * y * (to - from) / h + y * (1 - 3 * x) * slope + x * (1 - 3 * y) * last};
    }

 private:
    static constexpr int kEach = 16;  ///< places from bend to bend

    // Each round takes the twists as linear around the current values and solves for a change of
    // all shares and slopes at once. Places with a clear pull go where tangent planes agree, the
    // others follow the beam between them. The twist that isFound() looks at was measured at the
    // start of the last round, before its step was added.
    void settle(const Section& from, const Section& to) {
        constexpr int kRounds = 12;
        const Eigen::MatrixXd calm = calmness();
        for (int round = 0; round < kRounds; ++round) {
            Eigen::MatrixXd factors = calm;
            Eigen::VectorXd right = -calm * m_values;
            m_twist = 0;
            for (int k = 0; k < static_cast<int>(m_places.size()); ++k) {
                const Pull pull = pullAt(from, to, k);
                m_twist = std::max(m_twist, std::abs(pull.twist));
                factors(2 * k, 2 * k) += pull.weight, right[2 * k] += pull.weight * pull.step;
                if (k % kEach != 0) continue;  // a bend stays opposite of its own
                // Clearing the column along with the row keeps the matrix symmetric, as ldlt()
                // needs it. Nothing has to be carried to the right side for that, because the
                // change held there is 0.
                factors.row(2 * k).setZero(), factors.col(2 * k).setZero();
                factors(2 * k, 2 * k) = 1, right[2 * k] = 0;
            }
            const Eigen::VectorXd step = factors.ldlt().solve(right);
            m_values += step;
            constexpr double kNothing = 1e-8;
            if (step.cwiseAbs().maxCoeff() < kNothing) break;
        }
    }
    /// Towards where the tangent planes agree.
    struct Pull {
        double twist, step = 0, weight = 0;
    };
    Pull pullAt(const Section& from, const Section& to, int k) const {
        constexpr double kStep = 1e-4, kBends = 1e-6;
        const double a = m_places[k], b = std::clamp(m_values[2 * k], 0., 1.);
        const auto riseAt = [](double at, const auto& twistAt) {
            const double low = std::max(0., at - kStep), high = std::min(1., at + kStep);
            return (twistAt(high) - twistAt(low)) / (high - low);
        };
        const double twist = twistBetween(from, to, a, b),
                     rise = riseAt(b, [&](double t) { return twistBetween(from, to, a, t); }),
                     other = riseAt(a, [&](double t) { return twistBetween(from, to, t, b); }),
                     bend = std::min(std::abs(rise), std::abs(other));  // 0 where either section is flat
        // Without a noticeable bend the step would divide by next to nothing, so only the twist is
        // reported and the weight stays 0. Otherwise this is Newton's step, and its weight fades
        // with the square of the weaker bend.
        if (bend < kBends) return {twist};
        return {twist, -twist / rise, bend * bend};
    }
    /// What a beam under tension would take to follow: so little that tangent planes hardly notice.
    Eigen::MatrixXd calmness() const {
        // A block covers share and slope at two neighbouring places, so consecutive blocks overlap
        // in two rows. Bending counts kSoon squared against the tension, by which a disturbance
        // dies down over about a tenth of the section.
        constexpr double kSlight = 1e-8, kSoon = 0.1;
        Eigen::MatrixXd sum = Eigen::MatrixXd::Zero(m_values.size(), m_values.size());
        for (size_t k = 0; k + 1 < m_places.size(); ++k) {
            const double h = m_places[k + 1] - m_places[k], h2 = h * h;
            Eigen::Matrix4d bends, stretches;
            bends << 12, 6 * h, -12, 6 * h, 6 * h, 4 * h2, -6 * h, 2 * h2, -12, -6 * h, 12, -6 * h, 6 * h,
                2 * h2, -6 * h, 4 * h2;
            stretches << 36, 3 * h, -36, 3 * h, 3 * h, 4 * h2, -3 * h, -h2, -36, -3 * h, 36, -3 * h, 3 * h,
                -h2, -3 * h, 4 * h2;
            const auto at = static_cast<Eigen::Index>(2 * k);
            sum.block<4, 4>(at, at) += kSlight * (kSoon * kSoon / (h2 * h) * bends + stretches / (30 * h));
        }
        return sum;
    }

    std::vector<double> m_places;
    Eigen::VectorXd m_values;  ///< at each place the share of the other section, and its slope
    double m_twist = 0;
};

/// What leads from one section to the other: straight lines, or arcs where both are rolled out.
struct Across {
    const TurnedSpace* turned = nullptr;

    int degree() const { return turned ? TurnedSpace::kDegree : 3; }
    std::vector<double> knots() const {
        return turned ? turned->knots() : std::vector<double>{0, 0, 0, 1, 1, 1};
    }
    /// Control points.
    std::vector<Vector> between(const Vector& from, const Vector& to) const {
        if (turned) return turned->arcBetween(from, to);
        return {from, (2 * from + to) / 3, (from + 2 * to) / 3, to};
    }
    std::vector<Vector> slopesBetween(const Vector& from, const Vector& to, const Vector& fromSlope,
                                      const Vector& toSlope) const {
        // Points on a straight line depend linearly on its ends, so slopes can go through the same
        // formula. Those of an arc don't, hence the difference between one slightly ahead and one
        // slightly behind.
        if (!turned) return between(fromSlope, toSlope);
        constexpr double kStep = 1e-5;
        std::vector<Vector> slopes = between(from + kStep * fromSlope, to + kStep * toSlope);
        const std::vector<Vector> before = between(from - kStep * fromSlope, to - kStep * toSlope);
        for (size_t i = 0; i < slopes.size(); ++i) slopes[i] = (slopes[i] - before[i]) / (2 * kStep);
        return slopes;
    }
};

using PlaceAt = std::function<std::array<double, 2>(double share)>;
// All control points across at one share form one long value, 12 numbers for straight lines, and
// that is fitted over the share. Each control point of the fit therefore becomes a row of the
// surface: u leads from one section to the other, v runs along them. Null if there is no fit or
// the surface folds back.
ZqOwned<zq_surface> surfaceBetween(const Section& from, const Section& to, const PlaceAt& opposite,
                                   double tolerance, const Across& across = {}) {
    constexpr int kMostSpans = 100, kDegree = 5;
    const auto write = [](const std::vector<Vector>& points, double* out) {
        for (const Vector& its : points) out = std::copy_n(its.data(), 3, out);
    };
    const auto slopeAt = [&](double share) {
        const auto [other, rise] = opposite(share);
        const std::vector<Vector> slopes = across.slopesBetween(
            from.placeAt(share), to.placeAt(other), from.slopeAt(share), rise * to.slopeAt(other));
        std::vector<double> all(3 * slopes.size());
        write(slopes, all.data());
        return all;
    };
    const std::vector<double> knots = across.knots(), start = slopeAt(0), end = slopeAt(1);
    nurbs::FittedFunction all;
    all.size = static_cast<int>(start.size()), all.degree = kDegree, all.leaps = from.bends();
    all.value = [&](double t, double* out) {
        write(across.between(from.placeAt(t), to.placeAt(opposite(t)[0])), out);
        return true;
    };
    all.startDerivative = start.data(), all.endDerivative = end.data();
    const std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(all, tolerance, kMostSpans);
    if (!fitted) return {};
    const int count = all.size / 3;
    ZqOwned<zq_surface> surface(zq_bld_srf(3, across.degree(), kDegree, count - across.degree(),
                                           fitted->spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    surface->u.knots = knots, surface->v.knots = fitted->knots;
    for (int b = 0; b < fitted->cvCount(); ++b)
        for (int a = 0; a < count; ++a) std::copy_n(fitted->cv(b) + 3 * a, 3, surface->cv(a, b));
    constexpr double kBeside = 0.01;
    return foldsBack(*surface, kBeside, true) ? nullptr : std::move(surface);
}

/// One is the other, as nearly as crossings are found where a line goes on into an arc, moved that way.
ZqOwned<zq_surface> drawnOut(const zq_spline& one, const zq_spline& other, const Vector& way, double gap,
                             double tolerance, const Across& across = {}) {
    const Section from(one, way), to(other, way);
    if (!(from.length() > tolerance) || std::abs(from.length() - to.length()) > gap) return {};
    // Sections of equal length can still differ in shape, so 33 places are compared. Both are seen
    // along the way, so their distance in that direction doesn't count.
    constexpr int kSteps = 32;
    for (int k = 0; k <= kSteps; ++k)
        if ((from.seenAt(double(k) / kSteps) - to.seenAt(double(k) / kSteps)).length() > gap) return {};
    const auto sameShare = [](double share) { return std::array{share, 1.}; };
    return surfaceBetween(from, to, sameShare, tolerance, across);
}

ZqOwned<zq_surface> alongTangentPlanes(const zq_spline& one, const zq_spline& other, double tolerance) {
    const Section from(one, {}), to(other, {});
    if (!(std::min(from.length(), to.length()) > tolerance)) return {};
    // Checked before the pairing is solved, because that keeps the ends opposite of each other and
    // could not remove a twist there.
    constexpr double kSmooth = 2e-3;  // what lies beside it shares the tangent planes of its straight sides
    for (const double end : {0., 1.})
        if (std::abs(twistBetween(from, to, end, end)) > kSmooth) return {};
    const Pairing pairing(from, to);
    if (!pairing.isFound()) return {};
    return surfaceBetween(
        from, to, [&](double share) { return pairing.at(share); }, tolerance);
}

}  // namespace

void RuledFace::giveTo(Face& face) {
    face.sides = std::move(sides), face.turns = std::move(turns);
    face.paired.clear(), face.woven = std::move(surface), face.isRuled = true;
}

namespace {

/// A face's sides from one of them on. The last two curves run backwards: then opposite ones run the same way.
struct Between {
    RuledFace face;
    ZqOwned<zq_spline> curves[4];

    Between(const Graph& graph, const Face& whole, int first) {
        for (int i = 0; i < 4; ++i) {
            face.sides.push_back(whole.sides[(first + i) % 4]);
            face.turns.push_back(whole.turns[(first + i) % 4]);
            // Where sides follow each other round the face, curve 3, once turned, starts at the
            // start of curve 0, and curve 1 at its end. So the ribs 0 and 2 both lead from section
            // 3 to section 1.
            curves[i] = graph.curveOf(i < 2 ? face.sides[i] : face.sides[i].turned());
        }
    }
    double exact(double gap) const { return std::min(exactGap(gap, *curves[0]), exactGap(gap, *curves[1])); }
    std::optional<RuledFace> with(ZqOwned<zq_surface> surface) {
        if (!surface) return std::nullopt;
        face.surface = {surface.release(), ZqDelete()};
        return std::move(face);
    }
};

}  // namespace

std::optional<RuledFace> ruledFace(const Graph& graph, const Face& face, int first, double gap,
                                   Sections sections) {
    // This may go past 3, as Between takes its numbers modulo 4: a point at 3 gives 5, which is
    // side 1.
    if (face.sides[first % 4].parts.empty()) first += 2;  // a point lies opposite of its straight side
    Between its(graph, face, first);
    const auto& curves = its.curves;
    const bool hasTip = !curves[2];
    if (!curves[0] || !curves[1] || !curves[3] || (hasTip && !its.face.sides[2].parts.empty()))
        return std::nullopt;
    // Curves needn't meet more exactly than that. What lies beside the face may leave its sides by as much.
    const double slack = gap / 2;
    const std::optional<Vector> way = straightWay(*curves[0], slack),
                                back = hasTip ? way : straightWay(*curves[2], slack);
    if (!way || !back || dot(*way, *back) <= 0) return std::nullopt;
    const double exact = its.exact(gap),
                 length = std::max(lengthOf(*curves[0]), hasTip ? 0 : lengthOf(*curves[2]));
    ZqOwned<zq_surface> surface;
    // The sine of the angle between the ribs times the longer one is how far they part: 0.0001
    // over a length of 100 makes 0.01. Below the gap they count as parallel and a moved section is
    // tried first. A tip has borrowed the direction of its rib, so there the angle is 0.
    if (cross(*way, *back).length() * length < gap)
        surface = drawnOut(*curves[3], *curves[1], *way, gap, exact / 10);
    if (!surface && !hasTip && sections == Sections::Any)
        surface = alongTangentPlanes(*curves[3], *curves[1], exact / 10);
    return its.with(std::move(surface));
}

std::optional<RuledFace> turnedFace(const Graph& graph, const Face& face, int first, double gap) {
    Between its(graph, face, first);
    const auto& curves = its.curves;
    if (std::ranges::any_of(curves, [](const auto& curve) { return !curve; })) return std::nullopt;
    const double slack = gap / 2, tolerance = its.exact(gap) / 10;
    const bool isFirstLonger = lengthOf(*curves[0]) > lengthOf(*curves[2]);
    const std::optional<TurnedSpace> space = TurnedSpace::round(*curves[isFirstLonger ? 0 : 2], slack);
    if (!space) return std::nullopt;
    // Rolled out, arcs about the axis have to be straight lines along TurnedSpace::way(), so the
    // ribs can be tested much like those of a flat face. A single curve that can't be rolled out
    // ends the attempt.
    ZqOwned<zq_spline> rolled[4];
    for (int i = 0; i < 4; ++i)
        if (rolled[i] = space->rolledOut(*curves[i], tolerance); !rolled[i]) return std::nullopt;
    for (const int rib : {0, 2}) {
        const std::optional<Vector> way = straightWay(*rolled[rib], slack);
        if (!way || dot(*way, TurnedSpace::way()) <= 0 ||
            cross(*way, TurnedSpace::way()).length() * lengthOf(*rolled[rib]) > gap)
            return std::nullopt;
    }
    // A bead over a roof has round ends, too, but these are its section.
    const auto isInPlane = [&](int section) {
        const auto [low, high] = reachAlong(*rolled[section], TurnedSpace::way());
        return high - low < gap;
    };
    // These are chords. Where the longer arc doesn't exceed both sections, at least one section
    // has to stay within the gap of a plane across the way.
    const bool goesRound =
        lengthOf(*curves[isFirstLonger ? 0 : 2]) > std::max(lengthOf(*curves[1]), lengthOf(*curves[3]));
    if (!goesRound && !isInPlane(1) && !isInPlane(3)) return std::nullopt;
    return its.with(drawnOut(*rolled[3], *rolled[1], TurnedSpace::way(), gap, tolerance, {&*space}));
}

}  // namespace curvenet
