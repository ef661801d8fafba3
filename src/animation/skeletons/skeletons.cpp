/*
 * Finds the joints of a skeleton by walking the scene's hierarchy, upwards through parents or
 * downwards through children. Nodes without a joint are passed through, so groups between joints
 * don't part a skeleton. The downward searches that need an order keep their own stack, and the
 * tree links each joint to its neighbours as it is found.
 */
#include "animation/skeletons/skeletons.h"

#include <algorithm>

#include "scene/flags.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "universe/universe.h"

Dag_node* AN_nearest_joint_above(const Dag_node* node) {
    Dag_node* above = node ? DAG_get_parent(node) : nullptr;
    while (above && !DAG_get_joint(above)) above = DAG_get_parent(above);
    return above;
}

Dag_node* AN_skeleton_root(Dag_node* node) {
    // A node that is no joint starts with no root but may still get one, as the loop looks above
    // it all the same.
    Dag_node* root = node && DAG_get_joint(node) ? node : nullptr;
    while (Dag_node* above = AN_nearest_joint_above(node)) root = node = above;
    return root;
}

Dag_node* AN_first_joint_below(Dag_node* group) {
    std::vector<Dag_node*> left;  // the next one comes last
    const auto enter = [&](Dag_node* node) {
        const auto first = static_cast<std::ptrdiff_t>(left.size());
        for (Dag_node* child = DAG_get_first_child(node); child; child = child->next) left.push_back(child);
        // The stack is emptied from the back, so the children are turned round to come out in
        // their own order, each with all below it before the next.
        std::reverse(left.begin() + first, left.end());
    };
    if (group) enter(group);
    while (!left.empty()) {
        Dag_node* node = left.back();
        left.pop_back();
        if (DAG_get_joint(node)) return node;
        // What hangs below a later instance also hangs below the first one, so it isn't entered
        // again.
        if (!node->prevInstance) enter(node);
    }
    return nullptr;
}

std::vector<Dag_node*> AN_skeleton_roots_below(Dag_node* node) {
    std::vector<Dag_node*> roots;
    const auto look = [&](Dag_node* each) {
        if (DAG_get_joint(each) && !AN_nearest_joint_above(each)) roots.push_back(each);
    };
    DAG_for_each_below(node ? node : VO_getWorld(), look);
    if (!node) DAG_for_each_behind(VO_getWorld(), look);
    return roots;
}

std::deque<AN_SkeletonJoint> AN_skeleton_tree(Dag_node* joint) {
    // A deque leaves its elements in place when one is added at the end. The links between joints
    // are plain pointers and rely on that.
    std::deque<AN_SkeletonJoint> tree;
    if (!joint || !DAG_get_joint(joint)) return tree;
    tree.push_back({joint});

    struct Group {
        Dag_node* node;
        size_t above;  ///< the joint's place in the tree
    };
    std::vector<Group> left = {{joint, 0}};
    std::vector<AN_SkeletonJoint*> last = {nullptr};  // of the joints below each
    while (!left.empty()) {
        const auto [group, above] = left.back();
        left.pop_back();
        if (group != joint && DAG_get_joint(group)) {
            // With B and C below A, B becomes A's `down` and is noted as the last one there, so
            // that C becomes B's `right`.
            AN_SkeletonJoint& added = tree.emplace_back(AN_SkeletonJoint{group, &tree[above]});
            (last[above] ? last[above]->right : tree[above].down) = &added;
            last[above] = &added;
            last.push_back(nullptr);
        }
        if (group != joint && group->prevInstance) continue;
        // A joint that gets this far is the newest in the tree. A plain group hands on the joint
        // above it.
        const size_t nearest = DAG_get_joint(group) ? tree.size() - 1 : above;
        const auto first = static_cast<std::ptrdiff_t>(left.size());
        for (Dag_node* child = DAG_get_first_child(group); child; child = child->next)
            left.push_back({child, nearest});
        std::reverse(left.begin() + first, left.end());
    }
    return tree;
}

std::vector<Dag_node*> AN_joint_chain(Dag_node* root, Dag_node* end) {
    std::vector<Dag_node*> chain;
    bool isFound = !root || root == end;
    for (Dag_node* above = end ? DAG_get_parent(end) : nullptr; above; above = DAG_get_parent(above)) {
        // Any instance of the root ends the walk, and the one that was given goes into the chain.
        const bool isRoot = root && DAG_get_first_instance(above) == DAG_get_first_instance(root);
        if (isRoot) above = root;
        if (DAG_get_joint(above)) chain.push_back(above);
        isFound |= isRoot;
        if (isRoot) break;
    }
    if (!isFound) return {};
    std::ranges::reverse(chain);
    return chain;
}

void AN_hide_skeletons_below(Dag_node* node) {
    if (node) DAG_for_each_below(node, [](Dag_node* each) { DAG_set_disp_skeleton(each, false); });
}

void AN_show_skeletons_below(Dag_node* node) {
    if (!node) return;
    DAG_for_each_below(node, [](Dag_node* each) {
        if (DAG_get_joint(each)) DAG_set_disp_skeleton(each, true);
    });
}
