// The kinds of nodes. What differs from kind to kind stands in one row each, in src/answers/nodes.cpp: what leaves hold, as
// far as deleting, undoing and copying nodes must know it, and what others ask of a kind.
#pragma once
#include <cstddef>
#include <cstdint>

enum DagType : uint32_t;
struct Dag_node;

namespace qxRTB {
template <class... Args>
class Signal;
}

struct DAG_Contents {
    /// Names the deletion command.
    const char* label = "TalgorithmDagUndo::deleteContents";

    /// Frees what hung below a node of the type, once no undo can bring it back. The node is still there,
    /// empty.
    void (*free)(Dag_node* node, void* contents) = nullptr;

    /// Called once, before the contents leave the scene for the first time: others let go of them here.
    void (*leaving)(Dag_node* node, void* contents) = nullptr;

    /// The contents belong to this node from now on, the first of the instances that show them.
    void (*belongTo)(Dag_node* node, void* contents) = nullptr;

    /// Others list what the contents stand for, such as windows their cameras: they show them again, or no more, when a
    /// branch comes or goes with all it holds.
    void (*show)(Dag_node* node, bool on) = nullptr;

    /// What the contents weigh in the undo history.
    size_t (*bytes)(const Dag_node* node) = nullptr;

    /// Stands in for all of that where contents span several nodes: takes them out of the scene with commands
    /// of its own and leaves the node empty.
    void (*remove)(Dag_node* node) = nullptr;

    /// Gives an empty node a copy of another's contents, and the type. False when that can't be.
    bool (*copy)(const Dag_node* from, Dag_node* to) = nullptr;
};

struct DAG_NodeKind {
    /// Of new leaves that get no name. Null: DAG_new_leaf_node makes none.
    const char* name = nullptr;
    bool hasDisplayToggles = false;  ///< new ones are drawn as the user has chosen for all
    bool isGeometry = false;         ///< curves, surfaces, shells and polygons
    const DAG_Contents* contents = nullptr;
};

DAG_NodeKind DAG_kind(const Dag_node* node);
/// Of a type code. Codes that no node can have get an empty row, as kinds without contents do.
const DAG_Contents& DAG_contents(uint32_t type);

/// Tells the contents of a first instance that they belong to it.
void DAG_own_contents(Dag_node* node);

/// Takes the contents out of the scene undoably and leaves the node an empty group. Nothing happens to a node
/// with instances, which share their contents.
void DAG_remove_contents(Dag_node* node);

/// Sent for each fresh node, before anything is recorded: rooms that know where new nodes go or what they look like
/// complete it here.
qxRTB::Signal<Dag_node*>& DAG_signal_new_node();
