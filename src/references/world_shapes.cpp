#include "references/world_shapes.h"

#include <cfloat>
#include <utility>

#include "geometry/transforms.h"
#include "meshes/closest.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "references/data.h"
#include "references/placements.h"
#include "shapes/faces.h"

using qxLinear::Point;

namespace qxDMD {

std::unique_ptr<qxGeom::CompactMesh> REF_world_mesh(const RefObject& object) {
    const auto picture = object.kind() == RefKind::Mesh ? object.picture() : nullptr;
    if (!picture) return nullptr;
    auto mesh = std::make_unique<qxGeom::CompactMesh>(picture->mesh);
    meshTransform(*mesh, qxLinear::AffineMatrixFlt(object.worldMatrix()));
    return mesh;
}

RefShape REF_world_shape(const RefObject& object) {
    RefShape made;
    const auto shape = object.file->source->data ? object.file->source->data->shape(object.index) : nullptr;
    if (!shape) return made;
    const qxLinear::AffineMatrix matrix = object.worldMatrix();
    zq_ob* const geometry = shape->geometry.get();
    if (geometry->kind == ZqKind::Face) {
        ZqOwnedFaces faces(TR_face_list_copy(static_cast<zq_face*>(geometry)));
        const ZqOwned<zq_surface> surface(zq_copy(faces->surface));
        MO_transform_zq_surface(matrix, surface.get());
        TR_setFaceSurface(faces.get(), surface.get());
        MO_transform_face_list_curves(matrix, faces.get(), true);
        made.geometry.reset(faces.release());
    } else {
        made.geometry.reset(zq_copy(geometry));
        zq_ob* const copy = made.geometry.get();
        if (copy->kind == ZqKind::Curve) MO_transform_zq_curve(matrix, static_cast<zq_curve*>(copy));
        if (copy->kind == ZqKind::Surface) MO_transform_zq_surface(matrix, static_cast<zq_surface*>(copy));
        if (copy->kind == ZqKind::Shell)
            MO_transform_zq_shell(qxLinear::ProjMatrix(matrix).array(), static_cast<zq_shell*>(copy));
    }
    made.isTurned = shape->isTurned != (matrix.det3x3() < 0);
    made.bytes = shape->bytes;
    return made;
}

// In the world: what is nearest in a space that is stretched may not be nearest here.
std::optional<Point> REF_closest_point(const RefObject& object, const Point& point) {
    if (const auto mesh = REF_world_mesh(object)) {
        qxGeom::MeshCoordinate nearest;
        if (!meshClosestPoint(*mesh, qxGeom::meshOctree(*mesh), point.data(), DBL_MAX, nearest)) return {};
        return Point(nearest.point);
    }
    std::optional<Point> found;
    const auto take = [&](const Point& place) {
        if (!found || (place - point).length() < (*found - point).length()) found = place;
    };
    const auto takeFace = [&](const zq_face* face) {
        double uv[2];
        if (zq_cls_pt_face(face, point.data(), uv)) take(nurbs::pointAt(*face->surface, uv[0], uv[1]));
    };
    const RefShape shape = REF_world_shape(object);
    zq_ob* const geometry = shape.geometry.get();
    if (!geometry) return {};
    if (geometry->kind == ZqKind::Curve) {
        const auto& curve = *static_cast<zq_curve*>(geometry);
        int left = curve.pieces;
        double t = 0;
        for (const zq_spline* piece = curve.first; piece && left > 0; piece = piece->next, --left)
            if (zq_cls_pt_bs(piece, point.data(), &t)) take(nurbs::pointAt(*piece, t));
    } else if (geometry->kind == ZqKind::Surface) {
        const auto& surface = *static_cast<zq_surface*>(geometry);
        double uv[2];
        if (zq_cls_pt_srf(&surface, point.data(), uv)) take(nurbs::pointAt(surface, uv[0], uv[1]));
    } else if (geometry->kind == ZqKind::Face) {
        zq_for_ring(static_cast<zq_face*>(geometry), takeFace);
    } else {
        zq_for_ring(static_cast<zq_shell*>(geometry)->first, takeFace);
    }
    return found;
}

}  // namespace qxDMD
