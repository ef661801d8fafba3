// How do I see whether a joint is smooth? By the lines that lamps draw on it. Two bonnets run from a flat half into a round one: one
// leaps to its full curvature where the halves meet, and its lines have a kink there. On the other it grows from 0.
#include <vorel/VoSurface.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <cstdio>

#include "check.h"
#include "picture.h"

/// 100 cm wide, along x from 0 to 50 cm, at this height where v is 0, 1/3, 2/3 and 1.
static void createHalf(VoSurface& half, double x, const double (&heights)[4]) {
    const double knots[] = {0, 1};
    double points[8][4];
    for (int i = 0; i < 8; ++i) {
        const double place[] = {x + 50. * (i % 4) / 3, 100. * (i / 4), heights[i % 4], 1};
        std::copy_n(place, 4, points[i]);
    }
    check(half.create(1, 3, kOpen, kOpen, 2, 2, knots, knots, 2, 4, points), "half");
}

/// Draws both halves, and tells by how many degrees the lines turn in the middle of their joint.
static double kinkOf(VoSurface (&halves)[2], const char* fileName) {
    const View view{0.5, 0.8, true};
    SurfaceNet net;
    double ways[2][2];
    for (int k = 0; k < 2; ++k) {
        const auto at = [&](double u, double v, double* point, double* normal) {
            check(halves[k].eval(u, v, false, point, nullptr, nullptr, normal), "place");
        };
        net.add(at);
        const auto lamp = [&](double u, double v) {
            double point[3], normal[3];
            at(u, v, point, normal);
            return lampSeen(point, normal, view, 100);
        };
        const double step = k == 0 ? -1e-4 : 1e-4, here = lamp(0.5, 1 - k);
        ways[k][0] = (lamp(0.5, 1 - k + step) - here) / (50 * step);
        ways[k][1] = (lamp(0.5 + 1e-4, 1 - k) - here) / (100 * 1e-4);
    }
    if (!writePicture(net, fileName, 1200, 900, view)) check(kFailure, "picture");
    const double turn = std::atan2(ways[0][0] * ways[1][1] - ways[0][1] * ways[1][0],
                                   ways[0][0] * ways[1][0] + ways[0][1] * ways[1][1]);
    return std::abs(turn) * 180 / std::numbers::pi;
}

int main() {
    check(VoUniverse::initialize(), "start");
    VoSurface leaps[2], grows[2];
    for (VoSurface* halves : {leaps, grows}) createHalf(halves[0], 0, {0, 0, 0, 0});
    createHalf(leaps[1], 50, {0, 0, -2, -6});
    createHalf(grows[1], 50, {0, 0, 0, -6});

    const double leap = kinkOf(leaps, "curvature_leaps.bmp"), growth = kinkOf(grows, "curvature_grows.bmp");
    std::printf("lines turn by %.1f degrees where curvature leaps, by %.1f where it grows\n", leap, growth);
    for (VoSurface* halves : {leaps, grows})
        for (int k = 0; k < 2; ++k) check(halves[k].deleteObject(), "delete");
    return leap > 10 && growth < 0.1 ? 0 : 1;
}
