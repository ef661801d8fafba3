#include "commands/surfaces/network_group.h"

#include <algorithm>

#include "geometry/transforms.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/rings.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/networks/from_sides.h"
#include "universe/universe.h"

Dag_node* MO_file_network(NetworkFromSides network, Dag_node* group, const Dag_node* looksLike) {
    std::erase_if(network.faces, [](const FaceFromSides& face) { return !face.surface && !face.trimmed; });
    if (network.faces.empty()) return nullptr;
    if (!group) DAG_insert_beside(VO_getWorld(), group = DAG_new_node("network_group"));
    const qxLinear::AffineMatrix toGroup = MO_true_inverse_global_affine(group, true);
    for (FaceFromSides& face : network.faces) {
        zq_surface* const surface =
            face.trimmed ? TR_own_surface(face.trimmed.get()) : face.surface.release();
        MO_transform_zq_surface(toGroup, surface);
        MO_transform_face_list_curves(toGroup, face.trimmed.get(), true);
        Dag_node* const node = DAG_new_surface_node(surface, "network");
        if (zq_face* ring = face.trimmed.release())
            zq_empty_ring(ring, [&](zq_face* part) { DAG_add_zq_face(node, part); });
        if (looksLike) DAG_copy_display(looksLike, node);
        DAG_insert_below(group, node);
    }
    return group;
}
