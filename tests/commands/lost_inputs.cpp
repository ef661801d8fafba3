// Commands while an input isn't there, or is only what an earlier run has left of it. Each says so, and is as before once it is back.
#include "commands/lost_inputs.h"
#include "application/change.h"
#include "base/undo.h"
#include "commands/deform/deform.h"
#include "commands/history.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/revolve.h"
#include "commands/surfaces/skin.h"
#include "commands/trim/absent.h"
#include "commands/trim/curve_trim.h"
#include "construction/points/points_on_nodes.h"
#include "edited_inputs.h"
#include "nurbs/evaluate/places.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxLinear::Point;

namespace commands_test {

namespace {

/// Makes its shape, or finds none, or fails.
struct Source final : CommandOf<Source> {
    // CommandRow below registers the type under this number, and sourceOf() adds and finds it by
    // the same one, so it must differ from the number of every other command.
    static constexpr int kNumber = 125;
    enum State : int32_t { IsThere, Waits, Fails };

    Output<Dag_node*> result;
    // Either this or curve is filled by sourceOf(), and run() looks at this one first. What is
    // shown is a copy each time, so the kept shape outlasts the runs that put the result away.
    OwnShape<zq_surface> surface;
    OwnShape<zq_spline> curve;
    // Read by run() and set by put(), which hands change() an int32_t; that is why the member
    // isn't of type State itself.
    int32_t state = IsThere;

    template <class Io>
    void fields(Io& io) {
        io("result", result);
        io("surface", surface);
        io("curve", curve);
        io("state", state);
    }
    // Gives 0 when it did what state asks for, and 1 when it failed. A run that Waits is a success
    // without a shape, while one that Fails doesn't touch the result here. Readers have to tell
    // both from a shape that is really there.
    int run() override {
        // The comma puts the result away first and then makes 0 the value returned, so that
        // waiting doesn't count as a failure.
        if (state == Waits) return MO_put_away(result), 0;
        if (state == Fails) return 1;
        if (surface) return show(result, zq_copy(surface.get())) ? 0 : 1;
        return show(result, zq_copy(curve.get())) ? 0 : 1;
    }
};
const CommandRow row(Source::kNumber, "Source", kPlainCommand, makeCommand<Source>);

// Puts a new Source behind a node that is already drawn: it copies the node's shape, takes the
// node as its result and runs once, so that the node is its output from then on. Null comes back,
// before any command is added, for a node with neither surface nor spline. The caller doesn't own
// the pointer, as the object goes to the command.
Source* sourceOf(Dag_node* node) {
    auto made = std::make_unique<Source>();
    made->result = node;
    if (const zq_surface* surface = DAG_get_zq_surface(node))
        made->surface = ZqOwned<zq_surface>(zq_copy(surface));
    else if (const zq_spline* curve = DAG_get_zq_spline(node))
        made->curve = ZqOwned<zq_spline>(zq_copy(curve));
    else
        return nullptr;
    // Taken before the move, after which made is null.
    Source* const its = made.get();
    MO_Command* const command = MO_cmd_add(Source::kNumber, std::move(made));
    EXPECT_TRUE(MO_cmd_install(command));
    EXPECT_EQ(MO_cmd_execute(command), 0);
    return its;
}

/// Places all over each shape that a command shows.
using Sight = std::vector<std::vector<Point>>;

// Samples in a fixed order at even steps of u and v, borders included: 9 by 9, so 81 places. The
// steps are spread over the surface's own range, so i = 4 is the middle of u whatever that range
// is.
std::vector<Point> placesOn(const zq_surface& surface) {
    std::vector<Point> all;
    for (int i = 0; i <= 8; ++i)
        for (int k = 0; k <= 8; ++k)
            all.push_back(nurbs::pointAt(surface, std::lerp(surface.u.start(), surface.u.end(), i / 8.),
                                         std::lerp(surface.v.start(), surface.v.end(), k / 8.)));
    return all;
}
// 33 places at even steps, both ends included. A curve of dim 2 gets 0 for z, so that it can be
// compared in the same way as one in space.
std::vector<Point> placesOn(const zq_spline& curve) {
    std::vector<Point> all;
    for (int i = 0; i <= 32; ++i) {
        double place[4] = {};  // also of one in parameters
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), i / 32.), &curve, place);
        all.emplace_back(place[0], place[1], curve.dim > 2 ? place[2] : 0);
    }
    return all;
}
// Collects what can be seen of a command right now, one list of places for each curve or surface
// among its targets. What waits, stays behind or is absent is left out, so a command whose outputs
// were put away gives fewer lists than before.
Sight sightOf(const MO_Command& command) {
    Sight all;
    for (const MO_CmdReference* made = command.targets; made; made = made->next) {
        if (made->curve) {
            if (DAG_is_curve_waiting(made->curve) || DAG_stays_curve_behind(made->curve)) continue;
            if (MO_is_absent(made->curve->surfaceNode)) continue;
            all.push_back(placesOn(*made->curve->spline));
        } else if (MO_is_absent(made->node)) {
            continue;
        } else if (const zq_surface* surface = DAG_get_zq_surface(made->node)) {
            all.push_back(placesOn(*surface));
            // One more place marks a surface with trim regions: 82 against 81. apart() then finds
            // a trimmed surface and a whole one different, though their places may be the same.
            if (DAG_get_first_trim_region(made->node)) all.back().emplace_back();  // others are whole
        } else if (const zq_spline* curve = DAG_get_zq_spline(made->node)) {
            all.push_back(placesOn(*curve));
        }
    }
    return all;
}
// The largest distance between places of the same index. Lists of different length give HUGE_VAL,
// which no tolerance accepts, and two empty ones give 0.
double apart(const std::vector<Point>& a, const std::vector<Point>& b) {
    if (a.size() != b.size()) return HUGE_VAL;
    double most = 0;
    for (size_t i = 0; i < a.size(); ++i) most = std::max(most, distance(a[i], b[i]));
    return most;
}
// Order doesn't count, only that each shape has its partner on the other side, so a run may list
// the same results differently. Sights with different numbers of shapes are never the same.
bool areSame(const Sight& a, const Sight& b) {
    constexpr double kSame = 1e-6;
    return std::ranges::is_permutation(
        a, b, [](const auto& its, const auto& other) { return apart(its, other) < kSame; });
}

/// A copy of the last curve or surface that the command makes. Null where there is none.
MO_Command* readerOf(const MO_Command& command) {
    // Goes through the targets in their order and returns the first Offset that installs and runs
    // with status 0. Curves on surfaces and construction are passed over, as are nodes with
    // neither surface nor spline, so null can also mean that none of the targets could be read.
    for (const MO_CmdReference* made = command.targets; made; made = made->next) {
        if (made->curve || MO_cmd_is_constructor(&command, made->node)) continue;
        auto copy = std::make_unique<Offset>();
        if (DAG_get_zq_surface(made->node))
            copy->surfaces.emplace_back(made->node);
        else if (DAG_get_zq_spline(made->node))
            copy->curves.emplace_back(on(made->node));
        else
            continue;
        // So small that the reader is nearly a plain copy, and has room even on tight bends.
        copy->distance = 1e-3;
        MO_Command* const reader = MO_cmd_add(Offset::kNumber, std::move(copy));
        if (MO_cmd_install(reader) && MO_cmd_execute(reader) == 0) return reader;
    }
    return nullptr;
}

void put(Source* source, Source::State state) {
    // The change and the update are in one edit, so that the runs that follow from it belong to
    // the same step and a single undo() takes all of it back.
    scene_test::edit([=] {
        change(source, &Source::state, int32_t(state));
        MSG_send_update();
    });
}

class LostInputs : public scene_test::Scene, public testing::WithParamInterface<EditedInputs> {};

// Loses each input of a kind in turn, once by waiting and once by failing. While it is lost the
// command must have a status other than 0, and so must a reader of its result, unless the command
// can do without. Afterwards status, shapes and reader have to be as before, whether the input
// came back by an edit or by undo.
TEST_P(LostInputs, AreToldAndComeBack) {
    const EditedInputs& kind = GetParam();
    for (int lost = 0; lost < kind.count; ++lost)
        for (const Source::State state : {Source::Waits, Source::Fails}) {
            SCOPED_TRACE(testing::Message() << lost << (state == Source::Waits ? " waits" : " fails"));
            std::vector<Dag_node*> nodes;
            // Drawn anew for each round, so that no round starts from what the one before has
            // left.
            for (int i = 0; i < kind.count; ++i) nodes.push_back(kind.draw(i));
            Source* const source = sourceOf(nodes[lost]);
            // Only surfaces and splines can be put behind a Source; other inputs are passed over.
            if (!source) continue;
            MO_Command* const command = MO_cmd_add(kind.number, kind.make(nodes));
            if (!MO_cmd_install(command) || !isShownWith(kind, MO_cmd_execute(command))) continue;
            MSG_send_update();
            // Needn't be 0, as isShownWith() decides which status will do for a kind. That is why
            // expectBack() compares with this value.
            const int status = MO_status_with_inputs(*command);
            const Sight before = sightOf(*command);
            const MO_Command* const reader = readerOf(*command);
            // Later checks look the reader up by its serial, and not by the pointer from before
            // the edits and undos. 0 stands for a command that has no reader.
            const uint32_t readers = reader ? reader->serial : 0;
            const auto expectBack = [&](const char* when) {
                EXPECT_EQ(MO_status_with_inputs(*command), status) << when;
                EXPECT_TRUE(areSame(sightOf(*command), before)) << when;
                if (!reader) return;
                const MO_Command* const its = MO_cmd_find_by_serial(readers);
                EXPECT_TRUE(its && its->isThere() && MO_status_with_inputs(*its) == 0) << "reader " << when;
            };
            put(source, state);
            EXPECT_NE(MO_status_with_inputs(*command), 0);
            // Two cases in which the reader may rightly stay content. The kind was given more
            // inputs than it needs, say 3 where 2 are the fewest, or the input only waits and the
            // command still shows just what it did before. The reader's status isn't checked then.
            const bool doesWithout =
                kind.count > kind.fewest || (state == Source::Waits && areSame(sightOf(*command), before));
            if (const MO_Command* const its = doesWithout ? nullptr : MO_cmd_find_by_serial(readers)) {
                EXPECT_NE(MO_status_with_inputs(*its), 0) << "reader";
            }
            put(source, Source::IsThere), expectBack("back");
            // The loss is made a second time, because undo has to bring back what the edit above
            // has brought back in its own way.
            put(source, state), scene_test::undo(), MSG_send_update(), expectBack("undone");
        }
}

// Joins the three tables of kinds, curves, faces and bodies, into the one list that the suite goes
// through.
std::vector<EditedInputs> allKinds() {
    std::vector<EditedInputs> kinds(kEditedCurves.begin(), kEditedCurves.end());
    kinds.insert(kinds.end(), kEditedFaces.begin(), kEditedFaces.end());
    kinds.insert(kinds.end(), kEditedBodies.begin(), kEditedBodies.end());
    return kinds;
}
INSTANTIATE_TEST_SUITE_P(All, LostInputs, testing::ValuesIn(allKinds()), EditedInputsOf::nameOf);

struct LostLines : scene_test::WithCommands {
    // Sets x and y and leaves z. The 50 is the middle of the floor that AreToldOneByOneOnSurfaces
    // projects on, which is 100 wide.
    static void move(Dag_node* node, double x) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x, transform.translation[1] = 50;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
};

/// Two curves beside the one that it reads
struct Twins final : CommandOf<Twins> {
    static constexpr int kNumber = 119;

    Input<MoContact> curve;
    std::vector<Output<Dag_node*>> results;

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("results", results);
    }
    int run() override {
        std::vector<ZqOwned<zq_spline>> made;
        // Both copies are moved along y through their control points: a line on y = 0 gives one on
        // y = -5 and one on y = 5.
        for (const double aside : {-5., 5.}) {
            made.emplace_back(zq_copy(curve->xyzCurve(true)));
            for (int i = 0; i < made.back()->cvCount(); ++i) made.back()->cv(i)[1] += aside;
        }
        return showAll(results, std::move(made)) ? 0 : 1;
    }
};
const CommandRow twins(Twins::kNumber, "Twins", kPlainCommand, makeCommand<Twins>);

/// What waits with an input comes back with it, wherever that is by then.
TEST_F(LostLines, ComeBackElsewhere) {
    Dag_node* const drawn = line({{0, 0, 0}, {10, 0, 0}});
    Source* const source = sourceOf(drawn);
    auto made = std::make_unique<Twins>();
    made->curve = on(drawn);
    const Twins& twins = install(std::move(made));
    // A copy of the list, so that it can be compared after the loss: the same nodes have to come
    // back, not new ones with the same shape.
    const std::vector<Output<Dag_node*>> before = twins.results;
    const MO_Command* const reader = readerOf(*twins.command());
    put(source, Source::Waits);
    EXPECT_EQ(MO_status_with_inputs(*reader), kLacksInput);
    // Lifted while it waits, when there is nothing to read from it. Only once it is back can Twins
    // find out where it is now.
    scene_test::edit([&] { lift(drawn, 300); });
    put(source, Source::IsThere);
    EXPECT_EQ(twins.results, before);
    EXPECT_EQ(MO_status_with_inputs(*reader), 0);
}

/// Points lie on them, too.
TEST_F(LostLines, AreToldThroughPoints) {
    Dag_node* const axis = line({{0, 0, 0}, {0, 0, 10}});
    Source* const source = sourceOf(axis);
    auto turned = std::make_unique<Revolve>();
    turned->profiles = {on(line({{5, 0, 0}, {5, 0, 10}}))};
    // The axis is given by two points that lie on the line's ends, not by the line itself. So the
    // loss has to be noticed through the points.
    for (const double t : {DAG_get_zq_spline(axis)->start(), DAG_get_zq_spline(axis)->end()})
        turned->points.emplace_back(qx::Reference<qxDMD::Point>(
            new qxDMD::Point(new qxDMD::DagCurvePoint(DagNodeInstance(axis), t))));
    const MO_Command& revolve = *install(std::move(turned)).command();
    put(source, Source::Fails);
    EXPECT_EQ(MO_status_with_inputs(revolve), kLacksInput);
    put(source, Source::IsThere);
    EXPECT_EQ(MO_status_with_inputs(revolve), 0);
}

/// The others of the same command are as they should be.
TEST_F(LostLines, AreToldOnlyToWhoReadsWhatWasLeft) {
    auto both = std::make_unique<Offset>();
    // Radii 20 and 2. An offset of 1 has room in both, while 5 leaves 15 of the large circle and
    // nothing of the small one. The command then reports NotAllMade.
    both->curves = {on(circle(20, 0)), on(circle(2, 0))}, both->distance = 1;
    Offset& offset = install(std::move(both));
    MO_Command* readers[2];
    // One reader for each of the two results, so that the good one can be told from the one that
    // is only left over.
    for (const int i : {0, 1}) {
        auto copy = std::make_unique<Offset>();
        copy->curves = {on(offset.curves[i].results.at(0))}, copy->distance = -1e-3;
        readers[i] = install(std::move(copy)).command();
    }
    scene_test::edit([&] {
        change(&offset, &Offset::distance, 5.);
        MSG_send_update();
    });
    EXPECT_EQ(offset.command()->status, Offset::NotAllMade);
    EXPECT_EQ(MO_status_with_inputs(*readers[0]), 0);
    EXPECT_EQ(MO_status_with_inputs(*readers[1]), kLacksInput);
    scene_test::undo(), MSG_send_update();
    EXPECT_EQ(MO_status_with_inputs(*readers[1]), 0);
}

/// Over any number of commands, also in a file.
TEST_F(LostLines, AreToldToAllThatStandsOnThem) {
    Dag_node* const floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    Dag_node* const wall = sheet({50, -10, -50}, {0, 120, 0}, {0, 0, 100});
    auto meeting = std::make_unique<Intersect>();
    meeting->first = wall, meeting->target = floor;
    const Intersect& met = install(std::move(meeting));
    ASSERT_EQ(met.onTarget.size(), 1);
    auto skin = std::make_unique<Skin>();
    skin->sections = {MoContact(DagNodeInstance(floor), met.onTarget[0].value),
                      on(line({{50, 0, 40}, {50, 100, 40}}))};
    const Skin& fin = install(std::move(skin));
    auto offset = std::make_unique<Offset>();
    offset->surfaces.emplace_back().surface = fin.surface.value, offset->distance = 3;
    install(std::move(offset));
    // Looks the commands up by type on every call. The ones read from a file are other objects
    // than those installed here, so references from before would be of no use.
    const auto expectStatus = [](int expected, const char* when) {
        for (const int kind : {Skin::kNumber, Offset::kNumber})
            EXPECT_EQ(MO_status_with_inputs(*MO_cmd_find_by_type(kind)), expected) << when;
    };
    expectStatus(0, "drawn");
    // The wall reaches from z = -50 to 50. Lifted by 200 it hangs between 150 and 250, and no
    // longer meets the floor at z = 0.
    scene_test::edit([&] { lift(wall, 200); });
    expectStatus(kLacksInput, "apart");
    scene_test::undo(), MSG_send_update(), expectStatus(0, "undone");
    scene_test::redo(), MSG_send_update(), expectStatus(kLacksInput, "redone");
    lift(wall, 0), expectStatus(0, "back");
    lift(wall, 200);
    // The name is what findNamed() goes by once the file is read, when this pointer no longer
    // leads to the wall in use.
    DAG_set_name(wall, "wall");
    // Each pass takes the first child out from below the world, so the loop ends when none is left
    // there.
    while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
        DAG_insert_beside(VO_getWorld(), first);  // files have no others
    VO_Universe* read = nullptr;
    readBack(read), expectStatus(kLacksInput, "read");
    lift(findNamed("wall"), 0), expectStatus(0, "back in the file");
    // The undo steps are cleared before the universe that was read is freed, so that none is left
    // that refers to it. After that the fixture's own universe is set again.
    qxUndo::getInstalledManager()->clear();
    VO_freeUniverse(&read, false);
    VO_setUniverse(m_universe);
}

/// A cutter waits, and the command goes on with the others: the pieces aren't those that were asked for.
TEST_F(LostLines, AreToldToWhoReadsWhatTheyWouldCut) {
    // At x = 10 and x = 20, across a line from 0 to 30. Without the first one the line can still
    // be divided at 20, which gives pieces, but not the three that were asked for.
    Dag_node* const cutters[] = {line({{10, -5, 0}, {10, 5, 0}}), line({{20, -5, 0}, {20, 5, 0}})};
    Source* const source = sourceOf(cutters[0]);
    auto made = std::make_unique<CurveTrim>();
    made->curves.emplace_back(line({{0, 0, 0}, {30, 0, 0}})), made->dividesCurves = true;
    for (Dag_node* cutter : cutters) made->cutters.emplace_back(cutter);
    const CurveTrim& trim = install(std::move(made));
    const MO_Command* const reader = readerOf(*trim.command());
    // It goes back to IsThere between the two losses, so that each starts from a command that is
    // content.
    for (const int state :
         {Source::IsThere, Source::Waits, Source::IsThere, Source::Fails, Source::IsThere}) {
        put(source, Source::State(state));
        EXPECT_EQ(MO_status_with_inputs(*trim.command()), state == Source::IsThere ? 0 : kLacksInput);
        EXPECT_EQ(MO_status_with_inputs(*reader), state == Source::IsThere ? 0 : kLacksInput);
    }
    put(source, Source::Fails);
    // With its Source gone, the node is no longer an output that failed. The same shape that was a
    // leftover a moment ago is now an input like any other.
    MO_cmd_delete(source->command());
    EXPECT_EQ(MO_status_with_inputs(*reader), 0) << "what it has left is a plain curve now";
}

/// What follows two drivers isn't right with one of them alone.
TEST_F(LostLines, AreToldToWhoReadsWhatTheyWouldDrive) {
    for (const bool isSurface : {false, true}) {
        SCOPED_TRACE(isSurface ? "surfaces" : "curves");
        auto made = std::make_unique<Deform>();
        made->targets.emplace_back(DagNodeInstance(sheet({0, 0, 1}, {10, 0, 0}, {0, 20, 0})));
        Source* source = nullptr;
        for (const double y : {0., 20.}) {
            Dag_node* const driver =
                isSurface ? sheet({0, y, 0}, {10, 0, 0}, {0, 1, 0}) : line({{0, y, 0}, {10, y, 0}});
            // Only the driver at y = 0 gets a Source. The one at y = 20 stays, so the command
            // still has something to follow when the first is lost.
            if (!source) source = sourceOf(driver);
            ASSERT_TRUE(isSurface ? made->addDriver(DagNodeInstance(driver), {})
                                  : made->addDriver(on(driver), {}));
        }
        const MO_Command* const reader = readerOf(*install(std::move(made)).command());
        for (const int state :
             {Source::IsThere, Source::Waits, Source::IsThere, Source::Fails, Source::IsThere}) {
            put(source, Source::State(state));
            EXPECT_EQ(MO_status_with_inputs(*reader), state == Source::IsThere ? 0 : kLacksInput) << state;
        }
    }
}

/// One of them leaves the sheet, or has no room there. Who reads the other one isn't concerned.
TEST_F(LostLines, AreToldOneByOneOnSurfaces) {
    Dag_node* const floor = sheet({0, 0, 0}, {100, 0, 0}, {0, 100, 0});
    Dag_node* const rings[] = {circle(20, 5), circle(5, 5)};
    // The large ring, radius 20, stands at x = 30, and the small one, radius 5, at x = 80. Both
    // lie wholly on the floor, without overlapping.
    for (Dag_node* ring : rings) move(ring, ring == rings[0] ? 30 : 80);
    auto made = std::make_unique<Project>();
    made->surface = floor, made->curves = {on(rings[0]), on(rings[1])};
    const Project& project = install(std::move(made));
    ASSERT_EQ(project.results.size(), 2);
    const auto copyOf = [&](std::initializer_list<MO_Curve_on_Surface*> curves, double distance) -> Offset& {
        auto copy = std::make_unique<Offset>();
        for (MO_Curve_on_Surface* curve : curves)
            copy->curves.emplace_back(MoContact(DagNodeInstance(floor), curve));
        copy->distance = distance;
        return install(std::move(copy));
    };
    MO_Curve_on_Surface *const large = project.results[0], *const small = project.results[1];
    Offset& both = copyOf({large, small}, 1);
    // Each reads one of the two offsets that the same command has made on the floor. They can only
    // differ if the loss is kept for each result, and not for the command as a whole.
    const MO_Command* const ofLarge = copyOf({both.curves[0].onSurface.at(0)}, 0.1).command();
    const MO_Command* const ofSmall = copyOf({both.curves[1].onSurface.at(0)}, 0.1).command();
    // The reader of the large ring is expected to be content every time; only the small one's
    // status varies.
    const auto expectStatus = [&](int forSmall, const char* when) {
        EXPECT_EQ(MO_status_with_inputs(*ofLarge), 0) << when;
        EXPECT_EQ(MO_status_with_inputs(*ofSmall), forSmall) << when;
    };
    expectStatus(0, "drawn");
    // 8 is more than the small ring's radius of 5 and less than the large one's 20. Which sign
    // leads inwards isn't assumed: both are tried, and the command's own status says whether the
    // small ring had room.
    for (const double distance : {8., -8.}) {
        scene_test::edit([&] { change(&both, &Offset::distance, distance), MSG_send_update(); });
        expectStatus(both.command()->status == 0 ? 0 : kLacksInput, "without room on one side");
    }
    scene_test::edit([&] { change(&both, &Offset::distance, 1.), MSG_send_update(); });
    expectStatus(0, "with room again");
    // At x = 500 the small ring is far beyond the floor's border at 100, so its projection has
    // nothing to lie on.
    scene_test::edit([&] { move(rings[1], 500); });
    expectStatus(kLacksInput, "off the sheet");
    scene_test::undo(), MSG_send_update(), expectStatus(0, "undone");
}

}  // namespace

}  // namespace commands_test
