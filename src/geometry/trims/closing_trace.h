// Lets users see what a trim would go along besides their curves.
#pragma once
#include <vector>

#include "nurbs/curves/points.h"

struct Dag_node;

/// Where the curves that the next trim of a surface cuts along end near each other, the lines over these gaps; where they run along each
/// other, one of them. Polylines in the world: points are x, y, z and the parameter. Changes nothing. A gap without a line is too wide, or
/// closing it parts nothing.
std::vector<zq_cpl> MO_trace_closing(const Dag_node* surface);
