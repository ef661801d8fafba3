// Whole scenes: what is written of them, where it lies, and how it hangs together.
#include <BRepAdaptor_Surface.hxx>
#include <TopoDS.hxx>
#include <cstdarg>
#include <cstdio>
#include <fstream>
#include <numbers>
#include <set>

#include "../nurbs/bodies.h"
#include "../scene/shapes.h"
#include "animation/constraints/constraints.h"
#include "fixture.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "picking/pick_lists.h"
#include "scene/copies/instances.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "system/user_messages.h"

namespace {

using namespace iges_tests;
using std::numbers::pi;

class Scenes : public IgesScene {
 protected:
    static void move(Dag_node* node, double x, double scale = 1) {
        DagTransform transform;
        transform.translation[0] = x;
        transform.scale[0] = scale;
        DAG_transform_set(node, transform);
    }
    static Dag_node* plate(const char* name = "plate") {
        return DAG_new_surface_node(makePlane(5, 10).release(), name);
    }
};

/// Through the corners of a twisted polygon.
zq_spline* periodicCurve() {
    zq_cpl corners;
    for (int i = 0; i < 9; ++i)
        for (const double c : {3 * std::cos(0.7 * i), 2 * std::sin(0.7 * i), std::sin(1.4 * i)})
            corners.values.push_back(c);
    zq_spline* curve = zq_bsp_cub_fit_cpl(&corners, 1e-6);
    EXPECT_EQ(curve->form, ZQ_FORM_PERIODIC);
    return curve;
}

TEST_F(Scenes, CurvesKeepTheirLengths) {
    const double centre[] = {1, 2, 3}, normal[] = {1, 1, 1}, from[] = {0, 0, 0}, to[] = {3, 4, 0};
    const double a[] = {4, 0, 0}, b[] = {0, 2, 0};
    const struct {
        const char* name;
        zq_spline* curve;
        int type;
    } cases[] = {
        {"line", zq_bs_line_2pt(from, to), 110},           {"polyline", scene_test::newSpline(1, 3), 106},
        {"circle", zq_bs_cir_CrN(centre, 5, normal), 126}, {"ellipse", zq_bs_ell(from, a, b, 0, 3), 126},
        {"cubic", scene_test::newSpline(), 126},           {"periodic", periodicCurve(), 126}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        MO_delete_all();
        const double length = zq_len_bs(c.curve, 1e-9);
        add(DAG_new_spline_node(c.curve, c.name));
        for (const int units : {1, 2, 10}) {
            dt_options.store.iges_units = units;
            const ReadFile file = stored();
            EXPECT_NEAR(file.length(), length, 1e-5 * length);
            const std::vector<Entity> written = file.entities(c.type);
            ASSERT_EQ(written.size(), 1);
            EXPECT_EQ(written[0].label, std::string(c.name).substr(0, 8));
        }
    }
}

TEST_F(Scenes, BodiesKeepTheirFaces) {
    const Surface top = makePlane(), bottom = makeSheet(5, 10, [](double, double) { return -2.0; });
    Shell body = makeSlab(*top, *bottom, 2, {{3, 3, 1}});
    double area = 0;
    int faces = 0;
    zq_for_ring(body->first, [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9), ++faces; });
    add(DAG_new_shell_node(body.release(), "body"));
    const ReadFile file = stored();
    EXPECT_EQ(file.count(TopAbs_FACE), faces);
    EXPECT_NEAR(file.area(), area, 1e-5 * area);
    EXPECT_EQ(file.entities(402).size(), 1) << "its faces stay together";
    EXPECT_EQ(file.entities(144).front().label, "face1");
}

TEST_F(Scenes, InstancesStandWhereTheyAppear) {
    Dag_node* first = add(plate());
    Dag_node* second = DAG_instance_node(first, true);
    ASSERT_NE(second, nullptr);
    move(second, 20, -0.5);  // mirrored, too
    EXPECT_NEAR(stored().area(), 150, 1e-4);
    std::set<std::string> names;
    for (const Entity& each : stored().entities(128)) names.insert(each.label);
    EXPECT_EQ(names, (std::set<std::string>{first->name, second->name}));
    const auto [low, high] = stored().rangeOfX();
    EXPECT_NEAR(low, 0, 1e-5);
    EXPECT_NEAR(high, 20, 1e-5) << "from 15 to 20";
    const Variables firstAlone(Values{{"IGES_OUT_INSTANCE_COPIES", "0"}});
    EXPECT_NEAR(stored().area(), 100, 1e-4);
    PK_clear_picks();
    PK_pick_item(ITEM_NODE, second, nullptr);
    EXPECT_NEAR(stored(StoreScope::Active).area(), 50, 1e-4);
    PK_pick_item(ITEM_NODE, first, nullptr);
    EXPECT_NEAR(stored(StoreScope::Active).area(), 100, 1e-4);
    PK_clear_picks();
}

/// The z component of the normals that a file's faces have in their middles.
std::vector<double> normalsUp(const ReadFile& file) {
    std::vector<double> found;
    for (TopExp_Explorer each(file.shape(), TopAbs_FACE); each.More(); each.Next()) {
        const BRepAdaptor_Surface face(TopoDS::Face(each.Current()));
        gp_Pnt point;
        gp_Vec u, v;
        face.D1((face.FirstUParameter() + face.LastUParameter()) / 2,
                (face.FirstVParameter() + face.LastVParameter()) / 2, point, u, v);
        found.push_back((u ^ v).Normalized().Z());
    }
    return found;
}

TEST_F(Scenes, MirroredSurfacesKeepTheirOuterSide) {
    for (const bool isTrimmed : {false, true}) {
        const Variables trims(Values{{"IGES_OUT_SURF_AS_TRIM", isTrimmed ? "1" : "0"}});
        for (const double scale : {1, -1}) {
            MO_delete_all();
            move(add(plate()), 0, scale);
            EXPECT_EQ(normalsUp(stored()), std::vector{1.0}) << isTrimmed << scale;
        }
    }
}

TEST_F(Scenes, SymmetricLayersShowBothHalves) {
    const double origin[3] = {0, 0, 0}, normal[3] = {1, 0, 0};
    const int layer = LY_create(false);
    LY_set_symmetric_of(layer, true);
    LY_set_symmetry_plane(layer, origin, normal);
    Dag_node* leaf = add(plate());
    leaf->layer = layer;
    MO_symm_allow_all();
    MO_symm_refresh_layers();
    const auto [low, high] = stored().rangeOfX();
    EXPECT_NEAR(low, -10, 1e-5);
    EXPECT_NEAR(high, 10, 1e-5);
}

TEST_F(Scenes, WhatIsPickedIsWrittenAlone) {
    Dag_node* group = add(DAG_new_node("group"));
    Dag_node* one = add(plate("one"), group);
    add(plate("two"), group);
    add(plate("three"));
    PK_clear_picks();
    EXPECT_FALSE(igesExportMain(path, StoreScope::Active)) << "nothing is";
    PK_pick_item(ITEM_NODE, one, group);
    const ReadFile file = stored(StoreScope::Active);
    ASSERT_EQ(file.entities(128).size(), 1);
    EXPECT_EQ(file.entities(128)[0].label, "one");
    CN_make_constraint(CN_Kind::Point, one, add(plate("goal")));
    EXPECT_EQ(stored(StoreScope::Active).entities(128).size(), 2) << "with what it needs";
    PK_clear_picks();
}

TEST_F(Scenes, GroupsAndLevels) {
    Dag_node* group = add(DAG_new_node("group"));
    for (const char* name : {"one", "two"}) add(plate(name), group);
    add(plate("alone"));
    DAG_set_disp_invisible(DAG_get_first_child(group), true);
    const int named = LY_create(false), plain = LY_create(false);
    LY_set_name(named, "LEVEL12");
    DAG_get_first_child(group)->layer = named;
    DAG_get_last_child(group)->layer = plain;

    const std::vector<Entity> groups = stored().entities(402), surfaces = stored().entities(128);
    ASSERT_EQ(groups.size(), 1);
    EXPECT_EQ(groups[0].form, 7);
    EXPECT_EQ(groups[0].label, "group");
    ASSERT_EQ(surfaces.size(), 3);
    for (const Entity& surface : surfaces) {
        SCOPED_TRACE(surface.label);
        EXPECT_EQ(surface.subordinate, surface.label == "alone" ? 0 : 2);
        EXPECT_EQ(surface.isBlank, surface.label == "one");
        EXPECT_EQ(surface.level, surface.label == "one" ? 12 : surface.label == "two" ? plain : 0);
    }
}

TEST_F(Scenes, LevelsComeFromSetsWhenAsked) {
    dt_options.iges.levelsFromSets = true;
    Dag_node* group = add(DAG_new_node("group"));
    Dag_node* nodes[] = {add(plate("both"), group), add(plate("again"), group), add(plate("one"))};
    Set* three = ST_findOrCreateSet("LEVEL3", true);
    Set* seven = ST_findOrCreateSet("LEVEL7", true);
    ST_addItem(three, ST_NODE, group, nullptr);
    for (Dag_node* node : nodes) ST_addItem(seven, ST_NODE, node, nullptr);
    const ReadFile file = stored();
    EXPECT_EQ(file.entities(406).size(), 1) << "both share it";
    std::map<std::string, int> levels;
    for (const Entity& surface : file.entities(128)) levels[surface.label] = surface.level;
    EXPECT_LT(levels["both"], 0);
    EXPECT_EQ(levels["both"], levels["again"]);
    EXPECT_EQ(levels["one"], 7);
}

TEST_F(Scenes, MeshesAreWrittenOnRequest) {
    qxGeom::CompactMesh mesh;
    mesh.vertices = {{0, 0, 0}, {3, 0, 0}, {0, 4, 0}, {0, 0, 5}};
    mesh.triangles = {{0, 1, 2}, {1, 2, 3}};
    add(DAG_new_mesh(MO_meshCreate(mesh), "mesh"));
    EXPECT_FALSE(igesExportMain(path, StoreScope::All)) << "nothing else is there";
    const Variables meshes(Values{{"VOREL_IGES_EXPORT_MESH", ""}});
    const ReadFile file = stored();
    EXPECT_EQ(file.entities(106).size(), 2);
    EXPECT_EQ(file.entities(124).size(), 1) << "the first one lies flat";
    EXPECT_EQ(file.entities(402).size(), 1);
    const double across = std::sqrt(9 + 25.0), back = std::sqrt(16 + 25.0);
    EXPECT_NEAR(file.length(), 3 + 4 + 5 + 5 + across + back, 1e-5);
}

TEST_F(Scenes, FacesAreTrimmedPlanes) {
    const double centre[] = {1, 2, 3}, normal[] = {0, 1, 1};
    add(DAG_new_face_node(zq_bs_cir_CrN(centre, 2, normal), "disc"));
    EXPECT_NEAR(stored().area(), 4 * std::acos(-1.0), 1e-4);
}

TEST_F(Scenes, CurvesBecomePowers) {
    dt_options.iges.parametricSplines = true;
    dt_options.iges.rebuildTolerance = 1e-4F;
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1};
    ZqOwned<zq_spline> high(scene_test::newSpline(3, 4));
    high->cv(2)[2] = 5;
    zq_set_deg_bs(high.get(), 5);
    for (zq_spline* curve : {high.release(), zq_bs_cir_CrN(centre, 3, normal), periodicCurve()}) {
        MO_delete_all();
        const double length = zq_len_bs(curve, 1e-9);
        add(DAG_new_spline_node(curve, "curve"));
        const ReadFile file = stored();
        EXPECT_EQ(file.entities(112).size(), 1);
        EXPECT_NEAR(file.length(), length, 1e-3);
    }
}

TEST_F(Scenes, SimplerReadersGetLines) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 6};
    zq_surface* tube = zq_srf_cyl(from, to, 2);
    const double area = zq_area_srf(tube, 1e-9);
    Dag_node* node = add(DAG_new_surface_node(tube, "tube"));
    const double along[] = {0, 1, 0}, across[] = {tube->u.end(), 1, 0};
    DAG_create_curve_on_surface(node, zq_bs_line_2pt(along, across));
    EXPECT_NEAR(stored().length(), 3 * 4 * pi + 2 * 6, 1e-3)
        << "two rims, both sides of the seam, and the curve";
    {
        const Variables lines(Values{{"IGES_OUT_POLY", "1"}});
        const ReadFile file = stored();
        EXPECT_NEAR(file.area(), area, 0.01 * area);
        EXPECT_EQ(file.entities(106).size(), 1) << "the curve on it";
    }
    dt_options.store.iges_output_style = 1;
    const ReadFile file = stored();
    EXPECT_EQ(file.count(TopAbs_FACE), 0);
    EXPECT_NEAR(file.length(), 5 * 6 + 2 * 4 * pi + 4 * pi, 1e-2)
        << "lines at its knots, and the curve on it";
}

std::string told;
void hear(const char* format, ...) {
    va_list behind;
    va_start(behind, format);
    char text[200];
    std::vsnprintf(text, sizeof text, format, *va_arg(behind, va_list*));
    va_end(behind);
    told += text;
}

TEST_F(Scenes, WhatLacksACurveIsLeftOutAndTold) {
    for (const char* name : {"whole", "broken"}) {
        Dag_node* node = plate(name);
        DAG_add_zq_face(node, zq_face_srf(DAG_get_zq_surface(node)));
        zq_face* face = DAG_get_first_trim_region(node);
        face->outer = zq_bld_srf_bnd(face->surface, 1);
        face->outer->face = face;
        DAG_update_trim_info(node);
        if (*name == 'b') zq_delete(&face->outer->first->pedge);
        add(node);
    }
    told.clear();
    api_set_message_function(hear);
    const ReadFile file = stored();
    api_set_message_function(nullptr);
    ASSERT_EQ(file.entities(144).size(), 1);
    EXPECT_EQ(file.entities(144)[0].label, "whole");
    EXPECT_EQ(told, "Error outputing Vorel Trimmed Surface broken.");
}

TEST_F(Scenes, ReportsTellWhatIsMissingAndWarnOfManyPatches) {
    dt_options.store.iges_store_want_log = true;
    const Variables limits(Values{{"IGES_OUT_MAX_SPANS", "3"}, {"IGES_OUT_MAX_TRIM", "2"}});
    add(plate("sheet"));
    const Surface surface = makePlane(5, 10);
    Face face = makeFace(surface.get(), {makeLoop({{0.2, 0.2}, {1.8, 0.2}, {1.8, 1.8}, {0.2, 1.8}})});
    Dag_node* trimmed = plate("cut");
    DAG_add_zq_face(trimmed, face.release());
    DAG_update_trim_info(trimmed);
    add(trimmed);
    add(DAG_new_mesh(MO_meshCreate({}), "mesh"));
    stored();
    const std::string name = path.substr(0, path.size() - 4) + ".vorel2iges";
    std::ifstream file(name);
    const std::string report{std::istreambuf_iterator<char>(file), {}};
    EXPECT_NE(report.find(" Polyset                          1  Entity not processed"), std::string::npos);
    EXPECT_NE(report.find("WARNING! The object sheet contains 4 patches."), std::string::npos);
    EXPECT_NE(report.find("WARNING! The object cut contains 4 trimmed patches."), std::string::npos);
    std::filesystem::remove(name);
}

}  // namespace
