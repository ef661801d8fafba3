// How the lines of a wall lead from one outline to the other one above it.
#pragma once
#include <array>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

/// Two lines as functions of one parameter, passed evenly. Nothing where they are too different.
std::array<ZqOwned<zq_spline>, 2> inStep(const zq_spline& one, const zq_spline& other, double tolerance);

/// The same, so that both rise evenly. Nothing where they don't climb all the way.
std::array<ZqOwned<zq_spline>, 2> inStepUpwards(const zq_spline& one, const zq_spline& other,
                                                const qxLinear::Vector& up, double tolerance);

/// How others lead aside between two lines that go straight up, and tell nothing of that: evenly, but upright at an end behind which the wall goes on.
ZqOwned<zq_spline> calmLine(const qxLinear::Vector& up, const qxLinear::Vector& aside,
                            const std::array<bool, 2>& goesOn);

/// So much a last line counts, and not the first one, from 0 to 1: for what leads across the side on which the first one stands, and for the rest.
struct Weight {
    double across, along;
};

/// At each of its control points a line has come so far aside, and so far up. Between a first one and a last one that changes by their weight.
class LedLines {
 public:
    /// Both have the same knots. `sides`: how outlines run there, if weights differ.
    LedLines(const zq_spline& first, const zq_spline& last, const qxLinear::Vector& up,
             const std::array<qxLinear::Vector, 2>& sides = {});

    /// Of its control points.
    int count() const { return static_cast<int>(m_shares[0].size()); }
    const zq_spline& first() const { return *m_first; }
    qxLinear::Vector between(const qxLinear::Vector& low, const qxLinear::Vector& high, const Weight& weight,
                             int k) const;
    ZqOwned<zq_spline> lineBetween(const qxLinear::Vector& low, const qxLinear::Vector& high,
                                   const Weight& weight) const;
    /// Whether they never lead beyond their ends.
    bool areSteady() const;
    /// Whether another line goes that way between its own ends.
    bool leads(const zq_spline& line, double weight, double tolerance) const;

 private:
    struct Share {
        double aside, up;
    };
    static std::vector<Share> sharesOf(const zq_spline& line, const qxLinear::Vector& up);

    ZqOwned<zq_spline> m_first;
    qxLinear::Vector m_up;
    std::array<qxLinear::Vector, 2> m_sides;
    std::array<std::vector<Share>, 2> m_shares;
};

}  // namespace curvenet
