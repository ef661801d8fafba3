// What is made along the edges of surfaces that wait, as patches of a network do while one of its curves is out of it.
#include "base/undo.h"
#include "commands/history.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/curve_network.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/meeting_points.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/skin.h"
#include "commands/trim/absent.h"
#include "commands/trim/curve_trim.h"
#include "edited_inputs.h"
#include "nurbs/boxes.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/sweeps/extrude.h"

using qxLinear::Point;

namespace commands_test {

namespace {

using Box = std::array<Point, 2>;

/// What a command shows, from corner to corner.
std::vector<Box> shown(const MO_Command* command) {
    std::vector<Box> all;
    const auto add = [&](const zq_mmbox& box) { all.push_back({Point(box.min), Point(box.max)}); };
    for (const MO_CmdReference* made = command->targets; made; made = made->next)
        if (made->curve) {
            if (!DAG_is_curve_waiting(made->curve)) add(*zq_box(made->curve->spline));
        } else if (MO_is_absent(made->node)) {
            continue;
        } else if (const zq_surface* surface = DAG_get_zq_surface(made->node)) {
            add(*zq_box(surface));
        } else if (const zq_spline* curve = DAG_get_zq_spline(made->node)) {
            add(*zq_box(curve));
        }
    return all;
}
bool areSame(const std::vector<Box>& a, const std::vector<Box>& b) {
    return std::ranges::is_permutation(a, b, [](const Box& its, const Box& other) {
        return distance(its[0], other[0]) + distance(its[1], other[1]) < 1e-3;
    });
}

/// A surface that rises from the curve, in its place.
Dag_node* wallOn(Dag_node* curve) {
    const zq_spline* const foot = DAG_get_zq_spline(curve);
    if (!foot) return nullptr;
    ZqOwned<zq_spline> up(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1));
    up->cv(1)[2] = 4;
    Extruded made = MO_extrude_surface(*foot, *up, ExtrudeForm::Flat, Point(0, 0, 0), 1e-3);
    return made.surface ? put(DAG_new_surface_node(made.surface.release(), "wall")) : nullptr;
}

class WaitingInputs : public scene_test::Scene, public testing::WithParamInterface<EditedInputs> {};

TEST_P(WaitingInputs, TakeTheirResultsAlong) {
    const EditedInputs& kind = GetParam();
    for (int waiting = 0; waiting < kind.count; ++waiting) {
        SCOPED_TRACE(waiting);
        std::vector<Dag_node*> nodes;
        for (int i = 0; i < kind.count; ++i) nodes.push_back(kind.draw(i));
        Dag_node* const wall = wallOn(nodes[waiting]);
        if (!wall) continue;
        nodes[waiting] = wall;
        MO_Command* const command = MO_cmd_add(kind.number, kind.make(nodes));
        if (!MO_cmd_install(command) || !isShownWith(kind, MO_cmd_execute(command))) continue;
        MSG_send_update();
        const int status = command->status;
        const std::vector<Box> before = shown(command);
        for (int i = 0; i < 2; ++i) {
            MO_set_absent(wall, true);
            MSG_send_update();
            const bool isTold = command->status != 0 && command->status != status;
            EXPECT_TRUE(isTold || shown(command).size() < before.size());
            MO_set_absent(wall, false);
            MSG_send_update();
            EXPECT_EQ(command->status, status);
            EXPECT_TRUE(areSame(shown(command), before));
        }
    }
}

/// What reads the surface itself keeps to it: knots stay where they were added, and curves as they were cut.
std::vector<EditedInputs> alongEdges() {
    std::vector<EditedInputs> kinds(kEditedCurves.begin(), kEditedCurves.end());
    kinds.insert(kinds.end(), kEditedFaces.begin(), kEditedFaces.end());
    std::erase_if(kinds, [](const EditedInputs& kind) {
        return kind.number == MeetingPoints::kNumber || kind.number == CurveTrim::kNumber;
    });
    return kinds;
}
INSTANTIATE_TEST_SUITE_P(AlongEdges, WaitingInputs, testing::ValuesIn(alongEdges()), EditedInputsOf::nameOf);

class WaitingPatches : public scene_test::WithCommands {
 protected:
    static bool isLast(const MoContact& curve) { return curve.node()->name == std::string("last"); }
    /// All that commands have made.
    static std::vector<Box> sight() {
        std::vector<Box> all;
        for (const MO_Command* command : MO_commands()) {
            const std::vector<Box> its = shown(command);
            all.insert(all.end(), its.begin(), its.end());
        }
        return all;
    }
};

/// Also after an undo, and from a file that was written meanwhile.
TEST_F(WaitingPatches, TakeAlongAllThatStandsOnThem) {
    auto made = std::make_unique<CurveNet>();
    for (const double at : {0., 50., 100.}) {
        made->curves.emplace_back(on(line({{{0, at, 0}}, {{100, at, 0}}})));
        made->curves.emplace_back(on(line({{{at, 0, 0}}, {{at, 100, 0}}})));
    }
    DAG_set_name(made->curves.back()->node(), "last");
    const CurveNet& net = install(std::move(made));
    const auto isBeyond = [](Dag_node* patch) {
        const zq_mmbox& box = *zq_box(DAG_get_zq_surface(patch));
        return box.min[0] > 49 && box.min[1] < 1;
    };
    const auto patch = std::ranges::find_if(net.surfaces, isBeyond);
    ASSERT_NE(patch, net.surfaces.end());
    std::vector<MoContact> edges;
    for (const auto way : {MO_CmdContact::AtU, MO_CmdContact::AtV})
        for (const double at : {0., 1.}) edges.emplace_back(DagNodeInstance(*patch), way, at);
    const auto outer = std::ranges::find_if(edges, [](const MoContact& edge) {
        return edge.xyzCurve(true) && zq_box(edge.xyzCurve(true))->max[1] < 1;
    });
    ASSERT_NE(outer, edges.end());

    auto skin = std::make_unique<Skin>();
    skin->sections = {*outer, on(line({{{50, -9, -30}}, {{100, -9, -30}}}))};
    Dag_node* const wall = install(std::move(skin)).surface;
    auto offset = std::make_unique<Offset>();
    offset->surfaces = {wall}, offset->distance = 3;
    Dag_node* const inner = install(std::move(offset)).results().at(0);
    auto lip = std::make_unique<Extrude>();
    lip->shape = MoContact(DagNodeInstance(inner), MO_CmdContact::AtV, DAG_get_zq_surface(inner)->v.start());
    lip->path = on(line({{{0, 0, 0}}, {{0, -20, 0}}}));
    install(std::move(lip));
    auto cuts = std::make_unique<CrossSections>();
    cuts->nodes = {DagNodeInstance(inner)}, cuts->rows = {{2, -20, -10, 10}};
    install(std::move(cuts));
    MSG_send_update();

    const std::vector<Box> before = sight();
    const auto put = [&](bool isThere) {
        scene_test::edit([&] {
            MO_Command* const network = MO_cmd_find_by_type(CurveNet::kNumber);
            MO_cmd_edit(network, [&](BaseCommand& object) {
                auto& curves = static_cast<CurveNet&>(object).curves;
                if (isThere)
                    curves.emplace_back(on(findNamed("last")));
                else
                    std::erase_if(curves, [](const auto& its) { return isLast(its); });
                return true;
            });
            MSG_send_update();
        });
    };
    const auto expectAway = [&] {
        for (const Box& box : sight()) EXPECT_LT(box[1].x(), 51);
    };
    for (int i = 0; i < 2; ++i) {
        put(false), expectAway();
        put(true);
        EXPECT_TRUE(areSame(sight(), before));
    }
    put(false), scene_test::undo(), MSG_send_update();
    EXPECT_TRUE(areSame(sight(), before));
    scene_test::redo(), MSG_send_update();
    expectAway();
    while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
        DAG_insert_beside(VO_getWorld(), first);  // files have no others
    VO_Universe* read = nullptr;
    readBack(read);
    expectAway();
    put(true);
    EXPECT_TRUE(areSame(sight(), before));
    qxUndo::getInstalledManager()->clear();
    VO_freeUniverse(&read, false);
    VO_setUniverse(m_universe);
}

}  // namespace

}  // namespace commands_test
