// Selection sets as programs use them.
#include "vorel/VoSet.h"

#include "../nodes.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoSetMember.h"
#include "vorel/VoUndo.h"

namespace {

using Member = std::unique_ptr<VoSetMember>;

class Sets : public Nodes {
 protected:
    static std::unique_ptr<VoSet> newSet(const char* name, bool exclusive = false) {
        auto set = std::make_unique<VoSet>();
        EXPECT_EQ(set->create(exclusive), kSuccess);
        EXPECT_EQ(set->setName(name), kSuccess);
        return set;
    }
};

TEST_F(Sets, HoldThingsOnce) {
    const Group car = make("car"), wheel = make("wheel", car.get()), road = make("road");
    const auto parts = newSet("parts"), others = newSet("others"), own = newSet("own", true);
    const struct {
        VoGroupNode* node;
        VoSet* set;
        VoStatusCode status;
    } steps[] = {{wheel.get(), parts.get(), kSuccess},
                 {wheel.get(), parts.get(), kInSet},
                 {car.get(), parts.get(), kPartInSet},
                 {road.get(), parts.get(), kSuccess},
                 {road.get(), own.get(), kInSet},
                 {car.get(), own.get(), kSuccess},
                 {car.get(), others.get(), kInExclusiveSet},
                 {car.get(), nullptr, kInvalidArgument},
                 {road.get(), others.get(), kSuccess}};
    for (const auto& step : steps) EXPECT_EQ(step.node->addToSet(step.set), step.status) << &step - steps;
    EXPECT_EQ(parts->setExclusive(true), kInvalidArgument) << "the road is in others";

    EXPECT_EQ(wheel->removeFromSet(others.get()), kNotInSet);
    EXPECT_EQ(wheel->removeFromSet(parts.get()), kSuccess);
    EXPECT_EQ(car->removeFromAllSets(), kSuccess);
    EXPECT_EQ(car->addToSet(parts.get()), kSuccess);
    EXPECT_EQ(wheel->addToSet(parts.get()), kGroupInSet);

    VoDagNode::VoCopyOptions shared;
    shared.setInstanceCopy(true);
    const std::unique_ptr<VoDagNode> instance(car->copyObject(&shared));
    EXPECT_EQ(instance->asGroupNodePtr()->addToSet(parts.get()), kSuccess);
    EXPECT_EQ(car->removeFromSet(parts.get()), kSuccess);
    EXPECT_EQ(wheel->addToSet(parts.get()), kSuccess) << "the instance has left with it";
}

TEST_F(Sets, HoldAllInstancesOfANode) {
    const Group car = make("car");
    VoDagNode::VoCopyOptions shared;
    shared.setInstanceCopy(true);
    const std::unique_ptr<VoDagNode> copies[] = {std::unique_ptr<VoDagNode>(car->copyObject(&shared)),
                                                 std::unique_ptr<VoDagNode>(car->copyObject(&shared))};
    VoGroupNode* const second = copies[1]->asGroupNodePtr();
    const auto own = newSet("own", true), others = newSet("others");
    EXPECT_EQ(car->addToSet(own.get()), kSuccess);
    EXPECT_EQ(own->numberOfMembers(), 3);
    EXPECT_TRUE(Member(second->isSetMember(own.get())));
    EXPECT_EQ(second->addToSet(others.get()), kInExclusiveSet);
    EXPECT_EQ(second->removeFromSet(own.get()), kSuccess);
    EXPECT_TRUE(own->isEmpty());
}

TEST_F(Sets, TakeMembersInAndLetThemGoUndoably) {
    const Group car = make("car");
    const auto parts = newSet("parts");
    VoUndo::clear();
    {
        const VoUndoStep step("add");
        ASSERT_EQ(car->addToSet(parts.get()), kSuccess);
    }
    VoUndo::undo();
    EXPECT_TRUE(parts->isEmpty());
    VoUndo::redo();
    EXPECT_FALSE(parts->isEmpty());
}

TEST_F(Sets, AreWalked) {
    const Group node = make("node"), other = make("other");
    const auto b = newSet("b"), a = newSet("a"), c = newSet("c");
    struct : VoIterator {
        int func(VoObject* set) override { return names += set->name(), 0; }
        std::string names;
    } all, holding;
    int result = -1;
    EXPECT_EQ(VoUniverse::applyIteratorToSets(&all, result), kSuccess);
    EXPECT_EQ(all.names, "abc");
    EXPECT_EQ(node->applyIteratorToSets(&holding, result), kFailure);
    node->addToSet(a.get());
    node->addToSet(c.get());
    EXPECT_EQ(node->applyIteratorToSets(&holding, result), kSuccess);
    EXPECT_EQ(holding.names, "ac");
    const std::unique_ptr<VoSet> first(node->firstSet());
    EXPECT_EQ(node->nextSetD(first.get()), kSuccess);
    EXPECT_TRUE(VoAreEqual(first.get(), c.get()));
    EXPECT_EQ(node->nextSetD(first.get()), kFailure);
    EXPECT_EQ(std::unique_ptr<VoSet>(node->prevSet(c.get()))->name(), std::string("a"));

    other->addToSet(a.get());
    const Member member(a->firstMember());
    const std::unique_ptr<VoObject> object(member->object());
    EXPECT_TRUE(VoAreEqual(object.get(), node.get()) || VoAreEqual(object.get(), other.get()));
    EXPECT_EQ(member->nextSetMemberD(), kSuccess);
    expectError(43002, member->nextSetMemberD());
    EXPECT_FALSE(VoAreEqual(std::unique_ptr<VoObject>(member->object()).get(), object.get()));
}

TEST_F(Sets, MembersTurnInvalidWhenTheyLeave) {
    const Group node = make("node");
    const auto a = newSet("a"), b = newSet("b");
    node->addToSet(a.get());
    node->addToSet(b.get());
    const Member inA(node->isSetMember(a.get())), inB(node->isSetMember(b.get()));
    node->removeFromSet(a.get());
    EXPECT_FALSE(VoIsValid(inA.get()));
    EXPECT_TRUE(VoIsValid(inB.get())) << "it is still there";
    b->deleteObject();
    EXPECT_FALSE(VoIsValid(b.get()));
    EXPECT_FALSE(VoIsValid(inB.get()));
    EXPECT_EQ(inB->nextSetMember(), nullptr);
    EXPECT_TRUE(VoIsValid(node.get()));
}

TEST_F(Sets, HoldARepeatedVertexAsTheOneItStandsFor) {
    zq_spline* ring = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 5, 0, ZQ_FORM_PERIODIC, 1);
    Dag_node* curve = DAG_new_spline_node(ring, "ring");
    DAG_insert_beside(VO_getWorld(), curve);
    const auto vertex = [&](int i) {
        return std::unique_ptr<VoCurveCV>(
            VoFriend::constructCurveCV(zq_cv_node(ring, i), DAG_get_spline_surface(curve)));
    };
    const auto set = newSet("set");
    EXPECT_EQ(vertex(5)->addToSet(set.get()), kSuccess);
    EXPECT_EQ(vertex(0)->addToSet(set.get()), kInSet);
    EXPECT_EQ(set->numberOfMembers(), 1);
    EXPECT_EQ(vertex(0)->removeFromSet(set.get()), kSuccess);
}

TEST_F(Sets, VerticesOfPolygonsLeaveWhenTheyAreDeleted) {
    const auto set = newSet("corners");
    VoPolyset polyset;
    polyset.create(3, 1);
    for (int i = 0; i < 3; ++i) std::unique_ptr<VoPolysetVertex>(polyset.vertex(i))->addToSet(set.get());
    polyset.deleteVertex(1);
    EXPECT_EQ(set->numberOfMembers(), 2);
    polyset.deleteGeometry();
    EXPECT_TRUE(set->isEmpty());
}

TEST_F(Sets, PartsStayWhenTheirNodeIsInstanced) {
    const double start[] = {0, 0, 0}, end[] = {1, 0, 0};
    VoCurve line;
    line.createLine(start, end);
    VoCurveNode node;
    node.create(&line);
    const auto set = newSet("ends");
    std::unique_ptr<VoCurveCV>(line.getCV(0))->addToSet(set.get());
    const auto check = [&](const char* when) {
        const Member member(set->firstMember());
        ASSERT_TRUE(member) << when;
        EXPECT_TRUE(VoIsValid(std::unique_ptr<VoObject>(member->object()).get())) << when;
    };
    VoDagNode::VoCopyOptions instance;
    instance.setInstanceCopy(true);
    {
        const VoUndoStep step("instance");
        delete node.copyObject(&instance);
    }
    check("instanced");
    VoUndo::undo();
    check("undone");
}

}  // namespace
