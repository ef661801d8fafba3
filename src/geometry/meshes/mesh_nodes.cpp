/*
 * Makes mesh nodes from surfaces, and merges or replaces the triangles of existing ones. Triangles
 * are brought into the space of the node that will hold them and turned so that their outer side
 * is right there. Changes to an existing mesh end in replaceTriangles(), whose command swaps the
 * contents of the mesh record, so that the record itself stays the same through undo and redo.
 */
#include "geometry/meshes/mesh_nodes.h"

#include <utility>

#include "application/undo.h"
#include "base/linear/matrix.h"
#include "events/events.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "geometry/places_to_take.h"
#include "meshes/polyset.h"
#include "scene/asks.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/shapes/polysets.h"
#include "scene/undo.h"
#include "universe/universe.h"

// The triangles get a copy of their own, so later changes to one don't reach the other. Without
// render info on the surface, the triangles' node is left as it is.
void qxDMA::wearLooksOf(const Dag_node* surface, Dag_node* triangles) {
    const AR_ObjectInfo* looks = DAG_get_render_info(const_cast<Dag_node*>(surface), false);
    if (!looks) return;
    AR_ObjectInfo* own = sceneAsks.copyRenderInfo(looks);
    *sceneAsks.orientationIn(own) = 0;  // the triangles are turned already
    DAG_set_render_info(triangles, own);
}

// Works on a copy, so turning it doesn't touch the node. A mesh goes before a polyset.
qxGeom::CompactMesh qxDMA::trianglesSeen(const Dag_node* node) {
    const MO_Mesh* const own = DAG_get_mesh(node);
    const PS_Polyset* const polyset = DAG_get_polyset(node);
    qxGeom::CompactMesh mesh = own ? own->mesh : polyset ? polyset->toMesh() : qxGeom::CompactMesh();
    if (DAG_get_surface_orientation(node)) meshReverse(mesh);
    return mesh;
}

// Takes the mesh by value, so callers can reuse theirs for the next place.
static qxGeom::CompactMesh moved(qxGeom::CompactMesh mesh, const qxLinear::AffineMatrix& matrix) {
    meshTransform(mesh, qxLinear::AffineMatrixFlt(matrix));
    return mesh;
}

// The result is as long as the input, with null where nothing was made. places maps each source
// back: for a curve and then a surface, sources holds the surface, places holds 1, and made[0]
// stays null.
std::vector<Dag_node*> qxDMA::makeMeshNodes(std::span<Dag_node* const> nodes, const MeshFromNurbs& how) {
    std::vector<Dag_node*> sources, made(nodes.size());
    std::vector<size_t> places;
    for (size_t i = 0; i < nodes.size(); ++i)
        if (MO_shown_geometry(nodes[i]) &&
            (how.params.tessellateShells || DAG_get_type(nodes[i]) != DAG_SHELL))
            sources.push_back(nodes[i]), places.push_back(i);
    auto meshes = MO_tessellate_nodes(sources, how.params);
    for (size_t i = 0; i < sources.size(); ++i) {
        if (!meshes[i]) continue;
        qxGeom::CompactMesh& mesh = *meshes[i];
        if (how.isBare) mesh.normals.clear(), mesh.uvs.clear();
        meshCompact(mesh);
        // All places of an instanced source go into one mesh. The node is put directly below the
        // world, so its points have to be in world space.
        const std::vector<DagNodeInstance> shown = MO_places_to_take(sources[i]);
        qxGeom::CompactMesh all = moved(mesh, shown[0].worldMatrix());
        for (size_t k = 1; k < shown.size(); ++k) meshAppend(all, moved(mesh, shown[k].worldMatrix()));
        MO_Mesh* record = MO_meshCreate(std::move(all));
        // Bare meshes lost the normals of the surface above and get new ones here, computed from
        // the triangles.
        MO_meshEnsureNormals(record);
        Dag_node* const node = made[places[i]] = DAG_new_mesh(record, "fromNurbs");
        DAG_insert_beside(VO_getWorld(), node);
        wearLooksOf(sources[i], node);
    }
    return made;
}

namespace {

/// Programs that hold the mesh go on doing so.
class TrianglesCommand final : public qxHearthBase::ModelCommand<TrianglesCommand> {
 public:
    // m_other starts with the new triangles and holds the old ones after apply(), so one exchange
    // serves both directions.
    TrianglesCommand(qxUndo::Group* group, Dag_node* node, qxGeom::CompactMesh mesh)
        : ModelCommand(group), m_node(this, node), m_other(std::move(mesh)) {
        qxHearthBase::Touched(this, node->down);
    }
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }
    size_t getNumBytesUsed() const override { return sizeof(*this) + m_other.sizeInBytes(); }

 private:
    bool exchange() {
        // Only the contents change places, never the MO_Mesh itself. Listeners are told
        // afterwards, when the new triangles are in.
        std::swap(DAG_get_mesh(m_node)->mesh, m_other);
        MSG_send_dag_modified_geometry(m_node);
        MSG_send_mesh_modified_topo(m_node);
        dag_undo_refresh(m_node);
        return true;
    }

    qxHearthBase::Touched<Dag_node> m_node;
    qxGeom::CompactMesh m_other;
};

}  // namespace

// Collects everything in a copy and replaces the target's triangles once at the end, which makes a
// single step to undo.
bool qxDMA::mergeMeshes(Dag_node* target, std::span<Dag_node* const> sources) {
    const MO_Mesh* own = DAG_get_mesh(target);
    if (!own) return false;
    qxGeom::CompactMesh all = own->mesh;
    const auto toTarget = DagNodeInstance(target).inverseWorldMatrix();
    bool isAny = false;
    for (Dag_node* source : sources) {
        const MO_Mesh* other = DAG_get_mesh(source);
        if (!other) continue;
        isAny = true;
        qxGeom::CompactMesh mesh = other->mesh;
        // The target's orientation will apply to all triangles together, so those of a source with
        // the other orientation are turned first to keep their outer side.
        if (DAG_get_surface_orientation(source) != DAG_get_surface_orientation(target)) meshReverse(mesh);
        // From the source's space into the world, then into the target's, once for each place
        // where the source appears.
        for (const DagNodeInstance& its : MO_places_to_take(source, target))
            meshAppend(all, moved(mesh, its.worldMatrix() * toTarget));
    }
    if (isAny) replaceTriangles(target, std::move(all));
    return isAny;
}

// Does nothing for nodes without a mesh. Normals are computed only where the old mesh had them and
// the new triangles bring none.
void qxDMA::replaceTriangles(Dag_node* node, qxGeom::CompactMesh triangles) {
    const MO_Mesh* own = DAG_get_mesh(node);
    if (!own) return;
    // It is drawn as it was.
    if (!own->mesh.normals.empty() && triangles.normals.empty()) meshComputeNormals(triangles);
    if (!own->mesh.triangleNormals.empty() && triangles.triangleNormals.empty())
        meshComputeTriangleNormals(triangles);
    qxHearthBase::runCommand<TrianglesCommand>(node, std::move(triangles));
}
