// Where two curves come nearest to each other.
#pragma once
#include "nurbs/fwd.h"

struct NearestPair {
    double t1 = 0, t2 = 0;
    double places[2][3] = {};
    double distance = -1;  ///< -1: there are no two places
};
/// Curves of the same dimension, in the plane or in space. Of several pairs that are equally near, one of them.
NearestPair MC_nearest_pair(const zq_spline& a, const zq_spline& b);
