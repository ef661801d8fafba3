// Holes along the copies of an array: there are as many as copies over the ground, however their number goes up and down.
#include <functional>

#include "commands/commands.h"
#include "commands/construction/arrays.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "commands/trim/absent.h"
#include "edited_inputs.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/surfaces/primitives.h"
#include "patchwork_sheet.h"
#include "scene/places/world_matrices.h"

using namespace scene_test;

namespace {

struct HolesOfArrays : PatchworkTrims {
    static constexpr double kSize = 10, kHole = M_PI * 0.04;

    /// There is one of each kind, another one once a file was read.
    template <class Kind>
    static Kind& the() {
        for (MO_Command* command : MO_commands())
            if (command->row.number == Kind::kNumber) return static_cast<Kind&>(*command->object);
        throw std::runtime_error("no such command");
    }
    static Dag_node* ground() { return commands_test::findNamed("ground"); }
    static void moveGround(double x) {
        DagTransform transform = DAG_transform_get(ground());
        transform.translation[0] = x;
        DAG_transform_set(ground(), transform);
        MSG_send_dag_modified(ground());
    }
    /// In the ground's parameters.
    template <class Array>
    static std::vector<std::pair<double, double>> placesOver() {
        std::vector<std::pair<double, double>> places;
        const double left = DAG_transform_get(ground()).translation[0];
        for (const ArrayCopy& copy : the<Array>().copies) {
            const auto at = DagNodeInstance(copy.value).worldMatrix().translation();
            if (!MO_is_absent(copy) && at[0] > left && at[0] < left + kSize)
                places.emplace_back((at[0] - left) / kSize, at[1] / kSize);
        }
        return places;
    }
    template <class Array>
    static void setCount(int count) {
        MO_cmd_edit(the<Array>().command(), [=](BaseCommand& object) {
            if constexpr (std::is_same_v<Array, PathArray>)
                static_cast<PathArray&>(object).PathStretch::count = count;
            else
                static_cast<GridArray&>(object).count[1] = count;
            return true;
        });
    }
};

TEST_F(HolesOfArrays, AreAsManyAsTheirCopies) {
    struct Kind {
        const char* name;
        std::function<Dag_node*(Dag_node* source)> make;  ///< answers the group of the copies
        std::function<void(int)> setCount;
        std::function<std::vector<std::pair<double, double>>()> places;
    };
    const auto grid = [](GridPlaces::Type type, double spacing) {
        return [=](Dag_node* source) {
            auto made = std::make_unique<GridArray>();
            made->sources = {source}, made->type = type;
            made->count[0] = type == GridPlaces::Polar ? 2 : 1, made->count[1] = 3;
            made->spacing[0] = 3, made->spacing[1] = spacing;
            return install(std::move(made)).group.value;
        };
    };
    const Kind kinds[] = {
        {"row", grid(GridPlaces::Grid, 1), setCount<GridArray>, placesOver<GridArray>},
        {"ring", grid(GridPlaces::Polar, 40), setCount<GridArray>, placesOver<GridArray>},
        {"path",
         [](Dag_node* source) {
             auto made = std::make_unique<PathArray>();
             made->sources = {source}, made->path = {on(line({{1, 1, 0}, {9, 8, 0}}))};
             made->isByCount = true, made->PathStretch::count = 3, made->turn = CopyTurn::None;
             return install(std::move(made)).group.value;
         },
         setCount<PathArray>, placesOver<PathArray>},
    };
    struct Step {
        int count;
        double ground;
        bool isStored = false;
    };
    const std::vector<Step> stories[] = {
        {{2, 0}, {3, 0}, {4, 0}},                                // as many as were picked, and then more
        {{5, 3.3}, {5, 0}, {2, 0}, {5, 0, true}, {6, 0}},        // they come to be beside the ground
        {{4, 0}, {4, 3.3}, {2, 3.3, true}, {6, 3.3}, {6, 0}},    // those that came later leave it
        {{3, 30}, {6, 30}, {6, 0}, {2, 30}, {5, 30}, {4, 3.3}},  // all are beside it meanwhile
    };
    for (const Kind& kind : kinds)
        for (const bool isThrown : {true, false})
            for (const std::vector<Step>& story : stories) {
                // With two further windows, the first stages are cut together where they can be.
                const int cutBehind = (&story - stories + isThrown) % 2 * 2;
                SCOPED_TRACE(testing::Message()
                             << kind.name << ", thrown " << isThrown << ", story " << &story - stories);
                TearDown(), SetUp();
                Dag_node* const panel = sheet({0, 0, 0}, {kSize, 0, 0}, {0, kSize, 0});
                DAG_set_name(panel, "ground");
                Dag_node* source = circle(0.2, isThrown ? 0 : -5);
                if (!isThrown) {
                    const double up[] = {0, 0, 1};
                    source =
                        DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(source), up, 10, 0, 1), "pipe");
                    DAG_insert_below(VO_getWorld(), source);
                }
                moveTo(source, 5, 4.5);
                Dag_node* const copies = kind.make(source);
                if (isThrown) {
                    auto made = std::make_unique<Project>();
                    made->groups = {copies}, made->surface = panel, made->tolerance = 1e-4;
                    install(std::move(made));
                } else {
                    auto made = std::make_unique<Intersect>();
                    made->first = copies, made->target = panel, made->tolerance = 1e-4;
                    install(std::move(made));
                }
                edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, kind.places())); });
                for (int i = 0; i < cutBehind; ++i) {
                    const double centre[] = {0.04, 0.96 - 0.05 * i, 0}, normal[] = {0, 0, 1};
                    DAG_create_curve_on_surface(panel, zq_bs_cir_CrN(centre, 0.02, normal));
                    const std::pair middle(centre[0], centre[1]);
                    edit([&] {
                        ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&middle, 1}));
                    });
                }
                VO_Universe* read = nullptr;
                for (const auto& [count, x, isStored] : story) {
                    edit([&, count = count, x = x] {
                        kind.setCount(count), moveGround(x);
                        MSG_send_update();
                    });
                    undo(), redo();
                    MSG_send_update();
                    if (isStored) {
                        while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
                            DAG_insert_beside(VO_getWorld(), first);  // files have no others
                        commands_test::readBack(read);
                    }
                    const size_t wanted = kind.places().size();
                    if (wanted == 0) continue;  // the last holes stay
                    EXPECT_NEAR((kSize * kSize - areaOf(ground())) / kHole, double(wanted + cutBehind), 0.01)
                        << count << " copies, ground at " << x;
                }
                qxUndo::getInstalledManager()->clear();
                if (read) VO_freeUniverse(&read, false);
                VO_setUniverse(m_universe);
            }
}

/// Nobody could pick a window that ran along the border, and so nobody has left it whole.
TEST_F(HolesOfArrays, ComeInFromTheBorder) {
    Dag_node* const panel = sheet({0, 0, 0}, {kSize, 0, 0}, {0, kSize, 0});
    DAG_set_name(panel, "ground");
    Dag_node* const box =
        line({{-0.5, -0.5, 0}, {0.5, -0.5, 0}, {0.5, 0.5, 0}, {-0.5, 0.5, 0}, {-0.5, -0.5, 0}});
    moveTo(box, 5, 1);
    constexpr double kAlongBorder = 4.75;
    auto made = std::make_unique<GridArray>();
    made->sources = {box}, made->count[1] = 3, made->spacing[1] = 8;
    auto thrown = std::make_unique<Project>();
    thrown->groups = {install(std::move(made)).group.value}, thrown->surface = panel,
    thrown->tolerance = 1e-4;
    install(std::move(thrown));
    const std::pair<double, double> picked{0.5, 0.9};
    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&picked, 1})); });
    for (const auto& [spacing, holes] : {std::pair(kAlongBorder, 1), {3., 2}, {kAlongBorder, 1}, {1., 2}}) {
        edit([&, to = spacing] {
            MO_cmd_edit(the<GridArray>().command(), [=](BaseCommand& object) {
                static_cast<GridArray&>(object).spacing[1] = to;
                return true;
            });
            MSG_send_update();
        });
        EXPECT_NEAR(kSize * kSize - areaOf(panel), holes, 1e-3) << spacing;
    }
}

/// A text is one node with many outlines: the island of each "0" stays.
TEST_F(HolesOfArrays, HaveTheIslandsOfCopiedTexts) {
    Dag_node* const panel = sheet({0, 0, 0}, {kSize, 0, 0}, {0, kSize, 0});
    DAG_set_name(panel, "ground");
    Dag_node* const text = circle(0.4, 3);
    const double centre[] = {0, 0, 3}, up[] = {0, 0, 1}, start[] = {0.2, 0, 3};
    ASSERT_TRUE(DAG_add_zq_spline(text, zq_bs_carc_ang(centre, up, 0.2, start, 0, 2 * M_PI)));
    moveTo(text, 1, 1);
    auto made = std::make_unique<GridArray>();
    made->sources = {text}, made->count[1] = 3, made->spacing[1] = 2;
    auto thrown = std::make_unique<Project>();
    thrown->groups = {install(std::move(made)).group.value}, thrown->surface = panel,
    thrown->tolerance = 1e-4;
    ASSERT_EQ(install(std::move(thrown)).results.size(), 4u);
    const std::pair<double, double> picked[] = {{0.13, 0.3}, {0.13, 0.5}};
    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, picked)); });
    for (const int count : {3, 2, 3, 4}) {
        edit([&] {
            setCount<GridArray>(count);
            MSG_send_update();
        });
        double area = 0;
        zq_for_ring(DAG_get_first_trim_region(panel),
                    [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-6); });
        EXPECT_NEAR(area, kSize * kSize - (count - 1) * M_PI * (0.16 - 0.04), 1e-3) << count;
    }
}

/// A row of them along the front of a case: the back stays whole. Now and then a new case takes the place of the former one.
TEST_F(HolesOfArrays, LieInTheWallWhereTheFirstWerePicked) {
    constexpr double kRadius = 3;
    const auto newCase = [] {
        const double from[] = {0, 0, 0}, to[] = {0, kSize, 0};
        return commands_test::put(DAG_new_surface_node(zq_srf_cyl(from, to, kRadius), "case"));
    };
    Dag_node* its = newCase();
    const double whole = areaOf(its);
    Dag_node* const source = circle(0.2, 5);
    moveTo(source, 0, 1);
    auto row = std::make_unique<GridArray>();
    row->sources = {source}, row->count[0] = 1, row->count[1] = 3, row->spacing[1] = 1;
    auto thrown = std::make_unique<Project>();
    thrown->curves = {on(source)}, thrown->groups = {install(std::move(row)).group.value};
    thrown->surface = its, thrown->tolerance = 1e-4;
    MO_Command* const throws = install(std::move(thrown)).command();
    std::vector<std::pair<double, double>> picks;
    for (const double y : {1., 2., 3.}) {
        double uv[2];
        const double place[] = {0, y, kRadius};
        ASSERT_EQ(zq_cls_pt_srf(DAG_get_zq_surface(its), place, uv), 1);
        picks.emplace_back(uv[0], uv[1]);
    }
    ASSERT_TRUE(mo_trim_node_with_picks(its, TrimSide::Discard, picks));
    const double hole = (whole - areaOf(its)) / 3;
    ASSERT_NEAR(hole, kHole, 1e-3);

    // Those that weren't there when a case was cut leave and come back with others.
    for (const int count : {4, 0, 5, 2, 5, 0, 1, 6, 3, 4, 0, 7}) {
        SCOPED_TRACE(count);
        if (count != 0) {
            setCount<GridArray>(count);
        } else {
            Dag_node* const next = newCase();
            ASSERT_TRUE(MO_cmd_replace(throws, its, next));
            DAG_delete_node(std::exchange(its, next));
        }
        MSG_send_update();
        EXPECT_NEAR(whole - areaOf(its), the<GridArray>().count[1] * hole, 1e-4);
    }
}

/// Boxes in a row that overlap or touch are one hole. What comes to it later, or goes, changes that as far as it reaches.
TEST_F(HolesOfArrays, MeetEachOther) {
    struct Row {
        int count;  ///< with the source, which cuts nothing
        double spacing, width, from;
    };
    const std::vector<Row> stories[] = {
        {{2, 1, 1, 1}, {5, 1, 1, 1}, {3, 1, 1, 1}},                 // side by side
        {{2, 1.5, 2, 1}, {5, 1.5, 2, 1}, {4, 1, 2, 1}},             // one over the other
        {{4, 1, 2, 1}, {4, 1, 3, 1}, {4, 1, 1, 1}},                 // they share sides with the next but one
        {{5, 3, 1, 1}, {5, 1, 1, 1}, {5, 0.5, 1, 1}},               // once apart
        {{4, 1, 3, 2}, {4, 1, 3, -1}, {4, 1, 3, 2}},                // over the border, and back
        {{4, 1, 3, 2}, {2, 1, 3, 2}, {2, 1, 1, 12}, {4, 1, 3, 2}},  // all have left the ground
    };
    for (const bool isThrown : {true, false})
        for (const std::vector<Row>& story : stories) {
            SCOPED_TRACE(testing::Message() << "thrown " << isThrown << ", story " << &story - stories);
            TearDown(), SetUp();
            Dag_node* const panel = sheet({0, 0, 0}, {kSize, 0, 0}, {0, kSize, 0});
            Dag_node* source = line({{-0.5, 4, 0}, {0.5, 4, 0}, {0.5, 6, 0}, {-0.5, 6, 0}, {-0.5, 4, 0}});
            if (!isThrown) {
                const double up[] = {0, 0, 1};
                source =
                    DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(source), up, 10, -1, 1), "pipe");
                DAG_insert_below(VO_getWorld(), source);
            }
            auto made = std::make_unique<GridArray>();
            made->sources = {source}, made->type = GridPlaces::Grid, made->count[1] = 1;
            GridArray& array = install(std::move(made));
            const auto lay = [&](const Row& row) {
                DagTransform place = DAG_transform_get(source);
                place.translation[0] = row.from, place.scale[0] = row.width;
                DAG_transform_set(source, place);
                MSG_send_dag_modified(source);
                MO_cmd_edit(array.command(), [&](BaseCommand& object) {
                    static_cast<GridArray&>(object).count[0] = row.count;
                    static_cast<GridArray&>(object).spacing[0] = row.spacing;
                    return true;
                });
                MSG_send_update();
            };
            edit([&] { lay(story[0]); });
            if (isThrown) {
                auto thrown = std::make_unique<Project>();
                thrown->groups = {array.group.value}, thrown->surface = panel, thrown->tolerance = 1e-4;
                install(std::move(thrown));
            } else {
                auto cuts = std::make_unique<Intersect>();
                cuts->first = array.group.value, cuts->target = panel, cuts->tolerance = 1e-4;
                install(std::move(cuts));
            }
            const auto isCovered = [](const Row& row, double x) {
                for (int i = 1; i < row.count; ++i)
                    if (std::abs(x - row.from - i * row.spacing) < row.width / 2) return true;
                return false;
            };
            constexpr double kStep = 0.25;  // all sides lie on its multiples
            std::vector<std::pair<double, double>> places;
            for (double x = kStep / 2; x < kSize; x += kStep)
                if (isCovered(story[0], x)) places.emplace_back(x / kSize, 0.5);
            edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, places)); });
            for (const Row& row : story) {
                edit([&] { lay(row); });
                double covered = 0;
                for (double x = kStep / 2; x < kSize; x += kStep) covered += isCovered(row, x) ? kStep : 0;
                EXPECT_NEAR(kSize * kSize - areaOf(panel), 2 * covered, 1e-3) << "row " << &row - &story[0];
            }
            qxUndo::getInstalledManager()->clear();
        }
}

/// Of curves that had gone when the scene was stored, a file tells how they ran, and nothing else.
TEST_F(HolesOfArrays, GoOnWithoutACurveThatWasPicked) {
    Dag_node* const panel = sheet({0, 0, 0}, {kSize, 0, 0}, {0, kSize, 0});
    auto thrown = std::make_unique<Project>();
    for (const double x : {2., 4.}) {
        Dag_node* const window = circle(0.2, 0);
        moveTo(window, x, 2);
        thrown->curves.emplace_back(on(window));
    }
    thrown->surface = panel;
    install(std::move(thrown));
    const std::pair<double, double> place{0.2, 0.2};
    ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, {&place, 1}));
    trim_selector pick = MO_trim_record_stage(DAG_get_trim_face(panel), 1)->picks.at(0);
    ASSERT_TRUE(pick.sparesOthers);
    trim_selector first = *pick.asPicked;
    for (trim_selector::Edge& edge : first.edges) edge.curve = {};
    pick.asPicked = std::make_shared<const trim_selector>(std::move(first));
    const size_t known = pick.edges.size();
    MO_trim_follow_drawers({&pick, 1}, MO_trim_boundaries(panel, 1));
    EXPECT_EQ(pick.edges.size(), known);
}

/// Else what a panel remembers would grow with their square.
TEST_F(HolesOfArrays, KnowTheirOwnCurvesAlone) {
    constexpr int kAcross = 3;
    Dag_node* const panel = sheet({0, 0, 0}, {kSize, 0, 0}, {0, kSize, 0});
    DAG_set_name(panel, "ground");
    Dag_node* const source = circle(0.2, 0);
    moveTo(source, 2, 2);
    auto grid = std::make_unique<GridArray>();
    grid->sources = {source}, grid->count[0] = grid->count[1] = kAcross;
    grid->spacing[0] = grid->spacing[1] = 2;
    auto thrown = std::make_unique<Project>();
    thrown->groups = {install(std::move(grid)).group.value}, thrown->surface = panel;
    thrown->tolerance = 1e-4;
    install(std::move(thrown));
    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, placesOver<GridArray>())); });
    for (const double x : {0., 0.5}) {
        edit([=] {
            moveGround(x);
            MSG_send_update();
        });
        const auto& picks = MO_trim_record_stage(DAG_get_trim_face(panel), 1)->picks;
        EXPECT_EQ(picks.size(), placesOver<GridArray>().size());
        for (const trim_selector& pick : picks) EXPECT_EQ(pick.edges.size(), 1u) << "ground at " << x;
    }
}

}  // namespace
