// Where two curves come nearest to each other, and where one crosses a plane.
#pragma once
#include <optional>

#include "nurbs/fwd.h"

struct NearestPair {
    double t1 = 0, t2 = 0;
    double places[2][3] = {};
    double distance = -1;  ///< -1: there are no two places
};
/// Curves of the same dimension, in the plane or in space. Of several pairs that are equally near, one of them.
NearestPair MC_nearest_pair(const zq_spline& a, const zq_spline& b);

struct PlaneCrossing {
    double t = 0;
    double place[3] = {};
    bool isOnly = true;  ///< of several, this is the one nearest to the plane's point
};
/// Of a curve in space. Where it runs along the plane for a while, that counts as several.
std::optional<PlaneCrossing> MC_nearest_crossing(const zq_spline& curve, const double* point,
                                                 const double* normal, double tolerance);
