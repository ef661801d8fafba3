// Where a spline stands still: as many of its control points as its degree, or more, lie in one place.
#pragma once
#include <vector>

namespace nurbs {

struct Polygon;

struct Rest {
    double from, to;  ///< the same where it stands still at a knot alone
};
/// Control points that lie so within the slack do so exactly from then on; the others stay. A point of the polygon can be a whole row of
/// `stride` doubles each: then all of them have to. Empty where nothing stands still, or all does.
std::vector<Rest> settleRests(Polygon& polygon, int stride, bool isRational, double slack);

}  // namespace nurbs
