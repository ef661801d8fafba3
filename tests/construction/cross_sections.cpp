/*
 * Cuts spheres, tori, trimmed sheets, a periodic tube and boxes with planes, and checks the
 * resulting curves by their number, ends and lengths. Nodes are put into the world with show, an
 * XSectionObject is built on the instance it gives, findOrAdd yields the section of one plane, and
 * computeSections its curves. Planes are stated in world space, so the lift of 5 that show applies
 * enters the numbers. Lengths are compared with values known from geometry, such as 2 * pi * r for
 * a circle.
 */
#include "construction/cross_sections.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "construction/contacts/contact.h"
#include "construction/contacts/pick_item.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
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
    // Takes t as a parameter of the curve. The tests pass 0 and 1 for the ends, so they rely on
    // section curves running from 0 to 1.
    static Point at(const zq_spline* curve, double t) {
        double point[3] = {};
        zq_eval_bs_0(t, curve, point);
        return Point(point);
    }
    // A section may run either way, so the expected ends are exchanged when the curve starts
    // nearer to the second. Just the ends are compared, not what lies between them.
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
    // Taking x from the surface at u = 2 makes sure that the plane meets it there, wherever the
    // control points lie.
    const double x = middle[0];
    const Plane across({x, 0, 0}, Normal(1, 0, 0));

    XSectionObject object(surface);
    XSection& section = object.findOrAdd(across);
    ASSERT_EQ(section.computeSections().size(), 1U);
    expectLine(section.computeSections()[0].getZQ(), {x, 0, 5}, {x, 1, 5});
    // A plane that misses the surface gives an empty list.
    EXPECT_TRUE(object.findOrAdd(Plane({100, 0, 0}, Normal(1, 0, 0))).computeSections().empty());

    // Kept until something finer is asked for, or the surface changes
    const auto kept = section.computeSections()[0];
    // The coarser tolerance 1 is met by the curve already there, so the same one comes back, while
    // 1e-5 makes a new one.
    EXPECT_EQ(section.computeSections(1)[0], kept);
    EXPECT_NE(section.computeSections(1e-5)[0], kept);
    // The outer loop leaves v from 0.25 to 0.75 and the inner one, running the other way round,
    // takes out 0.4 to 0.6. At u = 2 the cut therefore falls into two pieces, 0.25 to 0.4 and 0.6
    // to 0.75.
    auto trims = std::make_unique<Trim_info>();
    trims->face = makeFace(DAG_get_zq_surface(surface.node()),
                           {makeLoop({{1, 0.25}, {3, 0.25}, {3, 0.75}, {1, 0.75}}),
                            makeLoop({{1.5, 0.4}, {1.5, 0.6}, {2.5, 0.6}, {2.5, 0.4}})})
                      .release();
    DAG_replace_trims(surface.node(), std::move(trims));
    ASSERT_EQ(section.computeSections().size(), 2U) << "a hole between them";
    // An equal plane finds the same section object even after the trims changed, so a reference to
    // it stays good while its curves are made anew.
    EXPECT_EQ(&object.findOrAdd(across), &section);

    // The contact gives back the section it was made from. With false its curve is in the node's
    // own space, where the sheet has z = 0 and not 5. The section has two curves, 0 and 1, so 2
    // gives none.
    const MoContact contact{qxDMD::PickItem(&section)};
    ASSERT_TRUE(contact.xyzCurve(false));
    EXPECT_NEAR(at(contact.xyzCurve(false), 0)[2], 0, 1e-6) << "in the surface's own space";
    EXPECT_EQ(qxDMD::PickItem(contact).asCrossSection(), &section);
    EXPECT_FALSE(MoContact(&section, 2).xyzCurve(true));
}

// Sections are computed to 1e-5 and measured to 1e-9, well below the 1e-3 to which the test
// compares them. Without curves the sum is 0, as the plane past the sphere expects.
double lengthOf(XSection& section) {
    double sum = 0;
    for (const auto& curve : section.computeSections(1e-5)) sum += zq_len_bs(curve.getZQ(), 1e-9);
    return sum;
}

TEST_F(CrossSections, HaveTheLengthsOfWhatIsCut) {
    constexpr double kPi = std::numbers::pi;
    Dag_node* sphere = DAG_new_surface_node(makeSphere(10).release());
    Dag_node* torus = DAG_new_surface_node(makeTorus(30, 10).release());
    Dag_node* plate = DAG_new_surface_node(makePlane().release());  // 10 by 10
    const zq_surface* sheet = DAG_get_zq_surface(plate);
    const double middle = (sheet->u.start() + sheet->u.end()) / 2;
    // How much parameter goes with one unit of length on the plate, which is 10 long, so that 3 *
    // unit gives a hole of radius 3.
    const double unit = (sheet->u.end() - sheet->u.start()) / 10;
    DAG_add_zq_face(
        plate,
        makeFace(sheet, {makeLoop({{0, 0}, {2 * middle, 0}, {2 * middle, 2 * middle}, {0, 2 * middle}}),
                         makeCircle(middle, middle, 3 * unit)})
            .release());
    const Normal tilted(1, 2, 3), up(0, 0, 1);
    // At distance 6 from the centre, a sphere of radius 10 is cut in a circle of radius sqrt(100 -
    // 36) = 8. The lying torus gives circles of radius 40 and 20, at height 6 they are 38 and 22,
    // and upright there are two of radius 10. The slanting plane touches the tube, since 1 / 3 =
    // 10 / 30, and cuts two circles of radius 30.
    const struct {
        const char* what;
        Dag_node* node;
        Plane plane;  ///< the nodes stand at z = 5
        // On the plate, the hole of radius 3 takes its diameter from a cut through the middle: 10
        // - 6 = 4 straight across, and 10 * sqrt(2) - 6 along the diagonal x + y = 10.
        double length;
    } kCases[] = {
        {"a sphere's equator", sphere, {{0, 0, 5}, up}, 2 * kPi * 10},
        {"through its poles and seam", sphere, {{0, 0, 5}, Normal(0, 1, 0)}, 2 * kPi * 10},
        {"anywhere", sphere, {Point(0, 0, 5) + tilted * 6, tilted}, 2 * kPi * 8},
        {"past it", sphere, {{0, 0, 15.1}, up}, 0},
        {"a torus lying", torus, {{0, 0, 5}, up}, 2 * kPi * 60},
        {"higher", torus, {{0, 0, 11}, up}, 2 * kPi * 60},
        {"standing", torus, {{0, 0, 5}, Normal(0, 1, 0)}, 2 * kPi * 20},
        {"two circles that cross", torus, {{0, 0, 5}, Normal(1, 0, std::sqrt(8))}, 2 * kPi * 60},
        {"a plate beside its hole", plate, {{1, 0, 0}, Normal(1, 0, 0)}, 10},
        {"through the hole", plate, {{5, 0, 0}, Normal(1, 0, 0)}, 4},
        {"askew", plate, {{5, 5, 5}, Normal(1, 1, 1)}, 10 * std::sqrt(2) - 6},
    };
    for (Dag_node* node : {sphere, torus, plate}) show(node);
    for (const auto& each : kCases) {
        XSectionObject object{DagNodeInstance(each.node)};
        EXPECT_NEAR(lengthOf(object.findOrAdd(each.plane)), each.length, 1e-3) << each.what;
    }
}

/// Of eight spans that run round without an end, the trim leaves the last one and the first.
TEST_F(CrossSections, RunOnAcrossSeams) {
    Surface tube(zq_bld_srf(3, 3, 1, 8, 1, 0, ZQ_FORM_PERIODIC, ZQ_FORM_OPEN));
    // Knots count up by one from 1 - degree, which is -2 for degree 3 and 0 for degree 1, so that
    // spans are one unit long.
    for (auto* d : {&tube->u, &tube->v}) std::iota(d->knots.begin(), d->knots.end(), 1 - d->degree);
    for (int j = 0; j < 2; ++j)
        for (int i = 0; i < tube->u.cvCount(); ++i) {
            // The remainder makes control points past the eighth repeat the first ones, which
            // closes the tube smoothly.
            const double angle = i % 8 * std::numbers::pi / 4;
            const double place[] = {10 * std::cos(angle), 10 * std::sin(angle), 10. * j};
            std::copy_n(place, 3, tube->cv(i, j));
        }
    Dag_node* node = DAG_new_surface_node(tube.release());
    const DagNodeInstance shown = show(node);
    // Builds a new object for each call, so the second length owes nothing to curves kept from the
    // first. The tube stands from z = 5 to 15, and the plane halves it.
    const auto length = [&] {
        XSectionObject object(shown);
        return lengthOf(object.findOrAdd(Plane({0, 0, 10}, Normal(0, 0, 1))));
    };
    const double whole = length();
    // From 7 to 9 the window passes the seam at 8 and covers two of eight equal spans, hence a
    // quarter of the whole length.
    const auto window = makeLoop({{7, 0.2}, {9, 0.2}, {9, 0.8}, {7, 0.8}});
    DAG_add_zq_face(node, makeFace(DAG_get_zq_surface(node), {window}).release());
    EXPECT_NEAR(length(), whole / 4, 1e-4);
}

TEST_F(CrossSections, GoRoundMeshes) {
    qxGeom::CompactMesh box;
    // The bits of i are the coordinates: corner 5 is (1, 0, 1).
    for (int i = 0; i < 8; ++i) box.vertices.push_back({float(i & 1), float(i >> 1 & 1), float(i >> 2 & 1)});
    for (const auto& [a, b, c, d] : std::vector<std::array<int, 4>>{
             {0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}}) {
        box.triangles.push_back({a, b, c});
        box.triangles.push_back({a, c, d});
    }
    XSectionObject object(show(DAG_new_mesh(MO_meshCreate(box))));
    const auto& halfway = object.findOrAdd(Plane({0, 0, 5.5}, Normal(0, 0, 1))).computeSections();
    ASSERT_EQ(halfway.size(), 1U);
    // The outline is one closed curve, so its ends meet.
    EXPECT_LT(distance(at(halfway[0].getZQ(), 0), at(halfway[0].getZQ(), 1)), 1e-6);
    EXPECT_NEAR(at(halfway[0].getZQ(), 0.3)[2], 5.5, 1e-6);
    // Points half an outline apart on a unit square are between 1 and sqrt(2) from each other,
    // which the tolerance of 0.5 allows for.
    EXPECT_NEAR(distance(at(halfway[0].getZQ(), 0), at(halfway[0].getZQ(), 0.5)), std::sqrt(2), 0.5);
    // Through its corners
    EXPECT_EQ(object.findOrAdd(Plane({0, 0, 5}, Normal(1, -1, 0))).computeSections().size(), 1U);
    // In its sides, whichever way the plane faces
    for (const auto& [side, normal] : std::vector<std::pair<Point, Normal>>{{{0, 0, 5}, {0, 0, 1}},
                                                                            {{0, 0, 6}, {0, 0, 1}},
                                                                            {{0, 0, 5}, {0, 0, -1}},
                                                                            {{1, 0, 5}, {1, 0, 0}},
                                                                            {{0, 0, 5}, {1, 0, 0}}}) {
        // Here two triangles lie wholly in the plane. Their border must come out as one outline,
        // without the diagonal they share.
        const auto& outline = object.findOrAdd(Plane(side, normal)).computeSections();
        ASSERT_EQ(outline.size(), 1U) << side[2];
        double length = 0;
        const zq_spline* const curve = outline[0].getZQ();
        // Adds up the control polygon, which for straight edges is the curve itself: four sides of
        // length 1.
        for (int i = 1; i < curve->cvCount(); ++i)
            length += distance(Point(curve->cv(i - 1)), Point(curve->cv(i)));
        EXPECT_NEAR(length, 4, 1e-6) << side[2];
    }
    // Another box beside it reaches further down.
    for (int i = 0; i < 8; ++i)
        box.vertices.push_back({float(3 + (i & 1)), float(i >> 1 & 1), float((i >> 2 & 1) - 0.5)});
    // The bound is fixed at the first box's 12 triangles because the list grows in the loop. Each
    // triangle is copied before push_back, which may move the list's storage.
    for (int i = 0; i < 12; ++i) {
        const auto [a, b, c] = box.triangles[i];
        box.triangles.push_back({a + 8, b + 8, c + 8});
    }
    XSectionObject both(show(DAG_new_mesh(MO_meshCreate(box))));
    // The plane lies in the bottom of the first box and cuts the second, which goes from -0.5 to
    // 0.5, halfway up.
    EXPECT_EQ(both.findOrAdd(Plane({0, 0, 5}, Normal(0, 0, 1))).computeSections().size(), 2U);
}

}  // namespace
