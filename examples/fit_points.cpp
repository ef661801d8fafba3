// How do I fit a surface through measured points? A scanned panel, 100 by 60 cm, becomes one smooth surface with few control
// vertices, and the program tells how far from it the points lie. They stand in rows; fit_scan.cpp has points in no order.
#include <vorel/VoMeasure.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "check.h"
#include "picture.h"

constexpr int kAlong = 41, kAcross = 25;

/// A gentle dome, and the scanner is wrong by up to 0.005 cm. The last number is the weight.
static void measure(int i, int j, double point[4]) {
    const double x = 2.5 * i, y = 2.5 * j;
    point[0] = x;
    point[1] = y;
    point[2] = 8 * std::sin(x / 40) * std::cos((y - 30) / 50) + 0.005 * std::sin(91. * i + 57. * j);
    point[3] = 1;
}

int main() {
    check(VoUniverse::initialize(), "start");

    // First a surface of degree 1, which has every point as a corner. In arrays v runs faster.
    double points[kAlong * kAcross][4], u[kAlong], v[kAcross];
    for (int i = 0; i < kAlong; ++i)
        for (int j = 0; j < kAcross; ++j) measure(i, j, points[i * kAcross + j]);
    for (int i = 0; i < kAlong; ++i) u[i] = i;
    for (int j = 0; j < kAcross; ++j) v[j] = j;
    VoSurface panel;
    check(panel.create(1, 1, kOpen, kOpen, kAlong, kAcross, u, v, kAlong, kAcross, points), "corners");

    // Then the nearest smooth one: cubic, with 4 by 3 spans. Fewer spans are smoother, more follow the points closer.
    check(VoSurfaceExt::rebuildNonRational(&panel, 3, 3, 0.02, 4, 3), "fit");

    double largest = 0, squares = 0;
    for (const double* point : points) {
        const double distance = VoMeasure::minDist(&panel, point, nullptr, nullptr, nullptr);
        largest = std::max(largest, distance);
        squares += distance * distance;
    }
    std::printf("%d points, %d by %d control vertices\n", kAlong * kAcross, panel.uNumberOfCVs(),
                panel.vNumberOfCVs());
    std::printf("off by %.4f cm on the average, %.4f cm at most\n", std::sqrt(squares / (kAlong * kAcross)),
                largest);

    VoSurfaceNode node;
    check(node.create(&panel), "node");
    return writePicture(*meshOfScene(), "fit_points.bmp") && largest < 0.02 ? 0 : 1;
}
