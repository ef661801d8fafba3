// What leaves of each type hold, as far as deleting, undoing and copying nodes must know it: one row for each
// type, filled by the room that owns the contents while the library is being loaded.
//
//     const bool filled = [] {
//         DAG_Contents& row = DAG_contents(DAG_LIGHT);
//         row.free = [](Dag_node*, void* light) { freeLight(static_cast<Light*>(light)); };
//         ...
//         return true;
//     }();
#pragma once
#include <cstddef>
#include <cstdint>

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

/// What can hang on a node of any type, filled in the same way. Each is asked only where there is something.
struct DAG_Attachments {
    void (*freeObject)(Dag_node* node) = [](Dag_node*) {};
    void (*freeHangers)(Dag_node* node) = [](Dag_node*) {};
};
inline constinit DAG_Attachments DAG_attachments;

/// The row of a type code. Codes that no node can have share one row, which stays empty.
DAG_Contents& DAG_contents(uint32_t type);

/// Tells the contents of a first instance that they belong to it.
void DAG_own_contents(Dag_node* node);

/// Takes the contents out of the scene undoably and leaves the node an empty group. Nothing happens to a node
/// with instances, which share their contents.
void DAG_remove_contents(Dag_node* node);

/// Sent for each fresh node, before anything is recorded: rooms that know where new nodes go or what they look like
/// complete it here.
qxRTB::Signal<Dag_node*>& DAG_signal_new_node();
