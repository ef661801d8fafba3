/*
 * Converts shells and faces to rational form, records whether a shell is closed, drops marked
 * boundaries and trims surfaces to what their faces use. These changes are made in place; where
 * members are dropped, the ring is emptied into a new one and the unwanted are deleted on the way.
 * A test by sampling tells whether a face lies on a single face of a shell. Both this test and the
 * trimming take the extent of the boundaries from a Region and give up when it is empty.
 */
#include "shapes/regions/shells.h"

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"

void MO_face_make_rational(zq_face* face) {
    if (!face) return;
    zq_srf_to_rat(face->surface);
    zq_for_face_edges(face, [](zq_tedge* edge) {
        // Either curve may be absent, and one may consist of several pieces, so the whole ring is
        // converted.
        for (zq_curve* curve : {edge->edge, edge->pedge})
            if (curve) zq_for_ring(curve->first, [](zq_spline* piece) { zq_bs_make_rat(piece); });
    });
}

void MO_shell_make_rational(zq_shell* shell) {
    if (shell) zq_for_ring(shell->first, MO_face_make_rational);
}

/// A whole surface has no edges to count: its sides have to meet in seams and poles.
static bool isOpenWhole(const zq_face* face) {
    // A face with boundaries is left to the count over the shell's own edges.
    if (face->outer) return false;
    if (!face->surface) return true;
    // In a shell of its own, with the surface's full boundary, the same count of missing twins
    // tells whether the sides meet.
    zq_shell* alone = zq_bld_sh();
    zq_bld_face(nullptr, nullptr, alone, face->surface, 0, 0, zq_bld_srf_bnd(face->surface, 1));
    const bool isOpen = zq_n_sh_null_twin(alone, 1) != 0;
    zq_delete(&alone);
    return isOpen;
}

void MO_shell_fix_null_twin(zq_shell* shell) {
    if (shell)
        shell->closed = zq_n_sh_null_twin(shell, 1) == 0 && !zq_find_in_ring(shell->first, isOpenWhole);
}

bool MO_face_remove_marked_loops(zq_face* face) {
    if (!face) return false;
    zq_boundary* kept = nullptr;
    bool removed = false;
    // A negative type is the mark for removal. The other loops move to a new ring, which stays
    // null when none is left.
    zq_empty_ring(face->outer, [&](zq_boundary* loop) {
        if (loop->type >= 0) return zq_join_ring(kept, loop);
        zq_delete(&loop);
        removed = true;
    });
    face->outer = kept;
    return removed;
}

void MO_shell_remove_marked_loops(zq_shell* shell) {
    if (!shell) return;
    zq_face* kept = nullptr;
    zq_empty_ring(shell->first, [&](zq_face* face) {
        // The removal has to run before `outer` is read. A whole surface had no boundary to lose,
        // so it reports none removed and stays.
        const bool lostAll = MO_face_remove_marked_loops(face) && !face->outer;
        if (!lostAll) return zq_join_ring(kept, face);
        zq_delete(&face);
    });
    shell->first = kept;
}

void MO_shell_flip_normals(zq_shell* shell) {
    zq_sh_flipnrm(shell);
    zq_sh_no_flipnrm(shell);
}

bool MO_face_lies_on_shell(const zq_shell* shell, const zq_face* face) {
    constexpr double kOnShell = 1e-4;
    constexpr int kEnough = 10, kRounds = 10;
    if (!shell || !shell->first || !face || !face->surface) return false;
    const nurbs::Region region(face);
    if (region.empty()) return false;
    const double *low = region.min(), *high = region.max();

    const zq_face* under = nullptr;
    int inside = 0;
    // Grids ever finer, until enough places lie inside of the face
    for (int round = 0, steps = 6; round < kRounds && inside < kEnough; ++round, steps += 3)
        for (int i = 1; i < steps; ++i)
            for (int j = 1; j < steps; ++j) {
                // Starting at 1 and stopping short of `steps` leaves out the border of the box:
                // the first grid has 5 by 5 places, the next 8 by 8. The count runs on over the
                // rounds and is only checked between them, so a grid once begun is finished unless
                // a place fails.
                const double u = std::lerp(low[0], high[0], static_cast<double>(i) / steps),
                             v = std::lerp(low[1], high[1], static_cast<double>(j) / steps);
                if (!region.contains(u, v, ZQ_tol_knot)) continue;
                ++inside;
                double point[3], uv[2], distance = 0;
                if (zq_eval_srf_0(u, v, face->surface, point) != 0) return false;
                const zq_face* nearest = zq_cls_pt_sh(shell, point, uv, &distance);
                // The negated comparison also turns down a distance that is no number. The first
                // place settles the face, and later ones must have the same one nearest.
                if (!nearest || !(distance <= kOnShell) || (under && nearest != under)) return false;
                under = nearest;
            }
    return inside >= kEnough;
}

void MS_shrink_to_trim_box(zq_surface* surface, const zq_face* face) {
    double d[4];
    if (!surface || !face || zq_domain(surface, d) != 0) return;
    const nurbs::Region region(face);
    if (region.empty()) return;
    double low[2], high[2];
    // u and v are judged apart: in a range 0 to 1, boundaries from 0.9 to 1.2 keep all of it,
    // while the other direction may still be cut.
    for (const int c : {0, 1}) {
        low[c] = region.min()[c], high[c] = region.max()[c];
        // Boundaries that run on over a seam need both of its sides.
        if (low[c] < d[c] - ZQ_tol_knot || high[c] > d[c + 2] + ZQ_tol_knot)
            low[c] = d[c], high[c] = d[c + 2];
    }
    zq_srf_sub_trim(surface, low[0], low[1], high[0], high[1]);
}
