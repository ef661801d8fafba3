/*
 * Finds control points whose curve passes through places that were moved one by one. Each control
 * point gets a parameter of its own; the places there are moved by the callback, and rounds of
 * corrections then pull the curve towards them. The callback has to return as many points as it
 * gets, in the same order.
 */
#include "shapes/sweeps/profile_in_corner.h"

#include <numeric>
#include <optional>

#include "shapes/sweeps/place_on_section.h"

using qxLinear::Vector;

namespace {

/// A control point on the curve, between two others with which it lies on a line.
struct SmoothJoint {
    size_t at;
    double share;  ///< of the way from the one before it to the one behind it
};

std::optional<SmoothJoint> smoothJointAt(const zq_spline& profile, const std::vector<Vector>& points,
                                         size_t i) {
    constexpr double kStraight = 1e-6;  // radians
    // As many equal knots as the degree put this control point on the curve itself.
    if (i == 0 || i + 1 == points.size() || profile.knots[i] != profile.knots[i + profile.degree - 1])
        return std::nullopt;
    const Vector in = points[i] - points[i - 1], out = points[i + 1] - points[i];
    const double lengths = in.length() * out.length();
    if (!(dot(in, out) > 0) || cross(in, out).length() > kStraight * lengths) return std::nullopt;
    // Lengths of 1 and 3 give 0.25.
    return SmoothJoint{i, in.length() / (in.length() + out.length())};
}

}  // namespace

std::vector<Vector> pointsInCorner(const zq_spline& profile, std::vector<Vector> points,
                                   const SeenInCorner& seen) {
    if (profile.degree == 1) return seen(std::move(points));
    std::vector<PlaceOnSection> places;
    std::vector<SmoothJoint> joints;
    std::vector<Vector> drawn;
    for (size_t i = 0; i < points.size(); ++i) {
        const auto knot = profile.knots.begin() + static_cast<std::ptrdiff_t>(i);
        // The mean of the knots that belong to a control point: 0, 0 and 1 give 1/3 for a cubic.
        places.emplace_back(profile, std::accumulate(knot, knot + profile.degree, 0.) / profile.degree);
        drawn.push_back(places.back()(points));
        if (const auto joint = smoothJointAt(profile, points, i)) joints.push_back(*joint);
    }
    const std::vector<Vector> wanted = seen(std::move(drawn));
    points = seen(std::move(points));
    constexpr int kRounds = 30;
    for (int round = 0; round < kRounds; ++round) {
        std::vector<Vector> next = points;
        // Each point moves by what the curve misses at its parameter, measured on the last round's
        // points. Joints then go back between their neighbours, as the corrections alone could
        // bend the curve there.
        for (size_t i = 0; i < points.size(); ++i) next[i] += wanted[i] - places[i](points);
        points = std::move(next);
        for (const auto& [i, share] : joints) points[i] = points[i - 1] * (1 - share) + points[i + 1] * share;
    }
    return points;
}
