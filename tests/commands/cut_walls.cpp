// Both skins of a wall, one of which is the offset of the other, are cut with the same things.
#include <functional>

#include "application/change.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/deform/deform.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "geometry/trims/stages.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

struct CutWalls : WithCommands {
    static constexpr double kSlope =
        0.75;  ///< so along the normals a cut comes to another place than straight on

    void SetUp() override {
        WithCommands::SetUp();
        outer = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 20 * kSlope});
        auto made = std::make_unique<Offset>();
        made->surfaces = {outer};
        offset = &install(std::move(made));
        inner = offset->results().at(0);
    }
    static void meet(Dag_node* surface, Dag_node* tool) {
        auto made = std::make_unique<Intersect>();
        made->first = tool, made->target = surface, made->tolerance = 1e-4;
        install(std::move(made));
    }
    static void throwOn(Dag_node* surface, Dag_node* outline) {
        auto made = std::make_unique<Project>();
        made->curves.emplace_back(on(outline)), made->surface = surface, made->tolerance = 1e-4;
        install(std::move(made));
    }
    static bool cut(Dag_node* surface, double x, double y) {
        const std::pair pick(x / 20, y / 20);
        const bool isCut = mo_trim_node_with_picks(surface, TrimSide::Discard, {&pick, 1});
        MSG_send_update();
        return isCut;
    }
    static Dag_node* ringAt(double x, double radius) {
        Dag_node* const ring = circle(radius, 30);
        DagTransform transform = DAG_transform_get(ring);
        transform.translation[0] = x, transform.translation[1] = 10;
        DAG_transform_set(ring, transform);
        return ring;
    }
    /// In the ground plan.
    static double areaLeft(Dag_node* surface) {
        double area = 0;
        zq_for_ring(DAG_get_first_trim_region(surface),
                    [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
        return area / std::hypot(1, kSlope);
    }

    Offset* offset;
    Dag_node *outer, *inner;
};

/// Whichever is cut first, each ends where the thing meets it, and goes on so.
TEST_F(CutWalls, EndWhereEachMeetsTheSameThing) {
    const auto place = [](Dag_node* tool, double x) {
        DagTransform transform = DAG_transform_get(tool);
        transform.translation[0] = x, transform.translation[1] = 10;
        DAG_transform_set(tool, transform);
        MSG_send_dag_modified(tool);
        MSG_send_update();
    };
    const double low[] = {0, 0, -20}, high[] = {0, 0, 40};
    const struct {
        const char* name;
        std::function<Dag_node*()> make;
        void (*draw)(Dag_node*, Dag_node*);
    } tools[] = {
        {"a thrown outline", [] { return circle(3, 30); }, throwOn},
        {"a pipe",
         [&] {
             Dag_node* const pipe = DAG_new_surface_node(zq_srf_cyl(low, high, 3), "pipe");
             DAG_insert_below(VO_getWorld(), pipe);
             return pipe;
         },
         meet},
    };
    for (const auto& [name, make, draw] : tools)
        for (const auto& [isOuterFirst, areDrawnFirst] :
             {std::pair(false, true), {true, true}, {false, false}, {true, false}}) {
            SCOPED_TRACE(testing::Message() << name << ", the outer one first: " << isOuterFirst
                                            << ", both lines drawn before: " << areDrawnFirst);
            TearDown(), SetUp();
            Dag_node* const tool = make();
            place(tool, 8);
            if (areDrawnFirst)
                for (Dag_node* skin : {outer, inner}) draw(skin, tool);
            for (Dag_node* skin : {isOuterFirst ? outer : inner, isOuterFirst ? inner : outer}) {
                if (!areDrawnFirst) draw(skin, tool);
                EXPECT_TRUE(cut(skin, 8, 10));
            }
            const auto expectHoles = [&](const char* when) {
                for (Dag_node* skin : {outer, inner})
                    EXPECT_NEAR(areaLeft(skin), 400 - 9 * M_PI, 0.02) << (skin == outer) << " " << when;
            };
            expectHoles("cut");
            EXPECT_TRUE(mo_untrim_node(inner, false));
            MSG_send_update(), expectHoles("with the outer one's cut in both");
            EXPECT_TRUE(cut(inner, 8, 10));
            place(tool, 12), expectHoles("moved");
            DAG_delete_node(tool);
            change(offset, &Offset::distance, 1.5);
            MSG_send_update(), expectHoles("without the thing");
        }
}

/// What is drawn on one skin is there on its offset, too, until that has a line of its own: a cut along both would lose one of them.
TEST_F(CutWalls, AreCutAlongOneLineWhereTheirOffsetCopiesThem) {
    for (const bool isOffsetFirst : {false, true})
        for (const bool areCutAtOnce : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << "the offset first: " << isOffsetFirst << ", at once: " << areCutAtOnce);
            Dag_node* const low = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 1});
            auto made = std::make_unique<SurfaceOffsetTool>();
            made->surfaces.emplace_back(DagNodeInstance(low)), made->distance = 1;
            Dag_node* const high = install(std::move(made)).resultsOn(0).at(0);
            MSG_send_update();
            Dag_node* const ring = ringAt(8, 3);
            for (Dag_node* skin : {low, high}) throwOn(skin, ring), MSG_send_update();
            for (Dag_node* skin : {isOffsetFirst ? high : low, isOffsetFirst ? low : high}) {
                const std::pair pick(0.4, 0.5);
                EXPECT_TRUE(mo_trim_node_with_picks(skin, TrimSide::Discard, {&pick, 1}));
                if (!areCutAtOnce) MSG_send_update();
            }
            DagTransform moved = DAG_transform_get(ring);
            moved.translation[0] = 12;
            DAG_transform_set(ring, moved), MSG_send_dag_modified(ring), MSG_send_update();
            for (Dag_node* skin : {low, high}) {
                const zq_face* const faces = DAG_get_first_trim_region(skin);
                EXPECT_FALSE(ZQI_isParameterValueActive(faces, 0.6, 0.5)) << (skin == high);
                EXPECT_TRUE(ZQI_isParameterValueActive(faces, 0.35, 0.5)) << (skin == high);
            }
        }
}

/// One that the inner skin has only from the outer one.
TEST_F(CutWalls, AreCutBesideAWindowThatBothHave) {
    throwOn(outer, ringAt(4, 2));
    EXPECT_TRUE(cut(outer, 4, 10));
    Dag_node* const ring = ringAt(13, 3);
    for (Dag_node* skin : {outer, inner}) {
        throwOn(skin, ring);
        EXPECT_TRUE(cut(skin, 13, 10));
        EXPECT_NEAR(areaLeft(skin), 400 - 13 * M_PI, 0.02) << (skin == outer);
    }
}

/// The second time what it reads has its window from another panel.
TEST_F(CutWalls, KeepTheirWindowWhenTheyAreTwistedTwice) {
    Dag_node* panel = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0});
    throwOn(panel, ringAt(8, 3));
    EXPECT_TRUE(cut(panel, 8, 10));
    for (const int time : {1, 2}) {
        auto made = std::make_unique<Deform>();
        made->rig = DeformRig::Twist, made->twist = {{0, 0}, {1, 0.1}};
        made->targets.emplace_back(DagNodeInstance(panel));
        made->axis = {on(line({{{0, 10, 0}}, {{20, 10, 0}}}))};
        panel = install(std::move(made)).results().at(0);
        MSG_send_update();
        const zq_face* const faces = DAG_get_first_trim_region(panel);
        EXPECT_TRUE(ZQI_isParameterValueActive(faces, 0.7, 0.5)) << time;
        EXPECT_FALSE(ZQI_isParameterValueActive(faces, 0.4, 0.5)) << time;
    }
}

}  // namespace
