// A hat 100 wide, with a round ditch about its middle.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "nurbs/build.h"
#include "nurbs/surfaces/surfaces.h"

namespace shapes_test {

inline ZqOwned<zq_surface> roundHat(int spans) {
    ZqOwned<zq_surface> hat(zq_bld_srf(3, 3, 3, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // With 4 spans the knots are 0 0 0 1 2 3 4 4 4.
    for (auto* way : {&hat->u, &hat->v})
        for (int i = 0; i < std::ssize(way->knots); ++i) way->knots[i] = std::clamp(i - 2, 0, spans);
    // The mean of the three knots that belong to control point i, brought from 0..spans to -1..1.
    // Points placed so make x and y run evenly with the parameters. There must be at least one
    // span, or this divides by zero.
    const auto at = [&](int i) {
        const double* const knots = &hat->u.knots[i];
        return 2 * (knots[0] + knots[1] + knots[2]) / (3 * spans) - 1;
    };
    for (int i = 0; i < hat->u.cvCount(); ++i)
        for (int j = 0; j < hat->v.cvCount(); ++j) {
            // The control points are lowest about 32 from the middle, where x * x + y * y is 0.4.
            // They rise to 16 in the middle and 256 at the corners.
            const double x = at(i), y = at(j), height = 100 * std::pow(x * x + y * y - 0.4, 2);
            std::ranges::copy(std::array{50 * x, 50 * y, height}, hat->cv(i, j));
        }
    return hat;
}

}  // namespace shapes_test
