/*
 * Edits the edges and splits the faces in a ring of trimmed faces. Each of the api functions calls
 * forgetEdgeSplines on the ring before it changes anything. The two that split faces work from a
 * list taken beforehand and finish with ZQI_updateNull3dBoundaries, while makeEdgesNonRational
 * finishes with ZQI_update3dBoundaries.
 */
#include "api/surfaces/trim_edges.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "application/tolerances.h"
#include "geometry/curves/weights.h"
#include "geometry/face_split.h"
#include "nurbs/build.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

namespace {

// A snapshot of the ring. Splitting puts new faces into it, and a loop over the list visits just
// the faces that were there at the start.
std::vector<zq_face*> facesOf(zq_face* ring) {
    std::vector<zq_face*> faces;
    zq_for_ring(ring, [&](zq_face* face) { faces.push_back(face); });
    return faces;
}

template <class Visit>
void forEdges(const zq_face* face, Visit visit) {
    zq_for_ring(face->outer, [&](const zq_boundary* boundary) { zq_for_ring(boundary->first, visit); });
}

/// How far a step in the parameters may lead for a distance in space.
double inParameters(double distance, const zq_surface* surface) {
    const zq_mmbox* box = zq_box(surface);
    double d[4], size = 0;
    // Without a box or a domain there is no scale to derive, and the distance is used as it is.
    if (!box || zq_domain(surface, d) != 0) return distance;
    for (int c = 0; c < 3; ++c) size = std::hypot(size, box->max[c] - box->min[c]);
    // Scales by the shorter parameter side over the box diagonal. With a diagonal of 10 and a
    // domain of 1 by 2, a distance of 0.01 becomes 0.001. A box of no size would divide by zero,
    // so it keeps the distance too.
    return size > 0 ? distance * std::min(d[2] - d[0], d[3] - d[1]) / size : distance;
}

}  // namespace

void api::makeEdgesNonRational(zq_face* faces) {
    forgetEdgeSplines(faces);
    zq_for_ring(faces, [](const zq_face* face) {
        // Worked out per face, because each surface has its own ratio of parameters to space.
        const double tolerance = inParameters(get_trim_crv_fit_tolerance(), face->surface);
        forEdges(face, [&](const zq_tedge* edge) {
            zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                        [&](zq_spline* piece) { MO_make_curve_nonrational(piece, tolerance); });
        });
    });
    ZQI_update3dBoundaries(faces);
}

bool api::addKnotsToEdges(zq_face* faces) {
    forgetEdgeSplines(faces);
    // True when no face reports a negative result.
    return !zq_find_in_ring(faces, [](zq_face* face) { return zq_face_pedges_add_iso_kn(face, 2) < 0; });
}

int api::detachPeriodic(zq_face* faces, bool apart) {
    forgetEdgeSplines(faces);
    int added = 0;
    for (zq_face* face : facesOf(faces)) {
        const int parts = MO_face_detach_periodic(face);
        // A face in three parts adds two to the ring. The lower bound keeps a result of zero or
        // less from reducing the count.
        added += std::max(parts - 1, 0);
        // The parts are taken to follow one another from the original face on, so stepping next
        // reaches each of them. Unsplit faces keep their twins.
        for (int i = 0; apart && parts > 1 && i < parts; ++i, face = face->next)
            forEdges(face, [](zq_tedge* edge) { edge->twin = nullptr; });
    }
    ZQI_updateNull3dBoundaries(faces);
    return added;
}

void api::openClosedSurfaces(zq_face* faces) {
    forgetEdgeSplines(faces);
    for (zq_face* face : facesOf(faces)) {
        // Starts at one part for each face and grows with the splits, so the second direction goes
        // over everything the first one made. A face closed both ways and halved each time ends as
        // four parts.
        int forms[2] = {}, parts = 1;
        if (!face->surface) continue;
        zq_q_srfp(face->surface, ZQ_tol_knot, ZQ_tol_dist, &forms[0], &forms[1]);
        for (const bool v : {false, true}) {
            if (forms[v] == ZQ_FORM_OPEN) continue;
            const zq_surface::Direction& d = nurbs::directionOf(*face->surface, v);
            zq_face* part = face;
            // The count is fixed on entry, since parts changes inside the loop.
            for (int left = parts; left > 0; --left) {
                // A result below one counts as one part, so a failed split still moves the walk
                // on.
                const int made =
                    std::max(MO_face_split_along_line(part, v ? 2 : 1, (d.start() + d.end()) / 2), 1);
                parts += made - 1;
                // Steps over the pieces just made, to land on the next part not yet split in this
                // direction.
                for (int i = 0; i < made; ++i) part = part->next;
            }
        }
    }
    ZQI_updateNull3dBoundaries(faces);
}
