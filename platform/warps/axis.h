// Curves that shapes bend along and twist about: places by the way along them, with frames.
#pragma once
#include <functional>
#include <memory>
#include <optional>

#include "nurbs/fitting/warp.h"
#include "shapes/curves/rail_frames.h"

namespace qxWarp {

class Axis {
 public:
    /// Where x points at a parameter of the curve, as near as it can: a normal of what the curve lies on. Null where nothing tells.
    /// From one such stretch to the next x turns evenly; beside them it goes along.
    using Up = std::function<std::optional<qxLinear::Vector>(double t)>;
    /// How near it keeps to the curve, as a share of its length. One that is followed closely passes its own unevenness on to what bends
    /// along it, but not to what only stands there.
    static constexpr double kToBend = 1e-5, kToStand = 1e-9;
    explicit Axis(const zq_spline& curve, const Up& up = nullptr, double near = kToBend);
    Axis() = default;  ///< not valid

    /// False for curves without length.
    bool isValid() const { return m_data != nullptr; }
    double length() const;
    bool isClosed() const;

    /// By the way from the start. It runs straight on beyond open ends.
    RailFrame at(double way) const;
    /// How long space beside the axis is there, as a share of the axis itself: 0 or less where its bends fold it.
    double shareBeside(double way, const qxLinear::Vector& away) const;
    /// The place nearest to the point.
    double wayOf(const qxLinear::Point& point) const;

 private:
    struct Data;
    std::shared_ptr<const Data> m_data;
};

/// How users move and turn what was bent along, or laid onto, another shape.
struct Placement {
    double along = 0, across = 0, up = 0;
    double turn = 0;  ///< about the axis, or about the normal: radians
    double scale = 1, scaleUp = 1;
};

template <class Io>
void fields(Io& io, Placement& placement) {
    io("along", placement.along);
    io("across", placement.across);
    io("up", placement.up);
    io("turn", placement.turn);
    io("scale", placement.scale);
    io("scaleUp", placement.scaleUp);
}

/// What lies along one axis comes to lie along the other, as far from it as before. There is no place for what is thicker than the
/// other one's bends are wide. Scaled to the length, what fills one axis fills the other, whatever the placement's scale.
nurbs::Warp bendWarp(const Axis& from, const Axis& to, const Placement& placement = {},
                     bool scaleToLength = false);
/// Turns about the axis by an angle that varies along it; `share` runs from 0 to 1.
nurbs::Warp twistWarp(const Axis& axis, std::function<double(double share)> angle);

}  // namespace qxWarp
