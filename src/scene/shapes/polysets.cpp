#include "scene/shapes/polysets.h"
#include "scene/look/display_modes.h"

#include <memory>
#include <utility>

#include "events/events.h"
#include "scene/contents.h"
#include "scene/contents_swap.h"
#include "scene/edits.h"
#include "scene/undo.h"
#include "system/nesting.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

namespace {

MeshPair* pairOf(const Dag_node* node) {
    return DAG_get_type(node) == DAG_POLYSET ? static_cast<MeshPair*>(node->down) : nullptr;
}

Dag_node* newNode(MeshPair polygons, const char* name) {
    const nesting::Silence silence;  // programs hear of the node when it comes into the scene
    Dag_node* node = DAG_new_node(name ? name : "polyset");
    DAG_swap_contents(node, DAG_POLYSET, new MeshPair(polygons));
    pk_reset_display_toggles(node);
    return node;
}

bool canTakePolygons(const Dag_node* node) {
    const uint32_t type = DAG_get_type(node);
    return type == DAG_SURFACE || type == DAG_SURFACE_WITH_CURVES || type == DAG_SURFACE_TRIMMED ||
           type == DAG_POLYSET;
}

/// The render information stays with what the node shows, on the way back too.
class PassRenderInfoCommand final : public ModelCommand<PassRenderInfoCommand> {
 public:
    PassRenderInfoCommand(qxUndo::Group* group, PS_Polyset* from, PS_Polyset* to)
        : ModelCommand(group), m_from(this, from), m_to(this, to) {}
    bool apply() override { return polygonAsks.moveRenderInfo(m_from, m_to), true; }
    bool undo() override { return polygonAsks.moveRenderInfo(m_to, m_from), true; }

 private:
    Touched<PS_Polyset> m_from;
    Touched<PS_Polyset> m_to;
};

/// The new polyset is drawn as the old one was; in place of something else, shaded.
void inheritLook(PS_Polyset* from, PS_Polyset* to) {
    for (const int mode : {1, 4, 16}) {
        const bool on = from ? polygonAsks.getDrawMode(from, mode) : mode == 1;
        polygonAsks.setDrawMode(to, mode, on);
    }
    if (from) qxHearthBase::runCommand<PassRenderInfoCommand>(from, to);
}

}  // namespace

Dag_node* DAG_new_mesh(MO_Mesh* mesh, const char* name) {
    return mesh ? newNode({mesh, nullptr}, name) : nullptr;
}

Dag_node* DAG_new_polyset(PS_Polyset* polyset, const char* name) {
    return polyset ? newNode({nullptr, polyset}, name) : nullptr;
}

Dag_node* DAG_replace_mesh(Dag_node* node, MO_Mesh* mesh, const char* name) {
    if (!mesh || mesh == DAG_get_mesh(node)) return mesh ? node : nullptr;
    if (!node) return DAG_new_mesh(mesh, name);
    if (canTakePolygons(node)) DAG_swap_contents(node, DAG_POLYSET, new MeshPair{mesh, nullptr});
    return node;
}

Dag_node* DAG_replace_polyset(Dag_node* node, PS_Polyset* polyset, const char* name) {
    if (!polyset || polyset == DAG_get_polyset(node)) return polyset ? node : nullptr;
    if (!node) return DAG_new_polyset(polyset, name);
    if (!canTakePolygons(node)) return node;

    if (DAG_get_type(node) == DAG_POLYSET)
        inheritLook(DAG_get_polyset(node), polyset);
    else
        for (const int mode : {4, 128}) polygonAsks.setDrawMode(polyset, mode, false);
    DAG_swap_contents(node, DAG_POLYSET, new MeshPair{nullptr, polyset});
    return node;
}

void DAG_remove_polyset(Dag_node* node) {
    if (DAG_get_polyset(node)) DAG_swap_contents(node, DAG_GROUP_EMPTY, nullptr);
}

// ---- Without undo

MO_Mesh* DAG_steal_mesh(Dag_node* node) {
    if (!DAG_get_mesh(node)) return nullptr;
    VO_undo_call_unsupported("DAG_steal_mesh");
    return std::exchange(pairOf(node)->mesh, polygonAsks.makeMesh());
}

PS_Polyset* DAG_steal_polyset(Dag_node* node) {
    if (!DAG_get_polyset(node)) return nullptr;
    VO_undo_call_unsupported("DAG_steal_polyset");
    return std::exchange(pairOf(node)->polyset, nullptr);
}

void DAG_delete_polyset(Dag_node* node) {
    if (PS_Polyset* polyset = DAG_steal_polyset(node)) polygonAsks.freePolyset(polyset, node);
    if (MO_Mesh* mesh = DAG_steal_mesh(node)) polygonAsks.freeMesh(mesh);
}

// ---- What the scene's other edits must know of polygons

namespace {

void freePair(Dag_node* node, void* contents) {
    const std::unique_ptr<MeshPair> pair(static_cast<MeshPair*>(contents));
    if (pair->polyset) polygonAsks.freePolyset(pair->polyset, node);
    if (pair->mesh) polygonAsks.freeMesh(pair->mesh);
    qxHearthBase::undoForget(pair.get());
}

size_t bytesOfPair(const Dag_node* node) {
    const PS_Polyset* polyset = DAG_get_polyset(node);
    const MO_Mesh* mesh = DAG_get_mesh(node);
    return sizeof(MeshPair) + (polyset ? polygonAsks.bytesOfPolyset(polyset) : 0) +
           (mesh ? polygonAsks.bytesOfMesh(mesh) : 0);
}

bool copyPair(const Dag_node* from, Dag_node* to) {
    const PS_Polyset* polyset = DAG_get_polyset(from);
    const MO_Mesh* mesh = DAG_get_mesh(from);
    if (!polyset && !mesh) return false;
    auto* copy = new MeshPair;
    if (polyset) copy->polyset = polygonAsks.copyPolyset(polyset);
    if (mesh) copy->mesh = polygonAsks.copyMesh(mesh);
    DAG_swap_contents(to, DAG_POLYSET, copy);
    return true;
}

}  // namespace

extern constinit const DAG_Contents DAG_polygonContents = {
    .free = freePair,
    .belongTo = [](Dag_node* node, void*) { polygonAsks.belongTo(node); },
    .bytes = bytesOfPair,
    .copy = copyPair,
};
