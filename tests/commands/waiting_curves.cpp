// Curves that are drawn on a panel, and leave it for a while: who goes on from them does without, and has them again when they are back.
#include "scene/shapes/waiting_curves.h"
#include "application/change.h"
#include "commands/fillets/flange.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/tube_surface.h"
#include "geometry/trims/stages.h"
#include "nurbs/boxes.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

struct WaitingCurves : WithCommands {
    struct Case {
        const char* name;
        std::function<MO_Command*(const std::vector<Input<MoContact>>&)> make;
        bool doesWithout;  ///< it goes on along the others meanwhile
    };
    static const Case kCases[];

    static MO_ValueLaw law(double value) {
        MO_ValueLaw its;
        its.add(0, value), its.add(1, value);
        return its;
    }
    static void moveAside(Dag_node* node, double way) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = way;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    /// Where each result lies.
    static std::vector<std::array<Point, 2>> placesOf(const MO_Command* command) {
        std::vector<std::array<Point, 2>> places;
        for (const MO_CmdReference* made = command->targets; made; made = made->next)
            if (const zq_surface* surface = made->curve ? nullptr : DAG_get_zq_surface(made->node)) {
                const zq_mmbox& box = *zq_box(surface);
                places.push_back({Point(box.min), Point(box.max)});
            } else if (made->curve) {
                const zq_mmbox& box = *zq_box(made->curve->spline);
                places.push_back({Point(box.min[0], box.min[1], 0), Point(box.max[0], box.max[1], 0)});
            }
        return places;
    }
    static bool areSame(const std::vector<std::array<Point, 2>>& a,
                        const std::vector<std::array<Point, 2>>& b) {
        return std::ranges::equal(a, b, [](const auto& its, const auto& other) {
            return distance(its[0], other[0]) + distance(its[1], other[1]) < 1e-3;
        });
    }
};

const WaitingCurves::Case WaitingCurves::kCases[] = {
    {"TubeFlange",
     [](const auto& rim) {
         auto made = std::make_unique<TubeFlange>();
         made->edges = rim, made->radius = law(1), made->angle = law(90), made->length = law(5);
         return install(std::move(made)).command();
     },
     true},
    {"FilletFlange",
     [](const auto& rim) {
         auto made = std::make_unique<FilletFlange>();
         made->edges = rim, made->settings.radius = 1, made->length = law(5);
         return install(std::move(made)).command();
     },
     true},
    {"Offset",
     [](const auto& rim) {
         auto made = std::make_unique<Offset>();
         for (const auto& edge : rim) made->curves.emplace_back(edge.value);
         made->distance = -5;
         return install(std::move(made)).command();
     },
     false},
    {"TubeSurface",
     [](const auto& rim) {
         auto made = std::make_unique<TubeSurface>();
         made->rail = rim, made->radius = law(1);
         return install(std::move(made)).command();
     },
     false},
};

TEST_F(WaitingCurves, ComeBackToThoseWhoGoOnFromThem) {
    for (const auto& [name, make, doesWithout] : kCases) {
        Dag_node* const panel = sheet({-100, -100, 0}, {200, 0, 0}, {0, 200, 0});
        auto made = std::make_unique<Project>();
        made->surface = panel;
        std::vector<Dag_node*> halves;
        for (const double side : {1., -1.}) {
            const double centre[] = {0, 0, 50}, up[] = {0, 0, 1}, start[] = {0, -20 * side, 50};
            halves.push_back(add(zq_bs_carc_ang(centre, up, 20, start, 0, M_PI)));
            made->curves.emplace_back(on(halves.back()));
        }
        Project& project = install(std::move(made));
        const std::pair<double, double> middle[] = {{0.5, 0.5}};
        ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, middle));
        std::vector<Input<MoContact>> rim;
        for (MO_Curve_on_Surface* curve : project.results)
            rim.emplace_back(MoContact(DagNodeInstance(panel), curve));
        const MO_Command* const command = make(rim);
        const auto before = placesOf(command);
        EXPECT_FALSE(before.empty());

        const auto hasWindow = [=] { return DAG_get_first_trim_region(panel) != nullptr; };
        for (Dag_node* half : halves)
            for (const double back : {0., 1.}) {
                SCOPED_TRACE(testing::Message() << name << ' ' << (half == halves[0]) << ' ' << back);
                const MO_Curve_on_Surface* const curve = project.results[half != halves[0]];
                edit([&] { moveAside(half, 200); });
                for (const bool isAway : {true, false, true}) {
                    EXPECT_EQ(DAG_is_curve_waiting(curve), isAway);
                    EXPECT_EQ(hasWindow(), !isAway);
                    EXPECT_EQ(areSame(placesOf(command), before), !isAway || !doesWithout);
                    isAway ? undo() : redo();
                    MSG_send_update();
                }
                redo();
                edit([&] { moveAside(half, back); });
                edit([&] { moveAside(half, 0); });
                EXPECT_FALSE(DAG_is_curve_waiting(curve));
                EXPECT_TRUE(hasWindow());
                EXPECT_EQ(command->status, 0);
                EXPECT_TRUE(areSame(placesOf(command), before));
            }
    }
}

}  // namespace
