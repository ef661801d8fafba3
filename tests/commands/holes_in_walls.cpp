// Holes in the walls of closed panels, where seams cut their outlines into parts, while what has cut them moves.
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "geometry/trims/stages.h"
#include "nurbs/faces/region.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"

namespace {

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

/// Goes through the panel, past its middle.
struct Tool {
    double angle;  ///< of its way, in degrees
    double across, up, radius;
    bool isPin = false;  ///< else it is a ring that is thrown

    // A unit vector in the horizontal plane: 0 degrees is along x, and 90 along y.
    Vector way() const {
        return {std::cos(qxLinear::toRadians(angle)), std::sin(qxLinear::toRadians(angle)), 0};
    }
    // Square to the way: for 0 degrees by goes along y, and for 90 degrees along negative x. Moves
    // use it too, so they are sideways as seen by the tool.
    Vector aside(double by, double above) const { return {-by * way().y(), by * way().x(), above}; }
    // The way passes the origin at a distance of across and up. For an angle of 0, across 1 and up
    // -5, at(10) is (10, 1, -5).
    Point at(double along) const { return Point() + along * way() + aside(across, up); }
};

zq_surface* ball() {
    return zq_srf_sph(Point().data(), 10);
}
zq_surface* torus() {
    return zq_srf_tor(Point().data(), Vector(0, 0, 1).data(), 10, 4);
}

const struct {
    const char* name;
    zq_surface* (*panel)();
    // Signed, along the way of the tool. A line through the middle of the torus meets its tube at
    // 14 and 6 on one side and at -6 and -14 on the other. A ball has 10 and -10, and a case that
    // lists only 10 cuts one wall and leaves the other whole.
    std::vector<double> walls;  ///< how far they are from the middle, where they are cut
    std::vector<Tool> tools;
    // Moves may take a tool off the panel and back: 20 up is clear of a torus that reaches 4 up
    // and down, and 0, 0 returns it to its first place.
    struct Move {
        size_t tool;
        double across, up;  ///< from where it was drawn
        // No update is sent after such a move, so commands see it together with the next one.
        bool isWithNext = false;
    };
    std::vector<Move> moves;
    double area;  ///< integrated over all that lies in no tool
} cases[] = {
    {"off both seams of a torus", torus, {14, 6, -6, -14}, {{0, 0, 0, 1}}, {{0, 1, 0}}, 1566.34},
    {"away from another one that it touched",
     ball,
     {10, -10},
     {{0, 1, 0, 2.5}, {0, 1, -5, 2.5}},
     {{0, 6, 0}},
     1148.5},
    {"back to another one that has come there meanwhile",
     torus,
     {14, 6, -6, -14},
     {{135, 0, 0, 1.5}, {180, 0, 0, 1.5}},
     {{1, -3, 0}, {0, 0, 20}, {0, 0, 0}},
     1521.84},
    {"over a pole and back, in one wall",
     ball,
     {10},
     {{270, 0, 0, 1.5, true}, {270, 0, 5, 2, true}},
     {{0, 0, -10}, {0, 0, -8}},
     1229.14},
    {"round a place that another one has left whole",
     ball,
     {10},
     {{0, 0, 0, 1.5}, {180, 0, 6, 2.5}},
     {{1, 0, -6}},
     1229.54},
    {"from the top of a torus, one by one",
     torus,
     {14, 6, -6, -14},
     {{90, 0, 0, 1, true}, {135, 0, 0, 1.5, true}},
     {{0, 0, 4}, {1, 0, 4}, {0, 4, 0}, {1, 4, 0}},
     1528.5},
    {"from the top of a torus, together",
     torus,
     {14, 6, -6, -14},
     {{90, 0, 0, 1, true}, {135, 0, 0, 1.5, true}},
     {{0, 0, 4, true}, {1, 0, 4}, {0, 4, 0, true}, {1, 2.828427, 0}},
     1532.5},
};

class HolesInWalls : public PatchworkTrims {
 protected:
    // Returns the node that is to be moved later, the pin or the ring, and not the panel.
    static Dag_node* drawOn(Dag_node* panel, const Tool& tool) {
        // Farther out than any wall in these tests, so a pin sticks out on both sides and a ring
        // lies clear of the panel.
        constexpr double kOutside = 30;
        const Point from = tool.at(-kOutside), to = tool.at(kOutside);
        if (tool.isPin) {
            auto made = std::make_unique<Intersect>();
            Dag_node* const pin = add(zq_srf_cyl(from.data(), to.data(), tool.radius));
            made->first = pin, made->target = panel;
            install(std::move(made));
            return pin;
        }
        auto made = std::make_unique<Project>();
        Dag_node* const ring = add(zq_bs_cir_CrN(to.data(), tool.radius, tool.way().data()));
        made->curves = {on(ring)}, made->surface = panel;
        std::copy_n(tool.way().data(), 3, made->direction);
        install(std::move(made));
        return ring;
    }
    static std::pair<double, double> placeIn(Dag_node* panel, const Tool& tool, double wall) {
        // A tool beside the middle meets a ball nearer than its radius: for a wall of 10, across 1
        // and up -5 it is the root of 100 - 26, about 8.6. The root needs a wall farther out than
        // the tool is aside. On the torus all tools start with 0 for both, so the distance stays
        // as listed.
        const double along = std::sqrt(wall * wall - tool.across * tool.across - tool.up * tool.up);
        const Point place = tool.at(std::copysign(along, wall));
        return nearestTo(panel, {place.x(), place.y(), place.z()});
    }
    static void moveBy(Dag_node* node, const Vector& by) {
        DagTransform transform = DAG_transform_get(node);
        // Replaces the translation and does not add to it, so by counts from where the node was
        // drawn. Rotation and scale stay.
        std::copy_n(by.data(), 3, transform.translation);
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    }
};

TEST_F(HolesInWalls, GoWithTheirTools) {
    constexpr double kNear = 0.5;
    for (const auto& its : cases) {
        SCOPED_TRACE(its.name);
        Dag_node* const panel = add(its.panel());
        std::vector<Dag_node*> tools;
        std::vector<std::pair<double, double>> picks;
        for (const Tool& tool : its.tools) {
            tools.push_back(drawOn(panel, tool));
            for (const double wall : its.walls) picks.push_back(placeIn(panel, tool, wall));
        }
        // One call cuts all walls for all tools, while they are still where they were drawn. From
        // there on only moves and updates change the trims.
        ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, picks));
        for (const auto& move : its.moves) {
            moveBy(tools[move.tool], its.tools[move.tool].aside(move.across, move.up));
            if (!move.isWithNext) MSG_send_update();
        }
        EXPECT_NEAR(areaOf(panel), its.area, kNear);
        TearDown(), SetUp();
    }
}

/// A label is thrown through both walls of a bottle, and lies over one of the holes of its handle. Users take the label out of the near wall,
/// and of that hole only what lies beside it.
TEST_F(HolesInWalls, KeepWhatWasLeftBesideALabel) {
    constexpr double kNear = 0.1;
    for (const double away : {0.7, 30.}) {
        SCOPED_TRACE(away);
        Dag_node* const bottle = add(zq_srf_cyl(Point(0, 0, 0).data(), Point(0, 0, 70).data(), 20));
        // Its ring reaches from z = 20 to 45 and is thrown through the wall at x = -20 first, then
        // the one at x = 20.
        Dag_node* const label = drawOn(bottle, {180, 0, 32.5, 12.5});
        // A failed ASSERT leaves this lambda only, and the test goes on.
        const auto cutOut = [](Dag_node* panel, const std::array<double, 3>& at) {
            const std::pair<double, double> picked[] = {nearestTo(panel, {at[0], at[1], at[2]})};
            ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, picked));
            MSG_send_update();
        };
        cutOut(bottle, {-20, 0, 32});
        // Its tube crosses the wall at x = 20 about z = 48 and z = 20, with a radius of 2. The
        // upper hole is clear of the label, and the lower one is crossed by the label's edge at
        // 20.
        Dag_node* const handle = add(zq_srf_tor(Point(20, 0, 34).data(), Vector(0, 1, 0).data(), 14, 2));
        auto meeting = std::make_unique<Intersect>();
        meeting->first = handle, meeting->target = bottle, meeting->isOnBoth = true;
        install(std::move(meeting));
        // The part of the handle inside the bottle goes, as its far side is at x = 20 - 16 = 4.
        cutOut(handle, {4, 0, 34});
        cutOut(bottle, {20, 0, 48});
        // 18.8 lies in the lower hole but below the label's edge, so the part of the hole under
        // the label stays.
        cutOut(bottle, {20, 0, 18.8});
        const double area = areaOf(bottle);
        // Each is moved away and back twice, in turn. As all end where they began, the area has to
        // be the same.
        for (Dag_node* const each : {label, handle, label, handle})
            for (const double by : {away, 0.}) moveBy(each, {0, 0, by}), MSG_send_update();
        EXPECT_NEAR(areaOf(bottle), area, kNear);
        TearDown(), SetUp();
    }
}

/// What is drawn on one wall lies then where that on the other one was, and begins there or elsewhere.
TEST_F(HolesInWalls, StayTowardsTheirToolWhenTheTubeIsTurned) {
    const double from[] = {0, 0, -50}, to[] = {0, 0, 50}, place[] = {60, 0, 0}, end[] = {-60, 0, 0};
    const struct {
        bool isPin;
        double axis, start;  ///< where a ring begins
    } tools[] = {{false, 1, 0}, {false, 1, 90}, {false, -1, 0}, {false, -1, 90}, {true, 1, 0}};
    // The turns and the mirror bring the wall from x = -30 to where the cut one was, and the empty
    // ways bring the first one back.
    const DagTransform ways[] = {
        {.rotation = {0, 0, 180}}, {}, {.rotation = {0, 180, 0}}, {.scale = {-1, 1, 1}}, {}};
    for (const auto& tool : tools) {
        Dag_node* const tube = add(zq_srf_cyl(from, to, 30));
        if (tool.isPin) {
            auto made = std::make_unique<Intersect>();
            made->first = add(zq_srf_cyl(place, end, 8)), made->target = tube;
            install(std::move(made));
        } else {
            const double axis[] = {tool.axis, 0, 0};
            Dag_node* const ring = add(zq_bs_cir_CrN(place, 8, axis));
            // The ring's middle lies on the x axis, so this turn leaves its shape in place and
            // moves only the point where it begins.
            DAG_transform_set(ring, {.rotation = {tool.start, 0, 0}});
            auto made = std::make_unique<Project>();
            made->curves = {on(ring)}, made->surface = tube;
            made->direction[0] = -1, made->direction[1] = made->direction[2] = 0;
            install(std::move(made));
        }
        // Only the wall towards the tool is picked, though a pin goes through both.
        const auto pick = nearestTo(tube, {30, 0, 0.1});
        ASSERT_TRUE(mo_trim_node_with_picks(tube, TrimSide::Discard, {&pick, 1}));
        for (const DagTransform& way : ways) {
            SCOPED_TRACE(testing::Message() << (tool.isPin ? "pin " : "ring ") << tool.axis << ' '
                                            << tool.start << ", way " << &way - ways);
            DAG_transform_set(tube, way);
            MSG_send_dag_modified(tube);
            MSG_send_update();
            // Takes a place in the world, brings it into the tube's own space and asks whether any
            // remaining face holds it. With the tube turned by 180 degrees about z, (30, 0.5, 0.5)
            // becomes (-30, -0.5, 0.5), which is on the other wall.
            const auto isThere = [&](double x) {
                const qxLinear::Point own =
                    Point(x, 0.5, 0.5) * *DagNodeInstance(tube).worldMatrix().inverse();
                const auto [u, v] = nearestTo(tube, {own.x(), own.y(), own.z()});
                bool isIn = false;
                zq_for_ring(DAG_get_first_trim_region(tube),
                            [&](const zq_face* face) { isIn |= nurbs::Region(face).contains(u, v, 0); });
                return isIn;
            };
            // The hole has to stay at x = 30, where the tool comes from, whichever wall is there
            // now, and the far side has to be whole.
            EXPECT_FALSE(isThere(30));
            EXPECT_TRUE(isThere(-30));
        }
        TearDown(), SetUp();
    }
}

}  // namespace
