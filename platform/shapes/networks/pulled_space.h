// Space that gives way to pulls: some places are taken elsewhere or held, and all between follows them smoothly.
#pragma once
#include <span>
#include <vector>

#include "base/box_tree.h"
#include "base/linear/points.h"

struct SpacePull {
    qxLinear::Point from;
    qxLinear::Vector way;  ///< 0 holds the place
    double slack = 1e-8;   ///< how readily it gives way to others that want something else
};

class PulledSpace {
 public:
    /// Of all ways to follow the pulls the calmest one. What lies further than `reach` from each of them stays.
    PulledSpace(std::vector<SpacePull> pulls, double reach);

    explicit operator bool() const { return !m_shares.empty(); }  ///< false where there is no way
    qxLinear::Vector wayAt(const qxLinear::Point& point) const;
    bool reaches(const qx::Box& box) const;  ///< false where all stays

 private:
    double m_reach;
    std::vector<qxLinear::Point> m_centres;
    std::vector<qxLinear::Vector> m_shares;
    qx::BoxTree m_tree;  ///< of the centres
};
