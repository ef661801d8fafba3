/*
 * Builds and removes the pairs of groups that show a leaf with its reflection, and swaps pairs for
 * their leaves and back without undo. Removing a pair normally deletes both groups, but a right
 * group whose reflection is still read is only taken out of the scene and remembered by its leaf,
 * to be used again in the next pair. Listeners keep that memory right when leaves are deleted,
 * destroyed or instanced. For files, remembered groups can be laid into the graph for a while with
 * a makeshift left group, and are marked hidden so that they can be told apart when they are
 * settled later.
 */
#include "scene/symmetry/symmetry.h"

#include <algorithm>
#include <ranges>
#include <unordered_map>

#include "application/undo.h"
#include "base/linear/shapes.h"
#include "events/events.h"
#include "scene/asks.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/places/construction_plane.h"
#include "scene/places/dag_path.h"
#include "scene/places/world_matrices.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "scene/undo.h"
#include "scene/walks/walkers.h"
#include "system/nesting.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;

namespace {

constexpr uint32_t kLeft = 0x2000, kRight = 0x4000, kHidden = 0x8000;  // as flags.def has them

}  // namespace

// ---- Reflections that are out of the scene while somebody still reads them. Their leaves get them back with the next pair.

namespace {

/// Right groups by leaves, and back. Some are in the scene again: an undo has put them there.
std::unordered_map<const Dag_node*, Dag_node*> resting;
// Lets a destroyed group find its entry by its own address. An entry here can outlive the one it
// mirrors, if the leaf has got another group since.
std::unordered_map<const Dag_node*, const Dag_node*> leafOf;

void letRest(const Dag_node* leaf, Dag_node* right) {
    resting[leaf] = right;
    leafOf[right] = leaf;
}

// A right group in the scene has the left one as its previous instance, so a missing link shows
// that it is out. Entries needn't be removed when a group goes back.
bool isResting(const Dag_node* right) {
    return !DAG_is_deleted(right) && !right->prevInstance;
}

/// Steps that know the group would find it out of the scene if it left past them.
bool canRest(const Dag_node* leaf, const Dag_node* right) {
    // Either an undo group is open, which records the step, or no recorded step needs the right
    // group. In addition, somebody must be reading the reflection, or there is no point in keeping
    // it.
    return !DAG_is_deleted(leaf) && (qxHearthBase::undoGetGroup() || !qxHearthBase::undoNeeds(right)) &&
           sceneAsks.isReflectionRead(leaf, right);
}

/// Null where there is none.
Dag_node* restingRight(const Dag_node* leaf) {
    const auto known = resting.find(leaf);
    return known != resting.end() && isResting(known->second) ? known->second : nullptr;
}

void leafDeleted(Dag_node* leaf) {
    // While an undo runs, nothing is deleted here on top of what it does itself.
    if (VO_undo_is_active() || resting.empty()) return;
    if (Dag_node* right = restingRight(leaf)) DAG_delete_node(right);
}

void nodeDestroyed(Dag_node* node) {
    // The node may be a remembered group. The leaf's entry goes only if it still names this very
    // group, as a newer one may have taken its place.
    if (const auto known = leafOf.extract(node)) {
        const auto its = resting.find(known.mapped());
        if (its != resting.end() && its->second == node) resting.erase(its);
    }
    // The group is looked up before the leaf's entry is erased, since afterwards nothing would
    // lead to it. The entry goes in any case, so that no freed address stays behind as a key.
    Dag_node* const right = resting.empty() ? nullptr : restingRight(node);
    resting.erase(node);
    if (!right) return;
    const qxHearthBase::Unrecorded unrecorded;
    DAG_delete_node(right);
}

// When instancing hands a leaf's part to another node, the remembered group has to go along, or
// the new leaf would not find it.
void leafPassed(Dag_node* from, Dag_node* to) {
    if (const auto known = resting.extract(from)) letRest(to, known.mapped());
}

}  // namespace

// Meant to be called once: a second call would connect every listener again.
void MO_symm_listen_for_leaves() {
    MSG_connect_dag_deleted([](int, Dag_node* node) { leafDeleted(node); });
    MSG_connect_dag_destroyed([](int, Dag_node* node) { nodeDestroyed(node); });
    MSG_connect_dag_instanced([](int, Dag_node* from, Dag_node* to) { leafPassed(from, to); });
    MSG_connect_dag_uninstanced([](int, Dag_node* from, Dag_node* to) { leafPassed(from, to); });
}

const Dag_node* MO_symm_resting(const Dag_node* leaf, const Dag_path* path) {
    if (resting.empty() || MO_dag_path_is_empty(path)) return nullptr;
    const auto known = resting.find(leaf);
    // The path must end in the very group that is remembered for this leaf; a path to another node
    // gets null.
    const bool isMeant = known != resting.end() && known->second == path->nodes.back();
    return isMeant && isResting(known->second) ? known->second : nullptr;
}

// ---- The pair

namespace {

Dag_node* newGroup(const char* name, const Dag_node* leaf) {
    Dag_node* group = DAG_new_node(name);
    MO_clear_created_in_cplane(group);
    group->layer = leaf->layer;
    DAG_set_templated(group, DAG_get_templated(leaf));
    return group;
}

Dag_node* makePair(Dag_node* leaf) {
    // A leaf with instances is refused, because the pair relies on the leaf having one parent, the
    // left group.
    if (!DAG_is_not_group(leaf) || DAG_is_instanced(leaf)) return nullptr;
    Dag_node* left = newGroup("left_sym", leaf);
    Dag_node* const known = restingRight(leaf);
    Dag_node* const right = known ? known : newGroup("right_sym", leaf);
    // The order matters: the left group takes its place beside the leaf, then receives it, and
    // only then gets its instance, which shares the child. The mirror transform comes last because
    // it reads the leaf's layer through the right group.
    DAG_insert_beside(leaf, left);
    DAG_group_general(left, leaf, false, true);
    DAG_insert_instance(left, right);
    DAG_set_left_symmetric(left, true);
    DAG_set_right_symmetric(right, true);
    MO_symm_mirror_transform(right);
    if (known) {  // the leaf may lie on another layer by now, and that may reflect elsewhere
        layer_assign_instances(left, leaf->layer);
        MSG_send_dag_modified(right);
    }
    return right;
}

Dag_node* removePair(Dag_node* leaf) {
    Dag_node* left = DAG_get_parent(leaf);
    if (!DAG_get_symmetric(left)) return nullptr;
    // The right group is found before the leaf is taken out, while the links of the pair are still
    // as they were.
    Dag_node* right = DAG_get_right_symmetric(left->nextInstance) ? left->nextInstance : nullptr;
    DAG_group_node_beside(left, leaf, false);
    if (DAG_get_first_child(left)) return leaf;  // something else was put there
    if (right && canRest(leaf, right)) {
        // Pruning takes the group out of the scene but keeps it alive for those who read it. The
        // left group has no such readers to serve and is deleted either way.
        DAG_prune_node(right);
        letRest(leaf, right);
    } else {
        DAG_delete_node(right);
    }
    DAG_delete_node(left);
    return leaf;
}

}  // namespace

Dag_node* DAG_instance_node_symmetry(Dag_node* leaf, bool make) {
    if (!leaf) return nullptr;
    // Both guards live until the function returns and so cover the steps at which the pair is only
    // half built.
    const nesting::Postponed messages;
    const SymmetryPaused paused;
    return make ? makePair(leaf) : removePair(leaf);
}

void MO_symm_mirror_transform(Dag_node* rightGroup) {
    const Dag_node* leaf = DAG_get_first_child(rightGroup);
    // A plane through the origin with its normal along y is the starting value in case the layer's
    // query leaves these as they are.
    double origin[3] = {0, 0, 0};
    double normal[3] = {0, 1, 0};
    if (!leaf) return;
    LY_get_symmetry_plane(leaf->layer, origin, normal);

    AffineMatrix reflection;
    reflection.mirror({qxLinear::Point(origin), qxLinear::Normal(normal)});
    // Points are taken to the world, reflected there and brought back. With a group lifted by 3 in
    // y and the plane y = 0, a point at height 2 lies at 5 in the world, is reflected to -5 and
    // gets the height -8 in the group.
    MO_set_transform_from_affine(MO_true_global_affine(rightGroup, false) * reflection *
                                     MO_true_inverse_global_affine(rightGroup, false),
                                 rightGroup);
}

// ---- Lifting

namespace {

/// The run takes the place of another between siblings. The other keeps its own links, by which it finds back.
void replaceRun(const DagRun& standing, const DagRun& by) {
    Dag_node* parent = standing.first->parent;
    Dag_node* before = by.first->prev = standing.first->prev;
    Dag_node* behind = by.last->next = standing.last->next;
    // Without an earlier sibling the run becomes the first child. Every instance of the parent has
    // its own pointer to that child, so all of them are set; `lastChild` below is set on the
    // parent alone.
    if (before)
        before->next = by.first;
    else
        for (Dag_node* each = parent; each; each = each->nextInstance) each->down = by.first;
    if (behind)
        behind->prev = by.last;
    else if (parent)
        parent->lastChild = by.last;
}

bool isWholePair(const Dag_node* leaf) {
    // The leaf must be the only child and the chain exactly two groups long. Anything else would
    // be lost if the leaf took the place of the pair.
    const Dag_node* left = leaf->parent;
    return left && !leaf->prev && !leaf->next && DAG_get_left_symmetric(left) && !left->prevInstance &&
           DAG_get_right_symmetric(left->nextInstance) && !left->nextInstance->nextInstance;
}

}  // namespace

DAG_LiftedLeaves DAG_lift_symmetric_leaves(Dag_node* root) {
    DAG_LiftedLeaves lifted;
    // Pairs are collected first and taken out afterwards, so that the links the walk follows don't
    // change under it.
    for (DagEachNodeOnceWalker walk(root ? root : VO_getWorld(), true); walk.notAtEnd();
         walk.nextSkipInstances()) {
        Dag_node* node = walk.current();
        if (isWholePair(node) && MO_symm_may_have_pair(node) &&
            !sceneAsks.isReflectionRead(node, node->parent->nextInstance))
            lifted.push_back({node, node->parent, node->parent->nextInstance});
    }
    for (const auto& [leaf, left, right] : lifted) {
        // The left and right groups must be neighbours in that order, since they are replaced as
        // one run. The groups keep their parent and their child, which is what the way back relies
        // on.
        replaceRun({left, right}, {leaf, leaf});
        leaf->parent = left->parent;
    }
    return lifted;
}

void DAG_restore_symmetric_leaves(const DAG_LiftedLeaves& leaves) {
    // Goes from the last to the first, so each leaf is met with the neighbours it had just after
    // it was lifted.
    for (const auto& [leaf, left, right] : std::views::reverse(leaves)) {
        replaceRun({leaf, leaf}, {left, right});
        leaf->parent = left;
        // Cleared only now, because the call above reads the leaf's sibling links to find its
        // place. Inside the pair it is an only child.
        leaf->prev = leaf->next = nullptr;
    }
}

// ---- Reflections that rest, in files

DAG_LiftedLeaves DAG_lay_resting_reflections() {
    DAG_LiftedLeaves laid;
    if (resting.empty()) return laid;
    for (DagEachNodeOnceWalker walk(VO_getWorld(), true); walk.notAtEnd(); walk.nextSkipInstances()) {
        Dag_node* const leaf = walk.current();
        Dag_node* const right = restingRight(leaf);
        // Leaves with instances are left out here as they are when a pair is made.
        if (right && !DAG_is_instanced(leaf) && sceneAsks.isReflectionRead(leaf, right))
            laid.push_back({leaf, DAG_alloc(), right});
    }
    for (const auto& [leaf, left, right] : laid) {  // nobody is to hear of it: the flags are set by hand
        left->name = "left_sym";
        left->layer = leaf->layer;
        left->displayFlags |= kLeft;
        right->displayFlags |= kRight | kHidden;
        // The two are linked both as instances and as siblings, so they form the run that the
        // restoring function expects to put in place of the leaf.
        left->nextInstance = left->next = right;
        right->prevInstance = right->prev = left;
        left->parent = right->parent = leaf->parent;
        for (Dag_node* group : {left, right}) {
            group->typeWord = DAG_GROUP | (group->typeWord & DAG_TEMPLATE_BIT);
            group->down = leaf;
        }
    }
    // This works without an earlier lift: the entries have the same shape, and the groups' own
    // fields were filled in by hand above.
    DAG_restore_symmetric_leaves(laid);
    return laid;
}

void DAG_take_resting_reflections(const DAG_LiftedLeaves& leaves) {
    for (const auto& [leaf, left, right] : leaves) {
        // Takes the links from the groups, so it must run before they are cleared below.
        replaceRun({left, right}, {leaf, leaf});
        leaf->parent = left->parent;
        right->displayFlags &= ~kHidden;
        right->typeWord = DAG_GROUP_EMPTY | (right->typeWord & DAG_TEMPLATE_BIT);
        right->down = nullptr;
        // With no previous instance the group counts as resting again, and its leaf finds it as
        // before.
        right->prevInstance = right->prev = right->next = right->parent = nullptr;
        // The left group was allocated just for the laying. The list still names it, so it can't
        // be used again after this.
        DAG_free(left);
    }
}

void DAG_settle_hidden_reflections(Dag_node* world) {
    // Removing a pair changes the graph, so the groups are gathered before the first one is
    // touched.
    std::vector<Dag_node*> hidden;
    DAG_for_each_behind(world, [&](Dag_node* node) {
        if (DAG_get_symmetric_hide(node) && DAG_get_right_symmetric(node)) hidden.push_back(node);
    });
    for (Dag_node* right : hidden) {
        // The mark is cleared before the pair is taken apart, because the right group may live on
        // as a resting one and be shown in a later pair.
        right->displayFlags &= ~kHidden;
        if (Dag_node* leaf = DAG_get_first_child(right)) DAG_instance_node_symmetry(leaf, false);
    }
}
