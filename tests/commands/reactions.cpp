// What commands do when something other than a plain change happens to what they read.
#include <gmock/gmock.h>

#include <memory>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "base/report.h"
#include "commands/history.h"
#include "commands/playback.h"
#include "commands/trace.h"
#include "construction/dependence.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/trims/stages.h"
#include "kinds.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/face_edit.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace commands_test;
using namespace scene_test;

namespace {

/// The curve of a contact.
struct Trace final : CommandOf<Trace> {
    // Ties the row below to MO_cmd_allocate() in trace(): both must use the same number.
    static constexpr int kNumber = 121;
    Input<MoContact> contact;
    Output<Dag_node*> result;
    // Lets tests tell a run that made the same curve again from no run at all.
    int runs = 0;
    template <class Io>
    void fields(Io& io) {
        io("contact", contact);
        io("result", result);
        io("runs", runs, ByHand);
    }
    int run() override {
        ++runs;
        // Hands over a copy, so the contact's own curve stays with the contact. A status of 1
        // means that nothing could be shown.
        return show(result, zq_copy(contact->xyzCurve(true))) ? 0 : 1;
    }
};
// The trim flag is what sets this command apart from Push in TrimsRunWhoeverAsksForThat.
const CommandRow row(Trace::kNumber, "Trace", kRunsWhenTrimmed, makeCommand<Trace>);

struct Reactions : Scene {
    static Dag_node* add(Dag_node* node) { return DAG_insert_below(VO_getWorld(), node), node; }
    static Dag_node* curve(double height = 0) { return add(DAG_new_spline_node(newSpline(3, 2, height))); }
    static Trace& trace(Dag_node* surface, double u) {
        return trace(MoContact(DagNodeInstance(surface), MO_CmdContact::AtU, u));
    }
    static Trace& trace(const MoContact& contact) {
        MO_Command* command = MO_cmd_allocate(Trace::kNumber);
        auto& trace = static_cast<Trace&>(*command->object);
        // The contact is filled in before the command is installed and run, so the returned object
        // already has its result.
        trace.contact = contact;
        EXPECT_TRUE(MO_cmd_install(command));
        EXPECT_EQ(MO_cmd_execute(command), 0);
        return trace;
    }
    // Sets the y translation, not adding to it, and updates, so commands that follow the node have
    // run on return. Outside edit() the move is not recorded.
    static void move(Dag_node* node, double y) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[1] = y;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    // The y of the first control vertex. Results carry the place of their input in their vertices,
    // so a moved input shows up here.
    static double heightOf(Dag_node* node) { return DAG_get_zq_spline(node)->cv(0)[1]; }
};

TEST_F(Reactions, InputsGoOnBelowAnInstanceGroup) {
    Dag_node* a = curve();
    Push& push = newPush(a);
    MO_cmd_execute(push.command());
    edit([&] { ASSERT_TRUE(DAG_make_instance_group(a)); });
    // The node itself becomes the group and its curve goes to a child. The input follows the
    // curve, while moves of the old node still reach it from above.
    EXPECT_EQ(push.curve.value, DAG_get_first_child(a));
    move(a, 3);
    EXPECT_EQ(heightOf(push.result), 3);
    // Put back by hand, since the undo that follows covers only the grouping.
    move(a, 0);
    undo();
    EXPECT_EQ(push.curve.value, a);
    move(a, 2);
    EXPECT_EQ(heightOf(push.result), 2);
}

TEST_F(Reactions, InputsThatAreRegroupedHaveMoved) {
    Dag_node *a = curve(), *group = make("group");
    // Moved while still empty: the curve will gain a height of 5 only by being put below it.
    move(group, 5);
    const Push& push = newPush(a);
    MO_cmd_execute(push.command());
    const auto height = [&] {
        MSG_send_update();
        return heightOf(push.result);
    };
    // No message about a modified node is sent here. Regrouping alone must make the command run
    // again.
    edit([&] { DAG_insert_below(group, a); });
    EXPECT_EQ(height(), 5);
    undo();
    EXPECT_EQ(height(), 0);
    redo();
    EXPECT_EQ(height(), 5);
}

TEST_F(Reactions, ContactsKeepTheirShareOfTheParameters) {
    Dag_node* surface = add(DAG_new_surface_node(newSurface(4)));
    const Trace& half = trace(surface, 2);
    edit([&] {
        // The parameters now run to 2 instead of 4, so the line at 2 goes to 1, still halfway.
        DAG_replace_zq_surface(surface, newSurface(2));
        MSG_send_update();
    });
    EXPECT_EQ(half.contact->contact().value, 1);
    undo();
    MSG_send_update();
    EXPECT_EQ(half.contact->contact().value, 2);
    redo();
    // No update comes before this check: redo alone must bring the contact's value back.
    EXPECT_EQ(half.contact->contact().value, 1);
}

TEST_F(Reactions, LinesStayWhereTheyAreWhenSurfacesAreCutDown) {
    using enum MO_CmdContact::Type;
    struct Place {
        double value, min, max;
    };
    // The surface runs from 0 to 4 in u and 0 to 1 in v; part is the lowest u and v, then the
    // highest. In "cut piece" the line from 1 to 3.5 ends at 3, where the sheet now ends. In
    // "side" the line at v = 1 has lost its ground and goes to the new border at 0.5, and its
    // range from 0 to 4 shrinks to 0 to 3.
    const struct {
        const char* name;
        MO_CmdContact::Type type;
        Place before;
        std::array<double, 4> part;
        Place after;
    } cases[] = {{"whole", AtU, {1, 0, 1}, {0, 0, 3, 1}, {1, 0, 1}},
                 {"piece", AtV, {0.5, 1, 2.5}, {0.5, 0, 3, 1}, {0.5, 1, 2.5}},
                 {"cut piece", AtV, {0.5, 1, 3.5}, {0, 0, 3, 1}, {0.5, 1, 3}},
                 {"side", AtV, {1, 0, 4}, {0, 0, 3, 0.5}, {0.5, 0, 3}}};
    for (const auto& [name, type, before, part, after] : cases) {
        SCOPED_TRACE(name);
        Dag_node* surface = add(DAG_new_surface_node(newSurface(4)));
        const Trace& line =
            trace(MoContact(DagNodeInstance(surface), type, before.value, {before.min, before.max}));
        const auto expect = [&](const Place& place) {
            MSG_send_update();
            const MO_CmdContact now = line.contact->contact();
            EXPECT_NEAR(now.value, place.value, 1e-9);
            EXPECT_NEAR(now.min, place.min, 1e-9);
            EXPECT_NEAR(now.max, place.max, 1e-9);
        };
        edit([&] {
            // Cutting keeps the parameters of what remains, so contacts keep their values. A
            // replaced surface, as in ContactsKeepTheirShareOfTheParameters, has them scaled
            // instead.
            DAG_edit_zq_surface(
                DAG_get_spline_surface(surface), {Vertices::Follow, Vertices::Follow},
                [&](zq_surface& s) { return zq_srf_sub_trim(&s, part[0], part[1], part[2], part[3]) == 0; });
            expect(after);
        });
        undo();
        expect(before);
    }
}

TEST_F(Reactions, ContactsFollowParametersThatAreTurnedRound) {
    Dag_node* surface = add(DAG_new_surface_node(newSurface(4)));
    const Trace& line = trace(surface, 1);
    // The old range now runs from 4 to 0 in u and still from 0 to 1 in v, so u = 1 becomes 4 - 1 =
    // 3. The line runs along v, which has not turned, so it is not reversed.
    MO_cmd_follow_range(surface, {4, 0, 0, 1});
    EXPECT_EQ(line.contact->contact().value, 3);
    EXPECT_FALSE(line.contact->isReversed());
    // Now only v turns. The line stays at u = 3, but has to be read backwards to run the way it
    // did.
    MO_cmd_follow_range(surface, {0, 1, 4, 0});
    EXPECT_EQ(line.contact->contact().value, 3);
    EXPECT_TRUE(line.contact->isReversed()) << "it runs as it did";
}

/// The sheet runs on from there no more, however often it is trimmed since.
TEST_F(Reactions, CurvesKeepToWhatEarlierTrimsHaveLeft) {
    Dag_node* surface = add(DAG_new_surface_node(newSurface(4)));
    const auto draw = [=](std::array<double, 2> from, std::array<double, 2> to) {
        return DAG_create_curve_on_surface(surface, zq_bs_line_t2pt(0, 1, from.data(), to.data(), 2));
    };
    const auto trimAt = [=](double u, double v) {
        // The pick names the region to throw away: the one that contains this parameter point.
        const std::pair pick(u, v);
        edit([&] {
            ASSERT_TRUE(mo_trim_node_with_picks(surface, TrimSide::Discard, {&pick, 1}));
            MSG_send_update();
        });
    };
    // Divides the sheet at u = 3. The pick at 3.5 then removes the far part, leaving u from 0 to
    // 3.
    draw({3, 0}, {3, 1});
    trimAt(3.5, 0.3);
    // Drawn over the full width up to u = 4, yet the contact's curve has to stop at the trimmed
    // edge, at 3.
    const Trace& along = trace(MoContact(DagNodeInstance(surface), draw({0, 0.5}, {4, 0.5})));
    const zq_spline* const uv = along.contact->uvCurve();
    ASSERT_TRUE(uv);
    EXPECT_NEAR(uv->cv(uv->cvCount() - 1)[0], 3, 1e-6);
    // The second trim removes the part below the curve, whose end must stay at 3 and not run out
    // to 4 again.
    trimAt(1, 0.2);
    const zq_spline* const now = along.contact->uvCurve();
    ASSERT_TRUE(now);
    EXPECT_NEAR(now->cv(now->cvCount() - 1)[0], 3, 1e-6);
}

TEST_F(Reactions, LinesStayWhereTheyAreWhenSurfacesAreTurnedRound) {
    Dag_node* surface = add(DAG_new_surface_node(newSurface(4)));
    const Trace& line = trace(surface, 1);
    // Updates first, then takes x and y of the first and last control vertices, so a line that has
    // turned round is noticed as well as one that has moved.
    const auto ends = [&] {
        MSG_send_update();
        const zq_spline* curve = DAG_get_zq_spline(line.result);
        const double *first = curve->cv(0), *last = curve->cv(curve->cvCount() - 1);
        return std::array{first[0], first[1], last[0], last[1]};
    };
    const auto before = ends();
    for (const UvChange change :
         {UvChange::ReverseU, UvChange::ReverseV, UvChange::ReverseBoth, UvChange::Swap}) {
        SCOPED_TRACE(static_cast<int>(change));
        const int runs = line.runs;
        edit([&] {
            mo_srf_node_reverse_dir(surface, change);
            // Checked within the edit, so the command's run belongs to the step that is undone
            // below.
            EXPECT_THAT(ends(), testing::Pointwise(testing::DoubleNear(1e-12), before));
        });
        // Equal ends could also come from a command that never noticed the change, so it must have
        // run.
        EXPECT_GT(line.runs, runs);
        undo();
        // Compared exactly: undo has to bring back the old state, not turn the surface a second
        // time.
        EXPECT_EQ(ends(), before);
        EXPECT_EQ(line.contact->contact().type, MO_CmdContact::AtU);
        EXPECT_EQ(line.contact->contact().value, 1);
    }
}

/// Programs draw it anew from another corner or end. It is the same one, however high it bulges by then.
TEST_F(Reactions, LinesStayBetweenTheSameCornersAndEnds) {
    constexpr double kHigh = 8;
    Dag_node *const sheet = add(DAG_new_surface_node(newSurface(4))), *const path = curve();
    const Trace &line = trace(sheet, 1), &along = trace(MoContact(DagNodeInstance(path)));
    const auto startOf = [](const Trace& its) { return DAG_get_zq_spline(its.result)->cv(0)[0]; };
    const double lineAt = startOf(line), pathFrom = startOf(along);
    for (const UvChange change :
         {UvChange::ReverseU, UvChange::ReverseV, UvChange::ReverseBoth, UvChange::Swap}) {
        SCOPED_TRACE(static_cast<int>(change));
        zq_surface* const next = newSurface(4);
        // Raises all but the first and last rows in u, so the corners stay put while the inside is
        // far from the old sheet. Only the corners can tell how the new one is turned.
        for (int i = 1; i < next->u.cvCount() - 1; ++i) next->cv(i, 0)[2] = next->cv(i, 1)[2] = kHigh;
        MO_turn_surface(next, change);
        edit([&] { DAG_replace_zq_surface(sheet, next), MSG_send_update(); });
        // With u reversed, for example, the contact has to go from 1 to 3 of 4 for the line to
        // start at the same x.
        EXPECT_NEAR(startOf(line), lineAt, 1e-9);
        undo();
    }
    zq_spline* const arch = newSpline(3, 2);
    for (int i = 1; i < arch->cvCount() - 1; ++i) arch->cv(i)[2] = kHigh;
    // The ends have changed places, so the contact must read the new curve backwards to start
    // where it did.
    zq_bs_dir_rev(arch);
    edit([&] { DAG_replace_zq_spline(path, arch), MSG_send_update(); });
    EXPECT_NEAR(startOf(along), pathFrom, 1e-9);
}

TEST_F(Reactions, TrimsRunWhoeverAsksForThat) {
    Dag_node* surface = add(DAG_new_surface_node(newSurface(4)));
    const Trace& asks = trace(surface, 2);
    Push& doesNot = newPush(surface);
    MO_cmd_execute(doesNot.command());
    const int runs = asks.runs, others = doesNot.runs;
    for (const auto send : {MSG_send_dag_trim_surface, MSG_send_dag_untrim_surface}) {
        send(surface, 0);
        MSG_send_update();
    }
    // The two messages, each with an update of its own, add one run in all.
    EXPECT_EQ(asks.runs, runs + 1);
    EXPECT_EQ(doesNot.runs, others);
}

TEST_F(Reactions, ANodeThatLeavesTheGroupEndsWhatReadsBoth) {
    Dag_node *group = make("group"), *a = curve();
    DAG_insert_below(group, a);
    Push &both = newPush(a, {group}), &one = newPush(a);
    edit([&] {
        // The messages are sent by hand and the node stays where it is, so what happens to the
        // commands comes from the messages alone.
        MSG_send_dag_group_modified_pre(a, true);
        MSG_send_dag_group_modified(a, true);
    });
    // A deleted command is only marked while the step can still be undone, so its object may be
    // read here and come back below.
    EXPECT_TRUE(both.command()->isDeleted);
    EXPECT_FALSE(one.command()->isDeleted);
    undo();
    EXPECT_FALSE(both.command()->isDeleted);
}

TEST_F(Reactions, PlaybackLeavesOffWhatItsOptionsSay) {
    Dag_node* a = curve();
    Push& push = newPush(a);
    MO_cmd_execute(push.command());
    // These options are global, so they are put back at the end for the tests that follow.
    const PerformanceOptions before = MO_performance;
    for (const bool follows : {true, false}) {
        MO_performance.constructionHistory.duringPlayback = follows;
        MO_performance.blendDuringPlayback = follows;
        MSG_send_anim_playback(true);
        move(a, 4);
        // With the options off, the result stays at 0 during playback and catches up to 4 with the
        // first update after it.
        EXPECT_EQ(heightOf(push.result), follows ? 4 : 0);
        MSG_send_anim_playback(false);
        MSG_send_update();
        EXPECT_EQ(heightOf(push.result), 4);
        move(a, 0);
    }
    MO_performance = before;
}

/// The steps that knew it are still there, and something else may come to its address.
TEST_F(Reactions, NobodyIsLinkedWithWhatWasFreed) {
    Dag_node *const former = curve(), *const next = curve(1);
    MO_Command* const push = newPush(former).command();
    // Recorded, so that the undo step still knows the former input when it is deleted outside any
    // step.
    edit([&] { ASSERT_TRUE(MO_cmd_replace(push, former, next)); });
    DAG_delete_node(former);
    // From here on the pointer serves as an address only and must not be followed.
    EXPECT_TRUE(
        VO_getDependence()->linkedWith(former, DependenceLink::Names, Dependence::WithAbsent).empty());
}

TEST_F(Reactions, WhoHearsOfACommandThatGoesMayEndOthersThatNamedTheSame) {
    struct Reader final : Dependent {
        explicit Reader(const Dag_node* node) : link(*this, DependenceLink::Reads, node) {}
        void run() override {}
        DependenceLink link;
    };
    // Static, so that the handler needs no capture and can be passed as a plain function.
    static std::unique_ptr<Reader> reader;
    Dag_node* const read = curve();
    newPush(read);
    // Linked with the same node after the command. When the command goes, the handler destroys
    // this link while the node's dependents are being dealt with.
    reader = std::make_unique<Reader>(read);
    const auto endReader = [](int, MO_Command*) { reader.reset(); };
    MSG_connect_cmd_destroy(endReader);
    MO_cmd_thing_freed(read);
    MSG_disconnect_cmd_destroy(endReader);
    EXPECT_FALSE(reader);
}

TEST_F(Reactions, AreReportedOnRequest) {
    qx::ReportCapture report;
    Dag_node* a = curve();
    MO_Command* push = newPush(a).command();
    EXPECT_EQ(report.text(), "");
    MO_cmd_set_trace(true);
    MO_cmd_execute(push);
    // No update follows, so the command is still pending when it is printed.
    MSG_send_dag_modified(a);
    MO_cmd_print_all("> ");
    // Tracing is global: left on, it would fill the reports of later tests.
    MO_cmd_set_trace(false);
    for (const char* line :
         {": Command 'Push' <-- 'Execute'\n", ": Command 'Push' <-- 'Dag modified'\n",
          "> Command: Push  flags: MO_CMD_FLAG_PENDING_UPDATE \n> Constructors\n", "> Settings: factor 1\n"})
        EXPECT_THAT(report.text(), testing::HasSubstr(line));
}

}  // namespace
