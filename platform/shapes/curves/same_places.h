// Where the places of a curve lie on another one of the same shape, which passes them at speeds of its own.
#pragma once
#include <functional>
#include <vector>

#include "nurbs/fwd.h"

class SamePlaces {
 public:
    SamePlaces(const zq_spline& curve, const zq_spline& other);

    /// Shares are of the parameters: one of the curve's leads to the other one's.
    double at(double share) const;

 private:
    struct Stop {
        double share, other;
    };
    /// Between two stops the other share is a quotient of squares. So lines and arcs that were drawn otherwise are followed exactly.
    struct Stretch {
        Stop start, end;
        double atStart = 1, atEnd = 1;  ///< how steep it is there, by the whole stretch
        double at(double share) const;
    };
    using Way = std::function<double(double)>;
    /// `exact` leads to the other share, `off` tells by which share of the way one is wrong.
    void add(const Stop& start, const Stop& end, const Way& exact,
             const std::function<double(double, double)>& off, int depth = 0);

    std::vector<Stretch> m_stretches;
};
