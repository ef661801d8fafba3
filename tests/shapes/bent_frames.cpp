// Frames with mitres on a panel that bends.
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"
#include "profiled_networks.h"

using namespace shapes_test;
using qxLinear::Vector;

namespace {

constexpr double kWidth = 80, kDepth = 50;      ///< half of what the frame lies round
constexpr double kCylinder = 300, kBall = 600;  ///< radii

/// Along y.
Point onCylinder(double across, double along, double height) {
    // `across` is measured along the panel itself, not in x. A place 80 across at height 0 has the
    // angle 80 / 300, so it lies at x = 79.1 and z = -10.6. Height is added to the radius and so
    // stands square to the panel.
    const double angle = across / kCylinder, radius = kCylinder + height;
    return {radius * std::sin(angle), along, radius * std::cos(angle) - kCylinder};
}
/// `along` a side of the frame from -1 to 1, up to its mitres.
Point placeAt(int side, double along, double outside, double height) {
    // Sides 0 to 3 face +x, +y, -x and -y, and each runs on to where the next begins: with
    // `outside` 10, side 0 at 1 and side 1 at -1 both give 90 across and 60 along. Widening x and
    // y by the same amount is what makes the mitres run at 45 degrees on the flat panel.
    const double x = kWidth + outside, y = kDepth + outside;
    const double across = side % 2 == 0 ? x : -along * x, aside = side % 2 == 0 ? along * y : y;
    const double sign = side < 2 ? 1 : -1;
    return onCylinder(sign * across, sign * aside, height);
}

ZqOwned<zq_spline> drawn(const std::function<Point(double)>& at) {
    // Turns a formula into a spline of degree 5 within 1e-5, far finer than the distances the
    // tests below allow, so what these measure comes from the faces and not from the curves. The
    // function is held by reference, which is enough because the fit is finished before this
    // returns.
    nurbs::FittedFunction curve;
    curve.degree = 5;
    curve.value = [&](double t, double* place) {
        std::copy_n(at(t).data(), 3, place);
        return true;
    };
    return ZqOwned<zq_spline>(nurbs::asSpline(std::move(*nurbs::fitFunction(curve, 1e-5))));
}

/// The section stands on the panel, whether it is drawn in the mitres or only halfway between them.
TEST(BentFrames, CarryTheirSectionFromMitreToMitre) {
    struct Section {
        const char* name;
        std::function<Point(double)> at;  ///< outside, height
    };
    // The lip starts and ends at height 0 and rises to 8 halfway, at 32 * 0.5 * 0.5. The cove
    // falls from height 10 on the inner rim to 0 on the outer one.
    const Section sections[] = {
        {"a lip", [](double t) { return Point(14 * t, 32 * t * (1 - t), 0); }},
        {"a cove", [](double t) { return Point(10 * t * t, 10 * (1 - t) * (1 - t), 0); }}};
    for (const Section& section : sections)
        for (const double station : {-1., 0.}) {
            // The ideal frame, which serves twice: its rims and one section per side are drawn
            // from it, and later the faces are measured against places on it that no curve
            // touches.
            const auto at = [&](int side, double along, double t) {
                const Point its = section.at(t);
                return placeAt(side, along, its[0], its[1]);
            };
            Curves curves;
            for (int side = 0; side < 4; ++side) {
                for (const double rim : {0., 1.})
                    curves.push_back(drawn([&](double t) { return at(side, 2 * t - 1, rim); }));
                curves.push_back(drawn([&](double t) { return at(side, station, t); }));
            }
            std::vector<nurbs::SurfaceSearch> faces;
            // The searches get bare pointers to the surfaces that `made` owns, so it has to stay
            // alive while they are in use.
            const std::vector<NetworkFace> made = facesBetween(curves);
            for (const NetworkFace& face : made) faces.emplace_back(face.surface.get());
            double most = 0;
            for (int side = 0; side < 4; ++side)
                for (const double along : {-0.95, -0.5, 0., 0.3, 0.8})
                    for (const double t : {0.2, 0.5, 0.7}) {
                        double nearest = HUGE_VAL;
                        nurbs::SurfacePoint found;
                        // `nearest` goes in as the limit and starts infinite. The loop relies on a
                        // search answering true only for something nearer than that, otherwise a
                        // later face could replace a better result.
                        for (const nurbs::SurfaceSearch& face : faces)
                            if (face.closest(at(side, along, t).data(), found, nearest))
                                nearest = found.distance;
                        most = std::max(most, nearest);
                    }
            EXPECT_LT(most, 0.1) << section.name << (station == 0 ? " between mitres" : " in mitres");
        }
}

Point onBall(double x, double y, double height) {
    // Like onCylinder this measures along the panel, here from the middle outwards, so the
    // direction of x and y is kept. The middle itself must not be asked for, as x / far would be 0
    // / 0.
    const double far = std::hypot(x, y), angle = far / kBall, radius = kBall + height;
    return {radius * std::sin(angle) * x / far, radius * std::sin(angle) * y / far,
            radius * std::cos(angle) - kBall};
}

/// Between sections in mitres each of their lines has its walls, whatever the angles at which these meet. Where the section ends on a lid, the
/// inner outline has a face with a part for each side if these are more than four, and the outer one none.
TEST(BentFrames, HaveAllWallsBetweenMitres) {
    using Places = std::vector<std::array<double, 2>>;
    // Six, five and four corners. In none of them do the sides all meet at right angles to the
    // bend of the panel, and askew is a rectangle turned against it.
    const Places hexagon{{-80, 0}, {-40, -70}, {40, -70}, {80, 0}, {40, 70}, {-40, 70}},
        gable{{-100, -70}, {100, -70}, {100, 35}, {0, 115}, {-100, 35}},
        askew{{11, 79}, {-76, -25}, {-11, -79}, {76, 25}};
    // A share scales the whole outline from the middle, so 1.2 makes the outer outline a fifth
    // larger. The square comes back down to the panel; the flange stops at height 11 and has no
    // outer wall.
    const Places square{{1, 0}, {1, 11}, {1.2, 11}, {1.2, 0}}, flange{{1, 0}, {1, 11}, {1.2, 11}};
    for (const auto onPanel : {onCylinder, onBall})
        for (const Places& inner : {hexagon, gable, askew})
            for (const Places& section : {square, flange}) {  // share, height
                Curves curves;
                // Draws a straight way in the outline's plane, bent onto the panel. With `on` 1 it
                // leads along a side to the next corner, with 0 it stays at its corner and goes
                // from one point of the section to another, which is a piece of a mitre.
                const auto draw = [&](size_t corner, size_t on, size_t from, size_t to) {
                    curves.push_back(drawn([&](double t) {
                        const auto &a = inner[corner], &b = inner[(corner + on) % inner.size()];
                        const double share = std::lerp(section[from][0], section[to][0], t);
                        return onPanel(share * std::lerp(a[0], b[0], t), share * std::lerp(a[1], b[1], t),
                                       std::lerp(section[from][1], section[to][1], t));
                    }));
                };
                for (size_t corner = 0; corner < inner.size(); ++corner)
                    for (size_t k = 0; k < section.size(); ++k) {
                        draw(corner, 1, k, k);
                        if (k > 0) draw(corner, 0, k - 1, k);
                    }
                // The square has three walls per side: inner, top and outer. The flange has two
                // and the lid, which is one face for four sides but otherwise has a part for each.
                // The hexagon thus has 18 faces either way, the gable 15, and askew 12 or 9.
                const size_t sides = inner.size(), lid = sides == 4 ? 1 : sides;
                EXPECT_EQ(facesBetween(curves).size(), section.size() == 4 ? 3 * sides : 2 * sides + lid)
                    << (onPanel == onBall) << " " << section.size();
            }
}

/// Also where only the middles of its sides show that, and these run aslant over the panel.
TEST(BentFrames, KeepTheirCrestRoundAGable) {
    const std::array<double, 2> corners[] = {{-105, -67}, {105, -67}, {105, 34}, {0, 106}, {-105, 34}};
    constexpr double kWide = 0.15, kHigh = 7;  // a share of the way from the middle
    Curves curves;
    for (size_t side = 0; side < std::size(corners); ++side) {
        // `outside` is a share that is added to the outline's own size, so the ring is wider where
        // the corners are further from the middle.
        const auto at = [&](double along, double outside, double height) {
            const auto &a = corners[side], &b = corners[(side + 1) % std::size(corners)];
            return onCylinder((1 + outside) * std::lerp(a[0], b[0], along),
                              (1 + outside) * std::lerp(a[1], b[1], along), height);
        };
        for (const double outside : {0., kWide})
            curves.push_back(drawn([&](double t) { return at(t, outside, 0); }));
        // Half an ellipse, drawn only in the middle of the side. It reaches its height of 7 at t =
        // 0.5, halfway between the rims; nothing is drawn in the corners.
        curves.push_back(drawn([&](double t) {
            return at(0.5, kWide * (1 - std::cos(M_PI * t)) / 2, kHigh * std::sin(M_PI * t));
        }));
    }
    const std::vector<NetworkFace> faces = facesBetween(curves);
    // The crest has to pass each corner at the same height although no curve says so there. For
    // the corner at (105, -67) it is expected over (112.9, -72.0), which is 1.075 times as far
    // out.
    for (const auto& [x, y] : corners) {
        const Point crest = onCylinder((1 + kWide / 2) * x, (1 + kWide / 2) * y, kHigh);
        double nearest = HUGE_VAL;
        nurbs::SurfacePoint found;
        for (const NetworkFace& face : faces)
            if (nurbs::SurfaceSearch(face.surface.get()).closest(crest.data(), found, nearest))
                nearest = found.distance;
        EXPECT_LT(nearest, 0.5) << x << ", " << y;
    }
}

/// Whatever the outline, and however it is turned on the panel. Where the section ends on a lid, that bends as the panel does.
TEST(BentFrames, StandEvenlyOnTheirPanel) {
    using Corners = std::vector<std::array<double, 2>>;
    // All three run anticlockwise, on which awayFrom relies: in the other sense its normals would
    // point inwards and the frames would grow into their outlines. The third corner of the bracket
    // is its inner one.
    const Corners hexagon{{97, 0}, {48, 42}, {-48, 42}, {-97, 0}, {-48, -42}, {48, -42}},
        rectangle{{63, 28}, {-63, 28}, {-63, -28}, {63, -28}},
        bracket{{75, -45}, {75, 0}, {0, 0}, {0, 45}, {-75, 45}, {-75, -45}};
    using Section = std::array<double, 2> (*)(double);  // outside, height
    // The ogee is level at both ends, so its top can run on into a lid. The bead and the swell
    // begin and end at height 0, the swell level there and on its crest of 6. The skirt falls most
    // steeply at its start.
    const Section ogee =
                      [](double t) {
                          return std::array{16 * t, 6 * (1 - t) * (1 - t) * (1 + 2 * t)};
                      },
                  bead =
                      [](double t) {
                          return std::array{4.5 * (1 - std::cos(M_PI * t)), 12 * std::sin(M_PI * t)};
                      },
                  skirt =
                      [](double t) {
                          return std::array{25 * t, 20 * std::pow(1 - t, 4)};
                      },
                  swell = [](double t) {
                      return std::array{16 * t, 3 - 3 * std::cos(2 * M_PI * t)};
                  };
    // isInMitres puts the sections in the corners instead of halfway along the sides. hasCrest
    // adds a line at half the section and cuts the sections there; isInPieces cuts them without
    // such a line.
    const struct {
        const char* name;
        const Corners& corners;
        double radius, turned;
        Section section;
        bool isInMitres, hasCrest = false, isInPieces = false;
    } cases[] = {{"slight folds", hexagon, 600, 78, ogee, true},
                 {"a side that twists on its way", rectangle, 300, 52, bead, false},
                 {"a section that turns more sharply than its mitres", rectangle, 300, 20, bead, true},
                 {"mitres that run alike", bracket, 300, 45, ogee, true},
                 {"a lid with an inner corner", bracket, 800, 0, ogee, true},
                 {"lines that lead aslant from their sides", bracket, 800, 0, skirt, false, false, true},
                 {"lines that are cut at a crest", rectangle, 400, 35, swell, false, true}};
    for (const auto& [name, corners, radius, turned, section, isInMitres, hasCrest, isInPieces] : cases) {
        const size_t count = corners.size();
        const double cosine = std::cos(turned * M_PI / 180), sine = std::sin(turned * M_PI / 180);
        // Turns the outline, not the panel: x and y are rotated first, and what is then across is
        // wound round the cylinder, whose axis stays along y.
        const auto onPanel = [&](double x, double y, double height) {
            const double angle = (cosine * x - sine * y) / radius, far = radius + height;
            return Point(far * std::sin(angle), sine * x + cosine * y, far * std::cos(angle) - radius);
        };
        const auto awayFrom = [&](size_t side) {
            const auto &a = corners[side % count], &b = corners[(side + 1) % count];
            return Vector(b[1] - a[1], a[0] - b[0], 0) / std::hypot(b[0] - a[0], b[1] - a[1]);
        };
        // Moves a corner so that both of its sides move out by exactly `outside`. For a right
        // angle the normals' product is 0 and the corner moves by `outside` along each; for
        // flatter corners the divisor grows towards 2. Adding count before subtracting 1 keeps the
        // unsigned index of the side before corner 0 from wrapping round.
        const auto cornerAt = [&](size_t i, double outside) {
            const Vector a = awayFrom(i + count - 1), b = awayFrom(i);
            return Vector(corners[i % count][0], corners[i % count][1], 0) +
                   outside / (1 + dot(a, b)) * (a + b);
        };
        const auto at = [&](size_t side, double along, double t) {
            const auto [outside, height] = section(t);
            const Vector place = (1 - along) * cornerAt(side, outside) + along * cornerAt(side + 1, outside);
            return onPanel(place[0], place[1], height);
        };
        Curves curves;
        for (size_t side = 0; side < count; ++side) {
            for (const double line : {0., 0.5, 1.})
                if (hasCrest || line != 0.5)
                    curves.push_back(drawn([&](double t) { return at(side, t, line); }));
            const double station = isInMitres ? 0 : 0.5, piece = hasCrest || isInPieces ? 0.5 : 1;
            // A piece of 0.5 gives two curves, from 0 to 0.5 and from 0.5 to 1, which meet where
            // the line of a crest would cross them.
            for (double from = 0; from < 1; from += piece)
                curves.push_back(drawn([&](double t) { return at(side, station, from + piece * t); }));
        }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        // Only the ogee ends on a lid. The place lies inside both outlines that are used with it,
        // at the lid's height of 6, so a lid that is missing or sags would show here.
        double most = section == ogee ? distanceTo(faces, onPanel(-25, -15, 6)) : 0;
        for (size_t side = 0; side < count; ++side)
            for (const double along : {0.02, 0.3, 0.5, 0.9})
                for (const double t : {0.25, 0.5, 0.75})
                    most = std::max(most, distanceTo(faces, at(side, along, t)));
        EXPECT_LT(most, 0.1) << name;
        EXPECT_TRUE(std::ranges::none_of(faces, &NetworkFace::hasKink)) << name;
    }
}

/// A bead is as high beside a round corner as beside a sharp one, whether it stands square to the panel or upright in space.
TEST(BentFrames, KeepTheirBeadsBetweenUnlikeCorners) {
    // `radius` belongs to the outer corners and `within` to the inner ones, where 0 means sharp.
    // `width` lies between the two outlines, and the inner one stands `rise` higher than the
    // outer, or lower if that is negative.
    const struct {
        double radius, within, width, bow, rise;
        bool isUpright, hasMiddles;
        double wide = 40, deep = 30;  ///< half of its outer outline
    } cases[] = {{4, 0, 16, 10, -5, false, false},       {12, 0, 13, 12, -10, false, false},
                 {4, 4, 12, 12, -5, false, true},        {10, 10, 9, 8, -5, false, false},
                 {10, 0, 16, 10, 0, true, false},        {4, 0, 8, 9, 5, false, false, 70, 35},
                 {4, 0, 16, 8, 0, false, false, 45, 70}, {12, 12, 5, 9, 10, false, false, 50, 30},
                 {4, 4, 13, 6, 10, false, true, 40, 75}, {10, 0, 15, 2, 10, false, false, 50, 40},
                 {8, 0, 16, 2, 10, false, true, 60, 60}};
    for (const auto& [radius, within, width, bow, rise, isUpright, hasMiddles, wide, deep] : cases) {
        const Outline outer{wide, deep, radius}, inner{wide - width, deep - width, within};
        // An upright bead adds its height along z, the others along the panel's normal. The frame
        // is moved 60 across, where the panel slopes by 60 / 300, as on top of the cylinder the
        // two would hardly differ.
        const auto onPanel = [&, isUpright = isUpright](const Point& place) {
            return isUpright ? onCylinder(place[0] + 60, place[1], 0) + Vector(0, 0, place[2])
                             : onCylinder(place[0] + 60, place[1], place[2]);
        };
        // A parabola over the straight way, with its full bow at t = 0.5. In the first case the
        // bead is 10 - 2.5 = 7.5 high there, since the inner rim lies 5 lower.
        const auto beadAt = [&, bow = bow](const Point& from, const Point& to, double t) {
            return from + t * (to - from) + Vector(0, 0, 4 * t * (1 - t) * bow);
        };
        Curves curves;
        const auto drawRing = [&](const Outline& outline, double z) {
            for (int corner = 0; corner < 4; ++corner) {
                // A straight piece leads from the end of one corner to the start of the next.
                // Sharp corners have both at the same place, so their arc would have no length and
                // is left out.
                const Point end = outline.at(corner, 1, 0, z), next = outline.at((corner + 1) % 4, 0, 0, z);
                curves.push_back(drawn([&](double t) { return onPanel(end + t * (next - end)); }));
                if (outline.radius > 0)
                    curves.push_back(drawn([&](double t) { return onPanel(outline.at(corner, t, 0, z)); }));
            }
        };
        drawRing(outer, 0), drawRing(inner, rise);
        const auto draw = [&](const Point& from, const Point& to) {
            curves.push_back(drawn([&](double t) { return onPanel(beadAt(from, to, t)); }));
        };
        for (int corner = 0; corner < 4; ++corner)
            draw(outer.at(corner, 0.5, 0, 0), inner.at(corner, 0.5, 0, rise));
        const std::pair<int, int> sides[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
        // One of x and y is 0 and the other gives the side's direction. `aside` is a share of the
        // inner outline's straight part, which is the shorter one in each case, so both ends lie
        // on straight pieces and the section stands square to its side.
        const auto sideAt = [&](int x, int y, double along) {
            const double aside = along * (x ? inner.depth - within : inner.width - within);
            const auto on = [&](const Outline& its, double z) {
                return Point(x ? x * its.width : aside, y ? y * its.depth : aside, z);
            };
            return std::pair(on(outer, 0), on(inner, rise));
        };
        for (const auto& [x, y] : sides)
            if (hasMiddles) {
                const auto [from, to] = sideAt(x, y, 0);
                draw(from, to);
            }
        const std::vector<NetworkFace> faces = facesBetween(curves);
        double most = 0;
        // Away from the drawn sections the bead must keep its bow too, also where a round corner
        // faces a sharp one and the lines between them differ in length.
        for (const auto& [x, y] : sides)
            for (const double along : {-0.8, 0., 0.4})
                for (const double t : {0.2, 0.5, 0.8}) {
                    const auto [from, to] = sideAt(x, y, along);
                    most = std::max(most, distanceTo(faces, onPanel(beadAt(from, to, t))));
                }
        EXPECT_LT(most, 0.1) << "radii " << radius << " and " << within << ", rise " << rise;
        EXPECT_TRUE(std::ranges::none_of(faces, &NetworkFace::hasKink)) << radius << " " << within;
        EXPECT_TRUE(std::ranges::all_of(faces, [](const NetworkFace& its) { return its.left.angle < 0.002; }))
            << radius << " " << within << ", bead " << bow;
    }
}

/// Seen from above its outlines keep their distances. What is smooth across a ring stays so.
TEST(BentFrames, HatsAreSmoothOverTheirRings) {
    constexpr double kHalfway = M_SQRT1_2, kRadius = 300;
    // Outside and height, from the top down: a quarter round of radius 10, a wall, a quarter round
    // of radius 8 and a flat brim. Each piece leaves in the direction in which the one before
    // arrives, so no ring between them has a reason for a crease.
    const Profile hat{{{-10, 50}, {-10 + 10 * kHalfway, 40 + 10 * kHalfway}, {0, 40}},
                      {{0, 40}, {0, 8}},
                      {{0, 8}, {8 - 8 * kHalfway, 8 - 8 * kHalfway}, {8, 0}},
                      {{8, 0}, {28, 0}}};
    // Takes curves over a flat base, draws them anew on the ball and looks at what the network
    // reports. Faces may have no kink, and a joint that is not marked as a crease has to stay
    // below kAngle.
    const auto expectSmooth = [](const Curves& flat, const char* name, const auto& onBall) {
        Curves curves;
        for (const auto& its : flat)
            curves.push_back(drawn([&](double t) {
                return onBall(nurbs::pointAt(*its, std::lerp(its->start(), its->end(), t)));
            }));
        std::vector<NetworkEdge> edges;
        const std::vector<NetworkFace> faces = facesBetween(curves, edges);
        EXPECT_FALSE(faces.empty()) << name;
        for (const NetworkFace& face : faces) EXPECT_FALSE(face.hasKink) << name;
        for (const NetworkEdge& edge : edges)
            if (edge.isJoint && !edge.isCrease) {
                EXPECT_LT(edge.left.angle, kAngle) << name;
            }
    };

    const Outline body{90, 55, 25};
    // The ring at the start of the profile, then one at the end of each piece, five in all. Pieces
    // share their ends, so taking both would draw the inner rings twice.
    Curves rings = body.ring(-10, 50);
    for (const auto& piece : hat)
        std::ranges::move(body.ring(piece.back()[0], piece.back()[1]), std::back_inserter(rings));
    // One profile in the middle of each side. The body gives the distance of the side at its
    // corner, and the coordinate along the side is then set to 0.
    for (int side = 0; side < 4; ++side)
        std::ranges::move(shapes_test::drawn(hat,
                                             [&](double outside, double z) {
                                                 const Point place = body.at(side, 0, outside, z);
                                                 return side % 2 == 0 ? Point(place[0], 0, z)
                                                                      : Point(0, place[1], z);
                                             }),
                          std::back_inserter(rings));
    expectSmooth(rings, "a hat with all rings", [](const Point& p) {
        // Unlike onBall above, this keeps x and y as seen from above and lifts the place onto the
        // ball, then scales it from the ball's centre for its height. The root needs places within
        // 300 of the middle; with the shift by 40 the outermost ring stays within about 170.
        const double y = p[1] + 40, z = std::sqrt(kRadius * kRadius - p[0] * p[0] - y * y);
        const double grown = 1 + p[2] / kRadius;
        return Point(grown * p[0], grown * y, grown * z - kRadius);
    });
}

/// Even if it lies nearly in a plane.
TEST(BentFrames, KeepStripsRoundTheirCorners) {
    const Outline outline{62, 56, 15};
    const std::array<double, 2> section[] = {{0, 0}, {0, 5}, {3, 5}, {3, 0}};  // outside, height
    // The panel falls by only about 1 at x = 62, so a corner's strip is bent very little and could
    // pass for a flat one.
    const auto onPanel = [](const Point& place) { return place - Vector(0, 0, place[0] * place[0] / 4000); };
    Curves curves;
    for (size_t k = 0; k < std::size(section); ++k) {
        const auto [outside, height] = section[k];
        for (const auto& piece : outline.ring(outside, height))
            curves.push_back(drawn([&](double t) {
                return onPanel(nurbs::pointAt(*piece, std::lerp(piece->start(), piece->end(), t)));
            }));
        for (int corner = 0; corner < 4 && k > 0; ++corner)
            curves.emplace_back(
                polyline({onPanel(outline.at(corner, 0.5, section[k - 1][0], section[k - 1][1])),
                          onPanel(outline.at(corner, 0.5, outside, height))}));
    }
    // Three strips, each cut at the middles of the four corners, give 12. The ends of the arcs
    // must not cut them further.
    EXPECT_EQ(facesBetween(curves).size(), 12);
}

/// A section that ends level leads on into a lid, which bends as the panel does, however sharply the section bends away from it.
TEST(BentFrames, HaveCalmLids) {
    struct Section {
        double wide, high;
        bool hasBottom;                       ///< as it also ends upright
        std::array<double, 2> (*at)(double);  ///< shares of these
    };
    // The swing is level at both ends. The quarter round starts level but arrives upright, so a
    // face at its foot is allowed as well, which hasBottom stands for.
    const auto swing = [](double t) { return std::array{t, (1 - t) * (1 - t) * (1 + 2 * t)}; };
    const auto quarter = [](double t) { return std::array{std::sin(M_PI / 2 * t), std::cos(M_PI / 2 * t)}; };
    const Section sections[] = {{12, 12, false, swing}, {15, 4, true, quarter}};
    // A circle of radius 75 in four quarters, each from 45 degrees before its side's direction to
    // 45 after it.
    const auto round = [](int side, double along, double outside, double height) {
        const double angle = (side + along / 2) * M_PI / 2, far = 75 + outside;
        return onBall(far * std::cos(angle), far * std::sin(angle), height);
    };
    // The plus signs turn the function and the lambda into plain pointers of one type, which the
    // list needs and the comparison with placeAt below uses.
    for (const auto at : {+placeAt, +round})
        for (const auto& [wide, high, hasBottom, section] : sections) {
            Curves curves;
            for (int side = 0; side < 4; ++side) {
                curves.push_back(drawn([&](double t) { return at(side, 2 * t - 1, 0, high); }));
                curves.push_back(drawn([&](double t) { return at(side, 2 * t - 1, wide, 0); }));
                curves.push_back(drawn([&](double t) {
                    const auto [outside, height] = section(t);
                    return at(side, 0, wide * outside, high * height);
                }));
            }
            double most = 0;
            checkAll(facesBetween(curves), [&](const Point& place) {
                // Heights are taken from the cylinder's axis or the ball's centre, so a lid that
                // follows the panel has the same height everywhere, however far it drops in z.
                const double x = place[0], y = place[1], z = place[2],
                             height = at == placeAt ? std::hypot(x, z + kCylinder) - kCylinder
                                                    : std::hypot(x, y, z + kBall) - kBall;
                const double fromLid = std::abs(height - high),
                             off = hasBottom ? std::min(fromLid, std::abs(height)) : fromLid;
                // Within 50 of the middle there is nothing but the lid, or the bottom, and any
                // deviation counts. Further out the section falls away, so only what rises above
                // the top does.
                most = std::max(most, std::hypot(x, y) < kDepth ? off : height - high);
            });
            EXPECT_LT(most, 0.5) << (at == placeAt) << " " << high;
        }
}

/// Wherever on a ball it stands, its lid is one sheet that the section runs out into.
TEST(BentFrames, RunOutIntoLidsFarOffTheMiddle) {
    constexpr double kAside = 60, kWide = 14, kHigh = 6;
    const auto at = [](int side, double along, double t) {
        // The sides join as in placeAt, but the whole frame is moved by 60 both ways, so no two of
        // its corners lie alike on the ball. Height 6 is reached level at t = 0, where the lid
        // begins.
        const double x = 88 + kWide * t, y = 62 + kWide * t, sign = side < 2 ? 1 : -1;
        return onBall(kAside + sign * (side % 2 == 0 ? x : -along * x),
                      kAside + sign * (side % 2 == 0 ? along * y : y),
                      kHigh * (1 - t) * (1 - t) * (1 + 2 * t));
    };
    Curves curves;
    for (int side = 0; side < 4; ++side) {
        for (const double rim : {0., 1.})
            curves.push_back(drawn([&](double t) { return at(side, 2 * t - 1, rim); }));
        curves.push_back(drawn([&](double t) { return at(side, -1, t); }));
    }
    std::vector<NetworkEdge> edges;
    facesBetween(curves, edges);
    for (const NetworkEdge& edge : edges)
        EXPECT_TRUE(!edge.isJoint || edge.isCrease || edge.left.angle < kAngle) << edge.left.angle;
}

/// No smooth surface holds a straight mitre and both outlines on a bent panel. So the top of a frame folds there, as on a slope.
TEST(BentFrames, FoldAlongStraightMitres) {
    // The outlines follow the panel, while the polylines cut straight through. Over the top's
    // width of 14 such a mitre lies up to about 0.08 below a curve at height 8, so the two cannot
    // share one smooth surface.
    const std::array<double, 2> section[] = {{0, 0}, {0, 8}, {14, 8}, {14, 0}};  // outside, height
    Curves curves;
    for (int side = 0; side < 4; ++side)
        for (size_t k = 0; k < std::size(section); ++k) {
            const auto [outside, height] = section[k];
            curves.push_back(drawn([&](double t) { return placeAt(side, 2 * t - 1, outside, height); }));
            if (k > 0)
                curves.emplace_back(polyline({placeAt(side, 1, section[k - 1][0], section[k - 1][1]),
                                              placeAt(side, 1, outside, height)}));
        }
    std::vector<NetworkCurve> all;
    for (const auto& curve : curves) all.push_back({curve.get()});
    std::vector<NetworkEdge> edges;
    EXPECT_EQ(MS_curve_network(all, {.gap = 0.01, .angle = kAngle, .mostSpans = 100}, nullptr, &edges).size(),
              12);
    // A joint may fold, but it then has to be reported as a crease; an angle that is left without
    // that mark fails.
    for (const NetworkEdge& edge : edges) {
        const bool isSmooth = edge.left.angle < kAngle;
        EXPECT_TRUE(!edge.isJoint || edge.isCrease || isSmooth) << edge.from[0] << " " << edge.left.angle;
    }
}

/// Both rims lie on the panel: no lid spans these, whether the crest between them is drawn or not.
TEST(BentFrames, LieOnceOnTheirPanel) {
    for (const double bend : {0., 1. / 600, 1. / 250})
        for (const bool hasCrest : {false, true})
            for (const double radius : {0., 50.}) {
                // What the corner's radius leaves of the sides. With 50 the depth is 0, so the
                // frame has two half rounds for ends and two corners share each centre.
                const double width = kWidth - radius, depth = kDepth - radius;
                const auto onPanel = [&](Point place, double height) {
                    place[2] = height - bend * place[0] * place[0];
                    return place;
                };
                Curves curves;
                const auto draw = [&](const std::function<Point(double)>& at) {
                    curves.push_back(drawn(at));
                };
                for (int corner = 0; corner < 4; ++corner) {
                    const double x = corner == 0 || corner == 3 ? width : -width,
                                 y = corner < 2 ? depth : -depth, nextX = corner % 2 == 0 ? -x : x,
                                 nextY = corner % 2 == 0 ? y : -y;
                    // `turn` runs over the quarter round of a corner. Sharp corners ignore it and
                    // move out along both axes, which copysign points away from the middle.
                    const auto at = [&](double turn, double outside) {
                        const double angle = (corner + turn) * M_PI / 2, reach = radius + outside;
                        return radius > 0
                                   ? Point(x + reach * std::cos(angle), y + reach * std::sin(angle), 0)
                                   : Point(x + std::copysign(outside, x), y + std::copysign(outside, y), 0);
                    };
                    for (const double outside : {0., 6., 12.}) {
                        if (outside == 6 && !hasCrest) continue;
                        const double height = outside == 6 ? 6 : 0;
                        if (radius > 0) draw([&](double t) { return onPanel(at(t, outside), height); });
                        const Point end = at(1, outside), way(nextX - x, nextY - y, 0);
                        // Between round corners the straight pieces are equally long in all
                        // outlines. Between sharp ones they grow by `outside` at both ends: a side
                        // of 160 is 184 long at 12, so its factor is 1.15.
                        const double longer = radius > 0 ? 1 : 1 + 2 * outside / std::hypot(way[0], way[1]);
                        // Half rounds meet without a straight piece between them, and a curve of
                        // no length must not be drawn.
                        if (std::hypot(way[0], way[1]) > 0)
                            draw([&](double t) {
                                return onPanel(
                                    Point(end[0] + t * longer * way[0], end[1] + t * longer * way[1], 0),
                                    height);
                            });
                    }
                    // Half a circle of radius 6 across the corner, in two curves that meet at its
                    // top, where the crest's outline passes if it is drawn.
                    for (const double half : {0., 1.})
                        draw([&](double t) {
                            const double angle = M_PI / 2 * (half + t);
                            return onPanel(at(0.5, 6 - 6 * std::cos(angle)), 6 * std::sin(angle));
                        });
                }
                const std::vector<NetworkFace> faces = facesBetween(curves);
                EXPECT_GE(faces.size(), 4);
                for (const NetworkFace& face : faces) {
                    double highest = -HUGE_VAL;
                    for (const double u : {0.3, 0.5, 0.7})
                        for (const double v : {0.3, 0.5, 0.7}) {
                            const zq_surface& s = *face.surface;
                            const Point place = nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), u),
                                                               std::lerp(s.v.start(), s.v.end(), v));
                            // Adding the bend back gives the height over the panel. A lid across
                            // the rims would stay near 0 at all nine places, while a face of the
                            // frame rises well above 2 somewhere.
                            highest = std::max(highest, place[2] + bend * place[0] * place[0]);
                        }
                    EXPECT_GT(highest, 2)
                        << "bend " << bend << ", crest " << hasCrest << ", radius " << radius;
                }
            }
}

}  // namespace
