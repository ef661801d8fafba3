// How do I find gaps in a model, and how far apart two shapes are? Two plates should meet and miss each other by a twentieth of a
// millimetre. The check finds that, and writes a report.
#include <vorel/VoEvaluate.h>
#include <vorel/VoMeasure.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <cmath>

#include "check.h"

void addPlate(VoSurface& plate, double x) {
    const double knots[] = {0, 1};
    const double corners[][4] = {{x, 0, 0, 1}, {x, 10, 0, 1}, {x + 10, 0, 0, 1}, {x + 10, 10, 0, 1}};
    check(plate.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, corners), "plate");
    VoSurfaceNode node;
    check(node.create(&plate), "node");
}

int main() {
    check(VoUniverse::initialize(), "start");
    VoSurface left, right;
    addPlate(left, 0);
    addPlate(right, 10.005);

    const double gap =
        VoMeasure::minDist(&left, &right, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0);
    std::printf("%.3f mm apart\n", 10 * gap);

    VoEvaluate gaps;
    gaps.wantG0Check(true, 0.01);  // in millimetres
    if (gaps.runEvaluation() != 0) return 1;
    const bool isFound = gaps.examineResults() == 1;
    gaps.displayResults();
    gaps.writeResultsToFile("check_model.txt");
    return isFound && std::abs(gap - 0.005) < 1e-6 ? 0 : 1;
}
