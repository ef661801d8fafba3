// How do I cut a hole that follows its outline? Project the outline and trim by a point in the hole: when the outline moves, the
// hole goes with it. Here a badge on a bonnet.
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUndo.h>
#include <vorel/VoUniverse.h>

#include <cmath>

#include "check.h"
#include "picture.h"

static double areaOf(const VoSurface& surface) {
    double area = 0;
    check(surface.area(area, true, 0.001), "area");
    return area;
}

int main() {
    check(VoUniverse::initialize(), "start");

    // A bonnet, 100 by 80 cm, and a ring of radius 5 above its middle
    double points[16][4];
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) {
            double* point = points[4 * i + j];
            point[0] = 100 * i / 3.0, point[1] = 80 * j / 3.0, point[3] = 1;
            point[2] = (i % 3 ? 10 : 0) + (j % 3 ? 6 : 0);
        }
    const double knots[] = {0, 1};
    VoSurface bonnet;
    VoSurfaceNode bonnetNode;
    check(bonnet.create(3, 3, kOpen, kOpen, 2, 2, knots, knots, 4, 4, points), "bonnet");
    check(bonnetNode.create(&bonnet), "bonnet's node");
    const double whole = areaOf(bonnet);

    const double centre[] = {50, 40, 50}, up[] = {0, 0, 1}, side[] = {55, 40, 50};
    VoCurve badge;
    VoCurveNode badgeNode;
    check(badge.createArc(centre, up, side, 5, 0, 2 * M_PI, 3, true), "badge");
    check(badgeNode.create(&badge), "badge's node");

    const double u = 0.5, v = 0.5;  // in the hole
    check(bonnet.project(&badgeNode, up, true), "project");
    check(bonnet.trim(1, &u, &v, false), "cut");
    const double hole = whole - areaOf(bonnet);

    {
        const VoUndoStep step("Move the badge");
        check(badgeNode.setTranslation(25, 0, 0), "move");
    }
    const bool follows = bonnet.isPointActive(0.5, 0.5) && !bonnet.isPointActive(0.75, 0.5);
    VoUndo::undo();
    const bool isBack = !bonnet.isPointActive(0.5, 0.5) && bonnet.isPointActive(0.75, 0.5);
    std::printf("the hole takes %.1f cm2, %s the badge, and %s\n", hole, follows ? "follows" : "leaves",
                isBack ? "comes back with it" : "stays there");
    return writePicture(*meshOfScene(), "follow_hole.bmp") && std::abs(hole - 78.6) < 0.1 && follows && isBack
               ? 0
               : 1;
}
