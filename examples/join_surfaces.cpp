// How do I make two surfaces run on into each other? Move the rows of control points beside the edge: the first row makes them meet,
// the second lets them run on without a kink, and the third with the same curvature. Here a door leaves a gap and a kink to the wing.
#include <vorel/VoEvaluate.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <algorithm>

#include "check.h"

constexpr int kRows = 6, kColumns = 4;
using Points = double[kRows][kColumns][4];  // rows lie one behind the other along u: x, y, z and weight

/// From x on, 50 cm long and 60 cm high, bulging by so much. One span each way, so that u and v run from 0 to 1.
static void addPanel(VoSurface& panel, double x, double y, double bulge) {
    Points points;
    for (int i = 0; i < kRows; ++i)
        for (int j = 0; j < kColumns; ++j) {
            const double along = i / (kRows - 1.), up = j / (kColumns - 1.);
            const double height = y + bulge * along * (1 - along) + 8 * up * (1 - up);
            const double point[] = {x + 50 * along, height, 60 * up, 1};
            std::copy_n(point, 4, points[i][j]);
        }
    const double knots[] = {0, 1};
    check(panel.create(kRows - 1, kColumns - 1, kOpen, kOpen, 2, 2, knots, knots, kRows, kColumns, points[0]),
          "panel");
    check(VoSurfaceNode().create(&panel), "node");
}

/// Lets the second begin as the first one ends in u. Both have the same degree and as many columns, and are about as long; where one is
/// `k` times as long as the other, its steps are multiplied by k, and their change by k * k.
static void join(const VoSurface& first, VoSurface& second) {
    Points a, b;
    check(first.CVsUnaffectedPositionInclMultiples(a[0]), "points of the first");
    check(second.CVsUnaffectedPositionInclMultiples(b[0]), "points of the second");
    for (int j = 0; j < kColumns; ++j)
        for (int c = 0; c < 3; ++c) {
            const double end = a[kRows - 1][j][c], before = a[kRows - 2][j][c], third = a[kRows - 3][j][c];
            const double step = end - before, change = step - (before - third);
            b[0][j][c] = end;
            b[1][j][c] = end + step;
            b[2][j][c] = end + 2 * step + change;
        }
    check(second.setCVsUnaffectedPositionInclMultiples(b[0]), "move the rows");
}

/// A gap in millimetres, an angle in degrees, and a share of the curvature
static bool isSmooth() {
    VoEvaluate joints;
    joints.wantG0Check(true, 0.01);
    joints.wantG1Check(true, 0.05);
    joints.wantG2Check(true, 0.01);
    return joints.runEvaluation() == 0 && joints.examineResults() == 0;
}

int main() {
    check(VoUniverse::initialize(), "start");
    VoSurface wing, door;
    addPanel(wing, 0, 0, 12);
    addPanel(door, 50, 0.015, 7);

    const bool wasSmooth = isSmooth();
    join(wing, door);
    const bool isNow = isSmooth();
    std::printf("%s before, %s now\n", wasSmooth ? "smooth" : "not smooth", isNow ? "smooth" : "not smooth");
    return !wasSmooth && isNow ? 0 : 1;
}
