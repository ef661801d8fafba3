// Lists of points in an order of their own (`zq_cpl_ins` knows but one).
#pragma once
#include "nurbs/curves/points.h"

/// Below 0, 0 or above 0, as for sorting; `n` coordinates count.
using MO_ComparePoints = int (*)(const double* a, const double* b, int n, double tolerance);
/// By the first coordinate for n below 2, else by the squared length. Less than the tolerance apart is equal.
int MO_compare_with_tolerance(const double* a, const double* b, int n, double tolerance);

/// Puts a copy of the point where the list stays in order by the coordinates from `index` on. Null, and no change, when an
/// equal one is there.
double* MO_cpl_insert_sorted(const double* point, zq_cpl* list, int index, MO_ComparePoints compare, int n,
                             double tolerance);

/// The first one whose coordinates, `n` of them from `index` on, make the shortest vector. Null for an empty list.
double* MO_cpl_shortest_point(zq_cpl* list, int index, int n);
