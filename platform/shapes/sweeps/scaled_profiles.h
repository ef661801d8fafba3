// Profiles that are as wide as two rails are apart. For two_rails.cpp.
#pragma once
#include <Eigen/Dense>
#include <Eigen/SparseLU>
#include <span>
#include <vector>

#include "shapes/curves/rail_ways.h"
#include "shapes/sweeps/profile_weights.h"
#include "shapes/sweeps/section_stand.h"

namespace sweeping {

/// Each place of a profile has a frame of its own, which lies more like the rail that it is nearer to. Sections pass through as many of them
/// as they have control points. Where spans were joined, the control points themselves have these frames.
class ScaledProfiles {
 public:
    /// They have knots in common. `goesRound`: the last one is the first one again, and no crease stays there.
    ScaledProfiles(const SectionStand& stand, std::span<const Curve> profiles,
                   std::span<const RailPair> places, const SweepOptions& options, bool goesRound);

    /// Somewhere between them the surface swings far beyond what was drawn.
    bool swing() const;
    /// Writes the control points of the section at a place of the first rail.
    void sectionAt(double t, double* out) const;

 private:
    std::array<double, 2> sharesAt(const RailPair& at) const {
        return {m_ways[0].shareAt(at.first), m_ways[1].shareAt(at.second)};
    }
    std::vector<Axes> unitsAt(const Span& span, const RailPair& at, bool isDrawn) const;
    std::vector<Vector> seen(const zq_spline& profile, const RailPair& at) const;

    const SectionStand& m_stand;
    const bool m_keepsHeight;
    const size_t m_count;  ///< of profiles that differ
    const std::array<RailWays, 2> m_ways;
    const std::vector<double> m_across;  ///< how far from the first rail each of these places is, as a share
    const bool m_passesPlaces;
    /// Solved for the control points of the curve through them.
    Eigen::SparseLU<Eigen::SparseMatrix<double>> m_places;
    std::vector<ProfileWeights> m_weights;  ///< for each of them
    ProfileWeights::Profiles m_seen;        ///< in units of their sections
};

}  // namespace sweeping
