// What the scene asks of the rooms above it: steps of its own operations on things that only they know. Each room
// fills in its fields while the library is being loaded; until then such things don't exist and a field does nothing.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

struct AR_camera_info;
struct AR_LightInfo;
struct AR_ObjectInfo;
struct Dag_node;
struct MO_Curve_on_Surface;
struct MO_tess_data;

/// Things of one kind that a cluster holds: nodes, or vertices of one node.
struct DAG_ClusterMember {
    int32_t kind = 0;  ///< ItemKind
    Dag_node* node = nullptr;
    std::vector<void*> items;
};

struct DAG_UpperRooms {
    // Render information, shaders and lights
    void (*freeRenderInfo)(AR_ObjectInfo* info) = [](AR_ObjectInfo*) {};
    AR_ObjectInfo* (*copyRenderInfo)(const AR_ObjectInfo* info) = [](const AR_ObjectInfo*) -> AR_ObjectInfo* {
        return nullptr;
    };
    /// For a node that has none yet.
    AR_ObjectInfo* (*newRenderInfo)(Dag_node* node) = [](Dag_node*) -> AR_ObjectInfo* { return nullptr; };
    /// Where it keeps whether the normals point to the surface's other side.
    int32_t* (*orientationIn)(AR_ObjectInfo* info) = [](AR_ObjectInfo*) -> int32_t* { return nullptr; };
    void (*dropRenderBitmaps)(AR_ObjectInfo* info) = [](AR_ObjectInfo*) {};
    void (*showLightInShaderList)(AR_LightInfo* light, bool show) = [](AR_LightInfo*, bool) {};
    /// What a light holds beyond the fields that the scene knows.
    void (*emptyLight)(AR_LightInfo* light) = [](AR_LightInfo*) {};
    void (*copyLight)(const AR_LightInfo* from, AR_LightInfo* to) = [](const AR_LightInfo*, AR_LightInfo*) {};

    // Display
    void (*freeTessellation)(MO_tess_data* data) = [](MO_tess_data*) {};
    void (*drawCurvesOnSurface)(Dag_node* node) = [](Dag_node*) {};
    /// The node is among those that the copy under way takes along. The scene's own copies know; others may ask more.
    bool (*isBeingCopied)(const Dag_node* node) = [](const Dag_node*) { return false; };
    /// Windows and the list of cameras let go of a camera that is deleted, and get it back on undo.
    void (*showCamera)(AR_camera_info* camera, bool show) = [](AR_camera_info*, bool) {};
    /// The camera is being freed: the same, for good, and its image planes go.
    void (*forgetCamera)(AR_camera_info* camera) = [](AR_camera_info*) {};

    // Trims and the construction history
    /// Makes curves on surface of the trim edges of a surface that has none yet.
    void (*curvesFromTrimEdges)(Dag_node* node) = [](Dag_node*) {};
    bool (*isCurveInUse)(const MO_Curve_on_Surface* cos) = [](const MO_Curve_on_Surface*) { return false; };
    /// A command with construction history made the node or something below it.
    bool (*hasHistory)(const Dag_node* node) = [](const Dag_node*) { return false; };

    // Clusters, joints and constraints
    std::span<const DAG_ClusterMember> (*membersOfCluster)(const Dag_node* clusterNode) =
        [](const Dag_node*) { return std::span<const DAG_ClusterMember>(); };
    /// What moves with a node that is being edited, as the user's options have it: the nodes that its constraints, its joint
    /// or its IK handle name.
    std::span<Dag_node* const> (*followersOf)(const Dag_node* node) = [](const Dag_node*) {
        return std::span<Dag_node* const>();
    };

    // Selection sets, clusters and animation let go of an item, named by the kind numbers of picked items. Animation
    // is told of a curve's or surface's control nodes once, with the first of them.
    void (*itemDeleted)(int kind, void* item, Dag_node* node) = [](int, void*, Dag_node*) {};
    void (*animationDeleted)(int kind, void* item, Dag_node* node) = [](int, void*, Dag_node*) {};
};

inline constinit DAG_UpperRooms DAG_upperRooms;
