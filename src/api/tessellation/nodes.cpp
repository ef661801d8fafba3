// Nodes with surfaces and shells as nodes with polygons.
#include <cmath>
#include <functional>

#include "api/core/guards.h"
#include "api/scene/graph.h"
#include "base/linear/matrix.h"
#include "geometry/meshes.h"
#include "geometry/tessellation.h"
#include "meshes/polyset.h"
#include "nurbs/triangles/bending.h"
#include "options/global.h"
#include "scene/edits.h"
#include "scene/layers/assignment.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "system/nesting.h"
#include "tessellation/tessellation.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMeshExt.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoTesselateExt.h"

namespace {

using MeshOwner = std::unique_ptr<qxGeom::CompactMesh>;

double usualTolerance() {
    const double set = tuiFloatValue("mo_nurbsToMesh_tolerance");
    return set > 0 ? set : VODTessParams().tolerance;
}

VODTessParams paramsFor(double tolerance, int type = VODTessParams::Accurate) {
    VODTessParams params;
    params.type = type;
    params.tolerance = tolerance;
    return params;
}

/// At the top level, where the source stands in the world.
void placeLike(const Dag_node* source, Dag_node* node) {
    DAG_insert_beside(VO_getWorld(), node);
    MO_set_transform_from_affine(MO_true_global_affine(source, true), node);
}

enum class Result { Polyset, Mesh };

/// Makes the mesh once everything else is known to be fine.
VoStatusCode showTessellated(VoDagNode*& out, const VoDagNode* wrapper, Result result,
                             const std::function<MeshOwner(Dag_node*)>& tessellated) {
    out = nullptr;
    auto* source = recordOf<Dag_node>(wrapper);
    if (!source || !MO_shown_geometry(source)) return kInvalidArgument;
    if (!VO_getWorld()) return kFailure;
    const nesting::Postponed messages;
    const MeshOwner mesh = tessellated(source);
    if (!mesh) return kFailure;
    Dag_node* node = result == Result::Polyset ? DAG_new_polyset(new PS_Polyset(*mesh), "pset")
                                               : DAG_new_mesh(MO_meshCreate(*mesh), "fromNurbs");
    placeLike(source, node);
    out = VoFriend::constructDagNode(node);
    return out ? kSuccess : kNotCreated;
}

VoStatusCode showWithin(VoDagNode*& out, const VoDagNode* wrapper, Result result, double tolerance,
                        int type = VODTessParams::Accurate) {
    if (!(tolerance > 0)) return out = nullptr, kInvalidArgument;
    VODTessParams params = paramsFor(tolerance, type);
    params.isStrict = true;
    return showTessellated(out, wrapper, result, [=](Dag_node* node) {
        return std::move(MO_tessellate_nodes({&node, 1}, params)[0]);
    });
}

/// What VoTesselateExt sets.
int currentType = VODTessParams::Kernel, savedType = VODTessParams::Kernel;

/// The same by the engine's own limits.
MeshOwner tessellated(const Dag_node* node, const nurbs::MeshLimits& limits) {
    qxTess::Mesh made = qxTess::tessellate(MO_shown_geometry(node), limits);
    if (made.mesh.triangles.empty()) return nullptr;
    if (DAG_get_surface_orientation(node)) meshReverse(made.mesh);
    return std::make_unique<qxGeom::CompactMesh>(std::move(made.mesh));
}

double diagonalOf(const qxGeom::CompactMesh& mesh) {
    double min[3], max[3];
    meshBoundingBox(mesh, min, max);
    return std::hypot(max[0] - min[0], max[1] - min[1], max[2] - min[2]);
}

/// Nothing but the cells decides: the surface may lie anywhere between them.
nurbs::MeshLimits cells(int alongU, int alongV) {
    nurbs::MeshLimits limits;
    limits.chord = HUGE_VAL;
    limits.turn = HUGE_VAL;
    limits.minCellsU = alongU;
    limits.minCellsV = alongV;
    limits.maxHalvings = 0;
    return limits;
}

/// No memory holds more.
bool areTooMany(int alongU, int alongV) {
    constexpr double kMostCells = 1e7;
    return double(alongU) * alongV > kMostCells;
}

}  // namespace

VoStatusCode VoTesselate::uniform(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes, int alongU,
                                  int alongV) {
    if (!VoFriend::isValid(dagNode)) return outdag = nullptr, fail(50000, kInvalidArgument);
    if (alongU < 1 || alongV < 1 || areTooMany(alongU, alongV))
        return outdag = nullptr, fail(50001, kInvalidArgument);
    return showTessellated(outdag, dagNode, Result::Polyset,
                           [=](Dag_node* node) { return tessellated(node, cells(alongU, alongV)); });
}

VoStatusCode VoTesselate::adaptive(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes, int min,
                                   int max, double threshold, int) {
    if (!VoFriend::isValid(dagNode)) return outdag = nullptr, fail(50002, kInvalidArgument);
    if (min < 1 || max < 1 || areTooMany(min, min) || !(threshold >= 0 && threshold <= 1))
        return outdag = nullptr, fail(50003, kInvalidArgument);
    return showTessellated(outdag, dagNode, Result::Polyset, [=](Dag_node* node) -> MeshOwner {
        const MeshOwner coarse = tessellated(node, cells(min, min));
        if (!coarse) return nullptr;
        constexpr double kRoughest = 0.1, kFinest = 1e-6;  // of the diagonal
        nurbs::MeshLimits limits;
        limits.chord = diagonalOf(*coarse) * std::max(kRoughest * (1 - threshold), kFinest);
        limits.minCellsU = limits.minCellsV = min;
        limits.maxHalvings = static_cast<int>(std::log2(std::max(max / min, 1)));
        return tessellated(node, limits);
    });
}

VoStatusCode VoTesselate::number(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes, int total,
                                 int count_tol, double curve_tol) {
    if (!VoFriend::isValid(dagNode)) return outdag = nullptr, fail(50004, kInvalidArgument);
    if (total < 1 || count_tol < 0 || !(curve_tol >= 0 && curve_tol <= 1))
        return outdag = nullptr, fail(50005, kInvalidArgument);
    return showTessellated(outdag, dagNode, Result::Polyset, [=](Dag_node* node) {
        MeshOwner best = tessellated(node, cells(1, 1));
        nurbs::MeshLimits limits;
        limits.turn = HUGE_VAL;
        // First by halves, then in between as soon as there are too many.
        double enough = best ? diagonalOf(*best) : 0, tooFine = 0;
        for (int tries = 0; enough > 1.05 * tooFine && tries < 24; ++tries) {
            limits.chord = tooFine > 0 ? std::sqrt(enough * tooFine) : enough / 2;
            MeshOwner finer = tessellated(node, limits);
            const bool fits = finer && finer->triangles.size() <= static_cast<size_t>(total);
            (fits ? enough : tooFine) = limits.chord;
            if (fits) best = std::move(finer);
        }
        return best;
    });
}

VoStatusCode VoTesselate::rendererSettings(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes) {
    return showWithin(outdag, dagNode, Result::Polyset, usualTolerance());
}

VoStatusCode VoTesselate::chordHeightDeviation(VoDagNode*& outdag, const VoDagNode* dagNode,
                                               double tolerance) {
    return showWithin(outdag, dagNode, Result::Polyset, tolerance, currentType);
}
VoStatusCode VoTesselate::chordHeightDeviationAccurate(VoDagNode*& outdag, const VoDagNode* dagNode,
                                                       double tolerance) {
    return showWithin(outdag, dagNode, Result::Mesh, tolerance);
}
VoStatusCode VoTesselate::chordHeightDeviationFast(VoDagNode*& outdag, const VoDagNode* dagNode,
                                                   double tolerance) {
    return showWithin(outdag, dagNode, Result::Mesh, tolerance, VODTessParams::Fast);
}

void VoTesselateExt::VoTessTessTypeZQ() {
    currentType = VODTessParams::Kernel;
}
void VoTesselateExt::VoTessTessTypeTavuna() {
    currentType = VODTessParams::Accurate;
}
void VoTesselateExt::VoTessTessTypeFast() {
    currentType = VODTessParams::Fast;
}
void VoTesselateExt::VoTessTessTypeSave() {
    savedType = currentType;
}
void VoTesselateExt::VoTessTessTypeRestore() {
    currentType = savedType;
}

bool VoTesselateExt::getVODTessParamsDefaultTessFailOnAny() {
    return VODTessParams::s_defaultFailOnAny;
}
void VoTesselateExt::setVODTessParamsDefaultTessFailOnAny(bool on) {
    VODTessParams::s_defaultFailOnAny = on;
}

// ---- Many nodes

namespace {

/// One mesh in the world. Answers how many appearances gave nothing.
int joinInWorld(std::span<const DagNodeInstance> instances, double tolerance, qxGeom::CompactMesh& all) {
    std::vector<Dag_node*> nodes;
    for (const DagNodeInstance& instance : instances) nodes.push_back(instance.node());
    std::vector<MeshOwner> meshes = MO_tessellate_nodes(nodes, paramsFor(tolerance));
    int failed = 0;
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (!meshes[i]) {
            ++failed;
            continue;
        }
        meshTransform(*meshes[i], instances[i].worldMatrixFlt());
        meshAppend(all, *meshes[i]);
    }
    return failed;
}

}  // namespace

VoStatusCode VoTesselateExt::getDefaultTesselation(VoDagNode*& out, const VoDagNode* dagNode) {
    return showWithin(out, dagNode, Result::Polyset, usualTolerance());
}

VoStatusCode VoTesselateExt::createMeshFromExistingTessellation(VoMeshNode*& out, int& numFailed, int count,
                                                                const VoSurfaceNode* const* nodes) {
    out = nullptr;
    numFailed = 0;
    if (!nodes) return kInvalidArgument;
    std::vector<DagNodeInstance> records;
    for (int i = 0; i < count; ++i) {
        records.emplace_back(recordOf<Dag_node>(nodes[i]));
        if (!records.back().isValid()) return kInvalidWrapper;
    }
    qxGeom::CompactMesh all;
    numFailed = joinInWorld(records, usualTolerance(), all);
    if (all.triangles.empty() || !VO_getWorld()) return kFailure;
    out = VoFriend::constructMeshNode(
        api::showNew(DAG_new_mesh(MO_meshCreate(std::move(all)), "SurfaceTesselationMesh")));
    return out ? kSuccess : kNotCreated;
}

const qxGeom::CompactMesh& VoMeshExt::getCompactMesh(const VoMeshNode* node) {
    static const qxGeom::CompactMesh kNone;
    const MO_Mesh* mesh = DAG_get_mesh(recordOf<Dag_node>(node));
    return mesh ? mesh->mesh : kNone;
}

void VoMeshExt::createMeshFromNurbs(std::list<VoDagNode*>& nodes, int type, double tolerance, VoLayer* layer,
                                    bool, bool tessellateShells) {
    if (!VO_getWorld()) return;
    const nesting::Postponed messages;
    std::vector<Dag_node*> sources;
    for (const VoDagNode* wrapper : nodes) {
        auto* node = recordOf<Dag_node>(wrapper);
        if (MO_shown_geometry(node) && (tessellateShells || DAG_get_type(node) != DAG_SHELL))
            sources.push_back(node);
    }
    std::vector<MeshOwner> meshes =
        MO_tessellate_nodes(sources, paramsFor(tolerance == 0 ? usualTolerance() : tolerance, type));
    for (size_t i = 0; i < sources.size(); ++i) {
        if (!meshes[i]) continue;
        Dag_node* node = DAG_new_mesh(MO_meshCreate(std::move(*meshes[i])), "fromNurbs");
        placeLike(sources[i], node);
        if (VoFriend::isValid(layer)) DAG_set_layer_id(node, layer->number());
    }
}

void VoMeshExt::optimizeForDraw() {
    if (!VO_getWorld()) return;
    const std::vector<DagNodeInstance> sources = MO_shown_appearances(
        nullptr, [](const Dag_node* node) { return MO_shown_geometry(node) != nullptr; });
    qxGeom::CompactMesh all;
    joinInWorld(sources, usualTolerance(), all);
    if (all.triangles.empty()) return;
    meshCompact(all);
    DAG_insert_beside(VO_getWorld(), DAG_new_mesh(MO_meshCreate(std::move(all)), "fromNurbs"));
}
