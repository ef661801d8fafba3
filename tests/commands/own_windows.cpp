// Windows that one command has drawn: what becomes of one is nothing to the others.
#include <functional>

#include "commands/commands.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/map_curves.h"
#include "commands/surfaces/project.h"
#include "commands/trim/trim_patchwork.h"
#include "commands/trim/trim_surface.h"
#include "edited_inputs.h"
#include "geometry/trims/stages.h"
#include "nurbs/curves/curves.h"
#include "patchwork_sheet.h"

using namespace scene_test;

namespace {

/// Rings a, b and c over a ground of 4 by 1, which may be a patchwork of squares: then they lie on its joints.
struct OwnWindows : PatchworkTrims {
    // Chosen so that holes() can tell sets of rings apart by area: even the closest two, a with b
    // and c alone, take 0.102 and 0.126.
    static constexpr double kRadii[] = {0.1, 0.15, 0.2};

    // Starts a fresh scene, so nodes and commands kept from before the call are no longer valid.
    // Rings go to x 1, 2 and 3, which are the joints of the patchwork, so two squares share each
    // ring there.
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
            // The pick lies 0.01 off the ring's middle, well within the smallest radius but beside
            // the joint instead of on it. The single sheet takes parameters: ring b has x 2.01 and
            // thus u 0.5025.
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
        // Tries the eight sets of rings, one bit for each ring, and names the first whose discs
        // add up to what is missing from 4. For a and c that is 0.031 + 0.126 = 0.157. Two sets
        // differ by at least 0.023, far above the 0.002 allowed, so no two can fit at once.
        for (unsigned set = 0; set < 8; ++set) {
            std::string names;
            double size = 0;
            for (size_t i = 0; i < 3; ++i)
                if (set >> i & 1) names += char('a' + i), size += M_PI * kRadii[i] * kRadii[i];
            if (std::abs(4 - area() - size) < 2e-3) return names;
        }
        // No set fits, for instance when half a ring is cut. The text equals no list of letters,
        // so the comparison fails and shows the area.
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
             // The mapped frame is as large as the sheet, 4 by 1, so a ring lands where it stands
             // and the same picks and areas hold.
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
                 // The pipe takes the ring's slot in rings, so the loop below moves the pipe. Its
                 // outline comes from the bare spline, hence it has to be put in place again.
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
        // At 8 and 9 ring a lies beside the ground, which ends at 4. Its hole has to close without
        // c being cut in its stead, and to open again when a returns.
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
        // In both runs b is away when a is cut, so the scenes look alike at that moment and differ
        // in their history. With wasThere, b lay on the ground when the command was drawn and was
        // not cut, so it stays whole on its return. Otherwise it is new there, and is cut like a.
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
    // From the joint at 1 the ring goes wholly into the first square, then into the second, and
    // later to the fourth, which held no ring before. The second square also has half of b, which
    // must not be taken for a.
    for (const double x : {0.5, 1., 1.5, 1., 3.5, 1.}) {
        edit([&] { moveTo(rings[0], x, 0.5); });
        EXPECT_EQ(holes(), "a") << x;
    }
}

TEST_F(OwnWindows, KeepTheirHolesWhateverTheListIs) {
    // Rings that are cut, rings the command starts with, and the lists it then gets one after
    // another. In the second story c is never cut, so the list c leaves no hole, and bc after it
    // brings back that of b.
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
                // Wanted are the cut rings that are listed now, in alphabetical order as holes()
                // names them: with ab cut and cab listed, that is ab.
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
            // Same radius and place, so the exchange itself must not change the area. The copy of
            // ring 0 takes over a hole, that of ring 1 has to stay whole.
            Dag_node* const copy = circle(kRadii[ring], 0);
            moveTo(copy, 1. + ring, 0.5);
            edit([&] {
                EXPECT_TRUE(
                    MO_cmd_replace(project.command(), CommandThing(on(rings[ring])), CommandThing(on(copy))));
                MSG_send_update();
            });
            EXPECT_EQ(holes(), "ac");
            // This takes either copy clear of its joint, so on the patchwork it now lies in one
            // square instead of two.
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
        // Addresses of the fixture's own fields, which are later pointed at the nodes of the same
        // names in what was read, so that the moves and checks below act on those.
        std::vector<Dag_node**> nodes = {&ground, &rings[0]};
        for (Dag_node*& square : squares) nodes.push_back(&square);
        std::vector<std::string> names;
        for (Dag_node** const node : nodes) names.emplace_back(DAG_get_name(*node));
        while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
            DAG_insert_beside(VO_getWorld(), first);  // files have no others
        VO_Universe* read = nullptr;
        commands_test::readBack(read);
        // The assignment is meant: it redirects the field, and the test stops if no node has that
        // name.
        for (size_t i = 0; i < nodes.size(); ++i)
            ASSERT_TRUE(*nodes[i] = commands_test::findNamed(names[i])) << names[i];
        EXPECT_EQ(holes(), "");
        edit([&] { moveTo(rings[0], 1.5, 0.5); });
        EXPECT_EQ(holes(), "a");
        // The last move was recorded on the universe read back, so the undo steps go before it is
        // freed. The fixture's own is then set again for the next lay() to tear down.
        qxUndo::getInstalledManager()->clear();
        VO_freeUniverse(&read, false);
        VO_setUniverse(m_universe);
    }
}

/// Three squares: one plate, plates of a group that lie apart or edge to edge, or a patchwork. A window in one curve or several, or a pipe.
struct WindowsOnPlates : PatchworkTrims {
    enum class Ground { One, Apart, EdgeToEdge, Patchwork };
    // A window measures 0.4 by 0.4, an area of 0.16. The gap is wider than that, so no window
    // touches two plates that lie apart.
    static constexpr double kHalf = 0.2, kGap = 0.5;

    void lay(Ground kind) {
        TearDown(), SetUp();
        squares.clear();
        // Set before plates are laid, as placeOf() reads it.
        its = kind;
        if (kind == Ground::One) {
            squares.push_back(sheet({0, 0, 0}, {3, 0, 0}, {0, 1, 0}));
            ground = squares[0];
        } else if (kind == Ground::Patchwork) {
            makeSheet(3, 1);
            ground = whole;
        } else {
            ground = make("plates");
            for (int i = 0; i < 3; ++i) {
                squares.push_back(sheet({placeOf(i), 0, 0}, {1, 0, 0}, {0, 1, 0}));
                DAG_insert_below(ground, squares.back());
            }
        }
    }
    // Left border of a square: 0, 1.5 and 3 for plates that lie apart, otherwise 0, 1 and 2, also
    // within the single plate.
    double placeOf(int square) const { return square * (its == Ground::Apart ? 1 + kGap : 1); }

    static std::vector<Dag_node*> box(int pieces) {
        constexpr double k = kHalf;
        if (pieces == 1) return {line({{-k, -k, 0}, {k, -k, 0}, {k, k, 0}, {-k, k, 0}, {-k, -k, 0}})};
        // Both halves run from the upper left corner to the lower right, so one has to be turned
        // round to make a ring. Of the four pieces below, the right side runs against the other
        // three.
        if (pieces == 2)
            return {line({{-k, k, 0}, {-k, -k, 0}, {k, -k, 0}}), line({{-k, k, 0}, {k, k, 0}, {k, -k, 0}})};
        return {line({{-k, -k, 0}, {k, -k, 0}}), line({{k, k, 0}, {k, -k, 0}}), line({{k, k, 0}, {-k, k, 0}}),
                line({{-k, k, 0}, {-k, -k, 0}})};
    }
    static void put(const std::vector<Dag_node*>& window, double x) {
        for (Dag_node* piece : window) moveTo(piece, x, 0.5);
    }
    MO_Command* throwOnto(const std::vector<Dag_node*>& curves) {
        auto made = std::make_unique<Project>();
        for (Dag_node* curve : curves) made->curves.emplace_back(on(curve));
        made->surface = ground;
        made->tolerance = 1e-4;
        return install(std::move(made)).command();
    }
    /// All that these places lie in at once.
    void cut(const std::vector<double>& places) {
        PatchworkPicks picks;
        for (const double x : places) picks.push_back({x, 0.51, 0});
        edit([&] {
            if (ground == whole && whole) {
                EXPECT_TRUE(MO_msf_trim_command_create(whole, TrimSide::Discard, picks));
            } else {
                // Each square takes the places strictly between its own borders. Edge to edge, 1.5
                // gives u 1.5, 0.5 and -0.5, so the second square alone is trimmed; on the single
                // plate it is 1.5 / 3 = 0.5.
                for (size_t i = 0; i < squares.size(); ++i) {
                    std::vector<std::pair<double, double>> uv;
                    const double width = its == Ground::One ? 3 : 1;
                    for (const double x : places)
                        if (const double u = (x - placeOf(int(i))) / width; u > 0 && u < 1)
                            uv.emplace_back(u, 0.51);
                    EXPECT_TRUE(uv.empty() || mo_trim_node_with_picks(squares[i], TrimSide::Discard, uv));
                }
            }
            MSG_send_update();
        });
    }

    Ground its = Ground::One;
    Dag_node* ground = nullptr;
};

TEST_F(WindowsOnPlates, HaveTheirHolesWhereverTheyAre) {
    constexpr double kHole = 4 * kHalf * kHalf;
    for (const Ground kind : {Ground::One, Ground::Apart, Ground::EdgeToEdge, Ground::Patchwork})
        for (const int pieces : {0, 1, 2, 4}) {
            SCOPED_TRACE(testing::Message() << "ground " << int(kind) << ", pieces " << pieces);
            lay(kind);
            std::vector<Dag_node*> window;
            if (pieces > 0) {
                window = box(pieces);
                put(window, placeOf(0) + 0.5);
                throwOnto(window);
            } else {
                // No pieces stands for a pipe. Its outline is the box in one piece, so the same
                // areas are expected as for curves.
                const double up[] = {0, 0, 1};
                window = {
                    DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(box(1)[0]), up, 2, -1, 1), "pipe")};
                DAG_insert_below(VO_getWorld(), window[0]);
                put(window, placeOf(0) + 0.5);
                auto made = std::make_unique<Intersect>();
                made->first = window[0], made->target = ground;
                install(std::move(made));
            }
            cut({placeOf(0) + 0.5});
            // Adds up how much of the window lies over squares. Along y it runs from 0.3 to 0.7
            // and is always inside, so the overlaps in x decide. At placeOf(2) + 0.1 they are 0.1
            // + 0.3 edge to edge, an area of 0.16, but 0.3 with plates apart, an area of 0.12.
            const auto areaBeside = [&](double x) {  // of what lies beside all squares
                double covered = 0;
                for (size_t i = 0; i < 3; ++i)
                    covered += std::max(
                        0., std::min(x + kHalf, placeOf(int(i)) + 1) - std::max(x - kHalf, placeOf(int(i))));
                return covered * 2 * kHalf;
            };
            EXPECT_NEAR(area(), 3 - kHole, 1e-4);
            for (const double x : {placeOf(1) + 0.5, placeOf(2) + 0.4, placeOf(2) + 0.1, placeOf(0) + 0.9,
                                   placeOf(1) + 0.9, placeOf(0) + 0.5}) {
                edit([&] { put(window, x); });
                EXPECT_NEAR(area(), 3 - areaBeside(x), 1e-4) << x;
                undo(), redo();
                MSG_send_update();
                EXPECT_NEAR(area(), 3 - areaBeside(x), 1e-4) << x << " again";
            }
        }
}

/// Sides come to lie on borders and joints. What was left whole beside a joint stays so.
TEST_F(WindowsOnPlates, KnowTheirSidesOnBordersAndJoints) {
    struct Row {
        const char* name;
        Ground ground;
        std::vector<std::pair<double, double>> places;
        bool isSpared;  ///< by whoever cuts the first square
    };
    // With half a side being 0.2, a window at 0.2, 0.2 has two sides on borders, one at x 0.8 has
    // its right side on the joint at 1, and one at x 1 is halved by that joint.
    const Row rows[] = {
        {"corners", Ground::One, {{0.2, 0.2}, {2.8, 0.8}, {0.2, 0.8}, {1.5, 0.5}, {0.2, 0.2}}, false},
        {"a joint", Ground::EdgeToEdge, {{0.8, 0.5}, {1.2, 0.8}, {1, 0.5}, {2, 0.2}, {0.9, 0.8}}, false},
        {"one half", Ground::EdgeToEdge, {{1, 0.5}, {0.5, 0.5}, {1, 0.5}, {1.1, 0.2}, {0.9, 0.5}}, true},
    };
    for (const Row& row : rows)
        for (const int pieces : {1, 4})
            for (const bool oneByOne : {false, true}) {
                if (oneByOne && (pieces == 1 || row.isSpared)) continue;
                SCOPED_TRACE(testing::Message()
                             << row.name << ", pieces " << pieces << (oneByOne ? " one by one" : ""));
                lay(row.ground);
                const std::vector<Dag_node*> window = box(pieces);
                const auto putAll = [&](double x, double y) {
                    for (Dag_node* piece : window) {
                        DagTransform transform = DAG_transform_get(piece);
                        transform.translation[0] = x, transform.translation[1] = y;
                        DAG_transform_set(piece, transform);
                        MSG_send_dag_modified(piece);
                        // Updating after each piece shows the command a window whose sides don't
                        // meet for a while. Once the last side has arrived, the hole has to be
                        // back.
                        if (oneByOne) MSG_send_update();
                    }
                    MSG_send_update();
                };
                const auto& [firstX, firstY] = row.places[0];
                putAll(firstX, firstY);
                throwOnto(window);
                // Taken 0.1 to the left of the middle, so that a window centred on the joint is
                // still picked within the first square.
                const std::pair<double, double> inside[] = {
                    {(firstX - 0.1) / (row.ground == Ground::One ? 3 : 1), firstY}};
                edit([&] { EXPECT_TRUE(mo_trim_node_with_picks(squares[0], TrimSide::Discard, inside)); });
                for (const auto& place : row.places) {
                    const auto& [x, y] = place;
                    // Addresses are compared, not values: the corners end where they began, at
                    // 0.2, 0.2, and still have to move there.
                    if (&place != &row.places[0]) edit([&] { putAll(place.first, place.second); });
                    // With the second plate spared, what is missing lies left of the joint: 0.2 of
                    // the width at x 1, an area of 0.08, and 0.1 at x 1.1, an area of 0.04.
                    const double lost = row.isSpared ? std::min(x + kHalf, 1.) - (x - kHalf) : 2 * kHalf;
                    EXPECT_NEAR(area(), 3 - lost * 2 * kHalf, 1e-4) << x << " " << y;
                    for (const Dag_node* square : squares) {
                        const MO_Command* const trim = MO_trim_cmd_find(square);
                        EXPECT_EQ(trim ? trim->status : 0, 0) << x << " " << y;
                    }
                }
            }
}

/// Four curves end at one place then.
TEST_F(WindowsOnPlates, AreWindowsOfTheirOwnWhereCornersMeet) {
    lay(Ground::One);
    const std::vector<Dag_node*> window = box(4), smaller = box(4);
    for (Dag_node* piece : smaller) {
        DagTransform half = DAG_transform_get(piece);
        half.scale[0] = half.scale[1] = 0.5;
        DAG_transform_set(piece, half);
    }
    put(window, 1.5), put(smaller, 0.5);
    std::vector<Dag_node*> all = window;
    all.insert(all.end(), smaller.begin(), smaller.end());
    throwOnto(all);
    cut({0.5, 1.5});
    // The large window spans 1.3 to 1.7 and 0.3 to 0.7, and the small one reaches 0.1 from its
    // middle. At 1.2, 0.2 they share the corner 1.3, 0.3. Areas of 0.16 and 0.04 make 1.25 holes.
    for (const double x : {1.2, 1.8})
        for (const double y : {0.2, 0.8}) {
            edit([&] {
                for (Dag_node* piece : smaller) moveTo(piece, x, y);
            });
            EXPECT_NEAR(area(), 3 - 1.25 * 4 * kHalf * kHalf, 1e-4) << x << " " << y;
        }
}

/// Only where nobody has left one whole.
TEST_F(WindowsOnPlates, AreCutOutAtOnceWhereAllOthersAre) {
    constexpr double kHole = 4 * kHalf * kHalf;
    for (const Ground kind : {Ground::One, Ground::Apart, Ground::EdgeToEdge, Ground::Patchwork})
        for (const bool areAllCut : {true, false}) {
            SCOPED_TRACE(testing::Message() << "ground " << int(kind) << ", all cut " << areAllCut);
            lay(kind);
            std::vector<Dag_node*> windows;
            // Two windows lie side by side in the first square and the third in the next one.
            // Except on the single plate, it thus has to be cut in a square that had no hole so
            // far.
            for (const double x : {placeOf(0) + 0.25, placeOf(0) + 0.75, placeOf(1) + 0.5}) {
                windows.push_back(box(1)[0]);
                put({windows.back()}, x);
            }
            MO_Command* const project = throwOnto({windows[0], windows[1]});
            cut({placeOf(0) + 0.25});
            if (areAllCut) cut({placeOf(0) + 0.75});
            edit([&] {
                MO_cmd_edit(project, [&](BaseCommand& object) {
                    static_cast<Project&>(object).curves.emplace_back(on(windows[2]));
                    return true;
                });
                MSG_send_update();
            });
            EXPECT_NEAR(area(), 3 - (areAllCut ? 3 : 1) * kHole, 1e-4);
        }
}

TEST_F(WindowsOnPlates, GoWithPipesThatLeaveTheirGroup) {
    constexpr double kHole = 4 * kHalf * kHalf;
    for (const Ground kind : {Ground::One, Ground::Apart, Ground::EdgeToEdge, Ground::Patchwork}) {
        SCOPED_TRACE(int(kind));
        lay(kind);
        auto made = std::make_unique<Intersect>();
        made->first = make("pipes"), made->target = ground;
        std::vector<Dag_node*> pipes;
        for (const int square : {0, 1}) {
            const double up[] = {0, 0, 1};
            pipes.push_back(
                DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(box(1)[0]), up, 2, -1, 1), "pipe"));
            DAG_insert_below(made->first, pipes.back());
            moveTo(pipes.back(), placeOf(square) + 0.5, 0.5);
        }
        // Kept before the command is handed over, as made is empty afterwards.
        Dag_node* const group = made->first;
        MO_Command* const command = install(std::move(made)).command();
        cut({placeOf(0) + 0.5, placeOf(1) + 0.5});
        for (const int holes : {1, 2, 1}) {
            edit([&] {
                // The second pipe goes out to the world, back into the group and out again, and
                // its hole has to close, open and close with it.
                DAG_insert_below(holes == 1 ? VO_getWorld() : group, pipes[1]);
                command->touch();
                MSG_send_update();
            });
            EXPECT_NEAR(area(), 3 - holes * kHole, 1e-4);
        }
    }
}

/// Its hole closes then. What was kept within one stays, as nothing would be left.
TEST_F(WindowsOnPlates, MayLieBesideAll) {
    constexpr double kHole = 4 * kHalf * kHalf;
    for (const Ground kind : {Ground::One, Ground::Patchwork}) {
        lay(kind);
        const std::vector<Dag_node*> first = box(1), other = box(1);
        put(first, 0.5), put(other, 1.5);
        const MO_Command* const drawer = throwOnto(first);
        throwOnto(other);
        cut({0.5, 1.5});
        for (const double x : {9., 2.5, 9., 0.5}) {
            edit([&] { put(first, x); });
            EXPECT_NEAR(area(), 3 - (x < 3 ? 2 : 1) * kHole, 1e-4) << int(kind) << " at " << x;
            // At 9 the command's curve misses the ground and its status must differ from 0, while
            // the hole of the other command stays open.
            EXPECT_EQ(drawer->status == 0, x < 3);
        }
    }
    lay(Ground::One);
    const std::vector<Dag_node*> window = box(1);
    put(window, 0.5);
    throwOnto(window);
    // Here the inside of the window is what remains, so the whole area is that of one hole, and it
    // has to be the same after either move.
    const std::pair<double, double> within[] = {{0.5 / 3, 0.5}};
    ASSERT_TRUE(mo_trim_node_with_picks(ground, TrimSide::Keep, within));
    for (const double x : {9., 2.5}) {
        edit([&] { put(window, x); });
        EXPECT_NEAR(area(), kHole, 1e-4) << x;
    }
}

}  // namespace
