// Edges of whole bodies rounded: what is left of their faces, the fillets and the corners close to a body of the right volume.
#include "commands/fillets/round.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <set>

#include "commands/construction/arrays.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/deform/deform.h"
#include "commands/editors/feature_modifier.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/history.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/rebuild_surface.h"
#include "commands/surfaces/skin.h"
#include "commands/trim/absent.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_curves.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "nurbs/triangles/tessellate.h"
#include "patchwork_sheet.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/planar_face.h"
#include "shapes/sweeps/sweep.h"
#include "with_bodies.h"

using namespace scene_test;

namespace {

using std::numbers::pi;

/// How much a rounded rim takes from a body, or a foot adds to it, all along a smooth line round a convex shape. The body's sections shrink
/// (or grow) by how far the round is away there.
double along(double length, double radius) {
    return length * radius * radius * (1 - pi / 4);
}
double around(double radius) {
    return pi * radius * radius * radius * (5. / 3 - pi / 2);
}

class Rounds : public WithBodies {
 protected:
    static zq_spline* circleAt(double radius, double z) {
        const double centre[] = {0, 0, z}, up[] = {0, 0, 1}, x[] = {radius, 0, z};
        return zq_bs_carc_ang(centre, up, radius, x, 0, 2 * pi);
    }
    void knob(double radius, double height) {
        const double up[] = {0, 0, 1};
        face({}, {circleAt(radius, 0)}), face({}, {circleAt(radius, height)});
        show(zq_srf_extr_bs(ZqOwned<zq_spline>(circleAt(radius, 0)).get(), up, height, 0, height));
    }
    /// What lies in the tool goes from the wall.
    void cutOff(Dag_node* wall, Dag_node* tool, const qxLinear::Point& place) {
        auto meeting = std::make_unique<Intersect>();
        meeting->first = tool, meeting->target = wall, meeting->tolerance = 1e-3;
        install(std::move(meeting));
        const ZqOwned<zq_surface> its = MO_copy_world_surface(wall);
        double uv[2];
        ASSERT_EQ(zq_cls_pt_srf(its.get(), place.data(), uv), 1);
        const std::vector<std::pair<double, double>> picks{{uv[0], uv[1]}};
        ASSERT_TRUE(mo_trim_node_with_picks(wall, TrimSide::Discard, picks));
    }
};

TEST_F(Rounds, TakeTheRadiiOfOthersInTheirOrder) {
    Round from, to, preset, last;
    for (const double radius : {3., 5.}) from.addEdge({}, radius);
    for (int i = 0; i < 3; ++i) to.addEdge({}, 1);
    last.addEdge({}, 1);
    from.toggleExtension(1);
    ASSERT_TRUE(to.copySettings(from) && preset.copySettings(from) && last.copySettings(preset));
    for (const int i : {0, 1, 2}) {
        EXPECT_EQ(to.edges[i].radius.maxValue(), i == 0 ? 3 : 5);
        EXPECT_EQ(to.edges[i].isExtended, i == 1);
    }
    EXPECT_TRUE(last.edges[0].radius.samples.empty());
    EXPECT_EQ(last.radius.maxValue(), 5) << "by way of settings without edges";
}

/// Up to half their height, where nothing is left of walls and edges, and a cube becomes a ball.
TEST_F(Rounds, CloseAroundBoxesUpToFullOnes) {
    for (const auto& [x, y, z] : {Place{1000, 600, 400}, {100, 20, 20}, {20, 20, 20}}) {
        const auto wanted = [=](double r) {
            const double a = x - 2 * r, b = y - 2 * r, c = z - 2 * r;
            return a * b * c + 2 * r * (a * b + b * c + a * c) + pi * r * r * (a + b + c) +
                   4 * pi / 3 * r * r * r;
        };
        const Outline foot = rectangle(0, 0, x, y, 0);
        faces.clear(), edges.clear();
        prism(foot, z);
        rim(foot, z / 5), rim(lifted(foot, z), z / 5), uprights(foot, z, z / 5);
        EXPECT_NEAR(run(), wanted(z / 5), 2e-4 * wanted(z / 5));
        for (const double radius : {z / 2, z / 4, z / 2 - 0.01, z / 2 - 0.001}) {
            setRadius(radius);
            EXPECT_EQ(round->command()->status, 0);
            EXPECT_NEAR(volume(), wanted(radius), 2e-4 * wanted(radius)) << x << " " << radius;
        }
    }
    for (const Output<Dag_node*>& corner : round->corners)
        for (const double u : {0.2, 0.5, 0.8})
            for (const double v : {0.2, 0.5, 0.8}) {
                const auto [x, y, z] = at(corner, u, v);
                EXPECT_NEAR(std::hypot(x - 10, y - 10, z - 10), 10, 0.002);
            }
}
/// A knob's rim: nothing is left of its top, and a ball fills the cylinder.
TEST_F(Rounds, MakeDomes) {
    const double R = 10, h = 20;
    knob(R, h);
    edge(circleAt(R, h), R);
    const auto wanted = [=](double r) { return pi * R * R * h - along(2 * pi * R, r) + around(r); };
    EXPECT_NEAR(run(), wanted(R), 2);
    EXPECT_TRUE(DAG_is_trimmed_away(faces[1]));
    for (const double radius : {9.99, 5., 9.8, 10.}) {
        setRadius(radius);
        EXPECT_EQ(round->command()->status, 0);
        EXPECT_NEAR(volume(), wanted(radius), 2) << radius;
    }
    setRadius(10.5);
    EXPECT_EQ(round->command()->status, Round::HasNoRoom);
}
/// Lines that are drawn through points may turn off a little at their ends. Two halves are one rim all the same, and not one for each half.
TEST_F(Rounds, GoRoundARimOnceThatIsDrawnInHalves) {
    const double R = 10, h = 20;
    knob(R, h);
    for (const double from : {0., pi}) {
        const ZqOwned<zq_cpl> points(zq_bld_cpl(3));
        constexpr int kParts = 40;
        for (int i = 0; i <= kParts; ++i) {
            const double angle = from + pi * i / kParts, P[] = {R * std::cos(angle), R * std::sin(angle), h};
            zq_cpl_app_pt(points.get(), P);
        }
        const double side = from > 0 ? -1 : 1, aside[] = {0.04 * side, side, 0};
        edge(zq_bs_cub_intp_cpl(points.get(), aside), 2);
    }
    EXPECT_NEAR(run(), pi * R * R * h - along(2 * pi * R, 2) + around(2), 2);
    EXPECT_EQ(round->fillets.size(), 1u);
}
/// Whoever ends the history of a wall ends what has made it. The wall goes on ending where the round takes over.
TEST_F(Rounds, GoOnWhereWallsHaveNoHistoryAnyMore) {
    const Outline foot = rectangle(0, 0, 40, 30, 0);
    prism(foot, 20), uprights(foot, 20, 4);
    run();
    edit([&] {
        for (Dag_node* const wall : faces) MO_cmd_delete_history_of(wall, true);
    });
    setRadius(6);
    EXPECT_EQ(round->command()->status, 0);
    EXPECT_NEAR(volume(), (40 * 30 - (4 - pi) * 6 * 6) * 20, 0.5);
}
/// A bore in a cylinder's wall comes up to its rim, which is drawn in one piece or in two.
TEST_F(Rounds, TellThatABoreTakesTheRoomBesideARim) {
    const double up[] = {0, 0, 1}, foot[] = {0, 0, 0}, top[] = {0, 0, 100}, x[] = {30, 0, 100};
    const double from[] = {0, 0, 88}, to[] = {50, 0, 88};
    const auto arc = [&](double start, double end) { return zq_bs_carc_ang(top, up, 30, x, start, end); };
    for (const int pieces : {1, 2}) {
        faces.clear(), edges.clear();
        face({}, {arc(0, 2 * pi)});
        Dag_node* const wall = show(zq_srf_cyl(foot, top, 30));
        cutOff(wall, add(zq_srf_cyl(from, to, 10)), {30, 0.5, 88});
        for (int i = 0; i < pieces; ++i) edge(arc(i * 2 * pi / pieces, (i + 1) * 2 * pi / pieces), 3);
        run(Round::HasNoRoom);
    }
}
/// A pin that stands out of a wall, and touches its top edge, parts that.
TEST_F(Rounds, TellThatAPinTakesTheRoomBelowAnEdge) {
    const double from[] = {-20, 20, 10}, to[] = {20, 20, 10};
    prism(rectangle(0, 0, 100, 60, 0), 40);
    cutOff(faces[5], add(zq_srf_cyl(from, to, 30)), {0, 20, 10});
    edge({0, 0, 40}, {0, 20, 40}, 3), edge({0, 20, 40}, {0, 60, 40}, 3);
    run(Round::HasNoRoom);
}
/// The corner of a recess comes nearer to the rim than the fillet's line does. That goes over a narrow tip, and else there is no room.
TEST_F(Rounds, TellThatTheyLeaveABodyOpen) {
    const double R = 30, h = 30, up[] = {0, 0, 1};
    const Place corner{24, 15, 0}, ends[] = {{24, -18, 0}, {-std::sqrt(R * R - 15 * 15), 15, 0}};
    const auto arc = [&](double z) {
        const double centre[] = {0, 0, z}, start[] = {ends[0][0], ends[0][1], z};
        return zq_bs_carc_ang(centre, up, R, start, 0,
                              std::atan2(ends[1][1], ends[1][0]) - std::atan2(ends[0][1], ends[0][0]));
    };
    for (const double z : {0., h}) {
        const Outline recess = lifted({ends[1], corner, ends[0]}, z);
        face({}, {arc(z), lineBetween(recess[0], recess[1]), lineBetween(recess[1], recess[2])});
    }
    show(zq_srf_extr_bs(ZqOwned<zq_spline>(arc(0)).get(), up, h, 0, h));
    for (const Place& end : ends) show(zq_srf_pln(corner.data(), end.data(), lifted({corner}, h)[0].data()));
    edge(arc(h), 1);
    EXPECT_GT(run(), 0);
    for (const auto& [radius, status] : {std::pair{1.8, Round::LeavesBodyOpen}, {3., Round::HasNoRoom}}) {
        setRadius(radius);
        EXPECT_EQ(round->command()->status, status);
    }
}
/// Behind a rib the floor and the wall go on, and so would the wider fillet.
TEST_F(Rounds, EndAtRibs) {
    const Outline end{{0, 0, 0}, {0, 80, 0}, {0, 80, 60}, {0, 70, 60}, {0, 70, 10}, {0, 0, 10}};
    Outline other = end;
    for (Place& place : other) place[0] = 100;
    face({end}), face({other});
    for (const size_t i : {0, 1, 2, 5}) face({{end[i], end[(i + 1) % 6], other[(i + 1) % 6], other[i]}});
    const Outline foot{{45, 70, 10}, {45, 20, 10}, {55, 20, 10}, {55, 70, 10}}, top = lifted(foot, 30);
    face({{end[5], end[4], foot[0], foot[1], foot[2], foot[3], other[4], other[5]}});
    face({{end[4], foot[0], top[0], top[3], foot[3], other[4], other[3], end[3]}});
    for (const int i : {0, 1, 2}) face({{foot[i], foot[i + 1], top[i + 1], top[i]}});
    face({top});
    edge(end[4], foot[0], 3), edge(foot[0], top[0], 2);
    EXPECT_GT(run(), 0);
    setRadii({{8, 8}, {4, 4}});
    EXPECT_EQ(round->command()->status, 0);
    EXPECT_GT(volume(), 0);
}
/// The top of a bar with sharp edges: fillets end in points and lines there.
TEST_F(Rounds, MeetInARoof) {
    for (const double x : {20., 40.}) {
        const Outline foot = rectangle(0, 0, x, 20, 0);
        faces.clear(), edges.clear();
        prism(foot, 50);
        rim(lifted(foot, 50), 10);
        EXPECT_NEAR(run(), 1000 * x - along(2 * x + 40, 10) + 4 * around(10) / pi, 2);
    }
}

/// The tops of both towers are one surface. Fillets leave nothing of the narrower one.
TEST_F(Rounds, LeaveTheOtherPartsOfAFaceThatGoes) {
    const Outline front{{0, 0, 0},   {70, 0, 0},  {70, 0, 40}, {60, 0, 40},
                        {60, 0, 20}, {20, 0, 20}, {20, 0, 40}, {0, 0, 40}};
    Outline back = front;
    for (Place& place : back) place[1] = 30;
    const Outline tower = rectangle(60, 0, 70, 30, 40);
    face({front}), face({back}), face({rectangle(0, 0, 20, 30, 40), tower});
    for (size_t i = 0; i < front.size(); ++i)
        if (i != 2 && i != 6)
            show(zq_srf_pln(front[i].data(), front[(i + 1) % front.size()].data(), back[i].data()));
    rim(tower, 5);
    EXPECT_NEAR(run(), 60000 - along(80, 5) + 4 * around(5) / pi, 2);
}

/// At the inner corner of an L fillets meet beyond the ends of their walls. With that edge rounded, too, a ball rolls round it.
TEST_F(Rounds, TurnInnerCorners) {
    const Outline ell{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}};
    const double r = 5, area = 5000, length = 360;
    prism(ell, 40);
    rim(lifted(ell, 40), r);
    // Sections shrink as polygons do: each of the corners takes or leaves a square.
    EXPECT_NEAR(run(), 40 * area - along(length, r) + 4 * around(r) / pi, 10);
}
TEST_F(Rounds, RollRoundEdgesOfTheOtherKind) {
    const Outline ell{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}};
    const double r = 5, area = 5000 - 4 * r * r * (1 - pi / 4), length = 360 - 6 * r * (2 - pi / 2);
    prism(ell, 40);
    rim(ell, r), rim(lifted(ell, 40), r), uprights(ell, 40, r);
    EXPECT_NEAR(run(), 40 * area - 2 * along(length, r) + 2 * around(r), 10);
    EXPECT_EQ(round->fillets.size(), 16u);  // two of them turn the corner
    EXPECT_EQ(round->corners.size(), 10u);
}
/// At edges that stay sharp the wider fillet ends on the other one, and goes on to the wall beside that.
TEST_F(Rounds, MeetWithDifferentRadii) {
    const Outline ell{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}};
    const double h = 40, radii[] = {6, 5};
    prism(ell, h);
    const Outline top = lifted(ell, h);
    for (size_t i = 0; i < top.size(); ++i) edge(top[i], top[(i + 1) % top.size()], radii[i % 2]);
    double wanted = 5000 * h;
    constexpr int kSlices = 10000;
    for (int i = 0; i < kSlices; ++i) {
        const double deep = radii[0] * (i + 0.5) / kSlices;
        double in[2];
        for (const int k : {0, 1}) {
            const double r = radii[k], left = std::max(r - deep, 0.);
            in[k] = r - std::sqrt(r * r - left * left);
        }
        const double section = (100 - 2 * in[1]) * (30 - 2 * in[0]) + (40 - 2 * in[1]) * 50;
        wanted -= (5000 - section) * radii[0] / kSlices;
    }
    EXPECT_NEAR(run(), wanted, 5);

    // The walls are trimmed along other lines each time.
    setRadius(5);
    EXPECT_NEAR(volume(), 5000 * h - along(360, 5) + 4 * around(5) / pi, 5);
    setRadii({{5, 8}, {6, 5}});
    EXPECT_GT(volume(), 0);
    setRadii({{6, 6}, {0, 0}});
    EXPECT_NEAR(volume(), 5000 * h - along(200, 6), 5);
    setRadii({{6, 6}, {5, 5}});
    EXPECT_NEAR(volume(), wanted, 5);
    lift(faces[1], 1);
    EXPECT_TRUE(round->fillets.empty()) << "the edges have parted";
    lift(faces[1], 0);
    EXPECT_NEAR(volume(), wanted, 5);
}
/// Radii are those of the edge, though fillets go on beyond it where they meet. Where they fade out, they end in points.
TEST_F(Rounds, FadeOutTowardsCorners) {
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    prism(foot, 40);
    rim(lifted(foot, 40), 5);
    run();
    setRadii({{5, 0}, {0, 5}});
    EXPECT_NEAR(volume(), 240000 - along(320, 5) / 3 + 2 * around(5) / pi, 5);
}
/// Between curved faces no section follows the line in which two fillets meet.
TEST_F(Rounds, MeetOnCurvedFaces) {
    const auto top = [](double u, double v) {
        const double x = (100 * u - 50) * (1 + 0.32 * v * (1 - v)),
                     y = (60 * v - 30) * (1 + 0.32 * u * (1 - u));
        return Place{x, y, 30 + 24 * u * (1 - u) + 12 * v * (1 - v)};
    };
    const auto surface = [](const std::function<Place(double, double)>& at) {  // biquartic, and exact
        constexpr int n = 4, kBinomials[] = {1, 4, 6, 4, 1};
        Eigen::Matrix<double, n + 1, n + 1> basis;
        for (int i = 0; i <= n; ++i)
            for (int j = 0; j <= n; ++j)
                basis(i, j) = kBinomials[j] * std::pow(i / 4., j) * std::pow(1 - i / 4., n - j);
        const Eigen::Matrix<double, n + 1, n + 1> inverse = basis.inverse();
        zq_surface* made = zq_bld_srf_Bez(3, n, n, 0);
        for (int c = 0; c < 3; ++c) {
            Eigen::Matrix<double, n + 1, n + 1> values;
            for (int i = 0; i <= n; ++i)
                for (int j = 0; j <= n; ++j) values(i, j) = at(i / 4., j / 4.)[c];
            const Eigen::Matrix<double, n + 1, n + 1> points = inverse * values * inverse.transpose();
            for (int i = 0; i <= n; ++i)
                for (int j = 0; j <= n; ++j) made->cv(i, j)[c] = points(i, j);
        }
        return made;
    };
    const auto floor = [&](double u, double v) {
        const Place above = top(u, v);
        return Place{above[0], above[1], 0};
    };
    show(surface(top)), show(surface(floor));
    for (int i = 0; i < 4; ++i) {
        const auto wall = [&](double t, double h) {
            const double u = i == 0   ? t
                             : i == 1 ? 1
                             : i == 2 ? 1 - t
                                      : 0,
                         v = i == 0   ? 0
                             : i == 1 ? t
                             : i == 2 ? 1
                                      : 1 - t;
            const Place above = top(u, v);
            return Place{above[0], above[1], h * above[2]};
        };
        zq_surface* made = surface(wall);
        edge(zq_bs_srf_e(made, 2), i % 2 ? 3 : 4);
        show(made);
    }
    EXPECT_GT(run(), 0);
}
/// The inner edge's fillet adds to the faces above and below it, and the rim runs over that.
TEST_F(Rounds, PassWideInnerEdges) {
    const Outline ell{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}};
    const double r = 3, R = 8, added = 1 - pi / 4;
    prism(ell, 40);
    rim(lifted(ell, 40), r), edge({40, 30, 0}, {40, 30, 40}, R);
    EXPECT_NEAR(run(),
                40 * (5000 + R * R * added) - along(360 - 2 * R * added, r) + (4 + added) * around(r) / pi,
                10);
}
TEST_F(Rounds, RunOnAlongSmoothRims) {
    const double w = 100, d = 60, h = 20, R = 15, r = 5, up[] = {0, 0, 1};
    const auto outline = [&](double z) {
        std::vector<zq_spline*> curves;
        const Place centres[] = {{w - R, d - R, z}, {R, d - R, z}, {R, R, z}, {w - R, R, z}};
        for (int i = 0; i < 4; ++i) {
            const Place &own = centres[i], &next = centres[(i + 1) % 4];
            const double x[] = {own[0] + 1, own[1], z}, a = (i + 1) * pi / 2;
            const double aside[] = {std::round(std::cos(a)) * R, std::round(std::sin(a)) * R};
            curves.push_back(zq_bs_carc_ang(own.data(), up, R, x, i * pi / 2, a));
            curves.push_back(lineBetween({own[0] + aside[0], own[1] + aside[1], z},
                                         {next[0] + aside[0], next[1] + aside[1], z}));
        }
        return curves;
    };
    face({}, outline(0)), face({}, outline(h));
    for (zq_spline* curve : outline(0)) show(zq_srf_extr_bs(ZqOwned<zq_spline>(curve).get(), up, h, 0, h));
    for (zq_spline* curve : outline(h)) edge(curve, r);
    const double area = w * d - 4 * R * R * (1 - pi / 4), length = 2 * (w + d) - R * (8 - 2 * pi);
    EXPECT_NEAR(run(), h * area - along(length, r) + around(r), 5);
}
/// An angle whose plates have round corners: in the bend the ball leaves the sides' own faces, and comes back to them before the next
/// corner.
TEST_F(Rounds, RunRoundTheBendOfABracket) {
    const double l = 60, h = 40, w = 30, t = 4, corner = 8, r = 1, added = 1 - pi / 4;
    const Outline side{{0, 0, 0}, {l, 0, 0}, {l, 0, t}, {t, 0, t}, {t, 0, h}, {0, 0, h}};
    Outline back = side;
    for (Place& place : back) place[1] = w;
    for (const double bend : {2., 5.}) {
        faces.clear(), edges.clear();
        face({side}), face({back});
        for (size_t i = 0; i < side.size(); ++i)
            face({{side[i], side[(i + 1) % side.size()], back[(i + 1) % side.size()], back[i]}});
        edge(side[3], back[3], bend);
        for (const Outline& its : {side, back}) {
            for (const int i : {1, 4}) edge(its[i], its[i + 1], corner);
            for (const int i : {2, 3}) edge(its[i], its[i + 1], r);
        }
        for (const int i : {2, 4}) edge(side[i], back[i], r);
        // What the rim takes goes along the way of its middle.
        const double deep = r * (10 - 3 * pi) / (3 * (4 - pi)),
                     length =
                         2 * (l + h + w - 2 * t - 2 * bend - 4 * corner) + pi * (bend + 2 * corner - deep);
        EXPECT_NEAR(run(),
                    w * (l * t + (h - t) * t + added * bend * bend) - 4 * added * corner * corner * t -
                        added * r * r * length,
                    1)
            << bend;
    }
}
/// A hole's corners lie in the way of the outer rim only as long as they are sharp.
TEST_F(Rounds, RunRoundThinWallsWithRoundCorners) {
    const double w = 240, d = 160, h = 30, t = 3, R = 13, r = 1, added = 1 - pi / 4;
    const Outline foot = rectangle(0, 0, w, d, 0), floor = rectangle(t, t, w - t, d - t, t);
    face({foot}), face({lifted(foot, h), lifted(floor, h - t)}), face({floor});
    walls(foot, h), walls(floor, h - t);
    uprights(foot, h, R), uprights(floor, h - t, R - t), rim(lifted(foot, h), r);
    const double outer = w * d - 4 * added * R * R,
                 inner = (w - 2 * t) * (d - 2 * t) - 4 * added * (R - t) * (R - t);
    EXPECT_NEAR(run(), h * outer - (h - t) * inner - along(2 * (w + d) - (8 - 2 * pi) * R, r) + around(r), 5);
}
/// A tray whose walls are thinner than its uprights are round: there a sharp corner of its hole comes to the outer rim, or lies beyond it.
struct ThinTray {
    static constexpr double w = 240, d = 160, h = 30, t = 3, r = 1, added = 1 - pi / 4;
    Outline foot = rectangle(0, 0, w, d, 0), floor = rectangle(t, t, w - t, d - t, t);
    double R;

    double volume(bool isOuterRound, bool hasRim) const {
        const double outer = w * d - 4 * added * R * R * isOuterRound,
                     inner = (w - 2 * t) * (d - 2 * t) - 4 * added * (R - t) * (R - t),
                     rim = along(2 * (w + d) - (8 - 2 * pi) * R, r) - around(r);
        return h * outer - (h - t) * inner - (hasRim ? rim : 0);
    }
    /// Of the flat ring round its opening, up to the rim's fillet.
    double top(bool hasRim) const {
        const double off = hasRim ? r : 0, outer = R - off, inner = R - t;
        return (w - 2 * off) * (d - 2 * off) - (w - 2 * t) * (d - 2 * t) +
               4 * added * (inner * inner - outer * outer);
    }
};
class ThinTrays : public Rounds {
 protected:
    void draw(const ThinTray& its) {
        faces.clear(), edges.clear();
        face({its.foot}), face({lifted(its.foot, its.h), lifted(its.floor, its.h - its.t)}),
            face({its.floor});
        walls(its.foot, its.h), walls(its.floor, its.h - its.t);
    }
    void pickUprights(const ThinTray& its, bool outer, bool inner) {
        if (outer) uprights(its.foot, its.h, its.R);
        if (inner) uprights(its.floor, its.h - its.t, its.R - its.t);
    }
    /// Each line and arc of it on its own, once the uprights are round.
    void pickRim(const ThinTray& its) {
        const double up[] = {0, 0, 1}, R = its.R, z = its.h;
        const Outline& foot = its.foot;
        for (size_t i = 0; i < 4; ++i) {
            const Place &a = foot[i], &b = foot[(i + 1) % 4];
            const double length = std::hypot(b[0] - a[0], b[1] - a[1]), x = (b[0] - a[0]) / length,
                         y = (b[1] - a[1]) / length;
            const Place from{a[0] + R * x, a[1] + R * y, z}, to{b[0] - R * x, b[1] - R * y, z},
                middle{to[0] - R * y, to[1] + R * x, z};
            edge(from, to, its.r);
            edge(zq_bs_carc_ang(middle.data(), up, R, to.data(), 0, pi / 2), its.r);
        }
    }
    void goOn() {
        faces.insert(faces.end(), round->fillets.begin(), round->fillets.end());
        faces.insert(faces.end(), round->corners.begin(), round->corners.end());
        edges.clear();
    }
    /// All that is flat at this height: what sticks out twice, to and fro, adds nothing to the volume.
    double flatAt(double z) const {
        double area = 0;
        for (const auto& shell : shells())
            zq_for_ring(shell->first, [&](const zq_face* face) {
                const zq_mmbox& box = *zq_box(face->surface);
                if (box.min[2] > z - 0.01) area += zq_mp_area_fac(face, 1e-9);
            });
        return area;
    }
    void expect(const ThinTray& its, double volume, bool isOuterRound, bool hasRim) const {
        EXPECT_NEAR(volume, its.volume(isOuterRound, hasRim), 5);
        EXPECT_NEAR(flatAt(its.h), its.top(hasRim), 0.5);
    }
};

TEST_F(ThinTrays, AreRoundedAllAtOnceOrUprightsFirst) {
    for (const double R : {6., 8., 10., 13.}) {
        SCOPED_TRACE(R);
        const ThinTray its{.R = R};
        draw(its), pickUprights(its, true, true), rim(lifted(its.foot, its.h), its.r);
        expect(its, run(), true, true);

        draw(its), pickUprights(its, true, true);
        expect(its, run(), true, false);
        goOn(), pickRim(its);
        expect(its, run(), true, true);

        draw(its), pickUprights(its, false, true), run();
        goOn(), pickUprights(its, true, false);
        expect(its, run(), true, false);
    }
}
/// The cavity's corners lie behind the outer rounds only as long as they are sharp, also where its bottom is round.
TEST_F(ThinTrays, HaveRoundBottoms) {
    constexpr double kBottom = 5, kAdded = (1 - pi / 4) * kBottom * kBottom;
    const double aside = kBottom * (10 - 3 * pi) / (3 * (4 - pi));
    for (const double R : {8., 13., 20.}) {
        const ThinTray its{.R = R};
        draw(its), pickUprights(its, true, true), rim(lifted(its.foot, its.h), its.r),
            rim(its.floor, kBottom);
        const double inner = R - its.t, length = 2 * (its.w + its.d - 4 * its.t) - 8 * inner;
        EXPECT_NEAR(run(), its.volume(true, true) + kAdded * (length + 2 * pi * (inner - aside)), 5) << R;
    }
}
/// Behind a cavity's sharp corner there is no room for a wide outer one, until that corner is round as well.
TEST_F(ThinTrays, StaySharpOutsideWhereTheyWouldGoThroughTheirCavity) {
    const ThinTray its{.R = 13};
    draw(its), pickUprights(its, true, false);
    EXPECT_NEAR(run(Round::HasNoRoom),
                its.w * its.d * its.h - (its.w - 2 * its.t) * (its.d - 2 * its.t) * (its.h - its.t), 1);
    MO_cmd_edit(round->command(), [&](BaseCommand& command) {
        edges.clear(), pickUprights(its, false, true);
        for (const auto& [edge, radius] : edges) static_cast<Round&>(command).addEdge(edge, radius);
        return true;
    });
    MSG_send_update();
    EXPECT_EQ(round->command()->status, 0);
    expect(its, volume(), true, false);
}
/// Round a wide outer bend the outer rim comes to the inner one, beside a bend that is sharp.
TEST_F(Rounds, LeaveOneOfTwoRimsSharpThatMeetInABend) {
    const double t = 4, w = 30;
    const Outline side{{0, 0, 0}, {60, 0, 0}, {60, 0, t}, {t, 0, t}, {t, 0, 40}, {0, 0, 40}};
    Outline back = side;
    for (Place& place : back) place[1] = w;
    for (const double bend : {5., 9.}) {
        faces.clear(), edges.clear();
        face({side}), face({back});
        for (size_t i = 0; i < side.size(); ++i)
            face({{side[i], side[(i + 1) % side.size()], back[(i + 1) % side.size()], back[i]}});
        edge(side[0], back[0], bend);
        for (const int i : {0, 2, 3, 5}) edge(side[i], side[(i + 1) % side.size()], 1);
        EXPECT_GT(run(bend > 5 ? Round::HasNoRoom : 0), 0) << bend;
    }
}
/// The rims are wider than the walls between them.
TEST_F(Rounds, LeaveOutThoseInTheWay) {
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    prism(foot, 40);
    rim(foot, 20), rim(lifted(foot, 40), 25);
    EXPECT_NEAR(run(Round::HasNoRoom), 240000 - along(320, 20) + 4 * around(20) / pi, 50);
    EXPECT_EQ(round->fillets.size(), 4u);
}
/// Two rims meet in the middle of the walls, or pass each other by what others join, and nothing of these is left. They come back when
/// there is room again.
TEST_F(Rounds, TakeAwayWhatIsBetweenThem) {
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    prism(foot, 40);
    rim(foot, 15), rim(lifted(foot, 40), 15);
    const auto wanted = [](double r) { return 240000 - 2 * along(320, r) + 8 * around(r) / pi; };
    EXPECT_NEAR(run(), wanted(15), 10);
    for (const double radius : {20., 19.95, 20.004, 19.996, 20., 12.}) {
        setRadius(radius);
        EXPECT_EQ(round->command()->status, 0);
        EXPECT_NEAR(volume(), wanted(radius), 15) << radius;
        for (size_t i = 2; i < faces.size(); ++i) EXPECT_EQ(DAG_is_trimmed_away(faces[i]), radius >= 20);
    }
    setRadius(20.006);
    EXPECT_EQ(round->command()->status, Round::HasNoRoom);
    setRadius(20);
    lift(faces[1], 5);  // the upper rim has parted
    EXPECT_FALSE(DAG_is_trimmed_away(faces[2]));
}
/// The rims of a housing run round its wider upright edges, up to a full round.
TEST_F(Rounds, RollRoundWiderOnes) {
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    prism(foot, 20);
    uprights(foot, 20, 20), rim(foot, 3), rim(lifted(foot, 20), 3);
    const auto wanted = [](double wide, double r) {
        const double area = 6000 - 4 * (1 - pi / 4) * wide * wide, length = 320 - (8 - 2 * pi) * wide;
        return 20 * area - 2 * along(length, r) + 2 * around(r);
    };
    EXPECT_NEAR(run(), wanted(20, 3), 5);
    EXPECT_EQ(round->fillets.size(), 6u);
    for (const auto& [wide, r] :
         {std::pair(30., 3.), {30, 10}, {30, 9.9}, {11, 10}, {29.95, 3}, {20, 9.996}, {20, 10.004}}) {
        std::vector<std::pair<double, double>> radii(12, {r, r});
        std::fill_n(radii.begin(), 4, std::pair(wide, wide));
        setRadii(radii);
        EXPECT_NEAR(volume(), wanted(wide, r), 5) << wide << " " << r;
    }
}
/// A round as high as the plate leaves nothing of its walls, and ends on the floor also where it runs round upright edges.
TEST_F(Rounds, EndOnTheFloor) {
    const Outline foot = rectangle(0, 0, 80, 50, 0);
    const double h = 10, R = 20;
    prism(foot, h);
    uprights(foot, h, R), rim(lifted(foot, h), h);
    EXPECT_NEAR(run(), h * (4000 - 4 * R * R * (1 - pi / 4)) - along(260 - (8 - 2 * pi) * R, h) + around(h),
                5);
}
/// A square bar becomes a rod, with nothing left of its walls, and the ball rolls from one round to the next.
TEST_F(Rounds, RunRoundARod) {
    const Outline foot = rectangle(0, 0, 20, 20, 0);
    prism(foot, 50);
    uprights(foot, 50, 10), rim(lifted(foot, 50), 3);
    EXPECT_NEAR(run(), pi * 5000 - along(20 * pi, 3) + around(3), 2);
    EXPECT_EQ(round->fillets.size(), 5u);
}
/// A wall that falls from 30 to 5: a larger round would leave it on the way.
TEST_F(Rounds, StayOnTheirFacesToTheEnd) {
    const Outline foot = rectangle(0, 0, 60, 40, 0), top{{0, 0, 30}, {60, 0, 5}, {60, 40, 5}, {0, 40, 30}};
    face({foot}), face({top});
    for (size_t i = 0; i < 4; ++i) face({{foot[i], foot[(i + 1) % 4], top[(i + 1) % 4], top[i]}});
    edge(foot[0], foot[1], 10), edge(foot[2], foot[3], 4);
    EXPECT_NEAR(run(Round::HasNoRoom), 42000 - along(60, 4), 2);
    setRadius(4);
    EXPECT_NEAR(volume(), 42000 - 2 * along(60, 4), 2);
}
/// The side of a bracket is as high as the radius along its flange. What is left of it lies only behind one end of the line.
TEST_F(Rounds, KeepWhatLiesBehindAPartOfTheLine) {
    const double r = 5, w = 30;
    const Outline side{{0, 0, 0}, {60, 0, 0}, {60, 0, r}, {5, 0, r}, {5, 0, 50}, {0, 0, 50}};
    Outline back = side;
    for (Place& place : back) place[1] = w;
    face({side}), face({back});
    for (size_t i = 0; i < side.size(); ++i)
        face({{side[i], side[(i + 1) % side.size()], back[(i + 1) % side.size()], back[i]}});
    edge(side[0], side[1], r);
    EXPECT_NEAR(run(), w * (60 * r + 5 * 45) - along(60, r), 2);
}
/// Three edges of a corner whose faces don't end square: one fillet rolls round the wide one, and on to where both others end.
TEST_F(Rounds, RollOnToSlantedEnds) {
    const Outline foot{{0, 0, 0}, {80, 0, 0}, {50, 60, 0}};
    for (const std::array<double, 3>& radii : {std::array<double, 3>{2, 2, 5}, {5, 2, 2}, {2, 9, 2}}) {
        faces.clear(), edges.clear();
        prism(foot, 40);
        edge({0, 0, 40}, {80, 0, 40}, radii[0]), edge({0, 0, 40}, {50, 60, 40}, radii[1]);
        edge(foot[0], {0, 0, 40}, radii[2]);
        EXPECT_GT(run(), 90000);
        EXPECT_EQ(round->fillets.size(), 2u);
    }
}
/// Some edges of prisms that aren't square: what fillets meet in bulges beyond its ends, or is cut by the one that looks narrower, and an
/// upright edge can vanish between a corner and the floor.
TEST_F(Rounds, MeetAtAnyAngle) {
    struct Case {
        Outline foot;
        double height;
        std::vector<double> top, upright, bottom;  ///< radii
    };
    const Outline wedge{{0, 0, 0}, {60, 0, 0}, {0, 40, 0}},
        trapezoid{{0, 0, 0}, {60, 0, 0}, {45, 30, 0}, {15, 30, 0}},
        bevelled{{0, 0, 0}, {80, 0, 0}, {80, 40, 0}, {60, 90, 0}, {0, 90, 0}};
    Outline octagon;
    for (int i = 0; i < 8; ++i) octagon.push_back({30 * std::cos(i * pi / 4), 30 * std::sin(i * pi / 4), 0});
    const Case cases[] = {
        {trapezoid, 10, {0, 3, 3, 0}, {}, {}},           {trapezoid, 40, {2, 2, 1, 5}, {}, {}},
        {octagon, 10, {0, 0, 0, 0, 0, 3, 2, 0}, {}, {}}, {wedge, 40, {}, {0, 2, 0}, {0, 2, 0}},
        {wedge, 10, {10, 10, 10}, {10, 10, 10}, {}},     {bevelled, 24, {}, {0, 1.5}, {3, 1.5}},
        {bevelled, 24, {}, {0, 0, 1.5}, {0, 1.5}}};
    for (const Case& its : cases) {
        faces.clear(), edges.clear();
        prism(its.foot, its.height);
        const Outline above = lifted(its.foot, its.height);
        for (size_t i = 0; i < its.foot.size(); ++i) {
            const size_t next = (i + 1) % its.foot.size();
            if (i < its.top.size() && its.top[i] > 0) edge(above[i], above[next], its.top[i]);
            if (i < its.upright.size() && its.upright[i] > 0) edge(its.foot[i], above[i], its.upright[i]);
            if (i < its.bottom.size() && its.bottom[i] > 0) edge(its.foot[i], its.foot[next], its.bottom[i]);
        }
        EXPECT_GT(run(), 0) << &its - cases;
    }
}
/// Drafted walls: fillets of upright edges are cut along lines that no section follows, from both ends and near each other.
TEST_F(Rounds, CutShortUprightsOfDraftedWalls) {
    const double h = 10, in = h * std::tan(3 * pi / 180), r = 4.5, R = 10;
    const Outline foot = rectangle(0, 0, 80, 50, 0), top = rectangle(in, in, 80 - in, 50 - in, h);
    face({foot}), face({top});
    for (size_t i = 0; i < 4; ++i) {
        face({{foot[i], foot[(i + 1) % 4], top[(i + 1) % 4], top[i]}});
        edge(foot[i], top[i], R);
    }
    rim(foot, r), rim(top, r);
    EXPECT_NEAR(run(), 36412, 5);
    EXPECT_EQ(round->fillets.size(), 6u);
}
/// The fillet round the rim passes from walls to uprights of any size, and whatever the faces do beside it.
TEST_F(Rounds, CloseRimsOfLargeAndBulgingBodies) {
    const auto pillow = [](double x, double y, double z) {
        const double mx = x == 0.5, my = y == 0.5, mz = z == 0.5;
        return Place{x + (x - 0.5) * 0.15 * (my + mz), 0.6 * y + (y - 0.5) * 0.12 * (mx + mz),
                     0.25 * z + (z - 0.5) * 0.0625 * (mx + my)};
    };
    const auto cushion = [](double x, double y, double z) {
        const double mx = x == 0.5, my = y == 0.5, mz = z == 0.5;
        return Place{x + (x - 0.5) * 0.15 * (my + mz), 0.571 * y + (y - 0.5) * 0.1142 * (mx + mz),
                     0.52 * z + (z - 0.5) * 0.13 * (mx + my)};
    };
    const auto wedge = [](double x, double y, double z) { return Place{x, 0.7 * y, 0.45 * z * (1 - x / 2)}; };
    const auto drafted = [](double x, double y, double z) {
        return Place{x + (0.5 - x) * 0.1 * z, 0.7 * y + (0.5 - y) * 0.1 * z, 0.45 * z};
    };
    const auto mirror = [](double x, double y, double z) {
        const double mx = x == 0.5, my = y == 0.5;
        return Place{x + (x - 0.5) * 0.1 * my - 0.15 * z * y, 0.8835 * y * (1 - 0.2 * x),
                     0.2076 * z * (1 + 0.3 * mx - 0.15 * x)};
    };
    const struct {
        std::function<Place(double, double, double)> at;  ///< control points of three by three by three
        double size, upright, rim;
    } bodies[] = {{pillow, 100, 4, 2},         {pillow, 100, 8, 4},   {pillow, 1000, 40, 20},
                  {mirror, 1000, 90.9, 54.38}, {wedge, 1000, 72, 40}, {drafted, 4000, 189, 180},
                  {cushion, 4000, 0, 83.23}};
    for (const auto& body : bodies) {
        faces.clear(), edges.clear();
        for (int side = 0; side < 6; ++side) {
            zq_surface* made = zq_bld_srf_Bez(3, 2, 2, 0);
            for (int i = 0; i < 3; ++i)
                for (int j = 0; j < 3; ++j) {
                    double share[3];
                    share[side / 2] = side % 2;
                    share[(side / 2 + 1) % 3] = i / 2., share[(side / 2 + 2) % 3] = j / 2.;
                    const Place place = body.at(share[0], share[1], share[2]);
                    for (int c = 0; c < 3; ++c) made->cv(i, j)[c] = body.size * place[c];
                }
            show(made);
        }
        const auto round = [&](int face, MO_CmdContact::Type type, double radius) {
            for (const int end : {0, 1})
                if (radius > 0)
                    edges.emplace_back(MoContact(DagNodeInstance(faces[face]), type, end), radius);
        };
        round(0, MO_CmdContact::AtU, body.upright), round(1, MO_CmdContact::AtU, body.upright);
        round(5, MO_CmdContact::AtU, body.rim), round(5, MO_CmdContact::AtV, body.rim);
        run();
        const auto made = shells();
        EXPECT_TRUE(made.size() == 1 && made[0]->closed) << body.size << " " << body.upright;
    }
}
/// One fillet turns all corners of a cross, inner and outer ones, and has as many spans as that takes.
TEST_F(Rounds, TurnManyCorners) {
    const Outline cross{{20, 0, 0},  {40, 0, 0},  {40, 20, 0}, {60, 20, 0}, {60, 40, 0}, {40, 40, 0},
                        {40, 60, 0}, {20, 60, 0}, {20, 40, 0}, {0, 40, 0},  {0, 20, 0},  {20, 20, 0}};
    const double r = 3, R = 5, area = 2000 - 4 * R * R * (1 - pi / 4), length = 240 - 12 * R * (2 - pi / 2);
    prism(cross, 20);
    uprights(cross, 20, R), rim(lifted(cross, 20), r);
    EXPECT_NEAR(run(), 20 * area - along(length, r) + around(r), 5);
    EXPECT_EQ(round->fillets.size(), 13u);
}
/// The ball rolls round the fillets of upright edges, though they end on bent faces. What these lack there are pieces of themselves.
TEST_F(Rounds, GoRoundAWindowInABentPanel) {
    constexpr double R[] = {300, 296}, bend = 0.3, width = 120, up[] = {0, 1, 0}, centre[] = {0, 0, 0}, r = 1,
                     S = 6;
    std::vector<ZqOwned<zq_spline>> rims[2];
    for (const int inner : {0, 1}) {
        const double start[] = {0, 0, R[inner]};
        const ZqOwned<zq_spline> arc(zq_bs_carc_ang(centre, up, R[inner], start, -bend, bend));
        Dag_node* const sheet = show(zq_srf_extr_bs(arc.get(), up, width, 0, 1));
        const zq_surface& s = *DAG_get_zq_surface(sheet);
        const double u[] = {std::lerp(s.u.start(), s.u.end(), 2. / 9),
                            std::lerp(s.u.start(), s.u.end(), 7. / 9)};
        const double corners[][2] = {{u[0], 0.25}, {u[1], 0.25}, {u[1], 0.75}, {u[0], 0.75}};
        for (int i = 0; i < 4; ++i) {
            zq_spline* const line = zq_bs_line_2pt(corners[i], corners[(i + 1) % 4], 2);
            const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(line, &s, 1e-5));
            rims[inner].emplace_back(zq_bs_copy(drawn->first));
            DAG_create_curve_on_surface(sheet, line);
        }
        const std::pair<double, double> stays{s.u.start(), 0};
        ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Keep, {&stays, 1}));
        for (int side = 0; side < 4; ++side) rims[inner].emplace_back(zq_bs_srf_e(&s, side));
    }
    for (int i = 0; i < 8; ++i) {
        const zq_spline &outer = *rims[0][i], &inner = *rims[1][i];
        show(zq_srf_rule(&outer, &inner, 0, 1));
        if (i >= 4) continue;  // around the panel
        edge(zq_bs_copy(&outer), r), edge(zq_bs_copy(&inner), r);
        Place from, to;
        zq_eval_bs_0(outer.start(), &outer, from.data()), zq_eval_bs_0(inner.start(), &inner, to.data());
        edge(from, to, S);
    }
    Place corner;
    zq_eval_bs_0(rims[0][0]->start(), rims[0][0].get(), corner.data());
    const double opens = 2 * std::atan2(std::abs(corner[0]), corner[2]),
                 area = (R[0] * R[0] - R[1] * R[1]) / 2,
                 length = 2 * opens * (R[0] + R[1]) + 2 * width - 8 * S * (2 - pi / 2);
    EXPECT_NEAR(run(),
                area * (2 * bend * width - opens * width / 2) + 16 * S * S * (1 - pi / 4) - along(length, r),
                5);
    EXPECT_EQ(round->fillets.size(), 6u);
    // Two patches may lie on the same panel. Who edits one means that one.
    std::set<const zq_surface*> grounds;
    for (const auto& corner : round->corners)
        EXPECT_TRUE(grounds.insert(DAG_get_zq_surface(corner.value)).second) << corner->name;
}
/// The foot of a rib with sharp edges: fillets go on beyond its narrow ends, and meet there.
TEST_F(Rounds, MeetBeyondNarrowWalls) {
    const Outline plate = rectangle(0, 0, 80, 40, 0), foot = rectangle(20, 18, 60, 22, 5);
    const double r = 3;
    face({plate}), face({lifted(plate, 5), foot}), face({lifted(foot, 15)});
    walls(plate, 5), walls(foot, 15);
    rim(foot, r);
    EXPECT_NEAR(run(), 16000 + 2400 + along(88, r) + 4 * r * r * r * (5. / 3 - pi / 2), 5);
}
TEST_F(Rounds, LeaveHolesAlone) {
    const Outline plate = rectangle(0, 0, 80, 40, 0);
    for (const double R : {7., 1.}) {
        const auto circle = [&](double z) {
            const double centre[] = {20, R + 2, z}, up[] = {0, 0, 1}, x[] = {20 + R, R + 2, z};
            return zq_bs_carc_ang(centre, up, R, x, 0, 2 * pi);
        };
        faces.clear(), edges.clear();
        face({plate}, {circle(0)}), face({lifted(plate, 10)}, {circle(10)});
        walls(plate, 10);
        const double up[] = {0, 0, 1};
        show(zq_srf_extr_bs(ZqOwned<zq_spline>(circle(0)).get(), up, 10, 0, 10));
        edge({0, 0, 10}, {80, 0, 10}, 5), edge({0, 40, 10}, {80, 40, 10}, 2);
        const double whole = 32000 - pi * R * R * 10;
        EXPECT_NEAR(run(Round::HasNoRoom), whole - along(80, 2), 2);
        setRadius(1.5);
        EXPECT_NEAR(volume(), whole - 2 * along(80, 1.5), 2);
    }
}
/// As far as the next one, or else one and a half radii.
TEST_F(Rounds, GoOnBeyondTheirEdges) {
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    prism(foot, 40);
    edge({0, 0, 40}, {100, 0, 40}, 4), edge({100, 0, 40}, {100, 60, 40}, 4);
    const double before = run();
    const auto toggle = [&] {
        bool isOn = false;
        MO_cmd_edit(round->command(), [&](BaseCommand& command) {
            return isOn = static_cast<Round&>(command).toggleExtension(0), true;
        });
        MSG_send_update();
        return isOn;
    };
    const auto expectFrom = [&](double x) {
        const zq_mmbox* box = zq_box(DAG_get_zq_surface(round->fillets[0]));
        EXPECT_NEAR(box->min[0], x, 0.1);
        EXPECT_NEAR(box->max[0], 100, 0.1);
    };
    expectFrom(0);
    EXPECT_TRUE(toggle());
    expectFrom(-6);
    EXPECT_FALSE(toggle());
    expectFrom(0);
    EXPECT_NEAR(volume(), before, 1e-3);
}
TEST_F(Rounds, RunAllAroundABossAndFollowTheirRadius) {
    const Outline plate = rectangle(0, 0, 100, 80, 0), foot = rectangle(20, 20, 80, 60, 10);
    face({plate}), face({lifted(plate, 10), foot}), face({lifted(foot, 20)});
    walls(plate, 10), walls(foot, 20);
    uprights(foot, 20, 6), rim(foot, 6), rim(lifted(foot, 20), 6);
    const auto wanted = [](double r) {  // what the rim takes the foot adds, but for the corners
        return 80000 + 20 * (2400 - 4 * r * r * (1 - pi / 4)) + 2 * around(r);
    };
    EXPECT_NEAR(run(), wanted(6), 5);
    EXPECT_EQ(round->fillets.size(), 9u);
    setRadius(3);
    EXPECT_NEAR(volume(), wanted(3), 5);
}

/// A phone's band leans against its glass at 23 degrees: balls of any size find their places between both.
TEST_F(Rounds, RollAlongFlatEdgesOfBands) {
    constexpr double kWide = 3.6, kLong = 7.4, kCorner = 1.2, kThick = 0.35, kBelly = 0.12;
    const auto outline = [&](double z) {
        constexpr int kPoints = 12;
        zq_spline* ring = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, kPoints, 0, ZQ_FORM_PERIODIC, 0);
        const Outline corners = rectangle(-kWide, -kLong, kWide, kLong, z);
        for (int i = 0; i < ring->cvCount(); ++i) {
            const int side = i % 3;  // before the corner, in it, and behind it
            Place place = corners[i % kPoints / 3];
            const int c = (i % kPoints / 3 + (side == 0)) % 2;
            if (side != 1) place[c] -= std::copysign(kCorner, place[c]);
            std::ranges::copy(place, ring->cv(i));
        }
        return ring;
    };
    const ZqOwned<zq_spline> path(outline(kThick)),
        section(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    const Place points[] = {
        {kWide, 0, kThick}, {kWide + kBelly, 0, 0.3}, {kWide + kBelly, 0, -0.3}, {kWide, 0, -kThick}};
    for (int i = 0; i < 4; ++i) std::ranges::copy(points[i], section->cv(i));
    for (const double radius : {0.05, 0.08, 0.12, 0.15, 0.2, 0.3}) {
        faces.clear(), edges.clear();
        show(MO_sweep({.profiles = {{section.get()}}, .rails = {path.get()}}, {}).surface.release());
        for (const double z : {kThick, -kThick}) face({}, {outline(z)}), edge(outline(z), radius);
        EXPECT_GT(run(), 70) << radius;
    }
}

/// A watch's back meets its case at 14 degrees, so that next to nothing goes there.
TEST_F(Rounds, CutNarrowRingsOffRoundFaces) {
    constexpr double kRadius = 1.8, kRise = 0.05, kOut = 0.2, axis[] = {0, 0, 1};
    const auto circle = [&](double radius, double z) {
        const double centre[] = {0, 0, z}, start[] = {radius, 0, z};
        return zq_bs_carc_ang(centre, axis, radius, start, 0, 2 * pi);
    };
    for (double radius = 0.03; radius < 0.1; radius += 0.01) {
        faces.clear(), edges.clear();
        const ZqOwned<zq_spline> low(circle(kRadius, 0)), high(circle(kRadius + kOut, kRise));
        face({}, {circle(kRadius, 0)}), show(zq_srf_rule(low.get(), high.get(), 0, 1));
        edge(circle(kRadius, 0), radius);
        run();
        const double gone = radius * std::tan(std::atan2(kRise, kOut) / 2);
        EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(faces[0]), 1e-6),
                    pi * std::pow(kRadius - gone, 2), 1e-3)
            << radius;
    }
}

/// The corners of such an outline turn so fast that the round takes more spans than it may have.
TEST_F(Rounds, TellWhenTheyComeOnlyNearOnRings) {
    constexpr int kPoints = 16;
    constexpr double kPlaces[kPoints][2] = {
        {75, 0},  {75, 16},   {75, 33},   {42, 33},   {0, 33},  {-42, 33}, {-75, 33}, {-75, 16},
        {-75, 0}, {-75, -16}, {-75, -33}, {-42, -33}, {0, -33}, {42, -33}, {75, -33}, {75, -16}};
    const auto ring = [&](double z) {
        ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, kPoints, 0, ZQ_FORM_PERIODIC, 0));
        for (int i = 0; i < line->cvCount(); ++i)
            std::ranges::copy(Place{kPlaces[i % kPoints][0], kPlaces[i % kPoints][1], z}, line->cv(i));
        return line;
    };
    const auto low = ring(0), high = ring(20);
    face({}, {ring(0).release()}), face({}, {ring(20).release()});
    show(zq_srf_rule(low.get(), high.get(), 0, 1));
    edge(ring(20).release(), 6);
    const double rounded = run();
    double area = 0;
    constexpr int kSteps = 10000;
    qxLinear::Point last = nurbs::pointAt(*low, low->start());
    for (int i = 1; i <= kSteps; ++i) {
        const qxLinear::Point next =
            nurbs::pointAt(*low, std::lerp(low->start(), low->end(), double(i) / kSteps));
        area += (last[0] * next[1] - last[1] * next[0]) / 2, last = next;
    }
    const double wanted = 20 * area - along(zq_len_bs(low.get(), 1e-6), 6) + around(6);
    EXPECT_NEAR(rounded, wanted, 5);
    const auto fitWithin = [&](double tolerance) {
        MO_cmd_edit(round->command(), [&](BaseCommand& command) {
            static_cast<Round&>(command).tolerance = tolerance;
            return true;
        });
        MSG_send_update();
        return round->command()->status;
    };
    EXPECT_EQ(fitWithin(1e-4), 0);
    EXPECT_NEAR(volume(), wanted, 5);
    EXPECT_EQ(fitWithin(1e-5), Round::HasTooManySpans);
}

/// Along a border that they reach nothing is left of the plate; just before it there would be a strip without width.
TEST_F(Rounds, TellOfStripsWithoutWidth) {
    const Outline foot = rectangle(0, 0, 40, 30, 0);
    for (const auto& [width, status] :
         {std::pair{0., 0}, {0.001, int(Round::IsNotTrimmed)}, {0.01, int(Round::IsNotTrimmed)}, {0.05, 0}}) {
        faces.clear(), edges.clear();
        face({rectangle(-50, -5 - width, 100, 70, 0), foot});
        walls(foot, 30);
        uprights(foot, 30, 3), rim(foot, 5);
        run(status);
    }
}

/// Upright edges alone, under a sloping roof: fillets end on it, and take its corners.
TEST_F(Rounds, EndOnFacesThatTheyDontLeanOn) {
    const Outline foot = rectangle(0, 0, 100, 60, 0),
                  roof{{0, 0, 30}, {100, 0, 60}, {100, 60, 60}, {0, 60, 30}};
    face({foot}), face({roof});
    const double r = 8, taken = (1 - pi / 4) * r * r, away = r * (5. / 6 - pi / 4) / (1 - pi / 4);
    double wanted = 100 * 60 * 45;
    for (size_t i = 0; i < 4; ++i) {
        face({{foot[i], foot[(i + 1) % 4], roof[(i + 1) % 4], roof[i]}});
        edge(foot[i], roof[i], r);
        wanted -= taken * (roof[i][2] + 0.3 * (foot[i][0] > 0 ? -away : away));
    }
    EXPECT_NEAR(run(), wanted, 5);
}

/// The round trims the face whose edges it follows.
TEST_F(Rounds, OutliveTheEdgesThatWerePicked) {
    const Outline foot = rectangle(0, 0, 100, 60, 0);
    prism(foot, 40);
    zq_for_face_edges(DAG_get_first_trim_region(faces[1]), [&](zq_tedge* edge) {
        edges.emplace_back(MoContact(DagNodeInstance(faces[1]), edge), 5);
    });
    const auto wanted = [](double r) { return 240000 - along(320, r) + 4 * around(r) / pi; };
    EXPECT_NEAR(run(), wanted(5), 10);
    setRadius(10);
    EXPECT_NEAR(volume(), wanted(10), 10);
}

/// On a trimmed face a user has deleted the curves that run along its edges, and picks these all the same.
TEST_F(Rounds, OutliveEdgesThatNoCurveRunsAlong) {
    prism({{0, 0, 0}, {90, 20, 0}, {10, 60, 0}}, 40);
    Dag_node* const top = faces[1];
    MO_cos_rebuild_from_trims(top);
    for (int i = 0; i < 2; ++i) DAG_delete_curve_on_surface(DAG_get_curves_on_surface(top));
    zq_for_face_edges(DAG_get_first_trim_region(top),
                      [&](zq_tedge* edge) { edges.emplace_back(MoContact(DagNodeInstance(top), edge), 5); });
    const double area = (90 * 60 - 10 * 20) / 2.,
                 length = std::hypot(90, 20) + std::hypot(80, 40) + std::hypot(10, 60);
    const auto wanted = [=](double r) {
        return 40 * area - along(length, r) + around(r) / pi * length * length / (4 * area);
    };
    EXPECT_NEAR(run(), wanted(5), 10);
    setRadius(10);
    EXPECT_NEAR(volume(), wanted(10), 10);
}

/// Whatever was made of a fillet is gone and comes back with it.
TEST_F(Rounds, HideWhatWasMadeOfFilletsThatWait) {
    const Outline foot = rectangle(0, 0, 40, 30, 0), top = lifted(foot, 20);
    prism(foot, 20);
    edge(top[0], top[1], 3), edge(top[2], top[3], 3);
    run();
    Dag_node* const fillet = round->fillets[0];
    auto copies = std::make_unique<GridArray>();
    copies->sources = {fillet}, copies->count[0] = 2;
    auto again = std::make_unique<RebuildSurface>();
    again->surface = fillet, again->way = SurfaceRebuildWay::NonRational;
    auto bent = std::make_unique<Deform>();
    bent->rig = DeformRig::Lattice, bent->lattices.resize(1);
    bent->lattices[0].moves.assign(64, {0, 0, 7});
    bent->targets = {DagNodeInstance(fillet)};
    auto moved = std::make_unique<FeatureModifier>();
    moved->entities = {DagNodeInstance(fillet)};
    moved->references = {DagNodeInstance(faces[0])}, moved->replacements = {DagNodeInstance(faces[0])};
    const Dag_node* const made[] = {install(std::move(copies)).copies.at(0), install(std::move(again)).result,
                                    install(std::move(bent)).results().at(0),
                                    install(std::move(moved)).results().at(0)};
    for (const double apart : {5, 0, 5, 0}) {
        lift(faces[2], -apart);
        EXPECT_EQ(MO_is_absent(fillet), apart > 0);
        for (const Dag_node* node : made) EXPECT_EQ(DAG_is_trimmed_away(node), apart > 0) << node->name;
    }
}
/// Others get no numbers that a corner still goes by.
TEST_F(Rounds, LeaveCornersThatWaitToTheirOwnEdges) {
    const Outline foot = rectangle(0, 0, 40, 30, 0), top = lifted(foot, 20);
    prism(foot, 20);
    edge(top[0], top[1], 3), edge(top[3], top[0], 3), edge(foot[0], top[0], 3);
    run();
    ASSERT_EQ(round->corners.size(), 1u);
    Dag_node* const corner = round->corners[0];
    auto offset = std::make_unique<Offset>();
    offset->surfaces = {corner};
    install(std::move(offset));

    edge(top[1], top[2], 3), edge(foot[1], top[1], 3);
    const auto keepFirstAnd = [&](std::initializer_list<int> others) {
        MO_cmd_edit(round->command(), [&](BaseCommand& command) {
            auto& its = static_cast<Round&>(command);
            its.edges.resize(1);
            for (const int other : others) its.addEdge(edges[other].first, edges[other].second);
            return true;
        });
        MSG_send_update();
        EXPECT_EQ(round->command()->status, 0);
        EXPECT_TRUE(MO_is_absent(corner));
        EXPECT_EQ(round->corners.size(), 1 + others.size() / 2);
    };
    keepFirstAnd({}), keepFirstAnd({3, 4});
}
/// What an inner upright edge adds to the top waits while that is away. The patch below stays where it is.
TEST_F(Rounds, LeavePatchesOfAnEdgeInTheirPlaces) {
    const Outline ell{{0, 0, 0}, {60, 0, 0}, {60, 20, 0}, {20, 20, 0}, {20, 50, 0}, {0, 50, 0}};
    prism(ell, 30);
    edge({20, 20, 0}, {20, 20, 30}, 5);
    run();
    ASSERT_EQ(round->corners.size(), 2u);
    const auto heightOf = [](Dag_node* patch) { return at(patch, 0.5, 0.5)[2]; };
    const std::vector<Dag_node*> patches(round->corners.begin(), round->corners.end());
    std::vector<double> heights;
    for (Dag_node* patch : patches) {
        heights.push_back(heightOf(patch));
        auto copies = std::make_unique<GridArray>();
        copies->sources = {patch}, copies->count[0] = 2;
        install(std::move(copies));
    }
    for (const int away : {1, 0})
        for (const double z : {100, 0}) {
            lift(faces[away], z);
            for (size_t i = 0; i < patches.size(); ++i) {
                EXPECT_NEAR(heightOf(patches[i]), heights[i], 1e-6);
                EXPECT_EQ(MO_is_absent(patches[i]), z > 0 && (heights[i] > 15) == (away == 1));
            }
        }
}
/// Two edges between the same faces, which meet twice.
TEST_F(Rounds, TellTheCornersOfHalfADiscApart) {
    const double R = 40, h = 30, r = 5;
    const auto arc = [&](double z) {
        const double centre[] = {0, 0, z}, up[] = {0, 0, 1}, start[] = {R, 0, z};
        return zq_bs_carc_ang(centre, up, R, start, 0, pi);
    };
    const Place a{-R, 0, 0}, b{R, 0, 0}, aboveA{-R, 0, h}, aboveB{R, 0, h};
    const double up[] = {0, 0, 1};
    face({}, {arc(0), lineBetween(a, b)}), face({}, {arc(h), lineBetween(aboveA, aboveB)});
    show(zq_srf_pln(a.data(), b.data(), aboveA.data()));
    const ZqOwned<zq_spline> bottom(arc(0));
    show(zq_srf_extr_bs(bottom.get(), up, h, 0, h));
    edge(arc(h), r), edge(aboveA, aboveB, r);
    double wanted = h * pi * R * R / 2;
    constexpr int kSlices = 10000;
    for (int i = 0; i < kSlices; ++i) {
        const double z = r * (i + 0.5) / kSlices, inwards = r - std::sqrt(r * r - z * z), left = R - inwards;
        const double section =
            left * left * std::acos(inwards / left) - inwards * std::sqrt(left * left - inwards * inwards);
        wanted -= (pi * R * R / 2 - section) * r / kSlices;
    }
    EXPECT_NEAR(run(), wanted, 5);
}

/// Nothing closes the tip; all else is rounded.
TEST_F(Rounds, LeaveCornersOfFiveEdgesOpen) {
    Outline foot;
    for (int i = 0; i < 5; ++i) foot.push_back({30 * std::cos(0.4 * pi * i), 30 * std::sin(0.4 * pi * i), 0});
    const Place tip{0, 0, 40};
    face({foot});
    for (size_t i = 0; i < 5; ++i) {
        face({{foot[i], foot[(i + 1) % 5], tip}});
        edge(foot[i], tip, 3);
    }
    rim(foot, 3);
    run(Round::IsOpenAtCorner);
    EXPECT_EQ(round->fillets.size(), 10u);
    EXPECT_EQ(round->corners.size(), 5u);
}

/// Edges meet in the tip, however sharp that is: a smaller pyramid, or hipped roof, with a ball all over it. Radii take turns from edge to
/// edge; where they differ, the tip is as high as a ball of one of them leaves it, or between.
TEST_F(Rounds, CloseTheTipOfAPyramid) {
    struct Case {
        Outline foot;
        double within, height, radii[2], volume;  ///< `within`: the radius of the foot's largest circle
    };
    const auto foot = [](double x, double y) { return rectangle(-x, -y, x, y, 0); };
    const Outline triangle{{-10, -10 * std::sqrt(3), 0}, {20, 0, 0}, {-10, 10 * std::sqrt(3), 0}};
    for (const Case& its : {Case{foot(30, 30), 30, 40, {4, 4}, 44611.7},
                            {foot(10, 10), 10, 45, {3, 3}, 5436.4},
                            {foot(10, 10), 10, 45, {7, 7}, 3047.84},
                            {foot(10, 10.01), 10, 45, {3, 3}, 5442.15},
                            {foot(10, 15), 10, 45, {3, 3}, 8306.4},
                            {foot(20, 10), 10, 45, {5, 5}, 9567.49},
                            {foot(10, 10), 10, 45, {3, 2}, 0},
                            {foot(10, 15), 10, 45, {3, 2}, 0},
                            {triangle, 10, 45, {3, 2.7}, 0}}) {
        SCOPED_TRACE(testing::Message() << its.foot.size() << " edges, " << its.foot[0][0] << " by "
                                        << its.foot[0][1] << ", " << its.radii[0] << " and " << its.radii[1]);
        faces.clear(), edges.clear();
        const Place tip{0, 0, its.height};
        const size_t count = its.foot.size();
        face({its.foot});
        for (size_t i = 0; i < count; ++i) {
            face({{its.foot[i], its.foot[(i + 1) % count], tip}});
            edge(its.foot[i], tip, its.radii[i % 2]);
        }
        rim(its.foot, its.radii[1]);
        const double volume = run();
        EXPECT_GT(volume, 0);
        if (its.volume > 0) {
            EXPECT_NEAR(volume / its.volume, 1, 5e-4);
        }

        double top = 0;
        for (const auto* nodes : {&round->fillets, &round->corners})
            for (Dag_node* node : *nodes) {
                const zq_surface& s = *DAG_get_zq_surface(node);
                for (int i = 0; i <= 16; ++i)
                    for (int j = 0; j <= 16; ++j)
                        top = std::max(top, nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), i / 16.),
                                                           std::lerp(s.v.start(), s.v.end(), j / 16.))[2]);
            }
        const auto topOf = [&](double radius) {
            return its.height + radius * (1 - std::hypot(1, its.height / its.within));
        };
        EXPECT_LT(top, topOf(its.radii[1]) + 0.01);
        EXPECT_GT(top, topOf(its.radii[0]) - 0.05);
    }
}

/// Of faces that end in a point there is nothing beyond the tip on which a ball could go on.
TEST_F(Rounds, TellWhereFacesEndInAPoint) {
    const Outline foot = rectangle(-30, -30, 30, 30, 0);
    const Place tip{12, 5, 15};
    face({foot});
    for (size_t i = 0; i < 4; ++i) {
        const ZqOwned<zq_spline> rim(lineBetween(foot[i], foot[(i + 1) % 4])), point(lineBetween(tip, tip));
        show(zq_srf_rule(rim.get(), point.get(), 0, 1));
        edge(foot[i], tip, i % 2 ? 3.5 : 4);
    }
    run(Round::IsOpenAtCorner);
}

/// Where nobody has to go on there, triangles may be surfaces with four sides, one of which is a point.
TEST_F(Rounds, CloseTipsOfFacesThatEndInAPoint) {
    const Outline foot = rectangle(-30, -30, 30, 30, 0);
    const Place tip{0, 0, 15};
    double volumes[2];
    for (const bool isPoint : {false, true}) {
        faces.clear(), edges.clear();
        face({foot});
        for (size_t i = 0; i < 4; ++i) {
            const Place &a = foot[i], &b = foot[(i + 1) % 4];
            const ZqOwned<zq_spline> rim(lineBetween(a, b)), point(lineBetween(tip, tip));
            if (isPoint)
                show(zq_srf_rule(rim.get(), point.get(), 0, 1));
            else
                face({{a, b, tip}});
            edge(a, tip, i % 2 ? 3.5 : 4);
        }
        volumes[isPoint] = run();
    }
    EXPECT_GT(volumes[0], 17900);
    EXPECT_NEAR(volumes[1], volumes[0], 0.5);
}

/// A long edge has one panel beside it, or two, or none for a part of its way. Its radii run along what is rounded.
TEST_F(Rounds, RunAsFarAsTwoFacesMeet) {
    using Walls = std::vector<std::array<double, 2>>;
    for (const Walls& walls : {Walls{{0, 100}}, {{40, 140}}, {{0, 40}, {40, 100}}, {{0, 40}, {60, 100}}}) {
        faces.clear(), edges.clear();
        face({rectangle(0, 0, 100, 50, 0)});
        for (const auto& [from, to] : walls) {
            const Place a{from, 0, 0}, b{to, 0, 0}, up{from, 0, 50};
            show(zq_srf_pln(a.data(), b.data(), up.data()));
        }
        edge({0, 0, 0}, {100, 0, 0}, 5);
        run();
        ASSERT_EQ(round->fillets.size(), walls.size());
        setRadii({{5, 10}});
        ASSERT_EQ(round->fillets.size(), walls.size());
        const double first = walls.front()[0], last = std::min(100., walls.back()[1]);
        for (size_t i = 0; i < walls.size(); ++i) {
            const zq_mmbox& box = *zq_box(DAG_get_zq_surface(round->fillets[i]));
            const double to = std::min(100., walls[i][1]);
            EXPECT_NEAR(box.min[0], walls[i][0], 0.01);
            EXPECT_NEAR(box.max[0], to, 0.01);
            EXPECT_NEAR(box.max[1], 5 + 5 * (to - first) / (last - first), 0.01);
        }
    }
}

/// Their ends needn't be square to the edge, nor alike. Where one panel goes on, the fillet ends there beside the other's corner.
TEST_F(Rounds, EndAsTheirPanelsDo) {
    struct Case {
        double floor, wall;  ///< how far their ends lean along the edge, on 50
        double beyond = 0;   ///< so far the wall goes on
    };
    constexpr double r = 5;
    for (const Case& its : {Case{1, 1}, {10, 10}, {0, -10}, {10, -5}, {10, 0, 20}, {30, 0}, {120, -120}}) {
        faces.clear(), edges.clear();
        face({{{0, 0, 0}, {100, 0, 0}, {100 + its.floor, 50, 0}, {its.floor, 50, 0}}});
        const double from = -its.beyond, to = 100 + its.beyond;
        face({{{from, 0, 0}, {to, 0, 0}, {to + its.wall, 0, 50}, {from + its.wall, 0, 50}}});
        edge({0, 0, 0}, {100, 0, 0}, r);
        run();
        ASSERT_EQ(round->fillets.size(), 1u);
        for (const double end : {0., 100.}) {
            const double out = end > 0 ? 2 : -2;  // a slanted end passes nearer
            for (const Place& foot :
                 {Place{end + its.floor * r / 50, r, 0}, {end + its.wall * r / 50, 0, r}}) {
                EXPECT_LT(awayFromFillet(foot), 0.01) << its.floor << " " << its.wall;
                EXPECT_GT(awayFromFillet({foot[0] + out, foot[1], foot[2]}), 0.5);
            }
        }
        EXPECT_EQ(shells().size(), 1u);
    }
}

/// Wherever the edge begins, each radius is where it was put, and the last one passes over to the first.
TEST_F(Rounds, HaveTheirRadiiInPlaceOnRings) {
    const double R = 40, h = 30, up[] = {0, 0, 1};
    for (const double start : {0., 200.}) {
        const auto circle = [&](double z, double degrees) {
            const double centre[] = {0, 0, z}, angle = degrees * pi / 180;
            const Place from{R * std::cos(angle), R * std::sin(angle), z};
            return zq_bs_carc_ang(centre, up, R, from.data(), 0, 2 * pi);
        };
        faces.clear(), edges.clear();
        face({}, {circle(h, 0)});
        show(zq_srf_extr_bs(ZqOwned<zq_spline>(circle(0, 0)).get(), up, h, 0, h));
        edge(circle(h, start), 2);
        run();
        setLaw({{0.25, 2}, {0.6, 4}});
        ASSERT_EQ(round->fillets.size(), 1u);
        for (const auto& [share, radius] : {std::pair{0.25, 2.}, {0.6, 4.}, {0., 2 + 2 * 0.25 / 0.65}}) {
            const double angle = start * pi / 180 + 2 * pi * share;
            const Place foot{(R - radius) * std::cos(angle), (R - radius) * std::sin(angle), h};
            EXPECT_LT(awayFromFillet(foot), 0.01) << share;
            EXPECT_GT(awayFromFillet({foot[0] * 0.99, foot[1] * 0.99, h}), 0.1) << share;
        }
        setLaw({{0, 4}, {0.5, 0}, {1, 4}});
        const double angle = start * pi / 180 + pi;
        EXPECT_LT(awayFromFillet({R * std::cos(angle), R * std::sin(angle), h}), 0.05);
    }
}

/// What is left of it there is too little to see.
TEST_F(Rounds, PassPlacesWithoutRadius) {
    face({rectangle(0, 0, 100, 50, 0)});
    const Place a{0, 0, 0}, b{100, 0, 0}, up{0, 0, 50};
    show(zq_srf_pln(a.data(), b.data(), up.data()));
    edge(a, b, 5);
    run();
    using Law = std::vector<MO_ValueLaw::Sample>;
    for (const Law& law : {Law{{0, 5}, {0.5, 0}, {1, 5}}, {{0, 0}, {0.3, 0}, {1, 5}}}) {
        setLaw(law);
        EXPECT_LT(awayFromFillet({law[1].parameter * 100, 0, 0}), 0.01);
        EXPECT_NEAR(awayFromFillet(b), 5 * (std::numbers::sqrt2 - 1), 0.01);
    }
}

/// Less than one degree: a fillet would be a sliver.
TEST_F(Rounds, LeaveEdgesThatAreAlmostSmooth) {
    for (const double degrees : {0.9, 2.}) {
        faces.clear(), edges.clear();
        face({rectangle(0, 0, 100, 50, 0)});
        const Place a{0, 0, 0}, b{100, 0, 0}, down{0, -50, -50 * std::tan(degrees * pi / 180)};
        show(zq_srf_pln(a.data(), b.data(), down.data()));
        edge(a, b, 20);
        run();
        EXPECT_EQ(round->fillets.size(), degrees > 1 ? 1u : 0u);
    }
}

/// As where a neighbour's edge ended once.
TEST_F(Rounds, GoOnAlongEdgesInParts) {
    const Outline foot = rectangle(0, 0, 100, 60, 0), top = lifted(foot, 40);
    for (const auto& [radius, others] : {std::pair{5., 5.}, {5., 3.}, {3., 5.}}) {
        double whole = 0;
        for (const bool inParts : {false, true}) {
            faces.clear(), edges.clear();
            prism(foot, 40);
            if (inParts)
                edge(top[0], {40, 0, 40}, radius), edge(top[1], {40, 0, 40}, radius);
            else
                edge(top[0], top[1], radius);
            for (size_t i = 1; i < 4; ++i) edge(top[i], top[(i + 1) % 4], others);
            const double volume = run();
            EXPECT_GT(volume, 2e5);
            EXPECT_EQ(round->fillets.size(), 4u);
            if (inParts)
                EXPECT_NEAR(volume, whole, 0.5) << radius << " " << others;
            else
                whole = volume;
        }
    }
}

TEST_F(Rounds, RoundAnEdgeOnceThatWasPickedFromBothSides) {
    const Outline foot = rectangle(0, 0, 100, 60, 0), top = lifted(foot, 40);
    prism(foot, 40);
    edge(top[0], top[1], 5);
    const double volume = run();
    EXPECT_EQ(round->fillets.size(), 1u);
    faces.clear(), edges.clear();
    prism(foot, 40);
    edge(top[0], top[1], 5), edge(top[1], top[0], 5);
    EXPECT_NEAR(run(), volume, 1e-6);
    EXPECT_EQ(round->fillets.size(), 1u);
}

/// Also opposite the seam of their wall.
TEST_F(Rounds, MayBePickedFromAnywhereOnARing) {
    const double low[] = {0, 0, 0}, high[] = {0, 0, 15}, up[] = {0, 0, 1};
    const auto ring = [&](const double* centre, double radius, double from) {
        const double start[] = {radius * std::cos(from), radius * std::sin(from), centre[2]};
        return zq_bs_carc_ang(centre, up, radius, start, 0, 2 * pi);
    };
    double first = 0;
    for (const double from : {0., 1., pi / 2, pi, 3 * pi / 2}) {
        faces.clear(), edges.clear();
        face({}, {ring(low, 30, 0)}), face({}, {ring(high, 25, 0)});
        show(zq_srf_cne(low, high, 30, 25));
        edge(ring(high, 25, from), 3);
        const double volume = run();
        if (first == 0) first = volume;
        EXPECT_GT(volume, 3e4) << from;
        EXPECT_NEAR(volume, first, 1) << from;
    }
}

/// A wall that is one surface over an outline with corners, as `Extrude` makes it, is as good as a sheet for each side.
TEST_F(Rounds, TakeWallsWithEdgesInside) {
    struct Foot {
        int count, sharp;
        std::vector<ZqOwned<zq_spline>> sides;
        std::vector<Place> corners;
    };
    std::vector<Foot> feet;
    const auto at = [](double angle) { return Place{60 * std::cos(angle), 60 * std::sin(angle), 0}; };
    const auto between = [](const Place& a, const Place& b, double share) {
        return Place{std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share), 0};
    };
    for (const auto& [count, sharp] :
         {std::pair{6, 6}, {6, 5}, {6, 4}, {6, 1}, {3, 1}}) {  // the other corners are arcs
        Foot& foot = feet.emplace_back(count, sharp);
        const double turn = 2 * pi / count, radius = 12 * std::sin(turn / 2) / std::tan(turn / 2);
        for (int i = 0; i < count; ++i) {
            const Place before = at((i - 1) * turn), corner = at(i * turn), next = at((i + 1) * turn);
            const auto isRound = [&](int k) { return k % count >= sharp; };
            if (isRound(i)) {
                const Place start = between(corner, before, 0.1), end = between(corner, next, 0.1);
                const double reach = 60 - radius * (1 / std::cos(turn / 2) - 1);
                const Place middle{reach * corner[0] / 60, reach * corner[1] / 60, 0};
                foot.sides.emplace_back(zq_bs_carc_3pt(start.data(), middle.data(), end.data()));
            } else {
                foot.corners.push_back(corner);
            }
            foot.sides.emplace_back(lineBetween(between(corner, next, isRound(i) ? 0.1 : 0),
                                                between(corner, next, isRound(i + 1) ? 0.9 : 1)));
        }
    }

    const double up[] = {0, 0, 1}, h = 30;
    const auto joined = [&](const Foot& foot, double z) {
        zq_spline* whole = nullptr;
        for (const auto& side : foot.sides) {
            zq_spline* next = zq_copy(side.get());
            if (whole)
                zq_bs_merge(whole, &next);
            else
                whole = next;
        }
        const double way[] = {0, 0, z};
        zq_translate(whole, way);
        return whole;
    };
    for (const Foot& foot : feet)
        for (const auto& [rim, uprights] : {std::pair{4., 0.}, {0., 4.}, {2., 4.}}) {
            SCOPED_TRACE(testing::Message() << foot.sharp << " of " << foot.count << " corners sharp, " << rim
                                            << " and " << uprights);
            double volumes[2];
            for (const bool isOne : {false, true}) {
                faces.clear(), edges.clear();
                face({}, {joined(foot, 0)}), face({}, {joined(foot, h)});
                if (isOne)
                    show(zq_srf_extr_bs(ZqOwned<zq_spline>(joined(foot, 0)).get(), up, h, 0, 1));
                else
                    for (const auto& side : foot.sides) show(zq_srf_extr_bs(side.get(), up, h, 0, 1));
                if (rim > 0) edge(joined(foot, h), rim);
                for (const Place& corner : foot.corners)
                    if (uprights > 0) edge(corner, {corner[0], corner[1], h}, uprights);
                volumes[isOne] = run();
            }
            EXPECT_GT(volumes[1], 1e4);
            EXPECT_NEAR(volumes[1], volumes[0], 1);
        }
}

/// The rim of a can, picked as one ring, whatever its lid is made of.
TEST_F(Rounds, RunAllAroundLidsInParts) {
    const double R = 40, h = 30, up[] = {0, 0, 1};
    const auto at = [&](double angle) { return Place{R * std::cos(angle), R * std::sin(angle), h}; };
    const auto arc = [&](double z, double from, double angle) {
        const double centre[] = {0, 0, z};
        Place start = at(from);
        start[2] = z;
        return zq_bs_carc_ang(centre, up, R, start.data(), 0, angle);
    };
    double whole = 0;
    for (const bool inParts : {false, true})
        for (const double start : {0., 2.}) {
            faces.clear(), edges.clear();
            face({}, {arc(0, 0, 2 * pi)});
            show(zq_srf_extr_bs(ZqOwned<zq_spline>(arc(0, 0, 2 * pi)).get(), up, h, 0, h));
            if (inParts)
                for (const double from : {1., 1. + pi})
                    face({}, {arc(h, from, pi), lineBetween(at(from), at(from + pi))});
            else
                face({}, {arc(h, 0, 2 * pi)});
            edge(arc(h, start, 2 * pi), 5);
            const double volume = run();
            if (whole == 0) whole = volume;
            EXPECT_GT(volume, 1.4e5);
            EXPECT_NEAR(volume, whole, 2) << inParts << " " << start;
        }
}

class Trays : public WithBodies {
 protected:
    /// The sides of a frame with round corners, counter-clockwise.
    /// The last corner may be a sharp one.
    static std::vector<zq_spline*> frame(double length, double width, double r, double z,
                                         bool isSharp = false) {
        std::vector<zq_spline*> sides;
        const double up[] = {0, 0, 1}, size[] = {length / 2, width / 2};
        for (int i = 0; i < 4; ++i) {
            const double c = std::cos(i * pi / 2), s = std::sin(i * pi / 2), far = size[i % 2],
                         out = size[(i + 1) % 2];
            const auto at = [&](double x, double y) { return Place{c * x - s * y, s * x + c * y, z}; };
            const double before = isSharp && i == 0 ? 0 : r, behind = isSharp && i == 3 ? 0 : r;
            const Place corner = at(far - behind, -out), centre = at(far - r, r - out);
            sides.push_back(lineBetween(at(before - far, -out), corner));
            if (behind > 0) sides.push_back(zq_bs_carc_ang(centre.data(), up, r, corner.data(), 0, pi / 2));
        }
        return sides;
    }
    static ZqOwned<zq_spline> merged(std::vector<zq_spline*> sides) {
        const std::vector<ZqOwned<zq_spline>> owned(sides.begin(), sides.end());
        ZqOwned<zq_spline> all(zq_bs_copy(sides[0]));
        for (size_t i = 1; i < sides.size(); ++i) zq_bs_tmerge(all.get(), sides[i]);
        return all;
    }
    /// Along the foot of the walls, inside.
    FilletSrf& fillet(double radius, int status = 0) {
        auto made = std::make_unique<FilletSrf>();
        made->first = {faces[0]}, made->second = {faces[1]};
        const auto normal = [&](int i) {
            qxLinear::Point P;
            qxLinear::Vector N;
            zq_eval2_0normal(0.3, 0.5, DAG_get_zq_surface(faces[i]), P.data(), N.data());
            return std::pair(P, N);
        };
        const auto& [place, out] = normal(1);
        made->isFirstFlipped = normal(0).second[2] < 0;
        made->isSecondFlipped =
            out[0] * place[0] + out[1] * (place[1] - 1) > 0;  // all trays here lie round (0, 1)
        made->settings.radius = radius, made->settings.trim = EndTrim::Surfaces;
        return install(std::move(made), status);
    }
    static double areaOf(const std::vector<Output<Dag_node*>>& sheets) {
        double area = 0;
        for (Dag_node* node : sheets) area += zq_area_srf(DAG_get_zq_surface(node), 1e-6);
        return area;
    }
};

/// The walls of a frame are one sheet or several. Where a ball of their radius fills the corners, little may be left between both rims.
TEST_F(Trays, KeepWhatIsBetweenTwoRounds) {
    struct Frame {
        double width, corner, radius, height;
        bool isInPieces;
        int status = 0;
    };
    const double up[] = {0, 0, 1};
    for (const Frame& its :
         {Frame{30, 5, 5, 10.25, true}, {20, 5, 5, 12.5, false}, {20, 3, 5, 10, false, Round::HasNoRoom}}) {
        SCOPED_TRACE(testing::Message() << its.width << " " << its.radius << " " << its.height);
        faces.clear(), edges.clear();
        const auto sides = [&](double z) { return frame(30, its.width, its.corner, z); };
        for (const double z : {0., its.height}) {
            face({}, sides(z));
            for (zq_spline* side : sides(z)) edge(side, its.radius);
        }
        std::vector<ZqOwned<zq_spline>> foot;
        if (its.isInPieces)
            for (zq_spline* side : sides(0)) foot.emplace_back(side);
        else
            foot.push_back(merged(sides(0)));
        for (const auto& side : foot) show(zq_srf_extr_bs(side.get(), up, its.height, 0, its.height));
        auto made = std::make_unique<Round>();
        for (Dag_node* face : faces) made->surfaces.push_back(face);
        for (const auto& [edge, radius] : edges) made->addEdge(edge, radius);
        made->trim = EndTrim::Surfaces;
        round = &install(std::move(made), its.status);
        if (!its.isInPieces) continue;  // triangles beside edges that stand still would take long
        const double r = its.radius;
        // Layer by layer the frame is narrower by what the ball leaves out.
        double wanted = 0;
        constexpr int kLayers = 4000;
        for (int i = 0; i < kLayers; ++i) {
            const double z = its.height * (i + 0.5) / kLayers, deep = r - std::min({z, its.height - z, r}),
                         in = r - std::sqrt(r * r - deep * deep), corner = its.corner - in;
            wanted +=
                ((30 - 2 * in) * (its.width - 2 * in) - (4 - pi) * corner * corner) * its.height / kLayers;
        }
        EXPECT_NEAR(volume(), wanted, 1e-3 * wanted);
    }
}

/// Round a corner of its own radius the fillet of a rim touches the lid in one place for a while.
TEST_F(Trays, AreRoundedByTheirOwnCornersWhereverTheirWallBegins) {
    constexpr double kLength = 10, kWidth = 4, kHeight = 2, r = 0.5;
    const double up[] = {0, 0, 1};
    const double wanted = kHeight * (kLength * kWidth - (4 - pi) * r * r) -
                          (1 - pi / 4) * r * r * 2 * (kLength + kWidth - 4 * r) -
                          2 * pi * r * r * r * (0.5 - 1. / 3);  // of a cylinder a half ball is left
    // A square corner has more: all of its upright, and above that what two cylinders have in common, for a part of a ball.
    const double more = (1 - pi / 4) * r * r * (kHeight - r) + (2. / 3 - pi / 6) * r * r * r;
    for (const bool isSharp : {false, true})
        for (int first = 0; first < (isSharp ? 7 : 8); ++first)
            for (const bool isReversed : {false, true}) {
                if (isSharp && isReversed) continue;  // meshes of such lids take a while
                SCOPED_TRACE(testing::Message() << isSharp << " " << first << " " << isReversed);
                const auto sides = [&](double z) {
                    auto all = frame(kLength, kWidth, r, z, isSharp);
                    std::ranges::rotate(all, all.begin() + first);
                    if (!isReversed) return all;
                    std::ranges::reverse(all);
                    for (zq_spline* side : all) zq_bs_rev_dir(side);
                    return all;
                };
                faces.clear(), edges.clear();
                face({}, sides(0)), face({}, sides(kHeight));
                show(zq_srf_extr_bs(merged(sides(0)).get(), up, kHeight, 0, kHeight));
                for (zq_spline* side : sides(kHeight)) edge(side, r);
                const double its = wanted + (isSharp ? more : 0);
                EXPECT_NEAR(run(), its, 0.02);
                setRadius(r / 2), setRadius(r);
                const zq_face* const lid = DAG_get_first_trim_region(faces[1]);
                const auto &u = lid->surface->u, &v = lid->surface->v;
                EXPECT_EQ(ZQI_isParameterValueActive(lid, std::midpoint(u.start(), u.end()),
                                                     std::midpoint(v.start(), v.end())),
                          1);
            }
}

/// Also where an arc and a line meet, or two lines at a sharp angle: a ball leaves such a floor before it comes to the corner.
TEST_F(Trays, HaveTheSameFilletWhereverTheirFloorEnds) {
    const double up[] = {0, 0, 1}, centre[] = {0, 0, 0}, start[] = {50, 0, 0};
    const auto halfDisc = [&] {
        return std::vector{lineBetween({-50, 0, 0}, {50, 0, 0}),
                           zq_bs_carc_ang(centre, up, 50, start, 0, pi)};
    };
    const auto triangle = [] {
        return std::vector{lineBetween({-50, 0, 0}, {50, 0, 0}), lineBetween({50, 0, 0}, {-50, 60, 0}),
                           lineBetween({-50, 60, 0}, {-50, 0, 0})};
    };
    for (const std::function<std::vector<zq_spline*>()>& sides :
         {std::function<std::vector<zq_spline*>()>(halfDisc), {triangle}}) {
        double areas[2];
        for (const bool goesOn : {false, true}) {
            faces.clear();
            if (goesOn)
                face({rectangle(-100, -100, 100, 100, 0)});
            else
                face({}, sides());
            show(zq_srf_extr_bs(merged(sides()).get(), up, 30, 0, 30));
            areas[goesOn] = areaOf(fillet(5).surfaces);
        }
        EXPECT_NEAR(areas[0], areas[1], 0.1);
    }
}

/// The outer rim's fillet ends just where the walls' old corner inside was.
TEST_F(Trays, KeepTheirThinRimsWhileTheirRadiiChange) {
    constexpr double kThick = 3, kHeight = 30, kOuter = 8;
    const Outline foot = rectangle(0, 0, 240, 160, 0),
                  floor = rectangle(kThick, kThick, 240 - kThick, 160 - kThick, kThick);
    const Outline rims[] = {lifted(foot, kHeight), lifted(floor, kHeight - kThick)};
    face({foot}), face({rims[0], rims[1]}), face({floor});
    walls(foot, kHeight), walls(floor, kHeight - kThick);
    uprights(foot, kHeight, kOuter), uprights(floor, kHeight - kThick, kOuter - kThick);
    for (const Outline& its : rims) rim(its, 1);
    const double before = run();
    EXPECT_GT(before, 0);
    for (const double factor : {0.8, 1 / 0.8}) {
        MO_cmd_edit(round->command(), [=](BaseCommand& command) {
            for (RoundedEdge& edge : static_cast<Round&>(command).edges)
                for (MO_ValueLaw::Sample& sample : edge.radius.samples) sample.value *= factor;
            return true;
        });
        MSG_send_update();
        EXPECT_EQ(round->command()->status, 0);
    }
    EXPECT_NEAR(volume(), before, 0.1);
}

/// Fillets touch their sides within the tolerances, and offsets as far away as that don't come together exactly. They are there, and the
/// status says that they are off.
TEST_F(Trays, CanBeMadeThickAtAnySize) {
    const double up[] = {0, 0, 1};
    for (const double distance : {10., 20.}) {
        faces.clear();
        face({}, frame(1000, 1000, 100, 0));
        show(zq_srf_extr_bs(merged(frame(1000, 1000, 100, 0)).get(), up, 300, 0, 300));
        faces.push_back(fillet(50).surfaces.at(0));
        auto made = std::make_unique<SurfaceOffsetTool>();
        for (Dag_node* node : faces) made->surfaces.emplace_back(DagNodeInstance(node));
        made->distance = distance;
        SurfaceOffsetTool& tool = *made;
        MO_Command* const command = MO_cmd_add(SurfaceOffsetTool::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(command));
        const int status = MO_cmd_execute(command);
        EXPECT_TRUE(status == 0 || status == SurfaceOffsetTool::StaysOff) << status;
        EXPECT_LT(tool.deviation, 0.01);
        for (const SurfaceInShell& its : tool.surfaces) EXPECT_FALSE(its.first.nodes.empty());
    }
}

/// Where lines run on into arcs, their walls have no creases that a ball couldn't pass.
TEST_F(Trays, RoundTheRimsOfThickenedPlates) {
    face({}, frame(136, 48, 18, 0));
    edge(merged(frame(136, 48, 18, 0)).release(), 1);
    auto thick = std::make_unique<SurfaceOffsetTool>();
    thick->surfaces.emplace_back(DagNodeInstance(faces[0]));
    thick->distance = 3, thick->makesWalls = true;
    const SurfaceOffsetTool& tool = install(std::move(thick));
    auto made = std::make_unique<Round>();
    made->surfaces = {faces[0]};
    for (Dag_node* wall : tool.walls) made->surfaces.push_back(wall);
    made->addEdge(edges[0].first, edges[0].second);
    EXPECT_EQ(install(std::move(made)).fillets.size(), 1u);
}

/// Lids grow up to the fillet of a notch, also where that is narrow and its walls bend away from each other.
TEST_F(Rounds, FillNarrowNotches) {
    constexpr double kHeight = 10;
    const auto bent = [](const Place& a, const Place& b, const Place& c) {
        return zq_bs_carc_3pt(a.data(), b.data(), c.data());
    };
    for (const bool isBent : {false, true}) {
        SCOPED_TRACE(isBent);
        faces.clear(), edges.clear();
        const double high = isBent ? 0 : 200;
        std::vector<ZqOwned<zq_spline>> outline;
        for (zq_spline* side :
             {isBent ? bent({20, 0, 0}, {10, 9, 0}, {0, 0, 0}) : lineBetween({20, high, 0}, {0, 0, 0}),
              isBent ? bent({0, 0, 0}, {-10, 9, 0}, {-20, 0, 0}) : lineBetween({0, 0, 0}, {-20, high, 0}),
              lineBetween({-20, high, 0}, {-20, -20, 0}), lineBetween({-20, -20, 0}, {20, -20, 0}),
              lineBetween({20, -20, 0}, {20, high, 0})})
            outline.emplace_back(side);
        const double up[] = {0, 0, 1};
        for (const auto& side : outline) show(zq_srf_extr_bs(side.get(), up, kHeight, 0, 1));
        for (const double z : {0., kHeight}) {
            std::vector<zq_spline*> lid;
            for (const auto& side : outline) {
                lid.push_back(zq_bs_copy(side.get()));
                const double lift[] = {0, 0, z};
                zq_translate(lid.back(), lift);
            }
            face({}, lid);
        }
        const double sharp = volumeOf(shellsOf(faces));
        edge({0, 0, 0}, {0, 0, kHeight}, 2);
        const double filled = (run() - sharp) / kHeight;
        EXPECT_GT(filled, 0);
        ASSERT_EQ(round->corners.size(), 2u);
        for (Dag_node* patch : round->corners) EXPECT_NEAR(PatchworkTrims::areaOf(patch), filled, 0.01);
    }
}

/// Rings begin at the seam, where fitted offsets have a slight crease.
TEST_F(Trays, RoundTheRimsOfThickenedVases) {
    auto skin = std::make_unique<Skin>();
    for (const auto& [radius, height] : {std::pair(20., 0.), {30., 40.}, {15., 80.}})
        skin->sections.emplace_back(on(circle(radius, height)));
    faces = {install(std::move(skin)).surface};
    auto thick = std::make_unique<SurfaceOffsetTool>();
    thick->surfaces.emplace_back(DagNodeInstance(faces[0]));
    thick->distance = 2, thick->makesWalls = true;
    const SurfaceOffsetTool& tool = install(std::move(thick));
    faces.push_back(tool.resultsOn(0)[0]);
    for (Dag_node* wall : tool.walls) {
        faces.push_back(wall);
        for (const double v : {0., 1.})
            edges.emplace_back(MoContact(DagNodeInstance(wall), MO_CmdContact::AtU, v), 0.5);
    }
    const double sharp = volumeOf(shellsOf(faces)), rounded = run();
    EXPECT_GT(rounded, 0.99 * sharp);
    EXPECT_LT(rounded, sharp);
}

/// From soft corners the wall's edges rise into sharp ones. At both rims the fillets beside such an edge meet on a line that bulges beyond
/// their ends.
TEST_F(Trays, RoundTheRimsOfDuctsFromSoftCornersToSharpOnes) {
    constexpr double kHeight = 30;
    struct {
        double soft, top, radius;
    } const cases[] = {{10, 40, 2}, {4, 24, 3}};
    for (const auto& [soft, top, radius] : cases) {
        SCOPED_TRACE(soft);
        faces.clear(), edges.clear();
        const ZqOwned<zq_spline> rings[] = {merged(frame(40, 40, soft, 0)),
                                            merged(frame(top, top, 0, kHeight))};
        auto skin = std::make_unique<Skin>();
        for (const auto& ring : rings) skin->sections.emplace_back(on(add(zq_bs_copy(ring.get()))));
        faces = {install(std::move(skin)).surface};
        for (const auto& ring : rings) {
            face({}, {zq_bs_copy(ring.get())});
            edge(zq_bs_copy(ring.get()), radius);
        }
        const double sharp = volumeOf(shellsOf(faces)), rounded = run();
        EXPECT_GT(rounded, 0.97 * sharp);
        EXPECT_LT(rounded, sharp);
    }
}

}  // namespace
