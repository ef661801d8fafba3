/*
 * Sweeps profiles along one or two rails and checks points of the resulting surface against
 * numbers that follow from simple shapes. The tests install a Rail, some then change its curves or
 * settings and send an update, and read the surface, the status or `left`, which tells how well
 * the profiles and rails were met. Where two surfaces may have different parameters, they are
 * compared by nearest points instead of equal ones. Later tests take edges of surfaces as rails or
 * profiles and ask the sweep to run on smoothly or at an angle.
 */
#include "commands/surfaces/rail.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "../shapes/drawn_curves.h"
#include "application/change.h"
#include "commands/surfaces/skin.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/geometry.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

using RailCommand = WithCommands;

TEST_F(RailCommand, SweepsAlongItsRailsAndFollowsThem) {
    Dag_node* const profile = line({{{0, 0, 0}}, {{0, 5, 4}}, {{0, 10, 0}}});
    Dag_node* const left = line({{{0, 0, 0}}, {{40, 0, 0}}});
    Dag_node* const right = line({{{0, 10, 0}}, {{40, 10, 0}}});
    auto made = std::make_unique<Rail>();
    made->profiles = {on(profile)};
    made->rails = {on(left), on(right)};
    made->mode = SweepMode::Lengths;
    Rail& rail = install(std::move(made));
    ASSERT_TRUE(rail.surface);
    EXPECT_NEAR(at(rail.surface, 1, 1)[0], 40, 1e-9);
    EXPECT_NEAR(at(rail.surface, 1, 1)[1], 10, 1e-9);

    // Only this rail rises, so the profile's end at z = 0 no longer touches it. The command
    // reports that and keeps its last surface, whose corner is still at height 0 and not 3.
    lift(right, 3);
    EXPECT_NE(rail.command()->status, 0) << "the profile misses it";
    EXPECT_EQ(rail.message, 5);
    EXPECT_NEAR(at(rail.surface, 1, 1)[2], 0, 1e-9) << "the last surface stays";
    lift(right, 0);
    EXPECT_EQ(rail.command()->status, 0);

    // One rail, half of it, with the profile growing.
    auto alone = std::make_unique<Rail>();
    alone->profiles = {on(profile)};
    alone->rails = {on(left)};
    alone->isCut = true;
    alone->railUses = {{.from = 0, .to = 0.5}};
    alone->scale = 2;
    Rail& half = install(std::move(alone));
    // Half of a rail of 40 ends at x = 20. The scale reaches 2 there, which brings the profile's
    // end from y = 10 to 20.
    EXPECT_NEAR(at(half.surface, 1, 1)[0], 20, 1e-6);
    EXPECT_NEAR(at(half.surface, 1, 1)[1], 20, 1e-3);
    // Settings are kept per rail, and two of them don't fit a command that has one.
    EXPECT_FALSE(half.copySettings(rail)) << "another number of rails";
}

TEST_F(RailCommand, TwistsTheOtherWayWhereAllItsCurvesAreMirroredByThemselves) {
    Dag_node *const profile = line({{{0, 0, 0}}, {{0, 5, 4}}}), *const way =
                                                                    line({{{0, 0, 0}}, {{40, 0, 0}}});
    auto made = std::make_unique<Rail>();
    made->profiles = {on(profile)}, made->rails = {on(way)}, made->twist = 30;
    const Rail& rail = install(std::move(made));
    const auto before = at(rail.surface, 1, 1);
    DagTransform mirrored;
    mirrored.scale[1] = -1;
    // Both nodes are mirrored before the one update, so the sweep is made from two mirrored curves
    // and never from one of each kind.
    for (Dag_node* curve : {profile, way}) DAG_transform_set(curve, mirrored), MSG_send_dag_modified(curve);
    MSG_send_update();
    const auto now = at(rail.surface, 1, 1);
    // The mirror image of the old corner: y changes its sign, z stays. If the twist kept its
    // sense, the end at (-5, 4) would be turned to another place than the image of (5, 4).
    EXPECT_NEAR(now[1], -before[1], 1e-6);
    EXPECT_NEAR(now[2], before[2], 1e-6);
}

/// They stand still where they meet, as their last control points lie there twice.
TEST_F(RailCommand, RailsMeetInATipAtWhateverSpeed) {
    const auto rail = [](double x) {
        zq_spline* const its = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
        // All of these lie on one straight line from (x, 0) to (50, 90). The repeated last point
        // makes the derivative vanish at the tip, so a direction can't be read from it there.
        const double places[][2] = {{x, 0}, {(x + 50) / 2, 45}, {50, 90}, {50, 90}};
        for (int i = 0; i < 4; ++i) std::copy_n(places[i], 2, its->cv(i));
        return on(add(its));
    };
    auto made = std::make_unique<Rail>();
    made->profiles = {on(line({{{0, 0, 0}}, {{100, 0, 0}}}))}, made->rails = {rail(0), rail(100)};
    const Rail& tip = install(std::move(made));
    ASSERT_TRUE(tip.surface);
    for (int i = 0; i <= 20; ++i) {
        const auto left = at(tip.surface, i / 20., 0), right = at(tip.surface, i / 20., 1);
        // The left rail goes 50 across while it rises 90, so x = y * 5 / 9, and the right one
        // mirrors it from 100. This asks that the edges lie on the rails, not where on them a
        // parameter falls, as the speed changes along the way.
        EXPECT_NEAR(left[0], left[1] * 5 / 9, 1e-3) << i;
        EXPECT_NEAR(right[0], 100 - right[1] * 5 / 9, 1e-3) << i;
    }
}

/// The second rail makes a detour, so places of the same parameter are farther along it, or less far.
TEST_F(RailCommand, MakesTheSameOfUnlikeProfilesWhicheverRailComesFirst) {
    Dag_node *const rails[] = {line({{{0, 0, 0}}, {{50, 0, 0}}}),
                               line({{{0, 30, 0}}, {{5, 45, 0}}, {{50, 30, 0}}})},
                    *const flat = line({{{0, 0, 0}}, {{0, 30, 0}}}),
                    *const high = line({{{50, 0, 0}}, {{50, 15, 20}}, {{50, 30, 0}}});
    const zq_surface* made[2];
    for (const int first : {0, 1}) {
        auto rail = std::make_unique<Rail>();
        rail->profiles = {on(flat), on(high)};
        // The profiles keep their order while the rails are swapped, so a difference can come only
        // from which rail leads.
        rail->rails = {on(rails[first]), on(rails[1 - first])};
        rail->mode = SweepMode::Parameters;
        made[first] = DAG_get_zq_surface(install(std::move(rail)).surface);
    }
    const nurbs::SurfaceSearch search(made[0]);
    for (const double u : {0.1, 0.3, 0.45, 0.7, 0.9})
        for (const double v : {0.2, 0.5, 0.8}) {
            nurbs::SurfacePoint nearest;
            // Nearest points are compared because swapping the rails may turn or shift the
            // parameters of the surface without changing its shape.
            ASSERT_TRUE(search.closest(at(*made[1], u, v).data(), nearest));
            EXPECT_LT(nearest.distance, 0.01) << u << " " << v;
        }
}

/// Sections turn a little sooner than the rail beside its round corners. The sides of a frame stay flat all the same, and may be short.
TEST_F(RailCommand, KeepsFramesEvenWhoseSidesDifferInHeight) {
    constexpr double kHalf = 130, kWide = 39;
    for (const double corner : {26., 120.}) {
        auto made = std::make_unique<Rail>();
        for (int side = 0; side < 4; ++side) {
            // One profile stands at the middle of each side of the square, and x and y hold the
            // direction that points outwards there. Sides 0 and 2 are 39 high, 1 and 3 are 27, so
            // heights have to blend around the corners.
            const double x[] = {0, 1, 0, -1}, y[] = {-1, 0, 1, 0}, height = side % 2 ? 27 : 39;
            const auto at = [&](double out, double up) {
                return std::array{x[side] * (kHalf + out), y[side] * (kHalf + out), up};
            };
            made->profiles.emplace_back(on(line({at(0, 0), at(0, height), at(kWide, height), at(kWide, 0)})));
        }
        made->rails = {on(add(shapes_test::roundSquare(kHalf, corner, 0)))};
        const Rail& rail = install(std::move(made));
        EXPECT_EQ(rail.message, 0) << corner;
        // How far before the round part a section may begin to turn. With a corner of 26 the sides
        // are straight up to 104 from their middle, and 6.5 less than that, 97.5, is where the
        // check stops.
        const double turnsSooner = corner / 4;
        for (int i = 0; i <= 200; ++i) {
            const auto [x, y, z] = at(rail.surface, i / 200., 1);
            // On a side, the larger of the two coordinates is the distance outwards and the
            // smaller one the place along it. That serves the four sides alike. The profiles end
            // at kWide, so `out` should be 130 + 39 = 169.
            const double along = std::min(std::abs(x), std::abs(y)), out = std::max(std::abs(x), std::abs(y));
            if (along > kHalf - corner - turnsSooner) continue;
            EXPECT_NEAR(out, kHalf + kWide, 0.005) << corner << ": " << x << " " << y;
        }
    }
}

TEST_F(RailCommand, RunsOnIntoTheSurfaceBesideIt) {
    // A sloping sheet; a wall that starts on its edge bends into it.
    auto sheet = std::make_unique<Skin>();
    sheet->sections = {on(line({{{0, -20, -10}}, {{40, -20, -10}}})), on(line({{{0, 0, 0}}, {{40, 0, 0}}}))};
    sheet->isLinear = true;
    Dag_node* const ground = install(std::move(sheet)).surface;
    const zq_surface& flat = *DAG_get_zq_surface(ground);

    auto made = std::make_unique<Rail>();
    made->profiles = {on(line({{{0, 0, 0}}, {{0, 10, 4}}, {{0, 20, 0}}}))};
    made->rails = {MoContact(DagNodeInstance(ground), MO_CmdContact::AtV, flat.v.end())};
    made->mode = SweepMode::Parallel;
    made->railUses = {{.order = JointOrder::Curvature}};
    Rail& rail = install(std::move(made));
    ASSERT_TRUE(rail.surface);
    // One entry for the profile and then one for the rail. The rail's is reached, as the wall can
    // bend into the sheet, while the profile's has a gap, which is measured below.
    ASSERT_EQ(rail.left.size(), 2U);
    EXPECT_TRUE(rail.left[1].isReached);
    const zq_surface& wall = *DAG_get_zq_surface(rail.surface);
    for (const double u : {0.1, 0.5, 0.9}) {
        double normal[3];
        zq_eval_srf_n(u, wall.v.start(), &wall, normal);
        // The sheet climbs by 10 over 20 in y, so (0, 20, 10) lies in it and must be at a right
        // angle to the wall's normal. The quotient is the cosine between them, and 2e-3 allows
        // about a tenth of a degree.
        EXPECT_NEAR(std::abs(normal[1] * 20 + normal[2] * 10) / std::hypot(20, 10), 0, 2e-3);
    }
    // The profile leaves the sheet at another angle, and the wall's end can't stay on it.
    const nurbs::CurveSearch profile(DAG_get_zq_spline(rail.profiles[0]->node()));
    // The profile starts with a slope of 4 / 10 and the sheet has 10 / 20. The wall follows the
    // sheet, so its first section must part from the profile, and the gap that is told should be
    // within a tenth of the one measured here.
    double off = 0;
    for (int i = 0; i <= 100; ++i) {
        nurbs::CurvePoint nearest;
        ASSERT_TRUE(profile.closest(
            at(wall, wall.u.start(), std::lerp(wall.v.start(), wall.v.end(), i / 100.)).data(), nearest));
        off = std::max(off, nearest.distance);
    }
    EXPECT_GT(off, 0.1);
    EXPECT_NEAR(rail.left[0].gap, off, 0.1 * off);
    // What was asked stays asked.
    EXPECT_EQ(rail.railUses[0].order, JointOrder::Curvature);
}

/// A wall that stands on a slope's edge, and was swept from a profile that leaves it at one angle.
TEST_F(RailCommand, LeavesTheSurfaceBesideItAtAnAngle) {
    for (const bool isMirrored : {false, true}) {
        Dag_node* const ground = sheet({0, -20, 0}, {40, 0, 0}, {0, 20, 0});
        Dag_node* const bow = line({{{0, 0, 0}}, {{0, 10, 10}}, {{0, 20, 12}}});
        auto made = std::make_unique<Rail>();
        made->profiles = {on(bow)};
        made->rails = {MoContact(DagNodeInstance(ground), MO_CmdContact::AtV, 1)};
        made->mode = SweepMode::Parallel;
        // Measured takes the angle from the profile where it leaves the rail, and keeps it along
        // the way. The bow starts towards (0, 10, 10), which is 45 degrees.
        made->railUses = {{.order = JointOrder::Tangent, .angles = SweptCurve::Measured}};
        Rail& rail = install(std::move(made));
        if (isMirrored) {
            DagTransform mirrored = DAG_transform_get(ground);
            // The sheet lies in z = 0, so this moves none of its points but turns its upper side
            // down.
            mirrored.scale[2] = -1;
            DAG_transform_set(ground, mirrored);
            MSG_send_dag_modified(ground);
            MSG_send_update();
        }
        const auto risesAt = [&](double share) {
            const zq_surface& wall = *DAG_get_zq_surface(rail.surface);
            double P[4], u[4], v[4];
            // v leads away from the rail, so its slope over y at the start of v is the angle at
            // which the wall leaves the flat sheet.
            zq_eval2_1(std::lerp(wall.u.start(), wall.u.end(), share), wall.v.start(), &wall, P, u, v);
            return qxLinear::toDegrees(std::atan2(v[2], v[1]));
        };
        const double drawn = risesAt(0);
        EXPECT_GT(drawn, 40);
        EXPECT_NEAR(risesAt(1), drawn, 0.01);
        EXPECT_TRUE(rail.left[1].isReached);

        SweptCurve use = rail.railUses[0];
        use.angles = SweptCurve::Given, use.startAngle = 20, use.endAngle = 60;
        change(&rail, &Rail::railUses, std::vector{use});
        MSG_send_update();
        // Given angles are counted from the sheet's upper side, so the wall goes down once the
        // sheet is mirrored. They change evenly along the rail: halfway between 20 and 60 it is
        // 40, or -40. A measured angle follows the profile and keeps its sign.
        const double up = isMirrored ? -1 : 1;
        for (const double share : {0., 0.5, 1.}) EXPECT_NEAR(risesAt(share), up * (20 + 40 * share), 0.05);
        EXPECT_TRUE(rail.left[1].isReached);
    }
}

/// A degree more, knots that nothing needs, or many that a fit has left describe the same rails.
TEST_F(RailCommand, RunsOnAlikeHoweverItsRailsAreDescribed) {
    // Two panels that face each other, with a gap from y = 0 to y = 40 that climbs from z = 0 to
    // 20. Their facing edges serve as profiles, and the rails cross the gap.
    Dag_node* const panels[] = {sheet({-50, -40, 0}, {100, 0, 0}, {0, 40, 0}),
                                sheet({-50, 40, 20}, {100, 0, 0}, {0, 40, 10})};
    const auto raise = [](zq_spline* rail) { zq_set_deg_bs(rail, 5); };
    const auto addKnots = [](zq_spline* rail) {
        for (const double t : {0.1, 0.37, 0.9}) zq_bs_add_kn(t, 1, rail);
    };
    // The 19 new knots leave the curve as it is, then the control points go up and down by 1e-4.
    // The first two and last two stay, and with them the ends and their tangents, but the
    // curvature there is disturbed.
    const auto fit = [](zq_spline* rail) {
        for (int i = 1; i < 20; ++i) zq_bs_add_kn(i / 20., 1, rail);
        for (int i = 2; i < rail->cvCount() - 2; ++i) rail->cv(i)[2] += i % 2 ? 1e-4 : -1e-4;
    };
    const struct {
        const char* name;
        std::function<void(zq_spline*)> describe;
    } cases[] = {{"a higher degree", raise}, {"more knots", addKnots}, {"many spans", fit}};
    const auto made = [&](double bulge, JointOrder order, const std::function<void(zq_spline*)>& describe) {
        auto rail = std::make_unique<Rail>();
        rail->profiles = {MoContact(DagNodeInstance(panels[0]), MO_CmdContact::AtV, 1),
                          MoContact(DagNodeInstance(panels[1]), MO_CmdContact::AtV, 0)};
        for (const double x : {-50, 50}) {
            zq_spline* const curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
            for (int i = 0; i < 4; ++i) {
                // The points are evenly spaced from (x, 0, 0) to (x, 40, 20), which makes a
                // straight rail without a bulge. The bulge lifts the two in the middle, as i % 3
                // is 0 at both ends.
                const double share = i / 3., point[] = {x, 40 * share, 20 * share + (i % 3 ? bulge : 0)};
                std::copy_n(point, 3, curve->cv(i));
            }
            if (describe) describe(curve);
            rail->rails.emplace_back(on(add(curve)));
        }
        rail->profileUses = {{.order = order}, {.order = order}};
        const Rail& its = install(std::move(rail));
        // Both profiles and both rails have to be met however the rails are described, or the
        // comparison below would be one of surfaces that gave up something.
        for (const Rail::Left& left : its.left) EXPECT_TRUE(left.isReached);
        return its.surface;
    };
    for (const double bulge : {0., 4.})
        for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature}) {
            // An empty function leaves the rails as they were built, and this surface is what the
            // other three are held against.
            const zq_surface& plain = *DAG_get_zq_surface(made(bulge, order, {}));
            const nurbs::SurfaceSearch search(&plain);
            for (const auto& [name, describe] : cases) {
                const zq_surface& other = *DAG_get_zq_surface(made(bulge, order, describe));
                double off = 0;
                for (int i = 1; i < 40; ++i) {
                    nurbs::SurfacePoint nearest;
                    ASSERT_TRUE(search.closest(at(other, i / 40., 0.3).data(), nearest));
                    off = std::max(off, nearest.distance);
                }
                EXPECT_LT(off, 0.05) << name << ", " << bulge << ", order " << int(order);
            }
        }
}

}  // namespace
