#include "checks/scene_comparison.h"

#include <gmock/gmock.h>

#include "../scene/shapes.h"
#include "geometry/meshes/meshes.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class SceneComparison : public testing::Test {
 protected:
    SceneComparison() {
        for (VO_Universe*& scene : scenes) {
            scene = VO_createUniverse_nostage();
            Dag_node* group = DAG_new_node("G");
            DAG_insert_beside(VO_getWorld(), group);
            add(group, DAG_new_spline_node(newSpline(), "C"));
            add(group, DAG_new_surface_node(newSurface(2), "S"));
            Dag_node* drawn = add(VO_getWorld(), DAG_new_surface_node(newSurface(2), "D"));
            for (const double height : {0.2, 0.6})
                DAG_create_curve_on_surface(drawn, newSpline(3, 1, height));
            const float vertices[] = {0, 0, 0, 5, 0, 0, 0, 5, 0};
            const int32_t triangle[] = {0, 1, 2};
            add(VO_getWorld(), DAG_new_mesh(MO_meshCreateFromArrays(3, vertices, 1, triangle), "M"));
        }
    }
    ~SceneComparison() override {
        for (VO_Universe*& scene : scenes) VO_freeUniverse(&scene, false);
    }
    static Dag_node* add(Dag_node* group, Dag_node* node) {
        if (group == VO_getWorld())
            DAG_insert_beside(group, node);
        else
            DAG_insert_below(group, node);
        return node;
    }
    /// With its scene as the current one.
    Dag_node* in(int scene, std::string_view name) const {
        VO_setUniverse(scenes[scene]);
        Dag_node* found = nullptr;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (node->name == name) found = node;
        });
        return found;
    }
    std::vector<std::string> lines(const ComparisonOptions& options = {}) const {
        return MO_compare_scenes({scenes[0]->world, "S1"}, {scenes[1]->world, "S2"}, options);
    }
    VO_Universe* scenes[2] = {};
};

TEST_F(SceneComparison, TellsEachDifferenceInALine) {
    EXPECT_THAT(lines(), IsEmpty());

    DagTransform moved;
    moved.translation[0] = 1;
    DAG_transform_set(in(1, "G"), moved);
    DAG_set_disp_invisible(in(1, "M"), true);
    EXPECT_THAT(lines(), ElementsAre("[DAG]: Node 'G' differs in transformation.",
                                     "[DAG]: Node 'M' differs in visibility."));
    DAG_transform_set(in(1, "G"), {});
    DAG_set_disp_invisible(in(1, "M"), false);

    DAG_replace_zq_spline(in(1, "C"), newSpline(3, 4));
    DAG_get_zq_surface(in(1, "S"))->cv(1, 1)[2] += 1e-6;
    EXPECT_THAT(lines(),
                ElementsAre("[DAG] Node: 'C' differs in ZQ data with Message: 'span number mismatch'.",
                            "[DAG] Node: 'S' differs in ZQ data with Message: 'CV mismatch'."));
    DAG_replace_zq_spline(in(1, "C"), newSpline());
    DAG_get_zq_surface(in(1, "S"))->cv(1, 1)[2] = DAG_get_zq_surface(in(0, "S"))->cv(1, 1)[2];

    DAG_replace_curve_on_surface_n(in(1, "D"), 1, newSpline(3, 1, 0.4));
    MO_Mesh* mesh = DAG_get_mesh(in(1, "M"));
    mesh->mesh.vertices[2][2] = 0.02F;
    EXPECT_THAT(
        lines(),
        ElementsAre("[DAG (extended surface checks)] Node 'D differs in curve on surface data.",
                    "[DAG]: Mesh in node 'M' differs in position of vertex 2 by more than 0.01 units."));
    mesh->mesh.vertices[2][2] = 0.005F;
    DAG_delete_curve_on_surface_n(in(1, "D"), 1);
    EXPECT_THAT(
        lines(),
        ElementsAre("[DAG (extended surface checks)] Node 'D' differs in number of Curve on Surface(s)."));
    EXPECT_THAT(lines({.withTrims = false}), IsEmpty());
}

TEST_F(SceneComparison, KnowsNodesByTheirNames) {
    Dag_node* const curve = in(1, "C");
    DAG_insert_beside(VO_getWorld(), curve);
    EXPECT_THAT(lines(), ElementsAre("[DAG]: Node 'C' has parent 'G' in 'S1' but no parent in 'S2'"));
    DAG_set_name(curve, "X");
    EXPECT_THAT(lines(), ElementsAre("[DAG]: Node 'C' with parent 'G' found only in 'S1'.",
                                     "[DAG]: Node 'X' with no parent found only in 'S2'."));
    curve->name = "G";
    EXPECT_THAT(lines(), ElementsAre("[DAG]: Duplicate Dag_node name found. Comparison impossible."));
    curve->name = "X";
}

}  // namespace
