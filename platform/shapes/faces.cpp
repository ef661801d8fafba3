#include "shapes/faces.h"

#include <utility>

#include "nurbs/build.h"
#include "nurbs/rings.h"

void TR_setFaceSurface(zq_face* ring, zq_surface* surface) {
    zq_for_ring(ring, [&](zq_face* face) {
        if (face->surface == surface) return;
        zq_surface* previous = std::exchange(face->surface, surface ? zq_srf_share(surface) : nullptr);
        zq_delete(&previous);
    });
}

zq_face* TR_face_list_copy(zq_face* ring) {
    zq_face* copies = nullptr;
    zq_for_ring(ring, [&](zq_face* face) {
        zq_surface* surface = std::exchange(face->surface, nullptr);  // or the face copy would copy it
        zq_face* copy = zq_face_copy(face);
        face->surface = surface;
        if (!copy) return;
        TR_setFaceSurface(copy, surface);
        zq_join_ring(copies, copy);
    });
    return copies;
}

bool MS_face_remove_negative_boundaries(zq_face* face) {
    if (!face) return false;
    zq_boundary* kept = nullptr;
    const int before = zq_ring_length(face->outer);
    zq_empty_ring(face->outer, [&](zq_boundary* boundary) {
        if (boundary->type < 0)
            zq_delete(&boundary);
        else
            zq_join_ring(kept, boundary);
    });
    face->outer = kept;
    return zq_ring_length(kept) < before;
}
