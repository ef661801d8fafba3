// Which way a rail runs, as sections on it have to know.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"

/// Of length 1, behind a place or before it. Where the curve stands still, as its first control points lie in one place, the way is the one
/// on which it leaves.
qxLinear::Vector MC_way_beside(const zq_spline& curve, double t, nurbs::Side side);

/// At a corner that is halfway between its two sides, and it gets there little by little: sections would leap where one rail has a corner
/// and the other one none. A ring may have one where it begins.
class RailWay {
 public:
    /// The rail has to be sound and to live as long.
    explicit RailWay(const zq_spline& rail);

    /// Of length 1.
    qxLinear::Vector at(double t) const;

 private:
    /// Between two corners, with what is added to its direction there.
    struct Stretch {
        double from, to;
        qxLinear::Vector atStart, atEnd;
    };
    const zq_spline* m_rail;
    std::vector<Stretch> m_stretches;  ///< none without corners, but for rings
};
