// Shapes that keep to others while both are edited.
#include "commands/editors/align.h"

#include <cmath>
#include <optional>

#include "../scene/scene.h"
#include "animation/clusters/clusters.h"
#include "application/change.h"
#include "commands/commands.h"
#include "commands/editors/align_pair.h"
#include "commands/editors/object_symmetric.h"
#include "commands/editors/symmetric_align.h"
#include "commands/history.h"
#include "commands/surfaces/project.h"
#include "display/entities/displayables.h"
#include "display/entities/vectors.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/described/attribute_edits.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class Alignments : public Scene {
 protected:
    static Dag_node* add(zq_surface* surface) {
        Dag_node* node = DAG_new_surface_node(surface, "sheet");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static Dag_node* line(std::array<double, 3> from, std::array<double, 3> to) {
        zq_spline* spline = zq_bs_line_t2pt(0, 1, from.data(), to.data());
        zq_set_deg_bs(spline, 3);
        Dag_node* node = DAG_new_spline_node(spline, "curve");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    /// x from 0 to 10, y from one value to another, with a wave.
    static Dag_node* sheet(double from, double to, double wave, int degree = 5) {
        zq_surface* s = zq_bld_srf_Bez(3, degree, degree, 0);
        for (int j = 0; j <= degree; ++j)
            for (int i = 0; i <= degree; ++i) {
                double* P = s->cv(i, j);
                P[0] = 10. * i / degree, P[1] = std::lerp(from, to, double(j) / degree);
                P[2] = wave * std::sin(0.7 * P[0] + 0.3 * P[1]);
            }
        return add(s);
    }
    static MoContact edge(Dag_node* node, bool atEnd) {
        const auto& v = DAG_get_zq_surface(node)->v;
        return MoContact(DagNodeInstance(node), MO_CmdContact::AtV, atEnd ? v.end() : v.start());
    }
    static Align& install(std::unique_ptr<Align> made) {
        Align& align = *made;
        EXPECT_TRUE(MO_cmd_install(MO_cmd_add(Align::kNumber, std::move(made))));
        return align;
    }
    /// The slave's edge at the start of v keeps to the master's at its end.
    static Align& joined(Dag_node* slave, Dag_node* master, JointOrder order) {
        auto made = std::make_unique<Align>();
        EXPECT_EQ(made->setSlave(DagNodeInstance(slave), 0), 0);
        EXPECT_TRUE(made->setMasters(0, {edge(master, true)}));
        made->sides[0].order = order;
        Align& align = install(std::move(made));
        EXPECT_EQ(MO_cmd_execute(align.command()), 0);
        return align;
    }
    static JointDeviation between(Dag_node* slave, Dag_node* master) {
        const auto own = MO_copy_world_surface(slave), other = MO_copy_world_surface(master);
        return measureJoint(*own, {true, false}, jointOnEdge(*other, {true, true}));
    }
    static void expectJoined(Dag_node* slave, Dag_node* master, JointOrder order) {
        const JointDeviation left = between(slave, master);
        EXPECT_LT(left.gap, 1e-3);
        const int k = static_cast<int>(order);
        EXPECT_TRUE(k < 1 || left.angle < 2e-3) << left.angle;
        EXPECT_TRUE(k < 2 || left.curvature < 0.02) << left.curvature;
        EXPECT_TRUE(k < 3 || left.change < 0.1) << left.change;
    }
    static void lift(Dag_node* node, double z) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[2] = z;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    static void moveVertex(Dag_node* node, int i, int j, double up) {
        zq_surface* shape = zq_srf_copy(DAG_get_zq_surface(node));
        shape->cv(i, j)[2] += up * shape->weight(i, j);
        DAG_replace_zq_surface(node, shape);
        MSG_send_update();
    }
    static void setOrder(Align& align, JointOrder order) { align.sides[0].order = order; }
    static void setOrder(AlignPair& pair, JointOrder order) {
        pair.tangent = order >= JointOrder::Tangent ? ALIGN_FIRST : ALIGN_NONE;
        pair.curvature = order >= JointOrder::Curvature ? ALIGN_FIRST : ALIGN_NONE;
    }
    static double height(Dag_node* node, int i, int j) {
        const zq_surface& s = *DAG_get_zq_surface(node);
        return s.cv(i, j)[2] / s.weight(i, j);
    }
};

}  // namespace

TEST_F(Alignments, HoldWhenEitherIsEdited) {
    for (const JointOrder order :
         {JointOrder::Position, JointOrder::Tangent, JointOrder::Curvature, JointOrder::Change}) {
        SCOPED_TRACE(static_cast<int>(order));
        const int rows = static_cast<int>(order) + 1;
        Dag_node *slave = sheet(0.5, 8, 0), *master = sheet(-8, 0, 0.6);
        const auto before = DAG_get_zq_surface(slave)->cvs;
        const Align& align = joined(slave, master, order);
        expectJoined(slave, master, order);
        const auto& after = DAG_get_zq_surface(slave)->cvs;
        const ptrdiff_t joinedNumbers = rows * 6 * DAG_get_zq_surface(slave)->stride();
        EXPECT_TRUE(std::equal(after.begin() + joinedNumbers, after.end(), before.begin() + joinedNumbers))
            << "free rows keep their bits";

        lift(master, 1);
        expectJoined(slave, master, order);
        lift(slave, 2);
        expectJoined(slave, master, order);

        moveVertex(slave, 3, 5, 0.7);
        expectJoined(slave, master, order);
        EXPECT_NEAR(height(slave, 3, 5), 0.7, 1e-12) << "a free vertex stays where it was put";
        moveVertex(slave, 2, 0, 3);  // the edge isn't the user's
        expectJoined(slave, master, order);
        if (order == JointOrder::Position) continue;

        const double leg = align.leg(0, 1, true);
        zq_surface* pulled = zq_srf_copy(DAG_get_zq_surface(slave));
        for (int c = 0; c < 3; ++c) pulled->cv(5, 1)[c] += 0.5 * (pulled->cv(5, 1)[c] - pulled->cv(5, 0)[c]);
        DAG_replace_zq_surface(slave, pulled);
        MSG_send_update();
        expectJoined(slave, master, order);
        EXPECT_NEAR(align.leg(0, 1, true), 1.5 * leg, 0.01 * leg) << "legs are";
    }
}

/// Whoever turns a surface round means its normals, not its joints.
TEST_F(Alignments, KeepTheirEdgeWhateverItIsCalled) {
    for (const UvChange change : {UvChange::ReverseV, UvChange::ReverseU, UvChange::Swap}) {
        SCOPED_TRACE(static_cast<int>(change));
        Dag_node *slave = sheet(0.5, 8, 0), *master = sheet(-8, 0, 0.6);
        Align& align = joined(slave, master, JointOrder::Tangent);
        const ZqOwned<zq_surface> before(zq_srf_copy(DAG_get_zq_surface(slave)));
        const auto expectSame = [&](bool isTurned) {
            ZqOwned<zq_surface> now(zq_srf_copy(DAG_get_zq_surface(slave)));
            if (isTurned) MO_turn_surface(now.get(), change);
            for (size_t i = 0; i < before->cvs.size(); ++i) ASSERT_NEAR(now->cvs[i], before->cvs[i], 1e-9);
        };
        edit([&] { ASSERT_TRUE(mo_srf_node_reverse_dir(slave, change)); });
        MSG_send_update();
        expectSame(true);
        const int boundary = align.sides[0].boundary;
        undo();
        MSG_send_update();
        expectSame(false);
        EXPECT_EQ(align.sides[0].boundary, 0);
        redo();
        MSG_send_update();
        expectSame(true);
        EXPECT_EQ(align.sides[0].boundary, boundary);
        lift(master, 1);
        lift(master, 0);
        EXPECT_EQ(align.command()->status, 0);
        expectSame(true);
    }
}

TEST_F(Alignments, TellWhereTheSlaveCantFollow) {
    Dag_node *slave = sheet(0.5, 8, 0, 3), *wavy = sheet(-8, 0, 4, 9), *flat = sheet(-8, 0, 0);
    const auto before = DAG_get_zq_surface(slave)->cvs;
    auto made = std::make_unique<Align>();
    made->setSlave(DagNodeInstance(slave), 0), made->setMasters(0, {edge(wavy, true)});
    Align& align = install(std::move(made));
    edit([&] { EXPECT_EQ(MO_cmd_execute(align.command()), StaysOff); });
    const auto near = DAG_get_zq_surface(slave)->cvs;
    EXPECT_GT(between(slave, wavy).gap, align.tolerances.gap);
    EXPECT_NEAR(align.left[0], between(slave, wavy).gap, 1e-3);
    EXPECT_NE(near, before) << "it goes as near as it can";
    undo();
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, before);
    redo();
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, near);
    EXPECT_EQ(align.command()->status, StaysOff);

    lift(wavy, 2);
    EXPECT_EQ(align.command()->status, StaysOff);
    EXPECT_NEAR(height(slave, 1, 0), near[DAG_get_zq_surface(slave)->stride() + 2] + 2, 1e-6) << "it follows";
    const auto replaceMaster = [&](Dag_node* by) {
        const MoContact former = *align.sides[0].masters[0];
        EXPECT_TRUE(MO_cmd_replace(align.command(), CommandThing(former), CommandThing(edge(by, true))));
        MSG_send_update();
    };
    replaceMaster(flat);
    EXPECT_EQ(align.command()->status, Done);
    expectJoined(slave, flat, JointOrder::Position);
    replaceMaster(wavy);
    EXPECT_EQ(align.command()->status, StaysOff);

    AlignStructure structure = align.structure;
    structure.isFixed = false;
    change(&align, &Align::structure, structure);
    MSG_send_update();
    EXPECT_EQ(align.command()->status, Done) << "knots let it follow";
    expectJoined(slave, wavy, JointOrder::Position);
}

TEST_F(Alignments, AreUndone) {
    Dag_node *slave = sheet(0.5, 8, 0), *master = sheet(-8, 0, 0.6);
    const auto before = DAG_get_zq_surface(slave)->cvs;
    Align& align = joined(slave, master, JointOrder::Tangent);
    edit([&] { EXPECT_EQ(MO_cmd_undo(align.command()), 0); });
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, before);
    lift(master, 1);
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, before) << "it has ended";
    undo();
    lift(master, 0);
    expectJoined(slave, master, JointOrder::Tangent);
}

/// A cubic can't have both curvatures. Then it has no corner at either end, and the status tells.
TEST_F(Alignments, CurvesShareOutTheirRows) {
    for (const double rise : {0., 5.})
        for (const bool isFixed : {false, true}) {
            Dag_node* const ends[] = {line({-5, 0, 0}, {0, 0, 0}), line({10, rise, 0}, {15, rise, 0})};
            Dag_node* const slave = line({1, 1, 0}, {9, 4, 0});
            auto made = std::make_unique<Align>();
            for (const int end : {0, 1}) {
                made->setSlave(DagNodeInstance(slave), end);
                made->setMasters(end, {MoContact(DagNodeInstance(ends[end]))});
                made->sides[end].order = JointOrder::Change;
            }
            made->structure.isFixed = isFixed;
            EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), rise == 0 ? Done : StaysOff);
            for (const int end : {0, 1}) {
                double P[4], way[4];
                zq_eval_bs_1(end, DAG_get_zq_spline(slave), P, way);
                EXPECT_NEAR(std::hypot(P[0] - 10 * end, P[1] - rise * end), 0, 1e-9);
                EXPECT_NEAR(std::atan2(way[1], way[0]), 0, 1e-9);
            }
        }
}

TEST_F(Alignments, GiveBackWhatFewerVerticesHadTaken) {
    Dag_node *slave = sheet(0.5, 8, 1.5), *master = sheet(-8, 0, 0);
    Align& align = joined(slave, master, JointOrder::Position);
    const auto before = DAG_get_zq_surface(slave)->cvs;
    for (const int degree : {2, 3, 5}) {
        AlignStructure structure = align.structure;
        structure.degreeU = structure.degreeV = degree;
        change(&align, &Align::structure, structure);
        MSG_send_update();
        EXPECT_EQ(DAG_get_zq_surface(slave)->v.degree, degree);
    }
    for (size_t i = 0; i < before.size(); ++i)
        ASSERT_NEAR(DAG_get_zq_surface(slave)->cvs[i], before[i], 1e-9);
}

/// Both feet of an arch stand on one ground.
TEST_F(Alignments, CheckpointsKeepEachSideOnItsOwnCurve) {
    const double corners[][3] = {{-20, -30, 0}, {30, -30, 0}, {-20, 30, 0}};
    Dag_node* const ground = add(zq_srf_pln(corners[0], corners[1], corners[2]));
    zq_surface* arch = zq_bld_srf_Bez(3, 3, 3, 0);
    for (int j = 0; j < 4; ++j)
        for (int i = 0; i < 4; ++i) {
            double* P = arch->cv(i, j);
            P[0] = 3 * i, P[1] = -15 + 10 * j, P[2] = j % 3 ? 20 : 2;
        }
    Dag_node* const slave = add(arch);
    auto made = std::make_unique<Align>();
    for (const int side : {0, 1}) {
        made->setSlave(DagNodeInstance(slave), 2 * side);
        made->setMasters(side, {edge(ground, true)});
        made->setDirection(side, AlignSide::Way::Projected, {});
    }
    Align& align = install(std::move(made));
    ASSERT_EQ(MO_cmd_execute(align.command()), 0);
    const auto expectStanding = [&] {
        EXPECT_EQ(align.command()->status, 0);
        for (const double v : {0., 1.})
            for (const double u : {0., 0.5, 1.}) {
                double P[4];
                zq_eval_srf_0(u, v, DAG_get_zq_surface(slave), P);
                EXPECT_NEAR(P[2], 0, 1e-3);
                EXPECT_NEAR(P[1], -15 + 30 * v, 1e-3);
            }
    };
    expectStanding();
    edit([&] { align.makeCheckpoint(); });
    MSG_send_update();
    expectStanding();
    EXPECT_TRUE(align.sides[0].drawn.empty());
    edit([&] { EXPECT_TRUE(align.restoreCheckpoint()); });
    MSG_send_update();
    expectStanding();
    int drawn = 0;
    for (const auto* curve = DAG_get_curves_on_surface(ground); curve; curve = curve->next) ++drawn;
    EXPECT_EQ(drawn, 2);
}

TEST_F(Alignments, ShareOutTheRowsOfTheirSlave) {
    Dag_node *slave = sheet(0.5, 8, 0, 3), *low = sheet(-8, 0, 0.6), *high = sheet(9, 15, 0.3);
    auto made = std::make_unique<Align>();
    EXPECT_EQ(made->setSlave(DagNodeInstance(slave), 0), 0);
    EXPECT_EQ(made->setSlave(DagNodeInstance(slave), 2), 1);
    EXPECT_EQ(made->setSlave(DagNodeInstance(slave), 0), 0) << "it is there already";
    EXPECT_EQ(made->setSlave(DagNodeInstance(slave), 1), -1) << "both sides are taken";
    EXPECT_EQ(made->setSlave(DagNodeInstance(low), 0), -1);
    EXPECT_FALSE(made->setMasters(0, {edge(slave, true)})) << "nobody is his own master";
    EXPECT_TRUE(made->setMasters(0, {edge(low, true)}));
    EXPECT_TRUE(made->setMasters(1, {edge(high, false)}));
    for (AlignSide& side : made->sides) side.order = JointOrder::Change;
    for (const JointOrder order : made->orders()) EXPECT_EQ(order, JointOrder::Tangent);
    made->sides[0].order = made->sides[1].order = JointOrder::Tangent;
    Align& align = install(std::move(made));
    EXPECT_EQ(MO_cmd_execute(align.command()), StaysOff);
    const auto own = MO_copy_world_surface(slave), other = MO_copy_world_surface(high);
    EXPECT_LT(between(slave, low).angle, 0.01) << "as near as a cubic without knots comes";
    EXPECT_LT(measureJoint(*own, {true, true}, jointOnEdge(*other, {true, false})).angle, 0.01);
    EXPECT_EQ(DAG_get_zq_surface(slave)->v.cvCount(), 4);

    align.setCalmRows(0, 3);
    EXPECT_EQ(align.sides[0].calmRows, 0) << "both joints need all four rows";
    align.setOrder(1, JointOrder::Position);
    align.setCalmRows(0, 3);
    EXPECT_EQ(align.sides[0].calmRows, 1);
    align.setOrder(1, JointOrder::Tangent);
    EXPECT_EQ(align.sides[0].calmRows, 0);

    // Calm rows that no longer fit
    const auto shape = DAG_get_zq_surface(slave)->cvs;
    align.sides[0].calmRows = 2;
    EXPECT_EQ(MO_cmd_execute(align.command()), TooFewRowsForTwo);
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, shape);
}

TEST_F(Alignments, CalmRowsLeaveTheOppositeEdgeWhereItIs) {
    struct Case {
        JointOrder order;
        int degree, calmRows;
        bool isFixed = true;
    };
    for (const Case& each : {Case{JointOrder::Position, 2, 2}, Case{JointOrder::Position, 2, 2, false},
                             Case{JointOrder::Tangent, 3, 2}, Case{JointOrder::Curvature, 4, 2, false},
                             Case{JointOrder::Curvature, 6, 2}}) {
        SCOPED_TRACE(testing::Message() << static_cast<int>(each.order) << each.degree << each.isFixed);
        Dag_node *slave = sheet(0.5, 8, 0.3, each.degree), *master = sheet(-8, 0, 0);
        const ZqOwned<zq_surface> before(zq_srf_copy(DAG_get_zq_surface(slave)));
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(slave), 0), made->setMasters(0, {edge(master, true)});
        made->structure.isFixed = each.isFixed;
        made->setOrder(0, each.order), made->setCalmRows(0, each.calmRows);
        EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), Done);
        expectJoined(slave, master, each.order);
        for (const double u : {0., 0.4, 1.}) {
            const zq_surface& now = *DAG_get_zq_surface(slave);
            EXPECT_LT(distance(nurbs::pointAt(now, u, 1), nurbs::pointAt(*before, u, 1)), 1e-9);
        }
        moveVertex(slave, 1, each.degree, 0.7);
        EXPECT_NEAR(height(slave, 1, each.degree), before->cv(1, each.degree)[2] + 0.7, 1e-9);
    }
}

/// One edge is joined today, and the opposite one tomorrow.
TEST_F(Alignments, LeaveElderJointsTheirRows) {
    struct Case {
        int degree;
        bool isFixed;
        JointOrder second;  ///< that is left for it
    };
    for (const Case& each : {Case{3, true, JointOrder::Position}, Case{4, true, JointOrder::Tangent},
                             Case{5, true, JointOrder::Curvature}, Case{3, false, JointOrder::Curvature}}) {
        SCOPED_TRACE(testing::Message() << each.degree << each.isFixed);
        Dag_node *slave = sheet(0.5, 8, 0, each.degree), *low = sheet(-8, 0, 0.2, 3),
                 *high = sheet(9, 15, 0.1, 3);
        joined(slave, low, JointOrder::Curvature);
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(slave), 2), made->setMasters(0, {edge(high, false)});
        made->sides[0].order = JointOrder::Curvature, made->structure.isFixed = each.isFixed;
        Align& second = install(std::move(made));
        EXPECT_EQ(MO_cmd_execute(second.command()), each.second < JointOrder::Curvature ? StaysOff : Done);
        EXPECT_EQ(second.orders()[0], each.second);
        for (const double z : {0., 1.}) {
            lift(low, z);
            expectJoined(slave, low, JointOrder::Curvature);
            const auto own = MO_copy_world_surface(slave), other = MO_copy_world_surface(high);
            const JointDeviation left = measureJoint(*own, {true, true}, jointOnEdge(*other, {true, false}));
            EXPECT_LT(left.gap, 1e-3);
            EXPECT_TRUE(each.second < JointOrder::Tangent || left.angle < 2e-3) << left.angle;
            EXPECT_TRUE(each.second < JointOrder::Curvature || left.curvature < 0.02) << left.curvature;
        }
    }
}

/// Half a bonnet has few rows, and both its edges are joined.
TEST_F(Alignments, LeaveTheMiddleSmooth) {
    const double origin[] = {0, 0, 0}, normal[] = {0, 1, 0};
    ASSERT_TRUE(LY_set_symmetry_plane(0, origin, normal));
    Dag_node *half = sheet(0, 8, 0.3, 3), *outer = sheet(9, 15, 0.1, 3);
    edit([&] {
        MO_cmd_execute(SymmetricAlign::of(DagNodeInstance(half), 0));
        MSG_send_update();
    });
    auto made = std::make_unique<Align>();
    made->setSlave(DagNodeInstance(half), 2), made->setMasters(0, {edge(outer, false)});
    made->sides[0].order = JointOrder::Curvature;
    EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), Done);
    for (const double z : {0., 1.}) {
        lift(outer, z);
        const zq_surface& s = *DAG_get_zq_surface(half);
        for (int i = 0; i < 4; ++i)
            for (const int c : {0, 2}) EXPECT_NEAR(s.cv(i, 0)[c], s.cv(i, 1)[c], 1e-9) << z << i << c;
    }
}

/// Where the neighbours contradict each other, the elder joint holds, and whoever came later tells. Once they are back, so is the shape.
TEST_F(Alignments, TellWhereTheirCornersCantBeShared) {
    struct Case {
        const char* name;
        JointOrder order;
        double wave;       ///< of both neighbours
        double apart = 0;  ///< in their corner
    };
    for (const Case& each :
         {Case{"together", JointOrder::Position, 0.2}, Case{"apart", JointOrder::Position, 0.2, 0.5},
          Case{"together, with tangents", JointOrder::Tangent, 0}}) {
        SCOPED_TRACE(each.name);
        Dag_node *const slave = sheet(0.5, 8, 0.2), *const low = sheet(-8, 0, each.wave),
                        *const beside = sheet(0, 8, each.wave);
        zq_surface* const moved = zq_srf_copy(DAG_get_zq_surface(beside));
        for (int j = 0; j <= 5; ++j)
            for (int i = 0; i <= 5; ++i) {
                double* const P = moved->cv(i, j);
                P[0] += 10, P[2] = each.wave * std::sin(7 + 0.3 * P[1]) + each.apart;
            }
        DAG_replace_zq_surface(beside, moved);
        joined(slave, low, each.order);
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(slave), 1);
        made->setMasters(0, {MoContact(DagNodeInstance(beside), MO_CmdContact::AtU, 0)});
        made->sides[0].order = each.order;
        MO_Command* const second = install(std::move(made)).command();
        EXPECT_EQ(MO_cmd_execute(second), each.apart > 0 ? StaysOff : Done);
        MSG_send_update();
        expectJoined(slave, low, each.order);
        const auto shape = DAG_get_zq_surface(slave)->cvs;
        for (const double degrees : {1., 2., 3., 2., 1., 0.}) {
            DagTransform turned = DAG_transform_get(low);
            turned.rotation[1] = degrees;
            DAG_transform_set(low, turned);
            lift(low, degrees);
            expectJoined(slave, low, each.order);
        }
        EXPECT_EQ(MO_cmd_execute(second), each.apart > 0 ? StaysOff : Done);
        ASSERT_EQ(DAG_get_zq_surface(slave)->cvs.size(), shape.size());
        for (size_t i = 0; i < shape.size(); ++i)
            EXPECT_NEAR(DAG_get_zq_surface(slave)->cvs[i], shape[i], 1e-6);
    }
}

/// A roof goes to the neighbour that it is joined to, and its other half follows. Two unequal neighbours can't be had.
TEST_F(Alignments, HoldOnWhatIsKeptSymmetric) {
    const double origin[] = {0, 0, 0}, normal[] = {0, 1, 0};
    ASSERT_TRUE(LY_set_symmetry_plane(0, origin, normal));
    for (const bool isSymmetricFirst : {false, true})
        for (const bool areBoth : {false, true}) {
            SCOPED_TRACE(testing::Message() << isSymmetricFirst << areBoth);
            Dag_node *const roof = sheet(-7, 7, 0), *const left = sheet(-15, -8, 0),
                            *const right = sheet(8, 15, 0);
            MO_Command* symmetric = nullptr;
            const auto keepSymmetric = [&] {
                auto made = std::make_unique<ObjectSymmetric>();
                made->setNode(DagNodeInstance(roof));
                symmetric = MO_cmd_add(ObjectSymmetric::kNumber, std::move(made));
                ASSERT_TRUE(MO_cmd_install(symmetric));
                EXPECT_EQ(MO_cmd_execute(symmetric), 0);
            };
            if (isSymmetricFirst) keepSymmetric();
            if (areBoth) joined(roof, left, JointOrder::Tangent);
            auto made = std::make_unique<Align>();
            made->setSlave(DagNodeInstance(roof), 2), made->setMasters(0, {edge(right, false)});
            made->sides[0].order = JointOrder::Tangent;
            EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), Done);
            if (!isSymmetricFirst) keepSymmetric();
            for (const double z : {0., 2., 0.}) {
                lift(right, z);
                const bool canBe = !areBoth || z == 0;
                EXPECT_EQ(symmetric->status, canBe ? 0 : ObjectSymmetric::kJoined);
                if (areBoth) expectJoined(roof, left, JointOrder::Tangent);
                const JointDeviation other =
                    measureJoint(*MO_copy_world_surface(roof), {true, true},
                                 jointOnEdge(*MO_copy_world_surface(right), {true, false}));
                EXPECT_LT(other.gap, 1e-3);
                EXPECT_LT(other.angle, 2e-3);
                EXPECT_NEAR(height(roof, 2, 5), z, 1e-3);
                EXPECT_NEAR(height(roof, 2, 0), areBoth ? 0 : z, 1e-3);
            }
            for (Dag_node* const node : {roof, left, right}) DAG_delete_node(node);
        }
}

/// What symmetry makes of a joint's rows is no edit of users: these have their own vertices back once the joint needs fewer.
TEST_F(Alignments, GiveBackRowsOfWhatIsKeptSymmetric) {
    const double origin[] = {0, 0, 0}, normal[] = {0, 1, 0};
    ASSERT_TRUE(LY_set_symmetry_plane(0, origin, normal));
    Dag_node* const master = sheet(-7, 7, 0);
    zq_surface* const crown = zq_srf_copy(DAG_get_zq_surface(master));
    for (int i = 0; i <= 5; ++i)
        for (int j = 0; j <= 5; ++j) crown->cv(i, j)[0] += 10, crown->cv(i, j)[2] = -std::pow(j - 2.5, 2);
    DAG_replace_zq_surface(master, crown);
    struct Case {
        bool isWhole, isPair;
    };
    for (const auto [isWhole, isPair] : {Case{false, false}, {true, false}, {false, true}, {true, true}}) {
        SCOPED_TRACE(testing::Message() << isWhole << isPair);
        const auto joinedAt = [&](JointOrder order) {
            Dag_node* const slave = sheet(isWhole ? -7 : 0.5, 7, 0.3);
            if (isWhole) {
                auto made = std::make_unique<ObjectSymmetric>();
                made->setNode(DagNodeInstance(slave));
                MO_Command* const symmetric = MO_cmd_add(ObjectSymmetric::kNumber, std::move(made));
                EXPECT_TRUE(MO_cmd_install(symmetric));
                EXPECT_EQ(MO_cmd_execute(symmetric), 0);
            } else {
                EXPECT_EQ(MO_cmd_execute(SymmetricAlign::of(DagNodeInstance(slave), 0)), 0);
            }
            const MoContact theirs(DagNodeInstance(master), MO_CmdContact::AtU, 0, {isWhole ? 0 : 0.5, 1});
            MO_Command* joint = nullptr;
            if (isPair) {
                auto made = std::make_unique<AlignPair>();
                made->first = MoContact(DagNodeInstance(slave), MO_CmdContact::AtU, 1);
                made->second = theirs, setOrder(*made, order);
                joint = MO_cmd_add(AlignPair::kNumber, std::move(made));
                EXPECT_TRUE(MO_cmd_install(joint));
            } else {
                auto made = std::make_unique<Align>();
                made->setSlave(DagNodeInstance(slave), 1), made->setMasters(0, {theirs});
                setOrder(*made, order), joint = install(std::move(made)).command();
            }
            EXPECT_EQ(MO_cmd_execute(joint), 0);
            MSG_send_update();
            return std::pair(slave, joint);
        };
        const auto [wanted, other] = joinedAt(JointOrder::Tangent);
        const auto [slave, joint] = joinedAt(JointOrder::Curvature);
        MO_cmd_edit(joint, [&](BaseCommand& object) {
            isPair ? setOrder(static_cast<AlignPair&>(object), JointOrder::Tangent)
                   : setOrder(static_cast<Align&>(object), JointOrder::Tangent);
            return true;
        });
        MSG_send_update();
        const auto &its = DAG_get_zq_surface(slave)->cvs, &theirs = DAG_get_zq_surface(wanted)->cvs;
        ASSERT_EQ(its.size(), theirs.size());
        for (size_t i = 0; i < its.size(); ++i) EXPECT_NEAR(its[i], theirs[i], 1e-3) << i;

        moveVertex(slave, 4, 4, 0.5);  // the other half of a whole one gets that, too
        const auto pulled = DAG_get_zq_surface(slave)->cvs;
        MO_cmd_execute(joint);
        MSG_send_update();
        for (size_t i = 0; i < pulled.size(); ++i)
            EXPECT_NEAR(DAG_get_zq_surface(slave)->cvs[i], pulled[i], 1e-3) << i;
    }
}

/// Half a roof needs one row of its own to stand upright in the middle.
TEST_F(Alignments, KeepTheirRowsWhereTheMiddleStandsUpright) {
    const double origin[] = {0, 0, 0}, normal[] = {0, 1, 0};
    ASSERT_TRUE(LY_set_symmetry_plane(0, origin, normal));
    for (const int degree : {2, 3, 4}) {
        SCOPED_TRACE(degree);
        Dag_node *const half = sheet(0.5, 7, 0.3, degree), *const outer = sheet(8, 15, 0, 3);
        zq_surface* const slope = zq_srf_copy(DAG_get_zq_surface(outer));
        for (int j = 0; j < 4; ++j)
            for (int i = 0; i < 4; ++i) slope->cv(i, j)[2] = -0.2 * slope->cv(i, j)[1];
        DAG_replace_zq_surface(outer, slope);
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(half), 2), made->setMasters(0, {edge(outer, false)});
        made->sides[0].order = JointOrder::Curvature;
        EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), Done);
        MO_Command* const upright = SymmetricAlign::of(DagNodeInstance(half), 0);
        MO_cmd_execute(upright);
        for (const double z : {0., 1.}) {
            lift(outer, z);
            EXPECT_EQ(upright->status, degree < 3 ? SymmetricAlign::kLeans : 0);
            const JointDeviation left =
                measureJoint(*MO_copy_world_surface(half), {true, true},
                             jointOnEdge(*MO_copy_world_surface(outer), {true, false}));
            EXPECT_LT(left.gap, 1e-3);
            EXPECT_LT(left.angle, 2e-3);
            EXPECT_LT(left.curvature, 0.02);
        }
    }
}

/// Rows that a joint calms are as it lays them, and no pull that the middle would follow.
TEST_F(Alignments, ComeBackWhereCalmRowsReachTheMiddle) {
    const double origin[] = {0, 0, 0}, normal[] = {0, 1, 0};
    ASSERT_TRUE(LY_set_symmetry_plane(0, origin, normal));
    for (const bool isUprightFirst : {false, true}) {
        SCOPED_TRACE(isUprightFirst);
        Dag_node *const half = sheet(0.5, 7, 0.3, 4), *const outer = sheet(8, 15, 0);
        if (isUprightFirst) MO_cmd_execute(SymmetricAlign::of(DagNodeInstance(half), 0));
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(half), 2), made->setMasters(0, {edge(outer, false)});
        made->setOrder(0, JointOrder::Curvature), made->setCalmRows(0, 1);
        EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), Done);
        if (!isUprightFirst) MO_cmd_execute(SymmetricAlign::of(DagNodeInstance(half), 0));
        MSG_send_update();
        const auto before = DAG_get_zq_surface(half)->cvs;
        for (const double z : {1., 2., 0.}) lift(outer, z);
        const auto& after = DAG_get_zq_surface(half)->cvs;
        ASSERT_EQ(after.size(), before.size());
        for (size_t i = 0; i < after.size(); ++i) EXPECT_NEAR(after[i], before[i], 1e-6) << i;
    }
}

// A hole in a sheet, and a patch that has come apart from its rim
TEST_F(Alignments, JoinAllFourEdges) {
    Dag_node* whole = sheet(-12, 12, 0.6);
    const zq_surface& s = *DAG_get_zq_surface(whole);
    const auto cut = [&](double u0, double u1, double v0, double v1) {
        zq_surface* part = zq_srf_copy(&s);
        nurbs::partIn(*part, false, std::lerp(s.u.start(), s.u.end(), u0),
                      std::lerp(s.u.start(), s.u.end(), u1));
        nurbs::partIn(*part, true, std::lerp(s.v.start(), s.v.end(), v0),
                      std::lerp(s.v.start(), s.v.end(), v1));
        return add(part);
    };
    Dag_node* patch = cut(0.3, 0.7, 0.3, 0.7);
    Dag_node* around[] = {cut(0.3, 0.7, 0, 0.3), cut(0.7, 1, 0.3, 0.7), cut(0.3, 0.7, 0.7, 1),
                          cut(0, 0.3, 0.3, 0.7)};
    const ZqOwned<zq_surface> before(zq_srf_copy(DAG_get_zq_surface(patch)));
    zq_surface* bent = zq_srf_copy(before.get());
    for (int j = 0; j <= 5; ++j)
        for (int i = 0; i <= 5; ++i) bent->cv(i, j)[2] += 0.3 * std::sin(3 * i + j) * bent->weight(i, j);
    DAG_replace_zq_surface(patch, bent);

    auto made = std::make_unique<SurfaceAlign>();
    for (int side = 0; side < 4; ++side) {
        const zq_surface& other = *DAG_get_zq_surface(around[side]);
        const bool atV = side % 2 == 0, atEnd = side == 0 || side == 3;
        const auto& d = atV ? other.v : other.u;
        EXPECT_EQ(made->setSlave(DagNodeInstance(patch), side), side);
        EXPECT_TRUE(made->setMasters(
            side, {MoContact(DagNodeInstance(around[side]), atV ? MO_CmdContact::AtV : MO_CmdContact::AtU,
                             atEnd ? d.end() : d.start())}));
        made->sides[side].order = JointOrder::Curvature;
    }
    MO_Command* command = MO_cmd_add(SurfaceAlign::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    EXPECT_EQ(MO_cmd_execute(command), 0);
    const zq_surface& now = *DAG_get_zq_surface(patch);
    for (int side = 0; side < 4; ++side) {
        const JointDeviation left = measureJoint(
            now, {side % 2 == 0, side == 1 || side == 2},
            jointOnEdge(*DAG_get_zq_surface(around[side]), {side % 2 == 0, side == 0 || side == 3}));
        EXPECT_LT(left.gap, 1e-6);
        EXPECT_LT(left.angle, 1e-3);
        EXPECT_LT(left.curvature, 0.01);
    }
}

TEST_F(Alignments, SeeHalvesFromOneSide) {
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
        Dag_node *slave = sheet(0.5, 8, 0), *whole = sheet(-8, 0, 0.6);
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(slave), 0);
        std::vector<MoContact> halves;
        for (const bool isSecond : {false, true}) {
            zq_surface* half = zq_srf_copy(DAG_get_zq_surface(whole));
            const auto [start, end] = std::pair(half->u.start(), half->u.end());
            nurbs::partIn(*half, false, isSecond ? (start + end) / 2 : start,
                          isSecond ? end : (start + end) / 2);
            if (isSecond) zq_srf_rev_dir_u(half);  // its normals point down
            halves.push_back(edge(add(half), true));
        }
        EXPECT_TRUE(made->setMasters(0, halves));
        made->sides[0].order = order;
        EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), 0);
        expectJoined(slave, whole, order);
    }
}

TEST_F(Alignments, TakeAPartOfAClosedMaster) {
    const double centre[] = {5, -9, 0}, top[] = {5, -9, 6};
    Dag_node *slave = sheet(0.5, 8, 0), *pipe = add(zq_srf_cyl(centre, top, 8));
    auto made = std::make_unique<Align>();
    made->setSlave(DagNodeInstance(slave), 0);
    made->setMasters(0, {edge(pipe, true)});
    made->sides[0].order = JointOrder::Position;
    EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), 0);
    double P[3];
    for (const double u : {0., 0.3, 0.5, 1.}) {
        zq_eval_srf_0(u, 0, DAG_get_zq_surface(slave), P);
        EXPECT_NEAR(std::hypot(P[0] - 5, P[1] + 9), 8, 1e-2);
        EXPECT_NEAR(P[2], 6, 1e-2);
        EXPECT_GT(P[1], -9) << "what lies beside the slave";
    }
}

TEST_F(Alignments, ThrowAnEdgeOntoASurface) {
    Dag_node *slave = sheet(0.5, 8, 0), *ground = sheet(-8, 6, 0.4);
    lift(slave, 5);
    auto made = std::make_unique<Align>();
    made->setSlave(DagNodeInstance(slave), 0);
    made->setMasters(0, {edge(ground, true)});
    made->setDirection(0, AlignSide::Way::Projected, {});
    made->sides[0].order = JointOrder::Tangent;
    made->structure.isFixed = false;
    Align& align = install(std::move(made));
    ASSERT_EQ(MO_cmd_execute(align.command()), 0);
    const auto lands = [&](double u) {
        double P[4], Q[4], uv[2];
        const auto own = MO_copy_world_surface(slave), other = MO_copy_world_surface(ground);
        zq_eval_srf_0(u, own->v.start(), own.get(), P);
        zq_cls_pt_srf(other.get(), P, uv);
        zq_eval_srf_0(uv[0], uv[1], other.get(), Q);
        EXPECT_NEAR(std::hypot(P[0] - Q[0], P[1] - Q[1], P[2] - Q[2]), 0, 1e-2);
        EXPECT_NEAR(P[1], 0.5, 1e-9) << "straight down";
    };
    for (const double u : {0., 0.4, 1.}) lands(u);
    ASSERT_EQ(align.sides[0].drawn.size(), 1);

    // Its edge is still the user's, who pulls a corner to the side.
    const double leg = align.leg(0, 1, true);
    zq_surface* pulled = zq_srf_copy(DAG_get_zq_surface(slave));
    pulled->cv(0, 0)[1] -= 0.5 * pulled->weight(0, 0);
    DAG_replace_zq_surface(slave, pulled);
    MSG_send_update();
    double corner[4];
    zq_eval_srf_0(0, DAG_get_zq_surface(slave)->v.start(), DAG_get_zq_surface(slave), corner);
    EXPECT_NEAR(corner[1], 0, 1e-9);
    EXPECT_NEAR(align.leg(0, 1, true), leg, 1e-3 * leg);
    EXPECT_EQ(align.sides[0].drawn[0]->surfaceNode, ground);

    // Where it runs off the surface, all stays as it is.
    const auto before = DAG_get_zq_surface(slave)->cvs;
    DagTransform aside = DAG_transform_get(slave);
    aside.translation[0] = 7;
    DAG_transform_set(slave, aside);
    MSG_send_dag_modified(slave);
    MSG_send_update();
    EXPECT_EQ(align.command()->status, NoMaster);
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, before);
}

TEST_F(Alignments, GoWithTheVectorThatLeadsThem) {
    Dag_node *slave = sheet(0.5, 8, 0), *master = sheet(-8, 0, 0.6);
    Align& align = joined(slave, master, JointOrder::Tangent);
    VO_Displayable *other = DISP_vector_from_two_positions({0, 0, 0}, {0, 0, 1}),
                   *leading = DISP_vector_from_two_positions({0, 0, 0}, {0, 1, 1});
    for (VO_Displayable* const each : {other, leading})
        MO_cmd_edit(align.command(), [=](BaseCommand& object) {
            return static_cast<Align&>(object).setDirection(0, AlignSide::Way::Along, {}, each);
        });
    MSG_send_update();
    DISP_free(&other);
    ASSERT_TRUE(align.command()->isThere()) << "it was replaced";
    EXPECT_EQ(align.sides[0].picked->value, leading);
    DISP_free(&leading);
    EXPECT_FALSE(MO_cmd_node_has_history(slave));
}

TEST_F(Alignments, KeepTheDegreesThatWereAskedFor) {
    Dag_node *const slave = sheet(0.5, 8, 0, 1), *const master = sheet(-8, 0, 0, 1);
    lift(master, 2);
    joined(slave, master, JointOrder::Tangent);
    const zq_surface& s = *DAG_get_zq_surface(slave);
    EXPECT_EQ(s.u.degree, 1);
    EXPECT_EQ(s.v.degree, 1);
    EXPECT_EQ(s.v.spans, 1);
    expectJoined(slave, master, JointOrder::Tangent);
}

/// Also where no way along the direction leads there.
TEST_F(Alignments, MeetTheirMasterWhateverLeadsThem) {
    for (const JointOrder order : {JointOrder::Position, JointOrder::Tangent, JointOrder::Curvature}) {
        Dag_node *slave = sheet(0.5, 8, 0), *master = sheet(-8, 0, 0.6);
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(slave), 0), made->setMasters(0, {edge(master, true)});
        made->setDirection(0, AlignSide::Way::Along, {});
        made->sides[0].order = order;
        Align& align = install(std::move(made));
        EXPECT_EQ(MO_cmd_execute(align.command()), 0);
        EXPECT_LT(between(slave, master).gap, 1e-2) << int(order);
        EXPECT_LT(align.left[0], 1e-2);
    }
}

/// Whether it was cut before the panel was joined to its neighbour, or since.
TEST_F(Alignments, LeaveHolesWhereTheyAreThrown) {
    for (const bool isCutFirst : {true, false}) {
        Dag_node *const slave = sheet(0.5, 8, 0), *const master = sheet(-8, 0, 0.6);
        const double middle[] = {5, 4, 9}, up[] = {0, 0, 1}, start[] = {6, 4, 9};
        const auto cut = [&] {
            Dag_node* const ring =
                DAG_new_spline_node(zq_bs_carc_ang(middle, up, 1, start, 0, 2 * M_PI), "ring");
            DAG_insert_below(VO_getWorld(), ring);
            auto thrown = std::make_unique<Project>();
            thrown->surface = slave, thrown->curves = {MoContact(DagNodeInstance(ring))};
            thrown->tolerance = 1e-4;
            MO_Command* const command = MO_cmd_add(Project::kNumber, std::move(thrown));
            ASSERT_TRUE(MO_cmd_install(command));
            ASSERT_EQ(MO_cmd_execute(command), 0);
            double uv[2];
            zq_cls_pt_srf(DAG_get_zq_surface(slave), middle, uv);
            const std::pair<double, double> picks[] = {{uv[0], uv[1]}};
            ASSERT_TRUE(mo_trim_node_with_picks(slave, TrimSide::Discard, picks));
        };
        if (isCutFirst) cut();
        joined(slave, master, JointOrder::Curvature);
        if (!isCutFirst) cut();
        const auto off = [&] {
            const MoContact hole(DagNodeInstance(slave), DAG_get_curves_on_surface(slave));
            const zq_spline& edge = *hole.xyzCurve(true);
            double most = 0;
            for (int i = 0; i < 20; ++i) {
                const qxLinear::Point P = nurbs::pointAt(edge, std::lerp(edge.start(), edge.end(), i / 20.));
                most = std::max(most, std::abs(std::hypot(P.x() - 5, P.y() - 4) - 1));
            }
            return most;
        };
        const auto push = [&](double x) {
            edit([&] {
                DagTransform place = DAG_transform_get(master);
                place.translation[0] = x;
                DAG_transform_set(master, place);
                MSG_send_dag_modified(master);
                MSG_send_update();
            });
        };
        MSG_send_update();
        EXPECT_LT(off(), 0.01);
        for (const double x : {2., 4.}) {
            push(x);
            EXPECT_LT(off(), 0.01) << x << isCutFirst;
        }
        undo(), undo(), MSG_send_update();
        EXPECT_LT(off(), 0.01) << "undone";
        push(3);
        EXPECT_LT(off(), 0.01) << "and pushed again";
    }
}

/// Vertices behind the edge stay over their places, seen along the normals.
TEST_F(Alignments, GoAlongTheNormalsOfTheirMaster) {
    MO_VectorPlacement normals;
    normals.preset = MO_VectorPlacement::Normal;
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature})
        for (const double wave : {0., 0.3}) {
            Dag_node *slave = sheet(0, 8, 0), *master = sheet(-8, 0, wave);
            for (int i = 0; i < 6; ++i) moveVertex(slave, i, 1, 1), moveVertex(slave, i, 2, -1);
            const ZqOwned<zq_surface> before(zq_srf_copy(DAG_get_zq_surface(slave)));
            auto made = std::make_unique<Align>();
            made->setSlave(DagNodeInstance(slave), 0), made->setMasters(0, {edge(master, true)});
            made->setDirection(0, AlignSide::Way::Along, normals);
            made->sides[0].order = order;
            EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), 0);
            expectJoined(slave, master, order);
            const zq_surface& after = *DAG_get_zq_surface(slave);
            for (int row = 1; row <= int(order); ++row)
                for (int i = 0; i < 6; ++i)
                    for (const int c : {0, 1})
                        EXPECT_NEAR(after.cv(i, row)[c], before->cv(i, row)[c], wave + 1e-6) << i << row << c;
        }
}

TEST_F(Alignments, TakeTheLegsBesideTheirOwnPartOfTheMaster) {
    // Legs of the master grow from 1 to 4 along its edge.
    zq_surface* fan = zq_bld_srf_Bez(3, 1, 1, 0);
    const double corners[][3] = {{0, -1, 0}, {20, -4, 0}, {0, 0, 0}, {20, 0, 0}};
    for (int i = 0; i < 4; ++i) std::copy_n(corners[i], 3, fan->cv(i % 2, i / 2));
    Dag_node* const master = add(fan);
    zq_surface* plate = zq_srf_pln(std::array{10., 0., 0.}.data(), std::array{20., 0., 0.}.data(),
                                   std::array{10., 9., 0.}.data());
    zq_srf_up_mu_mv(plate, 3, 3);
    Dag_node* const slave = add(plate);
    auto made = std::make_unique<Align>();
    made->setSlave(DagNodeInstance(slave), 0), made->setMasters(0, {edge(master, true)});
    made->sides[0].order = JointOrder::Tangent, made->sides[0].takesMasterLegs = true;
    made->sides[0].from = 0.5, made->sides[0].to = 1;
    Align& align = install(std::move(made));
    ASSERT_EQ(MO_cmd_execute(align.command()), 0);
    EXPECT_NEAR(align.leg(0, 1, false), 2.5, 0.05);
    EXPECT_NEAR(align.leg(0, 1, true), 4, 0.05);
}

TEST_F(Alignments, CurvesRunOnIntoCurvesAndSurfaces) {
    const double from[] = {5, 1, 2}, to[] = {6, 9, 5};
    Dag_node* master = sheet(-8, 0, 0.6);
    const auto line = [&] {
        zq_spline* spline = zq_bs_line_t2pt(0, 1, from, to);
        zq_set_deg_bs(spline, 5);
        Dag_node* node = DAG_new_spline_node(spline, "curve");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    for (const bool ontoCurve : {false, true}) {
        SCOPED_TRACE(ontoCurve);
        Dag_node* curve = line();
        MoContact contact = edge(master, true);
        if (ontoCurve) {
            // The surface's own line across that edge, up to it
            zq_spline* across = zq_bs_srf_u(0.45, DAG_get_zq_surface(master));
            Dag_node* node = DAG_new_spline_node(across, "curve");
            DAG_insert_below(VO_getWorld(), node);
            contact = MoContact(DagNodeInstance(node));
        }
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(curve), 0);
        ASSERT_TRUE(made->setMasters(0, {contact}));
        made->sides[0].order = JointOrder::Change;
        ASSERT_EQ(MO_cmd_execute(install(std::move(made)).command()), 0);

        // Run on backwards, it leaves its ground with the fourth power of the way.
        const zq_spline& now = *DAG_get_zq_spline(curve);
        const auto off = [&](double t) {
            double P[3], Q[3], uv[2];
            zq_eval_bs_0(t, &now, P);
            if (ontoCurve) {
                zq_cls_pt_bs(contact.xyzCurve(true), P, uv);
                zq_eval_bs_0(uv[0], contact.xyzCurve(true), Q);
            } else {
                zq_cls_pt_srf(DAG_get_zq_surface(master), P, uv);
                zq_eval_srf_0(uv[0], uv[1], DAG_get_zq_surface(master), Q);
            }
            return std::hypot(P[0] - Q[0], P[1] - Q[1], P[2] - Q[2]);
        };
        EXPECT_LT(off(0), 1e-9);
        EXPECT_GT(off(-0.1), 1e-6);
        EXPECT_NEAR(std::log2(off(-0.1) / off(-0.05)), 4, 0.5);
    }
}

/// On a grid many leave at right angles, and some point back.
TEST_F(Alignments, CurvesGoOnBeyondTheirMasterHoweverTheyWereDrawn) {
    const auto line = [](const double* from, const double* to) {
        Dag_node* node = DAG_new_spline_node(zq_bs_line_t2pt(0, 1, from, to), "curve");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    const double start[] = {5, -4, 0}, corner[] = {5, 0, 0};
    Dag_node* const plate = sheet(-8, 0, 0);
    const MoContact masters[] = {MoContact(DagNodeInstance(line(start, corner))), edge(plate, true)};
    for (const MoContact& master : masters)
        for (const std::array<double, 3>& to :
             {std::array{5., 0., 3.}, {5., -3., 0.1}, {8., 0., 0.}, {5., 3., 0.}}) {
            Dag_node* const curve = line(corner, to.data());
            auto made = std::make_unique<Align>();
            made->setSlave(DagNodeInstance(curve), 0);
            ASSERT_TRUE(made->setMasters(0, {master}));
            made->sides[0].order = JointOrder::Tangent;
            ASSERT_EQ(MO_cmd_execute(install(std::move(made)).command()), 0);
            const double* const end = DAG_get_zq_spline(curve)->cv(1);
            EXPECT_GT(end[1], 2.9) << to[0] << " " << to[1] << " " << to[2];
            EXPECT_NEAR(end[2], 0, 1e-9);
        }
}

TEST_F(Alignments, CurvesStayWhereTheyAreOnAnotherMaster) {
    const auto line = [](std::array<double, 3> from, std::array<double, 3> to) {
        Dag_node* node = DAG_new_spline_node(zq_bs_line_t2pt(0, 1, from.data(), to.data()), "line");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    Dag_node *const slave = line({2, 1, 0}, {3, 8, 0}), *const master = line({0, 0, 0}, {10, 0, 0});
    // The same way backwards, and further
    Dag_node* const other = line({10, 0, 1}, {-10, 0, 1});
    auto made = std::make_unique<Align>();
    for (const int end : {0, 1}) {
        made->setSlave(DagNodeInstance(slave), end);
        ASSERT_TRUE(made->setMasters(end, {MoContact(DagNodeInstance(master))}));
    }
    Align& align = install(std::move(made));
    ASSERT_EQ(MO_cmd_execute(align.command()), 0);
    edit([&] {
        for (Dag_node* const node : {slave, master})
            ASSERT_TRUE(MO_reverse_curve(DAG_get_spline_surface(node)));
    });
    ASSERT_TRUE(MO_cmd_replace(align.command(), MoContact(DagNodeInstance(master)),
                               MoContact(DagNodeInstance(other))));
    DAG_delete_node(master);
    MSG_send_update();
    ASSERT_TRUE(align.command()->isThere());
    for (const int end : {0, 1}) {
        double P[4];
        zq_eval_bs_0(end, DAG_get_zq_spline(slave), P);
        EXPECT_NEAR(P[0], 3 - end, 1e-6) << "it runs backwards by now";
        EXPECT_NEAR(P[2], 1, 1e-6);
    }
}

TEST_F(Alignments, ComeBackOnClusteredCurves) {
    const auto line = [](std::array<double, 3> from, std::array<double, 3> to) {
        Dag_node* node = DAG_new_spline_node(zq_bs_line_t2pt(0, 1, from.data(), to.data()), "line");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    Dag_node *const slave = line({0, 0, 0}, {3, 0, 0}), *const master = line({5, 5, 0}, {9, 5, 1});
    CL_add_item_to_cluster(CL_new_cluster(), ITEM_NODE, slave);
    edit([&] {
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(slave), 1);
        made->setMasters(0, {MoContact(DagNodeInstance(master))});
        EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), 0);
    });
    const auto joined = DAG_get_zq_spline(slave)->cvs;
    undo();
    EXPECT_NE(DAG_get_zq_spline(slave)->cvs, joined);
    redo();
    EXPECT_EQ(DAG_get_zq_spline(slave)->cvs, joined);
}

TEST_F(Alignments, GoOnFromCheckpoints) {
    Dag_node *slave = sheet(0.5, 8, 0), *first = sheet(-8, 0, 0.6), *second = sheet(-8, 0.2, -0.4);
    Align& align = joined(slave, first, JointOrder::Tangent);
    const auto before = DAG_get_zq_surface(slave)->cvs;
    align.makeCheckpoint();
    MSG_send_update();
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, before);
    EXPECT_TRUE(MO_cmd_edit(align.command(), [&](BaseCommand& object) {
        return static_cast<Align&>(object).setMasters(0, {edge(second, true)});
    }));
    MSG_send_update();
    expectJoined(slave, second, JointOrder::Tangent);
    EXPECT_TRUE(align.restoreCheckpoint());
    MSG_send_update();
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, before);
    expectJoined(slave, first, JointOrder::Tangent);
    EXPECT_FALSE(align.restoreCheckpoint());

    // A master that only a checkpoint needs takes that along, not the command.
    align.makeCheckpoint();
    MO_cmd_edit(align.command(), [&](BaseCommand& object) {
        return static_cast<Align&>(object).setMasters(0, {edge(second, true)});
    });
    DAG_delete_node(first);
    MSG_send_update();
    ASSERT_TRUE(align.command()->isThere());
    EXPECT_TRUE(align.checkpoints.empty());
    expectJoined(slave, second, JointOrder::Tangent);
}

namespace {

AlignPair& pairOf(const MoContact& first, const MoContact& second) {
    auto made = std::make_unique<AlignPair>();
    made->first = first, made->second = second;
    AlignPair& pair = *made;
    EXPECT_TRUE(MO_cmd_install(MO_cmd_add(AlignPair::kNumber, std::move(made))));
    return pair;
}

}  // namespace

/// Only the rows of the joint move. Where they go past the others, the shape lies on itself there, and that isn't told as done.
TEST_F(Alignments, TellWhereTheirRowsGoPastTheOthers) {
    struct Case {
        const char* name;
        double edge;  ///< of the master, while the slave lies from 0 to 10 with rows 2 apart
        JointOrder order;
        int calmRows;
        int status;
        double to = 10, rise[2] = {0, 0};  ///< of each row at its ends
    };
    for (const Case& each :
         {Case{"within its first leg", 1, JointOrder::Position, 0, Done},
          Case{"beyond the next row", 5, JointOrder::Position, 0, FoldsBack},
          Case{"others make room", 5, JointOrder::Position, 3, Done},
          Case{"tangents near by", -1, JointOrder::Tangent, 0, Done},
          Case{"tangents beyond the next row", 5, JointOrder::Tangent, 0, FoldsBack},
          Case{"a hem that was drawn as one", 0, JointOrder::Tangent, 0, Done, -10, {2, 3}},
          Case{"a hem that turns over", 0, JointOrder::Tangent, 0, FoldsBack, -10, {2, -2}},
          Case{"flat on its master", 0, JointOrder::Tangent, 0, FoldsBack, -10}}) {
        SCOPED_TRACE(each.name);
        Dag_node *slave = sheet(0, each.to, 0), *master = sheet(-20, each.edge, 0);
        zq_surface* leaning = zq_srf_copy(DAG_get_zq_surface(slave));
        for (int j = 0; j <= 5; ++j)
            for (int i = 0; i <= 5; ++i)
                leaning->cv(i, j)[2] += j * std::lerp(each.rise[0], each.rise[1], i / 5.);
        DAG_replace_zq_surface(slave, leaning);
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(slave), 0), made->setMasters(0, {edge(master, true)});
        made->setOrder(0, each.order), made->setCalmRows(0, each.calmRows);
        EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()), each.status);
        expectJoined(slave, master, each.order);

        const ZqOwned<zq_spline> across(zq_bs_srf_u(0.5, DAG_get_zq_surface(slave)));
        int turns = 0;
        double before = 0;
        for (int i = 0; i <= 50; ++i) {
            double P[3], way[3];
            zq_eval_bs_1(i / 50., across.get(), P, way);
            turns += way[1] * before < 0, before = way[1];
        }
        const int back = each.order == JointOrder::Position ? 1 : 2;
        EXPECT_EQ(turns, each.to < 0 ? 1 : each.status == FoldsBack ? back : 0);
    }

    Dag_node* curve = line({0, 0, 0}, {9, 0, 0});
    for (const double end : {1., 5.}) {
        auto made = std::make_unique<Align>();
        made->setSlave(DagNodeInstance(curve), 0);
        made->setMasters(0, {MoContact(DagNodeInstance(line({0, 5, 0}, {end, 0, 0})))});
        made->sides[0].place = 1;
        MO_Command* command = install(std::move(made)).command();
        EXPECT_EQ(MO_cmd_execute(command), end < 3 ? Done : FoldsBack);
        MO_cmd_undo(command);
        for (AlignPair* pair : {&pairOf(MoContact(DagNodeInstance(line({0, 0, 0}, {9, 0, 0}))),
                                        MoContact(DagNodeInstance(line({end, 0, 0}, {9, 5, 0})))),
                                &pairOf(edge(sheet(0, 10, 0), false), edge(sheet(-20, end, 0), true))}) {
            pair->tangent = pair->curvature = ALIGN_NONE;
            EXPECT_EQ(MO_cmd_execute(pair->command()), end < 3 ? int(ALIGN_DONE) : int(AlignPair::NotSmooth));
        }
    }
}

TEST_F(Alignments, PairsOfSurfacesMeetAndStretchOnce) {
    Dag_node *slave = sheet(0.5, 8, 0), *master = sheet(-8, 0, 0.6);
    AlignPair& pair = pairOf(edge(slave, false), edge(master, true));
    EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
    expectJoined(slave, master, JointOrder::Tangent);
    const double leg = legLength(*DAG_get_zq_surface(slave), {true, false}, 1, false);
    change(&pair, &AlignPair::partners, {{.tangents = {2, 1}}, {}});
    MSG_send_update();
    for (const double z : {0., 1., 2.}) {
        lift(master, z);
        expectJoined(slave, master, JointOrder::Tangent);
        EXPECT_NEAR(legLength(*DAG_get_zq_surface(slave), {true, false}, 1, false), 2 * leg, 0.1 * leg);
    }
}

/// They start from the same shape each time, wherever the neighbour has been.
TEST_F(Alignments, PairsForgetWhereTheirNeighbourWas) {
    Dag_node *slave = sheet(0.5, 8, 0.3, 3), *master = sheet(-8, 0, 0.6);
    const auto own = DAG_get_zq_surface(slave)->cvs;
    AlignPair& pair = pairOf(edge(slave, false), edge(master, true));
    EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
    const ZqOwned<zq_surface> before(zq_srf_copy(DAG_get_zq_surface(slave)));
    for (const double z : {1., 3., -2., 5., 0.}) lift(master, z);
    EXPECT_EQ(DAG_get_zq_surface(slave)->u.spans, before->u.spans);
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, before->cvs);
    MO_cmd_undo(pair.command());
    EXPECT_EQ(DAG_get_zq_surface(slave)->cvs, own);
}

/// On a part of its edge, which begins at a crease. The slave gets none there.
TEST_F(Alignments, PairsLeaveTheirNeighbourAlone) {
    Dag_node *slave = sheet(0.5, 8, 0, 3), *master = sheet(-8, 0, 0.6, 3);
    zq_surface* creased = zq_srf_copy(DAG_get_zq_surface(master));
    const double middle = (creased->u.start() + creased->u.end()) / 2;
    zq_srf_add_kn(middle, 3, false, creased, 0);
    DAG_replace_zq_surface(master, creased);
    const auto before = DAG_get_zq_surface(master)->cvs;
    const zq_surface &s = *DAG_get_zq_surface(slave), &m = *DAG_get_zq_surface(master);
    AlignPair& pair =
        pairOf(MoContact(DagNodeInstance(slave), MO_CmdContact::AtV, s.v.start(),
                         {(s.u.start() + s.u.end()) / 2, s.u.end()}),
               MoContact(DagNodeInstance(master), MO_CmdContact::AtV, m.v.end(), {middle, m.u.end()}));
    pair.tangent = pair.curvature = ALIGN_NONE;
    EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
    EXPECT_EQ(DAG_get_zq_surface(master)->cvs, before);
    const auto& knots = DAG_get_zq_surface(slave)->u.knots;
    for (const double knot : knots)
        EXPECT_TRUE(knot == knots.front() || knot == knots.back() || std::ranges::count(knots, knot) == 1);
}

TEST_F(Alignments, PairsOfCurvesMeetHalfWay) {
    Dag_node *a = line({0, 0, 0}, {10, 0, 0}), *b = line({11, 2, 0}, {20, 8, 0});
    AlignPair& pair = pairOf(MoContact(DagNodeInstance(a)), MoContact(DagNodeInstance(b)));
    pair.partners[0].at = AlignPartner::At::End;
    pair.position = ALIGN_BOTH, pair.tangent = ALIGN_NEIGHBOURS, pair.curvature = ALIGN_BOTH;
    EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
    const auto expectSmooth = [&] {
        double P[3], P1[3], P2[3], Q[3], Q1[3], Q2[3];
        zq_eval_bs_2(1, DAG_get_zq_spline(a), P, P1, P2);
        zq_eval_bs_2(0, DAG_get_zq_spline(b), Q, Q1, Q2);
        EXPECT_NEAR(std::hypot(P[0] - Q[0], P[1] - Q[1]), 0, 1e-9);
        EXPECT_NEAR((P1[0] * Q1[1] - P1[1] * Q1[0]) / (std::hypot(P1[0], P1[1]) * std::hypot(Q1[0], Q1[1])),
                    0, 1e-9);
        const auto bend = [](const double* d, const double* e) {
            return (d[0] * e[1] - d[1] * e[0]) / std::pow(std::hypot(d[0], d[1]), 3);
        };
        EXPECT_NEAR(bend(P1, P2), bend(Q1, Q2), 1e-9);
    };
    expectSmooth();
    DagTransform moved = DAG_transform_get(b);
    moved.translation[0] = 3;
    DAG_transform_set(b, moved);
    MSG_send_dag_modified(b);
    MSG_send_update();
    double P[3], Q[3];
    zq_eval_bs_0(1, DAG_get_zq_spline(a), P);
    zq_eval_bs_0(0, DAG_get_zq_spline(b), Q);
    EXPECT_NEAR(P[0], Q[0] + 3, 1e-9);
}

/// A polyline has no curvature to give: half way, the other curve comes all of it.
TEST_F(Alignments, PolylinesSayWhereTheyCannotBend) {
    const auto polyline = [](double side = -1) {
        const double from[] = {40 * side, 5, 0}, to[] = {90 * side, 30, 0};
        return DAG_new_spline_node(zq_bs_line_2pt(from, to), "polyline");
    };
    const auto arc = [] {
        const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, start[] = {1, 0, 0};
        return DAG_new_spline_node(zq_bs_carc_ang(centre, normal, 40, start, 0, M_PI / 2), "arc");
    };
    const auto bendAtStart = [](const Dag_node* node) {
        const zq_spline& curve = *DAG_get_zq_spline(node);
        double curvature = -1;
        EXPECT_EQ(zq_eval_bs_frenet(curve.start(), &curve, nullptr, &curvature, nullptr, nullptr, nullptr),
                  0);
        return curvature;
    };
    struct Case {
        std::function<Dag_node*()> other;
        int givesWay, status;
        double bend;  ///< of the other one
    };
    for (const Case& each : {Case{arc, ALIGN_FIRST, AlignPair::NotSmooth, 1 / 40.},
                             {arc, ALIGN_SECOND, ALIGN_DONE, 0},
                             {arc, ALIGN_BOTH, ALIGN_DONE, 0},
                             {polyline, ALIGN_FIRST, ALIGN_DONE, 0},
                             {polyline, ALIGN_BOTH, ALIGN_DONE, 0}}) {
        Dag_node *const first = polyline(1), *const other = each.other();
        for (Dag_node* node : {first, other}) DAG_insert_below(VO_getWorld(), node);
        AlignPair& pair = pairOf(MoContact(DagNodeInstance(first)), MoContact(DagNodeInstance(other)));
        pair.position = pair.curvature = each.givesWay;
        pair.tangent = each.givesWay == ALIGN_BOTH ? int(ALIGN_NEIGHBOURS) : each.givesWay;
        EXPECT_EQ(MO_cmd_execute(pair.command()), each.status) << other->name << each.givesWay;
        EXPECT_NEAR(bendAtStart(other), each.bend, 1e-9) << other->name << each.givesWay;
    }
}

/// Whichever of them is edited elsewhere, and however often.
TEST_F(Alignments, PairsStayHalfWay) {
    const double low[][3] = {{0, 0, 0}, {10, 0, 0}}, high[][3] = {{12, 2, 0}, {20, 8, 0}};
    const auto curve = [](const double(&ends)[2][3]) {
        return line({ends[0][0], ends[0][1], ends[0][2]}, {ends[1][0], ends[1][1], ends[1][2]});
    };
    const auto pull = [](Dag_node* node) {
        if (zq_spline* const spline = DAG_get_zq_spline(node)) {
            zq_spline* const bent = zq_bs_copy(spline);
            bent->cv(node->name == "first" ? 0 : bent->cvCount() - 1)[2] += 1;
            DAG_replace_zq_spline(node, bent);
            MSG_send_update();
        } else {
            moveVertex(node, 2, node->name == "first" ? 5 : 0, 1);
        }
    };
    for (const bool areCurves : {false, true})
        for (const int option : {int(ALIGN_BOTH), int(ALIGN_MOVE_BOTH)}) {
            SCOPED_TRACE(testing::Message() << areCurves << option);
            Dag_node *const first = areCurves ? curve(low) : sheet(1, 8, 0.3), *const second =
                                                                                   areCurves
                                                                                       ? curve(high)
                                                                                       : sheet(-8, 0, 0);
            DAG_set_name(first, "first");
            AlignPair& pair =
                areCurves ? pairOf(MoContact(DagNodeInstance(first)), MoContact(DagNodeInstance(second)))
                          : pairOf(edge(first, false), edge(second, true));
            pair.partners[0].at = AlignPartner::At::End;
            pair.position = option, pair.tangent = pair.curvature = ALIGN_BOTH;
            ASSERT_EQ(MO_cmd_execute(pair.command()), 0);
            const auto joint = [&] {
                double place[4];
                if (areCurves)
                    zq_eval_bs_0(1, DAG_get_zq_spline(first), place);
                else
                    zq_eval_srf_0(0.5, 0, DAG_get_zq_surface(first), place);
                return qxLinear::Point(place);
            };
            const qxLinear::Point before = joint();
            for (Dag_node* const node : {first, second, first}) {
                pull(node);
                EXPECT_EQ(pair.command()->status, 0);
                EXPECT_LT(distance(joint(), before), 1e-6);
            }
            DAG_delete_node(first), DAG_delete_node(second);
        }
}

/// Two curves on one surface, and two edges of one
TEST_F(Alignments, PairsComeBackWithWhatIsPutBack) {
    Dag_node* const ground = sheet(0, 8, 0.3);
    const auto draw = [&](std::initializer_list<std::array<double, 2>> places) {
        zq_spline* const curve = zq_bld_bs_kn(2, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; const auto& place : places) std::ranges::copy(place, curve->cv(i++));
        return DAG_create_curve_on_surface(ground, curve);
    };
    MO_Curve_on_Surface *const first = draw({{0.1, 0.2}, {0.2, 0.3}, {0.3, 0.2}, {0.45, 0.3}}),
                               *const second = draw({{0.5, 0.4}, {0.6, 0.5}, {0.7, 0.4}, {0.8, 0.8}});
    AlignPair& onSurface =
        pairOf(MoContact(DagNodeInstance(ground), first), MoContact(DagNodeInstance(ground), second));
    onSurface.partners[0].at = AlignPartner::At::End;
    onSurface.position = onSurface.tangent = onSurface.curvature = ALIGN_BOTH;
    ASSERT_EQ(MO_cmd_execute(onSurface.command()), 0);
    const auto pullEach = [](auto shape, auto other, auto put) {
        const std::vector<double> before[] = {shape()->cvs, other()->cvs};
        for (int point = 0; point < shape()->cvCount(); ++point)
            for (const double by : {0.1, 0.2}) {
                const ZqOwned<zq_spline> kept(zq_copy(shape()));
                zq_spline* const pulled = zq_copy(shape());
                pulled->cv(point)[1] += by;
                for (zq_spline* const its : {pulled, zq_copy(kept.get())}) put(its), MSG_send_update();
                for (size_t i = 0; i < before[0].size(); ++i)
                    EXPECT_NEAR(shape()->cvs[i], before[0][i], 1e-9) << point;
                for (size_t i = 0; i < before[1].size(); ++i)
                    EXPECT_NEAR(other()->cvs[i], before[1][i], 1e-9) << point;
            }
    };
    pullEach([&] { return first->spline; }, [&] { return second->spline; },
             [&](zq_spline* its) { DAG_replace_curve_on_surface(first, its); });

    Dag_node *const low = line({0, 0, 0}, {10, 0, 0}), *const high = line({11, 2, 0}, {20, 8, 0});
    AlignPair& inSpace = pairOf(MoContact(DagNodeInstance(low)), MoContact(DagNodeInstance(high)));
    inSpace.partners[0].at = AlignPartner::At::End;
    inSpace.position = inSpace.tangent = inSpace.curvature = ALIGN_BOTH;
    ASSERT_EQ(MO_cmd_execute(inSpace.command()), 0);
    pullEach([&] { return DAG_get_zq_spline(low); }, [&] { return DAG_get_zq_spline(high); },
             [&](zq_spline* its) { DAG_replace_zq_spline(low, its); });

    zq_surface* const ring = zq_bld_srf_Bez(3, 3, 7, 0);
    for (int j = 0; j <= 7; ++j)
        for (int i = 0; i <= 3; ++i) {
            const double angle = 0.2 + 0.83 * j;
            double* const P = ring->cv(i, j);
            P[0] = 3 * i, P[1] = 2 * std::cos(angle), P[2] = 2 * std::sin(angle) + (j == 7 ? 0.1 * i : 0);
        }
    Dag_node* const tube = add(ring);
    for (const int position : {int(ALIGN_BOTH), int(ALIGN_MOVE_BOTH)}) {
        AlignPair& edges = pairOf(edge(tube, false), edge(tube, true));
        edges.position = position, edges.tangent = ALIGN_BOTH, edges.curvature = ALIGN_NONE;
        ASSERT_EQ(MO_cmd_execute(edges.command()), 0);
        const auto places = [&] {
            std::vector<qxLinear::Point> all(100);
            for (int k = 0; k < 100; ++k)
                zq_eval_srf_0(k % 10 / 9., k / 10 / 9., DAG_get_zq_surface(tube), all[k].data());
            return all;
        };
        const std::vector<qxLinear::Point> before = places();
        for (const int row : {0, 1, 3, 7})
            for (const double by : {1., 2.}) {
                ZqOwned<zq_surface> kept(zq_srf_copy(DAG_get_zq_surface(tube)));
                moveVertex(tube, 1, row, by);
                DAG_replace_zq_surface(tube, kept.release());
                MSG_send_update();
                const std::vector<qxLinear::Point> now = places();
                for (size_t k = 0; k < now.size(); ++k)
                    EXPECT_LT(distance(now[k], before[k]), 1e-6) << position << ' ' << row << ' ' << by;
            }
        MO_cmd_undo(edges.command());
        MO_cmd_delete(edges.command());
    }
}

/// However many steps that takes, and whoever else is pulled. The other leg follows, and comes back with what is put back.
TEST_F(Alignments, PairsLeaveLegsWhereTheyArePulled) {
    struct Case {
        const char* name;
        bool areSheets;
        double length;  ///< of the second one
        int curvature;
        std::vector<int> pulled;
        std::array<double, 3> by = {0, 0, 1};
    };
    for (const Case& each : {Case{"the first of two curves", false, 10, ALIGN_NONE, {0}},
                             Case{"the second one, which bends to the first", false, 10, ALIGN_SECOND, {1}},
                             Case{"beside a long leg", false, 90, ALIGN_BOTH, {0}},
                             Case{"both along their line", false, 10, ALIGN_BOTH, {0, 1}, {0.5, 0, 0}},
                             Case{"an edge", true, 10, ALIGN_NONE, {0}},
                             Case{"an edge beside long legs", true, 90, ALIGN_BOTH, {0}},
                             Case{"an edge with long legs", true, 90, ALIGN_BOTH, {1}}}) {
        SCOPED_TRACE(each.name);
        Dag_node* const nodes[] = {
            each.areSheets ? sheet(-10, 0, 0.1) : line({-10, 0, 0}, {0, 0, 0}),
            each.areSheets ? sheet(0.1, each.length, 0) : line({0.1, 0, 0}, {each.length, 0, 0})};
        AlignPair& pair = each.areSheets ? pairOf(edge(nodes[0], true), edge(nodes[1], false))
                                         : pairOf(MoContact(DagNodeInstance(nodes[0])),
                                                  MoContact(DagNodeInstance(nodes[1])));
        pair.partners[0].at = AlignPartner::At::End;
        pair.position = ALIGN_BOTH, pair.tangent = ALIGN_NEIGHBOURS, pair.curvature = each.curvature;
        ASSERT_EQ(MO_cmd_execute(pair.command()), 0);

        const double near = each.areSheets ? 1e-3 : 1e-9;
        /// Of both, from the joint inwards
        const auto rows = [&](int last) {
            std::vector<qxLinear::Point> places;
            for (const int i : {0, 1})
                for (int row = 1; row <= last; ++row)
                    if (each.areSheets)
                        for (int k = 0; k < 6; ++k)
                            places.emplace_back(DAG_get_zq_surface(nodes[i])->cv(k, i == 0 ? 5 - row : row));
                    else
                        places.emplace_back(DAG_get_zq_spline(nodes[i])->cv(i == 0 ? 3 - row : row));
            return places;
        };
        const auto expectRows = [&](const std::vector<qxLinear::Point>& places, const char* when) {
            const std::vector<qxLinear::Point> now = rows(2);
            for (size_t k = 0; k < now.size(); ++k) EXPECT_LT(distance(now[k], places[k]), near) << when;
        };
        const auto pull = [&](double share) {
            const qxLinear::Vector way = qxLinear::Vector(each.by.data()) * share;
            std::vector<qxLinear::Point> wanted = rows(1);
            for (const int i : each.pulled) {
                zq_surface* const sheet =
                    each.areSheets ? zq_srf_copy(DAG_get_zq_surface(nodes[i])) : nullptr;
                zq_spline* const curve = sheet ? nullptr : zq_copy(DAG_get_zq_spline(nodes[i]));
                const size_t columns = wanted.size() / 2;
                for (size_t k = 0; k < columns; ++k) {
                    double* const leg = sheet ? sheet->cv(int(k), i == 0 ? 4 : 1) : curve->cv(i == 0 ? 2 : 1);
                    for (int c = 0; c < 3; ++c) leg[c] += way[c];
                    wanted[i * columns + k] += way;
                }
                sheet ? DAG_replace_zq_surface(nodes[i], sheet) : DAG_replace_zq_spline(nodes[i], curve);
            }
            MSG_send_update();
            EXPECT_EQ(pair.command()->status, 0);
            const std::vector<qxLinear::Point> now = rows(1);
            for (const int i : each.pulled)
                for (size_t k = i * now.size() / 2; k < (i + 1) * now.size() / 2; ++k)
                    EXPECT_LT(distance(now[k], wanted[k]), near) << "pulled";
        };
        const std::vector<qxLinear::Point> before = rows(2);
        pull(1);
        const std::vector<qxLinear::Point> pulled = rows(2);
        MO_cmd_execute(pair.command());
        expectRows(pulled, "run again");
        pull(-1);
        expectRows(before, "put back");
        pull(0.5), pull(0.5);
        expectRows(pulled, "in two steps");

        if (each.areSheets) {
            zq_surface* const finer = zq_srf_copy(DAG_get_zq_surface(nodes[0]));
            zq_srf_add_kn(0.3, 1, true, finer, 0);
            DAG_replace_zq_surface(nodes[0], finer);
        } else {
            zq_spline* const finer = zq_copy(DAG_get_zq_spline(nodes[0]));
            zq_bs_add_kn(0.3, 1, finer);
            DAG_replace_zq_spline(nodes[0], finer);
        }
        MSG_send_update();
        const std::vector<qxLinear::Point> now = rows(2);
        for (size_t k = now.size() / 2; k < now.size(); ++k)
            EXPECT_LT(distance(now[k], pulled[k]), near) << "the other one, when a knot is put in";
    }
}

/// From wherever they were drawn.
TEST_F(Alignments, PairsMoveWholesWithTheirLegs) {
    for (const double y : {1., 5., 20.}) {
        Dag_node *const slave = sheet(y, y + 10, 0.1), *const master = sheet(-8, 0, 0.1);
        const double leg = legLength(*DAG_get_zq_surface(slave), {true, false}, 1, false);
        AlignPair& pair = pairOf(edge(slave, false), edge(master, true));
        pair.position = ALIGN_MOVE_FIRST;
        EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
        expectJoined(slave, master, JointOrder::Tangent);
        EXPECT_NEAR(legLength(*DAG_get_zq_surface(slave), {true, false}, 1, false), leg, 0.05 * leg) << y;
    }
}

/// Curvature is asked for by default, and a flat plate has no row for it.
TEST_F(Alignments, PairsOfPlatesTakeEditsOfTheirLegs) {
    Dag_node *const slave = sheet(0.5, 8, 0, 1), *const master = sheet(-8, 0, 0, 1);
    const AlignPair& pair = pairOf(edge(slave, false), edge(master, true));
    EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
    for (int i = 0; i < 2; ++i) {
        zq_surface* const longer = zq_srf_copy(DAG_get_zq_surface(slave));
        longer->cv(i, longer->v.cvCount() - 1)[1] += 2;
        DAG_replace_zq_surface(slave, longer);
        MSG_send_update();
        expectJoined(slave, master, JointOrder::Curvature);
        const zq_surface& now = *DAG_get_zq_surface(slave);
        EXPECT_NEAR(now.cv(i, now.v.cvCount() - 1)[1], 10, 1e-6);
    }
}

/// The part that is aligned comes to lie there, however the sheets were drawn, and the rest of them doesn't swing.
TEST_F(Alignments, PairsMeetAlongPartsOfTheirEdges) {
    struct Case {
        int degree;
        double wave, from, to;
        std::optional<UvChange> turned = {};
    };
    for (const Case& each : {Case{3, 0, 0.3, 0.7}, Case{5, 0, 0.3, 0.7, UvChange::Swap},
                             Case{5, 0.6, 0.3, 0.7}, Case{5, 0.6, 0.3, 0.7, UvChange::ReverseU},
                             Case{3, 0.6, 0.5, 1}, Case{7, 0.6, 0, 0.5, UvChange::ReverseBoth}}) {
        SCOPED_TRACE(testing::Message() << each.degree << " " << each.wave << " " << each.from);
        Dag_node *slave = sheet(0, 8, 0, each.degree), *master = sheet(-8, 0, each.wave);
        lift(master, 0.1);
        const auto part = [&](Dag_node* node, bool atEnd) {
            const auto& v = DAG_get_zq_surface(node)->v;
            return MoContact(DagNodeInstance(node), MO_CmdContact::AtV, atEnd ? v.end() : v.start(),
                             {each.from, each.to});
        };
        AlignPair& pair = pairOf(part(slave, false), part(master, true));
        pair.tangent = pair.curvature = ALIGN_NONE;
        if (each.turned) edit([&] { ASSERT_TRUE(mo_srf_node_reverse_dir(slave, *each.turned)); });
        EXPECT_EQ(MO_cmd_execute(pair.command()), 0);

        ZqOwned<zq_surface> now(zq_srf_copy(DAG_get_zq_surface(slave)));
        if (each.turned) MO_turn_surface(now.get(), *each.turned);
        const auto theirs = MO_copy_world_surface(master);
        for (int i = 0; i <= 50; ++i) {
            const double t = std::lerp(each.from, each.to, i / 50.);
            double P[3], Q[3], uv[2];
            zq_eval2_0(std::lerp(now->u.start(), now->u.end(), t), now->v.start(), now.get(), P);
            ASSERT_TRUE(zq_cls_pt_srf(theirs.get(), P, uv));
            zq_eval2_0(uv[0], uv[1], theirs.get(), Q);
            EXPECT_LT(std::hypot(P[0] - Q[0], P[1] - Q[1], P[2] - Q[2]), 1e-3) << t;
        }
        for (int i = 0; i < now->u.cvCount() * now->v.cvCount(); ++i)
            EXPECT_LT(std::abs(now->cvs[i * now->stride() + 2]), 0.2 + 3 * each.wave);
        for (const double knot : now->u.knots)
            EXPECT_TRUE(knot == now->u.start() || knot == now->u.end() ||
                        std::ranges::count(now->u.knots, knot) == 1);
    }
}

/// What is asked of the joint stays.
TEST_F(Alignments, PairsStaySmoothWithOtherTangents) {
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
        double leg = 0;
        for (const std::array<double, 2>& tangents : {std::array{1., 1.}, {0.5, 0.5}, {2., 1.}, {1., 3.}}) {
            const int degree = order == JointOrder::Tangent ? 3 : 5;
            Dag_node *slave = sheet(0.5, 8, 0, degree), *master = sheet(-8, 0, 0.6);
            AlignPair& pair = pairOf(edge(slave, false), edge(master, true));
            setOrder(pair, order);
            pair.partners[0].tangents = tangents, pair.tolerances.curvature = 0.01;
            EXPECT_EQ(MO_cmd_execute(pair.command()), 0);

            expectJoined(slave, master, order);
            const double now = legLength(*DAG_get_zq_surface(slave), {true, false}, 1, false);
            if (leg == 0) leg = now;
            EXPECT_NEAR(now, tangents[0] * leg, 0.1 * leg);
        }
    }
}

/// Those that a former run has put there go again, also where nothing gives way.
TEST_F(Alignments, PairsPutTheKnotsInThatWereAskedFor) {
    Dag_node *a = line({0, 0, 0}, {10, 0, 0}), *b = line({5, 2, 0}, {5, 8, 0});
    AlignPair& pair = pairOf(MoContact(DagNodeInstance(b)), MoContact(DagNodeInstance(a)));
    pair.tangent = pair.curvature = ALIGN_NONE;
    pair.partners[1].at = AlignPartner::At::Inside, pair.partners[1].knots = 1;
    for (const double share : {0.5, 0.3, 0.6, 0.8}) {
        std::vector<AlignPartner> partners = pair.partners;
        partners[1].share = share;
        change(&pair, &AlignPair::partners, partners);
        EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
        EXPECT_EQ(DAG_get_zq_spline(a)->cvCount(), 5);
        EXPECT_NEAR(DAG_get_zq_spline(a)->knots[3], share, 1e-9);
        EXPECT_NEAR(DAG_get_zq_spline(b)->cv(0)[0], 10 * share, 1e-9);
    }
    MO_cmd_undo(pair.command());
    EXPECT_EQ(DAG_get_zq_spline(a)->cvCount(), 4);

    Dag_node *slave = sheet(0.5, 8, 0), *master = sheet(-8, 4, 0);
    AlignPair& inside =
        pairOf(edge(slave, false), MoContact(DagNodeInstance(master), MO_CmdContact::AtV, 0.25));
    inside.tangent = inside.curvature = ALIGN_NONE, inside.partners[1].knots = 2;
    EXPECT_EQ(MO_cmd_execute(inside.command()), 0);
    EXPECT_EQ(std::ranges::count(DAG_get_zq_surface(master)->v.knots, 0.25), 2);
    EXPECT_NEAR(DAG_get_zq_surface(slave)->cv(2, 0)[1], -5, 1e-3);
}

/// Lines that meet the edge aslant lead off it as well.
TEST_F(Alignments, CurvesGoOnBeyondEdgesThatWereDrawnAslant) {
    for (const double slant : {-2., -1., 0., 1.}) {
        zq_surface* s = zq_bld_srf_Bez(3, 1, 1, 0);
        for (const int i : {0, 1})
            for (const int j : {0, 1})
                s->cv(i, j)[0] = 10 * i + 8 * slant * (j - 1), s->cv(i, j)[1] = 8 * (j - 1);
        Dag_node* const plate = add(s);
        for (const double degrees : {0., 30., 120., 135., 150., 180., -90.})
            for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
                const double from[] = {5, 0, 0}, way = degrees * M_PI / 180,
                             to[] = {5 + 3 * std::cos(way), 3 * std::sin(way), 0};
                zq_spline* spline = zq_bs_line_t2pt(0, 1, from, to);
                zq_set_deg_bs(spline, 3);
                Dag_node* const curve = DAG_new_spline_node(spline, "curve");
                DAG_insert_below(VO_getWorld(), curve);
                auto made = std::make_unique<Align>();
                made->setSlave(DagNodeInstance(curve), 0);
                ASSERT_TRUE(made->setMasters(0, {edge(plate, true)}));
                made->sides[0].order = order;
                const bool liesOnItself = slant == 0 && degrees == -90 && order == JointOrder::Tangent;
                EXPECT_EQ(MO_cmd_execute(install(std::move(made)).command()),
                          liesOnItself ? FoldsBack : Done);
                const double* const beside = DAG_get_zq_spline(curve)->cv(1);
                EXPECT_GT(beside[1], 0.4) << slant << " " << degrees;
                EXPECT_NEAR(beside[0] - 5, slant * beside[1], 1e-6) << slant << " " << degrees;
                EXPECT_NEAR(std::hypot(beside[0] - 5, beside[1]), 1, 1e-6);
            }
    }
}

TEST_F(Alignments, LegsKeepTheirLengthInCopiedSettings) {
    Dag_node* const master = sheet(-8, 0, 0);
    const Align &from = joined(sheet(0.5, 8, 0), master, JointOrder::Curvature),
                &to = joined(sheet(0.5, 20, 0, 3), master, JointOrder::Curvature);
    edit([&] { EXPECT_TRUE(MO_cmd_copy_settings(from.command(), to.command())); });
    MSG_send_update();
    for (const int row : {1, 2}) EXPECT_NEAR(to.leg(0, row, false), from.leg(0, row, false), 0.02) << row;
}
