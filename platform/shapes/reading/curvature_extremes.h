// How far curvatures go over many places of a surface.
#pragma once
#include <array>

#include "shapes/reading/curvature.h"

struct CurvatureExtremes {
    /// The value, and the first place that had it.
    struct End {
        double value = 0, u = 0, v = 0;
    };
    void add(const SurfaceCurvatures& curvatures, double u, double v) {
        for (size_t kind = 0; kind < least.size(); ++kind) {
            const double value = curvatures.values[kind];
            if (!count || value < least[kind].value) least[kind] = {value, u, v};
            if (!count || value > most[kind].value) most[kind] = {value, u, v};
        }
        ++count;
    }

    int count = 0;                   ///< of places; the ends mean nothing without any
    std::array<End, 4> least, most;  ///< by `CurvatureKind`
};
