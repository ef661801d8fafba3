// Linear algebra of the library: points and vectors, lines, planes and ranges, and matrices.
// How points meet matrices is told at the top of linear/matrix.h. A header that only mentions a type
// includes linear/fwd.h.
#pragma once
#include "base/linear/matrix.h"
#include "base/linear/points.h"
#include "base/linear/shapes.h"
