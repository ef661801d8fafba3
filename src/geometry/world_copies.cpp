#include "geometry/world_copies.h"

#include <utility>

#include "application/tolerances.h"
#include "geometry/meshes/meshes.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/transforms.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/regions/curves_on_surface.h"
#include "shapes/regions/planar_face.h"

namespace {

struct Matrix {
    double m[4][4];
    explicit Matrix(const qxLinear::AffineMatrix& matrix) { matrix.get(m); }
};
Matrix worldMatrix(const Dag_node* node, const Dag_path* path) {
    return Matrix(MO_path_global_affine(node, path, true));
}
Matrix globalMatrix(const Dag_node* node, const Dag_path* path) {
    return Matrix(MO_path_plain_global_affine(node, path, true));
}

ZqOwned<zq_spline> copyOf(const zq_spline* spline, const Matrix& matrix) {
    ZqOwned<zq_spline> copy(zq_copy(spline));
    MO_transform_zq_spline(matrix.m, copy.get());
    return copy;
}
ZqOwned<zq_surface> copyOf(const zq_surface* surface, const Matrix& matrix) {
    ZqOwned<zq_surface> copy(zq_copy(surface));
    MO_transform_zq_surface(matrix.m, copy.get());
    return copy;
}

ZqOwnedFaces facesOfShell(ZqOwned<zq_shell> shell) {
    if (!shell) return nullptr;
    zq_for_ring(shell->first, [](zq_face* face) { face->shell = nullptr; });
    return ZqOwnedFaces(std::exchange(shell->first, nullptr));
}

}  // namespace

ZqOwned<zq_spline> MO_copy_world_spline(const Dag_node* node, const Dag_path* path) {
    return copyOf(DAG_get_zq_spline(node), worldMatrix(node, path));
}
ZqOwned<zq_spline> MO_copy_global_spline(const Dag_node* node, const Dag_path* path) {
    return copyOf(DAG_get_zq_spline(node), globalMatrix(node, path));
}

ZqOwned<zq_curve> MO_copy_world_curve(const Dag_node* node, const Dag_path* path) {
    const int count = DAG_count_splines(node);
    if (count == 0) return nullptr;
    const Matrix matrix = worldMatrix(node, path);
    ZqOwned<zq_curve> curve(zq_bld_crv(3));
    for (int n = 1; n <= count; ++n)
        if (auto piece = copyOf(DAG_get_spline_n(node, n), matrix))
            zq_crv_app_bs(curve.get(), piece.release());
    return curve;
}

ZqOwned<zq_curve> MO_copy_world_curve_on_surface(const MO_Curve_on_Surface* curve, const Dag_path* path) {
    if (!curve) return nullptr;
    return MO_cos_build_3d_curve(curve, get_crv_fit_tolerance(),
                                 MO_path_global_affine(curve->surfaceNode, path, true));
}
ZqOwned<zq_spline> MO_copy_world_parameter_line(const Dag_node* node, bool constantV, double value,
                                                const Dag_path* path) {
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(node, path);
    if (!surface) return nullptr;
    return ZqOwned<zq_spline>(constantV ? zq_bs_srf_v(value, surface.get())
                                        : zq_bs_srf_u(value, surface.get()));
}

ZqOwned<zq_surface> MO_copy_world_surface(const Dag_node* node, const Dag_path* path) {
    return copyOf(DAG_get_zq_surface(node), worldMatrix(node, path));
}
ZqOwned<zq_surface> MO_copy_global_surface(const Dag_node* node, const Dag_path* path) {
    return copyOf(DAG_get_zq_surface(node), globalMatrix(node, path));
}

ZqOwned<zq_shell> MO_copy_world_shell(const Dag_node* node, const Dag_path* path) {
    ZqOwned<zq_shell> copy(zq_copy(DAG_get_zq_shell(node)));
    if (copy) MO_transform_zq_shell(worldMatrix(node, path).m, copy.get());
    return copy;
}

ZqOwnedFaces MO_copy_world_node_geometry(const Dag_node* node, bool withSurface, bool inWorld,
                                         const Dag_path* path) {
    if (const zq_shell* shell = DAG_get_zq_shell(node))
        return facesOfShell(inWorld ? MO_copy_world_shell(node, path) : ZqOwned<zq_shell>(zq_copy(shell)));
    zq_face* const faces = DAG_get_first_trim_region(node);
    if (inWorld) return MO_copy_world_face_list(faces, node, withSurface, path);
    ZqOwnedFaces copy(TR_face_list_copy(faces));
    const ZqOwned<zq_surface> surface(withSurface ? zq_copy(DAG_get_zq_surface(node)) : nullptr);
    TR_setFaceSurface(copy.get(), surface.get());
    return copy;
}

ZqOwnedFaces MO_copy_world_face_list(zq_face* faces, const Dag_node* node, bool withSurface,
                                     const Dag_path* path) {
    if (!faces || !DAG_get_zq_surface(node)) return nullptr;
    ZqOwnedFaces copy(TR_face_list_copy(faces));
    const ZqOwned<zq_surface> surface = withSurface ? MO_copy_world_surface(node, path) : nullptr;
    TR_setFaceSurface(copy.get(), surface.get());
    MO_transform_face_list_curves(worldMatrix(node, path).m, copy.get(), true);
    return copy;
}

ZqOwnedFaces MO_copy_world_face(const Dag_node* node, int n, const Dag_path* path) {
    const zq_shell* shell = DAG_get_zq_shell(node);
    const zq_face *first = shell ? shell->first : DAG_get_first_trim_region(node), *face = first;
    if (!first || n < 0) return nullptr;
    for (; n > 0; --n)
        if ((face = face->next) == first) return nullptr;
    ZqOwnedFaces copy(zq_face_copy(face));
    const Matrix matrix = worldMatrix(node, path);
    MO_transform_zq_surface(matrix.m, copy->surface);
    MO_transform_face_list_curves(matrix.m, copy.get(), true);
    return copy;
}

/// What the outlines of a face node bound.
static void copyFlatFaces(const DagNodeInstance& instance, std::vector<zq_face*>& faces) {
    const ZqOwned<zq_curve> outline = MO_copy_world_curve(instance.node(), instance.path());
    std::vector<const zq_spline*> pieces;
    if (outline) zq_for_ring(outline->first, [&](const zq_spline* piece) { pieces.push_back(piece); });
    const ZqOwnedFaces flat = MO_new_shown_faces(pieces, get_max_continuity_gap());
    zq_for_ring(flat.get(), [&](const zq_face* face) { faces.push_back(zq_face_copy(face)); });
}

void MO_copy_world_faces(const DagNodeInstance& instance, std::vector<zq_face*>& faces) {
    const size_t before = faces.size();
    if (DAG_get_type(instance.node()) == DAG_FACE) copyFlatFaces(instance, faces);
    while (ZqOwnedFaces face =
               MO_copy_world_face(instance.node(), static_cast<int>(faces.size() - before), instance.path()))
        faces.push_back(face.release());
    if (faces.size() == before && !DAG_is_trimmed_away(instance.node()))
        if (ZqOwned<zq_surface> surface = MO_copy_world_surface(instance.node(), instance.path()))
            faces.push_back(zq_face_srf(surface.get()));
    for (size_t i = before; i < faces.size(); ++i)
        faces[i]->flipNormal = faces[i]->flipNormal != instance.isFlipped();
}

std::unique_ptr<qxGeom::CompactMesh> MO_copy_world_mesh(const Dag_node* node, const Dag_path* path) {
    const MO_Mesh* mesh = DAG_get_mesh(node);
    if (!mesh) return nullptr;
    auto copy = std::make_unique<qxGeom::CompactMesh>(mesh->mesh);
    qxGeom::meshTransform(*copy, qxLinear::AffineMatrixFlt(MO_path_global_affine(node, path, true)));
    return copy;
}
