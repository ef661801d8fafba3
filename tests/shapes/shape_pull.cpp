/*
 * Pulls curves and surfaces through given points, with given tangents where asked, and checks what
 * else moves. A ShapePull is made from a shape and its places; once its status is Ready, targets
 * are set by the index of the place and the result is read from it, while the source stays as the
 * measure for comparison. The tests cover control points out of reach, held edges, seams, poles
 * and places that can't be used together. Expected indices follow from cubic splines with knots
 * one apart, where span k depends on control points k to k + 3.
 */
#include "shapes/rebuild/shape_pull.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

ZqOwned<zq_spline> wave(int spans, int form = ZQ_FORM_OPEN) {
    ZqOwned<zq_spline> wave(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, spans, 0, form, 1));
    for (int i = 0; i < wave->cvCount(); ++i) {
        // The last three control points of a periodic cubic repeat the first three. With 9 spans,
        // a step of 0.7 comes to 6.3 for the full turn, close to 2 pi, so the ring closes almost
        // evenly.
        const int k = form == ZQ_FORM_PERIODIC ? i % spans : i;
        wave->cv(i)[0] = 10 * std::cos(0.7 * k), wave->cv(i)[1] = 10 * std::sin(0.7 * k);
    }
    return wave;
}

/// Of 16 by 16 spans, over a square of 10.
ZqOwned<zq_surface> sheet() {
    // A degree of 3 over 16 spans takes 19 control points each way, and 18 / 1.8 gives the side of
    // 10.
    ZqOwned<zq_surface> sheet(zq_bld_srf(3, 3, 3, 16, 16, 0, 0, 0));
    zq_set_srf_sim_knu(sheet.get()), zq_set_srf_sim_knv(sheet.get());
    for (int j = 0; j < 19; ++j)
        for (int i = 0; i < 19; ++i)
            sheet->cv(i, j)[0] = i / 1.8, sheet->cv(i, j)[1] = j / 1.8,
                         sheet->cv(i, j)[2] = std::sin(0.5 * i) * std::cos(0.4 * j);
    return sheet;
}

TEST(ShapePull, CurvesReachTheirTargets) {
    const auto curve = wave(12);
    // Tangents have to be asked for here, before setTangentU is called for that place.
    const PullPlace places[] = {{.u = 2.3}, {.u = 7, .hasTangents = true}};
    ShapePull pull(*curve, places);
    ASSERT_EQ(pull.status(), PullStatus::Ready);
    const double first[] = {1, 2, 3}, second[] = {4, 5, 6}, along[] = {7, -8, 9};
    pull.setPoint(0, first), pull.setPoint(1, second), pull.setTangentU(1, along);
    double point[4], derivative[4];
    zq_eval_bs_0(2.3, &pull.curve(), point);
    EXPECT_LT(distance(Point(point), Point(first)), 1e-9);
    zq_eval1_1(7, &pull.curve(), point, derivative);
    EXPECT_LT(distance(Point(point), Point(second)), 1e-9);
    EXPECT_LT((Vector(derivative) - Vector(along)).length(), 1e-9);
    // The point at 2.3 depends on control points 2 to 5, and number 6 has no weight at the knot 7.
    // These and the far ones must stay the same to the last bit, hence no tolerance.
    for (const int held : {0, 1, 6, 11, 12, 13, 14})
        for (int c = 0; c < 3; ++c) EXPECT_EQ(pull.curve().cv(held)[c], curve->cv(held)[c]) << held;
}

/// Shares of what was turned round are rounded.
TEST(ShapePull, PlacesNextToAKnotLieOnIt) {
    const auto from = sheet();
    std::vector<ZqOwned<zq_surface>> pulled;
    for (const double off : {0., -1e-15, 1e-15}) {
        // u and v go opposite ways, so both sides of a knot are tried. Near 4 and 7, 1e-15 is one
        // or two steps of a double: the places really differ, yet the results must agree with the
        // one exactly on the knots.
        const PullPlace places[] = {{.u = 4 + off, .v = 7 - off}};
        ShapePull pull(*from, places);
        const double target[] = {2, 4, 5};
        pull.setPoint(0, target);
        // The pull ends with this pass, so its surface has to be copied to be compared later.
        pulled.emplace_back(zq_srf_copy(&pull.surface()));
        for (size_t i = 0; i < from->cvs.size(); ++i)
            ASSERT_NEAR(pulled.back()->cvs[i], pulled[0]->cvs[i], 1e-9) << off;
    }
}

TEST(ShapePull, PeriodicCurvesStaySmoothAtTheirSeam) {
    const auto ring = wave(9, ZQ_FORM_PERIODIC);
    const PullPlace places[] = {{.u = 0.2}};
    ShapePull pull(*ring, places);
    ASSERT_EQ(pull.status(), PullStatus::Ready);
    const double target[] = {20, 1, 3};
    pull.setPoint(0, target);
    // The place at 0.2 moves control points from the start of the ring; their copies, 9 places on,
    // must follow exactly or the seam opens.
    for (int i = 0; i < 3; ++i)
        for (int c = 0; c < 3; ++c) EXPECT_EQ(pull.curve().cv(i)[c], pull.curve().cv(i + 9)[c]);
    // Equal copies would also be found if nothing had moved, so this makes sure that something
    // did.
    EXPECT_NE(pull.curve().cv(9)[0], ring->cv(9)[0]);
}

TEST(ShapePull, SurfacesTurnToNormalsAndKeepTheirEdges) {
    const auto surface = sheet();
    const PullPlace places[] = {{.u = 1.2, .v = 8.5, .hasTangents = true}, {.u = 9, .v = 9}};
    // With the last of the four numbers at 1, the row cv(0, j) is held, as the exact comparison at
    // the end requires.
    ShapePull pull(*surface, places, {0, 0, 0, 1});
    ASSERT_EQ(pull.status(), PullStatus::Ready);
    const double point[] = {1, 5, 2}, alongU[] = {0.5, 0, 0.5}, alongV[] = {0, 0.5, 0};
    pull.setPoint(0, point), pull.setTangentU(0, alongU), pull.setTangentV(0, alongV);
    double values[3][4];
    zq_eval2_1(1.2, 8.5, &pull.surface(), values[0], values[1], values[2]);
    EXPECT_LT(distance(Point(values[0]), Point(point)), 1e-9);
    EXPECT_LT((Vector(values[1]) - Vector(alongU)).length(), 1e-9);
    EXPECT_LT((Vector(values[2]) - Vector(alongV)).length(), 1e-9);
    for (int j = 0; j < 19; ++j)
        for (int c = 0; c < 3; ++c) EXPECT_EQ(pull.surface().cv(0, j)[c], surface->cv(0, j)[c]);
}

/// Pulled by 1 at any place, a round shape is there, moves by little more than that anywhere, and has no corner where it had none.
struct Pulled {
    const char* name;
    ZqOwned<zq_surface> surface;
    std::vector<double> smoothAtU,
        smoothAtV;  ///< shares: an end also has to meet the other one, or to stay a pole
};
std::vector<Pulled> roundShapes() {
    const double origin[] = {0, 0, 0}, top[] = {0, 0, 40}, axis[] = {0, 0, 1};
    std::vector<Pulled> shapes;
    const auto add = [&](const char* name, zq_surface* surface, std::vector<double> u,
                         std::vector<double> v) {
        // The new entry takes ownership of the bare pointer that the library returned.
        shapes.push_back({name, ZqOwned<zq_surface>(surface), std::move(u), std::move(v)});
    };
    // A share of 0 compares both sides of the seam; 0.25 and 0.5 look at places inside, where the
    // shape was smooth before the pull.
    add("pipe", zq_srf_cyl(origin, top, 20), {0, 0.25, 0.5}, {});
    add("cone", zq_srf_cne(origin, top, 20, 0), {0, 0.25}, {});
    add("ball", zq_srf_sph(origin, 20), {0, 0.25}, {0.5});
    add("torus", zq_srf_tor(origin, axis, 20, 6), {0, 0.25}, {0, 0.25});
    // This needs the ball to be the third shape added.
    add("fine ball", nurbs::rebuilt(*shapes[2].surface, {3, 8}, {3, 6}), {0}, {});
    // A ring of even knots, clamped as nodes keep it, with the same curvature on both sides of its seam.
    zq_surface* ring = zq_bld_srf(3, 3, 1, 9, 1, 0, ZQ_FORM_PERIODIC, 0);
    zq_set_srf_sim_knu(ring), zq_set_srf_sim_knv(ring);
    for (int j : {0, 1})
        for (int i = 0; i < ring->u.cvCount(); ++i) {
            const double angle = 2 * M_PI * (i % 9) / 9;
            ring->cv(i, j)[0] = 20 * std::cos(angle), ring->cv(i, j)[1] = 15 * std::sin(angle),
                        ring->cv(i, j)[2] = 30 * j;
        }
    // Points are set before the ends are clamped, because the rule i % 9 fits the periodic layout.
    // The form is worked out again once the knots have changed.
    zq_srf_mek(ring, 0, -2), zq_set_formuv(ring);
    add("ring", ring, {0}, {});
    return shapes;
}

TEST(ShapePull, RoundShapesStaySmoothAtSeamsAndPoles) {
    for (const auto& [name, surface, smoothAtU, smoothAtV] : roundShapes()) {
        const auto at = [](const zq_surface& s, double u, double v) {
            // Places are given as shares from 0 to 1 of each surface's own range, so the same
            // share means the same place before and after the pull.
            return nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), u),
                                  std::lerp(s.v.start(), s.v.end(), v));
        };
        for (const double u : {0.0, 0.001, 0.06, 0.25, 0.99, 1.0})
            for (const double v : {0.0, 0.001, 0.3, 0.5, 1.0})
                for (const bool hasTangents : {false, true}) {
                    SCOPED_TRACE(std::string(name) + " at " + std::to_string(u) + " " + std::to_string(v) +
                                 (hasTangents ? " with tangents" : ""));
                    const PullPlace place{.u = std::lerp(surface->u.start(), surface->u.end(), u),
                                          .v = std::lerp(surface->v.start(), surface->v.end(), v),
                                          .hasTangents = hasTangents};
                    ShapePull pull(*surface, {&place, 1});
                    ASSERT_EQ(pull.status(), PullStatus::Ready);
                    // The target is one unit off the surface along its normal, which makes the
                    // limit for `most` below a multiple of the pull.
                    const Point target = at(*surface, u, v) + nurbs::normalAt(*surface, place.u, place.v);
                    pull.setPoint(0, target.data());
                    const zq_surface& made = pull.surface();
                    EXPECT_LT(distance(at(made, u, v), target), 1e-9);
                    double most = 0, gap = 0, turn = 0;
                    constexpr int kPlaces = 24;
                    for (int i = 0; i <= kPlaces; ++i)
                        for (int j = 0; j <= kPlaces; ++j)
                            most = std::max(most,
                                            distance(at(made, double(i) / kPlaces, double(j) / kPlaces),
                                                     at(*surface, double(i) / kPlaces, double(j) / kPlaces)));
                    const auto normal = [&](double s, double t) {
                        return nurbs::normalAt(made, std::lerp(made.u.start(), made.u.end(), s),
                                               std::lerp(made.v.start(), made.v.end(), t));
                    };
                    constexpr double kBeside = 1e-7;
                    const auto beside = [](double share, int side) {
                        // Before the share 0 lies the far end of a closed direction: beside(0, -1)
                        // is 0.9999999, while beside(0.25, 1) is 0.2500001.
                        return share == 0 && side < 0 ? 1 - kBeside : share + side * kBeside;
                    };
                    // Both ends are left out, since a normal has no definite direction at a pole.
                    for (int i = 1; i < kPlaces; ++i) {
                        const double along = double(i) / kPlaces;
                        for (const double s : smoothAtU) {
                            turn = std::max(
                                turn, (normal(beside(s, -1), along) - normal(beside(s, 1), along)).length());
                            // A share of 1e-7 is about 1.3e-5 along a circle of radius 20, well
                            // below the limit of 1e-4, so a larger gap means that the seam has
                            // opened.
                            gap = std::max(gap, distance(at(made, beside(s, -1), along), at(made, s, along)));
                        }
                        for (const double s : smoothAtV)
                            turn = std::max(
                                turn, (normal(along, beside(s, -1)) - normal(along, beside(s, 1))).length());
                        // Edges 0 and 2 are the two ends of v, and edge / 2 is that end as a
                        // share. If the source has a pole there, every u must still give one
                        // point.
                        for (const int edge : {0, 2})
                            if (zq_q_srf_sing(surface.get(), edge))
                                gap =
                                    std::max(gap, distance(at(made, along, edge / 2), at(made, 0, edge / 2)));
                    }
                    EXPECT_LT(most, 1.3);
                    EXPECT_LT(gap, 1e-4);
                    EXPECT_LT(turn, 2e-3);
                }
    }
}

TEST(ShapePull, ClosedCurvesKeepTheirCurvatureAtTheSeam) {
    const auto ring = wave(9, ZQ_FORM_PERIODIC);
    // The ends are clamped and the form is set again, so the ring no longer keeps copies of its
    // control points that could hold the seam together.
    zq_bs_mek(ring.get(), 0), zq_set_form_bs(ring.get());
    // 0 and 9 are the same point of the ring, and 0.01 lies close beside it: pulling there has to
    // move both ends.
    for (const double t : {0.0, 0.01, 1.5, 2.5, 9.0}) {
        SCOPED_TRACE(t);
        const PullPlace place{.u = t};
        ShapePull pull(*ring, {&place, 1});
        ASSERT_EQ(pull.status(), PullStatus::Ready);
        const Point target = nurbs::pointAt(*ring, t) + Vector(0, 0, 1);
        pull.setPoint(0, target.data());
        EXPECT_LT(distance(nurbs::pointAt(pull.curve(), t), target), 1e-9);
        double start[3][4], end[3][4];
        zq_eval1_2(0, &pull.curve(), start[0], start[1], start[2]);
        zq_eval1_2(9, &pull.curve(), end[0], end[1], end[2]);
        // Point, first and second derivative agree at both ends, which gives equal curvature
        // there.
        for (const int order : {0, 1, 2})
            EXPECT_LT(distance(Point(start[order]), Point(end[order])), 1e-9) << order;
        // Between even knots a control point weighs at most 2/3, so one alone would have to move
        // by 1.5 for a pull of 1. The limit leaves little room for overshoot.
        for (int i = 0; i < ring->cvCount(); ++i) EXPECT_LT(std::abs(pull.curve().cv(i)[2]), 1.6) << i;
    }
}

TEST(ShapePull, BothSidesOfAPlaceInTheMiddleFollowAlike) {
    const auto curve = wave(8);
    // On a straight line along x, any height comes from the pull alone.
    for (int i = 0; i < curve->cvCount(); ++i) curve->cv(i)[1] = curve->cv(i)[2] = 0;
    for (const double t : {4., 3.5})  // on a knot, and between two
        for (const int reach : {0, 1, 2, 3, 4}) {
            SCOPED_TRACE(testing::Message() << t << ' ' << reach);
            const PullPlace place{.u = t, .reachU = reach};
            ShapePull pull(*curve, {&place, 1});
            ASSERT_EQ(pull.status(), PullStatus::Ready);
            // The temporary point lives until the end of this statement, so setPoint has to read
            // the numbers before it returns.
            pull.setPoint(0, (nurbs::pointAt(*curve, t) + Vector(0, 0, 1)).data());
            for (const double beside : {0.3, 1., 1.7})
                EXPECT_NEAR(nurbs::pointAt(pull.curve(), t - beside).z(),
                            nurbs::pointAt(pull.curve(), t + beside).z(), 1e-9);
        }
}

TEST(ShapePull, RefusesWhatContradicts) {
    const auto curve = wave(12);
    // Two places at one parameter contradict each other before any target is set. 13 lies past the
    // end of the 12 spans and is a different failure.
    const PullPlace twice[] = {{.u = 3}, {.u = 3}}, outside[] = {{.u = 13}};
    EXPECT_EQ(ShapePull(*curve, twice).status(), PullStatus::Contradicts);
    EXPECT_EQ(ShapePull(*curve, outside).status(), PullStatus::Unusable);
    const auto surface = sheet();
    // This place lies on the edge that the last option holds, so it could not move.
    const PullPlace edge[] = {{.u = 0, .v = 8}};
    EXPECT_EQ(ShapePull(*surface, edge, {0, 0, 0, 1}).status(), PullStatus::Contradicts);
}

}  // namespace
