#include "geometry/trims/edge_weights.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/os/tasks.h"
#include "geometry/tolerance_record.h"
#include "nurbs/build.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "shapes/rebuild/unweighted.h"
#include "shapes/weights.h"

namespace {

/// How far a step in the parameters may lead for a distance in space.
double inParameters(double distance, const zq_surface* surface) {
    const zq_mmbox* box = zq_box(surface);
    double d[4], size = 0;
    if (!box || zq_domain(surface, d) != 0) return distance;
    for (int c = 0; c < 3; ++c) size = std::hypot(size, box->max[c] - box->min[c]);
    return size > 0 ? distance * std::min(d[2] - d[0], d[3] - d[1]) / size : distance;
}

}  // namespace

void MO_make_edges_nonrational(zq_face* faces, const Dag_node* node) {
    struct Weighted {
        zq_tedge* edge;
        double tolerance;
        bool isMadeAnew = false;
    };
    std::vector<Weighted> all;
    const double inSpace = MO_trim_crv_fit_tolerance(node);
    const auto isRational = [](const zq_spline* piece) { return MC_is_rational(piece, 0); };
    zq_for_ring(faces, [&](zq_face* face) {
        const double tolerance = inParameters(inSpace, face->surface);
        zq_for_face_edges(face, [&](zq_tedge* edge) {
            if (edge->pedge && zq_find_in_ring(edge->pedge->first, isRational))
                all.push_back({edge, tolerance});
        });
    });
    qxUtil::parallelFor(all.size(), 4, [&](size_t i) {  // there may be hundreds of bores
        Weighted& its = all[i];
        zq_for_ring(its.edge->pedge->first, [&](zq_spline* piece) {
            if (isRational(piece)) its.isMadeAnew |= MO_make_curve_nonrational(piece, its.tolerance);
        });
        if (its.isMadeAnew)  // so near it still is to the curve it was cut along
            its.edge->tol2d = std::max(its.edge->tol2d, its.tolerance);
    });
    if (std::ranges::any_of(all, &Weighted::isMadeAnew)) ZQI_update3dBoundaries(faces);
}
