// Steps of the history stay sound whatever a program does between them.
#include <array>
#include <functional>
#include <random>
#include <vector>

#include "../nodes.h"
#include "base/undo.h"
#include "geometry/meshes/shown.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/hanging/metadata.h"
#include "scene/look/colour.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoFace.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUndo.h"

namespace {

// Each test starts and ends with an empty history, so the undos in it meet its own steps alone.
class Undo : public Nodes {
 protected:
    Undo() { VoUndo::clear(); }
    // Runs before the destructor of the base class, so the steps go first.
    ~Undo() override { VoUndo::clear(); }
    template <class Edits>
    static void step(Edits edits) {
        // The step ends as this function returns, after the edits. An ASSERT inside the edits
        // leaves only their lambda, and the test goes on.
        const VoUndoStep step("step");
        edits();
    }
};

TEST_F(Undo, SetsNeverGetFreedMembersBack) {
    VoSet set;
    set.create("set");
    const Group leaving = make("leaving"), deleted = make("deleted");
    for (const Group* node : {&leaving, &deleted}) (*node)->addToSet(&set);
    // This step remembers that the node was in the set, and undoing it would need the node.
    step([&] { leaving->removeFromSet(&set); });
    leaving->deleteObject();  // for good: the step goes with it
    EXPECT_FALSE(VoUndo::undo());
    // The other node is still a member; the one deleted for good must not have come back.
    EXPECT_EQ(set.numberOfMembers(), 1);

    step([&] { deleted->deleteObject(); });
    // Outside of a step, so the set is gone for good while the step before still knows of the
    // membership.
    set.deleteObject();
    VoSet other;  // which may get the same memory
    other.create("other");
    // The node comes back, but the set it was in doesn't. Its membership must not end up in a set
    // that merely lies at the same address.
    EXPECT_TRUE(VoUndo::undo());
    EXPECT_TRUE(other.isEmpty());
}

TEST_F(Undo, NamesStayWithTheirNodes) {
    // Wrappers without nodes yet; the nodes are made within the steps, so that undo can take them
    // away altogether.
    const Group part = std::make_unique<VoGroupNode>(), second = std::make_unique<VoGroupNode>();
    step([&] { part->create(), part->setName("part"); });
    step([&] { second->create(), second->setName("part#2"); });
    step([&] { second->deleteObject(); });
    step([&] { part->deleteObject(); });
    // Takes the name while its former owner is deleted and exists only in the history.
    const Group other = make("part");
    for (int round = 0; round < 2; ++round) {
        // Takes back both deletions, the latest first. The name part is in use by now, so the node
        // returning with it must give way; the new one keeps it.
        VoUndo::undo(), VoUndo::undo();
        EXPECT_EQ(scene(), "part#2 part#3 part") << "the one whose name was taken has a new one";
        // Two more undos take back the making and naming as well, and two redos repeat them. The
        // names must come out the same as before, and in the second round too, where a number that
        // grew each time would show.
        VoUndo::undo(), VoUndo::undo();
        VoUndo::redo(), VoUndo::redo();
        EXPECT_EQ(scene(), "part#2 part#3 part");
        // Repeats the deletions, so the next round starts where this one did.
        VoUndo::redo(), VoUndo::redo();
    }
}

/// As when an animation plays: a projected zigzag has fewer pieces at some frames.
TEST_F(Undo, ResultsThatGoPastTheHistoryComeBackWithTheirStep) {
    // A flat sheet from 0 to 10 in x and y.
    const double knots[] = {0, 1},
                 corners[][4] = {{0, 0, 0, 1}, {0, 10, 0, 1}, {10, 0, 0, 1}, {10, 10, 0, 1}};
    VoSurface sheet;
    VoSurfaceNode shown;
    ASSERT_EQ(sheet.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, corners), kSuccess);
    shown.create(&sheet);
    double places[8], points[8][4];
    for (int i = 0; i < 8; ++i) {
        places[i] = i;
        // The points lie at x = 9 and x = 11 in turn, either side of the edge at 10. Seen along z,
        // four of the eight are over the sheet, and the curve leaves it between them: four pieces.
        const double point[] = {i % 2 ? 11. : 9., 1. + i, 5, 1};
        std::copy_n(point, 4, points[i]);
    }
    VoCurve zigzag;
    VoCurveNode node;
    ASSERT_EQ(zigzag.create(1, kOpen, 8, places, 8, points), kSuccess);
    node.create(&zigzag);
    const auto count = [&] {
        int pieces = 0;
        // reset gets its argument worked out first, so the next curve is asked for while the
        // current wrapper still exists.
        for (std::unique_ptr<VoCurveOnSurface> each(sheet.firstCurveOnSurface()); each;
             each.reset(each->nextCurveOnSurface()))
            ++pieces;
        return pieces;
    };
    const double down[] = {0, 0, 1};
    step([&] { ASSERT_EQ(sheet.project(&node, down, true), kSuccess); });
    // A step of its own that changes the results without changing their number: 9.1 is still on
    // the sheet and 11.1 still off it.
    step([&] { node.setTranslation(0.1, 0, 0); });
    for (int frame = 0; frame < 3; ++frame) {
        // Outside of a step, as are the other moves in this loop, so the history doesn't hear of
        // the pieces that go and come.
        node.setTranslation(0.5, 0, 0);
        EXPECT_EQ(count(), 4);
        // Now x runs from 7.5 to 9.5, the whole zigzag is over the sheet, and one piece takes the
        // place of four.
        node.setTranslation(-1.5, 0, 0);
        EXPECT_EQ(count(), 1);
    }
    // The last frame left one piece, fewer than either step knew. Undoing the move must still give
    // four, undoing the projection none, and the redos must work on pieces that were remade
    // meanwhile.
    for (int round = 0; round < 2; ++round) {
        EXPECT_TRUE(VoUndo::undo());
        EXPECT_EQ(count(), 4);
        EXPECT_TRUE(VoUndo::undo());
        EXPECT_EQ(count(), 0);
        EXPECT_TRUE(VoUndo::redo());
        EXPECT_EQ(count(), 4);
        EXPECT_TRUE(VoUndo::redo());
        EXPECT_EQ(count(), 4);
    }
}

/// Questions for the form keep what they find.
TEST_F(Undo, SurfacesCloseAsTheyDidBefore) {
    // The line is 3 long and gets extruded by 5 along x, so the sheet is flat and open until one
    // of the edits calls it closed.
    const double a[] = {0, 0, 0}, b[] = {0, 0, 3}, along[] = {1, 0, 0};
    VoCurve line;
    line.createLine(a, b);
    VoSurface sheet;
    VoSurfaceNode node;
    ASSERT_EQ(sheet.createLinearExtrusionSurface(along, 5, &line), kSuccess);
    node.create(&sheet);
    // The second only looks like a question: it stores the form it finds in the surface, so it has
    // to be undone like the first.
    const std::function<void()> edits[] = {[&] { VoSurfaceExt::setForm(&sheet, kClosed, 1); },
                                           [&] { VoSurfaceExt::getSrfForm(&sheet, 1, 100); }};
    /// An edge that closes onto another one isn't drawn.
    const auto isLastEdgeDrawn = [&] {
        // Looks at the lines kept for drawing, the last of the four edges. An empty list means
        // that the edge isn't drawn. They are asked for anew each time, so lines left over from
        // before an undo would show.
        return !(*MO_shown_lines(VoFriend::recordOf<Spline_surface>(&sheet)))[3].empty();
    };
    for (const auto& edit : edits) {
        EXPECT_TRUE(isLastEdgeDrawn());
        step(edit);
        EXPECT_EQ(VoSurfaceExt::uForm(&sheet), kClosed);
        EXPECT_FALSE(isLastEdgeDrawn());
        // Has to bring back the form and the drawn edge alike. The second edit then starts from
        // the open sheet again.
        VoUndo::undo();
        EXPECT_EQ(VoSurfaceExt::uForm(&sheet), kOpen);
        EXPECT_TRUE(isLastEdgeDrawn());
    }
    // It has no node and was only the model for the extrusion, so it is deleted by hand.
    line.deleteObject();
}

TEST_F(Undo, NodesAreOnLayersThatExist) {
    const Group node = make("node");
    // Goes through the node on each call, so it tells what the node says now and not what a
    // wrapper remembers.
    const auto layerOf = [&] {
        const std::unique_ptr<VoLayer> layer(node->layer());
        return layer ? std::string(layer->name()) : "none";
    };
    VoLayer red;
    step([&] { red.create("red"); });
    // The history knows that the layer was made but not that this node went onto it.
    node->setLayer(red.number());  // outside of the step
    EXPECT_EQ(layerOf(), "red");
    // Takes the layer away from under the node, which must then be on the default layer and not on
    // one that is gone. The redo has to put it back.
    VoUndo::undo();
    EXPECT_EQ(layerOf(), "DefaultLayer");
    VoUndo::redo();
    EXPECT_EQ(layerOf(), "red");

    const std::unique_ptr<VoLayer> again(node->layer());
    const int number = again->number();
    step([&] { again->deleteObject(); });
    VoLayer blue;
    // Takes the number that red had, while red is deleted and waits in the history.
    ASSERT_EQ(blue.create(number), kSuccess);
    blue.setName("blue");
    VoUndo::undo();
    // The number is in use, so red comes back with another. A node that was put back by number
    // would be on blue.
    EXPECT_EQ(layerOf(), "red") << "which has another number now";
}

TEST_F(Undo, StagesAreAsVisibleAsTheySay) {
    bool visible = false;
    const char* created = nullptr;
    ASSERT_EQ(VoUniverse::createNewStage("hidden", created), kSuccess);
    // A copy, so that the name lasts whatever later calls do with the text that created points to.
    const std::string stage = created;
    // The stage was made before, outside of a step, so undo changes its visibility and leaves the
    // stage itself.
    step([&] { VoUniverse::setStageVisibility(stage.c_str(), false); });
    VoUndo::undo();
    VoUniverse::stageVisibility(stage.c_str(), visible);
    EXPECT_TRUE(visible);
    VoUndo::redo();
    VoUniverse::stageVisibility(stage.c_str(), visible);
    EXPECT_FALSE(visible);
    // The step speaks of this stage, so it goes before the stage does.
    VoUndo::clear();
    VoUniverse::deleteStage(stage.c_str());
}

TEST_F(Undo, WhatWasThereBeforeItWasShownIsStillThere) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 3};
    const auto line = std::make_unique<VoCurve>();
    line->createLine(from, to);
    // Asks the curve for its node. The wrapper that comes back is freed at once; it only counts
    // whether there was one.
    const auto isShown = [&] { return std::unique_ptr<VoCurveNode>(line->curveNode()) != nullptr; };
    VoCurveNode node;
    // The curve is older than the step, which only adds a node to it. Undo therefore has to take
    // the node and leave the curve.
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
    // Not in a step. The curve now has a node that the undone step knows nothing of, and a redo
    // would give it a second one, so that redo must be refused.
    EXPECT_EQ(other.create(line.get()), kSuccess) << "on another node, for good";
    EXPECT_FALSE(VoUndo::redo());
    EXPECT_TRUE(isShown());
    // Shows that steps can still be recorded and undone after the one that was refused.
    step([&] { other.deleteObject(); });
    VoUndo::undo();

    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, out[] = {1, 0, 0};
    // Two equal discs, the second of which is first free, then part of the plate, then free again
    // after the undo.
    VoFace disc, hole;
    for (VoFace* face : {&disc, &hole})
        ASSERT_EQ(face->createArc(centre, normal, out, 1, 0, 6.28, 3, true), kSuccess);
    VoFaceNode plate;
    plate.create(&disc);
    step([&] { EXPECT_EQ(plate.addFace(&hole), kSuccess); });
    VoUndo::undo();
    EXPECT_TRUE(VoIsValid(&hole));
    // Deletes the face that the undone step would need, and a redo must not reach for it.
    step([&] { hole.deleteObject(); });
    EXPECT_FALSE(VoUndo::redo());

    {  // One that nobody has any more goes with its step.
        VoCurve lost;
        lost.createLine(from, to);
        VoCurveNode shown;
        step([&] { shown.create(&lost); });
        // Leaves the curve without a node. At the end of this block its wrapper goes too, and
        // nothing but the step still has it; clearing the history afterwards has to cope with
        // that.
        VoUndo::undo();
    }
    VoUndo::clear();
}

TEST_F(Undo, CopiedAttributesGoAsAWhole) {
    const Group from = make("from"), to = make("to");
    // DAG_copy_attributes works on the nodes behind the wrappers, not on the wrappers.
    Dag_node *source = VoFriend::getDagNode(from.get()), *target = VoFriend::getDagNode(to.get());
    VoLayer red;
    red.create("red");
    from->setLayer(red.number());
    // Puts the target on layer 0, so that a layer arriving with the copy can be seen.
    to->setLayer(0);
    DAG_set_colour_transparency(source, 0.5F);
    qxDMD::DagNodeMetadata::getOrCreate(source, "data");
    // One flag for each kind of attribute copied: the layer, the colour and the metadata.
    // Comparing them together shows a copy that was undone only in part.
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
    // Three points to begin with, so the former shape that undo has to keep is small.
    const double knots[] = {0, 1, 2}, corners[][4] = {{0, 0, 0, 1}, {1, 1, 0, 1}, {2, 0, 0, 1}};
    VoCurve line;
    ASSERT_EQ(line.create(1, kOpen, 3, knots, 3, corners), kSuccess);
    VoCurveNode node;
    ASSERT_EQ(node.create(&line), kSuccess);
    const std::unique_ptr<VoCurve> curve(node.curve());
    VoSet set;
    set.create();
    const std::unique_ptr<VoCurveCV> first(curve->firstCV());
    // The set shows that undo brings back the very vertex that was a member, not just a new one in
    // the same place.
    first->addToSet(&set);
    // The vector's arrays of four doubles lie one after the other, which is what the cast relies
    // on.
    const auto shape = [&] {
        std::vector<std::array<double, 4>> cvs(curve->numberOfCVs());
        curve->CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(cvs.data()));
        return std::pair(cvs, set.numberOfMembers());
    };

    const auto before = shape();
    step([&] {
        // Appends 297 points to the three. The trim then cuts off both ends, and with the start
        // goes the vertex in the set.
        for (int i = 3; i < 300; ++i) {
            const double point[] = {double(i), double(i % 2), 0, 1};
            EXPECT_EQ(curve->append(point, kCV), kSuccess);
        }
        EXPECT_EQ(curve->trimCurve(1.5, 200.5), kSuccess);
        EXPECT_EQ(curve->insert(100.5), kSuccess);
    });
    const auto after = shape();
    EXPECT_EQ(after.second, 0) << "its vertex was cut off";
    // Keeping the shape before each append would take 3 + 4 + ... + 299 points, or 44,847 of 32
    // bytes, about 1.4 million. One former shape of three points is far below the limit.
    EXPECT_LT(qxUndo::getInstalledManager()->bytesUsed(), 20'000u);
    // The second round shows that undo and redo haven't used up or changed what the step keeps.
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(VoUndo::undo());
        EXPECT_EQ(shape(), before);
        EXPECT_TRUE(VoUndo::redo());
        EXPECT_EQ(shape(), after);
    }
}

/// Any edits in any number of steps, back and forth. Vertices in a set show that they stay the same ones.
template <class Shape, class State>
void editAtRandom(unsigned seed, Shape& shape, const std::vector<std::function<void(Shape&)>>& edits,
                  State state) {
    // The seed fixes the choice of edits and moves, so a seed and round in a failure message tell
    // where to look.
    std::mt19937 random(seed);
    // states[k] is what the scene looked like after k steps, and now is the number of steps in
    // force. The steps that could be redone are those beyond now.
    std::vector<decltype(state())> states = {state()};
    size_t now = 0;
    for (int round = 0; round < 60; ++round) {
        // About half of the rounds edit, a quarter undo and the rest redo. With nothing to undo a
        // redo is tried, and with nothing to redo either the round only compares.
        if (random() % 2) {
            const VoUndoStep step("step");
            VoGroupNode().create();  // some edits change nothing, and an empty step is none
            for (unsigned i = 1 + random() % 5; i > 0; --i) edits[random() % edits.size()](shape);
            // A new step ends the chance to redo, so the states beyond now are dropped. With five
            // states and now at 2, three are kept and the new one gets index 3. It is taken while
            // the step is still open.
            states.resize(++now);
            states.push_back(state());
        } else if (random() % 2 && now > 0) {
            ASSERT_TRUE(VoUndo::undo()) << "seed " << seed << " round " << round;
            --now;
        } else if (now + 1 < states.size()) {
            ASSERT_TRUE(VoUndo::redo()) << "seed " << seed << " round " << round;
            ++now;
        }
        // Compared in each round, so a fault shows at the move that brought it. A failure returns
        // from this function only; the callers have to check for it.
        ASSERT_TRUE(state() == states[now]) << "seed " << seed << " round " << round;
    }
}

TEST_F(Undo, SurfacesEditedManyTimesInAStepGoBackAndForth) {
    for (unsigned seed = 0; seed < 60; ++seed) {
        const double knots[] = {0, 1, 2};
        std::array<std::array<double, 4>, 25> corners;
        // A grid of five by five points: two spans of degree 3 need 2 + 3 in each direction. The
        // heights vary so that a reversed or mixed up direction can be seen.
        for (int i = 0; i < 25; ++i) corners[i] = {double(i / 5), double(i % 5), double(i % 3), 1};
        VoSurface made;
        ASSERT_EQ(made.create(3, 3, kOpen, kOpen, 3, 3, knots, knots, 5, 5,
                              reinterpret_cast<const double(*)[4]>(corners.data())),
                  kSuccess);
        VoSurfaceNode node;
        ASSERT_EQ(node.create(&made), kSuccess);
        const std::unique_ptr<VoSurface> surface(node.surface());
        VoSet set;
        set.create();
        // Apart from the generator in editAtRandom, which chooses the edits; this one gives them
        // their values.
        std::mt19937 random(seed);
        // From 0 to 1.998, within the knots from 0 to 2, so it serves as a parameter as well as a
        // coordinate.
        const auto place = [&] { return random() % 1000 * 0.002; };
        const auto anyVertex = [&](VoSurface& s) {
            // Asks for the counts each time, since earlier inserts and undos change them.
            return std::unique_ptr<VoSurfaceCV>(
                s.getCV(int(random() % s.uNumberOfCVs()), int(random() % s.vNumberOfCVs())));
        };
        const auto points = [](const VoSurface& s) {
            std::vector<std::array<double, 4>> cvs(size_t(s.uNumberOfCVsInclMultiples()) *
                                                   s.vNumberOfCVsInclMultiples());
            s.CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(cvs.data()));
            return cvs;
        };
        const std::vector<std::function<void(VoSurface&)>> edits = {
            [&](VoSurface& s) { s.insert(place(), VoSurface::kU); },
            [&](VoSurface& s) { s.insert(place(), VoSurface::kV); },
            [&](VoSurface& s) { s.reverseDirection(random() % 2, random() % 2); },
            [&](VoSurface& s) { anyVertex(s)->setUnaffectedPosition(place(), place(), place(), 1); },
            [&](VoSurface& s) {
                auto cvs = points(s);
                for (auto& cv : cvs) cv[2] += place();
                s.setCVsUnaffectedPositionInclMultiples(reinterpret_cast<const double(*)[4]>(cvs.data()));
            },
            [&](VoSurface& s) { anyVertex(s)->addToSet(&set); },
        };
        // Asking for a vertex through getCV may itself leave a trace, so the odd seeds ask for
        // each one after each round and the even seeds compare the points and the number of
        // members alone.
        const bool hasMembers = seed % 2;  // else only edits ask for vertices
        editAtRandom<VoSurface>(seed, *surface, edits, [&] {
            std::vector<bool> members;
            for (int i = 0; hasMembers && i < surface->uNumberOfCVs(); ++i)
                for (int j = 0; j < surface->vNumberOfCVs(); ++j) {
                    const std::unique_ptr<VoSurfaceCV> cv(surface->getCV(i, j));
                    members.push_back(std::unique_ptr<VoSetMember>(cv->isSetMember(&set)) != nullptr);
                }
            return std::tuple(points(*surface), members, set.numberOfMembers());
        });
        // A fatal failure has only left editAtRandom. Without this the remaining seeds would run
        // on and bury the first failure.
        if (HasFatalFailure()) return;
        // Before the surface, its node and the set of this seed go out of scope, so the next seed
        // starts with no steps about them.
        VoUndo::clear();
    }
}

TEST_F(Undo, CurvesEditedManyTimesInAStepGoBackAndForth) {
    for (unsigned seed = 0; seed < 60; ++seed) {
        const double knots[] = {0, 1, 2};
        const double corners[][4] = {{0, 0, 0, 1}, {1, 2, 0, 1}, {2, 0, 1, 1}, {3, 1, 0, 1}, {4, 0, 0, 1}};
        VoCurve made;
        ASSERT_EQ(made.create(3, kOpen, 3, knots, 5, corners), kSuccess);
        VoCurveNode node;
        ASSERT_EQ(node.create(&made), kSuccess);
        const std::unique_ptr<VoCurve> curve(node.curve());
        VoSet set;
        set.create();
        std::mt19937 random(seed);
        const auto place = [&] { return random() % 1000 * 0.002; };
        const auto anyVertex = [&](VoCurve& c) {
            return std::unique_ptr<VoCurveCV>(c.getCV(int(random() % c.numberOfCVs())));
        };
        // The trim keeps from at most 0.2 to at least 1, so its ends can't cross. Some edits may
        // be refused once the curve has become shorter; their status isn't checked, since only the
        // way back and forth counts here.
        const std::vector<std::function<void(VoCurve&)>> edits = {
            [&](VoCurve& c) { c.insert(place()); },
            [&](VoCurve& c) { c.reverseCurve(); },
            [&](VoCurve& c) { c.trimCurve(0.1 * place(), 1 + 0.4 * place()); },
            [&](VoCurve& c) {
                // Values in braces are worked out from left to right, so the three coordinates are
                // drawn in a fixed order.
                const double point[] = {place(), place(), place(), 1};
                c.append(point, random() % 2 ? kCV : kEditPoint);
            },
            [&](VoCurve& c) { anyVertex(c)->setUnaffectedPosition(place(), place(), place(), 1); },
            [&](VoCurve& c) { anyVertex(c)->addToSet(&set); },
        };
        const bool hasMembers = seed % 2;
        editAtRandom<VoCurve>(seed, *curve, edits, [&] {
            // Counts repeated vertices too, as the call that fills the array does; numberOfCVs
            // could be too few.
            std::vector<std::array<double, 4>> cvs(size_t(curve->numberOfCVsInclMultiples()));
            curve->CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(cvs.data()));
            std::vector<bool> members;
            for (int i = 0; hasMembers && i < curve->numberOfCVs(); ++i) {
                const std::unique_ptr<VoCurveCV> cv(curve->getCV(i));
                members.push_back(std::unique_ptr<VoSetMember>(cv->isSetMember(&set)) != nullptr);
            }
            return std::tuple(cvs, members, set.numberOfMembers());
        });
        if (HasFatalFailure()) return;
        VoUndo::clear();
    }
}

TEST_F(Undo, ASurfaceEditedManyTimesKeepsOneFormerShape) {
    const double knots[] = {0, 1}, corners[][4] = {{0, 0, 0, 1}, {0, 1, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}};
    VoSurface made;
    ASSERT_EQ(made.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, corners), kSuccess);
    VoSurfaceNode node;
    ASSERT_EQ(node.create(&made), kSuccess);
    const std::unique_ptr<VoSurface> surface(node.surface());
    step([&] {
        // 299 inserts at 1/300, 2/300 and so on split the single span into 300.
        for (int i = 1; i < 300; ++i) EXPECT_EQ(surface->insert(i / 300.0, VoSurface::kU), kSuccess);
    });
    // As with the curve, the step has to keep the small surface from before its first edit and not
    // one for each of the 299 inserts.
    EXPECT_LT(qxUndo::getInstalledManager()->bytesUsed(), 20'000u);
    EXPECT_TRUE(VoUndo::undo());
    EXPECT_EQ(surface->uNumberOfSpans(), 1);
    EXPECT_TRUE(VoUndo::redo());
    EXPECT_EQ(surface->uNumberOfSpans(), 300);
}

}  // namespace
