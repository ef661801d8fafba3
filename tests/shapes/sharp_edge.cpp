/*
 * Recovers the sharp edge that two flanks would have without their rounding, from meshes made of
 * formulas, and compares it with the true edge. RoundEdge gives points on the rounded shape; they
 * become a mesh with a search tree, and a curve fitted near the middle of the round serves as
 * guide. The search returns sections, some of which may have no corner. One test measures accuracy
 * with and without noise, the other whether the edge reaches the border of the mesh.
 */
#include "shapes/flanks/sharp_edge.h"

#include <gtest/gtest.h>

#include <random>

#include "../meshes/bodies.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/drawn/point_fit.h"
#include "shapes/flanks/band_tube.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;

/// Two crowned flanks that meet in a sharp edge, and how it is rounded.
struct RoundEdge {
    const char* name;
    Point (*edge)(double t);
    double (*half)(double t);  ///< of the angle between the flanks
    double (*radius)(double t);
    double crown[2];
    double turn;  ///< of the whole profile along the edge
    bool isClosed;

    Vector along(double t) const {
        // The tangent comes from a difference, so `edge` must also work slightly outside 0 to 1.
        Vector way = edge(t + 1e-5) - edge(t - 1e-5);
        way.normalize();
        return way;
    }
    /// So far from the edge on one flank, or on the other where that is negative
    Point at(double t, double off) const {
        const Vector way = along(t);
        // Up is z without its part along the edge, so an edge must never run straight up: nothing
        // would be left to normalize.
        Vector up = Vector(0, 0, 1) - way * way[2];
        up.normalize();
        Vector out = cross(way, up);
        // Both directions turn about the edge together. The new `out` is kept aside because `up`
        // still needs the old one.
        const Vector turnedOut = out * std::cos(turn * t) + up * std::sin(turn * t);
        up = up * std::cos(turn * t) - out * std::sin(turn * t), out = turnedOut;
        // The round touches each flank at this distance from the sharp edge: for a half angle of
        // 45 degrees and a radius of 5 it is 5. An offset of 0 counts to the negative side.
        const double h = half(t), r = radius(t), side = off > 0 ? 1 : -1, x = std::abs(off),
                     tangent = r / std::tan(h);
        const Vector flank = out * -std::cos(h) + up * (side * std::sin(h)),
                     normal = out * std::sin(h) + up * (side * std::cos(h));
        // A positive crown bends the flank inwards with the square of the distance: 1 / 500 gives
        // 1.225 at 35. The round is shifted in the same way, so both parts still join.
        const Vector crowned = normal * (crown[off > 0] / 2 * x * x);
        if (x >= tangent) return edge(t) + flank * x - crowned;
        // The offset is spread evenly over the arc, which reaches pi / 2 - h where it touches the
        // flank. In the example above, the centre lies 7.07 behind the sharp edge and the top of
        // the round 2.07.
        const double angle = (std::numbers::pi / 2 - h) * off / tangent;
        return edge(t) - out * (r / std::sin(h)) + (out * std::cos(angle) + up * std::sin(angle)) * r -
               crowned;
    }
};

const RoundEdge kEdges[] = {
    {"an arc, 90 degrees",
     [](double t) { return Point(400 * std::sin(t / 2), 400 * std::cos(t / 2), 0); },
     [](double) { return std::numbers::pi / 4; },
     [](double) { return 5.; },
     {1 / 500., 1 / 500.},
     0,
     false},
    {"a leaning S, 70 to 120 degrees",
     [](double t) { return Point(200 * t, 15 * std::sin(5 * t), 10 * t * t + 6 * std::sin(3 * t)); },
     [](double t) { return qxLinear::toRadians(35 + 25 * t); },
     [](double t) { return 3 + 3 * t; },
     {-1 / 500., 1 / 300.},
     0.6,
     false},
    {"a ring",
     [](double t) {
         const double angle = 2 * std::numbers::pi * t;
         return Point(60 * std::cos(angle), 50 * std::sin(angle), 0);
     },
     [](double) { return std::numbers::pi / 4; },
     [](double) { return 4.; },
     {1 / 500., 1 / 400.},
     0,
     true},
};

TEST(SharpEdges, AreFoundBehindRoundOnes) {
    for (const RoundEdge& truth : kEdges)
        for (const double noise : {0.0, 0.03}) {
            SCOPED_TRACE(testing::Message() << truth.name << ", " << noise);
            // The fixed seed repeats the same noise in each run.
            std::mt19937 random(7);
            std::normal_distribution<double> off(0, 1);
            // The offset runs from -35 to 35 in steps of 0.5 across the edge.
            qxGeom::CompactMesh mesh = sheetMesh(truth.isClosed ? 700 : 400, 140, [&](double t, double v) {
                return truth.at(t, 70 * v - 35);
            });
            meshComputeNormals(mesh);
            for (size_t i = 0; i < mesh.vertices.size(); ++i) {
                const double by = noise * off(random);
                for (int k = 0; k < 3; ++k) mesh.vertices[i][k] += float(by * mesh.normals[i][k]);
            }
            // A ring has its first column of vertices again as column 700, and the noise moved the
            // two apart. Copying closes the seam, so it must come after the noise.
            if (truth.isClosed)
                for (int row = 0; row <= 140; ++row)
                    mesh.vertices[row * 701 + 700] = mesh.vertices[row * 701];
            // The tree is built once the vertices have their final places.
            const qx::BoxTree tree = meshOctree(mesh);
            // A guide that is a little off.
            std::vector<Point> near;
            for (int i = 0; i <= 40; ++i) {
                // On a ring, i = 40 returns to the first point and closes the guide. On open edges
                // it keeps 2 percent away from both ends.
                const double t = truth.isClosed ? i % 40 / 40. : 0.02 + 0.96 * i / 40;
                near.push_back(truth.at(t, 0.4 * std::sin(9 * t)));
            }
            MO_FitRecord how;
            how.mostSpans = 100;
            const auto guide = MO_fit_curve_geometry(near, how).curve;
            ASSERT_TRUE(guide);
            // The radius passed is constant: for the S it is 9 all along, while the true radius
            // grows from 3 to 6.
            const std::vector<EdgeSection> sections =
                MS_find_sharp_edge({mesh, tree}, qxGeom::MeshPlaces(mesh), *guide,
                                   [&](double) { return truth.radius(1) * 1.5; }, {});
            double squares = 0, worst = 0;
            int count = 0;
            for (const EdgeSection& section : sections) {
                if (!section.corner) continue;
                double t = 0, nearest = HUGE_VAL;
                for (int i = 0; i <= 2000; ++i)
                    if (const double away = distance(truth.edge(i / 2000.), *section.corner); away < nearest)
                        nearest = away, t = i / 2000.;
                const Vector way = truth.along(t), away = *section.corner - truth.edge(t);
                // The part along the edge is taken out, so the spacing of the 2001 samples hardly
                // matters and the distance across remains.
                const double its = (away - way * dot(away, way)).length();
                squares += its * its, worst = std::max(worst, its), ++count;
            }
            // Sections without a corner were skipped, so enough of them must remain for the errors
            // below to mean something.
            EXPECT_GT(count, 24);
            // With a noise of 0.03 the limits are 0.058 for the root mean square and 0.14 for the
            // worst corner.
            EXPECT_LT(std::sqrt(squares / count), 0.01 + 1.6 * noise);
            EXPECT_LT(worst, 0.02 + 4 * noise);
        }
}

TEST(SharpEdges, EndWhereTheMeshDoes) {
    for (const RoundEdge& truth : kEdges)
        for (const double margin : {0., 0.01, -0.005}) {  // from the mesh's border to the guide's ends
            if (truth.isClosed) continue;
            SCOPED_TRACE(testing::Message() << truth.name << ", " << margin);
            const qxGeom::CompactMesh mesh =
                sheetMesh(100, 140, [&](double t, double v) { return truth.at(t, 70 * v - 35); });
            const qx::BoxTree tree = meshOctree(mesh);
            std::vector<Point> middle;
            // A negative margin lets the guide run past the mesh, from t = -0.005 to 1.005.
            for (int i = 0; i <= 40; ++i)
                middle.push_back(truth.at(std::lerp(margin, 1 - margin, i / 40.), 0));
            MO_FitRecord how;
            how.mostSpans = 100;
            const auto guide = MO_fit_curve_geometry(middle, how).curve;
            ASSERT_TRUE(guide);
            const qxGeom::MeshPlaces places(mesh);
            const auto radius = [&](double) { return truth.radius(1) * 1.5; };
            // The guide is first led to the middle of the band, and the sharp edge is then
            // searched along that curve.
            const auto led = MS_middle_of_band({mesh, tree}, places, *guide, radius);
            ASSERT_TRUE(led);
            const std::vector<EdgeSection> sections =
                MS_find_sharp_edge({mesh, tree}, places, *led, radius, {});
            ASSERT_TRUE(sections.front().corner && sections.back().corner);
            // With a margin of 0.01 the guide for the arc begins about 2 inside the border, so a
            // corner within 0.3 of the true end shows that the edge was carried on beyond the
            // guide.
            EXPECT_LT(distance(*sections.front().corner, truth.edge(0)), 0.3);
            EXPECT_LT(distance(*sections.back().corner, truth.edge(1)), 0.3);
        }
}

}  // namespace
