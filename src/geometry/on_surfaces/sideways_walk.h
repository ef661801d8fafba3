// Ways over a surface that leave a line on it at a right angle. Places and directions are those of its parameters.
#pragma once
#include <array>
#include <cmath>
#include <functional>
#include <optional>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"

class SidewaysWalk {
 public:
    using Uv = std::array<double, 2>;

    /// Straight ways turn only as the surface does. Others leave the line at a right angle in the parameters, and keep to that line.
    SidewaysWalk(const zq_surface& surface, bool isStraight, double distance);

    double distance;  ///< to the left, seen from where the normal points to
    int steps = 4;

    /// Where the way ends that leaves a place to the left of a direction. It may first go straight ahead. Nothing where it leads over a
    /// pole, or beyond a side where the surface stands still.
    std::optional<Uv> end(const Uv& from, const Uv& direction, double ahead = 0) const;

    /// All directions at a place, as angles from one towards its left. Null at a pole.
    std::function<Uv(double)> directionsAt(const Uv& place, const Uv& first) const;

 private:
    struct Place;

    std::optional<Uv> endAfter(int steps, const Uv& from, const Uv& direction, double ahead) const;
    std::optional<Place> placeAt(const Uv& uv) const;
    std::optional<Place> nextTo(const qxLinear::Vector& point, const Place& from, double step) const;
    std::optional<Place> straightOn(const Place& from, qxLinear::Vector& way, double step) const;
    std::optional<Place> onLine(const Place& from, const Uv& direction, double step) const;

    nurbs::SurfaceView m_surface;
    bool m_isStraight;
    Uv m_first{-HUGE_VAL, -HUGE_VAL},
        m_last{HUGE_VAL, HUGE_VAL};  ///< behind a side where it stands still, it turns back
};
