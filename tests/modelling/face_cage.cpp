/*
 * Lays subdivision cages on faces and checks that their limit surfaces lie there. Most input is
 * regions cut out of a wavy sheet, flat panels with known corners, or patches set up from control
 * points. Several faces are stitched to one shell, whose first face goes to cageOnFaces. The
 * result is then measured: expectOn compares places and normals with the faces, and expectBody
 * takes volume and sharp edges from the cage itself. The tests share these helpers but no state.
 */
#include "modelling/face_cage.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "../nurbs/face_fixtures.h"
#include "cages.h"
#include "modelling/limit_surface.h"
#include "modelling/limit_weights.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/triangles/tessellate.h"
#include "shapes/faces.h"

using namespace face_tests;
using namespace qxDGA;
using qxLinear::Point;

namespace {

TEST(LimitWeights, TellTheSurfaceWhereverTheVerticesAre) {
    for (const unsigned seed : {1U, 2U, 3U}) {
        cages::SubdivControlCage cage = cages::random(seed);
        std::vector<LimitPlace> places;
        for (const int32_t f : cages::allFaces(cage))
            if (cage.sideCount(f) == 4) places.push_back({f, 0.3, 0.9});
        const auto weights = limitWeights(cage, places);
        ASSERT_EQ(weights.size(), places.size());
        for (size_t i = 0; i < places.size(); ++i) {
            // One point by two ways: the weights times the vertices, and the patch evaluated at
            // the same u and v. Unequal values such as 0.3 and 0.9 make a mix-up of the directions
            // show.
            Point sum, there;
            for (const auto& [vertex, weight] : weights[i])
                sum += weight * qxLinear::Vector(cage.vertex(vertex));
            limitSurfaces(cage, {&places[i].face, 1})[0].eval(places[i].u, places[i].v, 0, there.data());
            EXPECT_LT(distance(sum, there), 1e-12);
        }
    }
}

// A height over x and y, which nowhere overhangs; NeverFold relies on that when it looks at the z
// of normals.
Surface hill() {
    return makeSheet(12, 12, [](double x, double y) { return std::sin(0.5 * x) * std::cos(0.6 * y); });
}

/// The true distance, both ways, and that the body shows the same side.
void expectOn(const zq_face* faces, const FaceCage& made, double tolerance, double apart = 0.5) {
    // Patches and surfaces are filled side by side and share their indices, which the loop over
    // normals below needs.
    const auto all = cages::allFaces(made.cage);
    std::vector<zq_face*> patches;
    std::vector<ZqOwned<zq_surface>> surfaces;
    for (const auto& surface : limitSurfaces(made.cage, all)) {
        surfaces.emplace_back(surface.toZQ());
        patches.push_back(zq_face_srf(surfaces.back().get()));
    }
    // The stitching takes the patches over, so afterwards the list serves just for its length.
    // More than one shell here means that neighbouring patches do not meet within 1e-6.
    const auto body = nurbs::stitched(patches, 1e-6);
    ASSERT_EQ(body.size(), 1U);
    // The shell owns its faces, while these belong to the caller; hence the copy.
    const Shell shell(zq_sh_face(TR_face_list_copy(const_cast<zq_face*>(faces))));
    double there = 0, back = 0, normals = 1;
    // Meshes one side and looks for the nearest point on the other from the mesh's vertices.
    // Distances are known at these vertices only, and apart limits how far they lie from each
    // other: a smaller one finds narrower faults and takes longer.
    const auto measure = [&](const zq_face* from, const zq_shell* to, double& most) {
        nurbs::MeshLimits limits;
        limits.maxEdge = apart;
        const nurbs::Tessellation mesh = nurbs::tessellate(from, limits);
        for (size_t f = 0; f < mesh.faces.size(); ++f)
            for (const nurbs::MeshVertex& vertex : mesh.faces[f].vertices) {
                double uv[2], away = 0;
                const zq_face* face = zq_cls_pt_sh(to, vertex.point, uv, &away);
                ASSERT_TRUE(face);
                most = std::max(most, away);
            }
    };
    // One way is not enough: a cage that covers half of the faces may lie on them everywhere, and
    // the way back shows what it leaves bare.
    measure(body[0]->first, shell.get(), there);
    measure(faces, body[0].get(), back);
    for (size_t i = 0; i < patches.size(); ++i) {
        double point[3], normal[3], uv[2], its[3], away;
        // The middle of a patch stands for all of it. A patch that shows its other side gives
        // about -1, and 0.99 allows some 8 degrees.
        zq_eval2_0normal(0.5, 0.5, surfaces[i].get(), point, normal);
        const zq_face* face = zq_cls_pt_sh(shell.get(), point, uv, &away);
        zq_eval2_normal(uv[0], uv[1], face, ZQ_AFTER, its);
        normals = std::min(normals, dot(qxLinear::Vector(normal), qxLinear::Vector(its)));
    }
    EXPECT_LE(there, 1.2 * tolerance);
    EXPECT_LE(back, 1.2 * tolerance);
    EXPECT_GT(normals, 0.99);
}

TEST(FaceCages, LieOnFacesWithAnyNumberOfCorners) {
    const Surface sheet = hill();
    const struct {
        const char* name;
        std::vector<std::array<double, 2>> corners;
        double bend;
    } cases[] = {
        {"triangle", {{1, 1}, {8, 2}, {3, 8}}, 0},
        {"square", {{1, 1}, {8, 1}, {8, 8}, {1, 8}}, 0},
        {"kite with round sides", {{4.5, 1}, {7, 5.5}, {4.5, 8}, {2, 5.5}}, -0.1},
        {"five corners", {{2, 1}, {7, 1}, {8, 5}, {4.5, 8}, {1, 5}}, 0.05},
        {"six corners", {{3, 1}, {6, 1}, {8, 4}, {6, 8}, {3, 8}, {1, 4}}, 0},
    };
    for (const auto& [name, corners, bend] : cases) {
        SCOPED_TRACE(name);
        const Face face = makeRegion(sheet.get(), corners, bend);
        const FaceCage made = cageOnFaces(face.get(), {.tolerance = 0.003});
        EXPECT_EQ(made.status, FaceCageStatus::Done);
        EXPECT_EQ(made.corners.size(), corners.size());
        // Three, five and six corners are expected to bring a star, four to do without.
        EXPECT_EQ(made.star.has_value(), corners.size() != 4);
        expectOn(face.get(), made, 0.003);
    }
}

TEST(FaceCages, LieOnJoinedFacesAndCloseTheirHoles) {
    const Surface sheet = hill();
    const Surface other(zq_srf_copy(sheet.get()));
    zq_srf_trns(other.get());  // shows its other side
    // The transposed sheet has u and v exchanged, so the right region's corners are written y
    // before x. Its {8, 5} and {1, 5} are the left one's {5, 8} and {5, 1}: this is the side along
    // which both are stitched.
    Face left = makeRegion(sheet.get(), {{1, 2}, {5, 1}, {5, 8}, {1, 7}}),
         right = makeRegion(other.get(), {{8, 5}, {5, 8.5}, {2, 8}, {1, 5}});
    const auto shells = nurbs::stitched({left.release(), right.release()}, 1e-4);
    ASSERT_EQ(shells.size(), 1U);
    const FaceCage made = cageOnFaces(shells[0]->first, {.tolerance = 0.003});
    EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation << " " << made.corners.size();
    expectOn(shells[0]->first, made, 0.003);

    const Face whole = makeRegion(sheet.get(), {{1, 1}, {8, 1}, {8, 8}, {1, 8}});
    for (const double radius : {1., 2.8}) {
        // The larger hole reaches from 1.4 to 7 in x, which leaves a rim of 0.4 at the left. The
        // measure is the region without a hole, so the cage has to follow the hill where no face
        // shows it.
        const Face withHole =
            makeFace(sheet.get(), {makeLoop({{1, 1}, {8, 1}, {8, 8}, {1, 8}}), makeCircle(4.2, 4.7, radius)});
        const FaceCage closed = cageOnFaces(withHole.get(), {.tolerance = 0.003});
        EXPECT_EQ(closed.status, FaceCageStatus::Done) << closed.deviation;
        expectOn(whole.get(), closed, 0.003);
    }
}

/// Flat panels between four corners each.
struct Panels {
    // In order round the panel. Two equal corners in a row make a triangle, as in pyramids and at
    // the ends of roofs.
    std::vector<std::array<Point, 4>> corners;
    bool isPierced = false;                          ///< the first one has a hole in its middle
    std::vector<std::array<Point, 4>> windows = {};  ///< what others leave open, and a body closes

    Shell shell() const {
        std::vector<zq_face*> faces;
        for (const auto& [a, b, c, d] : corners) {
            const Surface s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
            // The outermost repeats are left out: degree 1 needs two knots for one span, and the
            // patches of degree 2 further down need 0, 0, 1, 1.
            s->u.knots = {0, 1}, s->v.knots = {0, 1};
            // Control points lie in a grid while corners go round, so c belongs to (1, 1) and d to
            // (0, 1). The other way the panel would cross itself.
            for (int k = 0; k < 3; ++k)
                s->cv(0, 0)[k] = a[k], s->cv(1, 0)[k] = b[k], s->cv(1, 1)[k] = c[k], s->cv(0, 1)[k] = d[k];
            const bool hasHole = isPierced && faces.empty();
            faces.push_back(hasHole ? makeFace(s.get(), {makeLoop({{0, 0}, {1, 0}, {1, 1}, {0, 1}}),
                                                         makeCircle(0.5, 0.5, 0.2)})
                                          .release()
                                    : zq_face_srf(s.get()));
        }
        auto shells = nurbs::stitched(faces, 1e-4);
        EXPECT_EQ(shells.size(), 1U);
        return Shell(shells.at(0).release());
    }
    /// Folded by an angle; the second one that long.
    static Panels folded(double degrees, double length, double width = 10) {
        // This is the angle between the panels, so 180 would be flat. At 20 degrees the second one
        // lies nearly back over the first: with a length of 10 its far side is at x = -9.4, z =
        // 3.4.
        const double angle = degrees * std::numbers::pi / 180, x = -length * std::cos(angle),
                     z = length * std::sin(angle);
        return {{{{{-10, 0, 0}, {0, 0, 0}, {0, width, 0}, {-10, width, 0}}},
                 {{{0, 0, 0}, {x, 0, z}, {x, width, z}, {0, width, 0}}}}};
    }
    /// Four rows of three, folded behind some of them, with a window in the second row or the second and third.
    static Panels grid(double degrees, int rows, int open) {
        const double angle = degrees * std::numbers::pi / 180;
        const auto at = [=](int i, int j) {
            // Here the angle is the turn away from flat, unlike in folded. With 90 degrees behind
            // two rows, i = 3 gives flat 2 and folded 1, so x is 10 and z is 5.
            const double flat = std::min(i, rows), folded = i - flat;
            return Point(5 * (flat + folded * std::cos(angle)), 5. * j, 5 * folded * std::sin(angle));
        };
        Panels made;
        // Windows stand in the middle column, from the second row on. With 2 rows before the fold
        // and 2 open, one lies on either side of the fold.
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 3; ++j)
                (j == 1 && i >= 1 && i <= open ? made.windows : made.corners)
                    .push_back({at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1)});
        return made;
    }
    /// Without ends.
    static Panels tube(int count, double radius, double far, double length) {
        const auto at = [=](int i, bool isFar) {
            const double angle = 2 * std::numbers::pi * i / count, its = isFar ? far : radius;
            return Point(its * std::cos(angle), its * std::sin(angle), isFar ? length : 0);
        };
        Panels made;
        for (int i = 0; i < count; ++i)
            made.corners.push_back({at(i, false), at(i + 1, false), at(i + 1, true), at(i, true)});
        return made;
    }
    static Panels roof(double length, double width, double height, double hip) {
        // The ends of the ridge lie hip inside those of the base. With a hip of 0 the end
        // triangles stand upright as gables. There is no floor.
        const Point a(0, 0, 0), b(length, 0, 0), c(length, width, 0), d(0, width, 0),
            from(hip, width / 2, height), to(length - hip, width / 2, height);
        return {{{{a, b, to, from}}, {{c, d, from, to}}, {{b, c, to, to}}, {{d, a, from, from}}}};
    }
    static Panels box(double x, double y, double z) {
        // Three panels that meet in the origin, not a closed box: three folds come together there.
        return {{{{{0, 0, 0}, {x, 0, 0}, {x, y, 0}, {0, y, 0}}},
                 {{{0, 0, 0}, {0, y, 0}, {0, y, z}, {0, 0, z}}},
                 {{{0, 0, 0}, {0, 0, z}, {x, 0, z}, {x, 0, 0}}}}};
    }
    /// Flat ones of 50 by 20 beside each other, at these places of a grid.
    static Panels tiles(const std::vector<std::array<int, 2>>& places) {
        Panels made;
        for (const auto& [i, j] : places) {
            const double x = 50 * i, y = 20 * j;
            made.corners.push_back({{{x, y, 0}, {x + 50, y, 0}, {x + 50, y + 20, 0}, {x, y + 20, 0}}});
        }
        return made;
    }
    /// A box without its lid. Without its last wall it is a channel that is closed at one end.
    static Panels tray(double x, double y, double z, int walls = 4) {
        Panels made{{{{{0, 0, 0}, {x, 0, 0}, {x, y, 0}, {0, y, 0}}}}};
        // The first corner comes again at the end for the fourth wall, the one at x = 0, which a
        // count of 3 leaves out.
        const Point rim[] = {{0, 0, 0}, {x, 0, 0}, {x, y, 0}, {0, y, 0}, {0, 0, 0}};
        const qxLinear::Vector up(0, 0, z);
        for (int k = 0; k < walls; ++k)
            made.corners.push_back({rim[k], rim[k + 1], rim[k + 1] + up, rim[k] + up});
        return made;
    }
    /// Round a point so high over the corners of a polygon.
    static Panels tent(int count, double height) {
        Panels made;
        const auto at = [=](int i) {
            // These are half steps: neighbouring panels share the even points, and an odd one is
            // the outer corner of a single panel. For three panels the points stand 60 degrees
            // apart, and the first panel takes 0, 1 and 2.
            const double angle = std::numbers::pi * i / count;
            return Point(10 * std::cos(angle), 10 * std::sin(angle), 0.);
        };
        for (int i = 0; i < count; ++i)
            made.corners.push_back({Point(0, 0, height), at(2 * i), at(2 * i + 1), at(2 * i + 2)});
        return made;
    }
    /// Triangles up to one point.
    static Panels pyramid(int count, double radius, double height) {
        Panels made;
        const Point top(0, 0, height);
        const auto at = [=](int i) {
            const double angle = 2 * std::numbers::pi * i / count;
            return Point(radius * std::cos(angle), radius * std::sin(angle), 0.);
        };
        for (int i = 0; i < count; ++i) made.corners.push_back({at(i), at(i + 1), top, top});
        return made;
    }
};

/// Nobody says where the corners are.
TEST(FaceCages, LieOnFoldedPanels) {
    const Point o(0, 0, 3), a(10, 0, 0), b(0, 5, 0), c(-6, 0, 0), d(0, -20, 0);
    std::vector<std::pair<std::string, Panels>> cases{
        {"cube", Panels::box(10, 10, 10)},
        {"box", Panels::box(20, 10, 8)},
        {"flat box", Panels::box(15, 20, 1)},
        {"tray", Panels::tray(10, 10, 10)},
        {"flat tray", Panels::tray(30, 12, 4)},
        {"channel, closed at one end", Panels::tray(10, 10, 10, 3)},
        {"flat channel", Panels::tray(10, 20, 5, 3)},
        {"four round a point",
         {{{o, a, {10, 5, -3}, b},
           {o, b, {-6, 5, -3}, c},
           {o, c, {-6, -20, -3}, d},
           {o, d, {10, -20, -3}, a}}}},
        {"trapezoids",
         {{{{{0, 0, 0}, {10, 0, 0}, {12, 8, 0}, {0, 15, 0}}},
           {{{10, 0, 0}, {14, 2, 6}, {13, 5, 6}, {12, 8, 0}}}}}},
        {"corners that hardly turn",
         {{{{{-10.6, 1.3, 0}, {0, 0, 0}, {0, 3.6, 0}, {-5.6, 2.6, 0}}},
           {{{0, 0, 0}, {0.5, 0.8, 16}, {0.4, 2.3, 11.1}, {0, 3.6, 0}}}}}},
        {"step",
         {{{{{0, 0, 0}, {10, 0, 0}, {10, 8, 0}, {0, 8, 0}}},
           {{{10, 0, 0}, {10, 0, 6}, {10, 8, 6}, {10, 8, 0}}},
           {{{10, 0, 6}, {30, 0, 6}, {30, 8, 6}, {10, 8, 6}}}}}},
    };
    for (int degrees = 20; degrees <= 160; degrees += 70)
        for (const double length : {10., 4.})
            cases.emplace_back("folded by " + std::to_string(degrees), Panels::folded(degrees, length));
    for (const int count : {3, 4, 5}) cases.emplace_back("tent", Panels::tent(count, 3));
    // The radius shrinks as the height grows, from 13.3 at a height of 3 to 1 at a height of 40: a
    // flat hat, then a needle.
    for (const double height : {3., 15., 40.})
        for (const int count : {3, 4, 6})
            cases.emplace_back("pyramid, " + std::to_string(count) + " by " + std::to_string(height),
                               Panels::pyramid(count, 40 / height, height));
    cases.emplace_back("roof", Panels::roof(20, 12, 10, 3));
    cases.emplace_back("duct", Panels::tube(4, 10, 10, 30));
    cases.emplace_back("funnel", Panels::tube(6, 10, 6, 10));
    cases.emplace_back("window beside a fold", Panels::grid(40, 2, 1));
    cases.emplace_back("window behind a fold", Panels::grid(70, 1, 1));
    cases.emplace_back("window across a fold", Panels::grid(90, 2, 2));
    cases.emplace_back("narrow tray", Panels::tray(13, 50, 26));
    cases.emplace_back("T of flat tiles", Panels::tiles({{-1, 0}, {0, 0}, {1, 0}, {0, 1}}));
    cases.emplace_back("cross of flat tiles", Panels::tiles({{0, 0}, {1, 0}, {0, 1}, {-1, 0}, {0, -1}}));
    cases.emplace_back("folded, with a hole", Panels::folded(90, 10)).second.isPierced = true;
    for (const auto& [name, panels] : cases) {
        SCOPED_TRACE(name);
        const Shell shell = panels.shell();
        const FaceCage made = cageOnFaces(shell->first, {});
        EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
        // The cage has to close holes and windows, so the measure is the same panels without a
        // hole and with the windows filled in. Against the open ones, its patches over the gaps
        // would count as too far away.
        Panels whole = panels;
        whole.isPierced = false;
        whole.corners.insert(whole.corners.end(), panels.windows.begin(), panels.windows.end());
        expectOn(whole.shell()->first, made, 0.01, 1.3);
    }
}

using Outline = std::vector<std::array<double, 2>>;

/// In a square of 100, at that height.
zq_face* floorWithin(const Outline& outline, double z, double window = 0) {
    constexpr double kSize = 100;
    const double corner[] = {0, 0, z}, alongU[] = {kSize, 0, z}, alongV[] = {0, kSize, z};
    const Surface plane(zq_srf_pln(corner, alongU, alongV));
    Outline corners = outline;
    // The plane's parameters run from 0 to 1 over its 100, so x = 40 becomes 0.4. An outline must
    // stay within that square.
    for (auto& [x, y] : corners) x /= kSize, y /= kSize;
    std::vector<zq_curve*> loops{makeLoop(corners)};
    if (window > 0) loops.push_back(makeCircle(0.2, 0.2, window / kSize));
    return makeFace(plane.get(), loops).release();
}
/// A floor, and walls that run in turns one way and the other; with a lid they close a body.
Shell prism(const Outline& foot, double height, bool hasLid, double window = 0) {
    std::vector<zq_face*> faces{floorWithin(foot, 0, window)};
    for (size_t i = 0; i < foot.size(); ++i) {
        const auto [x0, y0] = foot[i];
        const auto [x1, y1] = foot[(i + 1) % foot.size()];
        const double from[] = {x0, y0, 0}, to[] = {x1, y1, 0}, up[] = {x0, y0, height};
        // Exchanging to and up turns the normal round, so neighbouring walls disagree about which
        // side is outside, and the result may not hang on the direction of a single face.
        faces.push_back(
            zq_face_srf(Surface(i % 2 ? zq_srf_pln(from, to, up) : zq_srf_pln(from, up, to)).get()));
    }
    if (hasLid) faces.push_back(floorWithin(foot, height));
    auto shells = nurbs::stitched(faces, 1e-4);
    EXPECT_EQ(shells.size(), 1U);
    return Shell(shells.at(0).release());
}

/// Closed, with its outside outside, and sharp wherever its faces meet at an angle.
void expectBody(const qxDGD::SubdivControlCage& cage, double volume, double folds) {
    const auto areaOf = [&](int32_t f) {
        const std::vector<int32_t> its = cage.corners(f);
        qxLinear::Vector area;
        // The triangles are summed as vectors, so parts outside a face that bends inwards cancel,
        // and the direction of the sum tells the side.
        for (size_t k = 1; k + 1 < its.size(); ++k)
            area += 0.5 * cross(cage.vertex(its[k]) - cage.vertex(its[0]),
                                cage.vertex(its[k + 1]) - cage.vertex(its[0]));
        return area;
    };
    double inside = 0, sharp = 0;
    cage.eachFace([&](int32_t f) {
        // For flat faces, area times one of their points, over 3, sums to the volume; faces turned
        // inwards make it negative. A box of 90 by 50 by 40 at the origin gets 60000 from each of
        // the three faces away from it, together 180000.
        inside += dot(areaOf(f), qxLinear::Vector(cage.vertex(cage.corners(f)[0]))) / 3;
        cage.eachSide(f, [&](int32_t e) {
            // A failure leaves just the lambda for this side, not the test. A missing twin means
            // that the cage is open here.
            ASSERT_NE(cage.twin(e), qxGeom::kNone);
            const qxLinear::Normal own(areaOf(f)), beside(areaOf(cage.faceOf(cage.twin(e))));
            // Neighbours within about 0.8 degrees count as one plane and need no crease between
            // them.
            if (dot(own, beside) > 0.9999) return;
            EXPECT_GT(cage.edge(e), 0);
            // Half, since the edge comes up again from its other face.
            sharp += distance(cage.vertex(cage.from(e)), cage.vertex(cage.to(e))) / 2;
        });
    });
    EXPECT_NEAR(inside, volume, 1e-4 * volume);
    EXPECT_NEAR(sharp, folds, 1e-3 * folds);
}

TEST(FaceCages, ClosePanelsToBodies) {
    const struct {
        const char* name;
        Outline foot;
        double area, around;
        double window = 0;
    } cases[] = {
        {"box", {{0, 0}, {90, 0}, {90, 50}, {0, 50}}, 4500, 280},
        {"box with a window", {{0, 0}, {90, 0}, {90, 50}, {0, 50}}, 4500, 280, 5},
        {"house", {{0, 0}, {60, 0}, {60, 30}, {30, 70}, {0, 30}}, 3000, 220},
        {"wedge", {{0, 0}, {80, 0}, {0, 60}}, 2400, 240},
        {"angle", {{0, 0}, {90, 0}, {90, 30}, {40, 30}, {40, 80}, {0, 80}}, 4700, 340},
        {"fork", {{0, 0}, {90, 0}, {90, 80}, {60, 80}, {60, 30}, {30, 30}, {30, 80}, {0, 80}}, 5700, 440},
        {"T", {{0, 60}, {30, 60}, {30, 0}, {70, 0}, {70, 60}, {100, 60}, {100, 100}, {0, 100}}, 6400, 400},
        {"hardly inwards", {{0, 0}, {90, 0}, {90, 60}, {45, 55}, {0, 60}}, 5175, 210 + 2 * std::hypot(45, 5)},
        {"arrow", {{0, 40}, {50, 40}, {50, 20}, {80, 60}, {50, 100}, {50, 80}, {0, 80}}, 3200, 280},
    };
    constexpr double kHeight = 40;
    for (const auto& [name, foot, area, around, window] : cases) {
        SCOPED_TRACE(name);
        const FaceCage made = cageOnFaces(prism(foot, kHeight, true, window)->first, {});
        EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
        // Folds are the foot's outline twice, at floor and lid, and an upright edge at each
        // corner. For the box that is 2 * 280 + 40 * 4 = 720, with a volume of 4500 * 40 = 180000.
        expectBody(made.cage, area * kHeight, 2 * around + kHeight * double(foot.size()));
        // Without a lid the rim at the top is a border and not a hole to fill, so the open shell
        // itself is the measure.
        const Shell tray = prism(foot, kHeight, false);
        const FaceCage open = cageOnFaces(tray->first, {});
        EXPECT_EQ(open.status, FaceCageStatus::Done) << open.deviation;
        expectOn(tray->first, open, 0.01, 10);
    }
    // A lid in two parts, and ends of three sides each
    const Point a(0, 0, 0), b(9, 0, 0), c(9, 6, 0), d(0, 6, 0), up(0, 0, 4);
    const qxLinear::Vector z(0, 0, 5), part(4, 0, 0);
    // The parts of the lid meet at x = 4 in a flat seam, which must not count as a fold: the
    // volume is 9 * 6 * 5 = 270, the folds 2 * 30 + 4 * 5 = 80.
    const Panels parted{{{{a, b, c, d}},
                         {{a, a + z, b + z, b}},
                         {{b, c, c + z, b + z}},
                         {{d, c, c + z, d + z}},
                         {{a, d, d + z, a + z}},
                         {{a + z, a + z + part, d + z + part, d + z}},
                         {{b + z, c + z, d + z + part, a + z + part}}}};
    expectBody(cageOnFaces(parted.shell()->first, {}).cage, 270, 80);
    const qxLinear::Vector along(0, 6, 0);
    const Panels wedge{{{{a, b, c, d}},
                        {{up, b, c, up + along}},
                        {{a, d, up + along, up}},
                        {{a, b, up, up}},
                        {{d, c, up + along, up + along}}}};
    // The ends are triangles of 9 by 4 with an area of 18, and 6 apart, which makes 108. The folds
    // are three edges of 6 and twice 9 + 4 + sqrt(97).
    expectBody(cageOnFaces(wedge.shell()->first, {}).cage, 108, 44 + 2 * std::sqrt(97.));
}

/// It has no corners of its own but those where the flange ends.
TEST(FaceCages, LieOnTonguesWithAFlange) {
    Outline foot{{0, 0}, {50, 0}};
    // The round end is 40 chords that turn by 4.5 degrees each, too little to pass for corners.
    // They leave the arc of radius 30 by about 0.023, well within the tolerance of 0.1.
    for (int i = 1; i < 40; ++i) {
        const double angle = std::numbers::pi * (i / 40. - 0.5);
        foot.push_back({50 + 30 * std::cos(angle), 30 + 30 * std::sin(angle)});
    }
    foot.push_back({50, 60}), foot.push_back({0, 60});
    const double from[] = {0, 0, 0}, to[] = {0, 60, 0}, up[] = {0, 0, 20};
    const auto shells =
        nurbs::stitched({floorWithin(foot, 0), zq_face_srf(Surface(zq_srf_pln(from, to, up)).get())}, 1e-4);
    ASSERT_EQ(shells.size(), 1U);
    const FaceCage made = cageOnFaces(shells[0]->first, {.tolerance = 0.1});
    EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
    expectOn(shells[0]->first, made, 0.1, 5);
}

/// Nobody means flat panels to be smooth where they meet, however slight the angle is.
TEST(FaceCages, KeepSlightFoldsBetweenFlatPanels) {
    for (const double degrees : {2., 5., 9.}) {
        SCOPED_TRACE(degrees);
        const double rise = 60 * std::tan(degrees * std::numbers::pi / 180);
        const Point a(0, 0, 0), b(60, 0, 0), c(120, 0, rise);
        const qxLinear::Vector along(0, 80, 0), down(0, 0, -50);
        // Four panels in a row, each starting where the last one ended: a wall up, a level one, a
        // slightly rising one, and a wall down. The slight fold has to hold its own beside two
        // steep ones.
        Panels channel;
        for (const auto& [from, to] : {std::pair(a + down, a), {a, b}, {b, c}, {c, c + down}})
            channel.corners.push_back({from, to, to + along, from + along});
        const FaceCage made = cageOnFaces(channel.shell()->first, {});
        EXPECT_EQ(made.status, FaceCageStatus::Done);
        // Done says that the tolerance was met, which a rounded fold might manage as well; the
        // tighter bound tells them apart.
        EXPECT_LT(made.deviation, 1e-3) << "a round one would be farther off";
    }
}

/// A floor that goes up into a wall: coarse cages miss the bend, and are no nearer for being a little finer.
TEST(FaceCages, FollowNarrowBends) {
    const double kWide = 40, along[] = {0, 1, 0}, axis[] = {0, -1, 0};
    for (const auto& [length, radius, height] : {std::array{100., 12., 50.}, {150., 12., 25.}}) {
        SCOPED_TRACE(testing::Message() << length << ", " << radius);
        const double centre[] = {length, 0, radius}, from[] = {length, 0, 0}, o[] = {0, 0, 0},
                     b[] = {0, kWide, 0}, foot[] = {length + radius, 0, radius},
                     top[] = {length + radius, 0, radius + height},
                     beside[] = {length + radius, kWide, radius};
        // The axis points along -y so that the quarter turn leads from the bottom of the circle
        // out to foot. The arc is level where it leaves the floor and upright where it reaches the
        // wall, so the joints are smooth and no fold marks the bend.
        const ZqOwned<zq_spline> arc(zq_bs_carc_ang(centre, axis, radius, from, 0, std::numbers::pi / 2));
        const auto shells =
            nurbs::stitched({zq_face_srf(Surface(zq_srf_pln(o, from, b)).get()),
                             zq_face_srf(Surface(zq_srf_extr_bs(arc.get(), along, kWide, 0, 1)).get()),
                             zq_face_srf(Surface(zq_srf_pln(foot, top, beside)).get())},
                            1e-4);
        ASSERT_EQ(shells.size(), 1U);
        const FaceCage made = cageOnFaces(shells[0]->first, {});
        EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
    }
}

/// A body that ends before a sharp fold is near to both panels all the same.
TEST(FaceCages, ReachSharpFolds) {
    for (const double degrees : {12., 16.}) {
        SCOPED_TRACE(degrees);
        // Each panel leans by half the angle from the upright plane between them. At 12 degrees a
        // place 0.1 below the fold is about 0.01 from either panel, so the way from body to panels
        // hardly notices a missing edge; the way back does.
        const double half = degrees / 2 * std::numbers::pi / 180;
        std::vector<zq_face*> faces;
        for (const int side : {-1, 1}) {
            const Surface s(zq_bld_srf(3, 1, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
            s->u.knots = {0, 1}, s->v.knots = {0, 0, 1, 1};
            for (const int i : {0, 1})
                for (const int j : {0, 1, 2}) {
                    // The left panel runs towards the fold and the right one away from it, so u
                    // goes on across the fold and both show the same side.
                    const double away = 40. * (side < 0 ? 1 - i : i);
                    // The middle control point is 30 higher, which lifts the middle of the ridge
                    // by 15: the fold is a curve.
                    const Point at(side * away * std::sin(half), 50. * j,
                                   (j == 1 ? 30 : 0) - away * std::cos(half));
                    std::copy_n(at.data(), 3, s->cv(i, j));
                }
            faces.push_back(zq_face_srf(s.get()));
        }
        const auto shells = nurbs::stitched(faces, 1e-4);
        ASSERT_EQ(shells.size(), 1U);
        const FaceCage made = cageOnFaces(shells[0]->first, {});
        EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
        expectOn(shells[0]->first, made, 0.01, 2);
    }
}

/// Panels round a way through, which stays open at both ends.
TEST(FaceCages, LieOnRingsOfPanels) {
    const struct Ring {
        const char* name;
        int count;
        qxLinear::Vector lean;  ///< from one end to the other
        // taper is the far end's size against the near one's. bulge pushes the middles outwards by
        // a share of the radius. bow moves the middles of the two ends apart along the height.
        double taper = 1, bulge = 0, bow = 0;
        bool isSmooth = false;
    } cases[] = {{"leaning in one direction", 4, {3, 0, 10}},
                 {"leaning in both", 4, {0.02, 2, 10}},
                 {"five, which lean far and taper", 5, {8, 3, 10}, 0.5},
                 {"four that bulge", 4, {0, 0, 10}, 1, 0.15},
                 {"three that bulge, lean and taper", 3, {2, 3, 10}, 0.7, 0.2},
                 {"six with bowed ends", 6, {1, 0, 10}, 1, 0, 1.5},
                 {"without folds", 4, {0, 3, 10}, 0.8, 0, 0, true}};
    for (const Ring& ring : cases) {
        SCOPED_TRACE(ring.name);
        std::vector<zq_face*> faces;
        // Where the middle control point of a side lies, with its ends at 1. cos(half) is on the
        // chord and gives a straight side; 1 / cos(half) is where the tangents of both ends cross,
        // so that neighbouring sides join smoothly. For four sides these are 0.71 and 1.41.
        const double half = std::numbers::pi / ring.count,
                     middle = ring.isSmooth ? 1 / std::cos(half) : std::cos(half) + ring.bulge;
        for (int k = 0; k < ring.count; ++k) {
            const Surface s(zq_bld_srf(3, 2, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
            s->u.knots = s->v.knots = {0, 0, 1, 1};
            for (const int i : {0, 1, 2})
                for (const int j : {0, 1, 2}) {
                    // The angle depends on 2 * k + i, so i = 2 of one side falls on i = 0 of the
                    // next, and they share that border.
                    const double angle = half * (2 * k + i), up = j / 2.,
                                 away = 10 * (i == 1 ? middle : 1) *
                                        (std::lerp(1, ring.taper, up) + (j == 1 ? ring.bulge : 0));
                    // A bow of 1.5 puts the middle control point 0.75 below the near end and 0.75
                    // above the far one; the corners stay.
                    const qxLinear::Vector at(away * std::cos(angle), away * std::sin(angle),
                                              i == 1 ? ring.bow * (up - 0.5) : 0);
                    std::copy_n((at + up * ring.lean).data(), 3, s->cv(i, j));
                }
            faces.push_back(zq_face_srf(s.get()));
        }
        const auto shells = nurbs::stitched(faces, 1e-4);
        ASSERT_EQ(shells.size(), 1U);
        const FaceCage made = cageOnFaces(shells[0]->first, {});
        EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
        expectOn(shells[0]->first, made, 0.01, 1.3);
    }
}

/// Of the first cage's vertices, as the plane x = 0 mirrors them or not, from those of the other one.
double apart(const FaceCage& made, const FaceCage& other, bool isMirrored) {
    // Different counts give infinity, so the comparison fails even where the vertices that exist
    // lie on each other.
    double most = made.cage.vertexCount() == other.cage.vertexCount() ? 0 : HUGE_VAL;
    made.cage.eachVertex([&](int32_t v) {
        Point place = made.cage.vertex(v);
        if (isMirrored) place[0] = -place[0];
        double least = HUGE_VAL;
        other.cage.eachVertex(
            [&](int32_t w) { least = std::min(least, distance(place, other.cage.vertex(w))); });
        most = std::max(most, least);
    });
    return most;
}

/// However the faces run, and were meshed.
TEST(FaceCages, OfSymmetricFacesAreSymmetric) {
    for (const double bow : {0., 4.})
        for (const double crown : {0., 3.}) {
            SCOPED_TRACE(testing::Message() << "bow " << bow << ", crown " << crown);
            const auto channel = [&](bool isSwapped) {
                std::vector<zq_face*> faces;
                for (const int side : {0, 1, -1}) {
                    const Surface s(zq_bld_srf(3, 2, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
                    s->u.knots = s->v.knots = {0, 0, 1, 1};
                    for (const int i : {0, 1, 2})
                        for (const int j : {0, 1, 2}) {
                            // Floor and walls must agree on their shared border: the sag lowers
                            // the floor and the first row of a wall alike, or the stitching would
                            // find a gap.
                            const double sag = j == 1 ? crown : 0;
                            const Point place = side == 0 ? Point(30. * i - 30, 40. * j, -sag)
                                                          : Point(side * (30 + 7.5 * i + (i == 1 ? bow : 0)),
                                                                  40. * j, 25. * i - (i == 0 ? sag : 0));
                            // The left wall lists its points from its upper side down, so u runs
                            // the same way over wall, floor and wall.
                            const int along = side < 0 ? 2 - i : i;
                            std::copy_n(place.data(), 3, isSwapped ? s->cv(j, along) : s->cv(along, j));
                        }
                    faces.push_back(zq_face_srf(s.get()));
                }
                const auto shells = nurbs::stitched(faces, 1e-4);
                return cageOnFaces(shells.at(0)->first, {});
            };
            const FaceCage made = channel(false);
            EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
            EXPECT_LT(apart(made, made, true), 1e-6);
            EXPECT_LT(apart(made, channel(true), false), 1e-6);
        }
}

TEST(FaceCages, TakeCornersAndAStarThatAreGiven) {
    const Surface sheet = hill();
    const Face disc = makeFace(sheet.get(), {makeCircle(4, 5, 3)});
    const FaceCage four = cageOnFaces(disc.get(), {});
    EXPECT_EQ(four.corners.size(), 4U);
    EXPECT_EQ(four.status, FaceCageStatus::Done) << four.deviation;
    const std::vector<Point> corners = {at(sheet.get(), 1, 5), at(sheet.get(), 4, 2), at(sheet.get(), 7, 5)};
    const Point star = at(sheet.get(), 3.5, 4);
    const FaceCage three = cageOnFaces(disc.get(), {.corners = corners, .star = star});
    ASSERT_EQ(three.corners.size(), 3U);
    for (const Point& corner : corners)
        EXPECT_TRUE(
            std::ranges::any_of(three.corners, [&](const Point& p) { return distance(p, corner) < 0.01; }));
    // Corners are held to 0.01, the star just to 0.5: it may move.
    EXPECT_LT(distance(three.star.value(), star), 0.5);

    // Folds end in them, or in a gable between two.
    const struct {
        Panels panels;
        std::vector<Point> base;
    } folded[] = {{Panels::pyramid(4, 8, 12), {{8, 0, 0}, {0, 8, 0}, {-8, 0, 0}, {0, -8, 0}}},
                  {Panels::roof(30, 10, 5, 0), {{0, 0, 0}, {30, 0, 0}, {30, 10, 0}, {0, 10, 0}}},
                  {Panels::roof(30, 6, 10, 3), {{0, 0, 0}, {30, 0, 0}, {30, 6, 0}, {0, 6, 0}}}};
    // The corners of the base are given, but the top of the pyramid and the ends of the ridges are
    // not; the cage has to get its folds there all the same.
    for (const auto& [panels, base] : folded) {
        const FaceCage made = cageOnFaces(panels.shell()->first, {.corners = base});
        EXPECT_EQ(made.status, FaceCageStatus::Done) << made.deviation;
    }

    // Two corners are too few, and three at one place are no better.
    EXPECT_EQ(cageOnFaces(disc.get(), {.corners = std::span(corners).first(2)}).status,
              FaceCageStatus::NoCorners);
    const std::vector<Point> same(3, corners[0]);
    EXPECT_EQ(cageOnFaces(disc.get(), {.corners = same}).status, FaceCageStatus::NoCorners);
    const Surface sphere = makeSphere(5);
    const Face closed(zq_face_srf(sphere.get()));
    EXPECT_EQ(cageOnFaces(closed.get(), {}).status, FaceCageStatus::NoOutline);
    // A pipe is no bowl: both ends stay open.
    std::vector<zq_face*> halves;
    for (const double from : {0., std::numbers::pi}) {
        const Surface half = makeSheet(12, 10, [](double, double) { return 0.; });
        // The control points are stored as triples. An x of 10 is half a turn, so x = 5 goes to a
        // quarter turn from the start, while y stays and becomes the length of the pipe. The angle
        // is taken before x is overwritten.
        for (size_t i = 0; i < half->cvs.size(); i += 3) {
            const double angle = from + half->cvs[i] / 10 * std::numbers::pi;
            half->cvs[i] = 10 * std::cos(angle), half->cvs[i + 2] = 10 * std::sin(angle);
        }
        halves.push_back(zq_face_srf(half.get()));
    }
    const auto pipe = nurbs::stitched(halves, 1e-4);
    ASSERT_EQ(pipe.size(), 1U);
    const FaceCage open = cageOnFaces(pipe[0]->first, {.tolerance = 0.05});
    EXPECT_EQ(open.status, FaceCageStatus::Done) << open.deviation;
    expectOn(pipe[0]->first, open, 0.05);
}

TEST(FaceCages, NeverFold) {
    const Surface sheet = hill();
    for (unsigned seed = 1; seed <= 25; ++seed) {
        std::mt19937 random(seed);
        const auto share = [&] { return double(random() % 10000) / 10000; };
        const int count = 3 + int(random() % 6);
        std::vector<std::array<double, 2>> corners;
        for (int i = 0; i < count; ++i) {
            // A corner moves by less than 0.4 of a step, so the order round the centre stays. At
            // 2.5 to 4 from (4.5, 4.5) the corners keep between 0.5 and 8.5 on the sheet.
            const double angle = 2 * std::numbers::pi * (i + 0.4 * share()) / count,
                         away = 2.5 + 1.5 * share();
            corners.push_back({4.5 + away * std::cos(angle), 4.5 + away * std::sin(angle)});
        }
        const Face face = makeRegion(sheet.get(), corners, 0.1 * share() - 0.1);
        const FaceCage made = cageOnFaces(face.get(), {});
        EXPECT_EQ(made.status, FaceCageStatus::Done) << seed << " " << made.deviation;
        for (const auto& surface : limitSurfaces(made.cage, cages::allFaces(made.cage))) {
            // Position, then the derivatives along u and v, three numbers each. Their cross
            // product points up where the patch lies as the hill does; below 0 the patch has
            // turned over at this place.
            double at[9];
            surface.eval(0.2, 0.3, 1, at);
            EXPECT_GT(cross(qxLinear::Vector(at + 3), qxLinear::Vector(at + 6))[2], 0) << seed;
        }
    }
}

}  // namespace
