// Keeps the pairs of symmetry.h in step with the layers: what lies on a symmetric layer is shown reflected. Pairs can be
// suspended, several times over. All of it can be undone, but for the counting where that isn't said.
#pragma once
#include <vector>

#include "application/undo.h"

struct Dag_node;
struct MO_Layer;

/// Curves, surfaces, meshes and, unless the environment says VOREL_DISABLE_SYMMETRIC_SHELLS, shells.
bool MO_symm_node_may_be_symmetric(const Dag_node* node);

/// Such a node on a symmetric layer.
bool MO_symm_may_have_pair(const Dag_node* node);

enum class SymmetryState {
    None = 0,
    Whole = 1,    ///< in a pair of its own
    Lonely = -1,  ///< in a left group that has lost its right one
    Astray = -2,  ///< in a right group
};
SymmetryState MO_symm_state(const Dag_node* leaf);

// ---- One leaf, or everything below a node

/// Puts the leaf into a pair, whatever its layer; a broken pair gives way. False for a leaf that has one or can't have any,
/// and while no pairs may be made.
bool MO_symm_allow_at_leaf(Dag_node* leaf);
/// Takes it out again.
bool MO_symm_instance_node(Dag_node* leaf);
/// Leaves on symmetric layers get their pairs.
void MO_symm_allow_subtree(Dag_node* node);
/// A leaf whose layer isn't symmetric leaves its pair; below a group all do.
void MO_symm_update_node(Dag_node* node);

// ---- Nodes that come to a layer

/// For what got another layer, with everything below it: it is reflected in that layer's plane, or not any more.
void MO_symm_assign_layer(Dag_node* node);
/// For a layer, with those inside it, that has become symmetric or isn't any more, by itself or by its folders.
void MO_symm_follow_layer(const MO_Layer* layer);
/// For a layer that has become symmetric or isn't any more. When an undo or redo did it, what has come to the layer since is
/// reflected at the end of that, or not.
void MO_symm_layer_switched(int layer);
/// For a node that an undo or redo has put on another layer, for want of its own. It is reflected at the end of that, or not.
void MO_symm_stray_moved(const Dag_node* node);
/// For a node that an edit has put into the scene or elsewhere in it: it gets the layer of its group, if that has one, and a
/// leaf on a symmetric layer is reflected.
void MO_symm_node_came(Dag_node* node);

/// While one lives, nodes come as they are.
class SymmetryPaused {
 public:
    SymmetryPaused() { ++s_count; }
    ~SymmetryPaused() { --s_count; }
    SymmetryPaused(const SymmetryPaused&) = delete;
    SymmetryPaused& operator=(const SymmetryPaused&) = delete;
    static bool now() { return s_count > 0; }

 private:
    static inline constinit int s_count = 0;
};

// ---- The whole scene

/// Pairs appear on symmetric layers that are marked LY_SYMMETRY_ON_MARK.
void MO_symm_allow_all();
/// Pairs go from layers that are marked LY_SYMMETRY_OFF_MARK, and broken ones from everywhere.
void MO_symm_remove_all();
/// Pairs appear on all symmetric layers.
void MO_symm_refresh_layers();

inline constexpr int kAllLayers = 65535;
/// Where the plane of a layer has moved, its reflections follow. False when it has none.
bool MO_symm_update_layer_mirrors(int layer);

/// The first call takes all pairs of symmetric layers away, the last one brings them back. False for those between.
bool MO_symm_suspend();
bool MO_symm_resume();
/// For tools that copy: pairs that are there stay. Answers the setting before.
bool MO_symm_set_creation_allowed(bool allowed);

/// Copies of pairs reflect nothing: whoever copies lifts the leaves out of theirs. While one lives no pairs are made; at its end the
/// leaves get theirs back. Costs what lies in the branches, not in the scene.
class LiftedPairs {
 public:
    LiftedPairs() : m_before(MO_symm_set_creation_allowed(false)) {}
    ~LiftedPairs();
    LiftedPairs(const LiftedPairs&) = delete;
    LiftedPairs& operator=(const LiftedPairs&) = delete;

    /// The node, with everything below it. New ones are named too: they get pairs at the end.
    void lift(Dag_node* node);

 private:
    const bool m_before;
    std::vector<Dag_node*> m_branches, m_leaves;
    const qxHearthBase::RecordsStay m_stay;
};

// ---- The same for commands: undo counts back

void DAG_allow_symmetry(bool value);
/// Gives everything below the node its reflection, or takes it away.
void DAG_allow_symmetry_node(Dag_node* node, bool value);
/// Only where the layer is symmetric.
void DAG_allow_symmetry_at_leaf(Dag_node* leaf, bool value);
/// Whether MO_symm_node_came does anything.
void DAG_allow_symmetry_layer_callback(bool value);
