// How well surfaces hold what they were made from.
#pragma once
#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"

namespace shapes_test {

/// By how much a curve leaves a surface, at most.
inline double farFrom(const zq_spline& curve, const zq_surface& surface) {
    constexpr int kPlaces = 80;
    const nurbs::SurfaceSearch search(&surface);
    double most = 0;
    for (int i = 0; i <= kPlaces; ++i) {
        nurbs::SurfacePoint nearest;
        const qxLinear::Point at =
            nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), double(i) / kPlaces));
        most = std::max(most, search.closest(at.data(), nearest) ? nearest.distance : HUGE_VAL);
    }
    return most;
}

}  // namespace shapes_test
