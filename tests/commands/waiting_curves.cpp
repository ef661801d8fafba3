// Curves that are drawn on a panel, and leave it for a while: who goes on from them does without, and has them again when they are back.
#include "scene/shapes/waiting_curves.h"
#include "application/change.h"
#include "base/undo.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/panel_gap.h"
#include "commands/fillets/round.h"
#include "commands/history.h"
#include "commands/lost_inputs.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/map_curves.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/rebuild_surface.h"
#include "commands/surfaces/surface_lines.h"
#include "commands/surfaces/tube_surface.h"
#include "edited_inputs.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/stages.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/look/display_modes.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Common ground of the tests: a Drawer puts the parts of a ring on a panel, cutWindow() trims
// along them, and a Case builds something along the rim. Then the parts are moved off the panel
// and back, and what was built is compared with what it was before.
struct WaitingCurves : WithCommands {
    struct Case {
        const char* name;
        std::function<MO_Command*(const std::vector<Input<MoContact>>&)> make;
    };
    static const Case kCases[];
    using Drawn = std::vector<Output<MO_Curve_on_Surface*>>;
    /// Draws a ring on the panel from its two halves.
    struct Drawer {
        const char* name;
        const Drawn& (*draw)(Dag_node* panel, const std::vector<Dag_node*>& halves);
        bool bySheets = false;  ///< upright ones through the halves
    };
    static const Drawer kDrawers[];

    // Fills in what the kinds share that throw curves onto a surface. It isn't installed yet, so
    // that map() can still set its axes and ranges before the first run.
    template <class Kind>
    static std::unique_ptr<Kind> thrown(Dag_node* onto, const std::vector<Dag_node*>& halves) {
        auto made = std::make_unique<Kind>();
        made->surface = onto;
        for (Dag_node* half : halves) made->curves.emplace_back(on(half));
        return made;
    }
    // The list belongs to the installed command, so the reference holds no longer than that
    // command does.
    template <class Kind>
    static const Drawn& project(Dag_node* panel, const std::vector<Dag_node*>& halves) {
        return install(thrown<Kind>(panel, halves)).results;
    }
    // The command gets a group in place of the panel. The second sheet reaches from y = -300 to
    // -100 and touches the panel along its lower border, out of the way of a ring about the
    // middle. The panel's parent is then no longer the world, which replace() has to heed.
    static const Drawn& projectOntoSeveral(Dag_node* panel, const std::vector<Dag_node*>& halves) {
        Dag_node* const whole = Scene::make("whole");
        DAG_insert_below(whole, panel);
        DAG_insert_below(whole, sheet({-100, -300, 0}, {200, 0, 0}, {0, 200, 0}));
        return install(thrown<Project>(whole, halves)).results;
    }
    static const Drawn& map(Dag_node* panel, const std::vector<Dag_node*>& halves) {
        auto made = thrown<MapCurves>(panel, halves);
        made->axisU = 0, made->axisV = 1;
        // The range is as wide as the panel, from -100 to 100 both ways, so that a mapped ring
        // comes to lie where a projected one does, and the same expectations hold for both.
        made->minU = made->minV = -100, made->maxU = made->maxV = 100;
        return install(std::move(made)).results;
    }
    static const Drawn& intersect(Dag_node* panel, const std::vector<Dag_node*>& halves) {
        auto made = std::make_unique<Intersect>();
        // There is one input for all that cuts, so the sheets go into a group. Their parent is
        // that group from here on, not the world. What is handed back are the curves on the panel,
        // not those on the sheets.
        made->first = Scene::make("cutters"), made->target = panel;
        for (Dag_node* half : halves) DAG_insert_below(made->first, half);
        return install(std::move(made)).onTarget;
    }
    // Arcs of radius 20 about the origin, each beginning where the one before ends. With two parts
    // from 0.25 they begin at 0.25 and about 3.39, so no joint lies on an axis. Curves float at a
    // height of 50; sheets rise from -50 to 50 and so pass through a panel at 0.
    static std::vector<Dag_node*> partsOfRing(bool asSheets, int count = 2, double from = 0.25) {
        std::vector<Dag_node*> parts;
        const double height = asSheets ? -50 : 50, up[] = {0, 0, 1}, centre[] = {0, 0, height};
        for (int i = 0; i < count; ++i) {
            const double angle = from + 2 * M_PI * i / count;
            const double start[] = {20 * std::cos(angle), 20 * std::sin(angle), height};
            ZqOwned<zq_spline> part(zq_bs_carc_ang(centre, up, 20, start, 0, 2 * M_PI / count));
            parts.push_back(asSheets ? DAG_new_surface_node(zq_srf_extr_bs(part.get(), up, 100, 0, 1), "part")
                                     : DAG_new_spline_node(part.release(), "part"));
            DAG_insert_below(VO_getWorld(), parts.back());
        }
        return parts;
    }
    static bool cutWindow(Dag_node* panel) {
        // The middle of the panel in its own parameters, which is the middle of a ring that hasn't
        // been moved. If the ring lies elsewhere, the tests have to pick for themselves.
        const std::pair<double, double> middle[] = {{0.5, 0.5}};
        return mo_trim_node_with_picks(panel, TrimSide::Discard, middle);
    }
    /// The trim edge along the curve
    static MoContact edgeAlong(Dag_node* panel, const MO_Curve_on_Surface* curve) {
        MoContact found;
        zq_for_ring_edges(DAG_get_first_trim_region(panel), [&](zq_tedge* edge) {
            const MoContact its(DagNodeInstance(panel), edge);
            // Leaving the trim edge changes the contact, so a copy goes to the curve while the
            // original still stands for the edge. With several edges along the curve the last one
            // is returned, and with none an empty contact.
            MoContact along = its;
            if (along.leaveTrimEdge() && along.contact().curve == curve) found = its;
        });
        return found;
    }

    /// Walls along the rim, and the edges between these and the panel rounded
    static MO_Command* roundWalls(const std::vector<Input<MoContact>>& rim) {
        auto walls = std::make_unique<Draft>();
        walls->curves = rim, walls->angle = law(0), walls->height = law(5);
        const MO_Command* const made = install(std::move(walls)).command();
        auto round = std::make_unique<Round>();
        // The panel comes first and then the walls. Not everything the draft makes need be a
        // surface, so its targets are sifted. The command that is returned is the one that rounds,
        // not the draft.
        round->surfaces = {rim[0]->node()};
        for (const MO_CmdReference* wall = made->targets; wall; wall = wall->next)
            if (DAG_get_zq_surface(wall->node)) round->surfaces.emplace_back(wall->node);
        for (const auto& edge : rim) round->addEdge(edge, 1);
        return install(std::move(round)).command();
    }
    // The same value at both ends, so it is constant all along.
    static MO_ValueLaw law(double value) {
        MO_ValueLaw its;
        its.add(0, value), its.add(1, value);
        return its;
    }
    using Place = std::pair<double, double>;
    // Sets the place rather than adding to it, so {0, 0} brings a node back to where it was made,
    // whatever came before. All nodes are moved before the one update, so that nobody runs with
    // half of a ring in its new place.
    static void moveTo(std::span<Dag_node* const> nodes, Place place) {
        for (Dag_node* node : nodes) {
            DagTransform transform = DAG_transform_get(node);
            transform.translation[0] = place.first, transform.translation[1] = place.second;
            DAG_transform_set(node, transform);
            MSG_send_dag_modified(node);
        }
        MSG_send_update();
    }
    // The other direction is set to 0 here, which also takes back an earlier move along y.
    static void moveAside(std::span<Dag_node* const> nodes, double way) { moveTo(nodes, {way, 0}); }
    static void moveAside(Dag_node* node, double way) { moveAside(std::span(&node, 1), way); }
    /// Where each result lies.
    static std::vector<std::array<Point, 2>> placesOf(const MO_Command* command) {
        std::vector<std::array<Point, 2>> places;
        // Surfaces give a box in space and curves one in the parameters of their surface. Curves
        // that wait are left out, which makes the list shorter, and areSame() then finds a
        // difference by the count alone. It also compares in the order of the targets.
        for (const MO_CmdReference* made = command->targets; made; made = made->next)
            if (const zq_surface* surface = made->curve ? nullptr : DAG_get_zq_surface(made->node)) {
                const zq_mmbox& box = *zq_box(surface);
                places.push_back({Point(box.min), Point(box.max)});
            } else if (made->curve && !DAG_is_curve_waiting(made->curve)) {
                const zq_mmbox& box = *zq_box(made->curve->spline);
                places.push_back({Point(box.min[0], box.min[1], 0), Point(box.max[0], box.max[1], 0)});
            }
        return places;
    }
    // Takes in whatever surfaces the scene has, the panel among them. After reading a file there
    // is no command at hand to ask, and the order may be another one, so these lists are compared
    // as permutations.
    static std::vector<std::array<Point, 2>> surfacesThere() {
        std::vector<std::array<Point, 2>> places;
        const auto look = [&](Dag_node* node) {
            if (const zq_surface* surface = DAG_get_zq_surface(node)) {
                const zq_mmbox& box = *zq_box(surface);
                places.push_back({Point(box.min), Point(box.max)});
            }
        };
        DAG_for_each_below(VO_getWorld(), look);
        DAG_for_each_behind(VO_getWorld(), look);
        return places;
    }
    static bool areNear(const std::array<Point, 2>& its, const std::array<Point, 2>& other) {
        return distance(its[0], other[0]) + distance(its[1], other[1]) < 1e-3;
    }
    static bool areSame(const std::vector<std::array<Point, 2>>& a,
                        const std::vector<std::array<Point, 2>>& b) {
        return std::ranges::equal(a, b, areNear);
    }
};

// The order matters: some tests take entries by their index and cast what they get, with
// TubeFlange at 0, FilletFlange at 1 and TubeSurface at 3. New ones belong at the end.
const WaitingCurves::Case WaitingCurves::kCases[] = {
    {"TubeFlange",
     [](const auto& rim) {
         auto made = std::make_unique<TubeFlange>();
         made->edges = rim, made->radius = law(1), made->angle = law(90), made->length = law(5);
         return install(std::move(made)).command();
     }},
    {"FilletFlange",
     [](const auto& rim) {
         auto made = std::make_unique<FilletFlange>();
         made->edges = rim, made->settings.radius = 1, made->length = law(5);
         return install(std::move(made)).command();
     }},
    {"Offset",
     [](const auto& rim) {
         auto made = std::make_unique<Offset>();
         for (const auto& edge : rim) made->curves.emplace_back(edge.value);
         made->distance = -5;
         return install(std::move(made)).command();
     }},
    {"TubeSurface",
     [](const auto& rim) {
         auto made = std::make_unique<TubeSurface>();
         made->rail = rim, made->radius = law(1);
         return install(std::move(made)).command();
     }},
};

const WaitingCurves::Drawer WaitingCurves::kDrawers[] = {
    {"Project", project<Project>},
    {"Project onto several", projectOntoSeveral},
    {"ProjectNormal", project<ProjectNormal>},
    {"MapCurves", map},
    {"Intersect", intersect, true},
};

TEST_F(WaitingCurves, ComeBackToThoseWhoGoOnFromThem) {
    /// Which half goes aside, and by how much.
    using Walk = std::vector<std::pair<int, double>>;
    // The first step of each walk takes a half off the panel: moved by 200 the ring lies between
    // 180 and 220, and the panel ends at 100. The later steps try stops on the way, such as 1 or
    // 50, and both orders of return. Each walk ends with both halves at 0.
    const Walk walks[] = {{{0, 200}, {0, 0}},
                          {{1, 200}, {1, 1}, {1, 0}},
                          {{0, 200}, {1, 200}, {0, 0}, {1, 0}},
                          {{0, 200}, {1, 200}, {1, 0}, {0, 0}},
                          {{1, 200}, {0, 200}, {0, 50}, {1, 50}, {0, 0}, {1, 0}}};
    for (const Drawer& drawer : kDrawers)
        for (const auto& [name, make] : kCases) {
            SCOPED_TRACE(testing::Message() << drawer.name << ", " << name);
            Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
            const std::vector<Dag_node*> halves = partsOfRing(drawer.bySheets);
            const Drawn& results = drawer.draw(panel, halves);
            ASSERT_EQ(results.size(), 2);
            ASSERT_TRUE(cutWindow(panel));
            std::vector<Input<MoContact>> rim;
            for (MO_Curve_on_Surface* curve : results)
                rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
            const MO_Command* const command = make(rim);
            const auto before = placesOf(command);
            EXPECT_FALSE(before.empty());

            const auto hasWindow = [=] { return DAG_get_first_trim_region(panel) != nullptr; };
            for (const Walk& walk : walks) {
                SCOPED_TRACE(&walk - walks);
                // Held through the whole walk, because it is this same curve that has to wait and
                // to come back, not a new one in its place.
                const MO_Curve_on_Surface* const curve = rim[walk[0].first]->contact().curve;
                edit([&] { moveAside(halves[walk[0].first], walk[0].second); });
                // Three looks at the same step: after it was done, after the undo and after the
                // redo. Each look is followed by the change to the next state.
                for (const bool isAway : {true, false, true}) {
                    EXPECT_EQ(DAG_is_curve_waiting(curve), isAway);
                    EXPECT_EQ(hasWindow(), !isAway);
                    EXPECT_EQ(areSame(placesOf(command), before), !isAway);  // it goes on along the other
                    isAway ? undo() : redo();
                    MSG_send_update();
                }
                // The last pass of the loop has undone the step once more, so the half is brought
                // away again before the walk goes on from there.
                redo();
                for (const auto& [half, aside] : std::span(walk).subspan(1))
                    edit([&] { moveAside(halves[half], aside); });
                EXPECT_FALSE(DAG_is_curve_waiting(curve));
                EXPECT_TRUE(hasWindow());
                EXPECT_EQ(MO_status_with_inputs(*command), 0);
                EXPECT_TRUE(areSame(placesOf(command), before));
            }
        }
}

/// A door is made so large that it reaches the sill, and smaller again.
TEST_F(WaitingCurves, GapsGoAlongAllOfALineThatHasBeenOverTheBorder) {
    Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
    zq_spline* const outline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
    // A cubic through the first and the last of these points, which dips to (2 * 400 - 6 * 160) /
    // 8 = -20 in its middle. The panel ends at -100, so the line is whole at 0 and at -10. Moved
    // by -110 it dips to -130, and the border cuts it in two.
    const double points[][3] = {{-60, 400, 50}, {-60, -160, 50}, {90, -160, 50}, {90, 400, 50}};
    for (int i = 0; i < 4; ++i) std::copy_n(points[i], 3, outline->cv(i));
    Dag_node* const door = add(outline);
    auto made = std::make_unique<PanelGap>();
    for (MO_Curve_on_Surface* curve : project<Project>(panel, {door}))
        made->edges.emplace_back(MoContact(DagNodeInstance(panel), curve));
    made->settings.radius = made->secondRadius = 1, made->gap = 2;
    made->firstLength = made->secondLength = 3;
    made->settings.trim = EndTrim::Surfaces;
    const MO_Command* const gap = install(std::move(made)).command();
    const auto before = placesOf(gap);
    for (const double down : {-110., 0., -10., -110., 0., -10., 0.}) {
        edit([&] { moveTo(std::span(&door, 1), {0, down}); });
        EXPECT_EQ(MO_status_with_inputs(*gap), 0) << down;
        // Two lines are left, and it goes along both.
        const auto isAt = [&](double x) {
            return std::ranges::any_of(placesOf(gap), [=](const auto& box) {
                // The limit on the width tells a gap along one of two lines from a gap along the
                // whole one. The latter runs from about x = -39 to 69 when the door is at 0, more
                // than 100 wide, so it can't pass for either side.
                return box[0].x() < x + 5 && box[1].x() > x - 5 && box[1].x() - box[0].x() < 60;
            });
        };
        EXPECT_EQ(isAt(-55) && isAt(85), down == -110) << down;
    }
    // After going over the border twice and back, nothing may be left of the two lines: the gap
    // has to be the one it was at first.
    EXPECT_TRUE(areSame(placesOf(gap), before));
}

/// They come back one after the other, and somebody goes on from the first of them alone.
TEST_F(WaitingCurves, ComeBackToThoseOnTrimEdges) {
    for (const Drawer& drawer : kDrawers)
        for (const bool leaveAtOnce : {false, true}) {
            SCOPED_TRACE(testing::Message() << drawer.name << (leaveAtOnce ? ", at once" : ""));
            Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
            const std::vector<Dag_node*> quarters = partsOfRing(drawer.bySheets, 4);
            const Drawn& results = drawer.draw(panel, quarters);
            ASSERT_EQ(results.size(), 4);
            ASSERT_TRUE(cutWindow(panel));
            auto made = std::make_unique<TubeFlange>();
            made->edges.emplace_back(edgeAlong(panel, results[2]));
            made->radius = law(1), made->angle = law(90), made->length = law(5);
            const TubeFlange& flange = install(std::move(made));
            // Two opposite corners of the rolled surface. They show not only that the flange is
            // back but that it runs the same way along its edge; turned round, its corners would
            // change places.
            const auto ends = [&] { return std::array{at(flange.roll, 0, 0), at(flange.roll, 1, 1)}; };
            const auto before = ends();

            const auto hasWindow = [=] { return DAG_get_first_trim_region(panel) != nullptr; };
            // Otherwise the quarter that the flange stands on goes ahead of the others, so it
            // waits on its own for one step before the whole ring is gone.
            if (!leaveAtOnce) edit([&] { moveAside(quarters[2], 200); });
            edit([&] { moveAside(quarters, 200); });
            // The flange's own quarter returns first, when there is no closed ring yet and so no
            // window whose edge it could stand on. It has to wait for the last one.
            for (const int quarter : {2, 0, 3, 1}) edit([&] { moveAside(quarters[quarter], 0); });
            ASSERT_TRUE(flange.command()->isThere());
            EXPECT_TRUE(hasWindow());
            for (const int end : {0, 1})
                EXPECT_LT(distance(Point(before[end].data()), Point(ends()[end].data())), 1e-3);

            edit([&] { moveAside(quarters[2], 200); });
            undo();
            MSG_send_update();
            // The undone step must leave no trace. At 50 the quarter is on the panel but apart
            // from the others, so the ring is open and there is no window; it is there again once
            // the quarter is at 0.
            for (const double aside : {50., 0.}) {
                edit([&] { moveAside(quarters[2], aside); });
                EXPECT_EQ(hasWindow(), aside == 0);
            }
        }
}

/// One half is another one by then, and comes after the scene was read.
TEST_F(WaitingCurves, AreKnownAfterReading) {
    for (const Drawer& drawer : kDrawers) {
        SCOPED_TRACE(drawer.name);
        VO_Universe* read = nullptr;
        Dag_node* panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        const std::vector<Dag_node*> halves = partsOfRing(drawer.bySheets);
        const Drawn& results = drawer.draw(panel, halves);
        ASSERT_TRUE(cutWindow(panel));
        std::vector<Input<MoContact>> rim;
        for (MO_Curve_on_Surface* curve : results) rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
        // All of the readers stand on the same rim at once, so one file has to bring every one of
        // them back to it.
        for (const Case& reader : kCases) reader.make(rim);
        const auto before = surfacesThere();

        edit([&] { moveAside(halves[0], 200); });
        if (!drawer.bySheets) {
            // The copy has the shape of the half but not its transform, so it is moved aside on
            // its own. Then it takes the place of the half in every command that reads it, and the
            // waiting curve is saved with an input that it wasn't drawn from.
            Dag_node* const other = add(zq_bs_copy(DAG_get_zq_spline(halves[0])));
            DAG_set_name(other, "other");
            moveAside(other, 200);
            for (MO_Command* user : MO_cmd_users(halves[0], NodeUse::Read))
                edit([&] { EXPECT_TRUE(MO_cmd_replace(user, on(halves[0]), on(other))); });
            MSG_send_update();
        } else {
            // Sheets aren't exchanged, but the name has to be there all the same: after reading,
            // the node is looked up by it.
            DAG_set_name(halves[0], "other");
        }
        while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
            DAG_insert_beside(VO_getWorld(), first);  // files have no others
        const size_t count = surfacesThere().size();
        commands_test::readBack(read);
        EXPECT_EQ(surfacesThere().size(), count);
        Dag_node* const other = commands_test::findNamed("other");
        ASSERT_TRUE(other);
        // The half is still aside, so the scene has to differ from what it was. Without this the
        // next comparison could pass though nothing had gone away.
        EXPECT_FALSE(std::ranges::is_permutation(surfacesThere(), before, areNear));
        edit([&] { moveAside(other, 0); });
        EXPECT_TRUE(std::ranges::is_permutation(surfacesThere(), before, areNear));
        // The steps belong to the scene that was read, so they go before it is freed. After that
        // the fixture's own universe is made the current one, and a new scene is set up for the
        // next drawer.
        qxUndo::getInstalledManager()->clear();
        VO_freeUniverse(&read, false);
        VO_setUniverse(m_universe);
        TearDown(), SetUp();
    }
}

TEST_F(WaitingCurves, ReadOffASurfaceAreThereAgain) {
    const double centre[] = {0, 0, 0};
    Dag_node* const ball = DAG_new_surface_node(zq_srf_sph(centre, 10), "ball");
    DAG_insert_below(VO_getWorld(), ball);
    auto made = std::make_unique<SurfaceLines>();
    made->surfaces.emplace_back(ball);
    made->point = Point(0, 0, 5);
    SurfaceLines& lines = install(std::move(made));
    ASSERT_EQ(lines.surfaces[0].curves.size(), 1);
    auto pipe = std::make_unique<TubeSurface>();
    pipe->rail.emplace_back(MoContact(DagNodeInstance(ball), lines.surfaces[0].curves[0]));
    pipe->radius = law(1);
    const MO_Command* const command = install(std::move(pipe)).command();
    const auto before = placesOf(command);
    // 20 lies beyond the ball's radius of 10, so there is no line and the curve waits; the pipe
    // then keeps its last shape. At 3 there is a line, but another one, so this is the one height
    // at which the pipe has to differ. The last 5 brings it back.
    for (const double height : {20., 5., 3., 5.}) {
        edit([&] { change(&lines, &SurfaceLines::point, Point(0, 0, height)), MSG_send_update(); });
        ASSERT_EQ(lines.surfaces[0].curves.size(), 1);
        EXPECT_EQ(DAG_is_curve_waiting(lines.surfaces[0].curves[0]), height == 20);
        EXPECT_EQ(areSame(placesOf(command), before), height != 3) << height;
    }
}

/// A ring over the seam of a pipe comes in more pieces than one beside it.
struct WindowsOverSeams : WaitingCurves {
    struct Built {
        Dag_node* ring;
        const MO_Command* command;
    };
    static Dag_node* pipeAlongY(double seam = 0) {
        // A circle of radius 150 whose top touches z = 0, so that near the middle it lies about
        // where a flat panel would. The seam is turned from the top by this angle: at 0 it runs
        // along x = 0, right through a window in the middle, and at 1 it is at x = 126, beside it.
        const double start[] = {150 * std::sin(seam), -100, 150 * std::cos(seam) - 150},
                     centre[] = {0, -100, -150}, way[] = {0, 1, 0};
        const ZqOwned<zq_spline> end(zq_bs_carc_ang(centre, way, 150, start, 0, 2 * M_PI));
        Dag_node* const pipe = DAG_new_surface_node(zq_srf_extr_bs(end.get(), way, 200, 0, 1), "pipe");
        DAG_insert_below(VO_getWorld(), pipe);
        return pipe;
    }
    static Built build(const Case& reader, bool onTrimEdges, double aside) {
        Dag_node* const pipe = pipeAlongY();
        Dag_node* const ring = circle(40, 50);
        DAG_set_name(ring, "ring");
        moveAside(ring, aside);
        const Drawn& drawn = project<Project>(pipe, {ring});
        // The angle at which the pipe has this x, counted from the seam on its top: 60 gives
        // asin(0.4), about 0.41. The small addition keeps the pick off the seam when the ring
        // isn't moved. Half way along the pipe is y = 0.
        const std::pair<double, double> middle[] = {{std::asin(aside / 150) + 1e-3, 0.5}};
        EXPECT_TRUE(mo_trim_node_with_picks(pipe, TrimSide::Discard, middle));
        std::vector<Input<MoContact>> rim;
        for (MO_Curve_on_Surface* curve : drawn) {
            if (!MO_cos_is_trim_boundary(curve)) continue;  // it lies on the far wall
            MoContact along = onTrimEdges ? edgeAlong(pipe, curve) : MoContact(DagNodeInstance(pipe), curve);
            if (onTrimEdges) along.reverse();  // they run the other way round
            rim.emplace_back(along);
        }
        return {ring, reader.make(rim)};
    }
    /// Of all that it draws on surfaces
    static double lengthDrawnBy(const MO_Command* command) {
        double length = 0;
        for (const MO_CmdReference* made = command->targets; made; made = made->next)
            if (made->curve && !DAG_is_curve_waiting(made->curve)) length += MO_cos_length(made->curve);
        return length;
    }
    static MO_Command* offsetBeside(const std::vector<Input<MoContact>>& rim) {
        auto made = std::make_unique<Offset>();
        for (const auto& edge : rim) made->curves.emplace_back(edge.value);
        made->distance = 1;
        return install(std::move(made)).command();
    }
    using Extents = std::array<Point, 2>;
    static Extents extentsOf(const MO_Command* command) {
        // The box begins inside out, so the first place that is met sets it. If nothing is met it
        // stays that way, and two empty results would look the same; whoever compares has to know
        // that something is there.
        Extents box{Point(1e9, 1e9, 1e9), Point(-1e9, -1e9, -1e9)};
        const auto add = [&](Dag_node* surface, double u, double v) {
            const auto place = at(surface, u, v);
            for (const int c : {0, 1, 2}) {
                box[0][c] = std::min(box[0][c], place[c]);
                box[1][c] = std::max(box[1][c], place[c]);
            }
        };
        // Places are sampled instead of uniting boxes, so it doesn't matter into how many pieces a
        // result is divided. What is missed between samples is small beside the 0.1 that
        // reachesAsFar() allows.
        constexpr int kSteps = 100;
        for (const MO_CmdReference* made = command->targets; made; made = made->next)
            for (int i = 0; i <= kSteps; ++i) {
                const double share = double(i) / kSteps;
                if (const MO_Curve_on_Surface* const curve = made->curve) {
                    if (DAG_is_curve_waiting(curve)) continue;
                    double uv[4] = {};
                    zq_eval_bs_0(std::lerp(curve->spline->start(), curve->spline->end(), share),
                                 curve->spline, uv);
                    add(curve->surfaceNode, uv[0], uv[1]);
                } else if (double range[4]; zq_domain(DAG_get_zq_surface(made->node), range) == 0) {
                    // The range holds the lower ends of u and v first and then the upper ones,
                    // which is why 0 goes with 2 and 1 with 3.
                    for (int j = 0; j <= kSteps; ++j)
                        add(made->node, std::lerp(range[0], range[2], share),
                            std::lerp(range[1], range[3], double(j) / kSteps));
                }
            }
        return box;
    }
    /// One of its surfaces lies within 2 of the place.
    static bool leadsPast(const MO_Command* command, const Point& place) {
        for (const MO_CmdReference* made = command->targets; made; made = made->next) {
            const zq_surface* const surface = made->curve ? nullptr : DAG_get_zq_surface(made->node);
            double uv[2] = {};
            if (!surface) continue;
            // The parameters of the nearest place on the surface, which is then measured against
            // the place itself. Results without a surface have been passed over by now.
            zq_cls_pt_srf(surface, place.data(), uv);
            if (distance(Point(at(*surface, uv[0], uv[1]).data()), place) < 2) return true;
        }
        return false;
    }
    static void mirror(const std::vector<Dag_node*>& nodes, const std::vector<int>& axes) {
        edit([&] {
            for (Dag_node* node : nodes) {
                // Begins with a new transform, not with the one the node has, so calls don't add
                // up: {0} after {1} mirrors in x alone, {0, 1} is half a turn, and no axes at all
                // puts the node back, its translation as well.
                DagTransform transform;
                for (const int axis : axes) transform.scale[axis] = -1;
                DAG_transform_set(node, transform);
                MSG_send_dag_modified(node);
            }
            MSG_send_update();
        });
    }
    static MO_Command* offsetOf(Dag_node* sheet) {
        auto made = std::make_unique<Offset>();
        made->surfaces.emplace_back(sheet);
        made->distance = 0.5;
        return install(std::move(made)).command();
    }
    static bool reachesAsFar(const MO_Command* command, const Extents& other) {
        // The distances of both corners are added up, so a shift by aside counts twice, and a
        // result that is missing a piece at its outer end is found as well.
        const Extents its = extentsOf(command);
        return distance(its[0], other[0]) + distance(its[1], other[1]) < 0.1;
    }
};

TEST_F(WindowsOverSeams, AreFollowedAllRound) {
    for (const Case& reader : kCases)
        for (const bool onTrimEdges : {false, true}) {
            std::map<double, Extents> fresh;
            for (const double aside : {0., 60.}) {
                // What each place gives when it is built there from the start. What follows a
                // moved ring is held against this, not against its own earlier state.
                fresh[aside] = extentsOf(build(reader, onTrimEdges, aside).command);
                // The ring is 80 across, and the offset into it still 70. Less than 60 would mean
                // that a part beyond the seam is missing, and then the reference would be
                // worthless.
                EXPECT_GT(fresh[aside][1][0] - fresh[aside][0][0], 60);
            }
            for (const double from : {0., 60.}) {
                SCOPED_TRACE(testing::Message()
                             << reader.name << (onTrimEdges ? " on edges" : "") << " from " << from);
                TearDown(), SetUp();
                const auto [ring, command] = build(reader, onTrimEdges, from);
                // The ring goes to the other place, back, and there again. There are just two of
                // them, 0 and 60, so the one before a step is 60 - to, which is what the undo has
                // to give.
                for (const double to : {60 - from, from, 60 - from}) {
                    edit([&] { moveAside(ring, to); });
                    ASSERT_TRUE(command->isThere());
                    EXPECT_TRUE(reachesAsFar(command, fresh[to])) << to;
                    undo(), MSG_send_update();
                    EXPECT_TRUE(reachesAsFar(command, fresh[60 - to])) << to;
                    redo(), MSG_send_update();
                    EXPECT_TRUE(reachesAsFar(command, fresh[to])) << to;
                }

                VO_Universe* read = nullptr;
                // The command will be another object after reading, so it is found again by the
                // number of its row.
                const int number = command->row.number;
                while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
                    DAG_insert_beside(VO_getWorld(), first);  // files have no others
                commands_test::readBack(read);
                // The file was saved with the ring at 60 - from. Thus it is moved first to where
                // it was built and then back, and both have to work with nothing but what the file
                // holds.
                for (const double to : {from, 60 - from}) {
                    edit([&] { moveAside(commands_test::findNamed("ring"), to); });
                    const MO_Command* its = nullptr;
                    for (const MO_Command* each : MO_commands())
                        if (each->row.number == number) its = each;
                    ASSERT_TRUE(its);
                    EXPECT_TRUE(reachesAsFar(its, fresh[to])) << to;
                }
                qxUndo::getInstalledManager()->clear();
                VO_freeUniverse(&read, false);
                VO_setUniverse(m_universe);
            }
        }
}

/// Where a panel ends, one half of a window comes in two pieces, and further on it is away. About a corner two of its pieces may hang
/// together by themselves.
TEST_F(WindowsOverSeams, AreFollowedOverBordersAndCorners) {
    std::vector<Case> readers(std::begin(kCases), std::end(kCases));
    readers.push_back({"Round", roundWalls});
    const auto build = [](const Case& reader, int pieces, Place place, std::vector<Dag_node*>& ring) {
        Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        ring = partsOfRing(false, pieces, pieces == 1 ? M_PI / 6 : 2);
        moveTo(ring, place);
        const Drawn& drawn = project<Project>(panel, ring);
        // The middle of the ring may lie beyond the panel, so the pick is held at 95. With the
        // ring at 112, which reaches in as far as 92, this is still inside of it, and its
        // parameter is 195 / 200 = 0.975.
        const std::pair<double, double> inside[] = {
            {(100 + std::min(place.first, 95.)) / 200, (100 + std::min(place.second, 95.)) / 200}};
        EXPECT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, inside));
        std::vector<Input<MoContact>> rim;
        for (MO_Curve_on_Surface* curve : drawn) rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
        return reader.make(rim);
    };
    // The ring has a radius of 20 and the panel ends at 100. At 85 it sticks out by 5; at 112 even
    // its middle is outside and a sliver from 92 on is left. About (85, 85) it crosses two
    // borders, but the panel's corner, about 21.2 away, stays outside of it.
    const Place middle{0, 0}, border{85, 0}, further{112, 0}, other{0, 85}, corner{85, 85};
    for (const Case& reader : readers)
        for (const int pieces : {1, 2}) {
            SCOPED_TRACE(testing::Message() << reader.name << " in " << pieces);
            std::vector<Dag_node*> ring;
            std::map<Place, Extents> fresh;
            for (const Place& place : {middle, border, further, other})
                fresh[place] = extentsOf(build(reader, pieces, place, ring));
            // It leaves two arcs. Offsets of the shorter one lie beyond it, rounds don't know its wall, and a pipe is one surface.
            const std::string_view name = reader.name;
            const bool lacksArc = name == "Offset" || name == "Round" || name == "TubeSurface";
            // The place on the ring that is nearest to the panel's corner: 85 + 14.14 = 99.14 both
            // ways, just within the borders. So a short arc is left there, apart from the long one
            // on the inner side.
            const Point shorter(85 + 20 / std::sqrt(2), 85 + 20 / std::sqrt(2), 0);
            const MO_Command* const command = build(reader, pieces, middle, ring);
            for (const Place& to :
                 {border, middle, further, border, corner, other, further, corner, other, corner, middle}) {
                edit([&] { moveTo(ring, to); });
                // No reference is built for the corner. The first visit gives it, and the later
                // ones, which come from other places, have to agree with it.
                if (to == corner && !fresh.contains(corner)) fresh[corner] = extentsOf(command);
                // A reader that can't follow the short arc has to say so by its status, but goes
                // on along the long one. Away from the corner the status has to be 0 again, so no
                // failure may stick.
                EXPECT_EQ(command->status != 0, to == corner && lacksArc) << to.first << ' ' << to.second;
                EXPECT_TRUE(lacksArc || leadsPast(command, shorter) == (to == corner));
                EXPECT_TRUE(reachesAsFar(command, fresh[to])) << to.first << ' ' << to.second;
            }
        }
}

/// People draw on a grid: a side of a window comes to lie exactly on the panel's border, where there is no rim, or on a pipe's seam, where
/// there is one. It may also begin there.
TEST_F(WindowsOverSeams, AreFollowedWithSidesOnBordersAndSeams) {
    constexpr double kHalfWidth = 30, kHalfHeight = 20, kWall = 5;
    const auto rimOnPanel = [=](const Place& at) {
        // The length of a pair of opposite sides that lies within the panel. A side exactly on the
        // border doesn't count. At (70, 0) the right side is at 100, so the left one gives 40, and
        // the upper and lower ones, cut at 100, give 60 each: 160 of the full 200.
        const auto sides = [](double across, double halfWay, double along, double half) {
            const double length = std::min(along + half, 100.) - std::max(along - half, -100.);
            return length * ((std::abs(across - halfWay) < 100) + (std::abs(across + halfWay) < 100));
        };
        return sides(at.first, kHalfWidth, at.second, kHalfHeight) +
               sides(at.second, kHalfHeight, at.first, kHalfWidth);
    };
    // The window is 60 by 40. At side its right edge lies on x = 100, at corner also its lower one
    // on y = -100, and over reaches beyond the panel. At seam its left side is on x = 0, where the
    // pipe has its seam, and at otherSeam its right one.
    const Place middle{0, 0}, side{70, 0}, top{10, 80}, corner{70, -80}, over{90, 80}, seam{30, 0},
        otherSeam{-30, 10}, beside{60, 0};
    struct Row {
        const char* name;
        bool onPipe;
        std::vector<Place> places;
    };
    const Row rows[] = {
        {"from the middle", false, {middle, side, middle, top, corner, over, side, middle}},
        {"from a border", false, {side, middle, side, top, middle}},
        {"from a border to a corner", false, {{-70, 0}, {90, 30}, {-70, 0}, {100, -80}, middle}},
        {"from a corner", false, {corner, over, middle, corner, top}},
        {"from beside a seam", true, {beside, seam, otherSeam, middle, seam, beside}},
        {"from a seam", true, {otherSeam, beside, seam, middle, otherSeam}},
    };
    // The same outline as one closed line, or as four that meet at the corners. In the first case
    // a curve bends within itself, in the second each side is a curve of its own and may go away
    // alone.
    const auto draw = [](bool inPieces) {
        const std::array<double, 3> a{-kHalfWidth, -kHalfHeight, 50}, b{kHalfWidth, -kHalfHeight, 50},
            c{kHalfWidth, kHalfHeight, 50}, d{-kHalfWidth, kHalfHeight, 50};
        if (!inPieces) return std::vector{line({a, b, c, d, a})};
        return std::vector{line({a, b}), line({b, c}), line({c, d}), line({d, a})};
    };
    for (const Row& row : rows)
        for (const bool inPieces : {false, true})
            for (const bool onTrimEdges : {false, true}) {
                SCOPED_TRACE(testing::Message() << row.name << (inPieces ? " in pieces" : "")
                                                << (onTrimEdges ? " on edges" : ""));
                Dag_node* const ground =
                    row.onPipe ? pipeAlongY() : sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
                const std::vector<Dag_node*> window = draw(inPieces);
                const auto& [x, y] = row.places[0];
                moveTo(window, {x, y});
                project<Project>(ground, window);
                const double turn = std::asin(x / 150);
                // Parameters on the pipe run from 0 at the seam to 2 pi, so a place to the left of
                // it is counted from the far end: x = -30 gives -0.20 and so about 6.08. On the
                // panel it is a plain share of the 200.
                const std::pair<double, double> inside[] = {
                    {row.onPipe ? turn + (turn < 0 ? 2 * M_PI : 0) : (100 + x) / 200, (100 + y) / 200}};
                ASSERT_TRUE(mo_trim_node_with_picks(ground, TrimSide::Discard, inside));
                std::vector<Input<MoContact>> rim;
                zq_for_ring_edges(DAG_get_first_trim_region(ground), [&](zq_tedge* edge) {
                    const MoContact its(DagNodeInstance(ground), edge);
                    MoContact along = its;
                    // Edges that no curve was drawn for, such as those along the panel's border,
                    // aren't part of the rim.
                    if (!along.leaveTrimEdge() || !along.contact().curve) return;
                    const MoContact whole(DagNodeInstance(ground), along.contact().curve);
                    // The border or the seam may divide a curve into several edges. As edges they
                    // are all taken; as curves one input stands for them all, so one that is there
                    // already isn't added again.
                    if (onTrimEdges || std::ranges::find(rim, whole, &Input<MoContact>::value) == rim.end())
                        rim.emplace_back(onTrimEdges ? its : whole);
                });
                auto walls = std::make_unique<Draft>();
                walls->curves = rim, walls->angle = law(0), walls->height = law(kWall);
                const MO_Command* const command = install(std::move(walls)).command();
                const MO_Command* const beside = onTrimEdges ? offsetBeside(rim) : nullptr;
                for (const Place& place : row.places) {
                    edit([&] { moveTo(window, place); });
                    if (beside) {
                        const auto turnAt = [](double x) { return std::asin(x / 150); };
                        // Seen from above the window is 60 wide, but its lines bend round the
                        // pipe. With the middle at 60 they are 150 * (asin(0.6) - asin(0.2)) long,
                        // about 66.3. The sides along the pipe keep their 40.
                        const double across =
                            150 * (turnAt(place.first + kHalfWidth) - turnAt(place.first - kHalfWidth));
                        EXPECT_EQ(beside->status, 0);
                        EXPECT_NEAR(lengthDrawnBy(beside),
                                    row.onPipe ? 2 * (across + 2 * kHalfHeight) : rimOnPanel(place), 0.1)
                            << place.first << ' ' << place.second;
                    }
                    double area = 0;
                    for (const MO_CmdReference* made = command->targets; made; made = made->next)
                        if (const zq_surface* wall = DAG_get_zq_surface(made->node))
                            area += zq_area_srf(wall, 1e-4);
                    // On the pipe they are as long as they look from above.
                    const double rim = row.onPipe ? 4 * (kHalfWidth + kHalfHeight) : rimOnPanel(place);
                    EXPECT_EQ(MO_status_with_inputs(*command), 0);
                    // The walls are 5 high, so their area shows how much of the rim they stand on:
                    // 1000 for the full 200, and 800 at (70, 0), where one side has gone to the
                    // border.
                    EXPECT_NEAR(area, kWall * rim, 1e-3 * area) << place.first << ' ' << place.second;
                }
            }
}

/// Who has picked one side of a window has what there is of it, and of no other one.
TEST_F(WindowsOverSeams, AreFollowedAlongTheSideThatWasPicked) {
    struct Row {
        Place to;
        double onPanel;  ///< so much of the left side is there
    };
    // The left side is at to.x - 30 and reaches 20 up and down. At (0, 90) it runs from 70 to the
    // border at 100, which leaves 30. At (-70, 0) it lies exactly on the border and counts as
    // gone. The last row brings all 40 back.
    const Row rows[] = {{{80, 0}, 40},    {{-90, 0}, 0},   {{0, 90}, 30}, {{-70, 0}, 0},
                        {{80, -100}, 20}, {{-100, 90}, 0}, {{0, 0}, 40}};
    for (const bool onPipe : {false, true}) {
        Dag_node* const ground = onPipe ? pipeAlongY() : sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        const std::vector<Dag_node*> window{
            line({{-30, -20, 50}, {30, -20, 50}, {30, 20, 50}, {-30, 20, 50}, {-30, -20, 50}})};
        project<Project>(ground, window);
        const std::pair<double, double> inside[] = {{onPipe ? 0.01 : 0.5, 0.5}};
        ASSERT_TRUE(mo_trim_node_with_picks(ground, TrimSide::Discard, inside));
        std::vector<Input<MoContact>> side;
        zq_for_ring_edges(DAG_get_first_trim_region(ground), [&](zq_tedge* edge) {
            const MoContact its(DagNodeInstance(ground), edge);
            const auto middle = its.middlePoint();
            // The middle of the left side is at x = -30. On the pipe this side is at a height of
            // about -3, while the far wall, at nearly -300, is kept out by the limit on z.
            if (middle && std::abs(middle->x() + 30) < 1e-3 && std::abs(middle->z()) < 10)
                side.emplace_back(its);
        });
        ASSERT_EQ(side.size(), 1);
        const MO_Command* const beside = offsetBeside(side);
        for (const auto& [to, onPanel] : rows) {
            edit([&] { moveTo(window, to); });
            // A pipe has no border across, so however far the window goes to the side, just its
            // ends at -100 and 100 shorten it. At (-100, 90) this leaves 30, where the panel has
            // nothing of this side.
            const double along = std::min(to.second + 20, 100.) - std::max(to.second - 20, -100.);
            EXPECT_EQ(beside->status, 0);
            EXPECT_NEAR(lengthDrawnBy(beside), onPipe ? along : onPanel, 0.01)
                << to.first << ' ' << to.second;
        }
    }
}

/// A ring over the border looks the same when it is turned or mirrored, but comes in other pieces, or begins elsewhere.
TEST_F(WindowsOverSeams, AreFollowedAlongAllEdgesWhereTheyLookTheSame) {
    for (const Case& reader : kCases)
        for (const double from : {0., 2.}) {
            SCOPED_TRACE(testing::Message() << reader.name << " from " << from);
            // The panel ends at x = 10 and cuts the ring of radius 20, which keeps its middle at
            // the origin. Mirrored or turned about it, the ring covers the same line again.
            Dag_node* const panel = sheet({-100, -100, 0}, {110, 0, 0}, {0, 200, 0});
            const std::vector<Dag_node*> ring = partsOfRing(false, 1, from);
            project<Project>(panel, ring);
            // In the parameters of this narrower panel, 100 / 110 is x = 0 and 0.45 is y = -10:
            // inside of the ring and still on the panel.
            const std::pair<double, double> inside[] = {{100. / 110, 0.45}};
            ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, inside));
            std::vector<Input<MoContact>> rim;
            zq_for_ring_edges(DAG_get_first_trim_region(panel), [&](zq_tedge* edge) {
                MoContact its(DagNodeInstance(panel), edge);
                MoContact along = its;
                its.reverse();  // they run clockwise
                if (along.leaveTrimEdge() && along.contact().curve) rim.emplace_back(its);
            });
            const MO_Command* const command = reader.make(rim);
            const Extents before = extentsOf(command);
            // Begun at angle 0, the ring starts beyond the border and one piece of it is left.
            // Mirrored in x it starts at (-20, 0), on the panel, and what is left comes in two.
            // The rim looks the same, so what stands on it mustn't change.
            for (const auto& axes : std::vector<std::vector<int>>{{0, 1}, {}, {0}, {1}, {0, 1}, {}}) {
                mirror(ring, axes);
                EXPECT_EQ(MO_status_with_inputs(*command), 0);
                EXPECT_TRUE(reachesAsFar(command, before)) << testing::PrintToString(axes);
            }
        }
}

/// Nobody draws on a hidden panel. Once it is shown, or another one has taken its place, the line lies where it was moved to.
TEST_F(WindowsOverSeams, AreDrawnAnewOnPanelsThatWereHidden) {
    const auto middleOn = [](const Dag_node* panel) {
        const MO_Curve_on_Surface* const curve = DAG_get_curves_on_surface(panel);
        // Without a curve the value is out of any reach, so the expectation fails and nothing is
        // read from a missing curve.
        return curve ? MO_middle_in_world(curve).x() : HUGE_VAL;
    };
    const auto flat = [] { return sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0}); };
    for (const bool isReplaced : {false, true}) {
        Dag_node *const panel = flat(), *const other = flat();
        const std::vector<Dag_node*> ring = partsOfRing(false, 1, 0);
        // The comma draws first and measures then; the other way round there would be no curve to
        // measure yet.
        const double before = (project<Project>(panel, ring), middleOn(panel));
        MO_Command* const command = MO_cmd_find(panel, NodeUse::Read, Project::kNumber);
        edit([&] { DU_hide_node(panel), MSG_send_update(); });
        // The panel is hidden by now, so the curve may stay where it was. The command has to
        // remember that it is behind, and draw at the new place when the panel is shown or another
        // one comes instead.
        edit([&] { moveAside(ring, 30); });
        if (isReplaced)
            edit([&] {
                ASSERT_TRUE(MO_cmd_replace(command, CommandThing(panel), CommandThing(other)));
                MSG_send_update();
            });
        else
            edit([&] { DU_show_node(panel), MSG_send_update(); });
        EXPECT_NEAR(middleOn(isReplaced ? other : panel), before + 30, 1e-3) << isReplaced;
    }
}

/// A door ends at the wheel arch.
TEST_F(WindowsOverSeams, GapsThatEndAtAWindowFollowIt) {
    Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
    Dag_node* const arch = circle(30, 50);
    project<Project>(panel, {arch});
    ASSERT_TRUE(cutWindow(panel));
    auto made = std::make_unique<PanelGap>();
    // The line is thrown on after the window was cut. It begins in the middle of the arch, so the
    // gap can run only from the arch's rim at y = 30 up to the border at 100.
    for (MO_Curve_on_Surface* curve : project<Project>(panel, {line({{0, 0, 50}, {0, 150, 50}})}))
        made->edges.emplace_back(MoContact(DagNodeInstance(panel), curve));
    made->settings.radius = made->secondRadius = 1, made->gap = 2;
    made->firstLength = made->secondLength = 3;
    made->settings.trim = EndTrim::Surfaces;
    const MO_Command* const gap = install(std::move(made)).command();
    for (const double size : {1., 0.8, 1.2, 1.}) {
        edit([&] {
            DagTransform transform = DAG_transform_get(arch);
            transform.scale[0] = transform.scale[1] = size;
            DAG_transform_set(arch, transform);
            MSG_send_dag_modified(arch);
            MSG_send_update();
        });
        EXPECT_EQ(gap->status, 0) << size;
        // The arch grows about the origin, so its rim is at 24 for 0.8 and at 36 for 1.2, and the
        // gap has to begin there. An end that stayed at 30 would be off by 6.
        EXPECT_NEAR(extentsOf(gap)[0].y(), 30 * size, 0.2) << size;
    }
}

/// The panel is another command's result, and so is what the flange stands on.
TEST_F(WindowsOverSeams, AreFollowedOnTheOffsetOfAPanelThatWasMade) {
    auto rebuild = std::make_unique<RebuildSurface>();
    rebuild->surface = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
    Dag_node* const panel = install(std::move(rebuild)).result;
    const std::vector<Dag_node*> ring = partsOfRing(false, 1);
    project<Project>(panel, ring);
    ASSERT_TRUE(cutWindow(panel));
    // The flange will stand on the skin, whose window comes from the panel's. A moved ring thus
    // reaches it through the projection, the trimmed panel and the offset, one after the other.
    Dag_node* const skin = static_cast<Offset&>(*offsetOf(panel)->object).results()[0];
    std::vector<Input<MoContact>> rim;
    zq_for_ring_edges(DAG_get_first_trim_region(skin), [&](zq_tedge* edge) {
        const MoContact its(DagNodeInstance(skin), edge);
        // Assigns instead of adding, so one edge is kept at most: the last one that fits.
        if (std::abs(its.middlePoint().value().y()) < 30) rim = {its};
    });
    ASSERT_EQ(rim.size(), 1);
    const MO_Command* const flange = kCases[0].make(rim);
    const Extents before = extentsOf(flange);
    for (const double aside : {10., 30., 0.}) {
        edit([&] { moveAside(ring, aside); });
        const Vector way(aside, 0, 0);
        // Window and flange move together and keep their shape, so the box from before, shifted by
        // the same way, is what has to come out.
        EXPECT_TRUE(reachesAsFar(flange, {before[0] + way, before[1] + way})) << aside;
    }
}

/// Where it touches the border, nothing is left on either side of its rim.
TEST_F(WindowsOverSeams, KeepTheSideOfTheirFlangesWhereTheyTouchABorder) {
    // The halves are divided at the top and the bottom of the ring, so one lies wholly to the left
    // and one to the right. The second start makes them change places, and either of them gets to
    // touch a border.
    for (const double from : {M_PI / 2, 3 * M_PI / 2}) {
        Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        const std::vector<Dag_node*> halves = partsOfRing(false, 2, from);
        const Drawn& drawn = project<Project>(panel, halves);
        ASSERT_TRUE(cutWindow(panel));
        std::vector<Input<MoContact>> rim;
        for (MO_Curve_on_Surface* curve : drawn) rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
        const MO_Command* const flange = kCases[0].make(rim);
        const Extents before = extentsOf(flange);
        // Moved by 80 the ring reaches from 60 to 100 and touches the border in the middle of one
        // half. The flange has to stay on its side of the rim there, though that place can't tell
        // which side it is.
        for (const double aside : {80., -80.}) {
            edit([&] { moveAside(halves, aside); });
            const Vector way(aside, 0, 0);
            EXPECT_TRUE(reachesAsFar(flange, {before[0] + way, before[1] + way})) << from << ' ' << aside;
        }
    }
}

/// What is left of a half there leads another way than what was left of it here.
TEST_F(WaitingCurves, InHalvesKeepTheirSideFromBorderToBorder) {
    Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
    const std::vector<Dag_node*> halves = partsOfRing(false, 2, M_PI / 4);
    project<Project>(panel, halves);
    ASSERT_TRUE(cutWindow(panel));
    for (const auto& [x, y] :
         {std::pair(115., 0.), {0., 85.}, {-85., 0.}, {0., -110.}, {85., 85.}, {0., 0.}}) {
        edit([&] { moveTo(halves, {x, y}); });
        // Takes a place in space to the panel's parameters, from 0 to 1 over its 200, and looks
        // through all of its regions, as a ring across a corner may leave more than one.
        const auto isLeft = [=](double atX, double atY) {
            bool isIt = false;
            zq_for_ring(DAG_get_first_trim_region(panel), [&](const zq_face* face) {
                isIt |= nurbs::Region(face).contains((atX + 100) / 200, (atY + 100) / 200, 0);
            });
            return isIt;
        };
        // The middle of the ring may be outside, so it is drawn in to 96, which is still within
        // the ring for x = 115 and y = -110. The place at (-40, -40) is outside of the ring in
        // every row. If the sides were mixed up, the first would be there and the second gone.
        EXPECT_FALSE(isLeft(std::clamp(x, -96., 96.), std::clamp(y, -96., 96.))) << x << ' ' << y;
        EXPECT_TRUE(isLeft(-40, -40)) << x << ' ' << y;
    }
}

/// Where the panel ends beside the start of a ring, a piece is left that is shorter than the radius.
TEST_F(WaitingCurves, AreRoundedWithTheirCrumbs) {
    for (const double aside : {85., -85.})
        for (const int pieces : {1, 4}) {
            SCOPED_TRACE(testing::Message() << aside << " in " << pieces);
            Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
            // With its middle 15 from the border, a ring of radius 20 crosses it at acos(15 / 20),
            // about 0.72. It starts 0.06 further on, so a crumb of 0.06 * 20 = 1.2 is left between
            // the border and the start. For the left border all of it is turned by half a circle.
            const double border = std::acos(15. / 20), from = border + 0.06;
            const std::vector<Dag_node*> ring = partsOfRing(false, pieces, aside > 0 ? from : from + M_PI);
            moveAside(ring, aside);
            const Drawn& drawn = project<Project>(panel, ring);
            const std::pair<double, double> inside[] = {{(100 + aside) / 200, 0.5}};
            ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, inside));
            std::vector<Input<MoContact>> rim;
            for (MO_Curve_on_Surface* curve : drawn)
                rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
            const auto& round = static_cast<const Round&>(*roundWalls(rim)->object);
            // Crumb and long arcs are rounded in one go: just one of the fillets may have a
            // surface, and the others, if there are any, have none of their own.
            EXPECT_EQ(std::ranges::count_if(round.fillets, &Output<Dag_node*>::value), 1);
            const zq_face* const left = DAG_get_first_trim_region(panel);
            ASSERT_TRUE(left);
            // The window is still open and the middle of the panel is still there, so the rounding
            // has kept the right side when it trimmed.
            EXPECT_FALSE(nurbs::Region(left).contains((100 + aside) / 200, 0.5, 0));
            EXPECT_TRUE(nurbs::Region(left).contains(0.5, 0.5, 0));
        }
}

/// Its ring runs the other way on the panel then.
TEST_F(WindowsOverSeams, KeepTheSideOfWhatFollowsTheirRimInAMirror) {
    std::vector<Case> readers(std::begin(kCases), std::end(kCases));
    // Goes one step further: the offset doesn't read the rim but the flange's sheet, so it changes
    // sides if the sheet is turned over, even where the flange itself looks right.
    readers.push_back({"Offset of TubeFlange", [](const auto& rim) {
                           const MO_Command* const flange = kCases[0].make(rim);
                           return offsetOf(static_cast<const TubeFlange&>(*flange->object).sheet);
                       }});
    for (const Drawer& drawer : kDrawers)
        for (const Case& reader : readers)
            for (const int pieces : {1, 3}) {
                SCOPED_TRACE(testing::Message() << drawer.name << ", " << reader.name << " in " << pieces);
                Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
                const std::vector<Dag_node*> parts = partsOfRing(drawer.bySheets, pieces);
                const Drawn& drawn = drawer.draw(panel, parts);
                ASSERT_TRUE(cutWindow(panel));
                std::vector<Input<MoContact>> rim;
                for (MO_Curve_on_Surface* curve : drawn) {
                    MoContact along = edgeAlong(panel, curve);
                    along.reverse();  // they run clockwise
                    rim.emplace_back(along);
                }
                const MO_Command* const command = reader.make(rim);
                const Extents before = extentsOf(command);
                const auto expectStays = [&](const char* when) {
                    EXPECT_EQ(command->status, 0) << when;
                    EXPECT_TRUE(reachesAsFar(command, before)) << when;
                };
                // The sheets of Intersect have a group of their own, which is mirrored as a whole
                // in the second pass. For the other drawers the parent is the world, so the parts
                // are mirrored once more instead.
                const std::vector<Dag_node*> group{DAG_get_parent(parts[0])};
                for (const auto& cutters : {parts, drawer.bySheets ? group : parts}) {
                    mirror(cutters, {0}), expectStays("mirrored");
                    undo(), MSG_send_update(), expectStays("undone");
                    redo(), MSG_send_update(), expectStays("redone");
                    mirror(cutters, {0, 1}), expectStays("turned");
                    mirror(cutters, {}), expectStays("back");
                }
                // The panel lies evenly about the origin and covers the same square when it is
                // mirrored, but its parameters run the other way. The parts are back in place by
                // then, so the rim in space is the old one.
                mirror({panel}, {0}), expectStays("on a mirrored panel");
                mirror({panel}, {}), expectStays("on the panel as it was");
            }
}

/// A straight one looks the same from both ends, and its mirror image may lie where it did.
TEST_F(WindowsOverSeams, KeepTheSideOfWhatStandsOnOneEdgeInAMirror) {
    constexpr double kMiddle = 15, kUp[] = {0, 0, 1};
    for (const size_t kind : {0, 1}) {
        SCOPED_TRACE(kCases[kind].name);
        Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        Dag_node* const outline =
            line({{-40, 3, -50}, {0, 3, -50}, {0, 27, -50}, {-40, 27, -50}, {-40, 3, -50}});
        Dag_node* const tube =
            DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(outline), kUp, 100, 0, 1), "tube");
        DAG_insert_below(VO_getWorld(), tube);
        auto cut = std::make_unique<Intersect>();
        cut->first = tube, cut->target = panel;
        install(std::move(cut));
        // The middle of the outline in the panel's parameters: x = -20 is 0.4 and y = 15 is 0.575.
        const std::pair<double, double> inside[] = {{0.4, 0.575}};
        ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, inside));
        std::vector<Input<MoContact>> edge;
        zq_for_ring_edges(DAG_get_first_trim_region(panel), [&](zq_tedge* its) {
            const MoContact along(DagNodeInstance(panel), its);
            if (std::abs(along.middlePoint().value().y() - 3) < 1e-3) edge = {along};
        });
        ASSERT_EQ(edge.size(), 1);
        const MO_Command* const flange = kCases[kind].make(edge);
        Dag_node* const upright = kind == 0 ? static_cast<const TubeFlange&>(*flange->object).sheet.value
                                            : static_cast<const FilletFlange&>(*flange->object).flange.value;
        const MO_Command* const offset = offsetOf(upright);
        const auto inwards = [&] {
            // How far a height is from the middle of the window, 15, or -15 when it is mirrored in
            // y. The edge at 3 is 12 away. An offset of 0.5 towards the middle is 11.5 away and
            // gives 0.5, one away from it gives -0.5, so the sign tells the side.
            const auto far = [](double y) { return std::abs(std::abs(y) - kMiddle); };
            return far(at(upright, 0, 0)[1]) - far(extentsOf(offset)[0].y());
        };
        const double before = inwards();
        EXPECT_NEAR(std::abs(before), 0.5, 1e-3);
        // First the tube, then the panel, then the tube again, so that the second round for the
        // tube begins after the panel has been mirrored too. Each list of axes starts from the
        // node's own place, as mirror() doesn't add up.
        for (Dag_node* const node : {tube, panel, tube})
            for (const auto& axes : std::vector<std::vector<int>>{{1}, {}, {0}, {0, 1}, {1}}) {
                mirror({node}, axes);
                EXPECT_NEAR(inwards(), before, 1e-3) << node->name << ' ' << axes.size();
            }
    }
}

/// A panel gives way to a better one, and whoever goes along what is drawn on it goes on there.
struct ReplacedPanels : WindowsOverSeams {
    /// The same shape, with a degree more.
    static Dag_node* betterThan(Dag_node* panel, bool areSwapped, bool isTurned) {
        zq_surface* const its = zq_srf_copy(DAG_get_zq_surface(panel));
        zq_srf_up_mu_mv(its, its->u.degree + 1, its->v.degree + 1);
        // What was at (0.2, 0.7) lies at (0.7, 0.2) when the directions are swapped. So curves
        // can't be taken over by their parameters but have to be drawn anew, and the side of the
        // window has to be found again.
        if (areSwapped) zq_srf_trns(its);
        if (isTurned) zq_srf_rev_dir_u(its);
        Dag_node* const better = DAG_new_surface_node(its, "better");
        DAG_insert_below(VO_getWorld(), better);
        return better;
    }
    static void replace(Dag_node* panel, Dag_node* better) {
        Dag_node* const whole = DAG_get_parent(panel);
        // If a group is drawn on, the command reads the group and not the panel, and replacing the
        // panel as an input wouldn't reach it. So the two change places: the old one goes out to
        // the world and the better one into the group.
        if (whole != VO_getWorld())  // which is drawn on
            for (const auto& [node, place] : {std::pair(panel, VO_getWorld()), std::pair(better, whole)}) {
                DAG_prune_node(node);
                DAG_insert_below(place, node);
            }
        for (MO_Command* reader : MO_cmd_users(panel, NodeUse::Read)) MO_cmd_replace(reader, panel, better);
    }
    static bool isCut(const Dag_node* panel) { return DAG_get_first_trim_region(panel) != nullptr; }
};

TEST_F(ReplacedPanels, LeaveTheirWindowsToTheNextOnes) {
    for (const Drawer& drawer : kDrawers)
        for (const Case& reader : kCases)
            for (const auto& [areSwapped, isTurned] :
                 {std::pair(false, false), std::pair(true, false), std::pair(true, true)}) {
                SCOPED_TRACE(testing::Message()
                             << drawer.name << ", " << reader.name << (areSwapped ? ", swapped" : "")
                             << (isTurned ? ", turned" : ""));
                Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
                const Drawn& drawn = drawer.draw(panel, partsOfRing(drawer.bySheets));
                ASSERT_TRUE(cutWindow(panel));
                std::vector<Input<MoContact>> rim;
                for (MO_Curve_on_Surface* curve : drawn)
                    rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
                const MO_Command* const command = reader.make(rim);
                const Extents before = extentsOf(command);
                const auto expectStays = [&](const char* when, const Dag_node* on) {
                    SCOPED_TRACE(when);
                    ASSERT_TRUE(command->isThere());
                    EXPECT_EQ(MO_status_with_inputs(*command), 0);
                    EXPECT_TRUE(MO_cmd_is_constructor(command, on));
                    EXPECT_TRUE(isCut(on));
                    EXPECT_TRUE(reachesAsFar(command, before));
                };
                Dag_node *better = nullptr, *last = nullptr;
                // The better panel is made within the step, so the undo takes it away together
                // with the replacement, and the redo has to bring back both.
                edit([&] {
                    replace(panel, better = betterThan(panel, areSwapped, isTurned)), MSG_send_update();
                });
                expectStays("replaced", better);
                undo(), MSG_send_update(), expectStays("undone", panel);
                redo(), MSG_send_update(), expectStays("redone", better);
                // The first panel still exists and takes over again. It mustn't be confused by
                // what it had before: the window and the result have to be there once, as at the
                // start.
                edit([&] { replace(better, panel), MSG_send_update(); });
                expectStays("put back", panel);
                // With a group the rest is left out. The check works because the panel has just
                // been put back and so has the group as its parent again.
                if (DAG_get_parent(panel) != VO_getWorld()) continue;
                edit([&] {
                    replace(panel, last = betterThan(panel, areSwapped, isTurned));
                    // Deleted in the same step and before the update, when nobody has run with the
                    // new panel yet. The reader must not go with its former input.
                    DAG_delete_node(panel);
                    MSG_send_update();
                });
                expectStays("replaced and deleted", last);
            }
}

/// Programs delete the former panel before anybody has run.
TEST_F(ReplacedPanels, LeaveWindowsToTheNextOnesWhoeverFollowsThem) {
    for (const Drawer& drawer : kDrawers) {
        Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        drawer.draw(panel, partsOfRing(drawer.bySheets));
        if (DAG_get_parent(panel) != VO_getWorld()) continue;
        ASSERT_TRUE(cutWindow(panel));
        // No reader stands on the rim in this test. The window alone has to go over to the new
        // panel, without anybody asking for it.
        Dag_node* const better = betterThan(panel, true, false);
        edit([&] {
            replace(panel, better);
            DAG_delete_node(panel);
            MSG_send_update();
        });
        EXPECT_TRUE(isCut(better)) << drawer.name;
    }
}

/// The seam comes to lie in the window, and leaves it.
TEST_F(ReplacedPanels, MayHaveTheirSeamsElsewhere) {
    for (const Case& reader : kCases)
        for (const double first : {0., 1.}) {
            SCOPED_TRACE(testing::Message() << reader.name << " from " << first);
            Dag_node* panel = pipeAlongY(first);
            const Drawn& drawn = project<Project>(panel, {circle(40, 50)});
            double uv[2];
            // Where this place lies in u and v depends on the seam, so the nearest parameters are
            // looked up. It is a little beside the middle, so that the pick doesn't fall on a seam
            // at x = 0.
            const Point top(2, 3, 0);
            ASSERT_TRUE(zq_cls_pt_srf(DAG_get_zq_surface(panel), top.data(), uv));
            const std::pair<double, double> middle[] = {{uv[0], uv[1]}};
            ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, middle));
            std::vector<Input<MoContact>> rim;
            for (MO_Curve_on_Surface* curve : drawn)
                if (MO_cos_is_trim_boundary(curve))
                    rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
            const MO_Command* const command = reader.make(rim);
            const Extents before = extentsOf(command);
            // Seams at 0 and at 0.1, which is x = 15, run through the window of radius 40; those
            // at 1 and 2, at about 126 and 136, are clear of it. The order leads into the window
            // and out again.
            for (const double seam : {1 - first, first, 0.1, 2.}) {
                Dag_node* const next = pipeAlongY(seam);
                // The exchange hands over the old pipe and makes the new one the current one, so
                // the next seam replaces this pipe and not the first.
                edit([&] { replace(std::exchange(panel, next), next), MSG_send_update(); });
                EXPECT_EQ(command->status, 0) << seam;
                EXPECT_TRUE(isCut(panel)) << seam;
                EXPECT_TRUE(reachesAsFar(command, before)) << seam;
            }
        }
}

/// Each line comes by its own command, one after the other, and somebody goes along a part of what is left beside them.
TEST_F(ReplacedPanels, LeaveTheirCornersToTheNextOnes) {
    Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
    const auto across = [](const std::array<double, 3>& from, const std::array<double, 3>& to) {
        return line({from, from, to, to});
    };
    // The two lines cross near (24.5, 14) and divide the panel into four. Each is drawn by its own
    // command, so on a new panel there is for a while one line without the other, and no corner
    // that could be cut out.
    const Drawn& first = project<Project>(panel, {across({-150, 20, 50}, {150, 10, 50})});
    project<Project>(panel, {across({30, -150, 50}, {20, 150, 50})});
    const std::pair<double, double> corner[] = {{0.9, 0.9}};
    ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, corner));
    const MO_Command* const command = kCases[3].make({edgeAlong(panel, first[0])});
    const Extents before = extentsOf(command);
    // The pipe follows the part of the first line that bounds the cut corner, from the crossing to
    // the right border. Along the whole line it would begin at -100.
    EXPECT_GT(before[0][0], 20);
    Dag_node* better = nullptr;
    edit([&] { replace(panel, better = betterThan(panel, true, true)), MSG_send_update(); });
    EXPECT_EQ(MO_status_with_inputs(*command), 0);
    EXPECT_TRUE(reachesAsFar(command, before));
    const zq_face* const left = DAG_get_first_trim_region(better);
    ASSERT_TRUE(left);
    for (const double x : {-90., 90.})
        for (const double y : {-90., 90.}) {
            double uv[2];
            const Point place(x, y, 0);
            ASSERT_TRUE(zq_cls_pt_srf(DAG_get_zq_surface(better), place.data(), uv));
            // The new panel has to lack the same corner as the old one: (90, 90) is gone and the
            // other three are there. The places are looked up by distance, as u and v are swapped
            // and turned on it.
            EXPECT_EQ(nurbs::Region(left).contains(uv[0], uv[1], 0), x < 0 || y < 0) << x << ' ' << y;
        }
}

}  // namespace
