// What the event bus asks of the rooms whose things it announces. The answers stand in src/answers/events.cpp.
#pragma once
#include "base/question.h"

struct Dag_node;
struct IR_ShaderEntry;
struct MO_Curve_on_Surface;
struct Pick_item;

struct MSG_PickedItem {
    int kind = 0;
    void* object = nullptr;  ///< the node, curve on surface or kernel curve, by kind
    Dag_node* parent = nullptr;
};

struct EventAsks {
    using NodeVisitor = void (*)(Dag_node* node, void* data);

    // The scene
    Question<Dag_node*(Dag_node* node)> firstChild;
    Question<Dag_node*(Dag_node* node)> next;
    Question<bool(Dag_node* node)> isDeleted;
    Question<int(Dag_node* node)> type;
    Question<bool(Dag_node* node)> hasKernelSurface;
    Question<MO_Curve_on_Surface*(Dag_node* node, void* kernelCurve)> curveOnSurface;

    // Clusters: visits every leaf of a cluster node's cluster, through subclusters
    Question<void(Dag_node* clusterNode, NodeVisitor visit, void* data)> walkClusterLeafs;

    // The pick list and the shader list
    Question<MSG_PickedItem(const Pick_item* item)> pickedItem;
    Question<int(const IR_ShaderEntry* entry)> shaderEntryKind;
};

extern const EventAsks eventAsks;
