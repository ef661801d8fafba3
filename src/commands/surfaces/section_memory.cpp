#include "commands/surfaces/section_memory.h"

#include <optional>
#include <utility>

#include "base/linear/shapes.h"
#include "commands/inputs.h"
#include "commands/trim/stage_read.h"
#include "nurbs/rings.h"
#include "scene/node.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fingerprint.h"

namespace {

/// Of surfaces alone: all vertices of a mesh would take longer than cutting it.
std::optional<uint64_t> fingerprintOf(const DagNodeInstance& instance) {
    const Dag_node* const node = instance.node();
    if (!instance.isSurface() && instance.type() != DAG_SHELL) return std::nullopt;
    Fingerprint all;
    double matrix[4][4];
    instance.worldMatrix().get(matrix);
    all.add(std::span<const double>(&matrix[0][0], 16));
    const std::shared_ptr<const zq_face> faces = MO_faces_read(node);
    all.add(DAG_get_zq_surface(node));
    all.add(faces.get()), all.add(DAG_is_trimmed_away(node));
    if (instance.type() == DAG_SHELL)
        zq_for_ring(faces.get(), [&](const zq_face* face) { all.add(face->surface); });
    return all.value();
}

uint64_t placeOf(const Dag_node* group) {
    if (!command_fields::isInScene(group)) return 0;
    double toWorld[4][4];
    MO_get_true_global_matrix(group, toWorld, true);
    return Fingerprint::of(std::span<const double>(*toWorld, 16));
}

}  // namespace

CutCurve SectionMemory::Cut::curve(size_t plane, size_t number) const {
    return {&(*sections)[plane].curves[number], of ? Fingerprint::of(of, plane, number) : 0};
}

void SectionMemory::beginRun(std::span<const qxLinear::Plane> planes, double tolerance, bool makesPolylines,
                             const Dag_node* group) {
    m_cut.endRun();
    if (group != m_group || placeOf(group) != m_place) m_group = nullptr;
    m_planes = planes, m_tolerance = tolerance;
    Fingerprint how;
    how.add(tolerance), how.add(makesPolylines);
    for (const qxLinear::Plane& plane : planes) {
        const qxLinear::Vector normal = plane.normal();
        for (const double number : {normal.x(), normal.y(), normal.z(), plane.eval({0, 0, 0})})
            how.add(number);
    }
    m_how = how.value();
}

SectionMemory::Cut SectionMemory::cut(const DagNodeInstance& node) {
    const auto cutNow = [&] {
        return MO_cut_with_planes(node, m_planes, m_tolerance, nullptr, MO_stage_read(node.node()));
    };
    const auto its = fingerprintOf(node);
    if (!its) return {std::make_shared<const std::vector<NodeSection>>(cutNow())};
    const uint64_t now = Fingerprint::of(*its, m_how);
    return {m_cut.get(now, cutNow), now};
}

bool SectionMemory::isShown(const Dag_node* node, const CutCurve& curve) {
    if (!node || !curve.of || !m_group || DAG_get_parent(node) != m_group || node->ownTransform) return false;
    const auto known = m_shown->find(node);
    const bool isStill = known != m_shown->end() && known->second.of == curve.of &&
                         known->second.shape == Fingerprint::of(DAG_get_zq_spline(node));
    if (isStill) m_now.insert(*known);
    return isStill;
}

void SectionMemory::noteShown(const Dag_node* node, const CutCurve& curve) {
    if (curve.of && command_fields::isInScene(node))
        m_now[node] = {curve.of, Fingerprint::of(DAG_get_zq_spline(node))};
}

void SectionMemory::endRun(const Dag_node* group) {
    m_group = group, m_place = placeOf(group);
    m_shown = std::make_shared<const All>(std::exchange(m_now, {}));
}
