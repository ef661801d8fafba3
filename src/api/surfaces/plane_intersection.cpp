#include "vorel/VoNurbsPlaneIntersection.h"

#include <vector>

#include "api/core/guards.h"
#include "base/linear/shapes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/rings.h"
#include "scene/node.h"
#include "shapes/regions/plane_sections.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoSurface.h"

using Sections = std::vector<PlaneSection>;

namespace {

/// A surface, or what one face leaves of it.
struct Part {
    const zq_surface* surface;
    const zq_face* face = nullptr;
};

std::vector<Part> partsOf(const zq_face* faces) {
    std::vector<Part> parts;
    zq_for_ring(faces, [&](const zq_face* face) { parts.push_back({face->surface, face}); });
    return parts;
}

std::vector<Part> partsOf(const zq_ob* object) {
    if (object && object->kind == ZqKind::Surface) return {{static_cast<const zq_surface*>(object)}};
    if (object && object->kind == ZqKind::Shell) return partsOf(static_cast<const zq_shell*>(object)->first);
    if (!object || object->kind != ZqKind::Face) return {};
    const auto* face = static_cast<const zq_face*>(object);
    return {{face->surface, face}};
}

VoStatusCode cut(const std::vector<Part>& parts, const double* point, const double* normal, double tolerance,
                 Sections& sections) {
    if (!point || !normal || !(tolerance > 0)) return kInvalidArgument;
    const qxLinear::Plane plane{qxLinear::Point(point), qxLinear::Normal(normal)};
    for (const auto& [surface, face] : parts)
        if (!MS_cut_with_plane(surface, face, plane, tolerance, sections)) return kFailure;
    if (parts.size() > 1) MS_keep_edges_once(sections, tolerance);
    return kSuccess;
}

VoStatusCode cut(const std::vector<Part>& parts, const double* point, const double* normal, double tolerance,
                 std::list<VoCurve*>& pieces) {
    Sections sections;
    const VoStatusCode status = cut(parts, point, normal, tolerance, sections);
    if (status != kSuccess) return status;
    for (PlaneSection& section : sections)
        pieces.push_back(VoCurveExt::constructCurve(section.curve.release()));
    return kSuccess;
}

}  // namespace

VoStatusCode VoNurbsPlaneIntersection::intersect(const VoSurface* surface, const double point[3],
                                                 const double normal[3], double tolerance,
                                                 std::list<VoCurve*>& pieces) {
    const auto* record = recordOf<Spline_surface>(surface);
    if (!record) return kInvalidArgument;
    const zq_face* faces = DAG_ss_get_first_trim_region(record);
    return cut(faces ? partsOf(faces) : partsOf(DAG_ss_get_zq_surface(record)), point, normal, tolerance,
               pieces);
}

VoStatusCode VoNurbsPlaneIntersection::intersect(const VoShell* shell, const double point[3],
                                                 const double normal[3], double tolerance,
                                                 std::list<VoCurve*>& pieces) {
    const zq_shell* record = VoFriend::getShellPtr(shell);
    return record ? cut(partsOf(record), point, normal, tolerance, pieces) : kInvalidArgument;
}

zq_curve* VoNurbsPlaneIntersection::intersect(const zq_ob* object, const double point[3],
                                              const double normal[3], double tolerance, int) {
    Sections sections;
    if (cut(partsOf(object), point, normal, tolerance, sections) != kSuccess || sections.empty())
        return nullptr;
    ZqOwned<zq_curve> all(zq_bld_crv(3));
    for (PlaneSection& section : sections) zq_crv_app_bs(all.get(), section.curve.release());
    return all.release();
}
