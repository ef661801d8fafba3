/*
 * Computes the control points of sections between two rails from the profiles that stand there.
 * The constructor turns each profile into coordinates in units of its own span and prepares, for
 * each control point, weights along the rails. sectionAt blends these coordinates and unfolds them
 * in the units of the span at its parameter. Shares and matrix come from the first profile, so the
 * others need the same degree, knots, weights and number of control points.
 */
#include "shapes/sweeps/scaled_profiles.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/tolerances.h"

namespace sweeping {
namespace {

double parameterAt(const zq_spline& profile, double share) {
    return std::lerp(profile.start(), profile.end(), share);
}

/// While control points beside a joint of spans go the same way, it stays smooth.
bool hasJoints(const zq_spline& curve) {
    // Looks for an inner knot repeated as often as the degree. At degree 1 a knot is compared with
    // itself, so every inner knot counts, as a polyline may have a corner there.
    for (int i = curve.degree; i < curve.cvCount() - curve.degree; ++i)
        if (curve.knots[i] == curve.knots[i + curve.degree - 1]) return true;
    return false;
}

/// Multiplied by a curve's control points, it gives the places at these shares.
Eigen::SparseMatrix<double> placesOnCurve(const zq_spline& curve, const std::vector<double>& shares) {
    const int count = curve.cvCount(), degree = curve.degree;
    Eigen::SparseMatrix<double> places(count, count);
    std::vector<double> says(degree + 1);
    for (int i = 0; i < count; ++i) {
        const double t = parameterAt(curve, shares[i]);
        const int span = nurbs::findSpan(curve.knots.data(), degree, curve.spans, t);
        nurbs::basisValues(curve.knots.data(), degree, span, t, says.data());
        // Times the weights and divided by their sum, these are the rational basis values, and
        // each row adds up to 1.
        for (int k = 0; k <= degree; ++k) says[k] *= curve.weight(span + k);
        const double sum = std::accumulate(says.begin(), says.end(), 0.0);
        for (int k = 0; k <= degree; ++k) places.coeffRef(i, span + k) = says[k] / sum;
    }
    places.makeCompressed();
    return places;
}

}  // namespace

ScaledProfiles::ScaledProfiles(const SectionStand& stand, std::span<const Curve> profiles,
                               std::span<const RailPair> places, const SweepOptions& options, bool goesRound)
    : m_stand(stand),
      m_keepsHeight(options.fit == SweepFit::ScaledAcross),
      m_count(profiles.size() - (goesRound ? 1 : 0)),
      m_ways{RailWays(stand.first), RailWays(stand.second)},
      m_across(sharesAcross(*profiles[0])),
      m_passesPlaces(!hasJoints(*profiles[0])) {
    if (m_passesPlaces) m_places.compute(placesOnCurve(*profiles[0], m_across));
    // Each control point goes from profile to profile more as along the rail that it is nearer to, whichever was picked first.
    for (const double share : m_across) {
        std::vector<double> stations;
        for (const RailPair& place : places) {
            // The partner comes from secondAt, as in sectionAt, so at a profile's parameter its
            // station is met exactly. Shares of 0.4 and 0.6 on the rails give 0.45 for a control
            // point at 0.25.
            const auto [first, second] = sharesAt({place.first, stand.partners.secondAt(place.first)});
            stations.push_back(std::lerp(first, second, share));
        }
        stations.resize(m_count);
        m_weights.emplace_back(
            stations,
            ProfileReach{.closed = goesRound, .middle = options.middle, .staysCubic = options.isExplicit});
    }
    for (size_t k = 0; k < profiles.size(); ++k) m_seen.push_back(seen(*profiles[k], places[k]));
    // Has to wait until all profiles are in m_seen.
    for (ProfileWeights& its : m_weights) its.calm(m_seen);
}

bool ScaledProfiles::swing() const {
    return std::ranges::any_of(m_weights, &ProfileWeights::swings);
}

/// What a section's coordinates count along, for its control points.
std::vector<Axes> ScaledProfiles::unitsAt(const Span& span, const RailPair& at, bool isDrawn) const {
    const RailMitres& mitres = m_stand.mitres;
    // Without mitres, a point 3 high at width 2 is kept as 1.5 and stands 6 high at width 4. With
    // ScaledAcross it stays 3 high.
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
    // The lengths below are divided by, and without width x would have none. The code behind
    // counts on refuse not to return.
    if (!(span.width > ZQ_tol_dist)) refuse(NoProfileBetweenRails);
    const std::vector<Axes> units = unitsAt(span, at, true);
    std::vector<Vector> points;
    for (size_t i = 0; i < units.size(); ++i) {
        const auto& [x, y, z] = units[i];
        const double lengths[] = {x.length(), y.length(), z.length()};
        // Without joints, places on the curve are blended and sectionAt solves for the control
        // points; with joints the control points are blended directly. Both methods have to go by
        // the same flag.
        const Point drawn = m_passesPlaces ? pointAt(profile, parameterAt(profile, m_across[i]))
                                           : controlPoint(profile, static_cast<int>(i));
        // Along axes of length 1 the coordinates are lengths; divided by the units' lengths, they
        // fit a span of another width.
        const auto v = sharesOf(drawn - span.from, x / lengths[0], y / lengths[1], z / lengths[2]);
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
    // A single profile keeps the part 1 everywhere, and m_weights isn't asked.
    std::vector<double> parts(m_count, 1);
    Eigen::MatrixX3d places(units.size(), 3);
    for (size_t i = 0; i < units.size(); ++i) {
        // The first and last places are taken from the span's ends and not blended, so the section
        // meets both rails.
        Point place = i == 0 ? span.from : span.to;
        if (i > 0 && i + 1 < units.size()) {
            Vector v;
            if (m_count > 1) m_weights[i].at(std::lerp(first, second, m_across[i]), parts.data());
            // Parts of 0.25 and 0.75 on coordinates of 1.5 and 0.5 give 0.75.
            for (size_t k = 0; k < m_count; ++k) v += m_seen[k][i] * parts[k];
            place = span.from + units[i].x * v.x() + units[i].y * v.y() + units[i].z * v.z();
        }
        places.row(i) << place.x(), place.y(), place.z();
    }
    // eval puts the solution into a matrix of its own first, since `places` is also the right-hand
    // side.
    if (m_passesPlaces) places = m_places.solve(places).eval();
    using Points = Eigen::Matrix<double, Eigen::Dynamic, 3, Eigen::RowMajor>;
    // `out` needs room for three doubles per control point, written as x, y, z in turn.
    Eigen::Map<Points>(out, places.rows(), 3) = places;
}

}  // namespace sweeping
