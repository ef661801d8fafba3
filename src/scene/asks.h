// What the scene asks of the rooms above it: steps of its own operations on things that only they know. The answers
// stand in src/answers/scene.cpp.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/question.h"
#include "scene/contents.h"
#include "scene/records.h"

struct AR_camera_info;
struct AR_LightInfo;
struct AR_ObjectInfo;
struct Dag_node;
struct MO_Curve_on_Surface;
struct Spline_surface;
struct VO_Universe;

/// Things of one kind that a cluster holds: nodes, or vertices of one node.
struct DAG_ClusterMember {
    int32_t kind = 0;  ///< ItemKind
    Dag_node* node = nullptr;
    std::vector<void*> items;
};

/// What displayables lie on a layer.
struct DAG_DisplayablesOnLayer {
    bool constructionEntities = false;
    bool others = false;
};

struct SceneAsks {
    Question<DAG_NodeKind(DagType type)> kindOf;

    // Render information, shaders and lights
    Question<void(AR_ObjectInfo* info)> freeRenderInfo;
    Question<AR_ObjectInfo*(const AR_ObjectInfo* info)> copyRenderInfo;
    /// For a node that has none yet.
    Question<AR_ObjectInfo*(Dag_node* node)> newRenderInfo;
    /// The node that shows it first.
    Question<void(AR_ObjectInfo* info, Dag_node* node)> renderInfoBelongsTo;
    /// Where it keeps whether the normals point to the surface's other side.
    Question<int32_t*(AR_ObjectInfo* info)> orientationIn;
    Question<void(AR_LightInfo* light, bool show)> showLightInShaderList;
    /// What a light holds beyond the fields that the scene knows.
    Question<void(AR_LightInfo* light)> emptyLight;
    Question<void(const AR_LightInfo* from, AR_LightInfo* to)> copyLight;

    // Display
    /// Curves on the surface run elsewhere: whoever draws them does so anew.
    Question<void(Dag_node* node)> drawCurvesOnSurface;
    /// Windows and the list of cameras let go of a camera that is deleted, and get it back on undo.
    Question<void(AR_camera_info* camera, bool show)> showCamera;
    /// The camera is being freed: the same, for good, and its image planes go.
    Question<void(AR_camera_info* camera)> forgetCamera;

    // Geometry
    /// A node that is about to get another parent won't move in the world by that. Undoable.
    Question<void(Dag_node* oldParent, Dag_node* newParent, Dag_node* node)> keepWorldPlacement;

    /// A program can go on with a record that belongs to no node, and with a curve that lies on no surface.
    Question<bool(const void* record)> isHeldByProgram;

    // Trims and the construction history
    /// Makes curves on surface of the trim edges of a surface that has none yet.
    Question<void(Dag_node* node)> curvesFromTrimEdges;
    Question<bool(const MO_Curve_on_Surface* cos)> isCurveInUse;
    /// The node shows a blend curve, or a command made it or something below it.
    Question<bool(const Dag_node* node)> hasHistory;
    /// An appearance below this group has become copies: what was built on it goes on with those.
    Question<void(const Dag_node* group, const std::unordered_map<const Dag_node*, Dag_node*>& copies)>
        goOverToCopies;
    /// What the node shows is about to get another shape. A command that has made it wants to know what it was.
    Question<void(Dag_node* node)> keepAsMade;
    /// An arc that a fillet made gets its radius there. Nothing for others; false, with no change, where the corner has no room for it.
    Question<std::optional<bool>(const Dag_node* node, double radius)> setFilletRadius;

    // Clusters, joints and constraints
    Question<std::span<const DAG_ClusterMember>(const Dag_node* clusterNode)> membersOfCluster;
    /// What moves with a node that is being edited, as the user's options have it: the nodes that its constraints, its joint
    /// or its IK handle name.
    Question<std::vector<Dag_node*>(const Dag_node* node)> followersOf;

    /// What the node shows is about to be edited. Clusters that displace it have to know what it was.
    Question<void(const Dag_node* node)> geometryChanges;

    // Layers
    /// Every category that holds the layer is switched off.
    Question<bool(int layer)> isHiddenByCategories;
    Question<DAG_DisplayablesOnLayer(int layer, const VO_Universe* universe)> displayablesOn;
    /// The layer is being deleted: displayables leave it.
    Question<void(int layer)> layerGone;
    /// Mirrored copies appear on layers marked LY_SYMMETRY_ON_MARK and go from those marked LY_SYMMETRY_OFF_MARK.
    Question<void()> makeMirroredCopies;
    Question<void()> removeMirroredCopies;

    /// Something is built on the leaf where this group shows it reflected.
    Question<bool(const Dag_node* leaf, const Dag_node* rightGroup)> isReflectionRead;

    // Selection sets, clusters and animation let go of an item, named by the kind numbers of picked items. Animation
    // is told of a curve's or surface's control nodes once, with the first of them.
    Question<void(int kind, void* item, Dag_node* node)> itemDeleted;
    Question<void(int kind, void* item, Dag_node* node)> animationDeleted;
};

extern const SceneAsks sceneAsks;
