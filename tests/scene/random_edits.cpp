/*
 * Supplies the edits that work on bare nodes and runs the random test over them. An initializer
 * registers them while the program loads, and the test then calls testRandomEdits, which draws
 * from whatever has been registered by then, from here or elsewhere. The edits draw nodes, groups
 * and choices from the RandomScene they are given, so the seed decides the run. scene.node() is
 * null while there is nothing below the world, and edits that need a node return early then.
 */
#include "base/os/memory.h"
#include "picking/pick_lists.h"
#include "scene.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/undo.h"
#include "scene/walks/cv_walker.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

// Six names for many nodes make clashes frequent, and checkNode still expects each name once in
// the scene.
const char* const kNames[] = {"a", "b", "a#2", "my name", "3D", "node"};

Dag_node* newNode(RandomScene& scene) {
    return DAG_new_node(kNames[scene.below(std::size(kNames))]);
}

void make(RandomScene& scene) {
    Dag_node* place = scene.node();
    // Without a place, in a scene that has just the world, the new node goes below a group, since
    // the world is one.
    if (place && scene.below(2))
        DAG_insert_beside(place, newNode(scene));
    else
        DAG_insert_below(scene.group(), newNode(scene));
}

void rename(RandomScene& scene) {
    DAG_set_name(scene.node(), kNames[scene.below(std::size(kNames))]);
}

void moveSomething(RandomScene& scene) {
    Dag_node* node = scene.node();
    Dag_node* place = scene.node();
    Dag_node* group = scene.group();
    const bool append = scene.below(2);
    // This check covers place too: both draws see the same scene, so they are null together. Place
    // may still be node itself, and group may lie below it; such requests go to the calls
    // unfiltered.
    if (!node) return;
    switch (scene.below(6)) {
        case 0:
            return DAG_group_general(group, node, scene.below(2), append);
        case 1:
            return DAG_group_ichain_below(group, node, append);
        case 2:
            return DAG_group_list_below(group, node, false, append);
        case 3:
            return DAG_group_node_beside(place, node, false);
        case 4:
            return DAG_group_ichain_beside(place, node);
        default:
            return DAG_group_list_beside(place, node, false);
    }
}

/// A new group takes the place of a node, which goes below it.
void groupNode(RandomScene& scene) {
    Dag_node* node = scene.node();
    if (!node) return;
    Dag_node* group = newNode(scene);
    // The group goes in while node still marks the spot. Moving node first would lose it.
    DAG_insert_beside(node, group);
    DAG_group_ichain_below(group, node, true);
}

void ungroup(RandomScene& scene) {
    Dag_node* group = scene.node();
    // Instances share their children, so emptying one would empty the others with it.
    if (!DAG_get_first_child(group) || DAG_is_instanced(group)) return;
    // The children move out first, as deleting the group would take them along.
    DAG_group_list_beside(group, DAG_get_first_child(group), false);
    DAG_delete_node(group);
}

void pruneAndInsert(RandomScene& scene) {
    Dag_node* node = scene.node();
    if (!node) return;
    if (scene.below(2)) {
        DAG_prune_ichain(node);
        // The group is drawn after the prune, from what is still in the scene, so node can't be
        // chosen as its own parent.
        DAG_insert_below_ichain(scene.group(), node);
    } else {
        DAG_prune_node(node);
        DAG_insert_below(scene.group(), node);
    }
}

void instance(RandomScene& scene) {
    if (Dag_node* node = scene.node()) DAG_insert_instance(node, newNode(scene));
}

void flags(RandomScene& scene) {
    constexpr void (*kSetters[])(Dag_node*, bool) = {
        DAG_set_disp_invisible, DAG_set_left_symmetric,        DAG_set_right_symmetric, DAG_set_symmetric,
        DAG_set_joint,          DAG_set_created_in_constplane, DAG_set_disp_dashed,     DAG_set_templated};
    kSetters[scene.below(std::size(kSetters))](scene.node(), scene.below(2));
}

void transform(RandomScene& scene) {
    DagTransform transform;
    // Values run from -10 to 9.99 in steps of 0.01. What else the transform holds keeps its
    // default.
    for (double& x : transform.translation) x = scene.number();
    for (double& x : transform.rotation) x = scene.number();
    DAG_transform_set(scene.node(), transform);
}

void layer(RandomScene& scene) {
    dagUndoSetLayer(scene.node(), scene.below(5));
}

void erase(RandomScene& scene) {
    // Six draws in eight delete a single node. The wider deletions are rare, so that scenes get a
    // chance to grow.
    switch (scene.below(8)) {
        case 0:
            return DAG_delete_list(scene.node());
        case 1:
            return DAG_delete_ichain(scene.node());
        default:
            return DAG_delete_node(scene.node());
    }
}

/// What the user has picked lives beside the history: undo takes it along only where things leave the scene.
void pick(RandomScene& scene) {
    Dag_node* node = scene.node();
    if (!node) return;
    switch (scene.below(8)) {
        case 0:
            PK_clear_picks();
            return;
        case 1:
            return PK_unpick_node(node);
        case 2:
        case 3:
            // below(3) is 0 one time in three and ends the walk there, so a pick tends to take the
            // first few CVs and not the whole curve.
            for (DagCVWalker at(node); at.notAtEnd() && scene.below(3); at.next())
                if (zq_cnode* cv = at.currentZqSplineCV()) PK_pick_item(ITEM_CURVE_CV, cv, at.currentNode());
            return;
        default:
            PK_pick_item(ITEM_NODE, node, node->parent);
    }
}

// An edit listed twice is drawn twice as often: make has 3 of these 16 places, erase has 1.
const bool added = [] {
    for (const auto& edit : {make, make, make, rename, moveSomething, moveSomething, groupNode, ungroup,
                             pruneAndInsert, instance, flags, transform, layer, erase, pick, pick})
        addRandomEdit(edit);
    return true;
}();

using RandomEdits = Scene;

TEST_F(RandomEdits, AreUndoneAndRedoneExactly) {
    // The first seed that fails ends the loop, so what it leaves behind can't blur the report of
    // the next.
    for (unsigned seed = 1; seed <= 40 && !HasFailure(); ++seed) {
        testRandomEdits(seed, 60);
        if (Dag_node* child = DAG_get_first_child(VO_getWorld())) DAG_delete_list(child);
    }
}

}  // namespace
