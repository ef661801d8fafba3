// Small kernel geometry for the tests of what nodes carry.
#pragma once
#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"

namespace scene_test {

/// Control points on a line, `height` above it; clamped knots 0, 1, 2 ...
inline zq_spline* newSpline(int degree = 3, int spans = 2, double height = 0, int dim = 3) {
    zq_spline* spline = zq_bld_bs_kn(dim, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i < spline->cvCount(); ++i) {
        spline->cv(i)[0] = i;
        spline->cv(i)[1] = height;
    }
    return spline;
}

inline zq_surface* newSurface(int spans = 1, double height = 0) {
    zq_surface* surface = zq_bld_srf(3, 3, 1, spans, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    for (int k = 0; k < surface->u.knotCount(); ++k) surface->u.knots[k] = std::clamp(k - 2, 0, spans);
    surface->v.knots = {0, 1};
    for (int j = 0; j < surface->v.cvCount(); ++j)
        for (int i = 0; i < surface->u.cvCount(); ++i) {
            surface->cv(i, j)[0] = i;
            surface->cv(i, j)[1] = j;
            surface->cv(i, j)[2] = height;
        }
    return surface;
}

inline zq_face* newFace() {
    return new zq_face;
}

/// Eleven places along a spline, a coordinate after the other. None for null.
inline std::vector<double> placesAlong(const zq_spline* spline) {
    std::vector<double> places;
    for (int k = 0; spline && k <= 10; ++k) {
        double P[3] = {};
        zq_eval_bs_0(std::lerp(spline->start(), spline->end(), k / 10.0), spline, P);
        places.insert(places.end(), P, P + 3);
    }
    return places;
}

}  // namespace scene_test
