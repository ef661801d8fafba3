/*
 * Walks the rings of faces, boundaries and edges in a shell to convert, count or delete. A face
 * without any boundary counts as a whole surface here, so a face must not be left in that state by
 * losing its last one.
 */
#include "geometry/shells.h"

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"

void MO_face_make_rational(zq_face* face) {
    if (!face) return;
    zq_srf_to_rat(face->surface);
    zq_for_ring(face->outer, [](zq_boundary* loop) {
        zq_for_ring(loop->first, [](zq_tedge* edge) {
            for (zq_curve* curve : {edge->edge, edge->pedge})
                if (curve) zq_for_ring(curve->first, [](zq_spline* piece) { zq_bs_make_rat(piece); });
        });
    });
}

void MO_shell_make_rational(zq_shell* shell) {
    if (shell) zq_for_ring(shell->first, MO_face_make_rational);
}

void MO_shell_fix_null_twin(zq_shell* shell) {
    if (!shell) return;
    const auto isWhole = [](const zq_face* face) {
        return !face->outer;
    };  // its sides have no edges to count
    shell->closed = zq_n_sh_null_twin(shell, 1) == 0 && !zq_find_in_ring(shell->first, isWhole);
}

bool MO_face_remove_marked_loops(zq_face* face) {
    if (!face) return false;
    zq_boundary* kept = nullptr;
    bool removed = false;
    zq_empty_ring(face->outer, [&](zq_boundary* loop) {
        // A negative type is the mark; other loops move over to the new ring in turn.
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
        // The removal has to run first, as it updates `outer`. A face that had no boundary from
        // the start removes nothing and is kept.
        const bool lostAll = MO_face_remove_marked_loops(face) && !face->outer;
        if (!lostAll) return zq_join_ring(kept, face);
        zq_delete(&face);
    });
    shell->first = kept;
}
