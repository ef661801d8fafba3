/*
 * Lays flat plates and badges onto curved ground and measures how well their lengths survive. A
 * FlatShape is made from a surface, a face or a mesh and unrolls it to a plane; conformWarp then
 * carries points from the plate to the ground, keeping their z as height above it. For badges,
 * spotFor comes first: its shape, along and across, and where needed its turn, must go into
 * conformWarp together. The snapWarp tests work differently, carrying a point from one surface to
 * the same share of another one's parameter ranges.
 */
#include "warps/conform.h"

#include <gtest/gtest.h>

#include <cmath>

#include "meshes/compact_mesh.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Point, qxLinear::Vector, qxWarp::FlatShape, qxWarp::snapWarp;

namespace {

constexpr double kRadius = 200;

/// About the z axis.
ZqOwned<zq_surface> cylinder() {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 500};
    return ZqOwned<zq_surface>(zq_srf_cyl(from, to, kRadius));
}

/// Goes with its face.
zq_face* faceOn(ZqOwned<zq_surface> surface) {
    return zq_face_srf(surface.get());
}

// The warp changes its points in place, so this one works on a copy. A failing warp is reported
// but doesn't stop the test, and the place returned then means nothing.
Point moved(const nurbs::Warp& warp, Point point) {
    EXPECT_TRUE(warp({&point, 1})) << point.x() << ' ' << point.y();
    return point;
}

/// Lengths between places of a plate of 200 by 100, which lie so high over a cylinder.
void expectNoStrain(const nurbs::Warp& warp, double height, double allowed) {
    // At height 30 over the radius of 200 this is 230 / 200 = 1.15, so a length around the axis
    // grows by 15 percent.
    const double scale = (kRadius + height) / kRadius;
    for (int i = -10; i < 10; ++i)
        for (int j = -5; j < 5; ++j) {
            // Two neighbours, 0.01 away along the plate's x and y, give the local stretch as
            // difference quotients.
            const Point at(10 * i, 10 * j, height), right = at + Vector(1e-2, 0, 0),
                                                    above = at + Vector(0, 1e-2, 0);
            const Point p = moved(warp, at);
            EXPECT_NEAR(std::hypot(p.x(), p.y()), kRadius + height, allowed);
            // The two stretches are squared and added because that sum doesn't depend on how the
            // plate is turned on the cylinder. At height 30 it is 1.15 * 1.15 + 1 = 2.3225.
            // Dividing by 0.01 magnifies errors, hence the wider tolerance.
            const double x = distance(p, moved(warp, right)) / 1e-2,
                         y = distance(p, moved(warp, above)) / 1e-2;
            // Around it is longer by the height, along it isn't.
            EXPECT_NEAR(x * x + y * y, scale * scale + 1, 20 * allowed) << i << ' ' << j;
        }
}

}  // namespace

TEST(Conform, PlatesKeepTheirLengthsOnACylinder) {
    const ZqOwned<zq_surface> s = cylinder();
    const FlatShape flat(*s);
    ASSERT_TRUE(flat.isValid());
    for (const double height : {0.0, 30.0}) expectNoStrain(conformWarp({}, flat), height, 1e-3);
    // Across the seam, too: the middle of the plane moves there.
    const std::array<double, 2> seam = flat.placeOf(Point(kRadius, 0, 250));
    // Round trip: placeOf gives the flat coordinates of a place in space, and at leads back from
    // them. The same coordinates then shift the plate so that its middle lies there.
    const auto ground = flat.at(seam[0], seam[1]);
    ASSERT_TRUE(ground);
    EXPECT_LT(distance(ground->place, Point(kRadius, 0, 250)), 1e-3);
    expectNoStrain(conformWarp({}, flat, {.along = seam[0], .across = seam[1]}), 10, 1e-2);
    // Far off the cylinder's ends there is nothing to lie on.
    Point away(0, 2000, 0), other(2000, 0, 0);
    // One failure of the two is enough. The cylinder is 500 long, so 2000 along it leads off its
    // end, while 2000 around it might just go round again; the test leaves open which plate axis
    // is which.
    EXPECT_FALSE(conformWarp({}, flat)({&away, 1}) && conformWarp({}, flat)({&other, 1}));
}

TEST(Conform, FacesAndMeshesCarryPlatesAlike) {
    // Half of the cylinder as two faces that meet, and as triangles.
    const ZqOwned<zq_surface> s = cylinder();
    // From here on u runs from 0 to 4 and v from 0 to 1, whichever of them goes round.
    zq_srf_chv_lnu(s.get(), 0, 4), zq_srf_chv_lnv(s.get(), 0, 1);
    const bool roundInU = s->u.form != ZQ_FORM_OPEN;
    // Cuts out a piece of the ring, with from and to counted in quarter turns. If v goes round,
    // its range is only 0 to 1, so part(1, 2) becomes 0.25 to 0.5. A piece doesn't meet itself any
    // more, so its round direction has to be marked open.
    const auto part = [&](double from, double to) {
        ZqOwned<zq_surface> p(zq_srf_copy(s.get()));
        zq_srf_mek(p.get(), 0, 0);
        if (!roundInU) from /= 4, to /= 4;
        nurbs::setPolygon(*p, !roundInU, nurbs::part(nurbs::polygonOf(*p, !roundInU), from, to));
        (roundInU ? p->u : p->v).form = ZQ_FORM_OPEN;
        return p;
    };
    const std::vector<ZqOwned<zq_shell>> shells =
        nurbs::stitched({faceOn(part(0, 1)), faceOn(part(1, 2))}, 0.01);
    // One shell means that the two quarters were joined. Otherwise the shape made from the first
    // face would cover a quarter of the ring only, and the plate needs more.
    ASSERT_EQ(shells.size(), 1u);
    const FlatShape onFaces(*shells[0]->first);
    ASSERT_TRUE(onFaces.isValid());
    expectNoStrain(conformWarp({}, onFaces), 10, 0.01);

    qxGeom::CompactMesh mesh;
    constexpr int kAround = 80, kUp = 60;
    for (int j = 0; j <= kUp; ++j)
        for (int i = 0; i <= kAround; ++i) {
            // Runs from 0 to half a turn, ends included, so a row has 81 vertices and there are 61
            // rows.
            const double angle = M_PI * i / kAround;
            mesh.vertices.push_back({static_cast<float>(kRadius * std::cos(angle)),
                                     static_cast<float>(kRadius * std::sin(angle)), 500.f * j / kUp});
        }
    for (int j = 0; j < kUp; ++j)
        for (int i = 0; i < kAround; ++i) {
            // Rows lie one after the other. For i = 2 and j = 1 this is 83, with 84 beside it and
            // 164 and 165 above, which gives the triangles 83, 84, 165 and 83, 165, 164. Both are
            // wound so that their normals point away from the axis.
            const int at = j * (kAround + 1) + i;
            mesh.triangles.push_back({at, at + 1, at + kAround + 2});
            mesh.triangles.push_back({at, at + kAround + 2, at + kAround + 1});
        }
    const FlatShape onMesh(mesh, false);
    ASSERT_TRUE(onMesh.isValid());
    expectNoStrain(conformWarp({}, onMesh), 10, 0.02);
}

TEST(Conform, FeaturesSnapToTheSameShareOfAnotherSurface) {
    // From a plane of 100 by 50 onto the cylinder, and back.
    ZqOwned<zq_surface> plane(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    // The ranges differ on purpose for the check: y = 20 of 50 is the parameter 0.8 but the share
    // 0.4. Carrying over raw parameters instead of shares would miss the expected foot.
    plane->u.knots = {0, 1}, plane->v.knots = {0, 2};
    for (const int i : {0, 1})
        for (const int j : {0, 1}) plane->cv(i, j)[0] = 100 * i, plane->cv(i, j)[1] = 50 * j;
    const std::shared_ptr<const zq_surface> from(plane.release(), ZqDelete()),
        onto(cylinder().release(), ZqDelete());
    const Point at(30, 20, 7), snapped = moved(snapWarp(from, onto), at);
    // The height of 7 may point outwards or inwards, depending on the target's normal, so only its
    // size counts.
    EXPECT_NEAR(std::abs(std::hypot(snapped.x(), snapped.y()) - kRadius), 7, 1e-9);
    double foot[3];
    // The foot at x = 30 of 100 and y = 20 of 50 has the shares 0.3 and 0.4, looked up here in the
    // cylinder's own ranges.
    zq_eval_srf_0(std::lerp(onto->u.start(), onto->u.end(), 0.3),
                  std::lerp(onto->v.start(), onto->v.end(), 0.4), onto.get(), foot);
    EXPECT_NEAR(distance(snapped, Point(foot)), 7, 1e-9);
    EXPECT_LT(distance(moved(snapWarp(onto, from), snapped), at), 1e-6);
    // Feet along a direction that leans.
    const Vector leaning = Vector(1, 0, 1) * M_SQRT1_2;
    // Following the leaning direction down from z = 7 also leads 7 back in x, so the foot is (23,
    // 20, 0). The way there is 7 * sqrt(2) long, and that length becomes the height along the
    // normal.
    const Point aside = moved(snapWarp(from, from, {}, leaning), at);
    EXPECT_LT(distance(aside, Point(23, 20, 7 * M_SQRT2)), 1e-9);
}

TEST(Conform, NothingSnapsFromASurfaceThatLiesInALine) {
    // Its lines run along each other up to rounding, as those of a flattened one do.
    ZqOwned<zq_surface> flat(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    flat->u.knots = {0, 1}, flat->v.knots = {0, 1};
    // Both directions run along x: the corners are at x = 0, 10, 7 and 17, and just one of them is
    // 1e-13 off the line. The normal is thus tiny but not exactly zero, and a comparison with zero
    // alone wouldn't catch it.
    for (const int i : {0, 1})
        for (const int j : {0, 1})
            flat->cv(i, j)[0] = 10 * i + 7 * j, flat->cv(i, j)[1] = 1e-13 * i * (1 - j);
    const std::shared_ptr<const zq_surface> from(flat.release(), ZqDelete()),
        onto(cylinder().release(), ZqDelete());
    Point points[] = {Point(5, 4, 3)};
    EXPECT_FALSE(snapWarp(from, onto)(points));
}

TEST(Conform, BadgesKeepTheirSizeOnRoundGround) {
    constexpr double kRound = 300, kHalf = 5;
    const double centre[] = {0, 0, 0};
    const ZqOwned<zq_surface> ball(zq_srf_sph(centre, kRound)), dome = [&] {
        ZqOwned<zq_surface> half(zq_srf_copy(ball.get()));
        const bool v = half->u.form != ZQ_FORM_OPEN;
        // The direction that isn't closed. Keeping its second half cuts the ball into a dome with
        // an open rim.
        const zq_surface::Direction& d = v ? half->v : half->u;
        nurbs::setPolygon(*half, v,
                          nurbs::part(nurbs::polygonOf(*half, v), (d.start() + d.end()) / 2, d.end()));
        return half;
    }();
    // Ball and dome are tried without a spot and with two that lie right on the ground, as 200,
    // 100 and 200 squared add up to 300 squared.
    for (const zq_surface* ground : {ball.get(), dome.get()})
        for (const std::optional<Point> spot : {std::optional<Point>(), std::optional(Point(0, 0, kRound)),
                                                std::optional(Point(200, 100, 200))}) {
            const FlatShape whole(*ground);
            ASSERT_TRUE(whole.isValid());
            // The last argument is half the badge's diagonal, about 7.07, so the circle it
            // describes holds the corners however the badge is turned.
            const auto [shape, along, across, turn, bearing] = whole.spotFor(spot, 3, 0, kHalf * M_SQRT2);
            const nurbs::Warp warp = conformWarp({}, shape, {.along = along, .across = across});
            // In order around the badge, so the next corner is one side away and the one after
            // that a diagonal. These are straight distances; on a radius of 300 they fall short of
            // the arcs by less than 0.002, far below the tolerance.
            const Point corners[] = {moved(warp, {-kHalf, -kHalf, 0}), moved(warp, {kHalf, -kHalf, 0}),
                                     moved(warp, {kHalf, kHalf, 0}), moved(warp, {-kHalf, kHalf, 0})};
            for (int i = 0; i < 4; ++i) {
                EXPECT_NEAR(distance(corners[i], corners[(i + 1) % 4]), 2 * kHalf, 0.02);
                EXPECT_NEAR(distance(corners[i], corners[(i + 2) % 4]), 2 * kHalf * M_SQRT2, 0.02);
                EXPECT_NEAR(Vector(corners[i]).length(), kRound, 1e-3);
            }
        }
}

/// They go to the place that is nearest to their spot, however far off that lies.
TEST(Conform, BadgesKeepTheirSizeOnCones) {
    const struct {
        // Radii at the bottom and the top, the cone's height, half the badge's side, and how far
        // off the ground the spot lies.
        double low, high, height, half, off = 0;
    } cases[] = {{200, 50, 300, 5},  {200, 50, 300, 20}, {200, 50, 300, 60},
                 {100, 90, 300, 10}, {100, 5, 40, 5},    {100, 90, 300, 10, 150}};
    for (const auto& [low, high, height, half, off] : cases) {
        SCOPED_TRACE(testing::Message() << low << ' ' << high << ' ' << half << ' ' << off);
        const double from[] = {0, 0, 0}, to[] = {0, 0, height};
        // The cone is gone once this statement ends, so the shape must have taken what it needs
        // from it.
        const FlatShape whole(*ZqOwned<zq_surface>(zq_srf_cne(from, to, low, high)));
        ASSERT_TRUE(whole.isValid());
        // Halfway up on the side of negative x. For radii 200 and 50 and height 300 this is (-125,
        // 0, 150).
        const Point place(-(low + high) / 2, 0, height / 2);
        // Square to the cone's side there: the side climbs along (150, 0, 300) and this is (-300,
        // 0, 150), whose product is zero. A spot moved along it therefore still has the same
        // nearest place.
        Vector out(-height, 0, low - high);
        out.normalize();
        const auto [shape, along, across, turn, bearing] =
            whole.spotFor(place + out * off, 0, 0, half * M_SQRT2);
        const nurbs::Warp warp = conformWarp({}, shape, {.along = along, .across = across});
        EXPECT_LT(distance(moved(warp, {0, 0, 0}), place), 1e-3);
        // Along its sides, and through its middle.
        for (const double side : {-half, 0., half})
            for (const bool isAcross : {false, true}) {
                constexpr int kSteps = 40;
                double length = 0;
                // Adds up short chords from one edge of the badge to the other. A straight
                // distance between the edges would come out too short on the larger badges, which
                // reach far round the cone.
                for (int i = 0; i < kSteps; ++i) {
                    const double a = half * (2. * i / kSteps - 1), b = half * (2. * (i + 1) / kSteps - 1);
                    length += isAcross ? distance(moved(warp, {side, a, 0}), moved(warp, {side, b, 0}))
                                       : distance(moved(warp, {a, side, 0}), moved(warp, {b, side, 0}));
                }
                EXPECT_NEAR(length / (2 * half), 1, 3e-3) << side << ' ' << isAcross;
            }
    }
}

/// Where nothing else is said, badges go to a fixed place, which moves as little as the ground changes.
TEST(Conform, BadgesStartInTheMiddle) {
    for (const double taper : {0.1, 0.5})
        for (const double radius : {30., 31., 45.}) {
            SCOPED_TRACE(testing::Message() << radius << " to " << taper * radius);
            const double from[] = {-60, 0, 0}, to[] = {60, 0, 0};
            const ZqOwned<zq_surface> cone(zq_srf_cne(from, to, radius, taper * radius));
            const auto shells = nurbs::stitched({faceOn(ZqOwned<zq_surface>(zq_srf_copy(cone.get())))}, 0.01);
            ASSERT_EQ(shells.size(), 1u);
            // The bare surface and the stitched face must lead to the same place and direction.
            for (const FlatShape& whole : {FlatShape(*cone), FlatShape(*shells[0]->first)}) {
                ASSERT_TRUE(whole.isValid());
                const auto spot = whole.spotFor({}, 0, 0, 10);
                const nurbs::Warp warp = conformWarp(
                    {}, spot.shape, {.along = spot.along, .across = spot.across, .turn = spot.turn});
                const Point middle = moved(warp, {0, 0, 0});
                // Halfway along the axis on the side of negative y, at the mean radius: for 30 and
                // a taper of 0.1 that is y = -16.5. A small step along the badge's x has to go
                // towards negative z.
                EXPECT_LT(distance(middle, Point(0, -radius * (1 + taper) / 2, 0)), 1e-3);
                EXPECT_LT((moved(warp, {0.1, 0, 0}) - middle - Vector(0, 0, -0.1)).length(), 1e-3);
            }
        }
}

/// On two halves of a ring it is that of the first one. Of what is open, it lies where both meet.
TEST(Conform, BadgesStartInTheMiddleOfSeveralFaces) {
    for (const bool isRing : {false, true})
        for (const double radius : {30., 31., 45.}) {
            SCOPED_TRACE(testing::Message() << radius << (isRing ? " ring" : " open"));
            const double origin[] = {0, 0, 0}, up[] = {0, 0, 1}, low[] = {radius, 0, 0},
                         high[] = {radius / 2, 0, 120}, turn = isRing ? M_PI : M_PI / 3;
            // A leaning line, turned about z, gives a cone that narrows to half its radius at z =
            // 120.
            const ZqOwned<zq_spline> side(zq_bs_line_2pt(low, high));
            std::vector<zq_face*> faces;
            for (const int i : {0, 1})
                faces.push_back(faceOn(ZqOwned<zq_surface>(
                    zq_srf_rev_seg_fit(side.get(), origin, up, i * turn, (i + 1) * turn))));
            const auto shells = nurbs::stitched(faces, 0.01);
            ASSERT_EQ(shells.size(), 1u);
            const Point at = FlatShape(*shells[0]->first).spotFor({}, 0, 0, 10).bearing.at;
            // The ring's first half spans 0 to pi, with its middle at pi / 2. The open pieces span
            // pi / 3 each, so they meet at pi / 3.
            EXPECT_NEAR(std::atan2(at.y(), at.x()), isRing ? M_PI / 2 : M_PI / 3, 1e-4);
            EXPECT_NEAR(at.z(), isRing ? 60 : 54, isRing ? 1e-3 : 1);
        }
}

TEST(Conform, ABadgeWrapsAKnob) {
    // It is as wide as the knob itself, and can't keep all lengths. None is far off.
    const double centre[] = {1, 2, 3};
    const ZqOwned<zq_surface> knob(zq_srf_sph(centre, 8));
    const auto [shape, along, across, turn, bearing] =
        FlatShape(*knob).spotFor(Point(1, 2, 11), 0, 0, 5 * M_SQRT2);
    const nurbs::Warp warp = conformWarp({}, shape, {.along = along, .across = across});
    // Length of a straight line on the badge once it is wrapped, as 50 chords. On the way it also
    // checks that the places after the first lie on the knob.
    const auto lengthOf = [&](Point from, const Point& to) {
        constexpr int kSteps = 50;
        double length = 0;
        Point before = moved(warp, from);
        for (int i = 1; i <= kSteps; ++i) {
            const Point next = moved(warp, from + (to - from) * (double(i) / kSteps));
            EXPECT_NEAR(distance(next, Point(centre)), 8, 1e-6);
            length += distance(before, next), before = next;
        }
        return length;
    };
    EXPECT_NEAR(lengthOf({-5, 0, 0}, {5, 0, 0}), 10, 0.8);
    EXPECT_NEAR(lengthOf({0, -5, 0}, {0, 5, 0}), 10, 0.8);
    for (const double side : {-5., 5.}) EXPECT_NEAR(lengthOf({-5, side, 0}, {5, side, 0}), 10, 1);
    // The spot is the top of the knob, 3 + 8 = 11 up, and the badge's middle has to land there.
    EXPECT_LT(distance(moved(warp, {0, 0, 0}), Point(1, 2, 11)), 1e-3);
}

TEST(Conform, BadgesKeepTheirSizeWherePanelsMeet) {
    // Four panels of a roof, highest where they meet.
    std::vector<zq_face*> panels;
    for (const int i : {0, 1})
        for (const int j : {0, 1}) {
            const double x = 50 * i - 50, y = 50 * j - 50;
            ZqOwned<zq_surface> panel(
                zq_srf_pln(Point(x, y, 0).data(), Point(x + 50, y, 0).data(), Point(x, y + 50, 0).data()));
            zq_srf_up_mu_mv(panel.get(), 2, 2);
            // Outer edges are at 0 and the other control points at 15. The two rows next to a
            // shared edge are equally high, so the roof is level across it and the panels meet
            // without a crease.
            for (int a = 0; a < 3; ++a)
                for (int b = 0; b < 3; ++b) panel->cv(a, b)[2] = a == 2 * i || b == 2 * j ? 0 : 15;
            panels.push_back(faceOn(std::move(panel)));
        }
    const auto shells = nurbs::stitched(panels, 0.01);
    ASSERT_EQ(shells.size(), 1u);
    const FlatShape whole(*shells[0]->first);
    ASSERT_TRUE(whole.isValid());
    constexpr double kHalf = 9;
    for (const double turn : {0., 0.5}) {
        // Place and direction of x that the badge should take up, instead of a spot. The roof is
        // about 14.97 high at (1, 2), so the place lies slightly above it and just x and y are
        // compared below.
        const FlatShape::Bearing ahead{{1, 2, 15}, {std::cos(turn), std::sin(turn), 0}};
        const auto spot = whole.spotFor({}, 0, 0, kHalf * M_SQRT2, ahead);
        const nurbs::Warp warp =
            conformWarp({}, spot.shape, {.along = spot.along, .across = spot.across, .turn = spot.turn});
        const Point middle = moved(warp, {0, 0, 0});
        EXPECT_LT(std::hypot(middle.x() - 1, middle.y() - 2), 0.01);
        // Unit steps are checked one by one, so a stretch in one panel can't be made up for by a
        // squeeze in the next. The badge reaches from about -8 to 10 and -7 to 11, over the four
        // panels.
        for (int i = -9; i < 9; ++i)
            for (const double side : {-kHalf, 0., kHalf})
                for (const bool isAcross : {false, true}) {
                    const auto at = [&](double t) {
                        return moved(warp, isAcross ? Point(side, t, 0) : Point(t, side, 0));
                    };
                    EXPECT_NEAR(distance(at(i), at(i + 1)), 1, 5e-3) << i << ' ' << side;
                }
        const Vector x = moved(warp, {0.1, 0, 0}) - middle;
        EXPECT_NEAR(std::atan2(x.y(), x.x()), turn, 1e-3);
    }
}
