#include "geometry/edits/offset_nodes.h"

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

void MS_report_offset(const Dag_node* node, const SurfaceOffset& offset, const OffsetSurface& made) {
    if (!made.surface) {
        api_prompt_printf("Offset of '%s' failed due to geometry problems.", DAG_get_name(node));
        return;
    }
    MS_report_offset(node, offset.tolerance, made.deviation);
}

void MS_report_offset(const Dag_node* node, double requested, double achieved) {
    UNITS_to_display(0, &requested), UNITS_to_display(0, &achieved);
    api_prompt_printf("Offset of '%s': tolerance requested %f, achieved %f", DAG_get_name(node), requested,
                      achieved);
}

std::vector<Dag_node*> MS_offset_surface_node(Dag_node* node, const PiecewiseOffset& offset, int* failed) {
    std::vector<Dag_node*> made;
    int failures = 0;
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (failed) *failed = surface ? 0 : 1;
    if (!nurbs::isSound(surface)) return made;
    for (OffsetPiece& piece : MS_offset_pieces(*surface, DAG_get_first_trim_region(node), offset)) {
        MS_report_offset(node, offset, piece.made);
        zq_surface* const its = piece.made.surface.release();
        if (!its) {
            ++failures;
            continue;
        }
        const bool isWhole = its->u.start() == surface->u.start() && its->u.end() == surface->u.end() &&
                             its->v.start() == surface->v.start() && its->v.end() == surface->v.end();
        Dag_node* copy = isWhole ? DAG_copy_node(node) : DAG_new_surface_node(its);
        if (!copy) return made;
        if (isWhole) {
            DAG_replace_zq_surface(copy, its);
        } else {
            DAG_copy_attributes(node, copy);
            zq_face* faces = piece.faces.release();
            zq_empty_ring(faces, [&](zq_face* face) { DAG_add_zq_face(copy, face); });
        }
        DU_show_node(copy);
        made.push_back(copy);
    }
    if (failed) *failed = failures;
    return made;
}
