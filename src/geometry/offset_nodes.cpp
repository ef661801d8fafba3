/*
 * Makes offset copies of a surface node, in one piece or cut at its creases. The cuts divide the
 * parameter domain into a grid. The node's faces are cut along the same lines, and each cell of
 * the grid then gets the faces that lie in it, its own fitted offset and a node. Cells fail one by
 * one without stopping the others, and the user gets a message for each one that is tried.
 */
#include "geometry/offset_nodes.h"

#include <algorithm>
#include <utility>

#include "display/views/units.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/copies/copies.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/regions/face_split.h"
#include "system/user_messages.h"

namespace {

/// Part of a surface's parameters.
struct Piece {
    double from[2], to[2];  ///< u, v

    // Meant for faces that have been cut along the piece's borders. Such a face lies on one side
    // of each border, so the middle of its box tells enough: with a cut at 0.5, a face from 0.5 to
    // 0.9 has its middle at 0.7 and belongs to the piece behind the cut.
    bool holds(const zq_face& face) const {
        const zq_mmbox* box = zq_box(face.outer);
        for (const int c : {0, 1}) {
            const double middle = box ? (box->min[c] + box->max[c]) / 2 : from[c];
            if (middle < from[c] || middle > to[c]) return false;
        }
        return true;
    }
};

void report(const Dag_node* node, const SurfaceOffset& offset, const OffsetSurface& made) {
    if (!made.surface) {
        api_prompt_printf("Offset of '%s' failed due to geometry problems.", DAG_get_name(node));
        return;
    }
    // Copies, because the conversion to the user's units writes into them.
    double requested = offset.tolerance, achieved = made.deviation;
    UNITS_to_display(0, &requested), UNITS_to_display(0, &achieved);
    api_prompt_printf("Offset of '%s': tolerance requested %f, achieved %f", DAG_get_name(node), requested,
                      achieved);
}

/// The node's faces, cut along all these lines.
ZqOwnedFaces cutFaces(const Dag_node* node, const std::vector<double> (&cuts)[2]) {
    ZqOwnedFaces faces(TR_face_list_copy(DAG_get_first_trim_region(node)));
    for (const int v : {0, 1})
        for (const double t : cuts[v]) {
            // Splitting changes the ring, so its faces are gathered before the first one is split.
            // The next line gathers again and so meets the halves too.
            std::vector<zq_face*> uncut;
            zq_for_ring(faces.get(), [&](zq_face* face) { uncut.push_back(face); });
            for (zq_face* face : uncut) MO_face_split_along_line(face, v + 1, t);
        }
    TR_forget_space_curves(faces.get());  // they lie on the node's own surface
    return faces;
}

}  // namespace

std::vector<Dag_node*> MS_offset_surface_node(Dag_node* node, const NodeOffset& offset, int* failed) {
    std::vector<Dag_node*> made;
    int failures = 0;
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (failed) *failed = surface ? 0 : 1;
    if (!nurbs::isSound(surface)) return made;

    // Where to cut: behind the start come the creases, then the end.
    std::vector<double> cuts[2], bounds[2];
    // On a surface of degree 1 both ways, the inner knots are edges between flat facets, and
    // cutting at creases could leave a node for every facet.
    const bool isFaceted = surface->u.degree == 1 && surface->v.degree == 1;
    for (const int v : {0, 1}) {
        if (offset.cutCreases && (!isFaceted || offset.cutFacets))
            cuts[v] = MS_creases(*surface, v, MS_crease_angle(offset));
        const zq_surface::Direction& d = nurbs::directionOf(*surface, v);
        // Cuts at 0.3 and 0.7 of a domain from 0 to 1 give the bounds 0, 0.3, 0.7, 1, which are
        // three strips. Without cuts there are two bounds and one strip.
        bounds[v] = cuts[v];
        bounds[v].insert(bounds[v].begin(), d.start());
        bounds[v].push_back(d.end());
    }
    const bool isWhole = cuts[0].empty() && cuts[1].empty(), isTrimmed = DAG_get_first_trim_region(node);
    // A whole surface needs no faces here: its node is copied together with its trims.
    const ZqOwnedFaces faces = isWhole || !isTrimmed ? nullptr : cutFaces(node, cuts);

    for (size_t j = 1; j < bounds[1].size(); ++j)
        for (size_t i = 1; i < bounds[0].size(); ++i) {
            const Piece piece{{bounds[0][i - 1], bounds[1][j - 1]}, {bounds[0][i], bounds[1][j]}};
            std::vector<const zq_face*> inside;
            zq_for_ring(faces.get(), [&](const zq_face* face) {
                if (piece.holds(*face)) inside.push_back(face);
            });
            // The piece lies in a part that is trimmed away. Nothing of it was visible, so it is
            // no failure.
            if (faces && inside.empty()) continue;

            // Cut as a copy, since the node's own surface must stay as it is.
            const ZqOwned<zq_surface> part(zq_srf_copy(surface));
            for (const int v : {0, 1})
                if (!cuts[v].empty()) nurbs::partIn(*part, v, piece.from[v], piece.to[v]);
            OffsetSurface result = MS_offset_surface_fit(*part, offset);
            report(node, offset, result);
            if (!result.surface) {
                ++failures;
                continue;
            }
            // The surface is released when there is a node to take it over; until then it is still
            // freed here if no node comes about.
            Dag_node* copy = isWhole ? DAG_copy_node(node) : DAG_new_surface_node(result.surface.get());
            if (!copy) return made;
            if (isWhole)
                DAG_replace_zq_surface(copy, result.surface.release());
            else
                result.surface.release(), DAG_copy_attributes(node, copy);
            // Copied once more, because `faces` owns these and frees them at the end. For a whole
            // surface the list is empty.
            for (const zq_face* face : inside) DAG_add_zq_face(copy, zq_face_copy(face));
            DU_show_node(copy);
            made.push_back(copy);
        }
    if (failed) *failed = failures;
    return made;
}
