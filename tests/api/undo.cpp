// Steps of the history stay sound whatever a program does between them.
#include <array>
#include <vector>

#include "base/undo.h"
#include "nodes.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/hanging/metadata.h"
#include "scene/look/colour.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoFace.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoSet.h"
#include "vorel/VoUndo.h"

namespace {

class Undo : public Nodes {
 protected:
    Undo() { VoUndo::clear(); }
    ~Undo() override { VoUndo::clear(); }
    template <class Edits>
    static void step(Edits edits) {
        const VoUndoStep step("step");
        edits();
    }
};

TEST_F(Undo, SetsNeverGetFreedMembersBack) {
    VoSet set;
    set.create("set");
    const Group leaving = make("leaving"), deleted = make("deleted");
    for (const Group* node : {&leaving, &deleted}) (*node)->addToSet(&set);
    step([&] { leaving->removeFromSet(&set); });
    leaving->deleteObject();  // for good: the step goes with it
    EXPECT_FALSE(VoUndo::undo());
    EXPECT_EQ(set.numberOfMembers(), 1);

    step([&] { deleted->deleteObject(); });
    set.deleteObject();
    VoSet other;  // which may get the same memory
    other.create("other");
    EXPECT_TRUE(VoUndo::undo());
    EXPECT_TRUE(other.isEmpty());
}

TEST_F(Undo, NodesAreOnLayersThatExist) {
    const Group node = make("node");
    const auto layerOf = [&] {
        const std::unique_ptr<VoLayer> layer(node->layer());
        return layer ? std::string(layer->name()) : "none";
    };
    VoLayer red;
    step([&] { red.create("red"); });
    node->setLayer(red.number());  // outside of the step
    EXPECT_EQ(layerOf(), "red");
    VoUndo::undo();
    EXPECT_EQ(layerOf(), "DefaultLayer");
    VoUndo::redo();
    EXPECT_EQ(layerOf(), "red");

    const std::unique_ptr<VoLayer> again(node->layer());
    const int number = again->number();
    step([&] { again->deleteObject(); });
    VoLayer blue;
    ASSERT_EQ(blue.create(number), kSuccess);
    blue.setName("blue");
    VoUndo::undo();
    EXPECT_EQ(layerOf(), "red") << "which has another number now";
}

TEST_F(Undo, StagesAreAsVisibleAsTheySay) {
    bool visible = false;
    const char* created = nullptr;
    ASSERT_EQ(VoUniverse::createNewStage("hidden", created), kSuccess);
    const std::string stage = created;
    step([&] { VoUniverse::setStageVisibility(stage.c_str(), false); });
    VoUndo::undo();
    VoUniverse::stageVisibility(stage.c_str(), visible);
    EXPECT_TRUE(visible);
    VoUndo::redo();
    VoUniverse::stageVisibility(stage.c_str(), visible);
    EXPECT_FALSE(visible);
    VoUndo::clear();
    VoUniverse::deleteStage(stage.c_str());
}

TEST_F(Undo, WhatWasThereBeforeItWasShownIsStillThere) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 3};
    const auto line = std::make_unique<VoCurve>();
    line->createLine(from, to);
    const auto isShown = [&] { return std::unique_ptr<VoCurveNode>(line->curveNode()) != nullptr; };
    VoCurveNode node;
    step([&] { EXPECT_EQ(node.create(line.get()), kSuccess); });
    for (int round = 0; round < 2; ++round) {
        VoUndo::undo();
        EXPECT_TRUE(VoIsValid(line.get()));
        EXPECT_FALSE(isShown());
        VoUndo::redo();
        EXPECT_TRUE(isShown());
    }

    VoUndo::undo();
    VoCurveNode other;
    EXPECT_EQ(other.create(line.get()), kSuccess) << "on another node, for good";
    EXPECT_FALSE(VoUndo::redo());
    EXPECT_TRUE(isShown());
    step([&] { other.deleteObject(); });
    VoUndo::undo();

    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, out[] = {1, 0, 0};
    VoFace disc, hole;
    for (VoFace* face : {&disc, &hole})
        ASSERT_EQ(face->createArc(centre, normal, out, 1, 0, 6.28, 3, true), kSuccess);
    VoFaceNode plate;
    plate.create(&disc);
    step([&] { EXPECT_EQ(plate.addFace(&hole), kSuccess); });
    VoUndo::undo();
    EXPECT_TRUE(VoIsValid(&hole));
    step([&] { hole.deleteObject(); });
    EXPECT_FALSE(VoUndo::redo());

    {  // One that nobody has any more goes with its step.
        VoCurve lost;
        lost.createLine(from, to);
        VoCurveNode shown;
        step([&] { shown.create(&lost); });
        VoUndo::undo();
    }
    VoUndo::clear();
}

TEST_F(Undo, CopiedAttributesGoAsAWhole) {
    const Group from = make("from"), to = make("to");
    Dag_node *source = VoFriend::getDagNode(from.get()), *target = VoFriend::getDagNode(to.get());
    VoLayer red;
    red.create("red");
    from->setLayer(red.number());
    to->setLayer(0);
    DAG_set_colour_transparency(source, 0.5F);
    qxDMD::DagNodeMetadata::getOrCreate(source, "data");
    const auto state = [&] {
        return std::tuple(target->layer != 0, DAG_has_colour(target), qxDMD::DagNodeMetadata::exists(target));
    };
    step([&] { DAG_copy_attributes(source, target); });
    EXPECT_EQ(state(), std::tuple(true, true, true));
    VoUndo::undo();
    EXPECT_EQ(state(), std::tuple(false, false, false));
    VoUndo::redo();
    EXPECT_EQ(state(), std::tuple(true, true, true));
}

TEST_F(Undo, ACurveDrawnPointByPointKeepsOneFormerShape) {
    const double knots[] = {0, 1, 2}, corners[][4] = {{0, 0, 0, 1}, {1, 1, 0, 1}, {2, 0, 0, 1}};
    VoCurve line;
    ASSERT_EQ(line.create(1, kOpen, 3, knots, 3, corners), kSuccess);
    VoCurveNode node;
    ASSERT_EQ(node.create(&line), kSuccess);
    const std::unique_ptr<VoCurve> curve(node.curve());
    VoSet set;
    set.create();
    const std::unique_ptr<VoCurveCV> first(curve->firstCV());
    first->addToSet(&set);
    const auto shape = [&] {
        std::vector<std::array<double, 4>> cvs(curve->numberOfCVs());
        curve->CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(cvs.data()));
        return std::pair(cvs, set.numberOfMembers());
    };

    const auto before = shape();
    step([&] {
        for (int i = 3; i < 300; ++i) {
            const double point[] = {double(i), double(i % 2), 0, 1};
            EXPECT_EQ(curve->append(point, kCV), kSuccess);
        }
        EXPECT_EQ(curve->trimCurve(1.5, 200.5), kSuccess);
        EXPECT_EQ(curve->insert(100.5), kSuccess);
    });
    const auto after = shape();
    EXPECT_EQ(after.second, 0) << "its vertex was cut off";
    EXPECT_LT(qxUndo::getInstalledManager()->bytesUsed(), 20'000u);
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(VoUndo::undo());
        EXPECT_EQ(shape(), before);
        EXPECT_TRUE(VoUndo::redo());
        EXPECT_EQ(shape(), after);
    }
}

}  // namespace
