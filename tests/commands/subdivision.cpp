// Commands on cages: vertices follow curves and surfaces, whatever else happens to the body.
#include "../bodies/bodies.h"
#include "application/change.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
#include "commands/subdiv/align.h"
#include "commands/subdiv/crease.h"
#include "commands/subdiv/symmetry.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/spline_edits.h"

namespace {

using qxLinear::Point;

class CageCommands : public Bodies {
 protected:
    void SetUp() override {
        Bodies::SetUp();
        body = make(cages::sheet(4, 4, [](int, int) { return 0.0; }));
    }
    template <class Kind>
    static Kind& install(std::unique_ptr<Kind> made) {
        Kind& command = *made;
        edit([&] {
            MO_Command* record = MO_cmd_add(Kind::kNumber, std::move(made));
            EXPECT_TRUE(MO_cmd_install(record));
            EXPECT_EQ(MO_cmd_execute(record), 0);
            MSG_send_update();
        });
        return command;
    }
    Dag_node* line(const Point& from, const Point& to) {
        Dag_node* node = nullptr;
        edit([&] {
            node = DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()));
            DAG_insert_beside(VO_getWorld(), node);
        });
        return node;
    }
    AlignCageToCurve& alignTo(
        Dag_node* curve, std::vector<int32_t> vertices,
        const std::function<void(AlignCageToCurve&)>& set = [](auto&) {}) {
        auto align = std::make_unique<AlignCageToCurve>();
        align->parts.value = {body->dagNode(), std::move(vertices), {}, {}};
        align->curve.emplace_back(MoContact(DagNodeInstance(curve)));
        set(*align);
        return install(std::move(align));
    }
    static int commandCount() {
        int count = 0;
        for ([[maybe_unused]] const MO_Command* each : MO_commands()) ++count;
        return count;
    }
    static void move(Dag_node* node, double x, double y, double z) {
        edit([&] {
            DagTransform transform;
            transform.translation[0] = x, transform.translation[1] = y, transform.translation[2] = z;
            DAG_transform_set(node, transform);
            MSG_send_dag_modified(node);
            MSG_send_update();
        });
    }
    Point at(int32_t v) const {
        return body->getControlCage().vertex(v) * MO_true_global_affine(body->dagNode(), true);
    }
    static void expectNear(const Point& a, const Point& b) {
        EXPECT_LT((a - b).length(), 1e-9) << a[0] << ' ' << a[1] << ' ' << a[2];
    }
    Subdiv* body = nullptr;
};

TEST_F(CageCommands, VerticesFollowACurve) {
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    alignTo(curve, {6, 7});
    expectNear(at(6), {1., 0., 1.});
    expectNear(at(7), {2., 0., 1.});
    check(body);
    move(curve, 0, 0, 2);
    expectNear(at(6), {1., 0., 3.});
    check(body);
    // The body moves, and what is aligned stays on the curve.
    move(body->dagNode(), 0.5, 0, 0);
    expectNear(at(6), {1.5, 0., 3.});
    // Edits of the cage are new places to start from, for the vertices that they move.
    editCage(body, [](auto& cage) { cage.editVertex(7)[0] = 3; });
    expectNear(at(6), {1.5, 0., 3.});
    expectNear(at(7), {3.5, 0., 3.});
    check(body);
    for (int i = 0; i < 3; ++i) undo();
    expectNear(at(6), {1., 0., 1.});
    expectNear(at(7), {2., 0., 1.});
    check(body);
    for (int i = 0; i < 3; ++i) redo();
    expectNear(at(7), {3.5, 0., 3.});
    check(body);
}

TEST_F(CageCommands, VerticesSpreadAlongACurve) {
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    AlignCageToCurve& align = alignTo(curve, {8, 7, 6}, [](AlignCageToCurve& a) {
        a.mode = AlignCageToCurve::Mode::Spread;
        a.spacing = AlignCageToCurve::Spacing::Length;
        a.to = 0.5;
    });
    // They were picked against the curve's direction.
    expectNear(at(6), {0., 0., 1.});
    expectNear(at(7), {2.5, 0., 1.});
    expectNear(at(8), {5., 0., 1.});
    edit([&] {
        change(&align, &AlignCageToCurve::to, 1.);
        MSG_send_update();
    });
    expectNear(at(8), {10., 0., 1.});
    undo();
    expectNear(at(8), {5., 0., 1.});
}

TEST_F(CageCommands, TheLimitSurfaceReachesTheCurve) {
    Dag_node* curve = line({0., 2., 1.}, {10., 2., 1.});
    alignTo(curve, {11, 12, 13}, [](AlignCageToCurve& a) { a.movesLimit = true; });
    const zq_surface& patch = *DAG_get_zq_surface(body->getFace(9)->node);  // from vertex 11 on
    EXPECT_NEAR(patch.cvs[2], 1, 1e-10);
    EXPECT_GT(at(12)[2], 1.05);
    check(body);
}

TEST_F(CageCommands, VerticesFollowASurface) {
    Dag_node* ground = nullptr;
    edit([&] {
        const double corners[] = {-1, -1, -2, 9, -1, -2, -1, 9, 8, 9, 9, 8}, knots[] = {0, 1};
        ground = DAG_new_surface_node(
            zq_srf_from_array(3, 0, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN, corners, knots, knots));
        DAG_insert_beside(VO_getWorld(), ground);
    });
    auto align = std::make_unique<AlignCageToSurface>();
    align->parts.value = {body->dagNode(), {0, 12}, {}, {}};
    align->surface.value = DagNodeInstance(ground);
    align->direction = AlignCageToSurface::Direction::Z;
    AlignCageToSurface& command = install(std::move(align));
    // The surface rises by 1 for each 1 along y. One lay in front of it, the other one behind.
    expectNear(at(0), {0., 0., -1.});
    expectNear(at(12), {2., 2., 1.});
    edit([&] {
        change(&command, &AlignCageToSurface::direction, AlignCageToSurface::Direction::Closest);
        MSG_send_update();
    });
    expectNear(at(0), {0., 0.5, -0.5});
    // What misses the surface stays where it started.
    edit([&] {
        change(&command, &AlignCageToSurface::direction, AlignCageToSurface::Direction::X);
        MSG_send_update();
    });
    expectNear(at(0), {0., 0., 0.});
    check(body);
}

TEST_F(CageCommands, CommandsGoWithTheirVertices) {
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    alignTo(curve, {3, 4, 9});
    // The body comes apart, and the vertices lie in what comes off.
    edit([&] {
        const SubdivParts parts[] = {{body->dagNode(), {}, {}, {1, 5, 9, 13}}};
        Subdiv* made = deleteSubdivParts(parts).newBodies.at(0);
        EXPECT_EQ(made->getControlCage().faceCount(), 8);
        MSG_send_update();
    });
    Subdiv* other = Subdiv::get(body->dagNode()->next);
    move(curve, 0, 0, 1);
    const auto raised = [](const Subdiv* of) {
        int count = 0;
        of->getControlCage().eachVertex([&](int32_t v) { count += of->getControlCage().vertex(v)[2] > 1.5; });
        return count;
    };
    EXPECT_EQ(raised(other), 3);
    EXPECT_EQ(raised(body), 0);
    check(other);
    undo();
    undo();
    check(body);
    move(curve, 0, 0, 1);
    EXPECT_EQ(raised(body), 3);
    // A body takes its commands along, and an undo brings both back.
    edit([&] { DAG_delete_node(body->dagNode()); });
    EXPECT_EQ(commandCount(), 0);
    undo();
    EXPECT_EQ(commandCount(), 1);
    move(curve, 0, 0, 2);
    check(body);
}

TEST_F(CageCommands, TwoAtOneVertexComeToAnEnd) {
    alignTo(line({0., 0., 1.}, {10., 0., 1.}), {6});
    Dag_node* second = line({0., 0., 3.}, {0., 10., 3.});
    alignTo(second, {6, 7});
    expectNear(at(6), {0., 0., 3.});
    move(second, 0, 0, 1);
    EXPECT_NEAR(at(7)[2], 4, 1e-9);
    check(body);
}

/// A sheet with a ridge along the vertices 36 to 44, creased from the `from`-th of them to the `to`-th.
Subdiv::Cage ridge(int32_t from, int32_t to) {
    Subdiv::Cage cage = cages::sheet(8, 8, [](int32_t, int32_t y) { return -0.4 * std::abs(y - 4); });
    for (int32_t v = 36 + from; v < 36 + to; ++v) cages::crease(cage, v, v + 1, qxDGD::kSharp);
    return cage;
}

class Creases : public CageCommands {
 protected:
    ModifyCrease& modify(int32_t picked, double second, int32_t taper = 3) {
        auto made = std::make_unique<ModifyCrease>();
        const auto& cage = body->getControlCage();
        made->parts.value = {body->dagNode(), {}, {cage.find(picked, picked + 1)}, {}};
        made->second = second;
        made->taper = taper;
        return install(std::move(made));
    }
    /// On the crease, where a vertex lies.
    double height(int32_t v) const { return qxDGA::limitPoints(body->getControlCage(), std::array{v})[0][2]; }
    /// The widest gap along all inner edges.
    double gap() const {
        const auto& cage = body->getControlCage();
        double worst = 0;
        for (int32_t e = 0; e < cage.edgeEnd(); ++e) {
            if (!cage.hasEdge(e) || cage.twin(e) == qxGeom::kNone) continue;
            for (const double t : {0.0, 0.2, 0.5, 0.9})
                worst = std::max(worst, (onEdge(e, t) - onEdge(cage.twin(e), 1 - t)).length());
        }
        return worst;
    }
    Point onEdge(int32_t e, double t) const {
        const auto& cage = body->getControlCage();
        const int32_t f = cage.faceOf(e);
        const auto corners = cage.corners(f);
        const auto corner = int(std::ranges::find(corners, cage.from(e)) - corners.begin());
        const double u[] = {t, 1, 1 - t, 0}, v[] = {0, t, 1, 1 - t};
        Point point;
        zq_eval_srf_0(u[corner], v[corner], DAG_get_zq_surface(body->getFace(f)->node), point.data());
        return point;
    }
};

TEST_F(Creases, GetSofterWhileTheCageStays) {
    body = make(ridge(0, 8));
    const double sharp = height(40);
    ModifyCrease& command = modify(40, 0.5);
    const double half = height(40);
    check(body);
    EXPECT_LT(gap(), 1e-14);
    edit([&] {
        change(&command, &ModifyCrease::second, 0.);
        MSG_send_update();
    });
    const double smooth = height(40);
    EXPECT_NEAR(half, (sharp + smooth) / 2, 1e-7);
    EXPECT_EQ(body->getControlCage().vertex(40)[2], 0);
    EXPECT_EQ(body->getControlCage().edge(body->getControlCage().find(40, 41)), qxDGD::kSharp);
    // The crease goes on as its vertices do, and without the command it is what the cage says.
    editCage(body, [](auto& cage) { cage.editVertex(41)[2] += 0.5; });
    check(body);
    EXPECT_LT(gap(), 1e-14);
    undo();
    edit([&] {
        MO_cmd_delete(command.command());
        MSG_send_update();
    });
    EXPECT_EQ(height(40), sharp);
    check(body);
    undo();
    EXPECT_EQ(height(40), smooth);
    undo();
    EXPECT_EQ(height(40), half);
    check(body);
}

TEST_F(Creases, FadeOutAtTheirEnds) {
    for (const int32_t taper : {1, 2, 3}) {
        body = make(ridge(2, 7));
        modify(40, 1, taper);
        EXPECT_LT(gap(), 1e-14) << taper;
        check(body);
        // What a vertex has of the crease: nothing at its ends, all of it so many edges further on.
        const auto share = [&](int i) { return std::clamp(std::min(i, 5 - i) / double(taper), 0.0, 1.0); };
        const auto flat = cages::sheet(8, 8, [](int32_t, int32_t y) { return -0.4 * std::abs(y - 4); });
        const double smooth = qxDGA::limitPoints(flat, std::array{40})[0][2];
        for (int i = 0; i <= 5; ++i) {
            const double around =
                (share(i - 1) + 4 * share(i) + share(i + 1)) / 6;  // as cubic splines have it
            EXPECT_NEAR(height(38 + i), smooth * (1 - around), 1e-7) << taper << ' ' << i;
        }
    }
}

TEST_F(Creases, ThatCantChangeStayAsTheyAre) {
    // Crossed by another one, and beside a triangle.
    for (const bool isCrossed : {true, false}) {
        Subdiv::Cage cage = ridge(0, 8);
        if (isCrossed) {
            cages::crease(cage, 40, 49, qxDGD::kSharp);
        } else {
            const auto corners = cage.corners(35);
            cage.removeFace(35);
            cage.addFace(std::array{corners[0], corners[1], corners[2]});
            cage.addFace(std::array{corners[0], corners[2], corners[3]});
        }
        body = make(cage);
        auto made = std::make_unique<ModifyCrease>();
        made->parts.value = {body->dagNode(), {}, {cage.find(40, 41), 99999, -1}, {}};
        made->second = 0;
        edit([&] {
            MO_Command* record = MO_cmd_add(ModifyCrease::kNumber, std::move(made));
            MO_cmd_install(record);
            EXPECT_NE(MO_cmd_execute(record), 0);
            MSG_send_update();
        });
        EXPECT_TRUE(body->getControlCage().edge(cage.find(40, 41)) == cage.edge(cage.find(40, 41)));
        check(body);
    }
}

TEST_F(CageCommands, SymmetricCagesStaySymmetric) {
    auto made = std::make_unique<MirrorCage>();
    made->parts.value.body = body->dagNode();
    made->layers = {{{2., 2., 0.}, {1., 0., 0.}}, {{2., 2., 0.}, {0., -2., 0.}}};
    install(std::move(made));
    editCage(body, [](auto& cage) { cage.editVertex(0) = {-1., -2., 3.}; });
    expectNear(at(4), {5., -2., 3.});
    expectNear(at(20), {-1., 6., 3.});
    expectNear(at(24), {5., 6., 3.});
    check(body);
    // On a plane, in the middle, and two at a time.
    editCage(body, [](auto& cage) {
        cage.editVertex(7) = {2.5, 0.5, 1.};
        cage.editVertex(12) = {3., 3., 2.};
        cage.editVertex(6)[2] = cage.editVertex(8)[2] = -1;
        cages::crease(cage, 5, 6, 2);
    });
    expectNear(at(7), {2., 0.5, 1.});
    expectNear(at(17), {2., 3.5, 1.});
    expectNear(at(12), {2., 2., 2.});
    expectNear(at(16), {1., 3., -1.});
    const auto& cage = body->getControlCage();
    for (const auto& [a, b] : {std::pair(8, 9), {15, 16}, {18, 19}, {19, 18}})
        EXPECT_EQ(cage.edge(cage.find(a, b)), 2) << a;
    check(body);
    undo(), undo();
    EXPECT_EQ(at(24)[2], 0);
    redo();
    expectNear(at(24), {5., 6., 3.});
    editCage(body, [](auto& c) { c.editVertex(24) = {4., 4., 0.}; });
    expectNear(at(0), {0., 0., 0.});

    // Faces that go on all sides leave it symmetric, one alone doesn't.
    editCage(body, [](auto& c) { c.removeFace(0), c.removeFace(3), c.removeFace(12), c.removeFace(15); });
    EXPECT_EQ(commandCount(), 1);
    editCage(body, [](auto& c) { c.editVertex(6)[2] = 4; });
    EXPECT_EQ(at(18)[2], 4);
    editCage(body, [](auto& c) { c.removeFace(1); });
    EXPECT_EQ(commandCount(), 0);
    editCage(body, [](auto& c) { c.editVertex(6)[2] = 5; });
    EXPECT_EQ(at(18)[2], 4);
    undo(), undo();
    EXPECT_EQ(commandCount(), 1);
    editCage(body, [](auto& c) { c.editVertex(6)[2] = 5; });
    EXPECT_EQ(at(18)[2], 5);
    check(body);
}

TEST_F(CageCommands, TurnedCagesStaySo) {
    auto made = std::make_unique<TurnCage>();
    made->parts.value.body = body->dagNode();
    made->layers = {{{2., 2., 7.}, {0., 0., 1.}, 4}};
    install(std::move(made));
    editCage(body, [](auto& cage) { cage.editVertex(1)[2] = 1, cage.editVertex(12)[0] = 3; });
    for (const int32_t v : {9, 23, 15}) EXPECT_EQ(at(v)[2], 1) << v;
    EXPECT_EQ(at(3)[2], 0);
    expectNear(at(12), {2., 2., 0.});
}

TEST_F(CageCommands, WhatIsAlignedHasItsImageAligned) {
    auto made = std::make_unique<MirrorCage>();
    made->parts.value.body = body->dagNode();
    made->layers = {{{2., 2., 0.}, {1., 0., 0.}}};
    install(std::move(made));
    Dag_node* curve = line({0., 0., 1.}, {10., 0., 1.});
    alignTo(curve, {6});
    expectNear(at(6), {1., 0., 1.});
    expectNear(at(8), {3., 0., 1.});
    move(curve, 0, 0, 2);
    expectNear(at(8), {3., 0., 3.});
    check(body);
}

}  // namespace
