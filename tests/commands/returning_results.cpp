// Commands that make more or fewer results for a while: each result stays in its place, and so does what is built on it.
#include "application/change.h"
#include "base/undo.h"
#include "commands/construction/arrays.h"
#include "commands/construction/curve_fillet.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/curve_on_surface_approx.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/history.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/trim/absent.h"
#include "edited_inputs.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

struct ReturningResults : WithCommands {
    /// Takes a part away, or gives it back.
    using Switch = std::function<void(bool isThere)>;
    struct Case {
        const char* name;
        std::function<MO_Command*(std::vector<Switch>&)> make;
    };
    static const Case kCases[];

    static Dag_node* panel(int number, double z = 0, double rise = 0) {
        return sheet({20. * number, -20, z}, {20, 0, rise}, {0, 40, 0});
    }
    /// Aside, and back.
    static Switch moves(Dag_node* node) {
        return [=](bool isThere) {
            DagTransform transform = DAG_transform_get(node);
            transform.translation[1] = isThere ? 0 : 300;
            DAG_transform_set(node, transform);
            MSG_send_dag_modified(node);
        };
    }
    /// Out of a list of inputs, and back behind the others.
    template <class Kind, class T>
    static Switch leaves(MO_Command* command, std::vector<Input<T>> Kind::*list, T input) {
        return [=](bool isThere) {
            MO_cmd_edit(command, [=](BaseCommand& object) {
                auto& inputs = static_cast<Kind&>(object).*list;
                isThere ? inputs.push_back(input)
                        : void(std::erase_if(inputs, [&](const auto& its) { return its.value == input; }));
                return true;
            });
        };
    }
    /// All of the list in one edit, and back.
    template <class Kind, class T>
    static Switch reverses(MO_Command* command, std::vector<Input<T>> Kind::*list) {
        return [=](bool) {
            MO_cmd_edit(command, [=](BaseCommand& object) {
                std::ranges::reverse(static_cast<Kind&>(object).*list);
                return true;
            });
        };
    }
    template <class Kind>
    static MO_Command* put(std::unique_ptr<Kind> made) {
        return install(std::move(made)).command();
    }

    static std::vector<Dag_node*> shown(const MO_Command* command) {
        std::vector<Dag_node*> results;
        for (const MO_CmdReference* made = command->targets; made; made = made->next)
            if ((DAG_get_zq_surface(made->node) || DAG_get_zq_spline(made->node)) &&
                !MO_is_absent(made->node))
                results.push_back(made->node);
        return results;
    }
    static Point middleOf(Dag_node* result) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(result);
        const ZqOwned<zq_spline> curve = MO_copy_world_spline(result);
        const zq_mmbox& box = surface ? *zq_box(surface.get()) : *zq_box(curve.get());
        return Point(box.min) + (Point(box.max) - Point(box.min)) / 2;
    }
    static MO_Command* offsetOf(Dag_node* surface) {
        auto made = std::make_unique<Offset>();
        made->surfaces = {surface};
        return put(std::move(made));
    }
};

const ReturningResults::Case ReturningResults::kCases[] = {
    {"Draft",
     [](std::vector<Switch>& switches) {
         auto made = std::make_unique<Draft>();
         for (int i = 0; i < 4; ++i)
             made->curves.push_back(on(line({{20. * i, 0, 0}, {20. * i + 10, 0, 0}})));
         made->angle.add(0, 10), made->height.add(0, 3);
         const auto curves = made->curves;
         MO_Command* const draft = put(std::move(made));
         for (const auto& curve : curves) switches.push_back(leaves(draft, &Draft::curves, curve.value));
         return draft;
     }},
    {"GridArray",
     [](std::vector<Switch>& switches) {
         auto made = std::make_unique<GridArray>();
         made->sources = {panel(0)}, made->count[0] = made->count[1] = 3;
         MO_Command* const array = put(std::move(made));
         for (const int direction : {0, 1})
             for (const int fewer : {1, 2})
                 switches.push_back([=](bool isThere) {
                     MO_cmd_edit(array, [=](BaseCommand& object) {
                         static_cast<GridArray&>(object).count[direction] = isThere ? 3 : fewer;
                         return true;
                     });
                 });
         return array;
     }},
    {"FilletSrf round edges inside",
     [](std::vector<Switch>& switches) {
         auto made = std::make_unique<FilletSrf>();
         made->first = {panel(0), panel(1, 0, 8), panel(2, 8, -8)};
         made->second = {sheet({-5, 0, -20}, {80, 0, 0}, {0, 0, 40})}, made->settings.radius = 2;
         const auto panels = made->first;
         MO_Command* const fillet = put(std::move(made));
         for (const int i : {0, 2}) switches.push_back(leaves(fillet, &FilletSrf::first, panels[i].value));
         return fillet;
     }},
    {"Project",
     [](std::vector<Switch>& switches) {
         auto made = std::make_unique<Project>();
         made->surface = sheet({0, -20, 0}, {60, 0, 0}, {0, 40, 0}), made->isInSpace = true;
         for (int i = 0; i < 3; ++i) {
             Dag_node* const curve = line({{20. * i, -3, 9}, {20. * i + 10, 3, 9}});
             made->curves.push_back(on(curve)), switches.push_back(moves(curve));
         }
         MO_Command* const project = put(std::move(made));
         switches.insert(switches.begin(), reverses(project, &Project::curves));
         return project;
     }},
    {"CrossSections",
     [](std::vector<Switch>& switches) {
         auto made = std::make_unique<CrossSections>();
         for (int i = 0; i < 3; ++i) {
             Dag_node* const cut = sheet({20. * i, -5, 0}, {10, 0, 0}, {0, 10, 0});
             made->nodes.emplace_back(DagNodeInstance(cut)), switches.push_back(moves(cut));
         }
         made->rows = {{1, -2, 2, 2}};
         return put(std::move(made));
     }},
};

TEST_F(ReturningResults, StayInTheirPlaces) {
    for (const Case& its : kCases) {
        SCOPED_TRACE(its.name);
        std::vector<Switch> switches;
        const MO_Command* const command = its.make(switches);
        struct Standing {
            Dag_node* result;
            Point middle;
            const MO_Command* offset;
        };
        std::vector<Standing> all;
        for (Dag_node* result : shown(command))
            all.push_back(
                {result, middleOf(result), DAG_get_zq_surface(result) ? offsetOf(result) : nullptr});
        ASSERT_GE(all.size(), 3U);
        std::vector<Point> offsets;
        for (const Standing& each : all)
            offsets.push_back(each.offset ? middleOf(shown(each.offset).at(0)) : Point());

        const auto expectInPlace = [&] {
            for (Dag_node* now : shown(command))
                for (const Standing& each : all) {
                    const bool isThere = distance(middleOf(now), each.middle) < 1e-3;
                    EXPECT_TRUE(!isThere || now == each.result || DAG_is_deleted(each.result));
                }
        };
        const auto set = [&](size_t i, bool isThere) {
            edit([&] {
                switches[i](isThere);
                MSG_send_update();
            });
            expectInPlace();
        };
        for (size_t first = 0; first < switches.size(); ++first) {
            const size_t second = (first + 1) % switches.size();
            SCOPED_TRACE(first);
            for (const auto& [i, isThere] : {std::pair(first, false),
                                             {second, false},
                                             {first, true},
                                             {first, false},
                                             {second, true},
                                             {first, true}})
                set(i, isThere);
        }
        for (size_t i = 0; i < all.size(); ++i) {
            if (!all[i].offset) continue;  // nobody reads the curves
            EXPECT_FALSE(MO_is_absent(all[i].result));
            EXPECT_LT(distance(middleOf(all[i].result), all[i].middle), 1e-3);
            EXPECT_LT(distance(middleOf(shown(all[i].offset).at(0)), offsets[i]), 1e-3);
        }
    }
}

/// A setting that takes lines or curves away, and what has been built on these.
struct Setting {
    const char* name;
    int kind;
    void (*build)();
    void (*set)(BaseCommand& its, bool isOn);
};
struct SettingsThere : ReturningResults {
    static const Setting kSettings[];

    static void extrude(Dag_node* curve) {
        auto made = std::make_unique<Extrude>();
        made->shape = on(curve), made->path = on(line({{0, 0, 0}, {0, 0, 30}}));
        put(std::move(made));
    }
    static void cutAt(Dag_node* surface, double u, double v) {
        const std::pair<double, double> place[] = {{u, v}};
        ASSERT_TRUE(mo_trim_node_with_picks(surface, TrimSide::Discard, place));
    }
    static Dag_node* upright(double x = 30) { return sheet({x, -20, -20}, {0, 40, 0}, {0, 0, 40}); }
    static Dag_node* flat() { return sheet({0, -20, 0}, {60, 0, 0}, {0, 40, 0}); }
    template <auto Member, auto On, auto Off>
    static void to(BaseCommand& its, bool isOn) {
        const auto set = [&]<class Kind, class T>(T Kind::*member) {
            static_cast<Kind&>(its).*member = isOn ? On : Off;
        };
        set(Member);
    }

    struct Sight {
        std::vector<std::array<Point, 2>> shapes;
        size_t trimmed = 0;
        std::vector<int> statuses;
    };
    /// All that somebody sees, and how its commands are.
    static Sight sight() {
        Sight seen;
        const auto look = [&](Dag_node* node) {
            const zq_surface* const surface = MO_is_absent(node) ? nullptr : DAG_get_zq_surface(node);
            const zq_spline* const curve = DAG_get_zq_spline(node);
            if (!surface && !curve) return;
            const zq_mmbox& box = surface ? *zq_box(surface) : *zq_box(curve);
            seen.shapes.push_back({Point(box.min), Point(box.max)});
            if (DAG_get_first_trim_region(node)) ++seen.trimmed;
        };
        DAG_for_each_below(VO_getWorld(), look);
        DAG_for_each_behind(VO_getWorld(), look);
        for (const MO_Command* command : MO_commands()) seen.statuses.push_back(command->status);
        std::ranges::sort(seen.statuses);
        return seen;
    }
    static bool areSame(const Sight& a, const Sight& b) {
        const auto areNear = [](const auto& its, const auto& other) {
            return distance(its[0], other[0]) + distance(its[1], other[1]) < 1e-3;
        };
        return std::ranges::is_permutation(a.shapes, b.shapes, areNear) && a.trimmed == b.trimmed &&
               a.statuses == b.statuses;
    }
};

const Setting SettingsThere::kSettings[] = {
    {"Intersect::isOnBoth, cut", Intersect::kNumber,
     [] {
         auto made = std::make_unique<Intersect>();
         made->first = upright(), made->target = flat(), made->isOnBoth = true;
         cutAt(install(std::move(made)).first, 0.5, 0.25);
     },
     to<&Intersect::isOnBoth, true, false>},
    {"Project::isInSpace", Project::kNumber,
     [] {
         auto made = std::make_unique<Project>();
         made->surface = flat(), made->curves = {on(line({{5, 0, 9}, {50, 3, 9}}))}, made->isInSpace = true;
         extrude(install(std::move(made)).curvesInSpace[0]);
     },
     to<&Project::isInSpace, true, false>},
    {"CurveOffsetTool::bothSides", CurveOffsetTool::kNumber,
     [] {
         auto made = std::make_unique<CurveOffsetTool>();
         made->chains.emplace_back(on(line({{0, 0, 0}, {50, 0, 0}}))), made->distance = 10;
         made->bothSides = true;
         extrude(install(std::move(made)).resultsOn(1)[0]);
     },
     to<&CurveOffsetTool::bothSides, true, false>},
    {"CurveFillet::trim", CurveFillet::kNumber,
     [] {
         auto made = std::make_unique<CurveFillet>();
         made->first = on(line({{0, 0, 0}, {50, 0, 0}})), made->second = on(line({{50, 0, 0}, {50, 50, 0}}));
         made->radii = {10, 10}, made->trim = CurveFillet::Trim::Copies;
         const CurveFillet& fillet = install(std::move(made));
         for (Dag_node* rest : fillet.copies) extrude(rest);
     },
     to<&CurveFillet::trim, CurveFillet::Trim::Copies, CurveFillet::Trim::None>},
    {"Offset::connection", Offset::kNumber,
     [] {
         auto made = std::make_unique<Offset>();
         zq_spline* const angle = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 3, 0, ZQ_FORM_OPEN, 1);
         const double points[][2] = {{0, 0}, {25, 0}, {50, 0}, {50, 25}, {50, 50}};
         for (int i = 0; i < 5; ++i) std::ranges::copy(points[i], angle->cv(i));
         angle->knots = {0, 0, 1, 1, 2, 2};
         made->curves.emplace_back(on(add(angle)));
         made->distance = -5, made->connection = CONNECT_DIRECTLY;
         const std::vector<Dag_node*> pieces = install(std::move(made)).results();
         for (Dag_node* piece : pieces) extrude(piece);
     },
     to<&Offset::connection, CONNECT_DIRECTLY, CONNECT_STRAIGHT>},
    {"SurfaceOffsetTool::takesCurves, cut", SurfaceOffsetTool::kNumber,
     [] {
         Dag_node* const surface = flat();
         auto drawn = std::make_unique<Intersect>();
         drawn->first = upright(), drawn->target = surface;
         put(std::move(drawn));
         auto made = std::make_unique<SurfaceOffsetTool>();
         made->surfaces.emplace_back(DagNodeInstance(surface)), made->distance = 5;
         cutAt(install(std::move(made)).resultsOn(0)[0], 0.25, 0.5);
     },
     to<&SurfaceOffsetTool::takesCurves, true, false>},
    {"FilletSrf::settings, cut", FilletSrf::kNumber,
     [] {
         auto made = std::make_unique<FilletSrf>();
         made->first = {flat()}, made->second = {upright()};
         made->settings.radius = 5, made->settings.trim = EndTrim::Curves;
         cutAt(install(std::move(made)).first[0], 0.1, 0.5);
     },
     [](BaseCommand& its, bool isOn) {
         static_cast<FilletSrf&>(its).settings.trim = isOn ? EndTrim::Curves : EndTrim::None;
     }},
};

/// Also after an undo, and from a file that was written meanwhile.
TEST_F(SettingsThere, GiveBackWhatWasBuiltOnWhatTheyTakeAway) {
    for (const Setting& setting : kSettings) {
        SCOPED_TRACE(setting.name);
        const auto turn = [&](bool isOn) {
            edit([&] {
                MO_cmd_edit(MO_cmd_find_by_type(setting.kind),
                            [&](BaseCommand& its) { return setting.set(its, isOn), true; });
                MSG_send_update();
            });
        };
        setting.build();
        const Sight before = sight();
        EXPECT_EQ(std::ranges::count(before.statuses, 0), std::ssize(before.statuses));
        for (const bool isOn : {false, true, false}) {
            turn(isOn);
            EXPECT_EQ(areSame(sight(), before), isOn);
        }
        undo();
        MSG_send_update();
        EXPECT_TRUE(areSame(sight(), before));
        redo();
        MSG_send_update();
        while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
            DAG_insert_beside(VO_getWorld(), first);  // files have no others
        VO_Universe* read = nullptr;
        commands_test::readBack(read);
        turn(true);
        EXPECT_TRUE(areSame(sight(), before));
        qxUndo::getInstalledManager()->clear();
        VO_freeUniverse(&read, false);
        VO_setUniverse(m_universe);
        TearDown(), SetUp();
    }
}

/// Another command had taken all of it, and gives that back.
TEST_F(ReturningResults, WaitWhateverLaterTrimsLeaveOfThem) {
    Dag_node* const surface = panel(0);
    const TrimWish takes{
        .side = TrimSide::Keep, .points = {}, .owner = MO_new_trim_owner(), .mayTakeAll = true};
    TrimWish leaves = takes;
    leaves.side = TrimSide::Discard;
    ASSERT_EQ(replaceTrimStages(surface, 1, 0, {&takes, 1}), TrimStatus::Done);
    MO_set_absent(surface, true);
    ASSERT_EQ(replaceTrimStages(surface, 1, 1, {&leaves, 1}), TrimStatus::Done);
    EXPECT_TRUE(MO_is_absent(surface));
    MO_set_absent(surface, false);
    EXPECT_FALSE(DAG_is_trimmed_away(surface));
}

/// A panel leaves what cuts it, and comes back.
TEST_F(ReturningResults, AreOnTheirSurfacesAgain) {
    Dag_node* const group = make("panels");
    std::vector<Dag_node*> panels;
    for (const int i : {0, 1}) DAG_insert_below(group, panels.emplace_back(panel(2 * i)));
    auto made = std::make_unique<Intersect>();
    made->target = group, made->first = sheet({-5, 0, -20}, {80, 0, 0}, {0, 0, 40});
    const Intersect& cut = install(std::move(made));
    ASSERT_EQ(cut.onTarget.size(), 2U);
    MO_Curve_on_Surface* const line = cut.onTarget[0];
    auto copied = std::make_unique<CurveOnSurfaceApprox>();
    copied->chain = {MoContact(DagNodeInstance(line->surfaceNode), line)};
    const MO_Command* const copy = put(std::move(copied));
    const Switch moved = moves(line->surfaceNode);
    for (const bool isThere : {false, true})
        edit([&] {
            moved(isThere);
            MSG_send_update();
        });
    EXPECT_TRUE(MO_cmd_is_installed(copy) && !copy->isDeleted);
    EXPECT_NE(std::ranges::find(cut.onTarget, line, &Output<MO_Curve_on_Surface*>::value),
              cut.onTarget.end());
    EXPECT_EQ(cut.onTarget.size(), 2U);
}

}  // namespace
