// What one more step costs where there are many things already. Times tell little on a busy machine: what steps record is counted.
#include "base/undo.h"
#include "commands/group_moves.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/drawings.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/up_to_date.h"
#include "patchwork_sheet.h"

namespace {

using namespace scene_test;

/// Nobody who drew one of the others has to do so again.
TEST_F(PatchworkTrims, AHoleMoreConcernsNoOther) {
    // Holes go into the cells of an 8 by 8 sheet, each in an edit of its own, and the undo bytes
    // of each edit are kept. If a new hole made the others record anything, later entries would
    // grow with the number of holes.
    constexpr int kSide = 8;
    Dag_node* const panel = sheet({0, 0, 0}, {kSide, 0, 0}, {0, kSide, 0});
    std::vector<size_t> bytes;
    for (int i = 0; i < kSide * kSide; ++i) {
        const double x = i % kSide + 0.5, y = i / kSide + 0.5;
        const size_t before = qxUndo::getInstalledManager()->bytesUsed();
        edit([&] {
            const double centre[] = {x, y, 5}, up[] = {0, 0, 1};
            auto made = std::make_unique<Project>();
            made->curves = {on(add(zq_bs_cir_CrN(centre, 0.3, up)))};
            made->surface = panel;
            install(std::move(made));
            // Picks are in the sheet's own range from 0 to 1: the cell centre 2.5, 1.5 becomes
            // 0.3125, 0.1875.
            const std::pair pick(x / kSide, y / kSide);
            // A failed ASSERT leaves this lambda only, and the loop goes on to the next hole.
            ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&pick, 1}));
            ASSERT_FALSE(
                MO_trim_cmd_find(panel)->isStale());  // else all that follows would be looked through
            MSG_send_update();
        });
        bytes.push_back(qxUndo::getInstalledManager()->bytesUsed() - before);
    }
    // Each hole takes 0.09 pi out of a cell of area 1, which leaves about 45.9 of 64.
    EXPECT_NEAR(areaOf(panel), kSide * kSide * (1 - 0.09 * M_PI), 1e-2);
    // The 64th hole is held against the 9th. A cost in proportion to the holes already there would
    // be about seven times as high by then.
    EXPECT_LT(bytes.back(), 2 * bytes[kSide]);

    // These rings lie on the line between the first two rows, at corners of cells. A corner is
    // 0.707 from the nearest hole centres, so rings of radius 0.1 or 0.2 stay clear of the holes
    // of 0.3.
    const auto ring = [](int x, double radius) {
        const double centre[] = {1. * x / kSide, 1. / kSide, 0}, up[] = {0, 0, 1};
        return zq_bs_cir_CrN(centre, radius / kSide, up);
    };
    // Draws all its curves first and then cuts with a single call. It returns the curve drawn
    // last, so {3, 1, 2} gives the ring at 2, which is the one widened below.
    const auto cutAt = [&](std::vector<int> places) {  // between the others
        std::vector<std::pair<double, double>> picks;
        MO_Curve_on_Surface* last = nullptr;
        for (const int x : places) {
            last = DAG_create_curve_on_surface(panel, ring(x, 0.1));
            picks.emplace_back(1. * x / kSide, 1. / kSide);
        }
        EXPECT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, picks));
        return last;
    };
    const double left = areaOf(panel);
    edit([&] {
        MO_Curve_on_Surface* const wider = cutAt({3, 1, 2});
        cutAt({4});
        // Nobody has looked at the others, and each stage is labelled as if somebody had.
        const auto& stages = DAG_get_trim_face(panel)->stages;
        // Entry i + 1 belongs to stage i, so the list needs one entry more than there are stages.
        const std::vector<uint64_t> drawings = MO_trim_drawings(panel, stages.size());
        for (size_t i = 0; i < stages.size(); ++i)
            EXPECT_EQ(stages[i]->asPicked->among, drawings[i + 1]) << i;

        DAG_replace_curve_on_surface(wider, ring(2, 0.2));
        cutAt({5});  // before anybody has run for the other one
        // Five small holes are cut: four of 0.01 pi each, and the widened one of 0.04 pi.
        EXPECT_NEAR(areaOf(panel), left - 0.08 * M_PI, 1e-3);
        EXPECT_TRUE(MO_are_trims_up_to_date(panel));
    });
}

/// Programs sample what is to go, and each edit looks through all picks.
TEST_F(PatchworkTrims, HoweverManyPointsMeanARegionItIsPickedOnce) {
    Dag_node* const panel = sheet({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    std::vector<std::pair<double, double>> points;
    for (const double u : {0.25, 0.75}) {
        const double centre[] = {u, 0.5, 0}, up[] = {0, 0, 1};
        DAG_create_curve_on_surface(panel, zq_bs_cir_CrN(centre, 0.2, up));
        // 21 points reach from 0.1 before the centre to 0.1 behind it, well inside a circle of
        // 0.2. The circles end at 0.45 and begin at 0.55, so they are two separate regions.
        for (int i = -10; i <= 10; ++i) points.emplace_back(u + 0.01 * i, 0.5);
    }
    ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, points));
    // 42 points went in, and one for each region is kept.
    EXPECT_EQ(MO_trim_record_stage_points(DAG_get_trim_face(panel), 1).size(), 2U);
    EXPECT_NEAR(areaOf(panel), 1 - 0.08 * M_PI, 1e-3);
}

/// Each answer helps with the next one, and none outlives a move of a curve that it was cut along.
TEST_F(PatchworkTrims, WhatTrimsWillLeaveIsKnownBetweenMoves) {
    Dag_node* const panel = sheet({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    const auto ring = [](double u, double radius) {
        const double centre[] = {u, 0.5, 0}, up[] = {0, 0, 1};
        return zq_bs_cir_CrN(centre, radius, up);
    };
    std::vector<MO_Curve_on_Surface*> rings;
    for (const double u : {0.25, 0.75}) {
        rings.push_back(DAG_create_curve_on_surface(panel, ring(u, 0.1)));
        const std::pair pick(u, 0.5);
        // Each ring gets a trim of its own, so stage 1 has only the first ring cut and stage 2 has
        // both.
        ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&pick, 1}));
    }
    const auto isLeft = [&](int stage, double u) {
        const auto faces = trimFacesAt(panel, stage);
        return faces && ZQI_isParameterValueActive(faces->ring.get(), u, 0.5) == 1;
    };
    edit([&] {
        // From one pair to the next the second radius changes, then the first, then both, so an
        // answer kept too long shows up whichever ring it depended on.
        for (const auto& [first, second] : {std::pair(0.2, 0.1), {0.2, 0.2}, {0.1, 0.2}, {0.2, 0.1}}) {
            DAG_replace_curve_on_surface(rings[0], ring(0.25, first));
            DAG_replace_curve_on_surface(rings[1], ring(0.75, second));
            // Both stages are asked twice: the second round may use what the first has found, and
            // must say the same.
            for (const int stage : {1, 2, 1, 2}) {
                // The probe lies 0.15 from the centre: a ring of 0.1 leaves it, and one of 0.2
                // takes it away.
                EXPECT_EQ(isLeft(stage, 0.25 - 0.15), first < 0.15) << first << ' ' << second;
                EXPECT_EQ(isLeft(stage, 0.75 + 0.15), stage == 1 || second < 0.15) << first << ' ' << second;
            }
        }
        MSG_send_update();
    });
    // The last pair counts, with 0.04 pi and 0.01 pi.
    EXPECT_NEAR(areaOf(panel), 1 - 0.05 * M_PI, 1e-3);
}

/// Counts itself.
struct Copied {
    // A copy counts as a new object, and so does a move, as no move constructor is declared.
    // Assignment makes no object and leaves the count alone.
    Copied() { ++alive; }
    Copied(const Copied&) { ++alive; }
    Copied& operator=(const Copied&) = default;
    ~Copied() { --alive; }
    bool operator==(const Copied&) const { return true; }
    template <class Io>
    void fields(Io&) {}
    static inline int alive = 0;
};
// The counter sits beside the input, so Copied::alive tells how many entries exist, in the command
// and in whatever else holds copies.
struct Listed {
    Input<Dag_node*> curve;
    Copied copied;
    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("copied", copied);
    }
    bool operator==(const Listed&) const = default;
};
/// A copy of the last curve.
struct LastOfCurves final : CommandOf<LastOfCurves> {
    static constexpr int kNumber = 127;
    std::vector<Listed> curves;
    Output<Dag_node*> line;
    template <class Io>
    void fields(Io& io) {
        io("curves", curves, MayGo);
        io("line", line);
    }
    // Needs at least one curve, since back() of an empty list is undefined. The test deletes nodes
    // of even number only, so node 63 stays the last.
    int run() override { return show(line, zq_bs_copy(DAG_get_zq_spline(curves.back().curve))) ? 0 : 1; }
};
const CommandRow lastRow(LastOfCurves::kNumber, "LastOfCurves", kPlainCommand, makeCommand<LastOfCurves>);

/// The history keeps those that go, and not all others each time.
TEST_F(PatchworkTrims, InputsThatGoOneByOneTakeNoOthersAlong) {
    constexpr int kCount = 64;
    std::vector<Dag_node*> nodes;
    LastOfCurves* command = nullptr;
    edit([&] {
        auto made = std::make_unique<LastOfCurves>();
        for (int i = 0; i < kCount; ++i) {
            nodes.push_back(line({{i + 0., i * i + 0., 0}, {0, 0, 1}}));
            made->curves.push_back({nodes.back(), {}});
        }
        command = &install(std::move(made));
    });
    const auto inputs = [&] {
        std::vector<Dag_node*> all;
        for (const Listed& its : command->curves) all.push_back(its.curve);
        return all;
    };
    const std::vector<Dag_node*> all = inputs();
    const std::vector<double> course = DAG_get_zq_spline(command->line)->cvs;
    const int before = Copied::alive;
    std::vector<Dag_node*> left = all;
    // Each deletion is an edit of its own, which makes 32 steps to undo and redo.
    for (int i = 0; i < kCount; i += 2) {
        edit([&] {
            DAG_delete_node(nodes[i]);
            MSG_send_update();
        });
        std::erase(left, nodes[i]);
    }
    EXPECT_EQ(inputs(), left);
    // Keeping the whole list at each step would add 64 + 63 + ... + 33 = 1552 entries.
    EXPECT_LT(Copied::alive, 2 * before);
    for (int i = 0; i < kCount; i += 2) undo();
    EXPECT_EQ(inputs(), all);
    for (int i = 0; i < kCount; i += 2) redo();
    EXPECT_EQ(inputs(), left);
    for (int i = 0; i < kCount; i += 2) undo();
    MSG_send_update();
    EXPECT_EQ(inputs(), all);
    EXPECT_EQ(DAG_get_zq_spline(command->line)->cvs, course);
}

/// The history would keep the whole command each time.
TEST_F(PatchworkTrims, GroupsAreWhereTheyWereWhenAnInputGoes) {
    std::vector<DagNodeInstance> inputs;
    Dag_node* const group = DAG_new_node("group");
    DAG_insert_below(VO_getWorld(), group);
    // All inputs share one group, which therefore still has two of them when the last one goes.
    for (int i = 0; i < 3; ++i) {
        inputs.emplace_back(DAG_new_node("input"));
        DAG_insert_below(group, inputs.back().node());
    }
    GroupMoves moves;
    moves.follow(inputs, GroupMoves::Led::Line);
    const GroupMoves before = moves;
    inputs.pop_back();
    // One input fewer in the same group is no change to follow, so the answer is false and the
    // record stays equal to its copy. Only the move of the group below makes it true.
    EXPECT_FALSE(moves.follow(inputs, GroupMoves::Led::Line));
    EXPECT_EQ(moves, before);
    moveTo(group, 1, 0);
    EXPECT_TRUE(moves.follow(inputs, GroupMoves::Led::Line));
}

}  // namespace
