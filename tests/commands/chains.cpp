// Tools that take chains of curves.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "../shapes/drawn_curves.h"
#include "application/change.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/curve_on_surface_approx.h"
#include "commands/construction/skin_tool.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/skin.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/records.h"
#include "shapes/chains/turned_alike.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

// Runs the tools that make skins, offsets and approximated curves from chains of contacts, and
// measures what comes out. Contacts are drawn curves or borders of surfaces; where a border is
// used, the result can also be asked to leave it with a given order of continuity. The tests
// install a command, then check its counts of surfaces, its reported gap, angle or deviation, and
// points sampled on the geometry itself. Where failure is expected or the outcome is read
// directly, the command is added, installed and executed step by step instead.
class ChainCommands : public WithCommands {
 protected:
    /// A sloping sheet, 40 by 20.
    static Dag_node* sheetOf(Dag_node* low, Dag_node* high) {
        // The sheet is itself the result of a command, not a fixed surface, so it follows when one
        // of its two curves is moved later. Its second parameter runs from the low curve to the
        // high one, on which edgeOf() relies.
        auto made = std::make_unique<Skin>();
        made->sections = {on(low), on(high)};
        made->isLinear = true;
        return install(std::move(made)).surface;
    }
};

// Gives the border at the start or end of the second parameter as a contact. For sheets from
// sheetOf() the end is the high curve; for extruded walls the start is the ring they were drawn
// from.
MoContact edgeOf(Dag_node* sheet, bool atEnd) {
    const zq_surface& s = *DAG_get_zq_surface(sheet);
    return MoContact(DagNodeInstance(sheet), MO_CmdContact::AtV, atEnd ? s.v.end() : s.v.start());
}

TEST_F(ChainCommands, SkinsComeApartAtCornersAndRunOnIntoSheets) {
    // Two pieces that meet at a corner make two surfaces.
    const auto pieces = [](double z) {
        return std::array{on(line({{{0, 0, z}}, {{10, 0, z}}})), on(line({{{10, 0, z}}, {{10, 10, z}}}))};
    };
    const auto low = pieces(0), high = pieces(5);
    auto made = std::make_unique<SkinTool>();
    // Each section is a chain of two lines with a corner at x = 10, and the skin is divided there.
    made->sections = {{{low[0], low[1]}}, {{high[0], high[1]}}};
    SkinTool& skin = install(std::move(made));
    EXPECT_EQ(skin.surfaces.size(), 2U);
    EXPECT_TRUE(skin.group);

    Dag_node* const sheet =
        sheetOf(line({{{0, -20, -10}}, {{40, -20, -10}}}), line({{{0, 0, 0}}, {{40, 0, 0}}}));
    auto smooth = std::make_unique<SkinTool>();
    // The sheet rises by 10 over 20, so it arrives in the direction (0, 2, 1). The first section
    // is its upper border, at which the skin must go on that way before it turns to the level line
    // at y = 20.
    smooth->sections = {edgeOf(sheet, true), on(line({{{0, 20, 0}}, {{40, 20, 0}}})),
                        on(line({{{0, 40, 4}}, {{40, 40, 4}}}))};
    smooth->atFirst = JointOrder::Tangent;
    SkinTool& bent = install(std::move(smooth));
    ASSERT_EQ(bent.surfaces.size(), 1U);
    EXPECT_LT(bent.angle, 2e-3);
    const zq_surface& s = *DAG_get_zq_surface(bent.surfaces[0]);
    double normal[3];
    zq_eval_srf_n((s.u.start() + s.u.end()) / 2, s.v.start(), &s, normal);
    // The skin's normal must be square to the direction of the sheet, (0, 2, 1) / √5. The absolute
    // value leaves open which way the normal points.
    EXPECT_NEAR(std::abs(2 * normal[1] + normal[2]) / std::sqrt(5), 0, 2e-3);

    auto alone = std::make_unique<SkinTool>();
    // One section has nothing to be joined to, which shows when the command is executed, not when
    // it is installed.
    alone->sections = {low[0]};
    MO_Command* command = MO_cmd_add(SkinTool::kNumber, std::move(alone));
    ASSERT_TRUE(MO_cmd_install(command));
    EXPECT_EQ(MO_cmd_execute(command), SkinTool::TooFewSections);
}

/// What a sheet asks of the first section changes nothing from the second one on.
TEST_F(ChainCommands, SkinsPassTheirSectionsHoweverTheyLeaveASheet) {
    Dag_node* const sheet =
        sheetOf(line({{{0, -20, -10}}, {{40, -20, -10}}}), line({{{0, 0, 0}}, {{40, 0, 0}}}));
    // Heights that go up and down at uneven distances, so that a skin which smooths its sections
    // would miss them.
    constexpr std::array<double, 3> kSections[] = {{0, 5, 4}, {0, 10, 1}, {0, 20, 3}, {0, 40, 2}};
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature, JointOrder::Change}) {
        auto made = std::make_unique<SkinTool>();
        made->sections = {edgeOf(sheet, true)};
        for (const auto& [x, y, z] : kSections)
            made->sections.emplace_back(on(line({{{x, y, z}}, {{x + 40, y, z}}})));
        made->atFirst = order;
        const SkinTool& skin = install(std::move(made));
        ASSERT_EQ(skin.surfaces.size(), 1U);
        EXPECT_LT(skin.angle, 2e-3);
        const zq_surface& s = *DAG_get_zq_surface(skin.surfaces[0]);
        for (const auto& [x, y, z] : kSections) {
            // A point a quarter of the way along the section. It is searched for on the surface,
            // so the test doesn't depend on the parameter at which the skin passes the section.
            const double place[] = {x + 10, y, z};
            double uv[2], off;
            int isOn;
            ASSERT_EQ(zq_pt_on_srf(&s, place, uv, &off, 1e-6, &isOn), 0);
            EXPECT_NEAR(off, 0, 1e-9) << "order " << int(order) << ", y " << y;
        }
    }
}

/// Two plates end before the corner in which they would meet: what closes the gap bends evenly, not beside the plates alone.
TEST_F(ChainCommands, SkinsBetweenTwoEdgesBendAllTheWay) {
    for (const double degrees : {60., 90., 120.})
        for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature})
            for (const bool isAtBoth : {true, false}) {
                SCOPED_TRACE(testing::Message() << degrees << ' ' << int(order) << ' ' << isAtBoth);
                // The direction of the leaning plate, seen from the corner at y = z = 0. Both
                // plates run from 50 to 10 away from it, so the skin starts where each has 10 left
                // to go.
                const double turn = degrees * M_PI / 180, y = std::cos(turn), z = std::sin(turn);
                const auto edge = [](double y, double z) { return line({{{0, y, z}}, {{40, y, z}}}); };
                Dag_node *const lying = sheetOf(edge(50, 0), edge(10, 0)), *const leaning =
                                                                               sheetOf(edge(50 * y, 50 * z),
                                                                                       edge(10 * y, 10 * z));
                auto made = std::make_unique<SkinTool>();
                made->sections = {edgeOf(lying, true), edgeOf(leaning, true)};
                // With the order at one end only, the other end just has to be met, and the bend
                // must still be even.
                made->atFirst = order, made->atLast = isAtBoth ? order : JointOrder::Position;
                const SkinTool& skin = install(std::move(made));
                ASSERT_EQ(skin.surfaces.size(), 1U);
                EXPECT_EQ(skin.command()->status, 0);
                const zq_surface& s = *DAG_get_zq_surface(skin.surfaces[0]);
                const double u = std::midpoint(s.u.start(), s.u.end());
                constexpr int kPlaces = 40;
                std::vector<Point> section;
                for (int i = 0; i <= kPlaces; ++i)
                    section.push_back(
                        nurbs::pointAt(s, u, std::lerp(s.v.start(), s.v.end(), double(i) / kPlaces)));
                // The straight distance across the gap, 14.1 for plates at a right angle. It
                // serves as the unit for the curvature below, which makes the limit the same for
                // all three angles.
                const double width = distance(section.front(), section.back());
                double most = 0;
                for (int i = 1; i < kPlaces; ++i) {
                    const auto before = section[i] - section[i - 1], behind = section[i + 1] - section[i];
                    // The sine of the turn between two steps, with a sign. From the lying plate to
                    // the leaning one the section turns towards negative x, so a positive value is
                    // a wiggle the other way.
                    const double bend = cross(before, behind)[0] / (before.length() * behind.length());
                    EXPECT_LE(bend, 1e-6) << i << " bends to one side";
                    // The turn per length times the width. At 90 degrees a plain arc has radius 10
                    // and gives 14.1 / 10 = 1.4 everywhere; a limit of 10 allows uneven bends, but
                    // none with a radius below a tenth of the width.
                    most = std::max(most, -bend / before.length() * width);
                }
                EXPECT_LT(most, 10) << "nowhere like an edge";
            }
}

/// The lines of such panels run obliquely over the edge, which is known as nearly as the cut was made.
TEST_F(ChainCommands, SkinsBetweenCutPanelsBendAsBetweenDrawnOnes) {
    const auto skinBetween = [](bool areCut) {
        // Makes a panel whose border lies at y, either drawn there or cut there. The way is the
        // offset from that border to the far side of the panel, so its sign says on which side the
        // panel lies.
        const auto edge = [&](double y, double slope, double way) {
            const auto across = [&](double start, double end) {
                return line({{{0, y + start, slope * start}}, {{100, y + end, slope * end}}});
            };
            Dag_node* const panel =
                sheetOf(across(way, way), areCut ? across(-0.1 * way, -0.3 * way) : across(0, 0));
            if (!areCut) return edgeOf(panel, true);
            auto cut = std::make_unique<Intersect>();
            // The cutting plane stands where the drawn panel would end, so both kinds offer the
            // same edge, one as a border and one as a curve of intersection.
            cut->first = sheet({-10, y, -10}, {120, 0, 0}, {0, 0, 20}), cut->target = panel;
            return MoContact(DagNodeInstance(panel), install(std::move(cut)).onTarget.at(0));
        };
        auto made = std::make_unique<SkinTool>();
        made->sections = {edge(0, 0, -50), edge(40, -1, 50)};
        made->atFirst = made->atLast = JointOrder::Tangent;
        return install(std::move(made)).surfaces.at(0).value;
    };
    const zq_surface &drawn = *DAG_get_zq_surface(skinBetween(false)),
                     &cut = *DAG_get_zq_surface(skinBetween(true));
    for (const double share : {0.25, 0.5, 0.75}) {
        nurbs::SurfacePoint nearest;
        // Halfway between the edges, where the skins are furthest from what holds them. The
        // nearest point is used since the two needn't have the same parameters.
        const auto place = nurbs::pointAt(drawn, std::lerp(drawn.u.start(), drawn.u.end(), share),
                                          std::midpoint(drawn.v.start(), drawn.v.end()));
        ASSERT_TRUE(nurbs::SurfaceSearch(&cut).closest(place.data(), nearest));
        EXPECT_LT(nearest.distance, 0.01) << share;
    }
}

/// As beside a panel that runs out.
TEST_F(ChainCommands, SkinsBetweenEdgesThatMeetInAPointTakeFewSpans) {
    // The second edge leaves the first at an angle of 20 degrees on the whole and is 364 away from
    // it at the far end.
    const double wide = 1000, aside = wide * std::tan(20 * M_PI / 180);
    Dag_node* const straight =
        sheetOf(line({{{0, -100, 0}}, {{wide, -100, 0}}}), line({{{0, 0, 0}}, {{wide, 0, 0}}}));
    const auto bent = [&](double y) {
        // With a y of 0 the curve begins at the very start of the straight edge, so the gap has no
        // width there. Its middle point is at 0.4 instead of half of the way aside, which gives it
        // its bend.
        return line({{{0, y, 0}}, {{wide / 2, y + 0.4 * aside, 0}}, {{wide, y + aside, 0}}});
    };
    Dag_node* const other = sheetOf(bent(100), bent(0));
    auto made = std::make_unique<SkinTool>();
    made->sections = {edgeOf(straight, true), edgeOf(other, true)};
    made->atFirst = made->atLast = JointOrder::Tangent;
    const SkinTool& skin = install(std::move(made));
    EXPECT_EQ(skin.command()->status, 0);
    // The limit holds for each part by itself, however many the skin is divided into.
    for (Dag_node* const part : skin.surfaces) EXPECT_LE(DAG_get_zq_surface(part)->u.spans, 10);
}

/// Wherever rings were begun, and whichever way round they were drawn.
TEST_F(ChainCommands, TubesThroughRingsHaveNoTwist) {
    const auto ring = [](double height, double from, double up) {
        const double centre[] = {0, 0, height}, normal[] = {0, 0, up},
                     start[] = {std::cos(from), std::sin(from), height};
        return on(add(zq_bs_carc_ang(centre, normal, 5, start, 0, 2 * M_PI)));
    };
    const MoContact square =
        on(line({{{-5, -5, 9}}, {{5, -5, 9}}, {{5, 5, 9}}, {{-5, 5, 9}}, {{-5, -5, 9}}}));
    // A round end leaves the tube in one piece, while the four corners of the square divide it
    // into four.
    for (const auto& [last, pieces] : {std::pair(ring(9, 2, -1), 1U), {square, 4U}}) {
        auto made = std::make_unique<SkinTool>();
        made->sections = {ring(0, 0, 1), ring(5, 1.5, 1), last};
        const SkinTool& skin = install(std::move(made));
        ASSERT_EQ(skin.surfaces.size(), pieces);
        for (Dag_node* surface : skin.surfaces) {
            const zq_surface& s = *DAG_get_zq_surface(surface);
            for (int i = 0; i <= 20; ++i)
                for (int j = 0; j <= 20; ++j) {
                    const auto p = at(s, std::lerp(s.u.start(), s.u.end(), i / 20.),
                                      std::lerp(s.v.start(), s.v.end(), j / 20.));
                    // A twist narrows the tube like a wrung cloth. If the first two rings were
                    // joined by straight lines from start to start, 1.5 radians apart, the middle
                    // would be only 5 cos(0.75) = 3.7 from the axis. The sides of the square are 5
                    // away at their nearest.
                    ASSERT_GT(std::hypot(p[0], p[1]), 4.6) << i << " " << j;
                }
        }
    }
}

/// What they lie between looks the same from several sides, and so do they.
TEST_F(ChainCommands, FunnelsAreAsRegularAsTheirRings) {
    const auto round = [](double size, double z) { return shapes_test::circle({0, 0, z}, size, {0, 0, 1}); };
    const auto square = [](double corner) {
        return [=](double size, double z) { return shapes_test::roundSquare(size, corner, z); };
    };
    const auto sharp = [](double size, double z) {
        // Begins in the middle of a side, so the start of the ring is not one of its corners.
        return shapes_test::polyline({{0, -size, z},
                                      {size, -size, z},
                                      {size, size, z},
                                      {-size, size, z},
                                      {-size, -size, z},
                                      {0, -size, z}});
    };
    /// As rectangles are drawn: from where a side ends in an arc.
    const auto begun = [](int joint, std::function<zq_spline*(double size, double z)> made) {
        return [=](double size, double z) {
            zq_spline* ring = made(size, z);
            std::vector<double> joints = ring->knots;
            // Knots can be repeated; one of each is kept, so that the index counts joints and not
            // knots.
            joints.erase(std::ranges::unique(joints).begin(), joints.end());
            MC_begin_at(*ring, joints[joint]);
            return ring;
        };
    };
    const struct {
        const char* name;
        std::function<zq_spline*(double size, double z)> low, high;
        double turn;  ///< about their axis, which changes nothing
        std::function<zq_spline*(double size, double z)> between = nullptr;
        // The number of surfaces expected, or 0 where it is left open. One means that no edge may
        // run down the funnel, four that just the corners divide it.
        size_t sides = 0;
    } cases[] = {
        {"two pipes", round, round, 0.3},
        {"a pipe and a square one", round, square(15), M_PI / 2},
        {"a pipe and one with tight corners", round, square(3), M_PI / 2},
        {"a pipe and a duct", round, sharp, M_PI / 2},
        {"two square ones", square(10), square(4), M_PI / 2, nullptr, 1},
        {"unlike ones, begun at joints", begun(1, square(25)), begun(5, square(6)), M_PI / 2, nullptr, 1},
        {"a square one begun at a joint, and a duct", begun(1, square(10)), sharp, M_PI / 2},
        {"pipes through a ring", round, round, 0.3, round, 1},
        {"square ones through one that begins at a joint", square(10), square(4), M_PI / 2,
         begun(3, square(7)), 1},
        {"unlike ones through a ring", begun(1, square(25)), begun(5, square(6)), M_PI / 2, round, 1},
        {"ducts through a sharp ring", sharp, begun(2, sharp), M_PI / 2, begun(1, sharp), 4},
        {"a duct and a pipe through a square", sharp, round, M_PI / 2, begun(1, square(10)), 4}};
    using enum JointOrder;
    for (const auto& [name, low, high, turn, between, sides] : cases)
        for (const auto& orders :
             {std::array{Tangent, Tangent}, {Tangent, Position}, {Position, Curvature}}) {
            SCOPED_TRACE(testing::Message() << name << ", orders " << int(orders[0]) << int(orders[1]));
            // The lower ring is larger and at z = 0, the upper one at z = 100. They are kept here
            // because the checks below sample them after the walls are made from them.
            const ZqOwned<zq_spline> rings[] = {ZqOwned<zq_spline>(low(50, 0)),
                                                ZqOwned<zq_spline>(high(30, 100))};
            auto made = std::make_unique<SkinTool>();
            for (const int i : {0, 1}) {
                // Sections count in the order in which they are added, so the middle ring must go
                // in after the first wall and before the last one.
                if (i && between) made->sections.emplace_back(on(add(between(35, 50))));
                // The walls lead away from the funnel, down from the lower ring and up from the
                // upper one. Their start is the ring itself.
                const double away[] = {0, 0, i ? 1. : -1.};
                Dag_node* const wall =
                    DAG_new_surface_node(zq_srf_extr_bs(rings[i].get(), away, 20, 0, 1), "wall");
                DAG_insert_below(VO_getWorld(), wall);
                made->sections.emplace_back(edgeOf(wall, false));
            }
            made->atFirst = orders[0], made->atLast = orders[1];
            const SkinTool& funnel = install(std::move(made));
            EXPECT_EQ(funnel.command()->status, 0);
            if (sides > 0) {
                EXPECT_EQ(funnel.surfaces.size(), sides) << "it has edges inside";
            }
            // Searches all parts, as it isn't known which of them a place lies on, and gives the
            // normal of the nearest one. If nothing is found the distance stays infinite and the
            // check fails.
            const auto nearest = [&](const qxLinear::Point& place, double* normal) {
                double least = HUGE_VAL;
                for (Dag_node* part : funnel.surfaces) {
                    nurbs::SurfacePoint found;
                    const zq_surface& s = *DAG_get_zq_surface(part);
                    if (!nurbs::SurfaceSearch(&s).closest(place.data(), found) || found.distance >= least)
                        continue;
                    least = found.distance;
                    if (normal) zq_eval_srf_n(found.u, found.v, &s, normal);
                }
                return least;
            };
            for (const int i : {0, 1})
                for (int k = 0; k < 50; ++k) {
                    // Half a step off, so that no sample falls on the start of the ring.
                    const double t = std::lerp(rings[i]->start(), rings[i]->end(), (k + 0.5) / 50);
                    double normal[3];
                    EXPECT_LT(nearest(nurbs::pointAt(*rings[i], t), normal), 2e-3);
                    // Where only the position was asked for, the funnel may meet the wall at an
                    // angle, so its normal says nothing.
                    if (orders[i] != Position) {
                        EXPECT_NEAR(normal[2], 0, 1e-3) << "the walls are upright";
                    }
                }
            for (Dag_node* part : funnel.surfaces)
                for (int k = 0; k < 50; ++k) {
                    const zq_surface& own = *DAG_get_zq_surface(part);
                    // The places take turns between 0.2, 0.5 and 0.8 of the height, away from the
                    // ends, where the rings themselves hold the shape.
                    const auto [x, y, z] =
                        at(own, std::lerp(own.u.start(), own.u.end(), (k + 0.5) / 50), 0.2 + 0.3 * (k % 3));
                    const double c = std::cos(turn), s = std::sin(turn);
                    // A place on the funnel, turned about the axis, must lie on the funnel again.
                    // The mirror image in x is checked next, which a slight twist would fail even
                    // if it passed the turn.
                    EXPECT_LT(nearest({c * x - s * y, s * x + c * y, z}, nullptr), 5e-3);
                    EXPECT_LT(nearest({-x, y, z}, nullptr), 5e-3);
                }
        }
}

/// Straight on between straight ducts, whichever way round the last one was drawn.
TEST_F(ChainCommands, SkinsThroughSharpRingsRunOnIntoDucts) {
    const auto ring = [](double z, bool isBackwards) {
        // The sign of x decides whether the ring goes first to the right or to the left, and
        // thereby its direction. The shape and the starting point stay the same.
        const double x = isBackwards ? -50 : 50;
        return ZqOwned<zq_spline>(shapes_test::polyline(
            {{0, -50, z}, {x, -50, z}, {x, 50, z}, {-x, 50, z}, {-x, -50, z}, {0, -50, z}}));
    };
    const auto duct = [](const ZqOwned<zq_spline>& rim, double up) {
        const double away[] = {0, 0, up};
        Dag_node* const wall = DAG_new_surface_node(zq_srf_extr_bs(rim.get(), away, 20, 0, 1), "wall");
        DAG_insert_below(VO_getWorld(), wall);
        return edgeOf(wall, false);
    };
    for (const bool isBackwards : {false, true}) {
        auto made = std::make_unique<SkinTool>();
        made->sections.emplace_back(duct(ring(0, false), -1));
        // The middle ring is released to the node that is made for it; the others are only needed
        // until their walls have been built.
        made->sections.emplace_back(on(add(ring(50, false).release())));
        made->sections.emplace_back(duct(ring(100, isBackwards), 1));
        made->atLast = JointOrder::Tangent;
        const SkinTool& skin = install(std::move(made));
        EXPECT_EQ(skin.surfaces.size(), 4U);
        // All three rings are equally large and above each other, so the skin is a straight duct
        // and has no reason to deviate from the walls at all.
        EXPECT_LT(skin.angle, 1e-6) << (isBackwards ? "backwards" : "forwards");
    }
}

/// In each corner, also in that where the rings begin, and however many pieces the middle one has.
TEST_F(ChainCommands, FunnelsThroughSharpRingsLeaveDuctsStraight) {
    const auto ring = [](double half, double z, bool isCut) {
        std::vector<qxLinear::Point> points{
            {-half, -half, z}, {half, -half, z}, {half, half, z}, {-half, half, z}, {-half, -half, z}};
        // Divides the first side by a point on it: the ring has five pieces, but still four
        // corners.
        if (isCut) points.insert(points.begin() + 1, {-half / 2, -half, z});
        return ZqOwned<zq_spline>(shapes_test::polyline(points));
    };
    const auto duct = [](const ZqOwned<zq_spline>& rim, double up) {
        const double away[] = {0, 0, up};
        Dag_node* const wall = DAG_new_surface_node(zq_srf_extr_bs(rim.get(), away, 20, 0, 1), "wall");
        DAG_insert_below(VO_getWorld(), wall);
        return edgeOf(wall, false);
    };
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature})
        for (const bool isCut : {false, true}) {
            auto made = std::make_unique<SkinTool>();
            made->sections.emplace_back(duct(ring(50, 0, false), -1));
            // Sizes of 50, 40 and 30 make a funnel that narrows between upright walls, so it has
            // to bend at both ends. With a cut, the first ring has four pieces and the other two
            // have five, and there must still be four surfaces.
            made->sections.emplace_back(on(add(ring(40, 50, isCut).release())));
            made->sections.emplace_back(duct(ring(30, 100, isCut), 1));
            made->atFirst = made->atLast = order;
            const SkinTool& skin = install(std::move(made));
            EXPECT_EQ(skin.surfaces.size(), 4U);
            EXPECT_LT(skin.gap, 1e-6);
            EXPECT_LT(skin.angle, 1e-3);
        }
}

/// A pole is a point, however its curve is rounded: skins end there in a tip.
TEST_F(ChainCommands, SkinsEndInPoles) {
    // Coordinates that aren't round, so the points along the pole needn't come out exactly equal.
    const double centre[] = {3.7, -12.1, 5.3}, up[] = {0, 0, 1}, above[] = {3.7, -12.1, 20},
                 start[] = {8.7, -12.1, 20};
    Dag_node* const ball = DAG_new_surface_node(zq_srf_sph(centre, 5), "ball");
    DAG_insert_below(VO_getWorld(), ball);
    // At the end of its second parameter the ball shrinks to a point at z = 5.3 + 5 = 10.3, so
    // this border has no length.
    const MoContact pole(DagNodeInstance(ball), MO_CmdContact::AtV, DAG_get_zq_surface(ball)->v.end());
    const auto skinOf = [&](const MoContact& other) -> SkinTool& {
        auto made = std::make_unique<SkinTool>();
        made->sections = {pole, other}, made->atFirst = JointOrder::Curvature;
        // Taken before the command is handed over. Moving the pointer leaves the object where it
        // is, so the reference stays good as long as the command exists.
        SkinTool& skin = *made;
        MO_Command* const command = MO_cmd_add(SkinTool::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        MO_cmd_execute(command);
        return skin;
    };
    const SkinTool& tip = skinOf(on(add(zq_bs_carc_ang(above, up, 5, start, 0, 2 * M_PI))));
    ASSERT_FALSE(tip.surfaces.empty());
    for (Dag_node* part : tip.surfaces)
        for (int i = 0; i <= 20; ++i) {
            const auto place = at(part, 0.3, i / 20.);
            // The ring has the same radius of 5 and stands straight above the pole, so the skin
            // has to stay within it all the way to the tip, in spite of the curvature asked for
            // there.
            EXPECT_LT(std::hypot(place[0] - 3.7, place[1] + 12.1), 5.01);
        }
    // From a point to the same point there is nothing to span.
    EXPECT_EQ(skinOf(pole).command()->status, SkinTool::NoSurface);
}

TEST_F(ChainCommands, OffsetsOnBothSidesFollowTheirChain) {
    Dag_node* const first = line({{{0, 0, 0}}, {{10, 0, 0}}});
    auto made = std::make_unique<CurveOffsetTool>();
    // Both lines form one chain, so each side has to give a single curve round the corner, not one
    // for each line.
    made->chains = {std::vector<Input<MoContact>>{on(first), on(line({{{10, 0, 0}}, {{10, 10, 0}}}))}};
    made->bothSides = true, made->distance = 2;
    CurveOffsetTool& offset = install(std::move(made));
    for (const int side : {0, 1}) ASSERT_EQ(offset.resultsOn(side).size(), 1U);
    const auto yAt = [&](int side) {
        double point[4];
        const zq_spline* curve = DAG_get_zq_spline(offset.resultsOn(side)[0]);
        zq_eval_bs_0(curve->start(), curve, point);
        return point[1];
    };
    // The chain begins at y = 0 and runs along x, so the offsets begin at 2 and -2. Their product
    // is the same whichever side comes first.
    EXPECT_NEAR(yAt(0) * yAt(1), -4, 1e-6) << "one on each side";

    Dag_node* const kept = offset.resultsOn(0)[0];
    change(&offset, &CurveOffsetTool::bothSides, false);
    MSG_send_update();
    // The node itself must survive, not just a curve like it, or whatever was built on it would
    // lose its input. The result on the other side goes away.
    EXPECT_EQ(offset.resultsOn(0), std::vector{kept});
    EXPECT_TRUE(offset.resultsOn(1).empty());

    // On a surface it stays there.
    Dag_node* const sheet =
        sheetOf(line({{{0, -20, -10}}, {{40, -20, -10}}}), line({{{0, 0, 0}}, {{40, 0, 0}}}));
    auto there = std::make_unique<CurveOffsetTool>();
    there->chains = {edgeOf(sheet, true)};
    there->distance = 5, there->bothSides = false;
    // The chain is the upper border of the sheet, which has surface on one side only; the flip
    // chooses the side. It is set after the chain has been assigned, as it belongs to it.
    there->chains[0].isFlipped = true;
    CurveOffsetTool& onSheet = install(std::move(there));
    // The result is a curve on the surface, so it is kept apart from the curves in space, of which
    // there are none.
    EXPECT_EQ(onSheet.chains[0].first.onSurface.size(), 1U);
    EXPECT_TRUE(onSheet.resultsOn(0).empty());
}

/// Few spans of a curve don't keep its offset from the tolerance, and what stays off is told.
TEST_F(ChainCommands, OffsetsHaveTheSpansTheyNeed) {
    const auto offsetOf = [](std::initializer_list<std::array<double, 3>> hull,
                             int status) -> CurveOffsetTool& {
        zq_spline* wave =
            zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, static_cast<int>(hull.size()) - 3, 0, ZQ_FORM_OPEN, 1);
        int k = 0;
        for (const auto& point : hull) std::copy_n(point.data(), 3, wave->cv(k++));
        auto made = std::make_unique<CurveOffsetTool>();
        made->chains = {std::vector<Input<MoContact>>{on(add(wave))}};
        made->distance = 4;
        made->chains[0].isFlipped = true;
        return install(std::move(made), status);
    };
    const CurveOffsetTool& gentle =
        offsetOf({{0, 0, 0}, {10, 10, 0}, {20, -10, 0}, {30, 10, 0}, {40, 0, 0}}, 0);
    // The offset may take more spans than the two of its curve, and must as long as it is out of
    // tolerance.
    EXPECT_LE(gentle.deviation, gentle.tolerance);
    const CurveOffsetTool& tight =
        offsetOf({{0, 0, 0}, {3, 20, 0}, {6, -20, 0}, {9, 20, 0}, {12, 0, 0}}, CurveOffsetTool::StaysOff);
    EXPECT_FALSE(tight.resultsOn(0).empty());
}

TEST_F(ChainCommands, CurvesInSpaceFollowThoseOnSurfaces) {
    Dag_node* const edge = line({{{0, 0, 0}}, {{40, 0, 0}}});
    Dag_node* const sheet = sheetOf(line({{{0, -20, -10}}, {{40, -20, -10}}}), edge);
    auto made = std::make_unique<CurveOnSurfaceApprox>();
    made->chain = {edgeOf(sheet, true)};
    CurveOnSurfaceApprox& approx = install(std::move(made));
    ASSERT_EQ(approx.curves.size(), 1U);
    // The change passes through two commands: the line moves the sheet, and the border of the
    // sheet moves the curve.
    lift(edge, 3);
    double point[4];
    const zq_spline* curve = DAG_get_zq_spline(approx.curves[0]);
    zq_eval_bs_0(curve->start(), curve, point);
    EXPECT_NEAR(point[2], 3, 1e-9);

    // What two spans can't follow comes as near as they do.
    const double centre[] = {0, 0, 0};
    Dag_node* const ball = DAG_new_surface_node(zq_srf_sph(centre, 10));
    DAG_insert_below(VO_getWorld(), ball);
    auto few = std::make_unique<CurveOnSurfaceApprox>();
    // A full circle round the ball, which two spans can't follow within the tolerance. The limit
    // on spans wins over the tolerance, so the curve exists and its deviation is reported.
    few->chain = {MoContact(DagNodeInstance(ball), MO_CmdContact::AtV, 0)};
    few->maxSpans = 2;
    const CurveOnSurfaceApprox& nearest = install(std::move(few), CurveOnSurfaceApprox::StaysOff);
    ASSERT_EQ(nearest.curves.size(), 1U);
    EXPECT_LE(DAG_get_zq_spline(nearest.curves[0])->spans, 2);
    EXPECT_GT(nearest.deviation, nearest.tolerance);

    auto nowhere = std::make_unique<CurveOnSurfaceApprox>();
    // A curve in space lies on no surface, so there is nothing to approximate.
    nowhere->chain = {on(edge)};
    MO_Command* command = MO_cmd_add(CurveOnSurfaceApprox::kNumber, std::move(nowhere));
    ASSERT_TRUE(MO_cmd_install(command));
    EXPECT_EQ(MO_cmd_execute(command), CurveOnSurfaceApprox::NoChain);
}

}  // namespace
