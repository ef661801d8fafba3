/*
 * Makes a surface rational in place by widening its control points, which leaves its shape as it
 * was.
 */
#include "nurbs/surface_forms.h"

#include "nurbs/build.h"

int zq_srf_to_rat(zq_surface* surface) {
    if (!surface) return -1;
    if (surface->rational) return 0;
    std::vector<double> weighted;
    // Two points of dimension 3 grow from 6 numbers to 8.
    weighted.reserve(surface->cvs.size() / surface->dim * (surface->dim + 1));
    for (auto point = surface->cvs.begin(); point != surface->cvs.end(); point += surface->dim) {
        weighted.insert(weighted.end(), point, point + surface->dim);
        weighted.push_back(1);
    }
    surface->cvs = std::move(weighted);
    surface->rational = 1;
    zq_boxdel(surface);
    return 0;
}
