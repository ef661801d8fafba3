/*
 * Checks the bookkeeping behind soft modification on a flat sheet of two by two squares. A Target
 * sorts vertices into active, passive and former ones as they are selected, followed and retired,
 * and a Description gathers targets and tells of changes. SoftModPoint ties a point to a vertex of
 * the cage, and AdjacentSubdivGroup gives the vertices of several bodies one numbering.
 */
#include "bodies/soft_modification.h"

#include "bodies.h"
#include "nurbs/curves/conics.h"
#include "scene/shapes/spline_edits.h"

namespace {

using namespace qxDMD::SoftMod;
using Place = qxLinear::Point;

class SoftModification : public Bodies {
 protected:
    void SetUp() override {
        Bodies::SetUp();
        body = make(cages::sheet(2, 2, [](int, int) { return 0.0; }));
        node = body->dagNode();
    }
    void move(int32_t v, const Place& place) {
        editCage(body, [&](auto& cage) { cage.editVertex(v) = place; });
    }
    Subdiv* body = nullptr;
    Dag_node* node = nullptr;
};

TEST_F(SoftModification, VerticesChangeTheirRoles) {
    Target target{DagNodeInstance(node)};
    EXPECT_EQ(target.kind, Kind::Subdivs);
    // The sheet has vertices 0 to 8, so 99 stands for one that doesn't exist.
    const CVKey a{node, 0}, b{node, 1}, c{node, 2}, none{node, 99};
    target.select(std::array{a, none});
    EXPECT_EQ(target.active.size(), 1);
    EXPECT_FALSE(target.follow({}, std::array{b}));
    // Only b and c become passive: a is active already and the last one doesn't exist.
    EXPECT_TRUE(target.follow(target.instance, std::array{a, b, c, none}));
    EXPECT_EQ(target.passive.size(), 2);

    target.passive.at(b).current = {5., 0., 0.};
    target.passive.at(b).firstDistance = 2;
    move(1, {4., 0., 0.});
    // The base follows the cage to 4, while the current place stays at 5 and the distance is
    // forgotten.
    target.rebase();
    EXPECT_EQ(target.passive.at(b).base[0], 4);
    EXPECT_EQ(target.passive.at(b).current[0], 5);
    EXPECT_FALSE(target.passive.at(b).firstDistance);
    target.retire();
    EXPECT_TRUE(target.passive.empty());
    EXPECT_EQ(target.former.at(b).retired[0], 4);
    // A former vertex that is followed again gets back its current place and leaves the former
    // ones, where only c remains.
    EXPECT_TRUE(target.follow(target.instance, std::array{b}));
    EXPECT_EQ(target.passive.at(b).current[0], 5);
    EXPECT_EQ(target.former.size(), 1);

    Description description;
    int changes = 0;
    qxRTB::SignalClient client;
    description.changed.connect(&client, [&] { ++changes; });
    description.addTarget(std::make_shared<Target>(target));
    description.addTarget(std::make_shared<Target>());
    description.addTarget(std::make_shared<Target>(DagNodeInstance(node)));
    EXPECT_EQ(changes, 3);
    // This is b in the first target; the other two targets were added without vertices.
    EXPECT_EQ(description.passiveCount(), 1);
    EXPECT_EQ(description.selectedCount(), 2);
}

TEST_F(SoftModification, PointsFollowTheirVertex) {
    const qx::Reference<qxDMD::Point> point(
        new qxDMD::Point(qx::Reference<PointBase>(new SoftModPoint(DagNodeInstance(node), {node, 4}))));
    EXPECT_TRUE(point->isValid());
    EXPECT_EQ(point->position(), Place(1., 1., 0.));
    move(4, {1., 1., 3.});
    EXPECT_EQ(point->position(), Place(1., 1., 3.));
    undo();
    EXPECT_EQ(point->position(), Place(1., 1., 0.));
    EXPECT_TRUE(SoftModPoint::of(*point));
    // Without its vertex the point stays where it last was, but it no longer counts as one of a
    // body.
    edit([&] { DAG_delete_node(node), MSG_send_update(); });
    EXPECT_EQ(point->position(), Place(1., 1., 0.));
    EXPECT_FALSE(SoftModPoint::of(*point));
    undo();
    EXPECT_TRUE(SoftModPoint::of(*point));
}

TEST_F(SoftModification, GroupsNumberAllVertices) {
    Subdiv* other = make(cages::box());
    // The face goes first, as it is the only one at vertex 0. That leaves 8 vertices here, and 16
    // with those of the box.
    editCage(body, [](auto& cage) { cage.removeFace(0), cage.removeVertex(0); });
    qxDMD::AdjacentSubdivGroup group;
    EXPECT_TRUE(group.add(DagNodeInstance(node)));
    EXPECT_FALSE(group.add(DagNodeInstance(node)));
    EXPECT_TRUE(group.add(DagNodeInstance(other->dagNode())));
    // The node of a face is no body, so it can't join.
    EXPECT_FALSE(group.add(DagNodeInstance(other->getFace(0)->node)));
    EXPECT_EQ(group.numVertices(), 16);
    EXPECT_EQ(group.vertexNumber(DagNodeInstance(node), 0), std::nullopt);
    EXPECT_EQ(group.vertexNumber(DagNodeInstance(node), 2), 1);
    // Numbers skip gaps and run on from body to body: 8 vertices of the sheet, then 0 and 1 of the
    // box, make this one 10.
    EXPECT_EQ(group.vertexNumber(DagNodeInstance(other->dagNode()), 2), 10);
}

}  // namespace
