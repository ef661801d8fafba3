// Nodes with surfaces and shells as nodes with polygons.
#include <map>

#include "api/core/guards.h"
#include "api/scene/graph.h"
#include "base/linear/matrix.h"
#include "base/report.h"
#include "geometry/meshes/branch_polygons.h"
#include "geometry/meshes/mesh_nodes.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "meshes/polyset.h"
#include "options/global.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/assignment.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "shading/render_info.h"
#include "system/nesting.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMeshExt.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoTesselateExt.h"

namespace {

using By = PolygonTask::By;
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

VoStatusCode showPolygons(VoDagNode*& out, const VoDagNode* wrapper, const PolygonTask& task) {
    out = nullptr;
    auto* source = recordOf<Dag_node>(wrapper);
    if (!MO_has_surfaces(source, task.by)) return kInvalidArgument;
    const nesting::Postponed messages;
    Dag_node* node = MO_make_polygons(source, task);
    if (!node) return kFailure;
    out = VoFriend::constructDagNode(node);
    return out ? kSuccess : kNotCreated;
}

VoStatusCode showWithin(VoDagNode*& out, const VoDagNode* wrapper, VoTesselateTypes polygons, bool asMeshes,
                        double tolerance, int type = VODTessParams::Accurate) {
    if (!(tolerance > 0)) return out = nullptr, kInvalidArgument;
    PolygonTask task{.quads = polygons == kQuads, .asMeshes = asMeshes, .params = paramsFor(tolerance, type)};
    task.params.isStrict = true;
    return showPolygons(out, wrapper, task);
}

/// What VoTesselateExt sets.
int currentType = VODTessParams::Kernel, savedType = VODTessParams::Kernel;

/// No memory holds more.
bool areTooMany(int alongU, int alongV) {
    constexpr double kMostCells = 1e7;
    return double(alongU) * alongV > kMostCells;
}

}  // namespace

VoStatusCode VoTesselate::uniform(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes type,
                                  int alongU, int alongV) {
    if (!VoFriend::isValid(dagNode)) return outdag = nullptr, fail(50000, kInvalidArgument);
    if (alongU < 1 || alongV < 1 || areTooMany(alongU, alongV))
        return outdag = nullptr, fail(50001, kInvalidArgument);
    return showPolygons(
        outdag, dagNode,
        {.by = By::Steps, .quads = type == kQuads, .isRendered = true, .alongU = alongU, .alongV = alongV});
}

VoStatusCode VoTesselate::adaptive(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes type,
                                   int min, int max, double threshold, int) {
    if (!VoFriend::isValid(dagNode)) return outdag = nullptr, fail(50002, kInvalidArgument);
    if (min < 1 || max < 1 || areTooMany(min, min) || !(threshold >= 0 && threshold <= 1))
        return outdag = nullptr, fail(50003, kInvalidArgument);
    return showPolygons(outdag, dagNode,
                        {.by = By::Flatness,
                         .quads = type == kQuads,
                         .isRendered = true,
                         .leastSteps = min,
                         .mostSteps = max,
                         .threshold = threshold});
}

VoStatusCode VoTesselate::number(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes type,
                                 int total, int count_tol, double curve_tol) {
    if (!VoFriend::isValid(dagNode)) return outdag = nullptr, fail(50004, kInvalidArgument);
    if (total < 1 || count_tol < 0 || !(curve_tol >= 0 && curve_tol <= 1))
        return outdag = nullptr, fail(50005, kInvalidArgument);
    return showPolygons(outdag, dagNode,
                        {.by = By::Count,
                         .quads = type == kQuads,
                         .isRendered = true,
                         .count = total,
                         .countTolerance = count_tol});
}

VoStatusCode VoTesselate::rendererSettings(VoDagNode*& outdag, const VoDagNode* dagNode,
                                           VoTesselateTypes type) {
    return showPolygons(outdag, dagNode, {.by = By::Renderer, .quads = type == kQuads, .isRendered = true});
}

VoStatusCode VoTesselate::chordHeightDeviation(VoDagNode*& outdag, const VoDagNode* dagNode,
                                               double tolerance) {
    return showWithin(outdag, dagNode, kTriangles, false, tolerance, currentType);
}
VoStatusCode VoTesselate::chordHeightDeviationAccurate(VoDagNode*& outdag, const VoDagNode* dagNode,
                                                       double tolerance) {
    return showWithin(outdag, dagNode, kTriangles, true, tolerance);
}
VoStatusCode VoTesselate::chordHeightDeviationFast(VoDagNode*& outdag, const VoDagNode* dagNode,
                                                   double tolerance) {
    return showWithin(outdag, dagNode, kTriangles, true, tolerance, VODTessParams::Fast);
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

void reportFailure(const Dag_node* node) {
    rptError("Tessellation failed for object: %s\n", node->name.c_str());
}

/// One mesh in the world. Answers how many appearances gave nothing.
int joinInWorld(std::span<const DagNodeInstance> instances, double tolerance, qxGeom::CompactMesh& all) {
    std::vector<Dag_node*> nodes;
    std::vector<qxLinear::AffineMatrix> toWorld;
    for (const DagNodeInstance& instance : instances) {
        nodes.push_back(instance.node());
        toWorld.push_back(instance.worldMatrix());
    }
    std::vector<MeshOwner> meshes = MO_tessellate_nodes(nodes, toWorld, paramsFor(tolerance));
    int failed = 0;
    for (size_t i = 0; i < nodes.size(); ++i) {
        if (!meshes[i]) {
            reportFailure(nodes[i]);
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
    return showWithin(out, dagNode, kTriangles, false, usualTolerance());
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
        if (!meshes[i]) {
            reportFailure(sources[i]);
            continue;
        }
        Dag_node* node = DAG_new_mesh(MO_meshCreate(std::move(*meshes[i])), "fromNurbs");
        placeLike(sources[i], node);
        qxDMA::wearLooksOf(sources[i], node);
        if (VoFriend::isValid(layer)) DAG_set_layer_id(node, layer->number());
    }
}

/// What it wears, from the top.
static std::vector<const void*> shadersOf(Dag_node* node) {
    std::vector<const void*> shaders;
    if (const AR_ObjectInfo* looks = DAG_get_render_info(node, false))
        for (const AR_ShaderSlot& slot : looks->shaders)
            shaders.insert(shaders.end(), {slot.shader(), slot.layered, slot.switched});
    return shaders;
}

void VoMeshExt::optimizeForDraw() {
    if (!VO_getWorld()) return;
    const std::vector<DagNodeInstance> sources = MO_shown_appearances(
        nullptr, [](const Dag_node* node) { return MO_shown_geometry(node) != nullptr; });
    std::vector<std::vector<DagNodeInstance>> groups;  // that look alike
    std::map<std::vector<const void*>, size_t> byLooks;
    for (const DagNodeInstance& source : sources) {
        const size_t group = byLooks.emplace(shadersOf(source.node()), groups.size()).first->second;
        if (group == groups.size()) groups.emplace_back();
        groups[group].push_back(source);
    }
    const qxHearthBase::RecordsStay stay;  // who hears of a mesh may delete it, and what it was made of
    for (const auto& group : groups) {
        qxGeom::CompactMesh all;
        joinInWorld(group, usualTolerance(), all);
        if (all.triangles.empty()) continue;
        meshCompact(all);
        Dag_node* node = DAG_new_mesh(MO_meshCreate(std::move(all)), "fromNurbs");
        DAG_insert_beside(VO_getWorld(), node);
        if (!DAG_is_deleted(node)) qxDMA::wearLooksOf(group.front().node(), node);
    }
}
