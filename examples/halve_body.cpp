// How do I cut a closed body in two, so that both parts are closed? A ball is cut where a plane meets it, and the plane where it meets the
// ball. Of a body with more surfaces, each that meets the plane is cut like that: VoSurface::intersect answers kFailure for the others.
#include <vorel/VoShell.h>
#include <vorel/VoShellExt.h>
#include <vorel/VoShellNode.h>
#include <vorel/VoStitchExt.h>
#include <vorel/VoStlExt.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <list>
#include <memory>
#include <numbers>

#include "check.h"

constexpr double kRadius = 10, kCut = 4;  // cm: the plane lies so high above the middle

/// Makes one closed body of the two surfaces, writes it for a printer, and answers its area.
static double finish(VoDagNode* shell, VoDagNode* lid, const char* fileName) {
    std::list<VoDagNode*> bodies;
    VoStitchExt::stitchDagList({shell, lid}, false, false, false, false, 1e-3, bodies);
    const std::unique_ptr<VoDagNode> node(bodies.front());
    const std::unique_ptr<VoShell> body(node->asShellNodePtr()->shell());
    check(VoStlExt::store(fileName, node.get(), 0.005, false, 10), "STL");
    double area;
    check(body->area(area, true, 1e-3), "area");
    const bool isClosed = VoShellExt::isClosed(body.get());
    std::printf("%s: %.2f cm2, %s\n", fileName, area, isClosed ? "closed" : "open");
    return isClosed ? area : 0;
}

int main() {
    check(VoUniverse::initialize(), "start");
    const double centre[] = {0, 0, 0}, place[] = {0, 0, kCut}, up[] = {0, 0, 1};
    const double low[] = {-12, -12, kCut}, high[] = {12, 12, kCut};
    VoSurface ball;
    VoSurfaceNode ballNode, lidNode;
    check(ball.createSphere(centre, kRadius), "ball");
    check(ballNode.create(&ball), "ball node");
    const std::unique_ptr<VoSurface> lid(VoSurfaceExt::createPlane(place, up, low, high));
    check(lidNode.create(lid.get()), "lid node");

    check(ball.intersect(lid.get()), "draw the cut on both");
    const std::unique_ptr<VoDagNode> topNode(ballNode.copyObject());
    const std::unique_ptr<VoSurface> top(topNode->asSurfaceNodePtr()->surface());
    double d[4];  // v runs from the lower pole to the upper one
    check(VoSurfaceExt::domain(&ball, d), "domain");
    const double u = (d[0] + d[2]) / 2, v = 0.9 * d[1] + 0.1 * d[3];
    check(ball.trim(1, &u, &v), "keep the lower part");
    check(top->trim(1, &u, &v, false), "keep all but that");
    check(VoSurfaceExt::domain(lid.get(), d), "domain");
    const double middle[] = {(d[0] + d[2]) / 2, (d[1] + d[3]) / 2};
    check(lid->trim(1, &middle[0], &middle[1]), "keep what lies in the ball");
    const std::unique_ptr<VoDagNode> secondLid(lidNode.copyObject());

    const double lower = finish(&ballNode, &lidNode, "lower_part.stl");
    const double upper = finish(topNode.get(), secondLid.get(), "upper_part.stl");
    using std::numbers::pi;
    const double cut = pi * (kRadius * kRadius - kCut * kCut), belt = 2 * pi * kRadius;
    return std::abs(lower - cut - belt * (kRadius + kCut)) < 0.01 &&
                   std::abs(upper - cut - belt * (kRadius - kCut)) < 0.01
               ? 0
               : 1;
}
