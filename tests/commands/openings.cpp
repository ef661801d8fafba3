// Openings with any number of sides, closed while what lies around them is edited.
#include "application/change.h"
#include "commands/construction/multi_blend.h"
#include "commands/surfaces/skin.h"
#include "commands/surfaces/square.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Openings cut into a sphere are best closed by the sphere itself, so the distance from it tells
// how good a blend is without any reference surface. The tests on other shapes build their own
// surroundings and look at normals or at the status instead.
class Openings : public WithCommands {
 protected:
    static constexpr double kRadius = 100;
    // This runs before each test, so a test may move the sphere without an effect on the others.
    void SetUp() override {
        Scene::SetUp();
        const double centre[] = {0, 0, 0};
        sphere = DAG_new_surface_node(zq_srf_sph(centre, kRadius), "sphere");
        DAG_insert_below(VO_getWorld(), sphere);
    }
    /// Its sides are straight in the sphere's parameters.
    std::unique_ptr<MultiBlend> around(int sides) const {
        const zq_surface& s = *DAG_get_zq_surface(sphere);
        // The corners lie on an ellipse around 0.37 and 0.52 of the two ranges, which keeps them
        // away from the borders of the parameters. The 0.3 turns them off the axes: with four
        // sides the first one lies at 27 degrees.
        const auto corner = [&](int k) {
            const double angle = 2 * M_PI * (k + 0.3) / sides;
            return std::array{std::lerp(s.u.start(), s.u.end(), 0.37 + 0.06 * std::cos(angle)),
                              std::lerp(s.v.start(), s.v.end(), 0.52 + 0.1 * std::sin(angle))};
        };
        auto made = std::make_unique<MultiBlend>();
        for (int k = 0; k < sides; ++k) {
            zq_spline* side = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
            // The remainder leads the last side back to corner 0: with five sides, side 4 runs
            // from corner 4 to corner 0. Both ends come from the same formula with the same k, so
            // neighbours meet exactly. The temporary array lives until the copy is done.
            for (const int end : {0, 1}) std::copy_n(corner((k + end) % sides).data(), 2, side->cv(end));
            MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(sphere, side);
            made->contacts.emplace_back(MoContact(DagNodeInstance(sphere), curve));
        }
        return made;
    }
    // Returns the largest distance of any sample from the sphere of that radius around (x, 0, 0),
    // on a grid of 21 by 21 places per surface. It is 0 for an empty list, so the number of
    // surfaces has to be checked separately.
    static double off(const std::vector<Output<Dag_node*>>& surfaces, double x = 0, double radius = kRadius) {
        double most = 0;
        for (Dag_node* node : surfaces) {
            // The copy is in world space, so surfaces below a moved node are measured where they
            // really are.
            const auto s = MO_copy_world_surface(node);
            for (int i = 0; i <= 20; ++i)
                for (int j = 0; j <= 20; ++j) {
                    const auto P = at(*s, std::lerp(s->u.start(), s->u.end(), i / 20.),
                                      std::lerp(s->v.start(), s->v.end(), j / 20.));
                    most = std::max(most, std::abs(std::hypot(P[0] - x, P[1], P[2]) - radius));
                }
        }
        return most;
    }
    Dag_node* sphere;
};

TEST_F(Openings, WithAnyNumberOfSidesClose) {
    // The blends pile up in one scene, each on its own curves on the same sphere.
    for (const int sides : {3, 4, 5, 6, 8, 11}) {
        MultiBlend& blend = install(around(sides));
        // Four sides are closed by a single surface. With any other number there is one surface
        // per side, and these come with a star, which has to lie on the sphere too.
        EXPECT_EQ(blend.surfaces.size(), sides == 4 ? 1 : sides);
        EXPECT_LT(off(blend.surfaces), 0.02) << sides;
        EXPECT_EQ(blend.hasStar, sides != 4);
        if (!blend.hasStar) continue;
        EXPECT_NEAR(std::hypot(blend.star[0], blend.star[1], blend.star[2]), kRadius, 0.02);
        // The star seen from the centre is as long as the radius, so its product with a unit
        // normal reaches 100 only if the normal points along it: 99.99 allows less than one
        // degree. The sign is left open, as the normal may look inwards.
        EXPECT_NEAR(std::abs(dot(qxLinear::Vector(blend.star), blend.starNormal)), kRadius, 0.01);
    }
}

/// The middle of a side lies right beside a knot of its curve there.
TEST_F(Openings, HaveNoBumpsWhereSidesAreCut) {
    // The last value moves the opening along u, in parameter units from the start of the range and
    // not as a fraction of it.
    for (const auto& [radius, sides, at] : {std::tuple{300., 3, 1.}, {600., 5, 1.2}, {2000., 6, 1.2}}) {
        const double centre[] = {0, 0, 0};
        Dag_node* ball = DAG_new_surface_node(zq_srf_sph(centre, radius), "ball");
        DAG_insert_below(VO_getWorld(), ball);
        const zq_surface& s = *DAG_get_zq_surface(ball);
        auto made = std::make_unique<MultiBlend>();
        for (int k = 0; k < sides; ++k) {
            zq_spline* side = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
            for (const int end : {0, 1}) {
                // Here the last side ends at a full turn plus 0.3 instead of going back to the
                // first angle, so it meets the first side only up to rounding.
                const double angle = 2 * M_PI * (k + end) / sides + 0.3;
                side->cv(end)[0] = s.u.start() + at + 0.4 * std::cos(angle);
                side->cv(end)[1] = (s.v.start() + s.v.end()) / 2 + 0.4 * std::sin(angle);
            }
            made->contacts.emplace_back(
                MoContact(DagNodeInstance(ball), DAG_create_curve_on_surface(ball, side)));
        }
        // The tolerance grows with the ball: 0.03 for a radius of 300 and 0.2 for 2000.
        EXPECT_LT(off(install(std::move(made)).surfaces, 0, radius), 1e-4 * radius) << radius;
    }
}

/// Three fillets of a box end before they meet: their ends and a line on each of its planes are the sides. Curvature leaps in all
/// corners of such an opening.
TEST_F(Openings, InTheCornerOfABoxAreCalm) {
    constexpr double kFillet = 20, kLength = 100;
    for (const double end : {30., 40., 60.}) {
        auto made = std::make_unique<MultiBlend>();
        // The contact is always the border at v = 0, so each surface passed in must have its edge
        // on the opening there.
        const auto addSide = [&](zq_surface* beside) {
            Dag_node* node = DAG_new_surface_node(beside, "beside");
            DAG_insert_below(VO_getWorld(), node);
            made->contacts.emplace_back(MoContact(DagNodeInstance(node), MO_CmdContact::AtV, 0));
        };
        for (int axis = 0; axis < 3; ++axis) {
            const int a = (axis + 1) % 3, b = (axis + 2) % 3;
            // Coordinates are given relative to the current axis, so the same code builds all
            // three corners' worth of sides. The axes a and b follow it cyclically, which keeps
            // the system right-handed and the arcs turning the same way.
            const auto at = [&](double alongA, double alongB, double along = 0) {
                qxLinear::Point point;
                point[axis] = along, point[a] = alongA, point[b] = alongB;
                return point;
            };
            // In (a, b) the arc starts at (0, 20) and turns by 90 degrees around (20, 20) to end
            // at (20, 0). It so touches the planes a = 0 and b = 0, which are faces of the box.
            const qxLinear::Point centre = at(kFillet, kFillet, end), start = at(0, kFillet, end),
                                  way = at(0, 0, 1);
            const ZqOwned<zq_spline> arc(
                zq_bs_carc_ang(centre.data(), way.data(), kFillet, start.data(), 0, M_PI / 2));
            // The extrusion leads away from the opening, from `end` up to the box's full length,
            // so the arc itself is its border at v = 0.
            addSide(zq_srf_extr_bs(arc.get(), way.data(), kLength - end, 0, 1));
            // The first and third point make the edge at v = 0. For end = 30 it runs from (30, 20)
            // to (20, 30) in the plane of the box, and both are ends of the neighbouring fillets'
            // arcs, so the six sides form a closed ring.
            addSide(zq_srf_bilin(at(end, kFillet).data(), at(kLength, kFillet).data(),
                                 at(kFillet, end).data(), at(kFillet, kLength).data()));
        }
        // Where a round and a flat side leave a corner at a slant, only short spans keep the kink within the tolerances.
        MultiBlend& blend = install(std::move(made));
        ASSERT_EQ(blend.surfaces.size(), 6);
        // Exchanging the axes cyclically maps the opening onto itself, so its star has to lie on
        // the diagonal.
        EXPECT_NEAR(blend.star[0], blend.star[1], 1e-3);
        EXPECT_NEAR(blend.star[0], blend.star[2], 1e-3);
        double least = 1;  // of the normals' part along the diagonal: on the box itself it is 0.58
        for (Dag_node* node : blend.surfaces)
            for (int i = 0; i <= 20; ++i)
                for (int j = 0; j <= 20; ++j) {
                    const zq_surface& s = *DAG_get_zq_surface(node);
                    qxLinear::Vector normal;
                    zq_eval2_normal(std::lerp(s.u.start(), s.u.end(), i / 20.),
                                    std::lerp(s.v.start(), s.v.end(), j / 20.), &s, ZQ_AFTER, normal.data());
                    // This is the product with the unit vector along (1, 1, 1). The absolute value
                    // leaves open which way a surface faces; a fold would still show, because the
                    // normals pass through 0 there.
                    least = std::min(least, std::abs(normal[0] + normal[1] + normal[2]) / std::sqrt(3));
                }
        EXPECT_GT(least, 0.45) << end;
    }
}

/// One panel turns over beside its edge, so that the opening's corners look to all sides.
TEST_F(Openings, AmongPanelsThatTiltClose) {
    constexpr double kFlat = M_PI / 4, kDepth = 40, kBulge = 12;
    // The comma puts the node into the scene first and then returns its instance for the contact.
    const auto show = [](Dag_node* node) {
        return DAG_insert_below(VO_getWorld(), node), DagNodeInstance(node);
    };
    for (const double turn : {60., 85., -100., -120.}) {
        auto made = std::make_unique<MultiBlend>();
        const qxLinear::Point corners[2][2] = {{{-15, 0, 0}, {-15, 100, 0}}, {{15, 0, 0}, {15, 100, 0}}};
        qxLinear::Vector ways[2][2];  // off the opening
        for (const int side : {0, 1})
            for (const int end : {0, 1}) {
                // Only one corner is turned. At 45 + 60 = 105 degrees the cosine is negative, so
                // the panel there leads down and back under the opening; at 45 - 100 = -55 degrees
                // it rises instead.
                const double tilt = kFlat + (side == 0 && end == 1 ? turn * M_PI / 180 : 0);
                ways[side][end] = {(side ? 1 : -1) * std::cos(tilt), 0, -std::sin(tilt)};
            }
        for (const int side : {0, 1}) {
            const qxLinear::Point *its = corners[side],
                                  far[] = {its[0] + kDepth * ways[side][0], its[1] + kDepth * ways[side][1]};
            zq_surface* panel = zq_srf_bilin(its[0].data(), far[0].data(), its[1].data(), far[1].data());
            made->contacts.emplace_back(
                MoContact(show(DAG_new_surface_node(panel, "panel")), MO_CmdContact::AtV, 0));
        }
        // The two remaining sides are free curves without a surface beside them. Their inner
        // control points lie opposite to the panels' ways, so they leave the corners in line with
        // the panels. They are added after both panels, so the contacts don't come in their order
        // around the opening.
        for (const int end : {0, 1}) {
            zq_spline* line = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
            const qxLinear::Point points[] = {corners[0][end], corners[0][end] - kBulge * ways[0][end],
                                              corners[1][end] - kBulge * ways[1][end], corners[1][end]};
            for (const int i : {0, 1, 2, 3}) std::copy_n(points[i].data(), 3, line->cv(i));
            made->contacts.emplace_back(MoContact(show(DAG_new_spline_node(line, "side"))));
        }
        MultiBlend& blend = install(std::move(made));
        EXPECT_EQ(blend.command()->status, 0) << turn;
        EXPECT_EQ(blend.surfaces.size(), 1) << turn;
    }
}

/// Arched rims of panels that lean otherwise contradict each other at the corners. A square has kinks there, but doesn't fold.
TEST_F(Openings, AmongLeaningPanelsWithArchesStayCalm) {
    struct Frame {
        double width, depth, arch, lean, leanBeside;
    };
    for (const auto& [width, depth, arch, lean, leanBeside] : {Frame{200, 200, 20, 0, 0},
                                                               {100, 60, 20, 0, 0},
                                                               {200, 200, 5, 20, 20},
                                                               {100, 60, 5, 45, 45},
                                                               {100, 60, 0, 30, -30},
                                                               {100, 60, 5, -17, 17}})
        for (const int order : {1, 2}) {
            auto made = std::make_unique<Square>();
            // The same order is asked for on all four sides, so at each corner two demands meet
            // that can't both be kept.
            made->continuity = {order, order, order, order};
            for (int side = 0; side < 4; ++side) {
                const double angle = (side % 2 ? leanBeside : lean) * M_PI / 180;
                // The tables hold the cosines and sines of quarter turns as exact numbers, so the
                // corners of neighbouring panels coincide. For a frame of 100 by 60, side 0 is 50
                // to each side of its middle and 30 away from the centre, side 1 the other way
                // round.
                const double c[] = {1, 0, -1, 0}, s[] = {0, 1, 0, -1}, along = (side % 2 ? depth : width) / 2,
                             out = (side % 2 ? width : depth) / 2;
                zq_surface* panel = zq_bld_srf_Bez(3, 3, 1, 0);
                for (const int i : {0, 1, 2, 3})
                    for (const int j : {0, 1}) {
                        const double x = along * (2 * i / 3. - 1), y = out + 60 * j * std::cos(angle);
                        // Only the two inner control points are raised, so the corners stay at z =
                        // 0 and the rim rises to three quarters of the arch: 15 for 20. A positive
                        // lean lets the panel drop outwards.
                        const qxLinear::Point point(c[side] * x + s[side] * y, s[side] * x - c[side] * y,
                                                    (i % 3 ? arch : 0) - 60 * j * std::sin(angle));
                        std::copy_n(point.data(), 3, panel->cv(i, j));
                    }
                Dag_node* node = DAG_new_surface_node(panel, "panel");
                DAG_insert_below(VO_getWorld(), node);
                made->sides.emplace_back(MoContact(DagNodeInstance(node), MO_CmdContact::AtV, 0));
            }
            // The kinks at the corners are reported, and the square is made nevertheless.
            const Square& square = install(std::move(made), Square::IsNotSmooth);
            const zq_surface& s = *DAG_get_zq_surface(square.surface);
            double least = 1;  // of the normals' part upwards
            for (int i = 0; i <= 40; ++i)
                for (int j = 0; j <= 40; ++j)
                    least = std::min(
                        least, std::abs(nurbs::normalAt(s, std::lerp(s.u.start(), s.u.end(), i / 40.),
                                                        std::lerp(s.v.start(), s.v.end(), j / 40.))[2]));
            // The normals may lean by up to 60 degrees. Where the surface folded over, they would
            // pass through the horizontal and thus through 0.
            EXPECT_GT(least, 0.5) << width << " " << arch << " " << lean << " " << leanBeside << " " << order;
        }
}

/// The last ring of a mirror housing. It crosses the seam of the surface that it ends.
TEST_F(Openings, AtTheNoseOfAHousingAreSmooth) {
    for (const auto& [width, height, depth] :
         {std::tuple{12.7, 7.5, 8.}, {12.9, 6.975, 9.5}, {9., 6.9, 10.}, {12., 9., 11.5}}) {
        auto skin = std::make_unique<Skin>();
        for (const double share : {0., 0.35, 0.7, 0.92}) {
            // The rings shrink like the sections of an ellipsoid: at a share of 0.92 the size is
            // about 0.39, so the last ring of the first housing is about 5 wide to each side
            // instead of 12.7.
            const double size = std::sqrt(1 - share * share), w = size * width, h = size * height,
                         round = 0.7 * h;
            const double points[12][2] = {{-w, round - h}, {-w, -h},       {round - w, -h}, {w - round, -h},
                                          {w, -h},         {w, round - h}, {w, h - round},  {w, h},
                                          {w - round, h},  {round - w, h}, {-w, h},         {-w, h - round}};
            zq_spline* ring = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 12, 0, ZQ_FORM_PERIODIC, 0);
            // A periodic spline has more control points than the 12 that differ, and the remainder
            // lets the additional ones repeat the first.
            for (int i = 0; i < ring->cvCount(); ++i) {
                double* const cv = ring->cv(i);
                cv[0] = -depth * share, cv[1] = points[i % 12][0], cv[2] = points[i % 12][1];
            }
            Dag_node* const node = DAG_new_spline_node(ring, "ring");
            DAG_insert_below(VO_getWorld(), node);
            skin->sections.emplace_back(on(node));
        }
        Dag_node* const housing = install(std::move(skin)).surface;
        const zq_surface& s = *DAG_get_zq_surface(housing);
        // The skin may be closed in u or in v. The opening lies at the end of the other direction,
        // and this one border is the whole outline, so the blend gets a single contact.
        const bool runsRoundInU = s.u.form != ZQ_FORM_OPEN;
        auto blend = std::make_unique<MultiBlend>();
        blend->contacts.emplace_back(MoContact(DagNodeInstance(housing),
                                               runsRoundInU ? MO_CmdContact::AtV : MO_CmdContact::AtU,
                                               runsRoundInU ? s.v.end() : s.u.end()));
        EXPECT_EQ(install(std::move(blend)).command()->status, 0) << width;
    }
}

/// Planes of its corners, taken from one to the next, would come back upside down.
TEST_F(Openings, WithWavyOutlinesAreFound) {
    const qxLinear::Point corners[] = {
        {-10.1, 25.8, 6.2}, {37.4, 10.2, -5.4}, {29.6, -14.6, 9.5}, {-50.5, -16.7, -2.6}};
    auto made = std::make_unique<MultiBlend>();
    for (int k = 0; k < 4; ++k) {
        const qxLinear::Point &from = corners[k], &to = corners[(k + 1) % 4];
        // Seen from above the corners follow each other clockwise, so the left of each side is
        // outside: for the first one this gives (15.6, 47.5) before it is normalized.
        qxLinear::Vector out(from[1] - to[1], to[0] - from[0], 0);
        out.normalize();
        // The middle control point is 10 outside, which bows the quadratic side by 5.
        const qxLinear::Point side[] = {from, from + 0.5 * (to - from) + 10 * out, to};
        // The panels rise by 26 while they lean 15 inwards over the opening, at about 60 degrees.
        const qxLinear::Vector steep = -15 * out + qxLinear::Vector(0, 0, 26);
        zq_surface* panel = zq_bld_srf_Bez(3, 2, 1, 0);
        for (const int i : {0, 1, 2})
            for (const int j : {0, 1}) std::copy_n((side[i] + j * steep).data(), 3, panel->cv(i, j));
        Dag_node* node = DAG_new_surface_node(panel, "panel");
        DAG_insert_below(VO_getWorld(), node);
        made->contacts.emplace_back(MoContact(DagNodeInstance(node), MO_CmdContact::AtV, 0));
    }
    // Such an outline can't be closed smoothly, and the status says so, but there have to be
    // surfaces.
    EXPECT_FALSE(install(std::move(made), MultiBlend::NotSmooth).surfaces.empty());
}

/// A soft T and a softer E have room for all parts of their faces. Between thinner arms there is none for some, and users are told.
TEST_F(Openings, TellWhereArmsLeaveNoRoom) {
    using Corners = std::vector<std::array<double, 2>>;
    const Corners T{{15, -50}, {15, 0}, {55, 0}, {55, 40}, {-55, 40}, {-55, 0}, {-15, 0}, {-15, -50}},
        E{{0, 0},   {100, 0}, {100, 60}, {90, 60}, {90, 10}, {55, 10},
          {55, 60}, {45, 60}, {45, 10},  {10, 10}, {10, 60}, {0, 60}},
        thinE{{0, 0},   {100, 0}, {100, 60}, {94, 60}, {94, 6}, {53, 6},
              {53, 60}, {47, 60}, {47, 6},   {6, 6},   {6, 60}, {0, 60}};
    // The enumerator is converted to int because the first entry sets the tuple's type for all of
    // them.
    for (const auto& [corners, soft, status] :  // `soft`: control points in each corner
         {std::tuple(T, 2, 0), {E, 1, 0}, {thinE, 1, int{MultiBlend::StaysOpen}}}) {
        const int count = static_cast<int>(corners.size());
        zq_spline* ring = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, soft * count, 0, ZQ_FORM_PERIODIC, 0);
        // The division comes first: with two points per corner, 0 and 1 take corner 0, 2 and 3
        // take corner 1, and for the T index 16 starts over at corner 0.
        for (int i = 0; i < ring->cvCount(); ++i)
            std::copy_n(corners[i / soft % count].data(), 2, ring->cv(i));
        auto made = std::make_unique<MultiBlend>();
        made->contacts.emplace_back(on(add(ring)));
        // The thin E is told to stay open in places, but the parts that do have room are closed
        // all the same.
        EXPECT_FALSE(install(std::move(made), status).surfaces.empty());
    }
}

/// A panel may have been drawn as one or in halves: nothing of what closes the opening shows that.
TEST_F(Openings, AmongHalvesOfPanelsAreTheSame) {
    constexpr double kSize = 60, kDepth = 50, kBow = 8, kDrop = 20;
    std::vector<qxLinear::Point> middles;
    for (const int halved : {0, 1, 2}) {  // so many panels of the four
        auto made = std::make_unique<MultiBlend>();
        for (int side = 0; side < 4; ++side) {
            const double c[] = {1, 0, -1, 0}, s[] = {0, 1, 0, -1};
            ZqOwned<zq_surface> panel(zq_bld_srf_Bez(3, 4, 1, 0));
            for (int i = 0; i <= 4; ++i)
                for (const int j : {0, 1}) {
                    // Along the rim x takes the values -60, -30, 0, 30 and 60. The corners stay at
                    // y = 60 and the control points between them at 68, so the sides bow outwards.
                    const double x = kSize * (i / 2. - 1), y = kSize + (i % 4 ? kBow : 0) + kDepth * j;
                    // Only the middle control point of the outer edge is lowered. The rim itself
                    // stays level at z = 0, while the panel slopes down in its middle and not at
                    // its corners.
                    const qxLinear::Point point(c[side] * x - s[side] * y, s[side] * x + c[side] * y,
                                                i == 2 ? -kDrop * j : 0);
                    std::copy_n(point.data(), 3, panel->cv(i, j));
                }
            // With halved = 1 only side 0 comes in two parts, so the blend gets four, five and six
            // contacts in the three rounds.
            const int parts = side < halved ? 2 : 1;
            for (int part = 0; part < parts; ++part) {
                // Trimming changes the surface in place, so each part is cut from a fresh copy and
                // the panel stays whole for the next one. The halves are 0 to 0.5 and 0.5 to 1 in
                // u.
                zq_surface* piece = zq_srf_copy(panel.get());
                zq_srf_sub_trim(piece, double(part) / parts, 0, (part + 1.) / parts, 1);
                made->contacts.emplace_back(MoContact(DagNodeInstance(add(piece)), MO_CmdContact::AtV, 0));
            }
        }
        const MultiBlend& blend = install(std::move(made));
        // Two halves have to count as one side: with five or six sides there would be as many
        // surfaces and a star.
        ASSERT_EQ(blend.surfaces.size(), 1);
        const zq_surface& its = *DAG_get_zq_surface(blend.surfaces[0]);
        middles.push_back(nurbs::pointAt(its, std::midpoint(its.u.start(), its.u.end()),
                                         std::midpoint(its.v.start(), its.v.end())));
        EXPECT_NEAR(middles.back()[2], middles[0][2], 0.005) << halved;  // it is level there
    }
}

TEST_F(Openings, FollowWhatLiesAroundThem) {
    MultiBlend& blend = install(around(5));
    DagTransform transform = DAG_transform_get(sphere);
    // Only the node's transform changes and not the sphere's own geometry, so the blend has to
    // notice the move by itself.
    transform.translation[0] = 30;
    DAG_transform_set(sphere, transform);
    MSG_send_dag_modified(sphere);
    MSG_send_update();
    // The distance is taken from the moved centre, so a blend that had stayed behind would fail.
    EXPECT_LT(off(blend.surfaces, 30), 0.02);

    // Without its last side it is none, and the last surfaces stay.
    auto open = blend.contacts;
    // Four of the five sides remain, and the outline has a gap.
    open.pop_back();
    change(&blend, &MultiBlend::contacts, open);
    MSG_send_update();
    EXPECT_EQ(blend.command()->status, MultiBlend::NoOpening);
    // There are still five surfaces, and they lie on the sphere where it is now and not where it
    // was at first.
    EXPECT_EQ(blend.surfaces.size(), 5);
    EXPECT_LT(off(blend.surfaces, 30), 0.02);
}

}  // namespace
