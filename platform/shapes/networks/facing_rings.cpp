/*
 * Finds places on closed strands that face one another, so that surfaces can run from ring to ring
 * without twisting. The constructor gives each ring a Turning, a table of how its direction turns
 * on the way round, and lines these up with the first ring. ways() then steps through the turn
 * common to all rings and looks up where each ring has it, while Leads spreads the differences
 * found at the lines over the places between. Rings that don't suit leave no turnings, and ways()
 * answers nothing.
 */
#include "shapes/networks/facing_rings.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "shapes/networks/tilt.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

constexpr double kRound = 2 * std::numbers::pi;

Vector placeOn(const Strand& ring, double way) {
    Vector place;
    ring.placeAt(way, place.data());
    return place;
}
// Adds up the triangles between the start and each two places after one another. The sum is square
// to the ring on the whole, even if it isn't flat, and its sense tells which way round the ring
// runs.
Vector axisOf(const Strand& ring) {
    constexpr int kSteps = 64;
    const Vector start = placeOn(ring, 0);
    Vector area, before;
    for (int k = 1; k < kSteps; ++k) {
        const Vector next = placeOn(ring, ring.ways.back() * k / kSteps) - start;
        area += cross(before, next), before = next;
    }
    return unit(area);
}

/// From one place of all rings to the next one.
struct Step {
    double turn, length;
    double room;  ///< between the lines beside it
    bool isAtLine;
};

/// Where lines stand on places that run different ways, some rings are ahead there. As soon as they calmly can they run alike again, but hardly between
/// lines near each other: these tell how that goes over from one to the next.
class Leads {
 public:
    /// `most`: by how much any ring is ahead. Where that is more, it takes longer, as none may hardly get on.
    Leads(const std::vector<Step>& steps, double most) {
        constexpr double kSoon = 0.5, kNear = std::numbers::pi / 2;
        const auto count = static_cast<Eigen::Index>(steps.size());
        Eigen::MatrixXd costs = Eigen::MatrixXd::Zero(count, count);
        for (Eigen::Index k = 0; k < count; ++k) {
            const Eigen::Index last = (k + count - 1) % count, next = (k + 1) % count;
            const double before = steps[last].length, behind = steps[k].length,
                         length = (before + behind) / 2;
            // Applied to the leads, this is the change of slope at place k. Its square goes into
            // the costs, so leads bend as little as they can; the indices wrap, as the ring is
            // closed.
            Eigen::VectorXd bend = Eigen::VectorXd::Zero(count);
            bend[last] += 1 / before, bend[next] += 1 / behind, bend[k] -= 1 / before + 1 / behind;
            costs += bend * bend.transpose() / length;
            // Pulls leads back to 0. The narrower the room between lines, the weaker: with half of
            // kNear it is a sixteenth. Large leads weaken it too, so that they fade over a longer
            // way.
            costs(k, k) +=
                4 * length * std::pow(std::min(1., steps[k].room / kNear) / std::max(kSoon, most), 4);
        }
        // Rows at lines become plain equations, lead = given value, so the lines are met exactly.
        // The matrix is no longer symmetric then, which the LU solver can take.
        for (Eigen::Index k = 0; k < count; ++k)
            if (steps[k].isAtLine) costs.row(k).setZero(), costs(k, k) = 1;
        m_solver.compute(costs);
    }
    /// Of each ring, a column. `atLines`: 0 elsewhere.
    Eigen::MatrixXd of(const Eigen::MatrixXd& atLines) const { return m_solver.solve(atLines); }

 private:
    Eigen::PartialPivLU<Eigen::MatrixXd> m_solver;
};

/// By how much one ring is turned against another one, as the sections of a blade are: lines tell that.
double twistBetween(const Turning& one, const Turning& other, size_t crossings) {
    const auto turnAt = [&](size_t k) { return one.directionOf(k) - other.directionOf(k); };
    const double first = std::remainder(turnAt(0), kRound);
    double rest = 0;
    // Averages angles about the first, since they jump at half a turn: 3.1 and -3.1 give 3.1 +
    // 0.083 / 2 = 3.142, where a plain mean would say 0.
    for (size_t k = 1; k < crossings; ++k) rest += std::remainder(turnAt(k) - first, kRound);
    return first + rest / static_cast<double>(crossings);
}

/// Nothing where rings would have to go back between two lines.
std::vector<Step> stepsRound(const std::vector<Strand>& rings, const std::vector<Turning>& turnings) {
    constexpr double kStep = 0.4;
    const auto turnAt = [&](size_t line) {
        double sum = 0;
        for (size_t i = 0; i < turnings.size(); ++i) sum += turnings[i].at(rings[i].ways[line]);
        return sum / static_cast<double>(turnings.size());
    };
    std::vector<Step> steps;
    for (size_t line = 0; line + 1 < rings[0].ways.size(); ++line) {
        const double from = turnAt(line), room = turnAt(line + 1) - from;
        if (room <= 0) return {};
        // Steps are at most 0.4 and the first of each room stands on the line: a room of 1 gives
        // three of 0.333.
        const int count = static_cast<int>(std::ceil(room / kStep));
        for (int k = 0; k < count; ++k)
            steps.push_back({from + room * k / count, room / count, room, k == 0});
    }
    return steps;
}

}  // namespace

Turning::Turning(const Strand& ring, const Vector& axis, const Vector& up) : m_length(ring.ways.back()) {
    constexpr double kAside = 0.5;
    const Vector across = unit(cross(up, std::abs(up[0]) < kAside ? Vector(1, 0, 0) : Vector(0, 1, 0))),
                 beside = cross(up, across);
    const Tilt tilt(axis, up);
    const auto angleOf = [&](const Vector& way) {
        const Vector its = tilt.there(way);
        return std::atan2(dot(its, beside), dot(its, across));
    };
    for (int k = 0; k <= kSteps; ++k) {
        const double angle = angleOf(ring.directionOn(m_length * k / kSteps));
        // Each angle continues from the one before by the shorter way, so the table runs on past
        // half a turn instead of jumping back.
        m_turns.push_back(k ? m_turns.back() + std::remainder(angle - m_turns.back(), kRound) : angle);
    }
    const Vector middle(ring.centre().data());
    for (const double way : ring.ways) m_directions.push_back(angleOf(placeOn(ring, way) - middle));
}
bool Turning::isRound() const {
    constexpr double kNearly = 0.1;
    // A ring like an eight comes back with no turn at all and is refused, as is one that turns
    // twice or backwards.
    return std::abs(m_turns.back() - m_turns[0] - kRound) < kNearly;
}
double Turning::at(double way) const {
    const double step = way / m_length * kSteps;
    const int k = std::min(static_cast<int>(step), kSteps - 1);
    return std::lerp(m_turns[k], m_turns[k + 1], step - k);
}
// The inverse of at(), for turns that strictly ascend, as evened() makes sure. Turns outside the
// table go on along its first or last step.
double Turning::wayTo(double turn) const {
    const auto next = std::upper_bound(m_turns.begin() + 1, m_turns.end() - 1, turn);
    const double step =
        static_cast<double>(next - m_turns.begin()) - 1 + (turn - next[-1]) / (next[0] - next[-1]);
    return m_length * step / kSteps;
}
void Turning::turnBy(double angle) {
    for (double& its : m_turns) its += angle;
}
// Blends the turns with those of an evenly turning ring: evenness 0 changes nothing, 1 goes
// halfway, so 2 where the even one has 1 becomes 1.5. Nothing comes back if a turn still stands or
// goes back, as wayTo would then have no single answer.
std::optional<Turning> Turning::evened(double evenness) const {
    Turning its = *this;
    double mean = 0;
    for (int k = 0; k < kSteps; ++k) mean += (m_turns[k] - kRound * k / kSteps) / kSteps;
    for (int k = 0; k <= kSteps; ++k)
        its.m_turns[k] = (m_turns[k] + evenness * (mean + kRound * k / kSteps)) / (1 + evenness);
    if (!std::ranges::is_sorted(its.m_turns, std::less_equal())) return std::nullopt;
    return its;
}

FacingRings::FacingRings(const std::vector<Strand>& rings) : m_rings(rings) {
    constexpr double kAlong = 0.3;
    if (std::ranges::any_of(rings, [](const Strand& its) { return its.tip.has_value(); })) return;
    std::vector<Vector> axes;
    Vector up;
    for (const Strand& ring : rings) up += axes.emplace_back(axisOf(ring));
    up.normalize();
    // Rings tilted by more than about 72 degrees from the common axis, or running the other way
    // round, can't be matched.
    if (!std::ranges::all_of(axes, [&](const Vector& its) { return dot(its, up) > kAlong; })) return;
    for (size_t i = 0; i < rings.size(); ++i) {
        Turning& its = m_turnings.emplace_back(rings[i], axes[i], up);
        its.turnBy(twistBetween(m_turnings[0], its, rings[0].ways.size() - 1));
        const double ahead = its.at(0) - m_turnings[0].at(0);
        // Shifts by whole turns only, to start within half a turn of the first ring: 6 ahead
        // becomes -0.283. Otherwise the mean turn in stepsRound would lie between rings a whole
        // round apart.
        its.turnBy(std::remainder(ahead, kRound) - ahead);
    }
    if (!std::ranges::all_of(m_turnings, &Turning::isRound)) m_turnings.clear();
}

std::vector<std::vector<double>> FacingRings::ways(double evenness) const {
    std::vector<Turning> turnings;
    for (const Turning& its : m_turnings) {
        std::optional<Turning> evened = its.evened(evenness);
        if (!evened) return {};
        turnings.push_back(std::move(*evened));
    }
    if (turnings.empty()) return {};
    const std::vector<Step> steps = stepsRound(m_rings, turnings);
    if (steps.empty()) return {};
    Eigen::MatrixXd ahead = Eigen::MatrixXd::Zero(std::ssize(steps), std::ssize(turnings));
    // At each line, a ring's lead is its own turn there less the mean of all rings, which the step
    // has.
    for (size_t i = 0; i < turnings.size(); ++i)
        for (size_t k = 0, line = 0; k < steps.size(); ++k)
            if (steps[k].isAtLine) ahead(k, i) = turnings[i].at(m_rings[i].ways[line++]) - steps[k].turn;
    ahead = Leads(steps, ahead.cwiseAbs().maxCoeff()).of(ahead);
    std::vector<std::vector<double>> ways(turnings.size());
    for (size_t i = 0; i < ways.size(); ++i) {
        const std::vector<double>& crossings = m_rings[i].ways;
        // At lines the ring's own crossing is taken as it is, so no rounding moves it; between
        // them its turn is the common one plus its lead. All rings get equally many places.
        for (size_t k = 0, line = 0; k < steps.size(); ++k)
            ways[i].push_back(steps[k].isAtLine ? crossings[line++]
                                                : turnings[i].wayTo(steps[k].turn + ahead(k, i)));
        ways[i].push_back(crossings.back());
    }
    // Leads can push a place past its neighbour. Unless the ways of all rings strictly ascend, the
    // whole answer is empty.
    const auto goesOn = [](const auto& its) { return std::ranges::is_sorted(its, std::less_equal()); };
    return std::ranges::all_of(ways, goesOn) ? std::move(ways) : std::vector<std::vector<double>>();
}

}  // namespace curvenet
