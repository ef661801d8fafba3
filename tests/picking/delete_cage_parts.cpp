#include "../bodies/bodies.h"
#include "picking/delete_active.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"

namespace {

class DeleteCageParts : public Bodies {};

}  // namespace

TEST_F(DeleteCageParts, LeavesTheOthersAndCanBeUndone) {
    Subdiv* body = make(cages::sheet(3, 3, [](int, int) { return 0.0; }));
    const auto pick = [&](int32_t kind, intptr_t number) {
        EXPECT_TRUE(PK_pick_item(kind, reinterpret_cast<void*>(number + 1), body->dagNode()));
    };
    pick(ITEM_SUBDIV_FACE, 0);
    pick(ITEM_SUBDIV_EDGE, body->getControlCage().find(9, 10));
    DU_delete_active(true);
    check(body);
    EXPECT_EQ(body->getControlCage().faceCount(), 7);
    EXPECT_TRUE(PK_lists_empty());
    undo();
    check(body);
    EXPECT_EQ(body->getControlCage().faceCount(), 9);
}
