// What the event bus asks of the rooms above it: a few steps through the scene. Each room fills in its own
// fields while the library is being loaded; until then a field answers "nothing there".
//
//     const bool filled = [] {
//         MSG_sceneAccess.firstChild = [](Dag_node* node) { return DAG_get_first_child(node); };
//         ...
//         return true;
//     }();
#pragma once

struct Dag_node;
struct IR_ShaderEntry;
struct MO_Curve_on_Surface;
struct Pick_item;

struct MSG_PickedItem {
    int kind = 0;
    void* object = nullptr;  ///< the node, curve on surface or kernel curve, by kind
    Dag_node* parent = nullptr;
};

struct MSG_SceneAccess {
    using NodeVisitor = void (*)(Dag_node* node, void* data);

    // The scene
    Dag_node* (*firstChild)(Dag_node* node) = [](Dag_node*) -> Dag_node* { return nullptr; };
    Dag_node* (*next)(Dag_node* node) = [](Dag_node*) -> Dag_node* { return nullptr; };
    bool (*isDeleted)(Dag_node* node) = [](Dag_node*) { return false; };
    int (*type)(Dag_node* node) = [](Dag_node*) { return 0; };
    bool (*hasKernelSurface)(Dag_node* node) = [](Dag_node*) { return false; };
    MO_Curve_on_Surface* (*curveOnSurface)(Dag_node* node, void* kernelCurve) =
        [](Dag_node*, void*) -> MO_Curve_on_Surface* { return nullptr; };

    // Clusters: visits every leaf of a cluster node's cluster, through subclusters
    void (*walkClusterLeafs)(Dag_node* clusterNode, NodeVisitor visit,
                             void* data) = [](Dag_node*, NodeVisitor, void*) {};

    // Animation: while a preview plays, clusters don't announce their members
    bool (*isPreviewing)() = [] { return false; };

    // The pick list and the shader list
    MSG_PickedItem (*pickedItem)(const Pick_item* item) = [](const Pick_item*) { return MSG_PickedItem(); };
    int (*shaderEntryKind)(const IR_ShaderEntry* entry) = [](const IR_ShaderEntry*) { return 0; };
};

inline constinit MSG_SceneAccess MSG_sceneAccess;
