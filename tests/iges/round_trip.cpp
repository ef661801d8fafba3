// Scenes that are stored and read again are the same.
#include "round_trip.h"
#include <fmt/format.h>
#include "nurbs/evaluate/evaluate.h"
#include "scene/flags.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"

#include "../nurbs/bodies.h"
#include "../nurbs/face_fixtures.h"
#include "../scene/shapes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/surfaces/primitives.h"

namespace {

using namespace iges_tests;

class RoundTrip : public RoundTripScene {};

TEST_F(RoundTrip, BodiesKeepTheirFaces) {
    const Surface top = makePlane(), bottom = makeSheet(5, 10, [](double, double) { return -2.0; });
    Shell body = makeSlab(*top, *bottom, 2, {{3, 3, 1}});
    add(DAG_new_shell_node(body.release(), "body"));
    for (const bool bounded : {false, true})
        for (const bool inPowers : {false, true}) {
            SCOPED_TRACE(fmt::format("bounded {}, in powers {}", bounded, inPowers));
            dt_options.store.iges_surface_type = bounded;
            dt_options.iges.parametricSplines = inPowers;
            const double area = areaOfScene();
            readBack();
            EXPECT_NEAR(areaOfScene(), area, (inPowers ? 1e-4 : 1e-6) * area);
        }
}

/// What can be seen of a node.
struct Seen {
    std::string what;
    std::vector<double> places;
};
std::vector<Seen> seenNow() {
    std::vector<Seen> all;
    DAG_for_each_behind(VO_getWorld(), [&](const Dag_node* node) {
        Seen seen{
            fmt::format("{} {} type {} layer {}{}", DAG_get_depth(node), node->name, int(DAG_get_type(node)),
                        DAG_get_layer_id(node), DAG_get_disp_invisible(node) ? " hidden" : ""),
            scene_test::placesAlong(DAG_get_zq_spline(node))};
        if (const zq_surface* surface = DAG_get_zq_surface(node))
            for (const double u : {0.2, 0.9})
                for (const double v : {0.1, 0.7}) {
                    double domain[4], place[3];
                    zq_domain(surface, domain);
                    nurbs::evaluate(nurbs::SurfaceView(*surface), std::lerp(domain[0], domain[2], u),
                                    std::lerp(domain[1], domain[3], v), 0, place);
                    seen.places.insert(seen.places.end(), place, place + 3);
                }
        all.push_back(std::move(seen));
    });
    return all;
}

TEST_F(RoundTrip, ScenesComeBackEqual) {
    const double centre[] = {1, 2, 3}, normal[] = {1, 2, 2}, from[] = {0, 0, 0}, to[] = {3, 4, 0};
    const auto fill = [&] {
        MO_delete_all();
        Dag_node* const group = add(DAG_new_node("lamp"));
        add(DAG_new_surface_node(makePlane(5, 10).release(), "plate"), group);
        add(DAG_new_spline_node(zq_bs_cir_CrN(centre, 5, normal), "ring"), group);
        add(DAG_new_spline_node(zq_bs_line_2pt(from, to), "line"));
        add(DAG_new_spline_node(scene_test::newSpline(), "cubic"));
        add(DAG_new_spline_node(scene_test::newSpline(1, 4), "corners"));
        add(DAG_new_surface_node(zq_srf_sph(centre, 2), "ball"));
        Dag_node* const hidden = add(DAG_new_spline_node(zq_bs_line_2pt(to, from), "hidden"));
        DAG_set_disp_invisible(hidden, true);
        LY_ensure_layer(4);
        LY_set_name(4, "LEVEL4");
        DAG_assign_layer(hidden, 4);
        const Surface top = makePlane();
        const double e = top->u.end();
        Face face =
            makeFace(top.get(), {makeLoop({{0.1 * e, 0.1 * e}, {0.9 * e, 0.1 * e}, {0.9 * e, 0.9 * e}}),
                                 makeLoop({{0.6 * e, 0.3 * e}, {0.7 * e, 0.5 * e}, {0.8 * e, 0.5 * e}})});
        Dag_node* const trimmed = DAG_new_surface_node(zq_srf_copy(top.get()), "window");
        DAG_add_zq_face(trimmed, face.release());
        add(trimmed);
    };
    const Values cases[] = {{},
                            {{"IGES_OUT_2D_TRIM", "1"}},
                            {{"IGES_OUT_2D_TRIM", "2"}},
                            {{"IGES_OUT_SURF_AS_TRIM", "1"}},
                            {{"IGES_OUT_2D_BOUNDARY", "1"}, {"IGES_OUT_BS_TRIM", "1"}}};
    for (const Values& values : cases) {
        SCOPED_TRACE(values.empty() ? "plain" : values.begin()->first + values.begin()->second);
        const Variables variables(values);
        dt_options.store.iges_surface_type = values.contains("IGES_OUT_2D_BOUNDARY");
        fill();
        const std::vector<Seen> before = seenNow();
        const double area = areaOfScene();
        readBack();
        const std::vector<Seen> after = seenNow();
        EXPECT_NEAR(areaOfScene(), area, 1e-6 * area);
        ASSERT_EQ(after.size(), before.size());
        for (size_t i = 0; i < before.size(); ++i) {
            if (!values.contains("IGES_OUT_SURF_AS_TRIM")) {
                EXPECT_EQ(after[i].what, before[i].what);
            }
            ASSERT_EQ(after[i].places.size(), before[i].places.size());
            for (size_t k = 0; k < before[i].places.size(); ++k)
                EXPECT_NEAR(after[i].places[k], before[i].places[k], 1e-6) << before[i].what;
        }
    }
}

TEST_F(RoundTrip, LongNamesStayWhole) {
    const std::string door = "LeftFrontDoor_" + std::string(90, 'd');  // longer than a line
    Dag_node* const group = add(DAG_new_node(door.c_str()));
    for (const char* name : {"OuterPanelOfTheDoor", "short"})
        add(DAG_new_surface_node(makePlane(5, 10).release(), name), group);
    add(DAG_new_spline_node(scene_test::newSpline(), "EdgeOfTheDoor"), group);
    for (const char* areTrimmed : {"0", "1"}) {
        const Variables variables(Values{{"IGES_OUT_SURF_AS_TRIM", areTrimmed}});
        const ReadFile file = stored();
        EXPECT_EQ(file.entities(402)[0].name, door);
        EXPECT_EQ(file.entities(406).size(), 3) << "a label has room for the short one";
        const std::vector<Entity> surfaces = file.entities(*areTrimmed == '1' ? 144 : 128);
        EXPECT_EQ(std::ranges::count(surfaces, "OuterPanelOfTheDoor", &Entity::name), 1);
    }
    readBack();
    EXPECT_EQ(DAG_get_next(VO_getWorld())->name, door);
    EXPECT_EQ(children(DAG_get_next(VO_getWorld())), "OuterPanelOfTheDoor short EdgeOfTheDoor");
}

}  // namespace
