/*
 * Deletes faces and edges of a subdivision body, through the pick lists and directly with
 * deleteSubdivParts, and checks the cage and the picks after each step and its undo. Parts are
 * picked by number, so a deletion has to renumber the picks of the parts that remain.
 */
#include "../bodies/bodies.h"
#include "bodies/subdiv_edits.h"
#include "picking/delete_active.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"

namespace {

class DeleteCageParts : public Bodies {};

}  // namespace

TEST_F(DeleteCageParts, LeavesTheOthersAndCanBeUndone) {
    Subdiv* body = make(cages::sheet(3, 3, [](int, int) { return 0.0; }));
    const auto pick = [&](int32_t kind, intptr_t number) {
        // The number travels as a pointer, one higher, so that part 0 isn't null.
        EXPECT_TRUE(PK_pick_item(kind, reinterpret_cast<void*>(number + 1), body->dagNode()));
    };
    pick(ITEM_SUBDIV_FACE, 0);
    pick(ITEM_SUBDIV_EDGE, body->getControlCage().find(9, 10));
    DU_delete_active(true);
    check(body);
    // Face 0 is gone, and without the edge its two faces are one: 9 - 1 - 1.
    EXPECT_EQ(body->getControlCage().faceCount(), 7);
    EXPECT_TRUE(PK_lists_empty());
    undo();
    check(body);
    EXPECT_EQ(body->getControlCage().faceCount(), 9);
}

TEST_F(DeleteCageParts, OthersStayPickedUnderTheirNewNumbers) {
    Subdiv* body = make(cages::sheet(3, 1, [](int, int) { return 0.0; }));
    const auto isPicked = [&](intptr_t face) {
        return PK_is_picked(ITEM_SUBDIV_FACE, reinterpret_cast<void*>(face + 1), body->dagNode());
    };
    // The 3 stands for face 2, by the same shift as above.
    EXPECT_TRUE(PK_pick_item(ITEM_SUBDIV_FACE, reinterpret_cast<void*>(3), body->dagNode()));
    edit([&] {
        // Face 0 is deleted without being picked. Face 2 moves down to number 1, and its pick has
        // to follow; undo moves both back.
        const SubdivParts gone{body->dagNode(), {}, {}, {0}};
        deleteSubdivParts({&gone, 1});
    });
    EXPECT_TRUE(isPicked(1));
    EXPECT_FALSE(isPicked(2));
    undo();
    EXPECT_TRUE(isPicked(2));
    EXPECT_FALSE(isPicked(1));
    edit([&] {
        // This time it is the picked face itself, so there is nothing left to follow.
        const SubdivParts gone{body->dagNode(), {}, {}, {2}};
        deleteSubdivParts({&gone, 1});
    });
    EXPECT_TRUE(PK_lists_empty());
}
