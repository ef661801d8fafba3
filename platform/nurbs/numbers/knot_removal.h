// Taking knots away within a tolerance: the same for splines and for the rows of surfaces.
#pragma once
#include <cmath>

#include "nurbs/numbers/polygon.h"

namespace nurbs {

/// How weighted points are stored: `stride` doubles, of which the one after `dim` coordinates is the weight.
struct PointLayout {
    int dim = 0, stride = 0;
    bool weighted = false;
};

/// Distances between stored points that are sure to keep the shape within a tolerance. Weighted points are moved to
/// a place near the origin meanwhile, where their size says nothing.
class RemovalBound {
 public:
    RemovalBound(const std::vector<double>& cvs, PointLayout layout, double tolerance);

    double allowed() const { return m_allowed; }
    void enter(Polygon& p) const { shift(p, -1); }
    void leave(Polygon& p) const { shift(p, 1); }

 private:
    void shift(Polygon& p, double sign) const;

    PointLayout m_layout;
    double m_centre[4] = {};
    double m_allowed;
};

/// Removes one copy of an inner knot; in a periodic polygon from every period. Results are those of `removeKnot`.
double removeCopy(Polygon& p, bool periodic, double t, double allowed, int* point);

/// Removes knots one after the other, those that mean nothing first. How far each span has moved already is kept, so
/// that the sum stays allowed. Answers the points that went, ascending, as they were counted before.
std::vector<int> removeRedundant(Polygon& p, double allowed);

/// Removes knots in excess of the degree. Several points in a row have the same knots there, and only one counts. Answers the
/// points that went, in the order they did.
std::vector<int> removeExcess(Polygon& p);

/// The same only for copies of inner knots: one of each stays. Without `allowed` it does whatever that does to the shape.
std::vector<int> removeMultiples(Polygon& p, bool periodic, double allowed = HUGE_VAL);

/// The distinct values among the knots inside the domain.
std::vector<double> innerKnots(const Polygon& p, double tolerance);

/// Makes the knots outside a periodic domain repeat those inside.
void repeatKnots(std::vector<double>& knots, int degree, int spans);

}  // namespace nurbs
