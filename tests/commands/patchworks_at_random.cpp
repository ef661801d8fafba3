// Patchworks trimmed along rings and lines that move over their joints, as whoever places holes on a car's side does. Whatever happens,
// both sides of a joint end in the same places, and each patch is as if it had been trimmed afresh.
#include <cstdlib>
#include <filesystem>
#include <random>
#include <string>

#include "base/os/files.h"
#include "base/uuid.h"
#include "commands/history.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_patchwork.h"
#include "files/native/packet_file.h"
#include "geometry/trims/replay.h"
#include "nurbs/faces/region.h"
#include "patchwork_sheet.h"
#include "scene/flags.h"

namespace {

using namespace scene_test;

// Patches across and up. Patch x, y has the index y * kWidth + x, which expectSound relies on to
// find neighbours.
constexpr int kWidth = 4, kHeight = 3;

class PatchworksAtRandom : public PatchworkTrims {
 protected:
    // A plain remainder rather than a standard distribution, whose results differ between
    // libraries, so a seed gives the same numbers everywhere. Count must be above zero.
    int below(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }
    // Quarter steps with both ends: for a width of 4, below(17) / 4 gives 0, 0.25 and so on up to
    // 4. Every fourth value falls on a joint or an outer edge.
    double onGrid(int width) { return below(4 * width + 1) / 4.; }

    // Looked up by name each time rather than kept in a member, so undo and redo need no
    // bookkeeping here.
    static std::vector<Dag_node*> rings() {
        std::vector<Dag_node*> all;
        for (Dag_node* node = DAG_get_first_child(VO_getWorld()); node; node = node->next)
            if (node->name.starts_with("ring")) all.push_back(node);
        return all;
    }
    /// One in each column: none comes over another.
    void drawRing() {
        // The first ring stands at 0.5, the fourth at 3.5; a fifth would be at 4.5, so nothing is
        // drawn. The radius is 0.4 at most, which keeps a ring inside its column.
        const double x = 0.5 + static_cast<double>(rings().size());
        if (x > kWidth) return;
        const double centre[] = {x, onGrid(kHeight), 0}, up[] = {0, 0, 1};
        Dag_node* ring = add(zq_bs_cir_CrN(centre, 0.1 * (1 + below(4)), up));
        // Projected on all squares, also those the ring doesn't reach yet, because a later move
        // can carry it over a joint.
        for (Dag_node* square : squares) {
            auto made = std::make_unique<Project>();
            made->curves = {on(ring)}, made->surface = square, made->tolerance = 1e-5;
            MO_Command* command = MO_cmd_add(Project::kNumber, std::move(made));
            if (MO_cmd_install(command)) MO_cmd_execute(command);
        }
        DAG_set_name(ring, "ring");
    }
    void drawLine() {
        // The ends at -1 and 9 lie beyond the sheet, so the line crosses every patch in its way.
        // Both numbers are drawn although one goes unused, so either kind takes equally many from
        // the generator.
        const double x = onGrid(kWidth), y = onGrid(kHeight);
        below(2) ? drawFollowing(x, -1, x, 9) : drawFollowing(-1, y, 9, y);
    }
    void step();
    void run(int seed, int steps);
    void expectSound();
    void storeAndRead();

    /// The whole, and the pieces that were divided from it.
    static std::vector<Dag_node*> patchworks() {
        // Patchworks stand beside the world node, not below it like rings. Their order here
        // decides the order in state().
        std::vector<Dag_node*> all;
        for (Dag_node* node = VO_getWorld()->next; node; node = node->next)
            if (MultiSurface::find(node)) all.push_back(node);
        return all;
    }
    // One area for each patch of each patchwork. A list compared with Pointwise must also have the
    // same length, so a piece too many or too few shows as well.
    static std::vector<double> state() {
        std::vector<double> all;
        for (const Dag_node* each : patchworks())
            for (const Dag_node* patch : MultiSurface::find(each)->getPatchNodes())
                all.push_back(areaOf(patch));
        return all;
    }

    std::mt19937 random;
    std::string did;
    bool traces = std::getenv("VOREL_RANDOM_TRACE");
};

// Makes one random change. Of ten draws two add a ring, one a line, three trim, three move a ring,
// and one may drop a stage. run() takes back a whole step with a single undo, so all of it belongs
// inside one edit.
void PatchworksAtRandom::step() {
    const std::vector<Dag_node*> all = patchworks();
    Dag_node* node = all[below(int(all.size()))];
    // A step that comes to nothing, such as a fifth ring, still gives the node a new name.
    DAG_set_name(node, ("p" + std::to_string(random() % 100000)).c_str());
    switch (below(10)) {
        case 0:
        case 1:
            did = "ring";
            drawRing();
            break;
        case 2:
            did = "line";
            drawLine();
            break;
        case 3:
        case 4:
        case 5: {
            // A curve cuts for one stage: with several, rings that move on would be torn between them.
            if (MO_msf_has_trim_stages(node)) break;
            // The odd offsets keep the pick off the quarter grid where lines and joints lie. It
            // can also miss the sheet, as at 4.113.
            const PatchworkPicks picks{{onGrid(kWidth) + 0.113, onGrid(kHeight) + 0.071, 0.}};
            // No division starts once there are three patchworks; before that it is one trim in
            // four. Otherwise the side is the one numbered 0 or 1.
            const TrimSide side = all.size() < 3 && below(4) == 0 ? TrimSide::Divided : TrimSide(below(2));
            const double before = areaOf(MultiSurface::find(node)->getPatchNodes());
            MO_Command* command = MO_msf_trim_command_create(node, side, picks);
            did = (side == TrimSide::Divided ? "divide at "
                   : side == TrimSide::Keep  ? "keep at "
                                             : "discard at ") +
                  std::to_string(picks[0][0]) + " " + std::to_string(picks[0][1]) + (command ? "" : ": no");
            double after = areaOf(MultiSurface::find(node)->getPatchNodes());
            // The node keeps one part of a division and the other becomes a patchwork of its own,
            // so only their sum can equal the area before.
            if (command && side == TrimSide::Divided)
                after += areaOf(MultiSurface::find(static_cast<TrimPatchwork&>(*command->object).pieces[0])
                                    ->getPatchNodes());
            if (!command || side == TrimSide::Divided) {
                EXPECT_NEAR(after, before, 1e-5) << did;
            } else {
                // A cut must take something and leave something. Even the smallest ring, of radius
                // 0.1, holds about 0.031, far above this margin.
                EXPECT_LT(after, before - 1e-3) << did;
                EXPECT_GT(after, 1e-3) << did;
            }
            break;
        }
        case 6:
        case 7:
        case 8:
            did = "move";
            // The last number runs from -1 to 1 in quarters. The 0 before it keeps the ring in its
            // own column, as drawRing() needs.
            if (const std::vector<Dag_node*> all = rings(); !all.empty())
                moveTo(all[below(int(all.size()))], 0, (below(9) - 4) / 4.);
            break;
        default:
            did = "drop";
            if (below(2)) MO_msf_trim_drop_last_stage(node);
    }
    MSG_send_update();
}

// Checks two things after each step: that neighbours agree along their joint on what is trimmed,
// and that each trimmed patch has the area its stages give when they are worked out again.
void PatchworksAtRandom::expectSound() {
    constexpr int kPlaces = 40;
    constexpr double kAside = 1e-5;
    for (const Dag_node* node : patchworks()) {
        const std::vector<Dag_node*>& patches = MultiSurface::find(node)->getPatchNodes();
        // Asks in the patch's own parameters, 0 to 1. A patch that is trimmed away contains
        // nothing, one without faces everything.
        const auto contains = [&](size_t patch, double u, double v) {
            const zq_face* faces = DAG_get_first_trim_region(patches[patch]);
            return !DAG_is_trimmed_away(patches[patch]) &&
                   (!faces || ZQI_isParameterValueActive(faces, u, v));
        };
        const auto runsAlong = [&](size_t patch, int axis, double value) {  // may end one side there
            for (auto* curve = DAG_get_curves_on_surface(patches[patch]); curve; curve = curve->next)
                if (const zq_mmbox& box = *zq_box(curve->spline);
                    std::abs(box.min[axis] - value) < 1e-6 && std::abs(box.max[axis] - value) < 1e-6)
                    return true;
            return false;
        };
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                for (const int axis : {0, 1}) {
                    // Axis 0 looks at the neighbour to the right and axis 1 at the one above, so
                    // each joint comes up once. Patch 1 is compared with 2 and with 5.
                    if (axis ? y + 1 == kHeight : x + 1 == kWidth) continue;
                    const size_t a = y * kWidth + x, b = axis ? a + kWidth : a + 1;
                    if (a >= patches.size() || b >= patches.size()) continue;
                    // A line exactly on the joint may rightly leave one patch and take the other.
                    if (runsAlong(a, axis, 1) || runsAlong(b, axis, 0)) continue;
                    int differ = 0;
                    for (int i = 0; i < kPlaces; ++i) {
                        // The places are 0.0109, 0.0359 and so on, never a multiple of 1/40. Lines
                        // on the quarter grid therefore can't pass through one, where rounding
                        // would decide the answer.
                        const double at = (i + 0.437) / kPlaces;
                        differ += axis ? contains(a, at, 1 - kAside) != contains(b, at, kAside)
                                       : contains(a, 1 - kAside, at) != contains(b, kAside, at);
                    }
                    EXPECT_EQ(differ, 0)
                        << did << ": " << node->name << ", joint between " << a << " and " << b;
                }
        for (Dag_node* patch : patches) {
            const int stage = DAG_get_trim_face_count(patch);
            if (stage == 0) continue;
            TrimReplay again(patch);
            // Without their stored faces these stages have to be cut again; those that are for
            // good keep theirs.
            MO_trim_record_edit_stages(again.record.get(), [](TrimStage& its) {
                if (!its.isForGood) its.faces = nullptr;
            });
            // Stages count from 1 but the array from 0: the first stage replaces itself, then
            // cutTo() goes on to the last.
            again.replace(1, *again.record->stages[0]);
            again.cutTo(stage);
            // Without faces the patch is either gone or whole, and a whole one has area 1.
            double area = again.leavesNothing() ? 0 : 1;
            if (again.faces()) {
                area = 0;
                zq_for_ring(again.faces(), [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
            }
            constexpr double kDrawnAnew =
                1e-5;  // lines come within their tolerance, not the same to the last digit
            EXPECT_NEAR(area, areaOf(patch), kDrawnAnew) << did;
        }
    }
}

void PatchworksAtRandom::storeAndRead() {
    const std::vector<double> here = state();
    const std::string folder =
        qxOS::Filename::join(qxOS::GetTemporaryDirectory(), "vorel-" + qxOS::Uuid::generate().asString());
    std::filesystem::create_directory(folder);
    hearthPacketFile out, in;
    EXPECT_TRUE(out.storeAllModel(folder + "/scene.wire", true));
    VO_Universe* const own = VO_getUniverse();
    VO_Universe* read = in.readSceneStream((folder + "/scene.wire").c_str());
    // Removed before the assertion, so a failed read leaves no files behind.
    std::filesystem::remove_all(folder);
    ASSERT_TRUE(read);
    // patchworks() starts from the current universe, so both checks below now see the scene that
    // was read. They don't leave early, so the test's own universe is always put back.
    VO_setUniverse(read);
    EXPECT_THAT(state(), testing::Pointwise(testing::DoubleNear(1e-6), here));
    did = "read";
    expectSound();
    VO_freeUniverse(&read, false);
    VO_setUniverse(own);
}

void PatchworksAtRandom::run(int seed, int steps) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    random.seed(static_cast<unsigned>(seed));
    // The fixture object serves all seeds, so squares of the sheet before would still be listed.
    squares.clear();
    makeSheet(kWidth, kHeight);
    DAG_group_node_beside(VO_getWorld(), whole, true);
    // states[i] holds the areas after i steps, and now is the step the scene stands at.
    std::vector<std::vector<double>> states{state()};
    size_t now = 0;
    const auto expectState = [&] {
        EXPECT_THAT(state(), testing::Pointwise(testing::DoubleNear(1e-6), states[now])) << did;
    };
    for (int i = 0; i < steps && !HasFailure(); ++i) {
        SCOPED_TRACE(testing::Message() << "step " << i);
        if (now > 0 && below(8) == 0) {
            did = "undo";
            undo(), --now;
            expectState();
        } else {
            edit([&] { step(); });
            // A new step after undo makes the undone ones unreachable. After five steps and two
            // undos now is 3: states is cut to four entries and the new one lands at index 4.
            states.resize(++now);
            states.push_back(state());
        }
        if (traces) {
            std::fprintf(stderr, "%d %d: %s %s; area", seed, i, patchworks()[0]->name.c_str(), did.c_str());
            for (const double area : state()) std::fprintf(stderr, " %g", area);
            std::fputc('\n', stderr);
        }
        expectSound();
    }
    // Finally all the way back to the untouched sheet and forward again, comparing at each step.
    const size_t last = now;
    while (now > 0 && !HasFailure()) {
        undo(), --now;
        expectState();
    }
    while (now < last && !HasFailure()) redo(), ++now, expectState();
    if (!HasFailure()) storeAndRead();
}

TEST_F(PatchworksAtRandom, EndAlikeOnBothSidesOfJoints) {
    int from = 1, count = 5;  // VOREL_TRIM_SEEDS="100 50" tries others
    if (const char* const more = std::getenv("VOREL_TRIM_SEEDS")) std::sscanf(more, "%d %d", &from, &count);
    for (int seed = from; seed < from + count; ++seed) {
        run(seed, 20);
        if (HasFailure()) return;
        // Each seed needs a fresh scene within the same test. After a failure the return above
        // leaves the clearing up to the test framework.
        TearDown();
        SetUp();
    }
}

}  // namespace
