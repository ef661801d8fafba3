// Panels with creases that were drawn by moving rows of control points into one place, and what is made of them.
#include <gtest/gtest.h>

#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/panel_gap.h"
#include "commands/fillets/surface_fillet.h"

#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "with_bodies.h"

namespace scene_test {

using qxLinear::Point;

// The helpers work in a chain: panel() turns corners into one surface with creases, thicken() runs
// the offset tool on it, and volumeOfShell() joins panel, offset and walls into a closed shell.
// Its volume can then be compared with plain arithmetic, however the offset is split or
// parametrised.
struct FoldedPanels : WithBodies {
    // Panels reach from y = 0 to y = 50, so an expected volume is an area in the xz plane times
    // this.
    static constexpr double kDeep = 50;
    struct Drawing {
        // At a knot no more control points than the degree decide the place, so that many rows in
        // a corner make the surface touch it with a crease. One row more, as in {3, 4}, leaves a
        // span whose rows all coincide, and which has no length.
        int degree, rows;  ///< so many in one place, at each corner
        int between = 1;   ///< rows of a leg, and its end
    };

    // Lists the rows of control points along u, then copies them to both ends in v. For three
    // corners and {3, 3, 2} the first leg gives x = 60 and 30, the corner comes three times, and z
    // = 15 and 30 follow: seven rows.
    Dag_node* panel(const std::vector<Point>& corners, const Drawing& drawing) {
        std::vector<Point> rows;
        for (size_t leg = 0; leg + 1 < corners.size(); ++leg) {
            // The end of the leg is left out here. It comes as the start of the next leg or, for
            // the last leg, from the push_back below the loop, so no corner gets a row too many.
            for (int i = 0; i < drawing.between; ++i)
                rows.push_back(corners[leg] +
                               double(i) / drawing.between * (corners[leg + 1] - corners[leg]));
            const int more = drawing.rows - 1;  // the next leg begins with another one
            // The two outer ends stay single, since they are edges and not folds. With one row
            // nothing is inserted, and the corners are the plain control points.
            if (leg + 2 < corners.size()) rows.insert(rows.end(), more, corners[leg + 1]);
        }
        rows.push_back(corners.back());
        // A B-spline has as many control points as spans and degree together, so seven rows of
        // degree 3 need 4 spans. There must be more rows than the degree, or no span is left.
        zq_surface* const surface = zq_bld_srf(3, drawing.degree, 1, int(rows.size()) - drawing.degree, 1, 0,
                                               ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        zq_set_srf_sim_knu(surface), zq_set_srf_sim_knv(surface);
        for (int j = 0; j < 2; ++j)
            for (size_t i = 0; i < rows.size(); ++i)
                std::copy_n((rows[i] + qxLinear::Vector(0, j * kDeep, 0)).data(), 3, surface->cv(int(i), j));
        return show(surface);
    }

    static const SurfaceOffsetTool& thicken(Dag_node* panel, double distance) {
        auto made = std::make_unique<SurfaceOffsetTool>();
        made->surfaces.emplace_back(DagNodeInstance(panel));
        made->distance = distance, made->makesWalls = true;
        return install(std::move(made));
    }
    // The panel has to be the one that the tool has thickened, as it forms one side of the shell.
    // Without the walls the shell would be open at its rim and have no definite volume.
    static double volumeOfShell(Dag_node* panel, const SurfaceOffsetTool& tool) {
        std::vector<Dag_node*> all = tool.resultsOn(0);
        all.push_back(panel), all.insert(all.end(), tool.walls.begin(), tool.walls.end());
        return volumeOf(shellsOf(all));
    }
};

TEST_F(FoldedPanels, ThickenAsSeparateOnesDo) {
    const std::vector<Point> angle{{60, 0, 0}, {0, 0, 0}, {0, 0, 30}},
        channel{{60, 0, 0}, {0, 0, 0}, {0, 0, 30}, {40, 0, 30}},
        step{{60, 0, 0}, {0, 0, 0}, {0, 0, 30}, {-40, 0, 30}};
    const Drawing drawings[] = {{2, 2}, {2, 4}, {3, 3, 2}, {3, 4}, {4, 4, 3}, {5, 5}, {5, 5, 3}, {5, 6, 2}};
    // The last number counts the folds whose outer side is where a positive distance goes, less
    // those that turn the other way. Both folds of the channel turn alike and give 2, those of the
    // step cancel out.
    for (const auto& [corners, length, outer] : {std::tuple(angle, 90, 1), {channel, 130, 2}, {step, 130, 0}})
        for (const Drawing& drawing : drawings)
            for (const double distance : {2., -2.}) {
                SCOPED_TRACE(testing::Message() << corners.size() << " corners, degree " << drawing.degree
                                                << ", " << drawing.rows << " rows, by " << distance);
                Dag_node* const node = panel(corners, drawing);
                // A sheet 2 thick has the area 2 * 90 along the angle, and its mitred corner adds
                // a square of 2 by 2 outside or takes one away inside. That is 2 * (90 + 2), so
                // 9200 for the distance 2 and 8800 for -2.
                const double truth = kDeep * 2 * (length + outer * distance);
                EXPECT_NEAR(volumeOfShell(node, thicken(node, distance)), truth, 1e-4 * truth);
            }
}

/// A ring that was drawn so has its first corner in its seam.
TEST_F(FoldedPanels, RingsThickenAsBoxesDo) {
    const Point corners[] = {{0, 0, 0}, {60, 0, 0}, {60, 0, 30}, {0, 0, 30}};
    for (const auto& [degree, rows] : {std::pair(2, 2), {3, 3}, {3, 4}, {5, 5}})
        for (const double distance : {2., -2.}) {
            SCOPED_TRACE(testing::Message()
                         << "degree " << degree << ", " << rows << " rows, by " << distance);
            std::vector<Point> outline;
            for (int i = 0; i < 4; ++i) {
                // Each corner is followed by the middle of its side, which keeps the creases
                // apart. Degree 2 with 2 rows gives 4 * 3 = 12 places.
                outline.insert(outline.end(), rows, corners[i]);
                outline.push_back(corners[i] + 0.5 * (corners[(i + 1) % 4] - corners[i]));
            }
            const int count = int(outline.size());
            // A periodic surface has as many spans as distinct rows, here count. The control
            // points go on for another degree rows, which repeat the first ones by way of i %
            // count, so that the ring closes smoothly over its seam.
            zq_surface* const ring = zq_bld_srf(3, degree, 1, count, 1, 0, ZQ_FORM_PERIODIC, ZQ_FORM_OPEN);
            zq_set_srf_sim_knu(ring), zq_set_srf_sim_knv(ring);
            for (int j = 0; j < 2; ++j)
                for (int i = 0; i < count + degree; ++i)
                    std::copy_n((outline[i % count] + qxLinear::Vector(0, j * kDeep, 0)).data(), 3,
                                ring->cv(i, j));
            Dag_node* const node = show(ring);
            // The outline encloses 60 by 30. A negative distance widens it to 64 by 34 and a
            // positive one narrows it to 56 by 26, both with sharp corners, so the volumes are
            // 18800 and 17200.
            const double volume = volumeOfShell(node, thicken(node, distance)),
                         outside = kDeep * (64 * 34 - 60 * 30), inside = kDeep * (60 * 30 - 56 * 26);
            EXPECT_NEAR(volume, distance < 0 ? outside : inside, 1);
        }
}

/// Offsets run evenly, though the panel doesn't. What was drawn on it still lies above itself, and holes do, too.
TEST_F(FoldedPanels, HandOnLinesAndHoles) {
    const double distance = 2;
    for (const Drawing& drawing : {Drawing{3, 3}, {3, 5}, {5, 5, 2}}) {
        SCOPED_TRACE(testing::Message() << "degree " << drawing.degree << ", " << drawing.rows << " rows");
        Dag_node* const node = panel({{60, 0, 0}, {0, 0, 0}, {0, 0, 30}}, drawing);
        const zq_surface& ground = *DAG_get_zq_surface(node);
        const double end = ground.u.end();
        // Corners of a closed window in shares of u and in v, with the first one repeated to end
        // the fourth line. It lies in the flat first leg, well before the fold.
        const double window[][2] = {{0.05, 0.3}, {0.15, 0.3}, {0.15, 0.6}, {0.05, 0.6}, {0.05, 0.3}};
        for (int i = 0; i < 4; ++i) {
            const double from[] = {window[i][0] * end, window[i][1]},
                         to[] = {window[i + 1][0] * end, window[i + 1][1]};
            DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to, 2));
        }
        // The pick has to lie within the window, as TrimSide::Discard takes away the region that
        // it hits. Were it outside, the panel would go and the window stay.
        const std::pair<double, double> inside{0.1 * end, 0.5};
        ASSERT_TRUE(mo_trim_node_with_picks(node, TrimSide::Discard, {&inside, 1}));
        // This line crosses the fold but stays clear of the hole: at u = 0.15 it has come to v =
        // 0.19 only, below the window's 0.3. It has to exist before the panel is thickened, for
        // the tool to hand it on.
        const double from[] = {0.05 * end, 0.1}, to[] = {0.95 * end, 0.9};
        const auto* const line = DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to, 2));
        ASSERT_TRUE(line);

        const SurfaceOffsetTool& tool = thicken(node, distance);
        // Rows are spaced unevenly in u, so the width of the hole is measured on the surface. The
        // difference in x is enough because the window lies in the leg along x. Its height is 0.3
        // of the depth.
        const double wide = nurbs::pointAt(ground, window[0][0] * end, 0)[0] -
                            nurbs::pointAt(ground, window[1][0] * end, 0)[0];
        EXPECT_NEAR(volumeOfShell(node, tool), distance * kDeep * (90 + distance - 0.3 * wide), 0.5);
        int seen = 0;
        for (const Dag_node* result : tool.resultsOn(0))
            for (const auto* its = DAG_get_curves_on_surface(result); its; its = its->next) {
                // The outline of the hole is on the results as well, but it isn't near the
                // diagonal line that the distances are measured to.
                if (MO_cos_is_trim_boundary(its)) continue;
                const zq_surface& offset = *DAG_get_zq_surface(result);
                for (int i = 0; i <= 50; ++i) {
                    double uv[4];
                    zq_eval_bs_0(std::lerp(its->spline->start(), its->spline->end(), i / 50.), its->spline,
                                 uv);
                    // A curve may reach past the end of the offset that it lies on, and a place
                    // there would say nothing about the surface.
                    if (uv[0] < offset.u.start() || uv[0] > offset.u.end()) continue;
                    const Point above = nurbs::pointAt(offset, uv[0], uv[1]);
                    if (above[0] < 0 && above[2] < 0) continue;  // round the corner nothing is below
                    // The parameters of offset and panel needn't agree, so the nearest of 5001
                    // places on the original line is sought instead of the one with the same u and
                    // v. They lie close enough together for the tolerance of 0.02.
                    double least = HUGE_VAL;
                    for (int k = 0; k <= 5000; ++k) {
                        const double share = k / 5000.;
                        const Point below = nurbs::pointAt(ground, std::lerp(from[0], to[0], share),
                                                           std::lerp(from[1], to[1], share));
                        least = std::min(least, qxLinear::distance(above, below));
                    }
                    ++seen;
                    EXPECT_NEAR(least, distance, 0.02) << above[0] << ' ' << above[1] << ' ' << above[2];
                }
            }
        // Without this the checks above would pass if no line had been handed on. One curve gives
        // 51 samples at most.
        EXPECT_GT(seen, 50);
    }
}

/// A box whose floor and back are one panel, with its fold rounded alone, and as one of three edges that come to a corner.
TEST_F(FoldedPanels, AreRoundedAsSeparateOnesAre) {
    const Point corners[] = {{60, 0, 0}, {0, 0, 0}, {0, 0, 30}};
    const Outline end{{0, 0, 0}, {60, 0, 0}, {60, 0, 30}, {0, 0, 30}};
    const Drawing separate{1, 1};
    for (const bool hasCorner : {false, true}) {
        const auto volumeOfBox = [&](const Drawing& drawing) {
            // The same fixture builds box after box, so what the last one left must go first, or
            // its faces and edges would take part in this run.
            faces.clear(), edges.clear();
            // The box of degree 1 has floor and back as two panels and gives the volume that the
            // folded ones are held against.
            if (drawing.degree == 1)
                panel({corners[0], corners[1]}, drawing), panel({corners[1], corners[2]}, drawing);
            else
                panel({corners[0], corners[1], corners[2]}, drawing);
            panel({{60, 0, 30}, {60, 0, 0}}, separate), panel({{0, 0, 30}, {60, 0, 30}}, separate);
            Outline other = end;
            for (Place& place : other) place[1] = kDeep;
            face({end}), face({other});
            edge({0, 0, 0}, {0, kDeep, 0}, 5);
            // All three edges start at the origin, so their roundings of radius 5 meet there and
            // need a common corner.
            if (hasCorner) edge({0, 0, 0}, {60, 0, 0}, 5), edge({0, 0, 0}, {0, 0, 30}, 5);
            return run();
        };
        const double truth = volumeOfBox(separate);
        // The sharp box has 60 * 30 * 50 = 90000, and rounding three edges takes less than 1000 of
        // it. A much smaller truth would mean that the reference itself had failed.
        ASSERT_GT(truth, 8e4);
        for (const Drawing& drawing : {Drawing{2, 2}, {3, 3}, {3, 4, 2}, {5, 5, 3}})
            EXPECT_NEAR(volumeOfBox(drawing), truth, 0.5)
                << "degree " << drawing.degree << ", " << drawing.rows << " rows, corner " << hasCorner;
    }
}

/// Where a wall crosses their folds, its fillet turns there, and both lose what lies below it.
TEST_F(FoldedPanels, HaveTheFilletsOfSeparateOnes) {
    for (const Drawing& drawing : {Drawing{3, 3}, {3, 4}, {5, 5}}) {
        SCOPED_TRACE(testing::Message() << "degree " << drawing.degree << ", " << drawing.rows << " rows");
        // The wall stands in the plane y = 20 and fills the inside of the angle, so the fillet
        // runs along x, turns at the fold and goes on along z.
        Dag_node *const node = panel({{60, 0, 0}, {0, 0, 0}, {0, 0, 30}}, drawing), *const wall =
                                                                                        sheet({0, 20, 0},
                                                                                              {0, 0, 30},
                                                                                              {60, 0, 0});
        auto made = std::make_unique<FilletSrf>();
        made->first = {node}, made->second = {wall};
        made->isFirstFlipped = true;
        made->settings.radius = 4, made->settings.trim = EndTrim::Surfaces;
        const FilletSrf& fillet = install(std::move(made));
        EXPECT_EQ(fillet.command()->status, 0);
        double area = 0;
        for (const Dag_node* its : fillet.surfaces) area += zq_area_srf(DAG_get_zq_surface(its), 1e-6);
        const double full =
            std::numbers::pi / 2 * 4;  // across; the mitre takes 4 (pi / 2 - 1) off either side
        // A quarter circle of radius 4 is 6.28 long and runs along 60 + 30. On the inside of the
        // fold both legs are cut short by the mitre, which leaves about 565.5 - 18.3 = 547.2.
        EXPECT_NEAR(area, full * 90 - 2 * 16 * (std::numbers::pi / 2 - 1), 0.1);
    }
}

/// Panels that stand still at the edges beside a gap.
TEST_F(FoldedPanels, HaveGapsWhereTheirFirstRowsLieTogether) {
    for (const auto& [degree, rows] : {std::pair(2, 2), {3, 2}, {3, 3}, {4, 3}, {5, 2}, {5, 3}}) {
        SCOPED_TRACE(testing::Message() << "degree " << degree << ", " << rows << " rows");
        // Puts the given number of rows on the edge and spreads degree - 1 more evenly up to far.
        // For degree 3 and 2 rows from 0 to -50 the places are 0, 0, -25 and -50. The drawing has
        // single rows, as the repeated ones are already in the list.
        const auto restingAt = [&](double edge, double far) {
            std::vector<Point> places(rows, Point(edge, 0, 0));
            for (int i = 1; i < degree; ++i)
                places.emplace_back(std::lerp(edge, far, double(i) / (degree - 1)), 0, 0);
            return panel(places, {degree, 1});
        };
        // The edges are at x = 0 and x = 4, which must agree with the gap of 4 below. Both panels
        // start at their edge, so u = 0 is the resting end of the first one.
        Dag_node *const first = restingAt(0, -50), *const second = restingAt(4, 60);
        auto made = std::make_unique<PanelGap>();
        made->edges = {MoContact(DagNodeInstance(first), MO_CmdContact::AtU, 0)};
        made->second = {second};
        made->settings.radius = 3, made->secondRadius = 5, made->gap = 4;
        const PanelGap& gap = install(std::move(made));
        EXPECT_EQ(gap.command()->status, 0);
        for (const auto& [fillet, radius] :
             {std::pair(gap.firstFillet.value, 3), {gap.secondFillet.value, 5}}) {
            ASSERT_TRUE(fillet);
            // Each fillet turns by a quarter circle over the whole depth, which makes about 235.6
            // for radius 3 and 392.7 for radius 5.
            EXPECT_NEAR(zq_area_srf(DAG_get_zq_surface(fillet), 1e-6), std::numbers::pi / 2 * radius * kDeep,
                        0.1);
        }
    }
}

}  // namespace scene_test
