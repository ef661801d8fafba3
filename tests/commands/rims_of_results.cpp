// Walls round a window of a panel stand on its rim, whatever happens to the window. So do those round the same window of an offset, of a
// bent copy, and of whatever else is trimmed as the panel is.
#include <functional>
#include <ostream>

#include "../meshes/bodies.h"
#include "commands/construction/arrays.h"
#include "commands/construction/scans.h"
#include "commands/deform/deform.h"
#include "commands/fillets/draft.h"
#include "commands/history.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/rebuild_surface.h"
#include "edited_inputs.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"

using commands_test::findNamed;
using commands_test::put;
using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;
using scene_test::edit;
using scene_test::redo;
using scene_test::undo;

namespace {

struct TrimmedLikeIt {
    const char* name;
    std::function<Dag_node*(Dag_node*)> make;
};
void PrintTo(const TrimmedLikeIt& kind, std::ostream* out) {
    *out << kind.name;
}

template <class Kind>
Kind& run(std::unique_ptr<Kind> made) {
    Kind& kind = *made;
    MO_Command* const command = MO_cmd_add(Kind::kNumber, std::move(made));
    EXPECT_TRUE(MO_cmd_install(command));
    EXPECT_EQ(MO_cmd_execute(command), 0);
    return kind;
}

Dag_node* sheet(double x, double y, double width, double height, const char* name) {
    const double corners[][3] = {{x, y, 0}, {x + width, y, 0}, {x, y + height, 0}};
    return put(DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), name));
}
Dag_node* ring(double x, double y, double radius, const char* name) {
    const double centre[] = {x, y, 50}, up[] = {0, 0, 1};
    return put(DAG_new_spline_node(zq_bs_cir_CrN(centre, radius, up), name));
}

Dag_node* offsetOf(Dag_node* panel) {
    auto made = std::make_unique<Offset>();
    made->surfaces.emplace_back(panel);
    return run(std::move(made)).results()[0];
}
Dag_node* copyOf(Dag_node* panel) {
    auto made = std::make_unique<GridArray>();
    made->sources = {panel}, made->count[0] = 2, made->spacing[0] = 0;
    return run(std::move(made)).copies[0];
}
/// In a copy of the offset's group.
Dag_node* copiedInGroup(Dag_node* panel) {
    return DAG_get_first_child(copyOf(DAG_get_parent(offsetOf(panel))));
}
/// By next to nothing.
Dag_node* twisted(Dag_node* panel) {
    auto made = std::make_unique<Deform>();
    made->rig = DeformRig::Twist, made->targets = {DagNodeInstance(panel)};
    made->axis = {MoContact(DagNodeInstance(commands_test::line({0, 60, 0}, {200, 60, 0})))};
    made->twist = {{0, 0}, {1, 1e-6}};
    return run(std::move(made)).results()[0];
}
Dag_node* rebuilt(Dag_node* panel) {
    auto made = std::make_unique<RebuildSurface>();
    made->surface = panel, made->degreeU = made->degreeV = 3;
    return run(std::move(made)).result;
}
Dag_node* refitted(Dag_node* panel) {
    auto made = std::make_unique<RefitSurfaces>();
    const auto place = [](double u, double v) { return Point(300 * u - 50, 240 * v - 60, 0); };
    made->mesh = put(DAG_new_mesh(MO_meshCreate(sheetMesh(60, 40, place))));
    made->surfaces.emplace_back(panel);
    return run(std::move(made)).result(0);
}

class RimsOfResults : public scene_test::Scene, public testing::WithParamInterface<TrimmedLikeIt> {
 protected:
    /// Least and greatest x and y of all walls after each step.
    using Story = std::vector<std::array<double, 4>>;

    /// Two windows are cut out of a panel, and walls stand round the first one of what is made from it.
    Story wallsThrough(const std::function<Dag_node*(Dag_node*)>& make, double firstStep) {
        Dag_node* panel = sheet(0, 0, 200, 120, "panel");
        Dag_node *window = ring(60, 40, 15, "window"), *other = ring(140, 80, 10, "other");
        auto thrown = std::make_unique<Project>();
        thrown->surface = panel;
        for (Dag_node* its : {window, other}) thrown->curves.emplace_back(MoContact(DagNodeInstance(its)));
        Project& project = run(std::move(thrown));
        const std::pair<double, double> picks[] = {placeOn(panel, {60, 40, 0}), placeOn(panel, {140, 80, 0})};
        EXPECT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, picks));
        MSG_send_update();
        Dag_node* const result = make(panel);
        MSG_send_update();
        auto walls = std::make_unique<Draft>();
        walls->curves.emplace_back(rimAt(result, {60, 40, 0}));
        walls->height.add(0, 5);
        MO_Command* draft = run(std::move(walls)).command();

        Story story{boxOf(*draft)};
        const auto step = [&](const std::function<void()>& change) {
            edit([&] { change(), MSG_send_update(); });
            const auto now = boxOf(*draft);
            undo();
            expectNear(boxOf(*draft), story.back(), "undone", story.size());
            redo();
            MSG_send_update();
            expectNear(boxOf(*draft), now, "done again", story.size());
            story.push_back(now);
        };
        const auto move = [&](Dag_node* node, double x, double y) { return [=] { place(node, x, y); }; };
        step(move(window, firstStep, 10));
        step(move(window, 10.5, 10));
        step(move(window, -60, 0));  // over the border
        step(move(window, -55, -35));
        step(move(window, -100, 0));  // beside the panel
        step(move(window, 0, 0));
        step([&] { place(window, 80, 40), place(other, -80, -40); });
        step(move(window, 70, 10));
        step([&] { take(project, window, false); });
        step([&] { take(project, window, true); });
        step([&] { mo_srf_node_reverse_dir(panel, UvChange::Swap); });
        step(move(window, 20, 5));
        step([&] { mo_srf_node_reverse_dir(result, UvChange::ReverseU); });
        step(move(window, 10, 0));
        step([&] {
            Dag_node* const better = sheet(-20, -20, 240, 160, "better");
            for (MO_Command* reader : MO_cmd_users(panel, NodeUse::Read))
                MO_cmd_replace(reader, panel, better);
            MSG_send_update();
            DAG_delete_node(panel);
        });
        step(move(window, 15, 5));

        VO_Universe *const own = VO_getUniverse(), *read = nullptr;
        commands_test::readBack(read);
        draft = MO_cmd_find_by_type(Draft::kNumber);
        EXPECT_TRUE(draft);
        window = findNamed("window");
        edit([&] { place(window, 25, -5), MSG_send_update(); });
        if (draft) story.push_back(boxOf(*draft));
        qxUndo::getInstalledManager()->clear();
        VO_freeUniverse(&read, false);
        VO_setUniverse(own);
        TearDown(), SetUp();
        return story;
    }

    static void expectNear(const std::array<double, 4>& found, const std::array<double, 4>& wanted,
                           const char* when, size_t step) {
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(found[i], wanted[i], 0.2) << when << ", step " << step;
    }

 private:
    static void place(Dag_node* node, double x, double y) {
        AffineMatrix step;
        step.translate(x, y, 0);
        MO_set_transform_from_affine(step, node);
        MSG_send_dag_modified(node);
    }
    static void take(Project& project, Dag_node* window, bool isIn) {
        MO_cmd_edit(project.command(), [&](BaseCommand&) {
            const auto isIts = [=](const auto& its) { return its->node() == window; };
            if (isIn) project.curves.emplace_back(MoContact(DagNodeInstance(window)));
            return isIn || std::erase_if(project.curves, isIts) > 0;
        });
    }
    static std::pair<double, double> placeOn(const Dag_node* surface, const Point& place) {
        double uv[2] = {};
        zq_cls_pt_srf(DAG_get_zq_surface(surface), place.data(), uv);
        return {uv[0], uv[1]};
    }
    static MoContact rimAt(Dag_node* surface, const Point& middle) {
        MoContact rim;
        zq_for_ring_edges(DAG_get_first_trim_region(surface), [&](zq_tedge* edge) {
            const MoContact its(DagNodeInstance(surface), edge);
            const zq_spline& line = *its.xyzCurve(true);
            Point sum;
            for (int i = 0; i < 4; ++i)
                sum += Vector(nurbs::pointAt(line, std::lerp(line.start(), line.end(), i / 4.))) / 4;
            if (std::hypot(sum.x() - middle.x(), sum.y() - middle.y()) < 1) rim = its;
        });
        EXPECT_TRUE(rim.isValid());
        return rim;
    }
    static std::array<double, 4> boxOf(const MO_Command& draft) {
        std::array<double, 4> box{HUGE_VAL, -HUGE_VAL, HUGE_VAL, -HUGE_VAL};
        for (Dag_node* wall : static_cast<const Draft&>(*draft.object).walls) {
            const auto its = MO_copy_world_surface(wall);
            constexpr int kSteps = 60;
            for (int i = 0; i <= kSteps * kSteps; ++i) {
                const Point at = nurbs::pointAt(
                    *its, std::lerp(its->u.start(), its->u.end(), double(i % kSteps) / (kSteps - 1)),
                    std::lerp(its->v.start(), its->v.end(), double(i / kSteps) / kSteps));
                box = {std::min(box[0], at.x()), std::max(box[1], at.x()), std::min(box[2], at.y()),
                       std::max(box[3], at.y())};
            }
        }
        return box;
    }
};

}  // namespace

TEST_P(RimsOfResults, CarryTheirWallsAlong) {
    // What was picked is still an edge until the first step, which may lead over the border.
    for (const double firstStep : {10, -60}) {
        const Story onPanel = wallsThrough([](Dag_node* panel) { return panel; }, firstStep);
        expectNear(onPanel[0], {45, 75, 25, 55}, "on the panel", 0);
        expectNear(onPanel[1], {std::max(45 + firstStep, 0.), 75 + firstStep, 35, 65}, "on the panel", 1);
        expectNear(onPanel.back(), {70, 100, 20, 50}, "on the panel", onPanel.size() - 1);
        const Story onResult = wallsThrough(GetParam().make, firstStep);
        ASSERT_EQ(onResult.size(), onPanel.size());
        for (size_t i = 0; i < onPanel.size(); ++i) expectNear(onResult[i], onPanel[i], "on the result", i);
    }
}

INSTANTIATE_TEST_SUITE_P(
    Results, RimsOfResults,
    testing::Values(TrimmedLikeIt{"Offset", offsetOf}, TrimmedLikeIt{"Copy", copyOf},
                    TrimmedLikeIt{"CopiedInGroup", copiedInGroup}, TrimmedLikeIt{"Twisted", twisted},
                    TrimmedLikeIt{"Rebuilt", rebuilt}, TrimmedLikeIt{"Refitted", refitted},
                    TrimmedLikeIt{"OffsetOfOffset",
                                  [](Dag_node* panel) { return offsetOf(offsetOf(panel)); }},
                    TrimmedLikeIt{"CopyOfOffset", [](Dag_node* panel) { return copyOf(offsetOf(panel)); }},
                    TrimmedLikeIt{"TwistedOffset", [](Dag_node* panel) { return twisted(offsetOf(panel)); }}),
    [](const auto& info) { return info.param.name; });
