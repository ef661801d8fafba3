/*
 * Deletes parts of cages, closes gaps in their numbers, moves their geometry and splits bodies,
 * and looks at what becomes of patches, trims, layers, sets and instances. Parts are given as a
 * body with lists of vertices, edges and faces, in that order; deleteSubdivParts answers with a
 * message and the bodies that came off. Remappings tell which body and number a part has
 * afterwards, and the fixture gathers them in the order they are sent, those of undo and redo
 * included.
 */
#include "bodies/subdiv_edits.h"

#include "bodies.h"
#include "bodies/cage_parts.h"
#include "bodies/patchworks.h"
#include "geometry/edits/node_transforms.h"
#include "scene/copies/clone_map.h"
#include "scene/copies/instances.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/sets/sets.h"

namespace {

// Listens for remappings while a test runs. The list is static because the listener is a plain
// function, so it has to be cleared for each test. Disconnecting comes before the scene is torn
// down, so that nothing is heard of that.
class BodyEdits : public Bodies {
 protected:
    static constexpr auto flat = [](int, int) { return 0.0; };
    static inline std::vector<SubdivRemapping> heard;
    // Copied, so that the tests can still look at it after the edit.
    static void hear(SubdivRemapping* remapping) { heard.push_back(*remapping); }
    void SetUp() override {
        Bodies::SetUp();
        heard.clear();
        MSG_connect_subdiv_remapping(hear);
    }
    void TearDown() override {
        MSG_disconnect_subdiv_remapping(hear);
        heard.clear();
        Bodies::TearDown();
    }
    static int sides(const Subdiv* body, int32_t f) { return body->getControlCage().sideCount(f); }
};

/// Whichever of them is asked or changed, and also where its parts get other numbers.
TEST_F(BodyEdits, InstancesHaveOneCage) {
    Subdiv* const first = make(cages::box(2, 2, 2));
    Dag_node* copy = nullptr;
    edit([&] {
        dag_copy_registry_acquire();
        copy = DAG_instance_node(first->dagNode(), false);
        endAttributeCloneMap();
    });
    Subdiv* const second = Subdiv::get(copy);
    const auto expectSame = [&] {
        EXPECT_TRUE(first->getControlCage() == second->getControlCage());
        EXPECT_EQ(first->symmetry(), second->symmetry());
        check(first);
    };
    int calls = 0;
    qxRTB::SignalClient client;
    // Connected to the second body only, and yet it must hear of edits made through either.
    second->cageChanged.connect(&client, [&] { ++calls; });
    for (Subdiv* each : {first, second}) {
        editCage(each, [](Subdiv::Cage& cage) { cage.editVertex(0)[2] += 1; });
        expectSame();
    }
    EXPECT_EQ(calls, 2);
    undo(), expectSame();
    redo(), expectSame();
    // The face is deleted through the copy, and the first body must lose it as well: 5 of 6 are
    // left.
    edit([&] { deleteSubdivParts(std::array{SubdivParts{copy, {}, {}, {0}}}), MSG_send_update(); });
    EXPECT_EQ(first->getControlCage().faceCount(), 5);
    expectSame();
    edit([&] { compressSubdiv(*second), MSG_send_update(); });
    expectSame();
    const auto timesHeard = [&](const Dag_node* body) {
        return std::ranges::count(heard, body, &SubdivRemapping::body);
    };
    // Listeners that know just one of the instances must hear of the new numbers too, so each body
    // is named equally often.
    EXPECT_EQ(timesHeard(copy), timesHeard(first->dagNode()));
    EXPECT_GT(timesHeard(copy), 0);
    // Takes back the compression and the deletion, so that the box is whole again.
    undo(), undo(), expectSame();

    const double before = first->getControlCage().vertex(7)[2];
    qxLinear::AffineMatrix up;
    up.translate(0, 0, 5);
    // Moving the geometry of the instance moves the shared cage, once and not once for each
    // instance.
    edit([&] { MO_transform_node_geometry(up, copy), MSG_send_update(); });
    EXPECT_EQ(first->getControlCage().vertex(7)[2], before + 5);
    undo(), expectSame();
}

TEST_F(BodyEdits, GapsCloseAndOthersHearOfIt) {
    Subdiv* body = make(cages::sheet(4, 4, flat));
    editCage(body, [](auto& cage) {
        // Face 3 is the last of the first row and the only one at vertex 4, so both can go and
        // leave a gap each.
        cage.removeFace(3);
        cage.removeVertex(4);
    });
    Dag_node* last = body->getFace(15)->node;
    edit([&] { compressSubdiv(*body); });
    check(body);
    // The face has a new number but keeps its node, so whatever else refers to the node still
    // holds.
    EXPECT_EQ(body->getFace(14)->node, last);
    ASSERT_EQ(heard.size(), 1u);
    // Numbers above a gap go down by one, so 15 becomes 14 and vertex 24 becomes 23; face 2 lies
    // below it and stays.
    EXPECT_EQ(heard[0].find(heard[0].faces, 15), (SubdivRemapping::Target{body->dagNode(), 14}));
    EXPECT_EQ(heard[0].find(heard[0].faces, 2).number, 2);
    EXPECT_EQ(heard[0].find(heard[0].vertices, 24).number, 23);
    undo();
    check(body);
    EXPECT_EQ(body->getFace(15)->node, last);
    // Undo sends the reverse, so that listeners can go back as well.
    EXPECT_EQ(heard.back().find(heard.back().faces, 14).number, 15);
    redo();
    check(body);
    edit([&] { compressSubdiv(*body); });
    // One each came from the compression, its undo and its redo. Without gaps nothing is sent.
    EXPECT_EQ(heard.size(), 3u);
}

TEST_F(BodyEdits, APartThatComesOffIsABodyOfItsOwn) {
    Subdiv* body = make(cages::sheet(5, 2, flat));
    edit([&] {
        DagTransform transform;
        transform.translation[0] = 10;
        DAG_transform_set(body->dagNode(), transform);
    });
    Dag_node* moved = body->getFace(4)->node;
    const std::string before = dumpScene();
    std::vector<Subdiv*> made;
    edit([&] {
        // Faces 2 and 7 are the middle column; without it the sheet falls into two pieces of four
        // faces.
        const SubdivParts parts[] = {{body->dagNode(), {}, {}, {2, 7}}};
        const SubdivDeletion result = deleteSubdivParts(parts);
        EXPECT_EQ(result.message, "");
        made = result.newBodies;
    });
    ASSERT_EQ(made.size(), 1u);
    check(body);
    check(made[0]);
    EXPECT_EQ(made[0]->getControlCage().faceCount(), 4);
    // The patches change hands as they are, nodes and all, and aren't made anew.
    EXPECT_EQ(Subdiv::findOwner(moved), made[0]);
    // The new body takes over the transform, or else its piece would jump back by 10.
    EXPECT_EQ(DAG_transform_ptr(made[0]->dagNode())->translation[0], 10);
    const SubdivRemapping& split = heard[0];
    // The new body has the old faces 3, 4, 8 and 9 as 0 to 3, so 4 becomes 1.
    EXPECT_EQ(split.find(split.faces, 4), (SubdivRemapping::Target{made[0]->dagNode(), 1}));
    EXPECT_EQ(split.findSingleTarget({}, {}, std::array{3, 4}), made[0]->dagNode());
    // Face 0 stayed and face 4 went, so there is no single body for both.
    EXPECT_EQ(split.findSingleTarget({}, {}, std::array{0, 4}), nullptr);

    editCage(made[0], [](auto& cage) { cage.editVertex(0)[2] += 1; });
    // The first undo takes back the edit of the new body, the second the split itself.
    undo();
    undo();
    EXPECT_EQ(dumpScene(), before);
    check(body);
    EXPECT_EQ(Subdiv::findOwner(moved), body);
    redo();
    redo();
    check(body);
    check(made[0]);
}

TEST_F(BodyEdits, TrimsGoWithTheirPatches) {
    Subdiv* body = make(cages::sheet(5, 1, flat));
    const auto patch = [&](int32_t face) { return body->getFace(face)->node; };
    Dag_node *const first = patch(0), *const last = patch(4);
    const auto trimsOf = [](const Subdiv* of) { return MultiSurface::find(of->dagNode())->getTrimInfo(); };
    for (const bool isOnBoth : {false, true}) {
        SCOPED_TRACE(isOnBoth);
        MsfTrimInfo trims{{{0, {}, {{last, 0}}}}, 1};
        // In the second round both ends have a trim, so each piece must keep its share of the
        // stage.
        if (isOnBoth) trims.stages[0].stageMap[first] = 0;
        edit([&] { MultiSurface::find(body->dagNode())->setTrimInfo(trims); });
        edit([&] {
            const SubdivParts parts[] = {{body->dagNode(), {}, {}, {2}}};
            Subdiv* const other = deleteSubdivParts(parts).newBodies.at(0);
            // The test doesn't settle which piece stays in the old body, so it asks where the last
            // patch is now.
            const bool hasMoved = SubdivFace::get(last)->body == other;
            const MsfTrimInfo left = trimsOf(hasMoved ? body : other), its = trimsOf(hasMoved ? other : body);
            ASSERT_EQ(its.stages.size(), 1U);
            EXPECT_EQ(its.stages[0].stageMap, (std::unordered_map<Dag_node*, int32_t>{{last, 0}}));
            // A stage that names none of a body's patches is dropped there: 0 stages are left if
            // only the last patch was trimmed, 1 if both were.
            EXPECT_EQ(left.stages.size(), isOnBoth);
        });
        undo();
        EXPECT_EQ(trimsOf(body).stages.at(0).stageMap, trims.stages[0].stageMap);
    }
}

TEST_F(BodyEdits, PartsLieOnTheLayerOfTheirFaces) {
    Subdiv* body = make(cages::sheet(5, 2, flat));
    const int layer = LY_create(false);
    Subdiv* part = nullptr;
    edit([&] {
        // These are all the faces of the piece that comes off; its body must take their layer
        // rather than that of the old one.
        for (const int32_t face : {3, 4, 8, 9}) DAG_set_layer_id(body->getFace(face)->node, layer);
        const SubdivParts parts[] = {{body->dagNode(), {}, {}, {2, 7}}};
        part = deleteSubdivParts(parts).newBodies.at(0);
    });
    EXPECT_EQ(DAG_get_layer_id(part->dagNode()), layer);
    EXPECT_EQ(DAG_get_layer_id(body->dagNode()), 0);
}

TEST_F(BodyEdits, TheCageGoesWithGeometryThatMoves) {
    Subdiv* body = make(cages::sheet(2, 2, flat));
    edit([&] {
        DagTransform transform;
        transform.translation[0] = 10;
        transform.rotation[2] = 90;
        DAG_transform_set(body->dagNode(), transform);
        // Puts the transform into the geometry, so the cage has to be turned and moved along with
        // the surfaces.
        MO_zero_node_transforms(body->dagNode());
        MSG_send_update();
    });
    // Vertex 2 was at (2, 0). Turned by 90 degrees it is at (0, 2), and with the offset at (10,
    // 2).
    EXPECT_NEAR(body->getControlCage().vertex(2)[1], 2, 1e-12);
    EXPECT_NEAR(DAG_get_zq_surface(body->getFace(0)->node)->cvs[0], 10, 1e-12);
    // The surfaces changed together with the cage, which mustn't count as an edit by hand.
    // Otherwise the next cage edit would leave a copy beside the body.
    EXPECT_FALSE(body->getLimitSurface().isPatchModified(body->getFace(0)->node));
    editCage(body, [](auto& cage) { cage.editVertex(4)[2] += 1; });
    EXPECT_FALSE(body->dagNode()->next);  // nothing was taken for an edit by hand
    undo();
    undo();
    EXPECT_EQ(body->getControlCage().vertex(2)[0], 2);
    EXPECT_NEAR(DAG_get_zq_surface(body->getFace(1)->node)->cvs[0], 1, 1e-12);
}

TEST_F(BodyEdits, WhatIsOutsideStaysOutsideInAMirrorImage) {
    auto cage = cages::box(3, 2, 1);
    // Read before the face is removed, as the triangles need its corners in the same order.
    const auto c = cage.corners(0);  // two triangles in place of a square
    cage.removeFace(0);
    cage.addFace(std::array{c[0], c[1], c[2]});
    cage.addFace(std::array{c[0], c[2], c[3]});
    Subdiv* body = make(cage);
    edit([&] {
        DagTransform transform;
        // A mirror image turns the direction of each face round, so the cage has to turn them back
        // to keep the outside outside.
        transform.scale[0] = -1;
        DAG_transform_set(body->dagNode(), transform);
        MO_zero_node_transforms(body->dagNode());
        MSG_send_update();
    });
    // Used in each state, as undo and redo have to keep the cage, the marks of edits and the
    // orientation of the surfaces in step.
    const auto expectSound = [&](double volume) {
        EXPECT_NEAR(cages::volume(body->getControlCage()), volume, 1e-12);
        body->eachFace([&](const SubdivFace& face) {
            for (const Dag_node* patch : face.patches) {
                EXPECT_FALSE(body->getLimitSurface().isPatchModified(patch)) << face.id;
                EXPECT_FALSE(DAG_get_surface_orientation(patch)) << face.id;
            }
        });
        EXPECT_FALSE(body->dagNode()->next) << "nothing was taken for an edit by hand";
    };
    expectSound(6);
    // The box reached from 0 to 3 in x, and its mirror image from -3 to 0.
    EXPECT_EQ(body->getControlCage().vertex(1)[0], -3);
    editCage(body, [](auto& its) { its.editVertex(4)[2] += 1; });
    expectSound(cages::volume(body->getControlCage()));
    EXPECT_GT(cages::volume(body->getControlCage()), 6);
    undo();
    expectSound(6);
    undo();
    expectSound(6);
    // Undo must give back the cage exactly, with faces, corners and numbers as they were before.
    EXPECT_EQ(body->getControlCage(), cage);
    redo();
    expectSound(6);
}

TEST_F(BodyEdits, WithoutAnEdgeTwoFacesAreOne) {
    Subdiv* body = make(cages::sheet(3, 3, flat));
    const auto& cage = body->getControlCage();
    edit([&] {
        const SubdivParts parts[] = {{body->dagNode(), {}, {cage.find(5, 6)}, {}}};
        EXPECT_EQ(deleteSubdivParts(parts).message, "");
    });
    check(body);
    // Two faces became one, so 9 - 2 + 1 = 8 are left. The new one comes last, as 7, and has six
    // sides.
    EXPECT_EQ(cage.faceCount(), 8);
    EXPECT_EQ(sides(body, 7), 6);
    // All four faces around a vertex.
    edit([&] {
        const SubdivParts parts[] = {{body->dagNode(), {10}, {}, {}}};
        EXPECT_EQ(deleteSubdivParts(parts).message, "");
    });
    check(body);
    // Vertex 10 touched the merged face and three squares, and these four become one: 8 - 4 + 1 =
    // 5.
    EXPECT_EQ(cage.faceCount(), 5);
    // What is left of a sheet when all faces go.
    edit([&] {
        const SubdivParts parts[] = {{body->dagNode(), {}, {}, allFaces(cage)}};
        deleteSubdivParts(parts);
    });
    // A body without faces leaves the scene altogether.
    EXPECT_EQ(children(), "");
    undo();
    undo();
    undo();
    check(body);
    EXPECT_EQ(cage.faceCount(), 9);
}

TEST_F(BodyEdits, WithoutARowOfEdgesSquaresStaySquares) {
    Subdiv* body = make(cages::sheet(3, 3, flat));
    const auto& cage = body->getControlCage();
    // These edges part the first row of squares from the second, so each square merges with the
    // one above it.
    const SubdivParts row{body->dagNode(), {}, {cage.find(4, 5), cage.find(5, 6), cage.find(6, 7)}, {}};
    edit([&] { EXPECT_EQ(deleteSubdivParts({&row, 1}).message, ""); });
    check(body);
    EXPECT_EQ(cage.faceCount(), 6);
    // Vertices 4 to 7 are left in the middle of a straight side and must go too, or the merged
    // faces would have six corners.
    cage.eachFace([&](int32_t face) { EXPECT_EQ(cage.sideCount(face), 4); });
}

TEST_F(BodyEdits, ACreaseThatEndsInARowOfEdgesDoesntGrow) {
    const struct {
        int32_t from, to;  // rows between which the second column of edges is creased
        int sharpSides;
    } cases[] = {{0, 1, 0}, {1, 3, 2}, {0, 2, 2}};
    // Two edges of the column join where vertex 5 goes, and the new one is sharp only if both
    // were. In the first case just the lower was, so none is left. In the second the edge from 9
    // to 13 stays sharp, in the third the joined one does.
    for (const auto& [from, to, sharpSides] : cases) {
        Subdiv::Cage cage = cages::sheet(3, 3, flat);
        for (int32_t row = from; row < to; ++row)
            cages::crease(cage, 4 * row + 1, 4 * row + 5, qxDGD::kSharp);
        Subdiv* const body = make(cage);
        const SubdivParts gone{body->dagNode(), {}, {cage.find(4, 5), cage.find(5, 6), cage.find(6, 7)}, {}};
        edit([&] { EXPECT_EQ(deleteSubdivParts({&gone, 1}).message, ""); });
        check(body);
        const Subdiv::Cage& now = body->getControlCage();
        int sharp = 0;
        // An edge between two faces is met from both, so one sharp edge counts as 2.
        now.eachFace([&](int32_t f) { now.eachSide(f, [&](int32_t e) { sharp += now.edge(e) > 0; }); });
        EXPECT_EQ(sharp, sharpSides) << from << ' ' << to;
    }
}

TEST_F(BodyEdits, ARingOfFacesCantBecomeOne) {
    // Around the middle one, which stays.
    Subdiv* body = make(cages::sheet(3, 3, flat));
    const auto& cage = body->getControlCage();
    std::vector<int32_t> edges;
    // These eight edges part the eight outer squares from each other. Without them the squares
    // would be one face with a hole in it.
    for (const auto& [a, b] : {std::pair{1, 5}, {2, 6}, {6, 7}, {10, 11}, {10, 14}, {9, 13}, {9, 8}, {5, 4}})
        edges.push_back(cage.find(a, b));
    edit([&] {
        const SubdivParts parts[] = {{body->dagNode(), {}, edges, {}}};
        EXPECT_EQ(deleteSubdivParts(parts).message, "Non manifold topology rejected.");
    });
    // A refused deletion must leave the cage as it was.
    EXPECT_EQ(cage.faceCount(), 9);
    check(body);
}

TEST_F(BodyEdits, RandomDeletionsComeBack) {
    std::mt19937 random(5);
    for (unsigned seed = 0; seed < 6; ++seed) {
        Subdiv* body = make(cages::random(seed, 7));
        std::vector<std::string> states = {dumpScene()};
        // A body whose last faces went is deleted, and there is nothing more to take from it.
        for (int step = 0; step < 12 && !DAG_is_deleted(body->dagNode()); ++step) {
            const auto& cage = body->getControlCage();
            SubdivParts parts{body->dagNode(), {}, {}, {}};
            for (int i = 0; i < 2; ++i) {
                // The numbers are drawn from the whole range, so some may fall into gaps or belong
                // together with others; deletion has to cope with both.
                parts.vertices.push_back(int32_t(random() % unsigned(cage.vertexEnd())));
                parts.edges.push_back(int32_t(random() % unsigned(cage.edgeEnd())));
                parts.faces.push_back(int32_t(random() % unsigned(cage.faceEnd())));
            }
            std::vector<Subdiv*> made;
            edit([&] { made = deleteSubdivParts({&parts, 1}).newBodies; });
            if (!DAG_is_deleted(body->dagNode())) made.push_back(body);
            // Pieces that came off are checked along with what is left of the body.
            for (const Subdiv* each : made) ASSERT_NO_FATAL_FAILURE(check(each)) << seed << ", step " << step;
            states.push_back(dumpScene());
        }
        // Starts at the state before the last: with three states it compares 1 and then 0, one
        // undo each.
        for (size_t i = states.size() - 1; i-- > 0;) {
            undo();
            ASSERT_EQ(dumpScene(), states[i]);
        }
        check(body);
        for (size_t i = 1; i < states.size(); ++i) redo();
        ASSERT_EQ(dumpScene(), states.back());
    }
}

TEST_F(BodyEdits, VerticesHaveAPlaceOnTheSurface) {
    // A box with a triangle cut off: the limit lies inside, and looks away from the middle.
    Subdiv::Cage cage = cages::box(2, 2, 2);
    cage.removeFace(0);
    cage.addFace(std::array{0, 2, 3}), cage.addFace(std::array{0, 3, 1});
    Subdiv* body = make(cage);
    edit([&] {
        DagTransform transform;
        transform.translation[0] = 10;
        DAG_transform_set(body->dagNode(), transform);
    });
    cage.eachVertex([&](int32_t v) {
        const auto place = body->getLimitSurface().limitPlace(v);
        ASSERT_TRUE(place);
        const qxLinear::Vector out = cage.vertex(v) - qxLinear::Point(1., 1., 1.);
        // The vector from the middle to a corner is about 1.73 long, so more than 1.5 means that
        // the normal points outward within about 30 degrees of it.
        EXPECT_GT(dot(out, place->normal), 1.5) << v;
        // The place is given in the world, and the limit points in the space of the cage, hence
        // the offset of 10.
        EXPECT_NEAR(
            (place->point - qxDGA::limitPoints(cage, std::array{v})[0] - qxLinear::Vector(10., 0., 0.))
                .length(),
            0, 1e-9);
    });
    EXPECT_FALSE(body->getLimitSurface().limitPlace(99));

    Dag_node* guest = nullptr;
    edit([&] {
        // A surface that lies below the body but is none of its patches.
        guest = DAG_new_surface_node(zq_copy(DAG_get_zq_surface(body->getFace(1)->node)));
        DAG_insert_below(body->dagNode(), guest);
    });
    edit([&] { moveForeignNodesToWorld(*body); });
    EXPECT_FALSE(DAG_get_parent(guest));
    // The guest leaves its parent but must not move in the world, so it takes the offset of the
    // body along.
    EXPECT_EQ(MO_true_global_affine(guest, true).translation()[0], 10);
    // This also counts the children of the body, so it would fail if the guest were still there.
    check(body);
}

TEST_F(BodyEdits, PartsStayInTheirSets) {
    Subdiv* body = make(cages::sheet(5, 2, flat));
    // Made outside of any edit, as are the entries below, so the undos don't touch the set itself.
    Set* set = ST_createSet(nullptr);
    const auto has = [&](const Subdiv* whose, int kind, int32_t number) {
        const CagePart part{kind, whose->dagNode(), number};
        return ST_itemInSet(set, kind, part.item(), part.body);
    };
    for (const int32_t face : {0, 4, 9})
        ST_addItem(set, ST_SUBDIV_FACE, CagePart{ST_SUBDIV_FACE, body->dagNode(), face}.item(),
                   body->dagNode());
    ST_addItem(set, ST_SUBDIV_VERTEX, CagePart{ST_SUBDIV_VERTEX, body->dagNode(), 17}.item(),
               body->dagNode());

    editCage(body, [](auto& cage) { cage.removeFace(0); });
    EXPECT_FALSE(has(body, ST_SUBDIV_FACE, 0));
    edit([&] { compressSubdiv(*body); });
    // Faces 4 and 9 have become 3 and 8. Vertex 17 keeps its number, as only a face was removed.
    EXPECT_TRUE(has(body, ST_SUBDIV_FACE, 3) && has(body, ST_SUBDIV_FACE, 8) &&
                has(body, ST_SUBDIV_VERTEX, 17));
    EXPECT_EQ(ST_memberCount(set), 3);
    undo(), undo();
    EXPECT_TRUE(has(body, ST_SUBDIV_FACE, 0) && has(body, ST_SUBDIV_FACE, 4) && has(body, ST_SUBDIV_FACE, 9));
    EXPECT_EQ(ST_memberCount(set), 4);
    redo(), redo();
    // The removed face leaves the set again, and the others aren't entered twice under their new
    // numbers.
    EXPECT_EQ(ST_memberCount(set), 3);
    undo(), undo();

    std::vector<Subdiv*> made;
    edit([&] {
        const SubdivParts parts[] = {{body->dagNode(), {}, {}, {2, 7}}};
        made = deleteSubdivParts(parts).newBodies;
    });
    ASSERT_EQ(made.size(), 1u);
    EXPECT_EQ(ST_partsInSet(set, made[0]->dagNode()).size(), 3u) << "two faces and a vertex have gone there";
    // Face 0 stayed with the old body, so the set still has four parts, now of two bodies.
    EXPECT_EQ(ST_memberCount(set), 4);
    undo();
    EXPECT_EQ(ST_partsInSet(set, body->dagNode()).size(), 4u);
}

}  // namespace
