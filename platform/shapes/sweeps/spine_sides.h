// Sections along a rail that stand across another curve.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "shapes/sweeps/rail_corners.h"

/// Where a rail and its spine turn sharp corners together, each side of the rail is led by one of the spine. That goes straight on where it
/// is too short, as a bar does up to where it is cut.
class SpineSides {
 public:
    /// The rail has to live as long.
    SpineSides(const zq_spline& rail, const zq_spline& spine);

    /// The spine; a ring may begin elsewhere.
    const zq_spline& spine() const { return *m_spine; }
    bool turnTogether() const { return m_sides.size() > 1; }
    /// All of it where they don't turn together.
    const std::vector<ZqOwned<zq_spline>>& sides() const { return m_sides; }
    /// The number of the one that leads a place of the rail.
    size_t sideAt(double t, nurbs::Side side) const;

 private:
    void pairSides();

    const zq_spline& m_rail;
    ZqOwned<zq_spline> m_spine;
    std::vector<double> m_corners;  ///< of the rail
    bool m_goesRound;               ///< the rail runs smoothly over its seam
    std::vector<ZqOwned<zq_spline>> m_sides;
    std::vector<size_t> m_leads;  ///< for each of the rail's sides; none where they don't turn together
};

/// Both have to live as long.
RailCorners::Frames framesAcrossSpine(const zq_spline& rail, const zq_spline& spine, RailWay::Turns turns);
