// Windows that one command has drawn: what becomes of one is nothing to the others.
#include <functional>

#include "commands/commands.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/map_curves.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_patchwork.h"
#include "edited_inputs.h"
#include "geometry/trims/stages.h"
#include "nurbs/curves/curves.h"
#include "patchwork_sheet.h"

using namespace scene_test;

namespace {

/// Rings a, b and c over a ground of 4 by 1, which may be a patchwork of squares: then they lie on its joints.
struct OwnWindows : PatchworkTrims {
    static constexpr double kRadii[] = {0.1, 0.15, 0.2};

    void lay(bool isPatchwork) {
        TearDown(), SetUp();
        squares.clear(), rings.clear();
        isPatchwork ? makeSheet(4, 1) : squares.push_back(sheet({0, 0, 0}, {4, 0, 0}, {0, 1, 0}));
        ground = isPatchwork ? whole : squares[0];
        for (const double radius : kRadii) rings.push_back(circle(radius, 0));
        for (size_t i = 0; i < rings.size(); ++i) moveTo(rings[i], 1. + i, 0.5);
    }
    template <class Kind>
    Kind& draw(const std::string& which) {
        auto made = std::make_unique<Kind>();
        list(*made, which);
        made->surface = ground;
        made->tolerance = 1e-4;
        return install(std::move(made));
    }
    template <class Kind>
    void list(Kind& kind, const std::string& which) {
        kind.curves.clear();
        for (const char ring : which) kind.curves.emplace_back(on(rings[ring - 'a']));
    }
    void relist(Project& project, const std::string& which) {
        edit([&] {
            MO_cmd_edit(project.command(), [&](BaseCommand& object) {
                list(static_cast<Project&>(object), which);
                return true;
            });
            MSG_send_update();
        });
    }
    void cut(const std::string& which) {
        for (const char ring : which) {
            const double x = 1.01 + ring - 'a';
            const std::pair place(x / 4, 0.51);
            edit([&] {
                EXPECT_TRUE(ground == whole
                                ? MO_msf_trim_command_create(whole, TrimSide::Discard, {{x, 0.51, 0}}) !=
                                      nullptr
                                : mo_trim_node_with_picks(ground, TrimSide::Discard, {&place, 1}));
                MSG_send_update();
            });
        }
    }
    /// Those that are cut out, by what is missing.
    std::string holes() const {
        for (unsigned set = 0; set < 8; ++set) {
            std::string names;
            double size = 0;
            for (size_t i = 0; i < 3; ++i)
                if (set >> i & 1) names += char('a' + i), size += M_PI * kRadii[i] * kRadii[i];
            if (std::abs(4 - area() - size) < 2e-3) return names;
        }
        return "parts: " + std::to_string(4 - area());
    }

    Dag_node* ground;
    std::vector<Dag_node*> rings;
};

TEST_F(OwnWindows, StayWholeWhereACutOneLeaves) {
    const std::pair<const char*, std::function<void()>> drawers[] = {
        {"Project", [&] { draw<Project>("ac"); }},
        {"ProjectNormal", [&] { draw<ProjectNormal>("ac"); }},
        {"Project of a group",
         [&] {
             auto made = std::make_unique<Project>();
             made->groups = {make("rings")};
             for (const int ring : {0, 2}) DAG_insert_below(made->groups[0], rings[ring]);
             made->surface = ground;
             made->tolerance = 1e-4;
             install(std::move(made));
         }},
        {"MapCurves",
         [&] {
             auto made = std::make_unique<MapCurves>();
             list(*made, "ac");
             made->surface = ground;
             made->axisU = 0, made->axisV = 1;
             made->minU = made->minV = 0, made->maxU = 4, made->maxV = 1;
             install(std::move(made));
         }},
        {"Intersect",
         [&] {
             auto made = std::make_unique<Intersect>();
             made->first = make("pipes"), made->target = ground;
             made->tolerance = 1e-4;
             const double up[] = {0, 0, 1};
             for (const int ring : {0, 2}) {
                 const ZqOwned<zq_spline> foot(zq_bs_copy(DAG_get_zq_spline(rings[ring])));
                 rings[ring] = DAG_new_surface_node(zq_srf_extr_bs(foot.get(), up, 2, -1, 1), "pipe");
                 DAG_insert_below(made->first, rings[ring]);
                 moveTo(rings[ring], 1. + ring, 0.5);
             }
             install(std::move(made));
         }},
    };
    for (const auto& [name, drawBoth] : drawers) {
        SCOPED_TRACE(name);
        lay(false);
        drawBoth();
        cut("a");
        for (const double x : {1.5, 9., 2., 9., 8., 1.}) {
            edit([&] { moveTo(rings[0], x, 0.5); });
            EXPECT_EQ(holes(), x < 4 ? "a" : "") << x;
            undo(), redo();
            MSG_send_update();
            EXPECT_EQ(holes(), x < 4 ? "a" : "") << x << " again";
        }
    }
}

/// Who cuts out all that there is means what comes later, but for what somebody has left whole.
TEST_F(OwnWindows, AreMeantWhereTheyAreNew) {
    for (const bool wasThere : {false, true}) {
        lay(false);
        if (!wasThere) moveTo(rings[1], 9, 0.5);
        draw<Project>("ab");
        edit([&] { moveTo(rings[1], 9, 0.5); });
        cut("a");
        for (const double x : {2., 9., 2.}) {
            edit([&] { moveTo(rings[1], x, 0.5); });
            EXPECT_EQ(holes(), wasThere || x > 4 ? "a" : "ab") << wasThere << ", at " << x;
        }
    }
}

TEST_F(OwnWindows, StayWholeWhereACutOneGoesToTheNextPatch) {
    lay(true);
    draw<Project>("ab");
    cut("a");
    for (const double x : {0.5, 1., 1.5, 1., 3.5, 1.}) {
        edit([&] { moveTo(rings[0], x, 0.5); });
        EXPECT_EQ(holes(), "a") << x;
    }
}

TEST_F(OwnWindows, KeepTheirHolesWhateverTheListIs) {
    const struct {
        const char *cut, *first;
        std::vector<const char*> lists;
    } stories[] = {
        {"a", "ab", {"b", "ab", "b", "ba"}},
        {"ab", "abc", {"bc", "abc", "ac", "abc", "c", "bc", "cab"}},
        {"abc", "abc", {"cba", "b", "bca"}},
    };
    for (const bool isPatchwork : {false, true})
        for (const auto& [its, first, lists] : stories) {
            SCOPED_TRACE(testing::Message() << its << " of " << first << ", patchwork " << isPatchwork);
            lay(isPatchwork);
            Project& project = draw<Project>(first);
            cut(its);
            for (const std::string now : lists) {
                relist(project, now);
                std::string wanted;
                for (const char ring : std::string(its))
                    if (now.find(ring) != std::string::npos) wanted += ring;
                EXPECT_EQ(holes(), wanted) << now;
            }
        }
}

/// Also where it wasn't cut out itself.
TEST_F(OwnWindows, GoOnAsWhatTheyReplace) {
    for (const bool isPatchwork : {false, true})
        for (const int ring : {0, 1}) {
            SCOPED_TRACE(testing::Message() << ring << ", patchwork " << isPatchwork);
            lay(isPatchwork);
            Project& project = draw<Project>("abc");
            cut("ac");
            Dag_node* const copy = circle(kRadii[ring], 0);
            moveTo(copy, 1. + ring, 0.5);
            edit([&] {
                EXPECT_TRUE(
                    MO_cmd_replace(project.command(), CommandThing(on(rings[ring])), CommandThing(on(copy))));
                MSG_send_update();
            });
            EXPECT_EQ(holes(), "ac");
            edit([&] { moveTo(copy, 1.2 + ring, 0.5); });
            EXPECT_EQ(holes(), "ac");
        }
}

TEST_F(OwnWindows, KeepTheirHolesInFilesWhileOneIsAway) {
    for (const bool isPatchwork : {false, true}) {
        SCOPED_TRACE(isPatchwork);
        lay(isPatchwork);
        draw<Project>("ab");
        cut("a");
        edit([&] { moveTo(rings[0], 9, 0.5); });
        EXPECT_EQ(holes(), "");
        std::vector<Dag_node**> nodes = {&ground, &rings[0]};
        for (Dag_node*& square : squares) nodes.push_back(&square);
        std::vector<std::string> names;
        for (Dag_node** const node : nodes) names.emplace_back(DAG_get_name(*node));
        while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
            DAG_insert_beside(VO_getWorld(), first);  // files have no others
        VO_Universe* read = nullptr;
        commands_test::readBack(read);
        for (size_t i = 0; i < nodes.size(); ++i)
            ASSERT_TRUE(*nodes[i] = commands_test::findNamed(names[i])) << names[i];
        EXPECT_EQ(holes(), "");
        edit([&] { moveTo(rings[0], 1.5, 0.5); });
        EXPECT_EQ(holes(), "a");
        qxUndo::getInstalledManager()->clear();
        VO_freeUniverse(&read, false);
        VO_setUniverse(m_universe);
    }
}

}  // namespace
