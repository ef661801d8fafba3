// Programs pick through wrappers, and store what is picked.
#include <filesystem>

#include "../curve_fixture.h"
#include "base/os/files.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"

namespace {

using Picking = Curves;

int pickedCount() {
    return VO_ll_length(PK_active_list());
}

TEST_F(Picking, FailsForWhatIsPickedAlready) {
    VoGroupNode node, other;
    ASSERT_EQ(node.create(), kSuccess);
    EXPECT_EQ(other.pick(), kFailure) << "it stands for nothing";
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 38000);
    ASSERT_EQ(other.create(), kSuccess);
    EXPECT_FALSE(node.isPicked());
    EXPECT_EQ(node.pick(), kSuccess);
    EXPECT_TRUE(node.isPicked());

    EXPECT_EQ(VoPickable::pick(nullptr, 1), kInvalidArgument);

    VoPickable* both[] = {&other, &node};
    EXPECT_EQ(VoPickable::pick(both, 2), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 38001);
    EXPECT_TRUE(other.isPicked()) << "it came before the failure";
    EXPECT_EQ(VoPickable::unpick(both, 2), kSuccess);
    EXPECT_EQ(node.unpick(), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 38003);

    node.pick();
    node.deleteObject();
    EXPECT_TRUE(PK_lists_empty());
}

TEST_F(Picking, TakesTheVerticesThatAreOnePoint) {
    VoCurve curve;
    VoCurveNode node;
    makeCubic(curve, 6, kPeriodic);
    show(curve, node);
    const std::unique_ptr<VoCurveCV> first(curve.firstCV());
    EXPECT_EQ(first->pick(), kSuccess);
    EXPECT_EQ(pickedCount(), 2) << "a periodic curve ends with the vertices it begins with";
    EXPECT_EQ(first->unpick(), kSuccess);
    EXPECT_EQ(pickedCount(), 0);
}

TEST_F(Picking, DecidesWhatAStoreOfActiveObjectsHolds) {
    const std::string path = qxOS::CreateTemporaryFileName();
    VoGroupNode door, roof;
    ASSERT_EQ(door.create(), kSuccess);
    ASSERT_EQ(roof.create(), kSuccess);
    door.setName("door");
    roof.setName("roof");
    const auto stored = [&] {
        VoUniverse::deleteAll();
        EXPECT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
        std::string names;
        for (const Dag_node* node = VO_getWorld()->next; node; node = node->next) names += node->name + ' ';
        return names;
    };
    EXPECT_EQ(VoUniverse::storeActive(path.c_str()), kFailure);
    roof.pick();
    EXPECT_EQ(VoUniverse::storeActive(path.c_str()), kSuccess);
    EXPECT_EQ(VoUniverse::store(path.c_str(), &door), kSuccess);
    EXPECT_FALSE(roof.isPicked() || door.isPicked()) << "the store of one node needs the pick list";
    EXPECT_EQ(stored(), "door ");
    std::filesystem::remove(path);
}

TEST_F(Picking, StoresOneOfAReflectedPairAlone) {
    const std::string path = qxOS::CreateTemporaryFileName();
    VoCurve curve;
    VoCurveNode node;
    makeCubic(curve, 4);
    show(curve, node);
    node.setName("roofline");
    VoLayer layer;
    ASSERT_EQ(layer.create("mirrored"), kSuccess);
    node.setLayer(&layer);
    ASSERT_EQ(layer.setSymmetric(true), kSuccess);
    node.pick();
    ASSERT_EQ(VoUniverse::storeActive(path.c_str()), kSuccess);
    EXPECT_TRUE(node.isPicked());

    VoUniverse::deleteAll();
    ASSERT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
    const std::unique_ptr<VoDagNode> read(VoUniverse::firstDagNode());
    ASSERT_TRUE(read);
    EXPECT_STREQ(read->name(), "roofline") << "and not half of a pair";
    EXPECT_EQ(read->createSymmetricGeometry(), kSuccess) << "it is reflected again";
    std::filesystem::remove(path);
}

}  // namespace
