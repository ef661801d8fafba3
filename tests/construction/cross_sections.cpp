#include "construction/cross_sections.h"

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "construction/contact.h"
#include "construction/pick_item.h"
#include "geometry/meshes.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Normal;
using qxLinear::Plane;
using qxLinear::Point;

namespace {

struct CrossSections : Scene {
    /// At z = 5 in the world.
    static DagNodeInstance show(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        DagTransform transform;
        transform.translation[2] = 5;
        DAG_transform_set(node, transform);
        return DagNodeInstance(node);
    }
    static Point at(const zq_spline* curve, double t) {
        double point[3] = {};
        zq_eval_bs_0(t, curve, point);
        return Point(point);
    }
    static void expectLine(const zq_spline* curve, Point from, Point to) {
        if (distance(at(curve, 0), from) > distance(at(curve, 0), to)) std::swap(from, to);
        EXPECT_LT(distance(at(curve, 0), from), 1e-4);
        EXPECT_LT(distance(at(curve, 1), to), 1e-4);
    }
};

TEST_F(CrossSections, RunWhereThereIsSurface) {
    const DagNodeInstance surface = show(DAG_new_surface_node(newSurface(4)));
    double middle[3];
    zq_eval_srf_0(2, 0, DAG_get_zq_surface(surface.node()), middle);
    const double x = middle[0];
    const Plane across({x, 0, 0}, Normal(1, 0, 0));

    XSectionObject object(surface);
    XSection& section = object.findOrAdd(across);
    ASSERT_EQ(section.computeSections().size(), 1U);
    expectLine(section.computeSections()[0].getZQ(), {x, 0, 5}, {x, 1, 5});
    EXPECT_TRUE(object.findOrAdd(Plane({100, 0, 0}, Normal(1, 0, 0))).computeSections().empty());

    // Kept until something finer is asked for, or the surface changes
    const auto kept = section.computeSections()[0];
    EXPECT_EQ(section.computeSections(1)[0], kept);
    EXPECT_NE(section.computeSections(1e-5)[0], kept);
    DAG_add_zq_face(surface.node(), makeFace(DAG_get_zq_surface(surface.node()),
                                             {makeLoop({{1, 0.25}, {3, 0.25}, {3, 0.75}, {1, 0.75}}),
                                              makeLoop({{1.5, 0.4}, {1.5, 0.6}, {2.5, 0.6}, {2.5, 0.4}})})
                                        .release());
    object.dropCurves();
    ASSERT_EQ(section.computeSections().size(), 2U) << "a hole between them";
    EXPECT_EQ(&object.findOrAdd(across), &section);

    const MoContact contact{qxDMD::PickItem(&section)};
    ASSERT_TRUE(contact.xyzCurve(false));
    EXPECT_NEAR(at(contact.xyzCurve(false), 0)[2], 0, 1e-6) << "in the surface's own space";
    EXPECT_EQ(qxDMD::PickItem(contact).asCrossSection(), &section);
    EXPECT_FALSE(MoContact(&section, 2).xyzCurve(true));
}

TEST_F(CrossSections, GoRoundMeshes) {
    qxGeom::CompactMesh box;
    for (int i = 0; i < 8; ++i) box.vertices.push_back({float(i & 1), float(i >> 1 & 1), float(i >> 2 & 1)});
    for (const auto& [a, b, c, d] : std::vector<std::array<int, 4>>{
             {0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}}) {
        box.triangles.push_back({a, b, c});
        box.triangles.push_back({a, c, d});
    }
    XSectionObject object(show(DAG_new_mesh(MO_meshCreate(box))));
    const auto& halfway = object.findOrAdd(Plane({0, 0, 5.5}, Normal(0, 0, 1))).computeSections();
    ASSERT_EQ(halfway.size(), 1U);
    EXPECT_LT(distance(at(halfway[0].getZQ(), 0), at(halfway[0].getZQ(), 1)), 1e-6);
    EXPECT_NEAR(at(halfway[0].getZQ(), 0.3)[2], 5.5, 1e-6);
    EXPECT_NEAR(distance(at(halfway[0].getZQ(), 0), at(halfway[0].getZQ(), 0.5)), std::sqrt(2), 0.5);
    // Through its corners
    EXPECT_EQ(object.findOrAdd(Plane({0, 0, 5}, Normal(1, -1, 0))).computeSections().size(), 1U);
}

}  // namespace
