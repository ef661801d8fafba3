/*
 * Sweeps a circle of 64 corners along the guide and joins each one to the circle before it with a
 * belt of triangles. Circles lie at equal steps of the guide's parameter, and both ends stay open.
 */
#include "shapes/flanks/band_tube.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/finite.h"
#include "nurbs/records.h"
#include "shapes/curves/rail_frames.h"

qxGeom::CompactMesh MS_band_tube(const zq_spline& guide, const std::function<double(double)>& radiusAt) {
    constexpr int kCorners = 64;
    const RailFrames frames(guide);
    const double start = guide.start(), length = guide.end() - start, radius = radiusAt(start + length / 2);
    qxGeom::CompactMesh tube;
    // Put this way round, it stops NaN as well. The mesh is empty then.
    if (!(radius > 0)) return tube;
    // Steps of about a quarter of the middle radius: length 100 and radius 2 ask for 200.
    const int circles = qx::wholeWithin(4 * frames.length() / radius, 48, 2000);
    for (int i = 0; i <= circles; ++i) {
        const double t = start + length * i / circles, its = radiusAt(t);
        const RailFrame frame = frames.at(t);
        for (int k = 0; k < kCorners; ++k) {
            const double angle = 2 * std::numbers::pi * k / kCorners;
            const qxLinear::Point at =
                frame.origin + (frame.x * std::cos(angle) + frame.y * std::sin(angle)) * its;
            tube.vertices.push_back({float(at[0]), float(at[1]), float(at[2])});
        }
        if (i == 0) continue;
        const int32_t first = (i - 1) * kCorners;
        for (int32_t k = 0; k < kCorners; ++k) {
            // After corner 63 comes corner 0 of the same circle, which closes the belt.
            const int32_t a = first + k, b = first + (k + 1) % kCorners;
            tube.triangles.push_back({a, b, b + kCorners});
            tube.triangles.push_back({a, b + kCorners, a + kCorners});
        }
    }
    return tube;
}
