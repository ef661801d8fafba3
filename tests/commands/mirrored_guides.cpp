// Construction points, vectors and planes that commands go by, mirrored with what they lie on.
#include <cmath>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "base/undo.h"
#include "commands/fillets/draft.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/revolve.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/curve_points.h"
#include "display/entities/planes.h"
#include "display/entities/vectors.h"
#include "edited_inputs.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/places/drawn_space.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

VO_Displayable* pointOn(Dag_node* curve, double t) {
    return DISP_add_to_list(DISP_create_curve_point(curve, t));
}
// Flips the sign of one scale, so a second call with the same axis takes the first back: 1, -1, 1.
// The transform is read anew at each call, so mirrors along different axes add up.
void mirror(Dag_node* node, int axis) {
    DagTransform to = DAG_transform_get(node);
    to.scale[axis] *= -1;
    DAG_transform_set(node, to);
    MSG_send_dag_modified(node), MSG_send_update();
}
/// Seen from a curve, as that was drawn.
qxLinear::Point middleOf(const Dag_node* surface, Dag_node* curve) {
    const ZqOwned<zq_surface> shape = MO_copy_world_surface(surface);
    // Brings the world point back into the space of the curve. It stays the same as long as the
    // surface is mirrored along with the curve, and changes if the surface stays behind or comes
    // out on the other side.
    const auto back = MO_drawn_to_world(DagNodeInstance(curve)).inverse();
    const auto along = [](const auto& way) { return std::midpoint(way.start(), way.end()); };
    return nurbs::pointAt(*shape, along(shape->u), along(shape->v)) * *back;
}

/// They have a normal by the order of these.
struct PlanesThroughPoints : WithCommands {
    // Used by index: 0 is the sheet that is cut, 1 and 2 carry the points of the plane, 3 is the
    // curve of the wall, 4 the group and 5 the wall.
    std::vector<Dag_node*> drawn;  ///< all of it, in a group

    void SetUp() override {
        WithCommands::SetUp();
        // Sheared, so that no mirror image looks like the former one.
        drawn = {sheet({0, 0, 0}, {10, 0, 1}, {0, 10, 3}), line({{3, -1, -5}, {4, 2, 9}}),
                 line({{3, 9, -5}, {3, 12, 9}}), line({{0, 20, 0}, {10, 20, 1}})};
        Dag_node* const group = make("group");
        DAG_insert_beside(VO_getWorld(), group);
        for (Dag_node* each : drawn) DAG_insert_below(group, each);
        drawn.push_back(group);
        plane = DISP_add_to_list(DISP_plane_create_three_points(pointOn(drawn[1], 0), pointOn(drawn[1], 1),
                                                                pointOn(drawn[2], 0.5)));
        auto cut = std::make_unique<Intersect>();
        cut->plane = plane, cut->target = drawn[0];
        install(std::move(cut));
        // The plane crosses the sheet about a third of the way along its first edge, so this pick
        // lies in the smaller part, and about two thirds are left.
        const std::pair<double, double> left[] = {{0.1, 0.5}};
        ASSERT_TRUE(mo_trim_node_with_picks(drawn[0], TrimSide::Discard, left));
        auto walls = std::make_unique<Draft>();
        walls->curves = {on(drawn[3])}, walls->picked = {plane}, walls->pull.picked = 0;
        walls->height.add(0, 1);
        drawn.push_back(install(std::move(walls)).walls.at(0).value);
        // The wall doesn't go into the group, so mirroring the group has to reach it by way of its
        // curve and the plane.
        DAG_insert_beside(VO_getWorld(), drawn.back());
        MSG_send_update();
    }

    double areaLeft() const { return zq_mp_area_fac(DAG_get_first_trim_region(drawn[0]), 1e-6); }
    qxLinear::Point topOfWall() const { return middleOf(drawn.back(), drawn[3]); }

    VO_Displayable* plane = nullptr;
};

TEST_F(PlanesThroughPoints, AreMirroredWithWhatTheyLieOn) {
    const double area = areaLeft();
    const qxLinear::Point top = topOfWall();
    // The whole sheet measures about 10.05 * 10.44 = 105, half of it 52.5. With a cut near the
    // middle both parts would be about equal, and expectSame couldn't tell if the wrong one was
    // kept.
    ASSERT_GT(std::abs(area - std::hypot(10, 1) * std::hypot(10, 3) / 2), 5);  // no half
    const auto expectSame = [&](const char* when) {
        EXPECT_NEAR(areaLeft(), area, 1e-2) << when;
        EXPECT_LT(distance(topOfWall(), top), 1e-6) << when;
    };
    Dag_node* group = drawn[4];
    // Each pass ends where it began: the first mirror is written into the nodes, and the second
    // one, on the group, cancels it. After axis 0 the group keeps a scale of -1 there, which the
    // next pass writes into the nodes as well.
    for (const int axis : {0, 1, 2}) {
        SCOPED_TRACE(axis);
        edit([&] { mirror(group, axis); }), expectSame("mirrored");
        undo(), MSG_send_update(), expectSame("undone");
        redo(), MSG_send_update(), expectSame("redone");
        edit([&] { MO_zero_node_transforms(group), MSG_send_update(); }), expectSame("written into them");
        edit([&] { mirror(group, axis); }), expectSame("and back");
    }
    // Here each node gets a mirror of its own while the group stays as it is. The bound of 4
    // leaves out the group and the wall.
    edit([&] {
        for (size_t i = 0; i < 4; ++i) mirror(drawn[i], 0);
    });
    expectSame("one by one");

    VO_Universe* read = nullptr;
    for (const bool isOlder : {false, true}) {
        // Without the noted place the plane may come out differently, so the area to compare with
        // is measured after this update rather than taken from the start.
        if (isOlder) static_cast<DISP_Plane*>(plane)->toldWhere = {}, DISP_changed(plane), MSG_send_update();
        const double stored = areaLeft();
        std::vector<std::string> names;
        // Names outlast the reading, but the pointers belong to the former scene. Both the nodes
        // and the plane have to be looked up again before they are used, which is why drawn[4]
        // stands below in place of group.
        for (const Dag_node* each : drawn) names.push_back(each->name);
        commands_test::readBack(read);
        for (size_t i = 0; i < drawn.size(); ++i) drawn[i] = commands_test::findNamed(names[i]);
        for (const auto& each : VO_getDisplayableList()->all)
            if (each->kind() == DISP_PLANE) plane = each.get();
        // The check comes before the mirror, so it sees the scene as read, then mirrored along x,
        // then along x and y. The last mirror takes y back, and the older round starts from a
        // group mirrored along x alone.
        for (const int axis : {0, 1, 1}) {
            EXPECT_NEAR(areaLeft(), stored, 1e-2) << "stored, older " << isOlder << ", axis " << axis;
            mirror(drawn[4], axis);
        }
    }
    // The history goes first, as its steps may refer to nodes of the scene that is freed next.
    // Then the fixture gets its own scene back for TearDown.
    qxUndo::getInstalledManager()->clear();
    VO_freeUniverse(&read, false);
    VO_setUniverse(m_universe);
}

/// A mirror image turns the other way round.
TEST_F(WithCommands, PickedAxesAreMirroredWithWhatTheyLieOn) {
    enum Axis { Plane, Between, Told, Points };
    for (const Axis picked : {Plane, Between, Told, Points})
        for (const double pitch : {0, 3}) {
            SCOPED_TRACE(testing::Message() << "axis " << picked << ", pitch " << pitch);
            // Gives each of the 4 * 2 = 8 cases a new scene. The order matches the calls of the
            // test framework, which has set up one scene already and tears down the last.
            TearDown(), SetUp();
            Dag_node *const group = make("group"), *const profile = line({{5, 0, 1}, {8, 1, 3}}),
                            *const up = line({{0, 0, 0}, {0.5, 0.2, 9}}),
                            *const aside = line({{1, 0, 0}, {0, 7, 1}});
            for (Dag_node* each : {profile, up, aside}) DAG_insert_below(group, each);
            auto made = std::make_unique<Revolve>();
            made->profiles.resize(1), made->profiles[0].curve = on(profile);
            made->to = 1.5, made->pitch = pitch;
            if (picked == Plane)
                made->vector = DISP_add_to_list(
                    DISP_plane_create_three_points(pointOn(up, 0), pointOn(aside, 0), pointOn(aside, 1)));
            if (picked == Between)
                made->vector = DISP_add_to_list(DISP_create_vector(pointOn(up, 0), pointOn(up, 1)));
            if (picked == Told) {
                // A direction given in numbers has only one point on a curve, which can't show
                // that it was mirrored. So the place of that point is noted too, before the vector
                // is moved into the list.
                auto vector = DISP_create_vector_from_direction(pointOn(up, 0), {0.1, 0.2, 1});
                static_cast<DISP_Vector&>(*vector).toldWhere.note(vector->support(0));
                made->vector = DISP_add_to_list(std::move(vector));
            }
            // The start of the curve goes in before its end, and this order gives the axis its
            // direction.
            for (const double end : {0, 1})
                if (picked == Points)
                    made->points.emplace_back(qx::Reference<qxDMD::Point>(
                        new qxDMD::Point(new qxDMD::DagCurvePoint(DagNodeInstance(up), end))));
            const Revolve& revolve = install(std::move(made));
            const auto middle = [&] { return middleOf(revolve.surfaces().at(0), profile); };
            const qxLinear::Point before = middle();
            // The mirrors add up to one, two and three axes, so the group is a mirror image, then
            // merely turned, then a mirror image again.
            for (const int axis : {0, 1, 2}) {
                edit([&] { mirror(group, axis); });
                EXPECT_LT(distance(middle(), before), 1e-6) << axis;
            }
            // Takes back the last axis only, so the group is still mirrored along the first two.
            undo(), MSG_send_update();
            EXPECT_LT(distance(middle(), before), 1e-6) << "undone";
        }
}

}  // namespace
