#include "shapes/networks/facing_rings.h"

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

/// Where a line stands on places that run different ways, rings hurry or wait beside it until they run alike. So much is left by then.
double shareLeft(double turned, double off, double room) {
    constexpr double kSoon = 5;  // none goes less than two fifths as fast
    const double ahead = 1 - turned / std::min(room, kSoon * std::abs(off));
    return ahead > 0 ? ahead * ahead * ahead : 0;
}

/// By how much one ring is turned against another one, as the sections of a blade are: lines tell that.
double twistBetween(const Turning& one, const Turning& other, size_t crossings) {
    const auto turnAt = [&](size_t k) { return one.directionOf(k) - other.directionOf(k); };
    const double first = std::remainder(turnAt(0), kRound);
    double rest = 0;
    for (size_t k = 1; k < crossings; ++k) rest += std::remainder(turnAt(k) - first, kRound);
    return first + rest / static_cast<double>(crossings);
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
        m_turns.push_back(k ? m_turns.back() + std::remainder(angle - m_turns.back(), kRound) : angle);
    }
    const Vector middle(ring.centre().data());
    for (const double way : ring.ways) m_directions.push_back(angleOf(placeOn(ring, way) - middle));
}
bool Turning::isRound() const {
    constexpr double kNearly = 0.1;
    return std::abs(m_turns.back() - m_turns[0] - kRound) < kNearly;
}
double Turning::at(double way) const {
    const double step = way / m_length * kSteps;
    const int k = std::min(static_cast<int>(step), kSteps - 1);
    return std::lerp(m_turns[k], m_turns[k + 1], step - k);
}
double Turning::wayTo(double turn) const {
    const auto next = std::upper_bound(m_turns.begin() + 1, m_turns.end() - 1, turn);
    const double step =
        static_cast<double>(next - m_turns.begin()) - 1 + (turn - next[-1]) / (next[0] - next[-1]);
    return m_length * step / kSteps;
}
void Turning::turnBy(double angle) {
    for (double& its : m_turns) its += angle;
}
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
    if (!std::ranges::all_of(axes, [&](const Vector& its) { return dot(its, up) > kAlong; })) return;
    for (size_t i = 0; i < rings.size(); ++i) {
        Turning& its = m_turnings.emplace_back(rings[i], axes[i], up);
        its.turnBy(twistBetween(m_turnings[0], its, rings[0].ways.size() - 1));
        const double ahead = its.at(0) - m_turnings[0].at(0);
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
    std::vector<std::vector<double>> ways(turnings.size(), {0});
    for (size_t k = 0; !ways.empty() && k + 1 < m_rings[0].ways.size(); ++k) {
        const auto meanAt = [&](size_t crossing) {
            double sum = 0;
            for (size_t i = 0; i < ways.size(); ++i) sum += turnings[i].at(m_rings[i].ways[crossing]);
            return sum / static_cast<double>(ways.size());
        };
        constexpr double kStep = 0.2;
        const double from = meanAt(k), room = meanAt(k + 1) - from;
        const int steps = static_cast<int>(std::ceil(room / kStep));
        for (size_t i = 0; i < ways.size(); ++i) {
            const std::vector<double>& crossings = m_rings[i].ways;
            const double first = turnings[i].at(crossings[k]) - from,
                         last = turnings[i].at(crossings[k + 1]) - from - room;
            for (int step = 1; step < steps; ++step) {
                const double turned = room * step / steps;
                ways[i].push_back(turnings[i].wayTo(from + turned + first * shareLeft(turned, first, room) +
                                                    last * shareLeft(room - turned, last, room)));
            }
            ways[i].push_back(crossings[k + 1]);
        }
    }
    const auto goesOn = [](const auto& its) { return std::ranges::is_sorted(its, std::less_equal()); };
    return std::ranges::all_of(ways, goesOn) ? std::move(ways) : std::vector<std::vector<double>>();
}

}  // namespace curvenet
