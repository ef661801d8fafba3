#include "shapes/sweeps/scaled_profiles.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/numbers/tolerances.h"

namespace sweeping {

ScaledProfiles::ScaledProfiles(const SectionStand& stand, std::span<const Curve> profiles,
                               std::span<const RailPair> places, const SweepOptions& options, bool goesRound)
    : m_stand(stand),
      m_keepsHeight(options.fit == SweepFit::ScaledAcross),
      m_count(profiles.size() - (goesRound ? 1 : 0)),
      m_ways{RailWays(stand.first), RailWays(stand.second)},
      m_across(sharesAcross(*profiles[0])) {
    // Each control point goes from profile to profile more as along the rail that it is nearer to, whichever was picked first.
    for (const double share : m_across) {
        std::vector<double> stations;
        for (const RailPair& place : places) {
            const auto [first, second] = sharesAt({place.first, stand.partners.secondAt(place.first)});
            stations.push_back(std::lerp(first, second, share));
        }
        stations.resize(m_count);
        m_weights.emplace_back(
            stations,
            ProfileReach{.closed = goesRound, .middle = options.middle, .staysCubic = options.isExplicit});
    }
    for (size_t k = 0; k < profiles.size(); ++k) m_seen.push_back(seen(*profiles[k], places[k]));
    for (ProfileWeights& its : m_weights) its.calm(m_seen);
}

bool ScaledProfiles::swing() const {
    return std::ranges::any_of(m_weights, &ProfileWeights::swings);
}

/// What a section's coordinates count along, for its control points.
std::vector<Axes> ScaledProfiles::unitsAt(const Span& span, const RailPair& at, bool isDrawn) const {
    const RailMitres& mitres = m_stand.mitres;
    const double height = m_keepsHeight ? 1 : span.width;
    std::optional<RailMitres::Place> corner;
    if (mitres.areThere()) corner.emplace(mitres.placeAt(at.first, at.second, span.x, span.width));
    if (corner && isDrawn) corner->standUpright();
    std::vector<Axes> units;
    for (const double share : m_across) {
        const Axes axes = span.axes(share);
        units.push_back({axes.x * span.width, (corner ? span.wayAt(share) : axes.y) * height,
                         corner ? mitres.heightAt(*corner, share) : axes.z * height});
    }
    return units;
}

std::vector<Vector> ScaledProfiles::seen(const zq_spline& profile, const RailPair& at) const {
    const Span span = m_stand.spanAt(at);
    if (!(span.width > ZQ_tol_dist)) refuse(NoProfileBetweenRails);
    const std::vector<Axes> units = unitsAt(span, at, true);
    std::vector<Vector> points;
    for (size_t i = 0; i < units.size(); ++i) {
        const auto& [x, y, z] = units[i];
        const double lengths[] = {x.length(), y.length(), z.length()};
        const auto v = sharesOf(controlPoint(profile, static_cast<int>(i)) - span.from, x / lengths[0],
                                y / lengths[1], z / lengths[2]);
        if (!v) refuse(RailsNotAligned);
        points.emplace_back(v->x() / lengths[0], v->y() / lengths[1], v->z() / lengths[2]);
    }
    return points;
}

void ScaledProfiles::sectionAt(double t, double* out) const {
    const RailPair at{t, m_stand.partners.secondAt(t)};
    const Span span = m_stand.spanBetween(at);
    const std::vector<Axes> units = unitsAt(span, at, false);
    const auto [first, second] = sharesAt(at);
    std::vector<double> parts(m_count, 1);
    for (size_t i = 0; i < units.size(); ++i) {
        Point place = i == 0 ? span.from : span.to;
        if (i > 0 && i + 1 < units.size()) {
            Vector v;
            if (m_count > 1) m_weights[i].at(std::lerp(first, second, m_across[i]), parts.data());
            for (size_t k = 0; k < m_count; ++k) v += m_seen[k][i] * parts[k];
            place = span.from + units[i].x * v.x() + units[i].y * v.y() + units[i].z * v.z();
        }
        out = std::copy_n(place.data(), 3, out);
    }
}

}  // namespace sweeping
