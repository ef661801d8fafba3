// The way down to the nearest pair of places, from the middles of two parts.
#pragma once
#include <optional>

#include "nurbs/distances/distances.h"
#include "nurbs/distances/parts.h"

namespace nurbs {

/// Only what lies in this plane counts, and not too far from its middle.
struct AcrossPlane {
    Vector3 at, along;  ///< 1 long
    double reach = HUGE_VAL;

    double heightOf(const Vector3& point) const { return dot(point - at, along); }
};

/// None where it ends beside a face, or beside the plane. It stays between creases.
std::optional<Extreme> nearestFrom(const Part& a, const Part& b, const AcrossPlane* plane = nullptr);

}  // namespace nurbs
