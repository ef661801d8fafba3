/*
 * Checks what an offset does at the points where a surface's parameter lines come together, on
 * cones, bottles, cans and pyramids. The cases draw a profile, turn it about the z axis, lend the
 * surfaces to the offset as plain pointers, and compare what comes back with heights and areas
 * that follow from the shape. A piece in `sides[0]` carries its new surface and perhaps trims;
 * without trims the whole surface counts. The surfaces have to outlive the parts that point to
 * them, and trimmed faces are put on the new surface before their area is measured.
 */
#include <gtest/gtest.h>

#include "base/linear/points.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/faces.h"
#include "shapes/offsets/offset_pieces.h"
#include "shapes/offsets/offset_shell.h"
#include "shapes/regions/face_split.h"
#include "shapes/regions/planar_face.h"
#include "shapes/sweeps/revolve.h"

namespace {

using Surface = ZqOwned<zq_surface>;
using Profile = std::vector<std::array<double, 2>>;  // out from the z axis, and up

// Above degree 1 the points are control points, not places on the curve. A spline has as many of
// them as it has spans plus its degree, hence size - degree spans, so there must be more points
// than the degree: four points of degree 3 make one span.
Surface turned(const Profile& points, int degree, double angle, int sections = 0) {
    const ZqOwned<zq_spline> profile(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, int(points.size()) - degree, 0, ZQ_FORM_OPEN, 1));
    for (size_t i = 0; i < points.size(); ++i)
        profile->cv(int(i))[0] = points[i][0], profile->cv(int(i))[2] = points[i][1];
    // Here u comes to run along the profile and v round the axis. The tests rely on that when they
    // look for a pole along u at the start of v.
    return MO_revolve_surface(*profile, {}, {.to = angle, .degree = 3, .sections = sections}, 1e-4);
}

// Which way a positive distance goes depends on the order of the profile's points, so the same
// cone drawn from its rim needs the opposite sign.
OffsetShell inner(const Surface& surface, double distance) {
    const ShellPart part{surface.get()};
    ShellOffset how;
    how.distance = distance, how.hasWalls = true;
    return MS_offset_shell({&part, 1}, how);
}

}  // namespace

/// On the axis, at the distance from the body. With its walls that encloses the material.
TEST(OffsetPoles, LieWhereTheOffsetMeetsTheAxis) {
    // An offset by d moves a tip along the axis by d over the sine of the angle between axis and
    // side. The cone's side goes 30 out and 40 up, so it is 50 long, the sine is 0.6 and 1.5 gives
    // 2.5. A side that goes 40 out and 30 up has 0.8, so 2 gives 2.5, too, and 57.5 below an upper
    // end at 60.
    const struct {
        const char* name;
        Profile profile;
        int degree;
        double distance;
        std::vector<double> heights;  ///< of the poles, where they can be told by hand
    } bodies[] = {
        {"cone", {{0, 0}, {30, 40}}, 1, 1.5, {1.5 / 0.6}},
        {"from its rim", {{30, 40}, {0, 0}}, 1, -1.5, {1.5 / 0.6}},
        {"hardly any of it is left", {{0, 0}, {30, 40}}, 1, 37, {37 / 0.6}},
        {"bottle", {{0, 0}, {40, 30}, {40, 90}}, 1, 2, {2 / 0.8}},
        {"closed", {{0, 0}, {40, 30}, {0, 60}}, 1, 2, {2 / 0.8, 60 - 2 / 0.8}},
        {"pole inside the profile", {{40, 30}, {0, 0}, {40, -30}, {40, 30}}, 1, -2, {2 / 0.8, -2 / 0.8}},
        {"ogive", {{0, 0}, {20, 10}, {40, 40}, {45, 90}}, 3, 1.5, {}},
    };
    for (const auto& [name, profile, degree, distance, heights] : bodies)
        for (const double angle : {2 * M_PI, M_PI, M_PI / 2}) {
            SCOPED_TRACE(std::string(name) + " " + std::to_string(angle));
            const Surface body = turned(profile, degree, angle);
            const nurbs::SurfaceSearch search(body.get());
            const OffsetShell made = inner(body, distance);
            EXPECT_FALSE(made.isOpen || made.overlaps);
            std::vector<double> poles;
            for (const ShellPiece& piece : made.sides[0]) {
                ASSERT_TRUE(piece.made.surface);
                const zq_surface& s = *piece.made.surface;
                // Both ends of u are among the 21 places, since that is where the poles lie.
                for (int i = 0; i <= 20; ++i)
                    for (int j = 0; j <= 20; ++j) {
                        qxLinear::Point point;
                        nurbs::SurfacePoint found;
                        zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 20.),
                                      std::lerp(s.v.start(), s.v.end(), j / 20.), &s, point.data());
                        search.closest(point.data(), found);
                        EXPECT_GT(found.distance, std::abs(distance) - 1e-3);  // corners lie farther off
                        // On the axis all of v is one point. It is taken at j = 0 alone, else a
                        // pole would be counted 21 times.
                        if (j > 0 || std::hypot(point[0], point[1]) > 1e-6) continue;
                        EXPECT_NEAR(found.distance, std::abs(distance), 1e-3);
                        poles.push_back(point[2]);
                    }
            }
            // Poles are gathered in the order of the pieces and of u, so `heights` has to be
            // listed along the profile. Where it is empty, as for the ogive, one pole is wanted
            // all the same, and its distance has been checked above.
            ASSERT_EQ(poles.size(), std::max<size_t>(heights.size(), 1));
            for (size_t i = 0; i < heights.size(); ++i) EXPECT_NEAR(poles[i], heights[i], 1e-6);
        }
}

/// Turns without weights are only nearly round.
TEST(OffsetPoles, AreOnePointOfUnevenTurns) {
    for (const int sections : {6, 8, 12}) {
        const OffsetShell made = inner(turned({{0, 0}, {30, 40}}, 1, 2 * M_PI, sections), 1.5);
        EXPECT_FALSE(made.isOpen);
        const zq_surface* const s = made.sides[0][0].made.surface.get();
        ASSERT_TRUE(s) << sections;
        // The profile starts on the axis, so the tip is the whole start of u, looked at in seven
        // places round it. j / 7 stops before the end of v, which after a full turn is the first
        // place again. The height wanted is 1.5 / 0.6 = 2.5.
        for (int j = 0; j < 7; ++j) {
            double point[3];
            zq_eval_srf_0(s->u.start(), std::lerp(s->v.start(), s->v.end(), j / 7.), s, point);
            EXPECT_LT(std::hypot(point[0], point[1]), 0.01);
            EXPECT_NEAR(point[2], 2.5, 0.03);
        }
    }
}

/// Neither where the tip has eaten up everything, nor where the profile bends too sharply farther on.
TEST(OffsetPoles, AreNoneWhereTheRestFolds) {
    // At 37 the cone's rim is still 30 - 0.8 * 37 = 0.4 off the axis, which the first test counts
    // on. At 38 it would be at -0.4, beyond the axis. The ball's profile comes 0.75 * 4 = 3 out at
    // its middle, less than the 5 by which it is offset.
    const Surface cone = turned({{0, 0}, {30, 40}}, 1, 2 * M_PI),
                  waist = turned({{0, 0}, {36, 75}, {29, 71}, {35, 91}, {72, 150}}, 3, 2 * M_PI),
                  ball = turned({{0, -3}, {4, -3}, {4, 3}, {0, 3}}, 3, 2 * M_PI);
    for (const auto& [surface, distance] : {std::pair(&cone, 38.), {&waist, 8.9}, {&ball, 5.}}) {
        const OffsetShell made = inner(*surface, distance);
        EXPECT_EQ(made.sides[0][0].made.status, OffsetSurface::Folded);
    }
}

/// Sheets through the axis close a part of a cone. Their offsets pass beside its tip, and outwards that one goes all round.
TEST(OffsetPoles, GoWhereSheetsThroughTheAxisCloseTheBody) {
    using Place = std::array<double, 3>;
    const auto line = [](const Place& from, const Place& to) {
        ZqOwned<zq_spline> made(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1));
        std::ranges::copy(from, made->cv(0)), std::ranges::copy(to, made->cv(1));
        return made;
    };
    // The three lines end with this call, while the faces made from them are handed on.
    const auto triangle = [&](const Place& a, const Place& b, const Place& c) {
        const auto ab = line(a, b), bc = line(b, c), ca = line(c, a);
        return MO_new_planar_faces({ab.get(), bc.get(), ca.get()});
    };
    // Trims count on the surface they lie on, so the faces are put on the offset's surface before
    // they are measured. The sum covers the whole ring, as trims may leave a piece in several
    // parts.
    const auto areaOf = [](const ShellPiece& piece) {
        double area = piece.faces ? 0 : zq_area_srf(piece.made.surface.get(), 1e-6);
        TR_setFaceSurface(piece.faces.get(), piece.made.surface.get());
        zq_for_ring(piece.faces.get(), [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-4); });
        return area;
    };
    const Place tip{0, 0, 0}, middle{0, 0, 40}, start{30, 0, 40}, up{0, 0, 1};
    for (const int quarters : {1, 2, 3})
        for (const double distance : {1.5, 5., -2., -5.}) {
            SCOPED_TRACE(testing::Message() << quarters << " " << distance);
            const double angle = quarters * M_PI / 2;
            // The rim ends at (0, 30, 40) after one quarter, at (-30, 0, 40) after two and at (0,
            // -30, 40) after three.
            const Place end{30 * std::cos(angle), 30 * std::sin(angle), 40};
            const Surface cone = turned({{0, 0}, {30, 40}}, 1, angle);
            const ZqOwned<zq_spline> rim(
                zq_bs_carc_ang(middle.data(), up.data(), 30, start.data(), 0, angle));
            std::vector<ZqOwnedFaces> flat;
            // After a half turn the line from end to start goes through the axis, so one flat
            // triangle closes the cone. After one or three quarters two triangles meet on the axis
            // at a right angle, and the lid gets two straight sides.
            if (quarters == 2) {
                const auto across = line(end, start);
                flat.push_back(MO_new_planar_faces({rim.get(), across.get()}));
                flat.push_back(triangle(tip, start, end));
            } else {
                const auto in = line(end, middle), out = line(middle, start);
                flat.push_back(MO_new_planar_faces({rim.get(), in.get(), out.get()}));
                flat.push_back(triangle(tip, start, middle)), flat.push_back(triangle(tip, middle, end));
            }
            // The order is used below: part 0 is the cone, part 1 the lid, which was pushed first,
            // and the sheets through the axis follow.
            std::vector<ShellPart> parts{{cone.get()}};
            for (const ZqOwnedFaces& face : flat) parts.push_back({face->surface, face.get()});
            ShellOffset how;
            how.distance = distance, how.hasWalls = true;
            const OffsetShell made = MS_offset_shell(parts, how);
            EXPECT_TRUE(made.isOfBody && !made.isOpen && !made.overlaps);
            ASSERT_EQ(made.sides[0].size(), parts.size());
            for (const ShellPiece& piece : made.sides[0]) ASSERT_TRUE(piece.made.surface) << piece.part;

            // The lid is what the sheets leave of a disc, and the cone lies below it.
            const double radius = (40 - distance) * 0.75 - distance / 0.8, step = 1e-4 * radius;
            // The lid has moved to the height 40 - distance, where the cone is 0.75 of that wide,
            // and the cone's own offset takes distance / 0.8 off on the level. For 1.5 that is
            // 28.875 - 1.875 = 27, and for -2 it is 31.5 + 2.5 = 34.
            double area = 0;
            for (double x = -radius + step / 2; x < radius; x += step) {
                // One sheet lies in y = 0, so a strip of the disc counts from y = distance
                // upwards. With one quarter the other sheet, in x = 0, takes away all that is left
                // of x = distance. With three quarters the body goes on round that sheet, so left
                // of x = -distance the full chord counts.
                const double half = std::sqrt(radius * radius - x * x);
                const bool isAll = quarters == 3 && x < -distance, isNone = quarters == 1 && x < distance;
                area += isAll ? 2 * half * step : isNone ? 0 : std::max(0., half - distance) * step;
            }
            EXPECT_NEAR(areaOf(made.sides[0][1]), area, 1e-3 * area);
            // The sheets are upright, so the cone's piece lies right below the lid's outline. Its
            // normal has 0.6 of its length along the axis, which makes its area that of the lid
            // divided by 0.6.
            EXPECT_NEAR(areaOf(made.sides[0][0]), area / 0.6, 1e-3 * area);
        }
}

/// A thick sheet has a tip of its own, with walls along its sides, too.
TEST(OffsetPoles, CloseThickSheetsBeyondTheirTip) {
    // The side of the cone is hypot(30, 40) = 50 long. Outside it the new tip lies 2 / 0.75 = 2.67
    // farther along the side, 0.75 being the tangent 30 / 40. At the free rim nothing is added,
    // since there is no lid to meet.
    constexpr double kDistance = -2, kSlant = 50 - kDistance / 0.75;
    for (const int quarters : {1, 2, 3, 4}) {
        const double angle = quarters * M_PI / 2;
        const Surface cone = turned({{0, 0}, {30, 40}}, 1, angle);
        const ShellPart part{cone.get()};
        ShellOffset how;
        how.distance = kDistance, how.hasWalls = true;
        const OffsetShell made = MS_offset_shell({&part, 1}, how);
        ASSERT_TRUE(made.sides[0][0].made.surface);
        EXPECT_FALSE(made.isOpen || made.overlaps) << quarters;
        // Unrolled, the cone is a sector whose radius is the slant, with an arc of angle * 0.6 *
        // slant. A full turn gives about 5228.
        const double area = angle / 2 * 0.6 * kSlant * kSlant;
        EXPECT_NEAR(zq_area_srf(made.sides[0][0].made.surface.get(), 1e-6), area, 1e-4 * area) << quarters;
    }
}

/// Single surfaces tell of a tip that has come apart. One that trims have taken away doesn't count.
TEST(OffsetPoles, TellWhereTheyAreMissing) {
    for (const double stretched : {1., 1.1, 3.})
        for (const bool isCut : {false, true}) {
            const Surface cone = turned({{0, 0}, {30, 40}}, 1, 2 * M_PI);
            // Scaling x alone makes the cone oval, and its sides want different tips. At 3 the rim
            // is 90 by 30: an offset by 2 puts the tip 2 / 0.914 = 2.19 away for the long way and
            // 2 / 0.6 = 3.33 for the short one, more than 1 apart. At 1.1 they differ by 0.19.
            for (int i = 0; i < cone->u.cvCount(); ++i)
                for (int j = 0; j < cone->v.cvCount(); ++j) cone->cv(i, j)[0] *= stretched;
            // No faces stand for the whole surface. For the cut one the boundary is built and tied
            // to its face first, because the split works on it and the box below is read from it.
            ZqOwnedFaces faces(isCut ? zq_face_srf(cone.get()) : nullptr);
            if (isCut) {
                faces->outer = zq_bld_srf_bnd(cone.get(), 0), faces->outer->face = faces.get();
                const double middle = (cone->u.start() + cone->u.end()) / 2;
                MO_face_split_along_line(faces.get(), 1, middle);
                zq_face* below = nullptr;
                // The profile starts at the tip, so the half beyond the middle of u is the one
                // without it. Its box begins on the cut itself, hence the slack of 1e-6. It is
                // copied before `reset` lets go of the ring it came from.
                zq_for_ring(faces.get(), [&](const zq_face* face) {
                    if (zq_box(face->outer)->min[0] > middle - 1e-6) below = zq_face_copy(face);
                });
                faces.reset(below);
            }
            PiecewiseOffset how;
            how.distance = -2;
            const std::vector<OffsetPiece> made = MS_offset_pieces(*cone, faces.get(), how);
            ASSERT_EQ(made.size(), 1);
            ASSERT_TRUE(made[0].made.surface);
            EXPECT_EQ(made[0].made.deviation > 1, stretched == 3 && !isCut) << stretched << " " << isCut;
        }
}

/// Each side of the pyramid was drawn with two corners in its tip.
TEST(OffsetPoles, AreNoneInPyramidsOfTriangles) {
    constexpr double kHalf = 20, kHeight = 30;
    const double foot[][3] = {{-kHalf, -kHalf, 0}, {kHalf, -kHalf, 0}, {kHalf, kHalf, 0}, {-kHalf, kHalf, 0}},
                 tip[] = {0, 0, kHeight}, slant = std::hypot(kHalf, kHeight);
    std::vector<Surface> sides;
    std::vector<ShellPart> parts;
    for (int i = 0; i < 4; ++i) {
        sides.emplace_back(zq_srf_bilin(foot[i], foot[(i + 1) % 4], tip, tip));
        parts.push_back({sides.back().get()});
    }
    for (const double distance : {0.5, 2., -2.}) {
        ShellOffset how;
        how.distance = distance, how.hasWalls = true;
        const OffsetShell made = MS_offset_shell(parts, how);
        EXPECT_FALSE(made.isOpen || made.overlaps);
        // The tip sinks, and the feet stay across from theirs.
        const double left = std::hypot(kHalf - distance * kHeight / slant,
                                       kHeight - distance * slant / kHalf + distance * kHalf / slant);
        for (const ShellPiece& side : made.sides[0]) {
            ASSERT_TRUE(side.made.surface) << distance;
            double area = side.faces ? 0 : zq_area_srf(side.made.surface.get(), 1e-6);
            TR_setFaceSurface(side.faces.get(), side.made.surface.get());
            zq_for_ring(side.faces.get(), [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-4); });
            // The triangle's height is `left` and half its base is kHalf / slant of that. For 2
            // these are hypot(18.34, 27.50) = 33.06 and 18.34, so the area is about 606.
            EXPECT_NEAR(area, kHalf * left * left / slant, 1e-3 * area) << distance;
        }
    }
}

/// A part of a can whose lids were turned about the axis with its wall, or each for itself: on their straight sides lies a point in which all
/// their parameters come together.
TEST(OffsetPoles, AreNotInTheWayOfStraightSides) {
    constexpr double kRadius = 20, kHeight = 40;
    const auto areaOf = [](const ShellPiece& piece) {
        if (!piece.faces) return zq_area_srf(piece.made.surface.get(), 1e-6);
        double area = 0;
        TR_setFaceSurface(piece.faces.get(), piece.made.surface.get());
        zq_for_ring(piece.faces.get(), [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-5); });
        return area;
    };
    for (const int quarters : {1, 2, 3})
        for (const bool isOne : {false, true})
            for (const double distance : {2., -2.}) {
                SCOPED_TRACE(testing::Message() << quarters << " " << isOne << " " << distance);
                const double angle = quarters * M_PI / 2;
                std::vector<Surface> surfaces;
                // Either one profile of three spans makes both lids and the wall, or each of them
                // is a surface of its own. The result has to be the same, with two separate lids.
                if (isOne) {
                    surfaces.push_back(
                        turned({{0, 0}, {kRadius, 0}, {kRadius, kHeight}, {0, kHeight}}, 1, angle));
                } else {
                    surfaces.push_back(turned({{kRadius, 0}, {kRadius, kHeight}}, 1, angle));
                    for (const double z : {0., kHeight})
                        surfaces.push_back(turned({{0, z}, {kRadius, z}}, 1, angle));
                }
                const double foot[] = {0, 0, 0}, top[] = {0, 0, kHeight};
                // Two planes through the axis close the can at both ends of the turn. Their common
                // side from `foot` to `top` is the line on which the lids' parameters come
                // together.
                for (const double at : {0., angle}) {
                    const double rim[] = {kRadius * std::cos(at), kRadius * std::sin(at), 0};
                    surfaces.emplace_back(zq_srf_pln(foot, rim, top));
                }
                std::vector<ShellPart> parts;
                for (const Surface& surface : surfaces) parts.push_back({surface.get()});
                ShellOffset how;
                how.distance = distance;
                const OffsetShell made = MS_offset_shell(parts, how);
                EXPECT_TRUE(made.isOfBody && !made.isOpen && !made.overlaps);

                // Outwards from the first surface's normals, or inwards: the lids tell.
                std::vector<double> flat;
                for (const ShellPiece& piece : made.sides[0]) {
                    ASSERT_TRUE(piece.made.surface) << piece.part;
                    double point[3], normal[3];
                    // The sides through the axis are flat, too, but their normals are level. More
                    // than half along z tells a lid.
                    if (zq_q_srf_plnr(piece.made.surface.get(), 1e-6, point, normal) == 1 &&
                        std::abs(normal[2]) > 0.5)
                        flat.push_back(areaOf(piece));
                }
                ASSERT_EQ(flat.size(), 2);
                const auto wanted = [=](double out) {
                    const double radius = kRadius + out;
                    constexpr int kSteps = 2000;
                    double area = 0;
                    for (int i = 0; i < kSteps; ++i) {
                        const double x = radius * (2 * (i + 0.5) / kSteps - 1),
                                     half = std::sqrt(radius * radius - x * x);
                        // `above` is what a strip has over y = -out and `below` is the rest of its
                        // chord; the minimum keeps short chords near the rim from counting more
                        // than they have. One quarter takes `above` right of x = -out. Three
                        // quarters take it everywhere and add `below` left of x = out.
                        const double above = half + std::min(out, half), below = half - std::min(out, half);
                        area += (quarters == 1   ? (x > -out ? above : 0)
                                 : quarters == 2 ? above
                                                 : above + (x < out ? below : 0)) *
                                2 * radius / kSteps;
                    }
                    return area;
                };
                // The sign of the distance doesn't tell whether the body grew, so the first lid
                // decides: for one quarter it was 314 before. Both lids then have to fit that one
                // answer.
                const double out = flat[0] > quarters * M_PI / 4 * kRadius * kRadius ? 2 : -2;
                for (const double area : flat) EXPECT_NEAR(area, wanted(out), 2e-3 * area);
            }
}
