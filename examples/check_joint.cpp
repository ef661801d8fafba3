// How do I check how well two surfaces meet? Along the edge of one, the closest places on the other tell the gap and the angle
// between the two. Here a door stands 0.02 cm proud of the wing, and turned by 1 degree.
#include <vorel/VoMeasure.h>
#include <vorel/VoSurface.h>
#include <vorel/VoUniverse.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "check.h"

constexpr double kDegree = std::numbers::pi / 180;

/// From x on, 50 cm long and 60 cm high, rising by a slope. u and v run from 0 to 1.
static void createPanel(VoSurface& panel, double x, double y, double slope) {
    const double knots[] = {0, 1}, end = y + 50 * slope;
    const double points[][4] = {{x, y, 0, 1}, {x, y, 60, 1}, {x + 50, end, 0, 1}, {x + 50, end, 60, 1}};
    check(panel.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, points), "panel");
}

struct Joint {
    double gap = 0, degrees = 0;
};

/// The largest deviations where the first surface ends in u, wherever the two stand.
static Joint measure(const VoSurface& first, const VoSurface& second) {
    constexpr int kPlaces = 50;
    Joint worst;
    for (int i = 0; i <= kPlaces; ++i) {
        double place[3], normalA[3], normalB[3], u, v;
        check(first.eval(1, 1. * i / kPlaces, true, place, nullptr, nullptr, normalA), "edge");
        const double gap = VoMeasure::minDist(&second, place, &u, &v, nullptr);
        check(second.eval(u, v, true, nullptr, nullptr, nullptr, normalB), "other side");
        const double cosine =
            std::abs(std::inner_product(normalA, normalA + 3, normalB, 0.));  // whichever way they face
        worst.gap = std::max(worst.gap, gap);
        worst.degrees = std::max(worst.degrees, std::acos(std::min(cosine, 1.)) / kDegree);
    }
    return worst;
}

int main() {
    check(VoUniverse::initialize(), "start");
    VoSurface wing, door, better;
    createPanel(wing, 0, 0, 0);
    createPanel(door, 50, 0.02, std::tan(kDegree));
    createPanel(better, 50, 0, 0);

    const Joint before = measure(wing, door), after = measure(wing, better);
    std::printf("as built: gap %.4f cm, angle %.4f degrees\n", before.gap, before.degrees);
    std::printf("mended:   gap %.4f cm, angle %.4f degrees\n", after.gap, after.degrees);

    // Surfaces that never come into the scene are the program's to delete.
    for (VoSurface* each : {&wing, &door, &better}) check(each->deleteObject(), "delete");
    return std::abs(before.gap - 0.02) < 1e-5 && std::abs(before.degrees - 1) < 1e-3 && after.gap < 1e-6 ? 0
                                                                                                         : 1;
}
