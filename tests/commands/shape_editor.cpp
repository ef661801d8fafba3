#include "commands/editors/shape_editor.h"

#include "application/change.h"
#include "commands/history.h"
#include "display/entities/space_points.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/described/attribute_edits.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

class ShapeEditors : public WithCommands {
 protected:
    static Dag_node* wave() {
        zq_spline* wave = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 8, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i < wave->cvCount(); ++i) wave->cv(i)[0] = i, wave->cv(i)[1] = std::sin(i);
        return add(wave);
    }
    static Point at(const Dag_node* node, double t) {
        double point[4];
        zq_eval1_0(t, DAG_get_zq_spline(node), point);
        return Point(point) * MO_global_affine(node, true);
    }
    static void move(VO_Displayable* point, const Point& place) {
        edit([&] { DISP_point_set_position(point, place); });
        MSG_send_update();
    }
};

TEST_F(ShapeEditors, CurvesFollowTheirGuides) {
    Dag_node* const curve = wave();
    const ZqOwned<zq_spline> before(zq_copy(DAG_get_zq_spline(curve)));
    VO_Displayable* const guide = DISP_add_to_list(DISP_create_point({4, 5, 6}));
    auto made = std::make_unique<ShapeEditor>();
    made->node.emplace(curve);
    made->addPoint(3.5).positionGuide = guide;
    ShapeEditor& editor = install(std::move(made));
    EXPECT_TRUE(MO_cmd_modifies_in_place(editor.command()));
    EXPECT_LT(distance(at(curve, 3.5), Point(4, 5, 6)), 1e-9);
    const auto solved = editor.solved.get();
    move(guide, {4, 7, 6});
    EXPECT_LT(distance(at(curve, 3.5), Point(4, 7, 6)), 1e-9);
    EXPECT_EQ(editor.solved.get(), solved) << "nothing was solved anew";
    lift(curve, 10);
    EXPECT_LT(distance(at(curve, 3.5), Point(4, 7, 6)), 1e-9) << "wherever the node is";
    lift(curve, 0);

    MO_cmd_undo(editor.command());
    EXPECT_EQ(DAG_get_zq_spline(curve)->cvs, before->cvs);
}

TEST_F(ShapeEditors, CurvesStretchTurnAndMove) {
    Dag_node* const curve = wave();
    auto made = std::make_unique<ShapeEditor>();
    made->node.emplace(curve);
    made->addPoint(0).position = {0, 0, 2};
    made->addPoint(8).position = {0, 20, 2};
    made->way = ShapeEditWay::Stretch;
    ShapeEditor& editor = install(std::move(made));
    EXPECT_LT(distance(at(curve, 0), Point(0, 0, 2)), 1e-9);
    EXPECT_LT(distance(at(curve, 8), Point(0, 20, 2)), 1e-9);
    EXPECT_GT(at(curve, 4).y(), 5) << "all of it follows";

    const auto now = [&](ShapeEditWay way) {
        change(&editor, &ShapeEditor::way, way);
        MSG_send_update();
        EXPECT_EQ(editor.command()->status, 0);
    };
    now(ShapeEditWay::Turn);
    EXPECT_LT((at(curve, 8) - at(curve, 0) - Vector(0, 20, 0)).length(), 1e-6) << "about its start";
    const double width = distance(at(curve, 0), at(curve, 8));
    now(ShapeEditWay::Move);
    EXPECT_NEAR(distance(at(curve, 0), at(curve, 8)), 10, 0.1) << "its own length again";
    EXPECT_NEAR(width, 20, 0.5);
}

TEST_F(ShapeEditors, SurfacesTurnToNormalsAndHoldEdges) {
    zq_surface* sheet = zq_bld_srf(3, 3, 3, 6, 6, 0, 0, 0);
    zq_set_srf_sim_knu(sheet), zq_set_srf_sim_knv(sheet);
    for (int j = 0; j < 9; ++j)
        for (int i = 0; i < 9; ++i) sheet->cv(i, j)[0] = i, sheet->cv(i, j)[1] = j;
    Dag_node* const node = DAG_new_surface_node(sheet, "sheet");
    DAG_insert_below(VO_getWorld(), node);
    const ZqOwned<zq_surface> before(zq_copy(DAG_get_zq_surface(node)));
    auto made = std::make_unique<ShapeEditor>();
    made->node.emplace(node);
    EditPoint& point = made->addPoint(3, 3, true);
    point.position = {4, 4, 1};
    point.direction = {0, 0.6, 0.8};
    point.strength = 1.5;
    made->heldAtStartU = 2;
    ShapeEditor& editor = install(std::move(made));
    double values[3][4];
    const zq_surface& after = *DAG_get_zq_surface(node);
    zq_eval2_1(3, 3, &after, values[0], values[1], values[2]);
    EXPECT_LT(distance(Point(values[0]), Point(4, 4, 1)), 1e-9);
    Vector normal = cross(Vector(values[1]), Vector(values[2]));
    normal.normalize();
    EXPECT_LT((normal - Vector(0, 0.6, 0.8)).length(), 1e-9);
    double plain[3][4];
    zq_eval2_1(3, 3, before.get(), plain[0], plain[1], plain[2]);
    for (int k : {1, 2}) EXPECT_NEAR(Vector(values[k]).length(), 1.5 * Vector(plain[k]).length(), 1e-9);
    for (int i : {0, 1})
        for (int j = 0; j < 9; ++j)
            for (int c = 0; c < 3; ++c) EXPECT_EQ(after.cv(i, j)[c], before->cv(i, j)[c]);

    auto points = editor.points;
    points.push_back(points[0]);
    change(&editor, &ShapeEditor::points, points);
    MSG_send_update();
    EXPECT_NE(editor.command()->status, 0) << "one place is told twice where to go";
}

/// Two places within one span, one up and one down, both level: only a shape that leaves the room has them.
TEST_F(ShapeEditors, TellWhereTheySwingFarBeyondWhatWasPulled) {
    for (const double apart : {0.4, 2.5}) {
        zq_surface* sheet = zq_bld_srf(3, 3, 3, 4, 4, 0, 0, 0);
        zq_set_srf_sim_knu(sheet), zq_set_srf_sim_knv(sheet);
        for (int j = 0; j < 7; ++j)
            for (int i = 0; i < 7; ++i) sheet->cv(i, j)[0] = 15 * i, sheet->cv(i, j)[1] = 15 * j;
        Dag_node* const node = DAG_new_surface_node(sheet, "sheet");
        DAG_insert_below(VO_getWorld(), node);
        auto made = std::make_unique<ShapeEditor>();
        made->node.emplace(node);
        made->addPoint(1, 2, true).position[2] = 5;
        made->addPoint(1 + apart, 2, true).position[2] = -10;
        install(std::move(made), apart < 1 ? ShapeEditor::kSwings : 0);
        EXPECT_NEAR(WithCommands::at(node, 1, 2)[2], 5, 1e-6);
    }
}

/// Two places take the far end of an arc along as a lever does; close ones that bend it throw that away.
TEST_F(ShapeEditors, TellWhereStretchedCurvesSwing) {
    const struct {
        std::vector<std::pair<double, double>> places;  ///< shares of the arc, and how far they rise
        int status;
    } cases[] = {{{{0.9, 0}, {1, 10}}, 0},
                 {{{0, 0}, {0.5, 10}, {1, 0}}, 0},
                 {{{0.8, 0}, {0.9, 10}, {1, 0}}, ShapeEditor::kSwings},
                 {{{1, 0}, {0.8, 0}, {0.9, 10}}, ShapeEditor::kSwings}};
    for (const auto& [places, status] : cases) {
        const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, start[] = {100, 0, 0};
        Dag_node* const arc = add(zq_bs_carc_ang(centre, up, 100, start, 0, M_PI / 2));
        const zq_spline& shape = *DAG_get_zq_spline(arc);
        auto made = std::make_unique<ShapeEditor>();
        made->node.emplace(arc);
        made->way = ShapeEditWay::Stretch;
        for (const auto& [share, rise] : places)
            made->addPoint(std::lerp(shape.start(), shape.end(), share)).position[2] = rise;
        install(std::move(made), status);
    }
}

/// Edits go on where they were when a shape is turned round.
TEST_F(ShapeEditors, FollowNewParameters) {
    zq_surface* flat = zq_bld_srf(3, 3, 3, 6, 6, 0, 0, 0);
    zq_set_srf_sim_knu(flat), zq_set_srf_sim_knv(flat);
    for (int j = 0; j < 9; ++j)
        for (int i = 0; i < 9; ++i) flat->cv(i, j)[0] = i, flat->cv(i, j)[1] = 2 * j;
    Dag_node *const sheet = DAG_new_surface_node(flat, "sheet"), *const curve = wave();
    DAG_insert_below(VO_getWorld(), sheet);
    auto made = std::make_unique<ShapeEditor>();
    made->node.emplace(sheet);
    made->addPoint(1.5, 3, true).position[2] = 1;
    made->heldAtStartU = 2;
    ShapeEditor& surfaces = install(std::move(made));
    made = std::make_unique<ShapeEditor>();
    made->node.emplace(curve);
    made->addPoint(2, 0, true).position[2] = 1;
    ShapeEditor& curves = install(std::move(made));

    const ZqOwned<zq_surface> sheetBefore(zq_srf_copy(DAG_get_zq_surface(sheet)));
    const ZqOwned<zq_spline> curveBefore(zq_copy(DAG_get_zq_spline(curve)));
    edit([&] {
        ASSERT_TRUE(mo_srf_node_reverse_dir(sheet, UvChange::ReverseU));
        ASSERT_TRUE(mo_srf_node_reverse_dir(sheet, UvChange::Swap));
        ASSERT_TRUE(MO_reverse_curve(DAG_get_spline_surface(curve)));
        ASSERT_TRUE(DAG_edit_zq_spline(DAG_get_spline_surface(curve), Vertices::Keep,
                                       [](zq_spline* its) { return zq_bs_chv_ln(its, 5, 6) == 0; }));
    });
    for (ShapeEditor* editor : {&surfaces, &curves}) EXPECT_EQ(MO_cmd_execute(editor->command()), 0);
    const ZqOwned<zq_surface> sheetNow(zq_srf_copy(DAG_get_zq_surface(sheet)));
    MO_turn_surface(sheetNow.get(), UvChange::Swap), MO_turn_surface(sheetNow.get(), UvChange::ReverseU);
    for (size_t i = 0; i < sheetNow->cvs.size(); ++i)
        ASSERT_NEAR(sheetNow->cvs[i], sheetBefore->cvs[i], 1e-9) << i;
    const ZqOwned<zq_spline> curveNow(zq_copy(DAG_get_zq_spline(curve)));
    zq_bs_dir_rev(curveNow.get());
    for (size_t i = 0; i < curveNow->cvs.size(); ++i)
        ASSERT_NEAR(curveNow->cvs[i], curveBefore->cvs[i], 1e-9) << i;
}

/// Whatever range the parameters of the other one have.
TEST_F(ShapeEditors, EditsGoOnWhereAnotherShapeTakesThePlace) {
    Dag_node *const curve = wave(), *const other = wave();
    auto made = std::make_unique<ShapeEditor>();
    made->node.emplace(curve);
    made->addPoint(4).position = {3, 0, 5};
    ShapeEditor& editor = install(std::move(made));
    edit([&] {
        ASSERT_TRUE(DAG_edit_zq_spline(DAG_get_spline_surface(other), Vertices::Keep,
                                       [](zq_spline* its) { return zq_bs_chv_ln(its, 10, 12) == 0; }));
    });
    ASSERT_TRUE(MO_cmd_replace(editor.command(), CommandThing(curve), CommandThing(other)));
    MSG_send_update();
    EXPECT_LT(distance(at(other, 11), Point(3, 0, 5)), 1e-9);
}

TEST_F(ShapeEditors, MovedCurvesComeBackWithTheirLength) {
    Dag_node* const curve = line({{{0, 0, 0}}, {{10, 0, 0}}});
    auto made = std::make_unique<ShapeEditor>();
    made->node.emplace(curve);
    made->way = ShapeEditWay::Move;
    const zq_spline& shape = *DAG_get_zq_spline(curve);
    made->addPoint(shape.start());
    made->addPoint(shape.end()).position = {10, 0, -3};
    install(std::move(made));
    for (const double length : {10, 7, 10}) {
        edit([&] {
            DAG_replace_zq_spline(curve, zq_bs_line_2pt(Point().data(), Point(length, 0, 0).data()));
        });
        MSG_send_update();
        const zq_spline& now = *DAG_get_zq_spline(curve);
        EXPECT_LT(distance(at(curve, now.end()), Point(10, 0, -3)), 1e-9);
    }
    EXPECT_LT(distance(at(curve, DAG_get_zq_spline(curve)->start()), Point(0, 0, -3)), 1e-9);
}

/// Whatever rounding makes of them
TEST_F(ShapeEditors, MovedCurvesGoWithTheFirstOfTwoThatGoEquallyFar) {
    for (int i = 1; i < 8; ++i) {
        Dag_node* const curve = wave();
        const Point before = at(curve, 0);
        auto made = std::make_unique<ShapeEditor>();
        made->node.emplace(curve);
        made->way = ShapeEditWay::Move;
        made->addPoint(0.37 * i).position[2] += 0.7;
        made->addPoint(8 - 0.41 * i).position[0] += 0.7;
        install(std::move(made));
        EXPECT_LT((at(curve, 0) - before - Vector(0, 0, 0.7)).length(), 1e-9) << i;
    }
}

TEST_F(ShapeEditors, CurvesOnSurfacesKeepToThem) {
    const double corners[][3] = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}};
    Dag_node* const sheet = DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet");
    DAG_insert_below(VO_getWorld(), sheet);
    const zq_surface& surface = *DAG_get_zq_surface(sheet);
    zq_spline* drawn = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 5, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i < 8; ++i) {
        drawn->cv(i)[0] = std::lerp(surface.u.start(), surface.u.end(), 0.1 + 0.1 * i);
        drawn->cv(i)[1] = std::midpoint(surface.v.start(), surface.v.end());
    }
    MO_Curve_on_Surface* const curve = DAG_create_curve_on_surface(sheet, drawn);
    const std::vector<double> before = curve->spline->cvs;
    VO_Displayable* const guide = DISP_add_to_list(DISP_create_point({6, 7, 3}));
    auto made = std::make_unique<ShapeEditor>();
    made->onSurface.emplace(curve);
    made->addPoint(2.5).positionGuide = guide;
    const ShapeEditor& editor = install(std::move(made));
    const MoContact contact(DagNodeInstance(sheet), curve);
    EXPECT_LT(distance(contact.evaluateDerivatives(2.5)->point, Point(6, 7, 0)), 1e-6);
    MO_cmd_undo(editor.command());
    EXPECT_EQ(curve->spline->cvs, before);
}

}  // namespace
