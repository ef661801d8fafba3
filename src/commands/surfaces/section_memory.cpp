#include "commands/surfaces/section_memory.h"

#include "base/linear/shapes.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fingerprint.h"

namespace {

/// Of surfaces alone: all vertices of a mesh would take longer than cutting it.
std::optional<uint64_t> fingerprintOf(const DagNodeInstance& instance,
                                      std::span<const qxLinear::Plane> planes, double tolerance) {
    const Dag_node* const node = instance.node();
    if (!instance.isSurface() && instance.type() != DAG_SHELL) return std::nullopt;
    Fingerprint all;
    double matrix[4][4];
    instance.worldMatrix().get(matrix);
    all.add(std::span<const double>(&matrix[0][0], 16));
    all.add(tolerance);
    for (const qxLinear::Plane& plane : planes) {
        const qxLinear::Vector normal = plane.normal();
        for (const double number : {normal.x(), normal.y(), normal.z(), plane.eval({0, 0, 0})})
            all.add(number);
    }
    const zq_face* const faces = DAG_get_first_trim_region(node);
    all.add(DAG_get_zq_surface(node));
    all.add(faces);
    if (instance.type() == DAG_SHELL)
        zq_for_ring(faces, [&](const zq_face* face) { all.add(face->surface); });
    return all.value();
}

}  // namespace

SectionMemory::Sections SectionMemory::cut(const DagNodeInstance& node,
                                           std::span<const qxLinear::Plane> planes, double tolerance) {
    const auto cutNow = [&] { return MO_cut_with_planes(node, planes, tolerance); };
    if (const auto now = fingerprintOf(node, planes, tolerance)) return m_cut.get(*now, cutNow);
    return std::make_shared<const std::vector<NodeSection>>(cutNow());
}
