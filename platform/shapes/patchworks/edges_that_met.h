// Surfaces that each change by themselves, as on a scan or at a distance, and go on meeting.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "shapes/joints/joints.h"

class EdgesThatMet {
 public:
    /// Notes which whole edges run together, and whether smoothly. No farther apart than `near`; 0: than a ten-thousandth of their
    /// surfaces' size.
    explicit EdgesThatMet(std::span<zq_surface* const> surfaces, double near = 0);

    /// The same surfaces later: edges follow those of earlier ones, and run on smoothly where they did. A null surface counts for nothing.
    /// With a direction they move only along that.
    /// With few rows of control points, a surface's inside goes along with its edges: `settle` may bring that back before later
    /// surfaces follow this one. What these joints ask has to stay.
    using Settle = std::function<void(size_t surface, std::span<const JointTask> joints)>;
    void close(std::span<zq_surface* const> surfaces, const JointDeviation& tolerances, int mostSpans,
               const double* direction = nullptr, const Settle& settle = {}) const;

 private:
    struct Meeting {
        size_t first, second;  ///< the second one comes later
        SurfaceEdge firstEdge, secondEdge;
        bool isReversed;
        bool isEven;  ///< places of both with the same share of their parameters lie together
        JointOrder order;
    };
    std::vector<Meeting> m_meetings;
};
