// A profile that keeps its size, and turns about one rail until it reaches the other one.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "shapes/sweeps/sweep_steps.h"

namespace sweeping {

class TurnedProfile {
 public:
    /// The profile as it is seen from where it met the first rail: x leads to the second one, and y along the way. `ends`: its places on
    /// both. What comes as near to the second rail as `reach` meets it.
    TurnedProfile(Curve seen, const std::array<double, 2>& ends, const SweepCurves::Profile& use,
                  SweepFit fit, double reach);

    /// Of one that is cut. `widths`: how far away the second rail is all along. Corners that all sections have stay where they were drawn.
    /// False where only some reach one: the surface comes near it.
    bool keepCorners(std::span<const double> widths);

    /// What is shown of it, where it was drawn.
    const zq_spline& shown() const { return *m_shown; }
    /// The control points of that, where the second rail is so far away.
    std::vector<Vector> at(double width) const;

 private:
    double farAt(double g) const { return distance(pointAt(*m_seen, g), Point(0, 0, 0)); }
    double placeAt(double width) const;
    std::vector<Point> cutAt(double end) const;

    const Curve m_seen;
    const std::array<double, 2> m_ends;
    const double m_reach;
    const bool m_isCut;
    double m_kept;  ///< up to here sections have all of it
    Curve m_shown;
};

}  // namespace sweeping
