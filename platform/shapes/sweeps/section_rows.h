// What all ways to lay a surface through sections share. Others call sections.h.
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "nurbs/numbers/span_search.h"
#include "shapes/sweeps/sections.h"

/// `along` has three numbers for each control point of the section. Where it has a last one more, that is the weight all of them
/// are multiplied by.
ZqOwned<zq_surface> surfaceOf(const zq_spline& section, const nurbs::Polygon& along, bool isClosed);

/// How fast control points move beside a place, on the step's side of it: the section there may belong to the other one.
bool slopesBeside(const std::function<bool(double, double*)>& at, double t, double step,
                  std::span<double> slopes);

/// How control points leave an end: their first and second derivatives there.
struct EndWays {
    std::vector<double> slopes, bends;
};
/// `inwards`: from there to the other end. Nothing where they don't bend evenly, as where a fillet fades out.
std::optional<EndWays> waysAtEnd(const std::function<bool(double, double*)>& at, double t, double inwards,
                                 size_t size);
