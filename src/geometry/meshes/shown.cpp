/*
 * Keeps the lines and triangles that a spline surface record is displayed with in its `drawCache`,
 * and makes them again only when the limits differ from those they were made for. Requests collect
 * the records that lack something, have them worked on in one batch, store the results and only
 * then send messages. Values of an analysis lie beside the triangles and go when these are
 * replaced. Nodes with a mesh of their own bypass the cache: their geometry and values come from
 * that mesh.
 */
#include "geometry/meshes/shown.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "application/undo.h"
#include "base/in_order.h"
#include "base/os/system.h"
#include "base/progress.h"
#include "events/events.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "nurbs/build.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/shapes/polysets.h"
#include "tessellation/tessellation.h"

namespace {

bool areTrimEdgesDrawn = true;

/// Matrices that turn change lengths by their rounding.
bool isNear(double a, double b) {
    // Relative to the length, so the unit doesn't matter; 0 is near only to 0.
    constexpr double kRounding = 1e-9;
    return std::abs(a - b) <= kRounding * std::abs(b);
}
bool areAlike(const qxTess::LineLimits& a, qxTess::LineLimits b) {
    if (!isNear(a.tolerance, b.tolerance)) return false;
    // `b` is a copy: with the near length made equal, the comparison below demands that all the
    // rest match exactly.
    b.tolerance = a.tolerance;
    return a == b;
}
bool areAlike(const VODTessParams& a, VODTessParams b) {
    for (const auto length :
         {&VODTessParams::tolerance, &VODTessParams::maxEdgeLength, &VODTessParams::stitchTolerance}) {
        if (!isNear(a.*length, b.*length)) return false;
        b.*length = a.*length;
    }
    return a == b;
}

// Makes the cache at first use. The cast isn't checked: nothing but an MO_ShownShape may be put
// into `drawCache`.
MO_ShownShape& keptIn(Spline_surface* record) {
    if (!record->drawCache) record->drawCache = std::make_unique<MO_ShownShape>();
    return static_cast<MO_ShownShape&>(*record->drawCache);
}

// A plain curve is drawn from its own geometry; anything else, null included, is left to
// MO_shown_geometry.
const zq_ob* linesOf(const Spline_surface* record) {
    const zq_ob* geometry = record ? record->geometry : nullptr;
    return geometry && geometry->kind == ZqKind::Spline ? geometry : MO_shown_geometry(record);
}

// The world tolerance is converted for the node. Precision 5 gives 4 steps, and 0 steps stand for
// a direction whose lines aren't drawn.
qxTess::LineLimits lineLimitsOf(const Spline_surface* record, double worldTolerance) {
    VODTessParams params;
    params.tolerance = worldTolerance;
    const auto steps = [](uint16_t precision, bool areDrawn) {
        return areDrawn ? std::max(0, precision - 1) : 0;
    };
    return {MO_tess_params_in(record->node, params).tolerance,
            steps(record->precisionU, DAG_get_disp_draw_iso_u(record->node)),
            steps(record->precisionV, DAG_get_disp_draw_iso_v(record->node)), areTrimEdgesDrawn,
            MO_least_line_parts()};
}

/// Fills what is missing or was made for other limits, and tells of it.
void makeLines(std::span<Spline_surface* const> records, double worldTolerance, qxUtil::Progress* progress) {
    std::vector<Spline_surface*> missing;
    std::vector<qxTess::LineRequest> requests;
    for (Spline_surface* record : records) {
        const zq_ob* geometry = linesOf(record);
        if (!geometry) continue;
        const qxTess::LineLimits limits = lineLimitsOf(record, worldTolerance);
        const MO_ShownShape& kept = keptIn(record);
        if (kept.lineLimits && areAlike(*kept.lineLimits, limits)) continue;
        missing.push_back(record);
        requests.push_back({geometry, limits});
    }
    std::vector<qxTess::Lines> made = qxTess::drawLines(requests, progress);
    // Nothing has been stored yet, so after a stop the old lines and limits still belong together
    // and the next call finds the same records missing.
    if (progress && progress->cancelled()) return;
    for (size_t i = 0; i < missing.size(); ++i) {
        MO_ShownShape& kept = keptIn(missing[i]);
        kept.lines = std::make_shared<const qxTess::Lines>(std::move(made[i]));
        kept.lineLimits = requests[i].limits;
    }
    // A loop of its own, so that who hears of one record finds the lines of the others stored as
    // well. Records behind another in their node's list send nothing.
    for (size_t i = 0; i < missing.size(); ++i)
        if (!missing[i]->prev) MSG_send_dag_itermats_created(missing[i]->node);
}

void makeMeshes(std::span<Spline_surface* const> records, const VODTessParams& worldParams,
                qxUtil::Progress* progress) {
    std::vector<Spline_surface*> missing;
    std::vector<qxTess::Request> requests;
    for (Spline_surface* record : records) {
        const zq_ob* geometry = MO_shown_geometry(record);
        if (!geometry) continue;
        VODTessParams params = MO_tess_params_in(record->node, worldParams);
        const MO_ShownShape& kept = keptIn(record);
        // The record's own limit applies unless the asked one is stricter: with 0.2 kept, 0 (no
        // limit) and 0.5 become 0.2, while 0.1 stays. This has to come before the comparison, as
        // the kept parameters include it.
        if (kept.longestEdge > 0 && !(params.maxEdgeLength > 0 && params.maxEdgeLength < kept.longestEdge))
            params.maxEdgeLength = kept.longestEdge;
        if (kept.meshParams && areAlike(*kept.meshParams, params)) continue;
        missing.push_back(record);
        requests.push_back({geometry, params});
    }
    std::vector<std::unique_ptr<qxGeom::CompactMesh>> made = qxTess::tessellate(requests, progress);
    if (progress && progress->cancelled()) return;
    std::vector<Dag_node*> changed;  // what was analysed has to be so again
    SetInOrder<Dag_node*> shown;     // a node may have several
    for (size_t i = 0; i < missing.size(); ++i) {
        MO_ShownShape& kept = keptIn(missing[i]);
        kept.mesh = std::move(made[i]);
        // Kept even where no mesh came out, so that a shape that fails isn't tried again until its
        // parameters change.
        kept.meshParams = requests[i].params;
        // The values belong to the vertices of the old mesh, by number.
        if (!std::exchange(kept.values, {}).empty()) changed.push_back(missing[i]->node);
        if (kept.mesh && missing[i]->node) shown.insert(missing[i]->node);
    }
    // Sent after everything is stored. A node can be deleted by the time its turn comes.
    for (Dag_node* node : shown)
        if (!DAG_is_deleted(node)) MSG_send_dag_tessellated(node);
    for (Dag_node* node : changed) MSG_send_tessellation_deleted(node);
}

std::vector<Spline_surface*> recordsOf(std::span<Dag_node* const> nodes) {
    SetInOrder<Spline_surface*> records;  // instances share theirs
    for (const Dag_node* node : nodes)
        for (Spline_surface* record = DAG_get_spline_surface(node); record; record = record->next)
            records.insert(record);
    return {records.begin(), records.end()};
}

// A number out of range isn't clamped but replaced by the default: 300 for a range of 2 to 256
// with default 2 gives 2.
template <class Number>
Number fromEnvironment(const char* name, Number low, Number high, Number otherwise) {
    Number value;
    return qxOS::GetEnv(name, value, otherwise) && value >= low && value <= high ? value : otherwise;
}

}  // namespace

// The environment is read once, at the first call. The result goes geometrically from the fewest
// to the most parts: by default the share is 0, which gives 1; a threshold of 0.1 makes it 0.4 /
// 0.9, and 64^0.444 * 2^0.556 rounds to 9. The upper bound of 0.9 keeps the divisor from 0.
int MO_least_line_parts() {
    static const int parts = [] {
        constexpr double kQuality = 0.5;  // of what is shown, from 0 to 1
        const int fewest = fromEnvironment("VOREL_ITERMATS_MIN_SEGS", 2, 256, 2),
                  most = fromEnvironment("VOREL_ITERMATS_MAX_SEGS", 2, 256, 64);
        const double from = fromEnvironment("VOREL_ITERMATS_SEGS_THRESHOLD", 0.1, 0.9, kQuality);
        const double share = (kQuality - from) / (1 - from);
        return share > 0 ? static_cast<int>(std::lround(std::pow(most, share) * std::pow(fewest, 1 - share)))
                         : 1;
    }();
    return parts;
}

std::shared_ptr<const char> MO_shown_life(Spline_surface* record) {
    return keptIn(record).life;
}

std::shared_ptr<const qxTess::Lines> MO_shown_lines(Spline_surface* record, double tolerance) {
    // makeLines passes over a record without geometry, and lines kept from earlier would be
    // returned.
    if (!linesOf(record)) return nullptr;
    makeLines({&record, 1}, tolerance, nullptr);
    return keptIn(record).lines;
}

void MO_make_shown_lines(std::span<Dag_node* const> nodes, double tolerance, qxUtil::Progress* progress) {
    makeLines(recordsOf(nodes), tolerance, progress);
}

// Makes nothing itself: the switch is part of the line limits, so kept lines count as outdated
// when next asked for.
void MO_draw_trim_edges(bool on) {
    areTrimEdgesDrawn = on;
}

std::shared_ptr<const qxGeom::CompactMesh> MO_shown_mesh(Spline_surface* record,
                                                         const VODTessParams& worldParams) {
    if (!MO_shown_geometry(record)) return nullptr;
    // Lasts until the return, as the record is used again after makeMeshes has sent its messages.
    const qxHearthBase::RecordsStay stay;
    makeMeshes({&record, 1}, worldParams, nullptr);
    return keptIn(record).mesh;
}

void MO_make_shown_meshes(std::span<Dag_node* const> nodes, const VODTessParams& worldParams,
                          qxUtil::Progress* progress) {
    const qxHearthBase::RecordsStay stay;
    makeMeshes(recordsOf(nodes), worldParams, progress);
}

std::shared_ptr<const qxGeom::CompactMesh> MO_mesh_to_analyse(Dag_node* node) {
    // This pointer owns nothing: it is good only as long as the node's mesh.
    if (const MO_Mesh* mesh = DAG_get_mesh(node)) return {std::shared_ptr<void>(), &mesh->mesh};
    Spline_surface* record = DAG_get_spline_surface(node);
    if (!MO_shown_geometry(record)) return nullptr;
    const MO_ShownShape& kept = keptIn(record);
    // Takes the kept mesh whatever parameters it was made with, so that the analysis fits what is
    // there.
    return kept.mesh ? kept.mesh : MO_shown_mesh(record);
}

void MO_measure_at_vertices(Dag_node* node) {
    Spline_surface* record = DAG_get_spline_surface(node);
    const zq_ob* geometry = MO_shown_geometry(record);
    const zq_mmbox* box = geometry ? zq_box(geometry) : nullptr;
    if (!box) return;
    constexpr double kOfSize = 0.02;
    MO_ShownShape& kept = keptIn(record);
    // The limit is set once; later calls leave it and the mesh alone.
    if (kept.longestEdge > 0) return;
    // A box with a diagonal of 50 gives edges of at most 1.
    kept.longestEdge = kOfSize * zq_v_dist(box->min, box->max, 3);
    // Both must go: MO_mesh_to_analyse would return the old mesh, and with parameters that already
    // match, makeMeshes would leave the record without one.
    kept.mesh = nullptr, kept.meshParams.reset();
}

// May tessellate first. Unless there is exactly one value for each vertex, nothing is stored and
// the answer is false.
bool MO_set_mesh_values(Dag_node* node, std::vector<float> values) {
    const auto mesh = MO_mesh_to_analyse(node);
    if (!mesh || mesh->vertices.size() != values.size()) return false;
    MO_Mesh* const own = DAG_get_mesh(node);
    (own ? own->values : keptIn(DAG_get_spline_surface(node)).values) = std::move(values);
    return true;
}

// The span looks into the stored values and ends with them. A mesh node's count is compared again,
// as its mesh can change without its values; asking never creates a cache.
std::span<const float> MO_mesh_values(const Dag_node* node) {
    if (const MO_Mesh* mesh = DAG_get_mesh(node))
        return mesh->values.size() == mesh->mesh.vertices.size() ? std::span<const float>(mesh->values)
                                                                 : std::span<const float>();
    const Spline_surface* record = DAG_get_spline_surface(node);
    if (!record || !record->drawCache) return {};
    return static_cast<const MO_ShownShape&>(*record->drawCache).values;
}
