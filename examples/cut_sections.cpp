// How do I cut a shape into sections, and hand them on? A ball of 50 cm is cut every 10 cm. The sections go to a layer of their own, and
// they alone into an IGES file.
#include <vorel/VoCurve.h>
#include <vorel/VoCurveExt.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoIntersect.h>
#include <vorel/VoLayer.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>

#include "check.h"

int main() {
    check(VoUniverse::initialize(), "start");
    const double centre[] = {0, 0, 0}, across[] = {1, 0, 0};
    VoSurface ball;
    VoSurfaceNode ballNode;
    check(ball.createSphere(centre, 50), "ball");
    check(ballNode.create(&ball), "node");

    VoLayer layer;
    check(layer.create("sections"), "layer");  // new objects go there from now on
    double worst = 0;
    for (int x = -40; x <= 40; x += 10) {
        const double place[] = {1. * x, 0, 0};
        VoIntersectSurfSurfInfo found;
        check(VoIntersect::intersect(&ball, place, across, found), "section");
        double whole = 0;
        for (int i = 0; i < found.numberIsectCurves; ++i) {
            const std::unique_ptr<VoCurve> piece(found.isectCurves[i]);
            // A tenth of a millimetre is enough here, and takes twenty vertices in place of a thousand.
            check(VoCurveExt::curvatureRebuild(piece.get(), 3, 0, 0.01, 0, 0), "rebuild");
            VoCurveNode node;
            check(node.create(piece.get()), "section node");
            check(node.pick(), "pick");
            double length = 0;
            check(piece->length(length, true, 1e-4), "length");
            whole += length;
        }
        delete[] found.isectCurves;
        std::printf("x = %3d: %6.2f cm round\n", x, whole);
        worst = std::max(worst, std::abs(whole - 2 * std::numbers::pi * std::sqrt(50. * 50 - x * x)));
    }
    check(VoUniverse::storeActive("cut_sections.igs", kIgesFile), "store what is picked");
    return worst < 0.02 ? 0 : 1;
}
