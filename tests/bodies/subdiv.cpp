/*
 * Makes, edits, copies, instances, moves and mirrors bodies, and holds their surfaces against the
 * cage. Many tests go forward and back with undo and redo and call check at the stops. Since check
 * accepts only what the cage alone gives, tests where a user's own changes must survive compare
 * dumps of the scene instead. An edit call is one step of undo, so the undos have to be counted
 * against the edits.
 */
#include "bodies.h"

#include "scene/copies/clone_map.h"
#include "scene/copies/copies.h"
#include "scene/copies/instances.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/shapes/spline_edits.h"

namespace {

TEST_F(Bodies, ABodyHasASurfaceForEachCornerOrFace) {
    Subdiv::Cage cage = cages::box();
    cage.removeFace(0);
    // Two triangles take the place of the square. They get the numbers 6 and 7, as the freed 0
    // isn't used again.
    cage.addFace(std::array{0, 2, 3});
    cage.addFace(std::array{0, 3, 1});
    Subdiv* body = make(cage);
    ASSERT_NE(body, nullptr);
    // Five squares have one surface each and the two triangles one for each corner: 11 surfaces,
    // but only 7 nodes right below the body.
    check(body);
    // The patch of a triangle lies in a group of its own, so the owner has to be found from two
    // levels down.
    EXPECT_EQ(Subdiv::findOwner(body->getFace(7)->patches[1]), body);
    EXPECT_EQ(Subdiv::findOwner(VO_getWorld()), nullptr);
    undo();
    EXPECT_EQ(children(), "");
    redo();
    check(body);
    EXPECT_EQ(make({}), nullptr);
}

TEST_F(Bodies, SurfacesFollowTheCageAndComeBack) {
    Subdiv* body = make(cages::sheet(6, 6, [](int x, int y) { return 0.1 * x * y; }));
    // Face 35 is the corner farthest from the edits at vertex 8 and face 14. Neither reaches it,
    // so its points must stay the same to the last bit.
    const zq_surface* far = DAG_get_zq_surface(body->getFace(35)->node);
    const auto before = far->cvs;
    // The lambdas are connected as plain functions and can't capture anything, so the counts are
    // static and have to be set back for each run.
    static int modified, topology;
    modified = topology = 0;
    constexpr auto onModified = [](int, Dag_node*) { ++modified; };
    constexpr auto onTopology = [](int, Dag_node*) { ++topology; };
    MSG_connect_subdiv_modified(onModified);
    MSG_connect_subdiv_topology_modified(onTopology);
    editCage(body, [](auto& cage) { cage.editVertex(8)[2] += 1; });
    check(body);
    EXPECT_EQ(modified, 1);
    // Moving a vertex must not be told as a change of topology.
    EXPECT_EQ(topology, 0);
    editCage(body, [](auto& cage) { cage.removeFace(14); });
    EXPECT_EQ(topology, 1);
    check(body);
    undo();
    check(body);
    undo();
    check(body);
    EXPECT_EQ(far->cvs, before);
    redo();
    check(body);
    redo();
    check(body);
    // The same lambdas have to be given again here, or they would go on counting for later tests.
    MSG_disconnect_subdiv_modified(onModified);
    MSG_disconnect_subdiv_topology_modified(onTopology);
}

// A face lacks a surface that a program has deleted on hearing of it: it is no part of the body any more.
TEST_F(Bodies, FacesThatLoseASurfaceAsTheyComeAreNoPartOfThem) {
    constexpr auto onInserted = [](int, Dag_node* node) {
        // Only the surfaces within groups have such names here: the triangle loses its surfaces,
        // while square 1 keeps its own.
        if (node->name.starts_with("SubdivPatch")) DAG_delete_node(node);
    };
    MSG_connect_dag_inserted(onInserted);
    Subdiv::Cage cage = cages::box();
    cage.removeFace(0);
    const int32_t triangle = cage.addFace(std::array{0, 2, 3});
    Subdiv* body = make(cage);
    // Disconnected before the first assertion that can leave the test, so that later tests don't
    // lose their patches.
    MSG_disconnect_dag_inserted(onInserted);
    ASSERT_NE(body, nullptr);
    EXPECT_EQ(body->getFace(triangle), nullptr);
    EXPECT_NE(body->getFace(1), nullptr);
}

TEST_F(Bodies, RandomEditsGiveTheSameAsABodyMadeAfresh) {
    // With a fixed seed the same steps come in each run, so the step in a failure message can be
    // found again.
    std::mt19937 random(11);
    Subdiv* body = make(cages::random(5, 6));
    check(body);
    // Holds the cage after each edit that can still be reached by undo or redo; now is the index
    // of the one that is shown.
    std::vector<Subdiv::Cage> states = {body->getControlCage()};
    size_t now = 0;
    for (int step = 0; step < 200; ++step) {
        const int what = int(random() % 10);
        // With nothing to undo or redo, the step falls through to an edit, so that each round does
        // something.
        if (what < 3 && now > 0) {
            undo();
            --now;
        } else if (what < 5 && now + 1 < states.size()) {
            redo();
            ++now;
        } else {
            editCage(body, [&](Subdiv::Cage& cage) {
                const auto faces = allFaces(cage);
                const int32_t f = faces[random() % faces.size()];
                const auto corners = cage.corners(f);
                if (what < 7) {
                    // For 7 of the 10 values of what that can lead here no face changes, or none
                    // at all: 0 to 6 only move a vertex, perhaps by 0.
                    cage.editVertex(corners[0])[random() % 3] += 0.1 * double(random() % 10);
                } else if (what == 7) {
                    cages::crease(cage, corners[0], corners[1], float(random() % 4) * 3);
                } else if (what == 8 && corners.size() == 4) {
                    // The square is cut along the diagonal from its first to its third corner, and
                    // both halves run round the same way as before.
                    cage.removeFace(f);
                    cage.addFace(std::array{corners[0], corners[1], corners[2]});
                    cage.addFace(std::array{corners[0], corners[2], corners[3]});
                } else if (faces.size() > 10) {
                    // Where faces now meet at a vertex only by their tips, it is split until one
                    // fan is left. Of three fans the third and then the second get vertices of
                    // their own, and the first keeps the old one.
                    cage.removeFace(f);
                    for (const int32_t v : corners)
                        for (auto fans = cage.fans(v); fans.size() > 1; fans.pop_back())
                            cage.splitFan(fans.back());
                }
            });
            // A new edit drops what could be redone. With now = 3 and six states, the first four
            // stay and the new one gets index 4.
            states.resize(++now);
            states.push_back(body->getControlCage());
        }
        // An ASSERT in check only leaves check itself; this one stops the test at the first step
        // that fails.
        ASSERT_NO_FATAL_FAILURE(check(body)) << "step " << step;
    }
}

TEST_F(Bodies, DeletedPatchesStayAway) {
    Subdiv* body = make(cages::sheet(3, 3, [](int, int) { return 0.0; }));
    Dag_node* patch = body->getFace(4)->node;
    edit([&] { DAG_delete_node(patch); });
    EXPECT_EQ(body->getFace(4), nullptr);
    // Vertex 5 is a corner of face 4, so that surface would be due for an update. The cage still
    // has the face, but a patch the user deleted must not return.
    editCage(body, [](auto& cage) { cage.editVertex(5)[2] += 1; });
    EXPECT_EQ(body->getFace(4), nullptr);
    EXPECT_EQ(MultiSurface::find(body->dagNode())->getPatchNodes().size(), 8u);
    undo();
    undo();
    // Undo brings back the same node, not a new one in its place.
    EXPECT_EQ(body->getFace(4)->node, patch);
    check(body);
    edit([&] { DAG_delete_node(body->dagNode()); });
    EXPECT_EQ(children(), "");
    undo();
    check(body);
}

TEST_F(Bodies, CopiesAreBodiesOfTheirOwn) {
    Subdiv* body = make(cages::random(2, 4));
    Dag_node* node = nullptr;
    edit([&] { DAG_insert_beside(body->dagNode(), node = DAG_copy_node(body->dagNode())); });
    Subdiv* copy = Subdiv::get(node);
    ASSERT_NE(copy, nullptr);
    check(copy);
    // From here on the copy has a cage and surfaces that the original doesn't share.
    editCage(copy, [](auto& cage) { cage.editVertex(7)[2] += 1; });
    check(copy);
    check(body);
    EXPECT_NE(copy->getControlCage().vertex(7), body->getControlCage().vertex(7));
    // Also of one whose surfaces haven't followed yet.
    edit([&] {
        Subdiv::Cage cage = body->getControlCage();
        cage.editVertex(3)[2] += 2;
        body->setControlCage(cage);
        // Copied between the new cage and the update, while the surfaces still show the old one.
        // The copy must catch up as well.
        DAG_insert_beside(body->dagNode(), node = DAG_copy_node(body->dagNode()));
        MSG_send_update();
    });
    check(Subdiv::get(node));
    // A patch alone is a surface like others.
    Dag_node* alone = nullptr;
    edit([&] { DAG_insert_beside(node, alone = DAG_copy_node(body->getFace(0)->patches[0])); });
    // Outside of a body the copied patch must not claim the old one as its owner.
    EXPECT_EQ(Subdiv::findOwner(alone), nullptr);
}

/// They share their surfaces, which follow one cage: that of the last one that is left.
TEST_F(Bodies, InstancesGoOnWithoutTheFirstOne) {
    for (const bool areParted : {false, true}) {
        Subdiv* const first = make(cages::box(2, 2, 2));
        Dag_node *const node = first->dagNode(), *copy = nullptr;
        edit([&] {
            // The two calls around DAG_instance_node belong together, and in the same edit as the
            // instance.
            dag_copy_registry_acquire();
            copy = DAG_instance_node(node, false);
            endAttributeCloneMap();
        });
        editCage(first, [](Subdiv::Cage& cage) { cage.editVertex(0)[2] += 1; });
        // The instance either gets a body of its own or is left alone when the first node goes.
        edit([&] { areParted ? MO_expand_instances(copy) : DAG_delete_node(node); });
        // The second round starts from a parting that was undone and redone, which must work like
        // the first one.
        for (int round = 0; round < 2; ++round) {
            // Looked up from the node in each round, as the parting has been taken back and made
            // again in between.
            Subdiv* const left = Subdiv::get(copy);
            editCage(left, [](Subdiv::Cage& cage) { cage.editVertex(1)[2] += 1; });
            check(left);
            undo(), check(left);
            // The second undo takes back the parting, so both share one cage again and the first
            // one can be checked.
            undo(), check(first);
            redo(), check(left);
            // If they weren't parted, the first one is deleted at this point and has nothing to
            // check.
            if (areParted) check(first);
        }
        // This takes back the parting for good; the first one must still follow its cage after all
        // that.
        undo(), editCage(first, [](Subdiv::Cage& cage) { cage.editVertex(1)[2] += 1; });
        check(first);
    }
}

TEST_F(Bodies, PatchesAreEditedByHand) {
    Subdiv* body = make(cages::sheet(3, 3, [](int, int) { return 0.0; }));
    Dag_node* patch = body->getFace(4)->node;
    edit([&] {
        // Number 2 is the height of the first point, which is 0 on the flat sheet.
        DAG_edit_zq_surface(DAG_get_spline_surface(patch), {},
                            [](zq_surface& s) { return s.cvs[2] = 5, true; });
    });
    EXPECT_TRUE(body->getLimitSurface().isPatchModified(patch));
    EXPECT_FALSE(body->getLimitSurface().isPatchModified(body->getFace(3)->node));
    EXPECT_TRUE(MultiSurface::find(body->dagNode())->getTopology().isPatchModified(patch));
    const std::string before = dumpScene();
    // Vertex 5 belongs to the patch edited by hand, so the update has to replace its shape.
    editCage(body, [](auto& cage) { cage.editVertex(5)[2] += 1; });
    check(body);
    // What the user has made of it stands beside the body.
    Dag_node* kept = DAG_get_first_child(body->dagNode()->next);
    ASSERT_NE(kept, nullptr);
    EXPECT_TRUE(DAG_get_templated(kept));
    EXPECT_EQ(DAG_get_zq_surface(kept)->cvs[2], 5);
    // One undo removes the kept surface and restores the patch, as both come from the same edit.
    undo();
    EXPECT_EQ(dumpScene(), before);
    EXPECT_EQ(DAG_get_zq_surface(patch)->cvs[2], 5);
}

TEST_F(Bodies, CopiesKeepWhatUsersHaveMadeOfTheBody) {
    Subdiv* body = make(cages::sheet(3, 3, [](int, int) { return 0.0; }));
    edit([&] {
        body->setSymmetry({.isOn = true, .distance = 0.5});
        MSG_send_update();
    });
    edit([&] {
        DAG_edit_zq_surface(DAG_get_spline_surface(body->getFace(4)->node), {},
                            [](zq_surface& s) { return s.cvs[2] = 5, true; });
    });
    Dag_node* node = nullptr;
    edit([&] { DAG_insert_beside(body->dagNode(), node = DAG_copy_node(body->dagNode())); });
    Subdiv* copy = Subdiv::get(node);
    // Settings of the body are copied along with its cage.
    EXPECT_EQ(copy->symmetry(), body->symmetry());
    Dag_node* const patch = copy->getFace(4)->node;
    // The copy starts with the patch as the user left it, and not as its cage would give it.
    EXPECT_EQ(DAG_get_zq_surface(patch)->cvs[2], 5);
    const std::string before = dumpScene();
    editCage(copy, [](auto& cage) { cage.editVertex(5)[2] += 1; });
    // Its next cage edit sets the changed patch aside just as for an original, so the copy knows
    // that it was modified.
    Dag_node* kept = DAG_get_first_child(node->next);
    ASSERT_TRUE(kept);
    EXPECT_TRUE(DAG_get_templated(kept));
    EXPECT_EQ(DAG_get_zq_surface(kept)->cvs[2], 5);
    undo();
    EXPECT_EQ(DAG_get_zq_surface(patch)->cvs[2], 5);
    EXPECT_EQ(dumpScene(), before);
}

TEST_F(Bodies, AMovedPatchIsPutBackInPlace) {
    Subdiv* body = make(cages::sheet(3, 3, [](int, int) { return 0.0; }));
    Dag_node* patch = body->getFace(4)->node;
    edit([&] {
        // The patch gets an offset of 7 of its own, and the body one of 100.
        DagTransform transform;
        transform.translation[0] = 7;
        DAG_transform_set(patch, transform);
        transform.translation[0] = 100;
        DAG_transform_set(body->dagNode(), transform);
    });
    editCage(body, [](auto& cage) { cage.editVertex(5)[2] += 1; });
    const double x = DAG_get_zq_surface(patch)->cvs[0];
    // The square begins at x = 1 in the space of the body. The patch keeps its offset, so its
    // points have to make up for it: 1 - 7 = -6.
    EXPECT_NEAR(x, 1 - 7, 1e-12);
    EXPECT_NEAR(DAG_get_zq_surface(body->getFace(5)->node)->cvs[0], 2, 1e-12);
    // Also beside the body.
    edit([&] { DAG_group_node_beside(body->dagNode(), patch, false); });
    editCage(body, [](auto& cage) { cage.editVertex(5)[2] += 1; });
    // Outside the body its offset of 100 must go into the points too: 100 + 1 - 7 = 94.
    EXPECT_NEAR(DAG_get_zq_surface(patch)->cvs[0], 101 - 7, 1e-12);
}

TEST_F(Bodies, UndoLeavesPatchesWhereUsersMovedThem) {
    const auto raise = [](Dag_node* node) {
        edit([&] {
            DagTransform transform;
            transform.translation[2] = 3;
            DAG_transform_set(node, transform);
        });
    };
    // One surface, a group of six, one of those, and one that was taken out.
    for (const int which : {0, 1, 2, 3}) {
        SCOPED_TRACE(which);
        Subdiv::Cage cage = cages::sheet(3, 3, [](int x, int y) { return 0.1 * x * y; });
        int32_t id = 4;
        if (which == 1 || which == 2) {
            cage.removeFace(4), cage.removeFace(5);
            // The six corners run round both removed squares, which leaves out the edge from 6 to
            // 10 between them.
            id = cage.addFace(std::array{5, 6, 7, 11, 10, 9});
        }
        Subdiv* body = make(cage);
        const SubdivFace* face = body->getFace(id);
        Dag_node* const moved = which == 2 ? face->patches[1] : face->node;
        // Done before the first dump, so that taking the patch out isn't among the steps undone
        // below.
        if (which == 3) edit([&] { DAG_group_node_beside(body->dagNode(), moved, false); });
        const std::string before = dumpScene();
        raise(moved);
        const std::string raised = dumpScene();
        // The cage edit comes after the move, so its undo must leave the patch raised, and only
        // the next one lowers it.
        editCage(body, [](auto& c) { c.editVertex(5)[2] += 1; });
        const std::string edited = dumpScene();
        undo();
        EXPECT_EQ(dumpScene(), raised);
        undo();
        EXPECT_EQ(dumpScene(), before);
        redo(), redo();
        EXPECT_EQ(dumpScene(), edited);
    }
}

TEST_F(Bodies, HalvesRunOnIntoTheirReflection) {
    Subdiv* body = make(cages::sheet(3, 3, [](int, int y) { return 0.3 * y; }));
    // By how much the surface rises where it leaves the plane of x and z, which is the scene's own.
    const auto rise = [&] {
        const zq_surface& s = *DAG_get_zq_surface(body->getFace(1)->node);
        // Points have four numbers and rows four points, so 4 * 4 + 2 is the height of the first
        // point in the second row, next to the one on the edge.
        return s.cvs[4 * 4 + 2] - s.cvs[2];
    };
    EXPECT_GT(rise(), 0.05);
    edit([&] {
        SubdivSymmetry symmetry;
        symmetry.isOn = true;
        // Only an edge this close to the plane counts as lying on it.
        symmetry.distance = 1e-6;
        body->setSymmetry(symmetry);
        MSG_send_update();
    });
    // The sheet climbs by 0.3 for each step in y, and so does its reflection on the other side.
    // The smooth surface must be level between them.
    EXPECT_NEAR(rise(), 0, 1e-12);
    // Away from the plane there is nothing to run on into.
    edit([&] {
        DagTransform transform;
        transform.translation[1] = 1;
        DAG_transform_set(body->dagNode(), transform);
        MSG_send_dag_modified(body->dagNode());
        MSG_send_update();
    });
    // Moved by 1, the edge is much farther from the plane than the symmetry distance, so the slope
    // is back.
    EXPECT_GT(rise(), 0.05);
    undo();
    EXPECT_NEAR(rise(), 0, 1e-12);
    // Nor in a group that stands elsewhere, or on a layer with another plane.
    Dag_node* group = nullptr;
    edit([&] {
        DAG_insert_beside(VO_getWorld(), group = DAG_new_node("group"));
        DagTransform transform;
        transform.translation[1] = 1;
        DAG_transform_set(group, transform);
    });
    // The body itself doesn't move here, only what it stands in, so its place in the world is what
    // counts.
    edit([&] {
        DAG_group_general(group, body->dagNode(), false, true);
        MSG_send_update();
    });
    EXPECT_GT(rise(), 0.05);
    undo();
    EXPECT_NEAR(rise(), 0, 1e-12);
    edit([&] {
        Dag_node* copy = DAG_copy_node(body->dagNode());
        DAG_insert_below(group, copy);
        MSG_send_update();
        const zq_surface& s = *DAG_get_zq_surface(Subdiv::get(copy)->getFace(1)->node);
        // Looked at within the edit, as the copy has to be right as soon as the update was sent.
        EXPECT_GT(s.cvs[4 * 4 + 2] - s.cvs[2], 0.05);
    });
    edit([&] {
        const int layer = LY_create(false);
        // The plane of the layer is at y = 5, while the edge stays at 0.
        const double origin[] = {0, 5, 0}, normal[] = {0, 1, 0};
        LY_set_symmetry_plane(layer, origin, normal);
        layer_assign_branch(body->dagNode(), layer);
        MSG_send_update();
    });
    EXPECT_GT(rise(), 0.05);
    // These take back the layer, the copy, the new group and the symmetry. The last must go before
    // check, which reckons without any reflection.
    for (int i = 0; i < 4; ++i) undo();
    check(body);
}

}  // namespace
