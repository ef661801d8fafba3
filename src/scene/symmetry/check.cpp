/*
 * Checks the links of a left and right group that show one leaf, and reports each rule that is
 * broken. The side of a group is taken from its instance links, which also lead to its twin.
 * Faults that leave no pair to examine end the check at once; after that a table of conditions for
 * the side is gone through and the failures are counted.
 */
#include "scene/symmetry/check.h"

#include <cstdint>
#include <utility>

#include "base/report.h"
#include "scene/flags.h"
#include "scene/node.h"

namespace {

// Answers 1 so that callers can return it or add it to their count.
int report(const Dag_node* group, const char* fault) {
    rptError("Error Symmetry Croak --  Dag node = 0x%zx (%s) -- %s\n", reinterpret_cast<uintptr_t>(group),
             group->name.c_str(), fault);
    return 1;
}

}  // namespace

int MO_symm_check_node(const Dag_node* group) {
    if (!DAG_get_symmetric(group)) return 0;
    if (DAG_is_not_group(group)) return report(group, "symm node is also leaf");
    // The links decide the side, not the flags. In a chain of three instances the middle one has a
    // next, so it is treated as left and reported for its previous instance.
    const bool isLeft = group->nextInstance;
    const Dag_node* const twin = isLeft ? group->nextInstance : group->prevInstance;
    if (!twin) return report(group, "lonely symm node");

    const Dag_node* const leaf = DAG_get_first_child(group);
    const Dag_node* const left = isLeft ? group : twin;
    // An empty group passes this test and the one for the parent, provided that its twin is empty
    // too.
    const bool isLeaf = !leaf || DAG_is_not_group(leaf);
    const bool isShared = leaf == DAG_get_first_child(twin);
    // The shared leaf names the left group as its parent, whichever of the two groups is being
    // checked.
    const bool pointsBack = !leaf || leaf->parent == left;
    const bool areTogether = group->parent == twin->parent;
    const std::pair<bool, const char*> ofLeft[] = {
        {!group->prevInstance, "left symm node has previuos instance"},
        {!twin->nextInstance, "left symm has two next instances"},
        {isLeaf, "left symm child is not a leaf"},
        {isShared, "left symm and right symm down pointers dont match"},
        {pointsBack, "child of left symm not pointing back"},
        {areTogether, "left symm's up not same its pairs up pointer"},
        {DAG_get_symmetric(twin), "left symm's pair is not symm node"},
    };
    const std::pair<bool, const char*> ofRight[] = {
        {!group->nextInstance, "right symm node has next instance"},
        {!twin->prevInstance, "right symm has two prev instances"},
        {isLeaf, "right symm child is not a leaf"},
        {isShared, "right symm and left symm down pointers dont match"},
        {pointsBack, "child of right symm not pointing back to pair"},
        {areTogether, "right symm's up not same its pairs up pointer"},
        {DAG_get_symmetric(twin), "right symm's pair is not symm node"},
    };
    int faults = 0;
    // Both tables must have the same number of rows, or the choice between them would no longer be
    // an array that can be looped over.
    for (const auto& [holds, fault] : isLeft ? ofLeft : ofRight)
        if (!holds) faults += report(group, fault);
    return faults;
}
