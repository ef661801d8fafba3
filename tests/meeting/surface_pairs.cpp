// Pairs of surfaces in general and in special positions, with the length of what they have in common.
#include <gtest/gtest.h>

#include <chrono>
#include <map>
#include <sstream>

#include "nurbs/curves/conics.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "pairs.h"
#include "rounds.h"
#include "shapes/regions/curves_on_surface.h"

using namespace shapes;

namespace {

// The result of one intersection, measured independently of what the library says about its
// lengths: off is the largest distance of any sampled point from either shape.
struct Found {
    int status = 0, touches = 0;
    double length = 0, off = 0, seconds = 0;
    std::string text;
};

Found meet(const Shape& a, const Shape& b) {
    Found found;
    // The clock covers the building of the header and the intersection, but not the sampling that
    // follows, which belongs to the test.
    const auto start = std::chrono::steady_clock::now();
    const auto header = zq_bld_ssxh(a.surface.get(), b.surface.get(), kTolerance);
    found.status = zq_x_srf_srf_eps(header.get());
    found.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    std::ostringstream out;
    for (const zq_xseg& s : header->segments) {
        // A segment without a curve in space adds nothing to the length, the distance or the text.
        if (!s.space) continue;
        double domain[2], length = 0;
        Point last;
        zq_domain(s.space, domain);
        // The length is the sum of 400 chords. For a full circle that is passed through evenly
        // this falls short by about one part in 100000, far less than the tests allow.
        constexpr int kSteps = 400;
        for (int i = 0; i <= kSteps; ++i) {
            const double t = domain[0] + (domain[1] - domain[0]) * i / kSteps;
            Point p;
            zq_eval1_0(t, s.space, p.data());
            // The heights are those of endless shapes, so a curve that runs on past a shape's edge
            // isn't noticed here. It shows in the length instead.
            found.off = std::max({found.off, std::abs(a.heightOf(p)), std::abs(b.heightOf(p))});
            if (i > 0) length += distance(p, last);
            last = p;
        }
        found.length += length;
        // Only the first and the last point go into the text, in the parameters of both surfaces,
        // which is enough to see at which seam or edge a branch broke off.
        const auto &p = s.points.front(), &q = s.points.back();
        out << "\n    " << length << " from " << p.uv1[0] << " " << p.uv1[1] << " | " << p.uv2[0] << " "
            << p.uv2[1] << " to " << q.uv1[0] << " " << q.uv1[1] << " | " << q.uv2[0] << " " << q.uv2[1]
            << (s.closed ? " closed" : "") << (s.tangent ? " tangent" : "");
    }
    for (const zq_xtouch& t : header->touches)
        out << "\n    touch at " << t.uv1[0] << " " << t.uv1[1] << " | " << t.uv2[0] << " " << t.uv2[1];
    found.touches = static_cast<int>(header->touches.size());
    found.text = out.str();
    return found;
}

TEST(SurfacePairs, AsTheirShapesSay) {
    struct Count {
        int all = 0, bad = 0;
        double seconds = 0, longest = 0;
    };
    // Counts are kept by the pair's name, so the table has one row for each kind of pair, in
    // alphabetical order.
    std::map<std::string, Count> counts;
    std::map<std::string, int> shown;
    std::ostringstream failures;
    int wrong = 0;
    // ONLY picks one round by its number, but only from the list of seeds. ONLY=500 finds nothing
    // with the usual 300 rounds, and the test then passes without a pair; MEETING_ROUNDS=2 makes
    // 600 rounds and includes it.
    const char* only = std::getenv("ONLY");
    std::vector<int> seeds = {464, 1606, 1669};  // once missed a touch, or got lost on the way to one
    for (int round = 0; round < rounds(300); ++round) seeds.push_back(round);
    for (const int round : seeds) {
        if (only && std::atoi(only) != round) continue;
        const Pair pair = PairMaker(round).make();
        // Each pair is met in both orders, since the answer mustn't depend on which surface comes
        // first.
        for (const bool isSwapped : {false, true}) {
            const Found found = isSwapped ? meet(pair.b, pair.a) : meet(pair.a, pair.b);
            const Answer& answer = pair.answer;
            // Surfaces that coincide are judged by the status alone. Otherwise the status, the
            // number of touches, the distance and the length must all be right. The length may be
            // off by one percent and 0.03 more, so 10 allows 0.13, and an answer of 0 still allows
            // 0.03.
            const bool isRight =
                answer.coincident
                    ? found.status == ZQ_SECTION_COINCIDENT
                    : found.status == 0 && found.touches == answer.touches && found.off <= 2 * kTolerance &&
                          std::abs(found.length - answer.length) <= 0.01 * answer.length + 0.03;
            Count& count = counts[pair.name];
            ++count.all, count.bad += !isRight, wrong += !isRight;
            count.seconds += found.seconds, count.longest = std::max(count.longest, found.seconds);
            // Two failures are written out for each name, so that one bad kind of pair doesn't
            // crowd out the others. The table still counts them all.
            if (!isRight && shown[pair.name]++ < 2)
                failures << "\n  " << pair.name << (isSwapped ? ", swapped" : "") << ", round " << round
                         << ": status " << found.status << ", length " << found.length << " for "
                         << answer.length << ", off " << found.off << ", " << found.seconds << " s"
                         << found.text;
        }
    }
    std::ostringstream table;
    // An entry is made just before its first count, so c.all is at least 1 and can be divided by.
    for (const auto& [name, c] : counts)
        table << "\n  " << c.bad << " of " << c.all << "  " << name << ", " << 1e3 * c.seconds / c.all
              << " ms, at most " << 1e3 * c.longest;
    EXPECT_EQ(wrong, 0) << table.str() << failures.str();
    if (std::getenv("TIMES")) std::printf("%s\n", table.str().c_str());
}

// Cuts the surface down to a share of its domain, given as fractions from 0 to 1. The functions of
// the shape stay those of the whole, so reaches still says yes where the surface has been cut off.
// Lengths for such parts therefore have to be given, not taken from a grid with the part as second
// shape.
Shape part(Shape s, bool alongV, double from, double to) {
    // This refers to the surface's own knots, which the cut changes. Both bounds are worked out
    // before partIn() begins, so they still belong to the old domain.
    const auto& d = alongV ? s.surface->v : s.surface->u;
    nurbs::partIn(*s.surface, alongV, std::lerp(d.start(), d.end(), from), std::lerp(d.start(), d.end(), to));
    return s;
}

/// A quarter of a tube, as a fillet is.
Shape fillet(double r, double half) {
    // The u direction goes round the tube, so a quarter of it is an arc of 90 degrees. For a
    // radius of 100 its length is 50 pi, the figure that two such parts end to end are tested
    // with.
    return part(tube(r, half), false, 0, 0.25);
}

/// Upright and as wide as a drop, which comes back to its corner at a right angle. The seam is there.
Shape drop(double half) {
    // One span of degree 3 needs four control points. The first and the last are the same, and the
    // curve leaves along (4, -4) and arrives along (-4, -4). Their product is -16 + 16 = 0, hence
    // the right angle.
    const Spline outline(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    constexpr double points[][2] = {{0, 0}, {4, -4}, {4, 4}, {0, 0}}, up[] = {0, 0, 1};
    for (int i = 0; i < 4; ++i)
        outline->cv(i)[0] = points[i][0], outline->cv(i)[1] = points[i][1], outline->cv(i)[2] = -half;
    // No closed form is given for this shape, so its height is 0 everywhere. In meet() it adds
    // nothing to off, and as the second shape of lengthByGrid() it would give a length of 0,
    // because no sign ever changes. It has to be the first one there.
    const auto unknown = [](const Point&) { return 0.; };
    return {Surface(zq_srf_extr_bs(outline.get(), up, 2 * half, 0, 1)), unknown, unknown, {}, false};
}

/// Shapes that once went wrong, with what is right.
TEST(SurfacePairs, ThatOnceFailed) {
    const double pi = M_PI;
    // A length of 0 asks for one from the grid. The others follow from the shapes: a plane along
    // the axis of cone(1, 0.5, 2) cuts two lines from the tip to the wide end, each hypot(4, 2)
    // long, and along the axis of torus(1, 1.5) it cuts two circles of radius 1.5, together 6 pi.
    const struct {
        const char* name;
        Shape a, b;
        double length;
    } cases[] = {
        {"a ball in its tube gave one touch", sphere(1), tube(1, 4), 2 * pi},
        {"a circle on both seams was dropped", torus(3, 1), tube(4, 2), 8 * pi},
        {"over both poles of a ball", torus(3, 1), sphere(1).move(3, 0, 0), 2 * pi},
        {"over the pole of a fillet's corner ball it went twice", fillet(1, 2),
         sphere(1).turn({0, 0, 1}, 3).turn({1, 0, 0}, pi / 2).move(0, 0, 2), pi / 2},
        {"between fillets end to end it wiggled", fillet(100, 30), fillet(100, 30).move(0, 0, 60), 50 * pi},
        {"a plane through a cone's tip got lost there", cone(1, 0.5, 2),
         plane().turn({1, 0, 0}, pi / 2).turn({0, 0, 1}, 1), 2 * std::hypot(4, 2)},
        {"of two edges that parts of a ring share one became a touch",
         part(torus(1.427, 0.539), true, 0, 0.5656), part(torus(1.427, 0.539), true, 0.5656, 1), 18.195},
        {"tubes end to end, with seams apart, weren't finished", tube(0.7, 1),
         tube(0.7, 1).turn({0, 0, 1}, 1.8).move(0, 0, 2), 1.4 * pi},
        {"edges across a touching line became branches", tube(1, 4),
         plane(8).turn({1, 0, 0}, pi / 2).move(0, 1, 0), 8},
        {"a thin cone's tip took all steps", cone(0.02, 0.01, 2), plane().turn({1, 0, 0}, pi / 2),
         2 * std::hypot(4, 0.04)},
        {"from a seam beside a small circle it went round for ever",
         sphere(0.0063434).turn({1, 2, 3}, -1.61268823), plane(0.2).move(0, 0, 0.0062434),
         2 * pi * std::sqrt(0.0063434 * 0.0063434 - 0.0062434 * 0.0062434)},
        {"a ring that passes through itself wasn't finished along its axis", torus(1, 1.5),
         plane().turn({1, 0, 0}, pi / 2), 6 * pi},
        {"of two circles that touch on a ring's axis one was missing", torus(1, 1),
         plane().turn({1, 0, 0}, pi / 2), 4 * pi},
        {"where rings without a hole touch in their tips there were strays", torus(1, 1),
         torus(1, 1).move(0, 2, 0), 9.0432 + 2 * pi},
        {"a ring centred on a sheet's edge got lost there", torus(3, 1), plane(10).move(5, 0, 0), 6 * pi},
        {"a section through the end of a cone's seam got lost there", cone(15, -0.5, 10),
         plane(100).turn({1, 0, 0}, pi / 2).turn({0, 0, 1}, -pi / 4).move(5, 5, 0), 0},
        {"a tube across the corner of a seam got lost there", drop(4),
         tube(0.8, 9).turn({0, 1, 0}, pi / 2).turn({0, 0, 1}, 0.3).move(0, 0.2, 0), 0},
        {"a section over the corner of a seam went round twice", drop(4).turn({0, 0, 1}, 1),
         plane().turn({1, 2, 0}, 0.5), 0},
        {"seams with corners that cross got lost there", drop(4), drop(4).turn({1, 0, 0}, 1), 20.712},
        {"coordinates of 1e12 ran for 25 s", sphere(1e12), tube(0.7e12, 2e12), 4 * pi * 0.7e12},
    };
    for (const auto& c : cases) {
        // The grid lies on a and asks b for heights, so a case without a length needs a second
        // shape whose height is known. Two drops have none, which is why theirs is written out.
        const double length = c.length > 0 ? c.length : lengthByGrid(c.a, c.b, 400);
        for (const bool isSwapped : {false, true}) {
            const Found found = isSwapped ? meet(c.b, c.a) : meet(c.a, c.b);
            EXPECT_EQ(found.status, 0) << c.name;
            EXPECT_EQ(found.touches, 0) << c.name << found.text;
            // The allowance is a share of the length, because the cases reach from circles of a
            // few thousandths to coordinates of 1e12.
            EXPECT_NEAR(found.length, length, 0.001 * length) << c.name << found.text;
        }
    }
}

/// Beside its tip the ring is nearly parallel to each of them, and has feet there only below its own places.
TEST(SurfacePairs, PlanesMeetARingWithoutAHoleAlongItsAxis) {
    for (const double turn : {0.3, 1., 2., 2.8})
        for (const bool isRingFirst : {true, false}) {
            // The first turn sets the sheet upright through the z axis, and the second swings it
            // about that axis. Each such plane cuts the ring in two circles of radius 1, together
            // 4 pi, whatever the angle.
            const Shape ring = torus(1, 1), sheet = plane().turn({1, 0, 0}, M_PI / 2).turn({0, 0, 1}, turn);
            const Found found = isRingFirst ? meet(ring, sheet) : meet(sheet, ring);
            EXPECT_EQ(found.status, 0) << turn << isRingFirst;
            EXPECT_NEAR(found.length, 4 * M_PI, 0.01) << turn << isRingFirst << found.text;
        }
}

/// Where a surface closes with a corner, horizons end. The same surface with a slit there has the same ones.
TEST(SurfacePairs, HorizonsEndAtCorners) {
    // Adds up the horizon's segments, taking for each the length that its last point carries. The
    // status is checked with EXPECT, because ASSERT returns without a value and can't stand in a
    // function that returns a double.
    const auto lengthOf = [](zq_surface& surface, const Point& direction, double cosine) {
        zq_Hsegs found;
        found.surface1 = &surface, found.tolerance = kTolerance, found.value = cosine;
        EXPECT_EQ(zq_horizon_2crv(direction.data(), &found), ZQ_SECTION_DONE);
        double length = 0;
        for (const zq_xseg& s : found.segments) length += s.points.back().length;
        return length;
    };
    // Both start as the same drop and get the same belly before one of them is slit, so that the
    // slit is all they differ in.
    const Shape whole = drop(4), slit = drop(4);
    for (const Shape* shape : {&whole, &slit}) {
        zq_surface& surface = *shape->surface;
        // Extruding leaves the surface straight in v. Raising the degrees to 3 and 2 gives 4 by 3
        // control points, and only then is there a middle row, number 1, that can be pushed out
        // without moving the two rims.
        zq_srf_up_mu_mv(&surface, 3, 2);
        for (int i = 0; i < 4; ++i) surface.cv(i, 1)[0] -= 1, surface.cv(i, 1)[1] *= 1.5;  // a belly
    }
    // The surface has to be marked open as well as pulled apart. The gap is ten tolerances wide,
    // so its sides are too far apart to pass for one place, yet small beside the 0.01 by which the
    // lengths may differ.
    slit.surface->u.form = ZQ_FORM_OPEN;
    for (int j = 0; j < 3; ++j) slit.surface->cv(0, j)[0] += 10 * kTolerance;
    for (const double cosine : {0., 0.5, -0.8})
        for (const Point& direction : {Point{1, 0, 0.2}, {0.1, 1, -0.1}, {1, 1, 1}, {-1, 2, 0.5}}) {
            const double length = lengthOf(*whole.surface, direction, cosine);
            EXPECT_NEAR(length, lengthOf(*slit.surface, direction, cosine), 0.01) << direction[0] << cosine;
        }
}

/// Steps near a ball's pole came back over the seam and closed a loop of their own. Where a plane nearly touches a ring's saddle,
/// branches were left for their neighbours, and followed many times.
TEST(SurfacePairs, PlanesCutBallsAndRingsOnce) {
    // A length of 0 stands for one that the grid has to find, as in the table above.
    struct Case {
        Shape shape;
        Point normal;
        double height, length;
    };
    std::vector<Case> cases;
    const Point steep = {-0.287, -0.885, -0.367};
    // A plane at a distance of 0.353 from the centre of a ball of radius 1 cuts a circle of radius
    // sqrt(1 - 0.353 * 0.353), about 0.9356, which makes a length of about 5.879.
    cases.push_back({sphere(1), steep, 0.353, 2 * M_PI * std::sqrt(1 - 0.353 * 0.353)});
    // Parallel to the ring's axis, almost as far from it as the hole reaches.
    cases.push_back({torus(1, 0.5), {std::cos(0.6), std::sin(0.6), 0}, 0.5 * (1 + 1e-6), 0});
    // The cases are changed in place: the normal is brought to length 1 first, since both the
    // place and the height below are distances along it.
    for (Case& c : cases) {
        const double size = std::sqrt(dot(c.normal, c.normal));
        for (double& x : c.normal) x /= size;
        Point place;
        for (int i = 0; i < 3; ++i) place[i] = c.height * c.normal[i];
        // Only the functions of this sheet matter, as the grid lies on the other shape. Its motion
        // is left alone, so points reach the new height unchanged, and the height measures from
        // the same plane that the contour is asked for.
        if (c.length == 0) {
            Shape cut = plane();
            cut.height = [&](const Point& p) { return dot(p, c.normal) - c.height; };
            cut.reaches = [](const Point&) { return true; };
            c.length = lengthByGrid(c.shape, cut, 400);
        }
        // The length expected is the same for every tolerance, so a branch that is lost or
        // followed twice shows at any of them.
        for (const double tolerance : {1e-4, 1e-6, 1e-8}) {
            zq_Hsegs sections;
            EXPECT_EQ(zq_srf_contour_2crv(c.shape.surface.get(), place.data(), c.normal.data(), tolerance,
                                          &sections),
                      ZQ_SECTION_DONE);
            double length = 0;
            for (const zq_xseg& s : sections.segments) length += s.points.back().length;
            EXPECT_NEAR(length, c.length, 0.002 * c.length) << c.height << " within " << tolerance;
        }
    }
}

/// Where a curve only just reaches a seam or a pole, or comes over it by less than the tolerance, it went on without the piece there.
TEST(SurfacePairs, RingsCloseBesideSeamsAndPoles) {
    // Finds for each end of a segment the nearest other end, and returns the largest of these
    // distances. Closed rings, whole or in pieces, come out near zero, since each end has a
    // partner; a missing piece leaves two ends alone. The pointers lead into found, which has to
    // stay alive meanwhile.
    const auto gapOf = [](const zq_Hsegs& found) {
        std::vector<const double*> ends;
        for (const zq_xseg& s : found.segments)
            ends.push_back(s.points.front().place), ends.push_back(s.points.back().place);
        // No segments at all give an endless gap, so that finding nothing can't pass as finding no
        // gaps.
        double most = ends.empty() ? HUGE_VAL : 0;
        for (size_t i = 0; i < ends.size(); ++i) {
            double next = HUGE_VAL;
            for (size_t k = 0; k < ends.size(); ++k)
                if (k != i) next = std::min(next, zq_v_dist(ends[i], ends[k], 3));
            most = std::max(most, next);
        }
        return most;
    };
    for (const double tolerance : {0.01, 1e-3, 1e-4})
        for (const double over : {0., 0.3, -0.3})
            for (const double turn : {0., M_PI}) {
                // The shift is a share of the tolerance: 0.3 of 0.01 is 0.003. The second surface
                // thus meets the critical place exactly, or stops short of it or goes past it by
                // less than the tolerance.
                const double by = over * tolerance;
                const auto pipe = [&](double r) {
                    // The tube is laid along x and moved sideways by its radius, so its wall
                    // passes the z axis at a distance of by. The turn comes last and takes the
                    // whole arrangement to the other side of that axis.
                    return tube(r, 20).turn({0, 1, 0}, M_PI / 2).move(0, r + by, 0).turn({0, 0, 1}, turn);
                };
                // In the last pair the small ball's centre is at y = -2 + by and z = -3, so its
                // surface passes the big ball's lower pole, at z = -3, at a distance of by.
                const std::pair<Shape, Shape> pairs[] = {
                    {tube(2, 10), pipe(3)},
                    {tube(2, 10), pipe(2)},
                    {tube(2, 10), sphere(2).move(0, 2 + by, -1).turn({0, 0, 1}, turn)},
                    {sphere(3), sphere(2).move(0, -2 + by, -3).turn({0, 0, 1}, turn)}};
                for (const auto& [a, b] : pairs)
                    for (const bool isSwapped : {false, true}) {
                        const auto found = zq_bld_ssxh((isSwapped ? b : a).surface.get(),
                                                       (isSwapped ? a : b).surface.get(), tolerance);
                        EXPECT_EQ(zq_x_srf_srf_eps(found.get()), ZQ_SECTION_DONE);
                        // Ends that belong together may lie four tolerances apart, 0.04 for the
                        // coarsest. A lost piece longer than that fails.
                        EXPECT_LE(gapOf(*found), 4 * tolerance) << "over by " << by << " of " << tolerance;
                    }
            }
}

/// Rounding moves a wall off the pole that it was drawn through. On the surface with the pole half of the curve was missing then, or it
/// wound round the pole.
TEST(SurfacePairs, WaysLeadThroughPolesThatTheyHardlyMiss) {
    // The wall's radius is 2 and its axis stands 2 + off from the ball's, so it misses the pole by
    // the size of off, on one side or the other by its sign.
    const Shape ball = sphere(5);
    constexpr double kRadius = 2, kPrecision = 1e-3;
    for (const double off : {0., 1e-9, 1e-7, -1e-7, 1e-5, -1e-5})
        for (int turn = 0; turn < 24; ++turn) {
            // Moved up by 8, the wall reaches from z = 0 to 16 and meets the upper half of the
            // ball only. The 24 turns of 15 degrees bring the curve to the pole from all round,
            // and so into every position relative to the seam.
            const Shape wall = tube(kRadius, 8).move(kRadius + off, 0, 8).turn({0, 0, 1}, turn * M_PI / 12);
            const auto found = zq_bld_ssxh(ball.surface.get(), wall.surface.get(), kPrecision);
            ASSERT_EQ(zq_x_srf_srf_eps(found.get()), ZQ_SECTION_DONE);
            // One length comes from the points in space, the other from the curve in the ball's
            // parameters, measured on the ball. The ball was given first, so curve1 is the one
            // that lies on it. If half of that curve is missing, the two differ.
            double length = 0, onBall = 0;
            for (const zq_xseg& s : found->segments) {
                length += s.points.back().length;
                zq_for_ring(s.curve1->first, [&](const zq_spline* part) {
                    onBall += MO_uv_curve_length(part, ball.surface.get(), part->start(), part->end());
                });
            }
            EXPECT_NEAR(onBall, length, 0.01) << "off by " << off << " at " << turn;
        }
}

/// The line of a touch comes to the dome's rim, and over its pole. There its seam may lie anywhere.
TEST(SurfacePairs, DomesAreTouchedFromRimToPole) {
    const double centre[] = {0, 0, 0}, up[] = {0, 0, 1}, back[] = {0, -1, 0};
    for (const double radius : {0.5, 1., 2., 5., 10., 20.})
        for (const double seam : {0., 0.7, 2.}) {
            const double rim[] = {radius, 0, 0}, from[] = {-radius, 0, 0}, to[] = {2 * radius, 0, 0};
            // A quarter circle from the rim at (radius, 0, 0) up to the pole at (0, 0, radius). It
            // is used twice: turned about z it makes the dome, and drawn out along y it makes a
            // wall that touches the dome along this very arc.
            const ZqOwned<zq_spline> side(zq_bs_carc_ang(centre, back, radius, rim, 0, M_PI / 2));
            const Surface dome(zq_srf_rev_seg_fit(side.get(), centre, up, seam, seam + 2 * M_PI));
            const Surface wall(zq_srf_extr_bs(side.get(), back, 6 * radius, 0, 1));
            // The wall was drawn out by six radii towards negative y. Moving it back by three puts
            // the dome in its middle, so that the touch stays clear of the wall's straight edges.
            const double half[] = {0, 3 * radius, 0};
            zq_translate(wall.get(), half);
            // Both tubes lie along x and touch the dome over the half circle in the plane x = 0.
            // The long one has that circle inside, while the short one begins there, so its own
            // edge is the line of touch.
            const Surface longTube(zq_srf_cyl(from, to, radius)), tube(zq_srf_cyl(centre, to, radius));
            // The angle is that of the arc in common: the wall touches from rim to pole, a quarter
            // circle, and the tubes from rim over the pole to the opposite rim, a half circle.
            for (const auto& [other, angle] :
                 {std::pair{wall.get(), M_PI / 2}, {longTube.get(), M_PI}, {tube.get(), M_PI}})
                for (const bool isFirst : {true, false}) {
                    SCOPED_TRACE(testing::Message() << radius << ' ' << seam << ' ' << angle << isFirst);
                    // This hides the tolerance that the other tests use. The length may be off by
                    // 0.02 whatever the radius, also for the longest arc, 20 pi.
                    constexpr double kTolerance = 0.01;
                    const auto found =
                        zq_bld_ssxh(isFirst ? other : dome.get(), isFirst ? dome.get() : other, kTolerance);
                    ASSERT_EQ(zq_x_srf_srf_eps(found.get()), ZQ_SECTION_DONE);
                    double length = 0;
                    for (const zq_xseg& s : found->segments) length += s.points.back().length;
                    EXPECT_NEAR(length, angle * radius, 2 * kTolerance);
                }
        }
}

/// A corner that only just reaches another surface gave nothing, or a branch of no length.
TEST(SurfacePairs, CornersTouchInPoints) {
    for (const double height : {0.0, 0.5 * kTolerance, -0.5 * kTolerance}) {
        // The first move puts a corner of the sheet on the origin, and the turn about the other
        // diagonal's direction lifts all the rest of it. That corner is then the lowest point, and
        // height leaves it on the floor or half a tolerance above or below.
        const Shape corner = plane(2).move(1, 1, 0).turn({-1, 1, 0}, -0.7).move(0, 0, height),
                    floor = plane(8);
        for (const bool isSwapped : {false, true}) {
            const Found found = isSwapped ? meet(floor, corner) : meet(corner, floor);
            EXPECT_EQ(found.status, 0);
            // The length has to be exactly 0: a tiny branch in place of the touch would fail.
            EXPECT_EQ(found.length, 0) << height << found.text;
            EXPECT_EQ(found.touches, 1) << height << found.text;
        }
    }
}

/// Two branches cross on a seam, where the shapes also touch. Until it is followed through there, it has to be said.
TEST(SurfacePairs, NothingHalfDoneComesAsSuccess) {
    // Any status but 0 is accepted, as it admits that the work isn't complete. Only a result that
    // claims success has to have the full length.
    const Shape a = sphere(1).move(1, 1, 0), b = torus(1.5, 1).turn({1, 0, 0}, -M_PI / 2);
    const Found found = meet(a, b);
    if (found.status == 0) {
        EXPECT_NEAR(found.length, 6.73, 0.01) << found.text;
    }
}

TEST(SurfacePairs, WeightsOfAnySizeEndTheSearch) {
    for (unsigned seed = 0; seed < 4; ++seed) {
        // The engine starts from the loop's seed, so the weights are the same in each run and a
        // failure can be repeated.
        std::mt19937 engine(seed);
        std::uniform_real_distribution<double> unit(0, 1);
        const WildKind kind{3, 3, true, Kind::Clamped, Kind::Clamped};
        const Surface a = makeWild(kind, 2 * seed + 1), b = makeWild(kind, 2 * seed + 40);
        for (zq_surface* s : {a.get(), b.get()})
            for (size_t i = 0; i < s->cvs.size(); i += 4) {
                // Each control point takes four numbers, the weight last. Dividing by the old
                // weight makes the new one a power of ten between 1e-6 and 1e6. All four are
                // scaled alike, so their ratios to the weight stay, and only the weights pull
                // differently.
                const double factor = std::pow(10, 12 * unit(engine) - 6) / s->cvs[i + 3];
                for (int c = 0; c < 4; ++c) s->cvs[i + c] *= factor;
            }
        const auto start = std::chrono::steady_clock::now();
        const auto header = zq_bld_ssxh(a.get(), b.get(), kTolerance);
        const int status = zq_x_srf_srf_eps(header.get());
        // Either outcome will do, since the test asks only that the search ends in an orderly way
        // and in time.
        EXPECT_TRUE(status == ZQ_SECTION_DONE || status == ZQ_SECTION_UNFINISHED);
        // The time is compared after the call has returned, so a search that never ends hangs here
        // and doesn't fail.
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
    }
}

}  // namespace
