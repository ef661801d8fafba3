// Curves that lie on round surfaces, over joints and poles: all of them is told as one with the surface, and nothing twice.
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "nurbs/curves/measure.h"
#include "nurbs/meeting/intersect.h"
#include "rounds.h"
#include "shapes.h"

namespace {

// Builds a surface and a curve lying on it whose common length is known from a formula, intersects
// the two and adds up the lengths of the hits. make() draws one of six cases from an engine seeded
// with the round, so a round repeats its case. The test then wants nothing but overlaps, in order
// along the curve, that sum up to the known length. Several pieces are as good as one.
constexpr double kTolerance = 1e-5;

struct Case {
    const char* name;
    Surface surface;
    Spline curve;
    double overlap;
};

Spline turned(Spline s, const std::array<double, 3>& axis, double angle) {
    const double origin[3] = {};
    zq_rotate(s.get(), origin, axis.data(), angle);
    return s;
}
Spline moved(Spline s, double x, double y, double z) {
    const double by[3] = {x, y, z};
    zq_translate(s.get(), by);
    return s;
}

Case make(std::mt19937& engine) {
    const auto real = [&](double from, double to) {
        return std::uniform_real_distribution<double>(from, to)(engine);
    };
    const double r = real(0.5, 3), joint = real(-M_PI, M_PI), height = real(-0.9, 0.9);
    // Radius of a ball's section at r * height: for a height of 0.6 it is 0.8 r. The ring uses it
    // too, added to the 2 r of its centre line.
    const double low = r * std::sqrt(1 - height * height);
    switch (std::uniform_int_distribution<int>(0, 5)(engine)) {
        case 0:
            return {"a great circle on a ball", makeSphere(r),
                    turned(makeCircle(r), {real(-1, 1), real(-1, 1), real(-1, 1)}, joint), 2 * M_PI * r};
        case 1:
            return {"a circle along a ball's joint", makeSphere(r),
                    turned(turned(makeCircle(r), {0, 0, 1}, joint), {1, 0, 0}, M_PI / 2), 2 * M_PI * r};
        case 2:
            return {"a circle round a ball", makeSphere(r),
                    moved(turned(makeCircle(low), {0, 0, 1}, joint), 0, 0, r * height), 2 * M_PI * low};
        case 3:
            return {"a circle round a ring", makeTorus(2 * r, r),
                    moved(turned(makeCircle(2 * r + low), {0, 0, 1}, joint), 0, 0, r * height),
                    2 * M_PI * (2 * r + low)};
        // The slant's sine must be the tube's radius over the ring's, r / 2r, which is 30 degrees.
        case 4:
            // Of Villarceau: it winds round the ring both ways.
            return {"a slanting circle on a ring", makeTorus(2 * r, r),
                    moved(turned(turned(makeCircle(2 * r), {0, 0, 1}, joint), {1, 0, 0}, M_PI / 6), r, 0, 0),
                    4 * M_PI * r};
        // The line follows the cone from (r, 0) to the tip at height 2, and its ends stick out on
        // both sides, so only hypot(r, 2) counts.
        default:
            return {"a line along a cone and past its tip",
                    revolve({{{r, 0, 1}, {0.5 * r, 1, 1}, {0, 2, 1}}, ZQ_FORM_OPEN}),
                    turned(makeLine({1.5 * r, 0, -1}, {-r, 0, 4}), {0, 0, 1}, joint), std::hypot(r, 2)};
    }
}

TEST(CurvesOnSurfaces, AreToldWhole) {
    int wrong = 0;
    std::ostringstream failures;
    for (int round = 0; round < rounds(600); ++round) {
        std::mt19937 engine(round);
        Case c = make(engine);
        // The curve takes over the spline, so c.curve is empty from here on.
        const Curve curve(zq_crv_bs(c.curve.release()));
        const auto header = zq_bld_csxh_eps(curve.get(), c.surface.get(), kTolerance);
        const int status = zq_x_crv_srf_eps(header.get());
        double overlap = 0, last = -1;
        bool isRight = status == 0;
        std::ostringstream out;
        for (const zq_csxd& hit : header->hits) {
            const double length = zq_len_seg_Rom(curve->first, hit.t, hit.end, 1e-9);
            // Starting before the last end would tell a stretch twice.
            isRight = isRight && hit.overlap && length > kTolerance && hit.t >= last;
            overlap += length, last = hit.end;
            out << "\n    " << hit.t << (hit.overlap ? " overlap to " : " place ") << hit.end;
        }
        // The sum shows gaps that the checks on single hits can't.
        if (isRight && std::abs(overlap - c.overlap) < 1e-3 * c.overlap) continue;
        if (wrong++ < 10)
            failures << "\n  " << c.name << ", round " << round << ", status " << status << ": " << overlap
                     << " for " << c.overlap << out.str();
    }
    EXPECT_EQ(wrong, 0) << failures.str();
}

}  // namespace
