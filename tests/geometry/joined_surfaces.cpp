#include "geometry/joined_surfaces.h"

#include <gmock/gmock.h>

#include "../scene/scene.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace scene_test;

namespace {

class JoinedSurfaces : public Scene {
 protected:
    static Dag_node* tile(double x, double y) {
        const double P[] = {x, y, 0}, Q[] = {x + 1, y, 0}, R[] = {x, y + 1, 0};
        Dag_node* node = DAG_new_surface_node(zq_srf_pln(P, Q, R), "tile");
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    static std::vector<Dag_node*> from(Dag_node* node) {
        std::vector<Dag_node*> nodes;
        for (const DagNodeInstance& each : MO_surfaces_joined_to(DagNodeInstance(node), 1e-3))
            nodes.push_back(each.node());
        return nodes;
    }
};

}  // namespace

TEST_F(JoinedSurfaces, HangTogetherAlongEdgesThatAreSeen) {
    // A row of four, one beside its third, one that only shares a corner, and one apart.
    Dag_node* const row[] = {tile(0, 0), tile(1, 0), tile(2, 0), tile(3, 0)};
    Dag_node* const beside = tile(2, 1);
    tile(-1, -1), tile(0, 5);
    EXPECT_THAT(from(row[0]), testing::UnorderedElementsAre(row[0], row[1], row[2], row[3], beside));
    EXPECT_EQ(from(row[0])[0], row[0]);
    EXPECT_EQ(from(beside).size(), 5u);
    DAG_set_disp_invisible(row[1], true);
    EXPECT_EQ(from(row[0]), std::vector{row[0]});
    DAG_set_disp_invisible(row[1], false);
    DAG_set_templated(row[1], true);
    EXPECT_EQ(from(row[0]), std::vector{row[0]});
    EXPECT_EQ(from(VO_getWorld()).size(), 0u);
}
