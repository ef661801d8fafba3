// Programs hear of what commands do, and may edit then.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "../own_stage.h"
#include "api/core/friend.h"
#include "commands/commands.h"
#include "commands/editors/impact_lines.h"
#include "nurbs/build.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoMessage.h"
#include "vorel/VoUndo.h"

namespace {

class HeardRuns : public OwnStage {};

TEST_F(HeardRuns, LeaveImpactLinesThatProgramsDelete) {
    static const Dag_node* watched;
    // A front that rises 60, and a bonnet that is 200 long; both 150 wide.
    const ZqOwned<zq_spline> front(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
    const double corners[][3] = {{0, -75, 20}, {0, -75, 80}, {200, -75, 80}}, across[] = {0, 1, 0};
    for (int i = 0; i < 3; ++i) std::copy_n(corners[i], 3, front->cv(i));
    Dag_node* const body = DAG_new_surface_node(zq_srf_extr_bs(front.get(), across, 150, 0, 1), "body");
    DAG_insert_beside(VO_getWorld(), body);
    auto made = std::make_unique<ImpactLines>();
    made->nodes = {DagNodeInstance(body)};
    made->lengths = {100, 170}, made->label = "child head";
    const ImpactLines& lines = *made;
    ASSERT_TRUE(MO_cmd_install(MO_cmd_add(ImpactLines::kNumber, std::move(made))));
    ASSERT_EQ(MO_cmd_execute(lines.command()), 0);
    watched = lines.lines[0];

    const auto deleteIt = reinterpret_cast<void*>(+[](int, VoDagNode* node) {
        if (VoFriend::getDagNode(node) == watched) node->deleteObject();
    });
    constexpr int kTypes[] = {kDagModifiedMessage, kDagGeometryModifiedMessage, kDagGeometryReplacedMessage};
    for (const int type : kTypes) VoMessage::addMessageHandler(type, deleteIt);
    {
        const VoUndoStep step("lift");
        const std::unique_ptr<VoDagNode> lifted(VoFriend::constructDagNode(body));
        EXPECT_EQ(lifted->setTranslation(0, 0, 5), kSuccess);
    }
    for (const int type : kTypes) VoMessage::removeMessageHandler(type, deleteIt);
    EXPECT_TRUE(DAG_is_deleted(watched));
    EXPECT_TRUE(VoUndo::undo());
    EXPECT_FALSE(DAG_is_deleted(watched));
}

}  // namespace
