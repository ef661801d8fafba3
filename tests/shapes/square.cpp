/*
 * Tests the faces that MS_square lays between boundary curves, and the check MS_square_folds for
 * faces that turn over. The fixture holds four curves round a loop; a test replaces some of them,
 * then make() gives each side a neighbour, builds the patch and expects it to be closed. Results
 * are judged by sampled points, held against known shapes or another patch, and by counts of
 * spans, creases and folds. Since make() reads the curves as they are at that moment, changes to
 * them must come before the call.
 */
#include "shapes/networks/square.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "drawn_curves.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/offsets/offset_surface.h"

using qxLinear::Point;
using Spline = ZqOwned<zq_spline>;

namespace {

Spline line(const Point& from, const Point& to) {
    return Spline(zq_bs_line_2pt(from.data(), to.data()));
}

/// 100 by 100, with an arch above the second side.
class Squares : public testing::Test {
 protected:
    // Sides 0 to 3 lie along y = 0, x = 100, y = 100 and x = 0. Side 1 is half a circle of radius
    // 50 about an axis along x, so it stands upright and is 50 high at y = 50, while the other
    // three stay at z = 0.
    Squares() {
        const double centre[] = {100, 50, 0}, along[] = {1, 0, 0}, start[] = {100, 100, 0};
        m_curves[0] = line({0, 0, 0}, {100, 0, 0});
        m_curves[1].reset(zq_bs_carc_ang(centre, along, 50, start, 0, M_PI));
        m_curves[2] = line({100, 100, 0}, {0, 100, 0}), m_curves[3] = line({0, 100, 0}, {0, 0, 0});
    }
    // Sides are lent as plain pointers; m_curves goes on owning them. Without a neighbour a side
    // is joined to its own curve over its whole length, in position alone. A joint passed as
    // beside takes the place of that on side 3 and asks for tangents too.
    CornerPatch make(const SquareShape& shape, const Joint& beside = {}) const {
        const zq_spline* sides[4];
        PatchTask task;
        for (int i = 0; i < 4; ++i) {
            sides[i] = m_curves[i].get();
            task.neighbours[i] = {jointOnCurve(*sides[i], sides[i]->start(), sides[i]->end()),
                                  JointOrder::Position};
        }
        if (beside) task.neighbours[3] = {beside, JointOrder::Tangent};
        CornerPatch patch = MS_square(sides, task, shape);
        EXPECT_TRUE(patch.closed);
        return patch;
    }
    /// Four bows: those above the first and the third side rise to 20, the others to 10.
    void bows(int spans) {
        const Point corners[] = {{0, 0, 0}, {100, 0, 0}, {100, 80, 0}, {0, 80, 0}};
        for (int i = 0; i < 4; ++i) {
            const Point &from = corners[i], &to = corners[(i + 1) % 4];
            m_curves[i].reset(zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1));
            // With both ends at 0 a parabola rises half as high as its middle control point: 0.5 *
            // 40 = 20 for sides 0 and 2, 0.5 * 20 = 10 for sides 1 and 3.
            const double points[] = {
                from[0], from[1], 0, (from[0] + to[0]) / 2, (from[1] + to[1]) / 2, i % 2 ? 20. : 40.,
                to[0],   to[1],   0};
            std::copy_n(points, 9, m_curves[i]->cvs.begin());
            // Four spans get knots at 0.25, 0.5 and 0.75, one span gets none. Inserting a knot
            // leaves the curve where it is, so the outline is the same for other values of spans.
            for (int k = 1; k < spans; ++k) zq_bs_add_knot(double(k) / spans, 1, m_curves[i].get(), 1e-9);
        }
    }
    // u is a share from 0 at side 3 to 1 at side 1, whatever range the surface has; v is held
    // halfway between sides 0 and 2.
    static double heightAt(const CornerPatch& patch, double u) {
        const zq_surface& s = *patch.surface;
        Point P;
        zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), u), (s.v.start() + s.v.end()) / 2, &s, P.data());
        return P[2];
    }

    Spline m_curves[4];
};

}  // namespace

// Halfway between side 3 at height 0 and the arch at height 50 lies 25. halfway[0] says at which u
// the face gets there: with 0.3 the height of 25 belongs at u = 0.3, with 0.8 at u = 0.8.
TEST_F(Squares, GoFromSideToSideAsTold) {
    for (const double halfway : {0.5, 0.3, 0.8}) {
        SquareShape shape;
        shape.halfway[0] = halfway;
        EXPECT_NEAR(heightAt(make(shape), halfway), 25, 1e-6);
    }
    SquareShape shape;
    shape.isFromSides = true;
    EXPECT_NEAR(heightAt(make(shape), 0.5), 25, 1e-6);
    shape.weights = {0, 1};  // lines between the flat sides alone: the arch tells how they end
    EXPECT_LT(heightAt(make(shape), 0.5), 23);
}

// Sides 0 and 2 become bows 25 high, and a sloping plate is the neighbour of side 3. With a longer
// reach its slope is felt farther into the face, so at u = 0.3 the face must be more than a tenth
// higher than with the default.
TEST_F(Squares, ReachAsFarAsTold) {
    // On from a plate that rises towards it.
    m_curves[1] = line({100, 0, 0}, {100, 100, 0});
    for (const int i : {0, 2}) {
        const double y = 50. * i;
        Spline bow(zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1));
        const double points[] = {0, y, 0, 50, y, 50, 100, y, 0};
        std::copy_n(points, 9, bow->cvs.begin());
        // Both bows are written from x = 0 to x = 100. Side 2 has to carry on from side 1, from
        // (100, 100) back to (0, 100), so it is turned round.
        if (i == 2) zq_bs_dir_rev(bow.get());
        m_curves[i] = std::move(bow);
    }
    const double A[] = {0, 0, 0}, B[] = {-100, 0, -100}, C[] = {0, 100, 0};
    const ZqOwned<zq_surface> plate(zq_srf_pln(A, B, C));
    // The first flag tells whether the edge is one of constant v, the second whether it lies at
    // the end of the range. With both false this is u = start, from A to C, which is where side 3
    // lies; the plate climbs to it at a slope of 1.
    const Joint beside = jointOnEdge(*plate, {false, false});
    SquareShape shape;
    shape.isFromSides = true;
    const double plain = heightAt(make(shape, beside), 0.3);
    shape.reaches[3] = 2;
    EXPECT_GT(heightAt(make(shape, beside), 0.3), 1.1 * plain);
}

/// The same sides make the same face, however many knots they have.
TEST_F(Squares, ReachAsFarWithFewKnotsAsWithMany) {
    for (const std::array weights : {std::array{1., 1.}, {1., 0.}, {0.5, 0.5}})
        for (const double reach : {0.5, 1., 1.5})
            for (const int spans : {1, 4, 8}) {
                SCOPED_TRACE(testing::Message() << weights[0] << ' ' << reach << ' ' << spans);
                SquareShape shape;
                shape.isFromSides = true, shape.weights = weights, shape.reaches.fill(reach);
                bows(spans);
                const CornerPatch patch = make(shape);
                double highest = 0;
                // Steps of 0.01 lead from side 3 to the middle; the other half is alike, as the
                // bows are symmetric and sides 1 and 3 equally high. A crest near the side with
                // lower ground behind it would make highest exceed the middle.
                for (int i = 0; i <= 50; ++i) highest = std::max(highest, heightAt(patch, i / 100.));
                EXPECT_LT(highest - heightAt(patch, 0.5), 1) << "no ditch beside the sides";
            }
}

/// Opposite sides with knots in different places: the surface has all of them, or few.
/// Nobody sees it on a polyline.
TEST_F(Squares, AreTheSameWithAPointMore) {
    const auto gable = [](double x, double from, double ridge, double to) {
        return Spline(shapes_test::polyline({{x, from, 0}, {x, ridge, 20}, {x, to, 0}}));
    };
    bows(1);
    // Seen from y = 0 the ridges stand at 24 / 80 = 0.3 and 30 / 80 = 0.375 of the width, so the
    // kinks of the two sides don't face each other.
    m_curves[1] = gable(100, 0, 24, 80), m_curves[3] = gable(0, 80, 30, 0);
    const CornerPatch plain = make({});
    // The knot changes how side 1 is described but not its shape. So the patch built before it and
    // the one built after it must agree at the same u and v.
    zq_bs_add_kn(0.4, 1, m_curves[1].get());
    const CornerPatch made = make({});
    for (const double u : {0.2, 0.5, 0.8})
        for (const double v : {0.2, 0.5, 0.8}) {
            Point places[2];
            zq_eval_srf_0(u, v, plain.surface.get(), places[0].data());
            zq_eval_srf_0(u, v, made.surface.get(), places[1].data());
            EXPECT_LT(distance(places[0], places[1]), 1e-6) << u << ' ' << v;
        }
}

// Side 0 gets eight inner knots at k / 9.5 and side 2 eight at (k + 0.2) / 9.5, and none coincide,
// whichever way side 2 is followed. A surface that keeps them has 8 + 8 + 1 = 17 spans. If side 0
// may change, the eight of side 2 remain and make 9; if both may, one span is enough for straight
// lines.
TEST_F(Squares, MayHaveFewerKnots) {
    for (const int i : {0, 2}) {
        while (m_curves[i]->degree < 3) m_curves[i].reset(zq_bs_deg_up(m_curves[i].get()));
        for (int k = 1; k < 9; ++k)
            zq_bs_add_knot(std::lerp(m_curves[i]->start(), m_curves[i]->end(), (k + 0.1 * i) / 9.5), 1,
                           m_curves[i].get(), 1e-9);
    }
    EXPECT_EQ(make({}).surface->u.spans, 17);
    SquareShape shape;
    shape.mayChange = {true, false, false, false};
    EXPECT_EQ(make(shape).surface->u.spans, 9);
    shape.mayChange = {true, false, true, false};
    EXPECT_EQ(make(shape).surface->u.spans, 1);
    bows(1);  // both have the same already
    EXPECT_EQ(make(shape).surface->u.spans, 1);
}

/// Between two sections of which one is wider, what is flat in both stays flat, in however many pieces it was drawn.
TEST_F(Squares, LeadFromArcToArc) {
    // Half a cross-section from the middle outwards: flat at z = 20 as far as half, a quarter
    // round of radius 4, then straight down to z = 0. The number of pieces splits the flat part
    // without changing its shape. The parts are merged onto the first one, so they must stay in
    // this order.
    const auto section = [](double x, double half, int pieces) {
        const double middle[] = {x, half, 16}, along[] = {-1, 0, 0}, start[] = {x, half, 20};
        std::vector<Spline> parts;
        for (int i = 0; i < pieces; ++i)
            parts.push_back(line({x, half * i / pieces, 20}, {x, half * (i + 1) / pieces, 20}));
        parts.emplace_back(zq_bs_carc_ang(middle, along, 4, start, 0, M_PI / 2));
        parts.push_back(line({x, half + 4, 16}, {x, half + 4, 0}));
        for (size_t i = 1; i < parts.size(); ++i) zq_bs_tmerge(parts[0].get(), parts[i].get());
        return std::move(parts[0]);
    };
    m_curves[0] = section(0, 15, 1), m_curves[1] = line({0, 19, 0}, {60, 44, 0});
    m_curves[2] = section(60, 40, 2), m_curves[3] = line({60, 0, 20}, {0, 0, 20});
    zq_bs_dir_rev(m_curves[2].get());
    const CornerPatch patch = make({});
    const zq_surface& s = *patch.surface;
    for (int i = 0; i <= 20; ++i)
        for (int j = 0; j <= 40; ++j) {
            Point at;
            zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), j / 40.),
                          std::lerp(s.v.start(), s.v.end(), i / 20.), &s, at.data());
            // The half width grows evenly from 15 at x = 0 to 40 at x = 60. At x = 30 it is 27.5:
            // points with y below that belong at z = 20, and of the others those below z = 16 at y
            // = 31.5. The round between them isn't checked and counts as 0.
            const double half = std::lerp(15, 40, at[0] / 60);
            const double off = at[1] < half ? at[2] - 20 : at[2] < 16 ? at[1] - (half + 4) : 0;
            EXPECT_NEAR(off, 0, 2e-3) << at[0] << ' ' << at[1] << ' ' << at[2];
        }
}

/// Whole faces of balls and rings are built from four arcs, as are bonnets. They are exact, and have no more control points than their sides.
TEST_F(Squares, AreWhatArcsEnclose) {
    constexpr double kBall = 100, kAxis = 50, kRing = 10, kBonnet = 200;
    const auto round = [](double axis, double radius, double along, double up) {
        const double out = axis + radius * std::cos(up);
        return Point(out * std::cos(along), out * std::sin(along), radius * std::sin(up));
    };
    const auto bonnet = [](double x, double y) {
        return Point(x, y, std::sqrt(kBonnet * kBonnet - x * x) + std::sqrt(kBonnet * kBonnet - y * y));
    };
    const struct {
        const char* name;
        double from[2], to[2];
        std::function<Point(double, double)> at;
        std::function<double(const Point&)> off;
    } faces[] = {{"ball",
                  {0, -0.4},
                  {0.8, 0.4},
                  [&](double u, double v) { return round(0, kBall, u, v); },
                  [](const Point& p) { return std::hypot(p[0], p[1], p[2]) - kBall; }},
                 {"ring",
                  {0, 0},
                  {M_PI / 2, M_PI / 2},
                  [&](double u, double v) { return round(kAxis, kRing, u, v); },
                  [](const Point& p) { return std::hypot(std::hypot(p[0], p[1]) - kAxis, p[2]) - kRing; }},
                 {"bonnet", {-70, -50}, {70, 50}, bonnet, [&](const Point& p) {
                      return p[2] - bonnet(p[0], p[1])[2];
                  }}};
    for (const auto& [name, from, to, at, off] : faces)
        for (const int first : {0, 1}) {
            SCOPED_TRACE(name);
            const double u = (from[0] + to[0]) / 2, v = (from[1] + to[1]) / 2;
            Spline sides[] = {
                Spline(shapes_test::arc(at(from[0], from[1]), at(u, from[1]), at(to[0], from[1]))),
                Spline(shapes_test::arc(at(to[0], from[1]), at(to[0], v), at(to[0], to[1]))),
                Spline(shapes_test::arc(at(to[0], to[1]), at(u, to[1]), at(from[0], to[1]))),
                Spline(shapes_test::arc(at(from[0], to[1]), at(from[0], v), at(from[0], from[1])))};
            for (int i = 0; i < 4; ++i) m_curves[i] = std::move(sides[(i + first) % 4]);
            const CornerPatch patch = make({});
            const zq_surface& s = *patch.surface;
            // An arc of less than half a turn fits in three rational control points, hence 3 * 3 =
            // 9. The widest arcs here, those of the ring, span a quarter turn.
            EXPECT_EQ(s.u.cvCount() * s.v.cvCount(), 9);
            for (int i = 0; i <= 10; ++i)
                for (int j = 0; j <= 10; ++j) {
                    Point place;
                    zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 10.),
                                  std::lerp(s.v.start(), s.v.end(), j / 10.), &s, place.data());
                    EXPECT_NEAR(off(place), 0, 1e-6);
                }
        }
}

/// Narrow strips with rounds at their ends lead round the corner of a hat's brim. Weights of these don't draw them out of it.
TEST_F(Squares, FollowOutlinesFromRoundToRound) {
    constexpr double kSize = 50, kRound = 2;
    for (const bool isSharp : {false, true}) {
        const auto outline = [=](double size, double z) {
            return Spline(isSharp ? shapes_test::polyline({{size, 0, z}, {size, size, z}, {0, size, z}})
                                  : shapes_test::arc({size, 0, z}, {size * M_SQRT1_2, size * M_SQRT1_2, z},
                                                     {0, size, z}));
        };
        const auto round = [](double x, double y) {
            const auto at = [=](double out, double z) {
                return Point(x * (kSize + out), y * (kSize + out), z);
            };
            return Spline(
                shapes_test::arc(at(0, kRound), at(kRound * M_SQRT1_2, kRound * M_SQRT1_2), at(kRound, 0)));
        };
        m_curves[0] = outline(kSize, kRound), m_curves[1] = round(0, 1);
        m_curves[2] = outline(kSize + kRound, 0), m_curves[3] = round(1, 0);
        zq_bs_dir_rev(m_curves[2].get()), zq_bs_dir_rev(m_curves[3].get());
        const CornerPatch patch = make({});
        const zq_surface& s = *patch.surface;
        double most = 0;
        for (int i = 0; i <= 40; ++i)
            for (int j = 0; j <= 10; ++j) {
                Point at;
                zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 40.),
                              std::lerp(s.v.start(), s.v.end(), j / 10.), &s, at.data());
                // How far a place lies outside the outline of size 50, by the larger coordinate at
                // the sharp corner and radially at the round one. Together with z this should give
                // 2: at (52, 52, 0) of the sharp one out is 2 and z is 0. Deviations below 0.3
                // pass.
                const double out = (isSharp ? std::max(at[0], at[1]) : std::hypot(at[0], at[1])) - kSize;
                most = std::max(most, std::abs(std::hypot(out, at[2]) - kRound));
            }
        EXPECT_LT(most, 0.15 * kRound) << (isSharp ? "sharp" : "round");
        EXPECT_FALSE(MS_square_folds(s));
    }
}

/// A side that was joined from pieces, each with its own speed or weights, is smooth. So is the surface.
TEST_F(Squares, HaveNoEdgesWhereSidesWereJoined) {
    const double A[] = {0, 0, 0}, B[] = {-100, 0, 0}, C[] = {0, 100, 0};
    const ZqOwned<zq_surface> plate(zq_srf_pln(A, B, C));
    const struct {
        const char* name;
        zq_spline* side;
    } table[] = {{"a line and an arc", shapes_test::rounded({{0, 0, 0}, {60, 0, 0}, {100, -30, 0}}, 50)},
                 {"a short curve and a long one",
                  shapes_test::joined({shapes_test::bezier({{0, 0, 0}, {10, 0, 0}, {20, 0, 0}}),
                                       shapes_test::bezier({{20, 0, 0}, {70, 0, 0}, {100, -30, 0}})})},
                 {"a long line and a short one",
                  shapes_test::joined({shapes_test::polyline({{0, 0, 0}, {95, -28.5, 0}}),
                                       shapes_test::polyline({{95, -28.5, 0}, {100, -30, 0}})})}};
    // The table holds bare pointers and reset() takes each curve over, so a row can be used once.
    // The three curves lead from the origin to (100, -30, 0), where side 1 begins; side 3 is still
    // the line from the fixture.
    for (const auto& [name, side] : table) {
        m_curves[0].reset(side), m_curves[1] = line({100, -30, 0}, {100, 100, 30});
        m_curves[2].reset(shapes_test::bezier({{100, 100, 30}, {50, 100, 0}, {0, 100, 0}}));
        for (const Joint& beside : {Joint(), jointOnEdge(*plate, {false, false})}) {
            const CornerPatch patch = make({}, beside);
            EXPECT_TRUE(MS_creases(*patch.surface, false, 1e-3).empty())
                << name << (beside ? ", smooth" : "");
            EXPECT_FALSE(MS_square_folds(*patch.surface)) << name;
        }
    }
}

/// One side is a point, where a curve leaves the panel's plane. The surface is smooth beside the panel, whichever side is the first one.
TEST(Triangles, AreTheSameFromEachSideOn) {
    const double A[] = {0, 0, 0}, B[] = {100, 0, 0}, C[] = {0, -50, 0};
    const ZqOwned<zq_surface> panel(zq_srf_pln(A, B, C));
    const Spline curves[] = {line({0, 0, 0}, {100, 0, 0}),
                             Spline(shapes_test::bezier({{100, 0, 0}, {100, 30, 0}, {100, 80, 10}})),
                             Spline(shapes_test::bezier({{100, 80, 10}, {50, 40, 25}, {0, 0, 0}}))};
    std::vector<double> heights;
    // The curves fill three places from first on, counted round, and the fourth stays null: that
    // side is the point (0, 0, 0). With first = 2 they are sides 2, 3 and 0, and side 1 is the
    // point.
    for (int first = 0; first < 4; ++first) {
        const zq_spline* sides[4] = {};
        PatchTask task;
        for (int i = 0; i < 3; ++i) {
            const int side = (i + first) % 4;
            sides[side] = curves[i].get();
            task.neighbours[side] = {jointOnCurve(*curves[i], 0, 1), JointOrder::Position};
        }
        task.neighbours[first] = {jointOnEdge(*panel, {true, false}), JointOrder::Tangent};
        const CornerPatch patch = MS_square(sides, task);
        EXPECT_TRUE(patch.closed) << first;
        const zq_surface& s = *patch.surface;
        // Starting from another side changes which way u and v run, but the middle of both ranges
        // remains the same place. So its height must not depend on first.
        Point middle;
        zq_eval_srf_0((s.u.start() + s.u.end()) / 2, (s.v.start() + s.v.end()) / 2, &s, middle.data());
        heights.push_back(middle[2]);
        EXPECT_NEAR(middle[2], heights[0], 1e-3) << first;
    }
}

/// Close round one place normals turn to every side, and nothing tells of it farther away. With another corner as the point the same three
/// curves have a calm surface.
TEST(SurfacesOfThree, FoldAlsoWhereItHardlyShows) {
    const double start[] = {0, 0, 15}, top[] = {10, 0, 15}, low[] = {20, 0, 0};
    const Spline arc(zq_bs_carc_3pt(start, top, low)), straight = line({20, 0, 0}, {20, 100, 0});
    const Spline deep(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < 4; ++i) {
        const double share = i / 3.,
                     at[] = {20 - 20 * share, 100 - 100 * share, 15 * share - (i == 1 || i == 2 ? 30.9 : 0)};
        std::copy_n(at, 3, deep->cv(i));
    }
    // The missing fourth side lies between the third curve and the first. That makes (20, 100, 0)
    // the point of folded, where straight meets deep, and (0, 0, 15) that of calm, where deep
    // meets arc.
    const ZqOwned<zq_surface> folded(zq_srf_4bs(deep.get(), arc.get(), straight.get(), nullptr)),
        calm(zq_srf_4bs(arc.get(), straight.get(), deep.get(), nullptr));
    EXPECT_TRUE(MS_square_folds(*folded));
    EXPECT_FALSE(MS_square_folds(*calm));
}
