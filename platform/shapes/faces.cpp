/*
 * Manages how rings of faces share surfaces, copies such rings, and repairs their trim edges and
 * boundaries. Each face holds a share of its surface, so comparing the number of shares with the
 * number of faces tells whether somebody else uses it. Space curves dropped after a change of
 * shape leave the parameter curves, while MS_verify_tedge() goes the other way and draws a missing
 * parameter curve from the space curve.
 */
#include "shapes/faces.h"

#include <unordered_map>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "shapes/knots/spline_knots.h"

void TR_setFaceSurface(zq_face* ring, zq_surface* surface) {
    zq_for_ring(ring, [&](zq_face* face) {
        if (face->surface == surface) return;
        // The new share is taken before the old one is given up.
        zq_surface* previous = std::exchange(face->surface, surface ? zq_srf_share(surface) : nullptr);
        zq_delete(&previous);
    });
}

zq_surface* TR_own_surface(zq_face* ring) {
    if (!ring || !ring->surface) return nullptr;
    int own = 0;
    zq_for_ring(ring, [&](const zq_face* face) { own += face->surface == ring->surface; });
    // Three faces and three shares mean that nobody else has one; a fourth share leads to a copy.
    // Either way the caller gets a share of its own to give back.
    if (ring->surface->shares <= own) return zq_srf_share(ring->surface);
    zq_surface* const copy = zq_srf_copy(ring->surface);
    TR_setFaceSurface(ring, copy);
    return copy;
}

void TR_own_surfaces(zq_shell* shell, int passing) {
    std::unordered_map<zq_surface*, std::vector<zq_face*>> faces;
    zq_for_ring(shell->first, [&](zq_face* face) {
        if (face->surface) faces[face->surface].push_back(face);
    });
    for (const auto& [surface, its] : faces) {
        // Four faces, five shares and one passing leave the surface alone. Otherwise its faces
        // move to one common copy, so they still share.
        if (surface->shares <= int(its.size()) + passing) continue;
        zq_surface* copy = zq_srf_copy(surface);
        for (zq_face* face : its) {
            zq_delete(&face->surface);
            face->surface = zq_srf_share(copy);
        }
        // Gives up the share from making the copy; those of the faces remain.
        zq_delete(&copy);
    }
}

void TR_forget_space_curves(const zq_face* ring) {
    zq_for_ring_edges(ring, [](zq_tedge* edge) {
        // An edge without a parameter curve keeps its space curve, the only thing it could be
        // drawn from.
        if (edge->pedge) zq_delete(&edge->edge);
    });
}

/// Edges of copied faces hang together where those of the originals do.
static void joinAsIn(const zq_face* originals, const zq_face* copies) {
    std::vector<zq_tedge*> copied;
    zq_for_ring_edges(copies, [&](zq_tedge* edge) { copied.push_back(edge); });
    std::unordered_map<const zq_tedge*, zq_tedge*> counterparts;
    size_t number = 0;
    zq_for_ring_edges(originals, [&](const zq_tedge* edge) {
        if (number < copied.size()) counterparts.emplace(edge, copied[number++]);
    });
    // Twins outside the ring have no counterpart, and such copies are left as they are.
    for (const auto& [edge, copy] : counterparts)
        if (const auto twin = counterparts.find(edge->twin); twin != counterparts.end())
            copy->twin = twin->second;
}

zq_face* TR_face_list_copy(zq_face* ring) {
    zq_face* copies = nullptr;
    zq_for_ring(ring, [&](zq_face* face) {
        zq_surface* surface = std::exchange(face->surface, nullptr);  // or the face copy would copy it
        zq_face* copy = zq_face_copy(face);
        face->surface = surface;
        if (!copy) return;
        // The copy is still a ring by itself, so this reaches no other face.
        TR_setFaceSurface(copy, surface);
        zq_join_ring(copies, copy);
    });
    // Waits for the whole ring, as a twin may belong to a later face.
    joinAsIn(ring, copies);
    return copies;
}

bool MS_verify_tedge(zq_tedge* edge) {
    if (!edge) return false;
    const zq_face* face = edge->boundary ? edge->boundary->face : nullptr;
    if ((!edge->pedge || !edge->pedge->first) && face && edge->edge) {
        zq_delete(&edge->pedge);
        // Edges run with their boundary, space curves may run against it.
        zq_curve* drawn = zq_crv_copy(edge->edge);
        if (edge->reversed) zq_crv_dir_rev(drawn);
        zq_curve* found = zq_bld_crv(2);
        const bool missing = zq_find_in_ring(drawn->first, [&](const zq_spline* piece) {
            zq_spline* under = nullptr;
            return rma_pullback(face->surface, piece, piece->start(), nullptr, nullptr, piece->end(), nullptr,
                                nullptr, ZQ_tol_cfit, 0, &under) != 0 ||
                   zq_crv_app_bs(found, under) != 0;
        });
        // One piece that fails discards the others too, since a curve with a gap wouldn't bound
        // the face.
        if (missing) zq_delete(&found);
        edge->pedge = found;
        zq_delete(&drawn);
    }
    for (zq_curve* curve : {edge->pedge, edge->edge}) {
        if (!curve) continue;
        zq_for_ring(curve->first, [](zq_spline* piece) { MC_verify_spline(piece); });
        zq_set_form_crv(curve);
    }
    return edge->pedge && edge->pedge->first;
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
    // The old ring has been taken apart, so this is needed even if nothing went. Types 1, -1 and 2
    // leave two of three, and the result is true.
    face->outer = kept;
    return zq_ring_length(kept) < before;
}
