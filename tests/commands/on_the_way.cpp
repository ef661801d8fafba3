// Wherever inputs have been on the way, the result is that of where they are now.
#include "application/change.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/boundary.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/skin.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surfaces.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

// Each static builder fixes all inputs of a command except the last and returns the surface that
// comes out. A test can so build the same command twice, on an input as it is now and on one that
// is changed later, and compare the two.
struct OnTheWay : WithCommands {
    using Line = std::vector<Point>;

    static zq_spline* straight(const Line& line) {
        // Degree 1 has one control point more than spans, so each given point becomes a corner of
        // the line: three points make two spans. It takes at least two points.
        const int spans = static_cast<int>(line.size()) - 1;
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; const Point& point : line) std::copy_n(point.data(), 3, spline->cv(i++));
        return spline;
    }
    static Dag_node* skinTo(Dag_node* last) {
        auto made = std::make_unique<Skin>();
        made->sections = {on(add(straight({Point(0, 0, 0), Point(100, 0, 0)}))), on(last)};
        return install(std::move(made)).surface;
    }
    static Dag_node* wallOnSkinTo(Dag_node* last) {
        auto made = std::make_unique<Extrude>();
        // The profile is the skin's border at v = 1 and not a curve of its own, so a change of the
        // last section has to pass through the skin before it reaches the wall.
        made->shape = MoContact(DagNodeInstance(skinTo(last)), MO_CmdContact::AtV, 1);
        made->path = on(add(straight({Point(0, 0, 0), Point(0, 0, 20)})));
        return install(std::move(made)).surface;
    }
    static Dag_node* extrudedAlong(Dag_node* path) {
        auto made = std::make_unique<Extrude>();
        made->shape = on(circle(10, 0)), made->path = on(path);
        return install(std::move(made)).surface;
    }
    static Dag_node* betweenThree(Dag_node* last) {
        auto made = std::make_unique<Boundary>();
        // The two fixed sides run from (0, 0, 0) over (300, 0, 0) to (0, 400, 0), so the last one
        // must join that point to the origin for the outline to close.
        made->curves = {on(add(straight({Point(0, 0, 0), Point(300, 0, 0)}))),
                        on(add(straight({Point(300, 0, 0), Point(0, 400, 0)}))), on(last)};
        return install(std::move(made)).surface;
    }
    /// In the corner of a panel and a wall, at x = 30. It doesn't trim them yet.
    static FilletSrf& filletOn(Dag_node* panel) {
        auto rounded = std::make_unique<FilletSrf>();
        // The wall stands in the plane x = 30. With a radius of 5 the fillet touches the panel
        // along x = 35, the border that the tests below look for.
        rounded->first = {panel}, rounded->second = {sheet({30, 0, 0}, {0, 100, 0}, {0, 0, 60})};
        rounded->settings.radius = 5;
        return install(std::move(rounded));
    }
};

TEST_F(OnTheWay, NothingOfThatIsLeft) {
    struct Case {
        const char* name;
        Dag_node* (*make)(Dag_node*);
        Line before, now;
    };
    // In the last case the fixed sides are 300 and 500 long. The third is about 985 long on its
    // way over (-450, 200, 0) and 400 once it is straight, so a different pair of sides is closest
    // in length.
    const Case cases[] = {
        {"a section was turned",
         skinTo,
         {Point(70, 0, 50), Point(30, 100, 50)},
         {Point(0, 50, 0), Point(100, 50, 0)}},
        {"a section was drawn beyond the first one, from its other end",
         wallOnSkinTo,
         {Point(100, -50, 0), Point(0, -50, 0)},
         {Point(0, 50, 0), Point(100, 50, 0)}},
        {"a path ended nearer",
         extrudedAlong,
         {Point(0, 0, -700), Point(0, 0, -600)},
         {Point(0, 0, 0), Point(0, 0, 100)}},
        {"other sides were more alike",
         betweenThree,
         {Point(0, 400, 0), Point(-450, 200, 0), Point(0, 0, 0)},
         {Point(0, 400, 0), Point(0, 0, 0)}},
    };
    for (const auto& [name, make, before, now] : cases) {
        // This one gets input nodes of its own, so it stays as it is when the other input is
        // replaced below.
        const Dag_node* const wanted = make(add(straight(now)));
        Dag_node* const input = add(straight(before));
        const Dag_node* const found = make(input);
        // The node stays and only its spline is exchanged, so the command keeps its input. The new
        // spline may have fewer control points than the old one, as in the last case.
        DAG_replace_zq_spline(input, straight(now));
        MSG_send_update();
        for (const double u : {0., 0.3, 1.})
            for (const double v : {0., 0.3, 1.}) {
                // Places are fractions of each surface's own ranges. The ranges themselves may
                // differ, but a direction that runs the other way shows, since 0.3 then lands
                // where 0.7 should be.
                const auto place = [=](const Dag_node* node) {
                    const zq_surface& s = *DAG_get_zq_surface(node);
                    return nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), u),
                                          std::lerp(s.v.start(), s.v.end(), v));
                };
                EXPECT_LT(distance(place(found), place(wanted)), 1e-6) << name << ' ' << u << ' ' << v;
            }
    }
}

/// The fillet is the elder one, and begins to trim the panel when a tube has trimmed it along its edge: each ends where it would if the
/// fillet had done so from the start.
TEST_F(OnTheWay, TubesEndAtElderFilletsThatTrimLater) {
    Dag_node* const panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    FilletSrf& fillet = filletOn(panel);
    MSG_send_update();
    auto beside = std::make_unique<TubularOffset>();
    beside->edges = {MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, 0)};
    // The tube runs along the panel's border at y = 0, and with radius 5 it cuts the panel off at
    // y = 5.
    beside->radius.add(0, 5), beside->trim = EndTrim::Surfaces;
    const TubularOffset& tube = install(std::move(beside));
    MSG_send_update();

    const FilletSettings whole = fillet.settings;
    FilletSettings trimming = whole;
    trimming.trim = EndTrim::Surfaces;
    // The second round starts from what the end of the first has restored, so it also fails if
    // switching the trim off again leaves something behind.
    for (const char* const when : {"first", "again"}) {
        SCOPED_TRACE(when);
        // While it doesn't trim, it ends where the tube has cut the panel off.
        ASSERT_EQ(fillet.surfaces.size(), 1u);
        EXPECT_NEAR(zq_box(DAG_get_zq_surface(fillet.surfaces[0]))->min[1], 5, 1e-3);
        change(&fillet, &FilletSrf::settings, trimming);
        MSG_send_update();
        EXPECT_EQ(fillet.command()->status, 0);
        EXPECT_EQ(tube.command()->status, 0);
        ASSERT_EQ(fillet.surfaces.size(), 1u);
        ASSERT_EQ(tube.tubes.size(), 1u);
        const zq_mmbox& round = *zq_box(DAG_get_zq_surface(fillet.surfaces[0]));
        // Now the fillet spans the whole panel from 0 to 100, although the tube cuts that panel,
        // and the tube gives way instead: it begins at 30 + 5 = 35.
        EXPECT_NEAR(round.min[1], 0, 1e-3);
        EXPECT_NEAR(round.max[1], 100, 1e-3);
        const zq_mmbox& along = *zq_box(DAG_get_zq_surface(tube.tubes[0]));
        EXPECT_NEAR(along.min[0], 35, 1e-3);
        EXPECT_NEAR(along.max[0], 100, 1e-3);
        change(&fillet, &FilletSrf::settings, whole);
        MSG_send_update();
    }
}

/// The same where a wall stands on that edge.
TEST_F(OnTheWay, WallsStandOnWhatElderFilletsLeave) {
    Dag_node* const panel = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    FilletSrf& fillet = filletOn(panel);
    auto standing = std::make_unique<Draft>();
    standing->curves = {MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, 0)};
    standing->standsOnSurface = true, standing->height.add(0, 10);
    const Draft& draft = install(std::move(standing));
    // The wall is brought up to date on the untrimmed panel first, so that the fillet's trim comes
    // as a later change.
    MSG_send_update();

    FilletSettings trimming = fillet.settings;
    trimming.trim = EndTrim::Surfaces;
    change(&fillet, &FilletSrf::settings, trimming);
    MSG_send_update();
    ASSERT_EQ(draft.walls.size(), 1u);
    const zq_mmbox& wall = *zq_box(DAG_get_zq_surface(draft.walls[0]));
    // The panel's edge starts at x = 0, but the trimming fillet leaves only what lies beyond 30 +
    // 5 = 35 to stand on.
    EXPECT_NEAR(wall.min[0], 35, 1e-3);
    EXPECT_NEAR(wall.max[0], 100, 1e-3);
}

}  // namespace
