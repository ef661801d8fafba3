// What is edited by hand after a command has made it: the edits go along when that moves with its inputs, and begin again where it gets
// another shape. Here are the stories; `EditedInputsOf.GoAlongWithWhatOthersMake` has all kinds.
#include "base/undo.h"
#include "commands/editors/align.h"
#include "commands/editors/align_pair.h"
#include "commands/editors/object_symmetric.h"
#include "commands/editors/shape_editor.h"
#include "commands/surfaces/skin.h"
#include "edited_inputs.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
#include "scene/layers/layers.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "scene/shapes/vertex_moves.h"

using namespace scene_test;
using qxLinear::Point, qxLinear::Vector;

namespace {

/// A sheet between three curves, which lie in a group. It lies beside that.
class EditedResults : public WithCommands {
 protected:
    struct Story {
        const char* name;
        void (*tell)(EditedResults&);
    };
    static const Story kStories[];

    Dag_node *car = nullptr, *sheet = nullptr;
    std::vector<Dag_node*> curves;
    MO_Command* editor = nullptr;
    VO_Universe* read = nullptr;

    void SetUp() override {
        WithCommands::SetUp();
        DAG_insert_beside(VO_getWorld(), car = DAG_new_node("car"));
        auto skin = std::make_unique<Skin>();
        for (const double x : {0., 40., 90.}) {
            curves.push_back(commands_test::put(bow(x)));
            DAG_group_general(car, curves.back(), true, true);
            skin->sections.emplace_back(on(curves.back()));
        }
        sheet = install(std::move(skin)).surface;
        DAG_set_name(sheet, "sheet");
    }
    void TearDown() override {
        if (read) VO_freeUniverse(&read, false), VO_setUniverse(m_universe);
        WithCommands::TearDown();
    }
    static Dag_node* bow(double x) {
        zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 2, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i < 5; ++i)
            curve->cv(i)[0] = x, curve->cv(i)[1] = 20 * i, curve->cv(i)[2] = i * (4 - i);
        return DAG_new_spline_node(curve, "bow");
    }
    /// A place of the sheet is pulled aside.
    void pull() {
        auto made = std::make_unique<ShapeEditor>();
        made->node.emplace(sheet);
        const zq_surface& shape = *DAG_get_zq_surface(sheet);
        made->addPoint((shape.u.start() + shape.u.end()) / 2, (shape.v.start() + shape.v.end()) / 2)
            .position += Vector(2, 1, 9);
        editor = install(std::move(made)).command();
    }

    static std::vector<Point> places(Dag_node* node) {
        const ZqOwned<zq_surface> shape = MO_copy_world_surface(node);
        std::vector<Point> all;
        for (const double u : {0., 0.3, 0.5, 1.})
            for (const double v : {0., 0.2, 0.5, 1.})
                all.push_back(nurbs::pointAt(*shape, std::lerp(shape->u.start(), shape->u.end(), u),
                                             std::lerp(shape->v.start(), shape->v.end(), v)));
        return all;
    }
    static void move(Dag_node* node, double x, double turn = 0) {
        DagTransform place = DAG_transform_get(node);
        place.translation[0] += x, place.rotation[2] += turn;
        DAG_transform_set(node, place);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    void storeAndRead() {
        commands_test::readBack(read);
        car = commands_test::findNamed("car"), sheet = commands_test::findNamed("sheet");
        curves = {DAG_get_first_child(car)};
    }
};

const EditedResults::Story EditedResults::kStories[] = {
    {"turned, then shifted", [](EditedResults& its) { move(its.car, 10, 70), move(its.car, 50); }},
    {"stored between two moves",
     [](EditedResults& its) { move(its.car, 50), its.storeAndRead(), move(its.car, 50); }},
    {"shifted, undone and done again",
     [](EditedResults& its) {
         edit([&] { move(its.car, 50); });
         undo(), MSG_send_update(), redo(), MSG_send_update();
     }},
    {"one curve after the other, from the last to the first",
     [](EditedResults& its) {
         for (auto curve = its.curves.rbegin(); curve != its.curves.rend(); ++curve) move(*curve, 50);
     }},
    {"one curve after the other, from the first to the last",
     [](EditedResults& its) {
         for (Dag_node* curve : its.curves) move(curve, 50);
     }},
    {"while the editor sleeps",
     [](EditedResults& its) {
         MO_cmd_set_frozen(its.editor, true), move(its.car, 50), move(its.car, 0, 30);
         MO_cmd_set_frozen(its.editor, false), MSG_send_update();
     }},
    {"after a vertex was moved by hand",
     [](EditedResults& its) {
         const double place[] = {7, 8, 9, 1};
         DAG_move_surface_cv(its.sheet, 1, 1, place), MSG_send_update(), move(its.car, 50);
     }},
    {"after transforms were written into it",
     [](EditedResults& its) {
         move(its.car, 50, 30), MO_zero_node_transforms(its.car), MSG_send_dag_modified(its.car);
         MSG_send_update(), move(its.car, 50);
     }},
};

TEST_F(EditedResults, TakeTheirEditsAlong) {
    for (const Story& story : kStories) {
        SCOPED_TRACE(story.name);
        pull();
        const std::vector<Point> before = places(sheet);
        const qxLinear::AffineMatrix from = MO_drawn_to_world(DagNodeInstance(curves[0]));
        story.tell(*this);
        const qxLinear::AffineMatrix step = *from.inverse() * MO_drawn_to_world(DagNodeInstance(curves[0]));
        const std::vector<Point> now = places(sheet);
        for (size_t i = 0; i < now.size(); ++i) EXPECT_LT(distance(now[i], before[i] * step), 1e-6) << i;
        TearDown(), curves.clear(), SetUp();
    }
}

/// As new ones would be: nothing of what they had done is left.
TEST_F(EditedResults, AreEditedAnewWhereTheyAreMadeAnew) {
    Dag_node* const beside = WithCommands::sheet({110, 0, 4}, {30, 0, 0}, {0, 80, 0});
    const auto joins = [&] {
        auto made = std::make_unique<AlignPair>();
        const zq_surface& shape = *DAG_get_zq_surface(sheet);
        made->first = MoContact(DagNodeInstance(sheet), MO_CmdContact::AtV, shape.v.end());
        made->second = MoContact(DagNodeInstance(beside), MO_CmdContact::AtU, 0);
        made->partners[0].tangents = {2, 3}, made->curvature = ALIGN_NONE;
        return install(std::move(made)).command();
    };
    const auto mirrors = [&] {
        const double origin[] = {45, 0, 0}, normal[] = {1, 0, 0};
        LY_set_symmetry_plane(0, origin, normal);
        auto made = std::make_unique<ObjectSymmetric>();
        made->setNode(DagNodeInstance(sheet));
        return install(std::move(made)).command();
    };
    const auto pulls = [&] { return pull(), editor; };
    for (const std::function<MO_Command*()>& add :
         {std::function<MO_Command*()>(joins), {mirrors}, {pulls}}) {
        MO_Command* const its = add();
        move(curves[1], 3);
        const std::vector<Point> now = places(sheet);
        MO_cmd_undo(its), MO_cmd_execute(its);
        const std::vector<Point> anew = places(sheet);
        for (size_t i = 0; i < now.size(); ++i)
            EXPECT_LT(distance(now[i], anew[i]), 1e-6) << its->row.name << i;
        MO_cmd_undo(its), MO_cmd_delete(its);
    }
}

/// Also what was joined there: nothing else knows of that any more.
TEST_F(EditedResults, KeepWhatTheyHadByACheckpoint) {
    const auto plateEdge = [&](double x, double end) {
        Dag_node* const plate = WithCommands::sheet({x, 0, 4}, {30, 0, 0}, {0, 80, 0});
        DAG_group_general(car, plate, true, true);
        return MoContact(DagNodeInstance(plate), MO_CmdContact::AtU, end);
    };
    auto made = std::make_unique<Align>();
    made->setSlave(DagNodeInstance(sheet), 0), made->setMasters(0, {plateEdge(-40, 1)});
    Align& align = install(std::move(made));
    align.makeCheckpoint();
    MO_cmd_edit(align.command(), [&](BaseCommand&) {
        align.sides[0] = {};
        return align.setSlave(DagNodeInstance(sheet), 2) == 0 && align.setMasters(0, {plateEdge(100, 0)});
    });
    MSG_send_update();
    const std::vector<Point> before = places(sheet);
    EXPECT_NEAR(before.front().x(), -10, 1e-3);
    EXPECT_NEAR(before.back().x(), 100, 1e-3);
    move(car, 50);
    const std::vector<Point> now = places(sheet);
    for (size_t i = 0; i < now.size(); ++i)
        EXPECT_LT(distance(now[i], before[i] + Vector(50, 0, 0)), 1e-6) << i;

    move(curves[1], 3);
    const std::vector<Point> anew = places(sheet);
    double most = 0;
    for (size_t i = 0; i < now.size(); ++i) most = std::max(most, distance(anew[i], now[i]));
    EXPECT_GT(most, 0.1) << "it has another shape";
    EXPECT_NEAR(anew.front().x(), 40, 1e-3);
    EXPECT_NEAR(anew.back().x(), 150, 1e-3);
    EXPECT_EQ(align.command()->status, 0);
}

}  // namespace
