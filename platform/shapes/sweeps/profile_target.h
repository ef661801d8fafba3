// Has a section touch a curve or surfaces, wherever it is.
#pragma once
#include "nurbs/closest/closest.h"
#include "shapes/sweeps/followed_root.h"
#include "shapes/sweeps/rail_corners.h"
#include "shapes/sweeps/rail_pairs.h"
#include "shapes/sweeps/sweep.h"

/// What becomes of coordinates in a section's frame.
struct SectionChange {
    double xx = 1, xy = 0, yx = 0, yy = 1, z = 1;
    double zx = 0, zy = 0;  ///< it leans along the rail

    qxLinear::Vector operator()(const qxLinear::Vector& v) const {
        return {xx * v.x() + xy * v.y(), yx * v.x() + yy * v.y(), zx * v.x() + zy * v.y() + z * v.z()};
    }
    static SectionChange turn(double angle);
    static SectionChange growth(double size) { return {size, 0, 0, size, size}; }
};

class ProfileTarget {
 public:
    /// The functions tell of each place of the rail how a section stands there, and what is to touch the target, in its coordinates. They
    /// have to live as long.
    using FrameAt = std::function<SectionFrame(double t)>;
    using PlaceAt = std::function<qxLinear::Vector(double t)>;
    ProfileTarget(const SweepTarget& target, const zq_spline& rail, double start, FrameAt frameAt,
                  PlaceAt placeAt);
    ProfileTarget(const ProfileTarget&) = delete;

    /// False where it isn't reached all along.
    bool isReached() const { return m_isReached; }
    SectionChange at(double t) const;

 private:
    std::optional<double> above(const qxLinear::Point& place) const;
    std::optional<double> heightAt(double t, double value) const;
    std::optional<double> solveHeight(double t, double guess) const;
    std::optional<double> solveCrossing(double t, double guess) const;
    std::optional<double> firstHeight(double start) const;
    std::optional<double> firstCrossing(double start) const;
    void goByLength(const zq_spline& rail, double start);
    double beginWith(const zq_spline& rail, double start, double place);
    SectionChange changeBy(double value) const {
        return m_target.way == SweepTarget::Turn ? SectionChange::turn(value) : SectionChange::growth(value);
    }

    const SweepTarget& m_target;
    const FrameAt m_frameAt;
    const PlaceAt m_placeAt;
    std::vector<nurbs::SurfaceSearch> m_surfaces;
    FollowedRoot m_root;             ///< an angle or a size, or the curve's parameter
    ZqOwned<zq_spline> m_alongRail;  ///< the target, running as the rail does
    /// In place of the root, where sections lean to reach the target.
    std::unique_ptr<const RailPairs> m_pairs;
    bool m_isReached = false;
};
