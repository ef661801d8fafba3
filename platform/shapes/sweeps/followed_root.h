// A root of an equation that changes along a rail: followed from place to place, so that no search can jump to another one.
#pragma once
#include <functional>
#include <optional>
#include <vector>

class FollowedRoot {
 public:
    /// The root next to a guess. Nothing where there is none, or it has left its range.
    using Solve = std::function<std::optional<double>(double t, double guess)>;

    FollowedRoot() = default;
    /// From a place where it is known, both ways, in so many steps for the whole range.
    FollowedRoot(Solve solve, double knownAt, double value, double from, double to, int steps);

    /// It may end early.
    double from() const { return m_found.front().t; }
    double to() const { return m_found.back().t; }
    double at(double t) const;
    struct Found {
        double t, value;
    };
    /// The places that it was followed by, in ascending order.
    const std::vector<Found>& found() const { return m_found; }

 private:
    void follow(std::vector<Found>& found, double to, double step) const;

    Solve m_solve;
    std::vector<Found> m_found;
};
