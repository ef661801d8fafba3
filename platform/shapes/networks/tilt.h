// From one plane to another one.
#pragma once
#include "shapes/chains/turned_alike.h"

namespace curvenet {

/// Turns one direction into another one, and all others as little as that takes.
class Tilt {
 public:
    Tilt(const qxLinear::Vector& from, const qxLinear::Vector& to) : m_from(from), m_to(to) {}
    qxLinear::Vector there(const qxLinear::Vector& its) const { return MC_turned_along(its, m_from, m_to); }
    qxLinear::Vector back(const qxLinear::Vector& its) const { return MC_turned_along(its, m_to, m_from); }
    bool isNone() const {
        constexpr double kSame = 1e-6;
        return cross(m_from, m_to).length() <= kSame;
    }

 private:
    qxLinear::Vector m_from, m_to;
};

}  // namespace curvenet
