// From one plane to another one.
#pragma once
#include "base/linear.h"

namespace curvenet {

/// Turns one direction into another one, and all others as little as that takes.
class Tilt {
 public:
    Tilt(const qxLinear::Vector& from, const qxLinear::Vector& to)
        : m_axis(cross(from, to)), m_cosine(dot(from, to)) {}
    qxLinear::Vector there(const qxLinear::Vector& its) const { return turned(its, m_axis); }
    qxLinear::Vector back(const qxLinear::Vector& its) const { return turned(its, -m_axis); }
    bool isNone() const {
        constexpr double kSame = 1e-6;
        return m_axis.length() <= kSame;
    }

 private:
    qxLinear::Vector turned(const qxLinear::Vector& its, const qxLinear::Vector& axis) const {
        const qxLinear::Vector across = cross(axis, its);
        return its + across + cross(axis, across) / (1 + m_cosine);
    }

    qxLinear::Vector m_axis;
    double m_cosine;
};

}  // namespace curvenet
