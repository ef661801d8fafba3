// How do I cut a closed body in two, so that both parts are closed? A can that is too tall for a printer is cut by a plane that leans:
// every surface where the plane meets it, and the plane where it meets them.
#include <vorel/VoCurve.h>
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
#include <deque>
#include <list>
#include <memory>
#include <numbers>
#include <string>

#include "check.h"

using std::numbers::pi;

constexpr double kRadius = 4, kHeight = 30, kCut = 14, kSlope = 0.2;  // cm; it rises along x

int main() {
    check(VoUniverse::initialize(), "start");
    const double foot[] = {0, 0, 0}, up[] = {0, 0, 1};
    const double outline[][3] = {{0, 0, 0}, {kRadius, 0, 0}, {kRadius, 0, kHeight}, {0, 0, kHeight}};
    std::deque<VoSurfaceNode> sides(3);
    for (int i = 0; i < 3; ++i) {
        VoCurve line;
        VoSurface side;
        check(line.createLine(outline[i], outline[i + 1]), "line");
        check(side.createRevolvedSurface(foot, up, &line), "turn");
        check(sides[i].create(&side), "side");
        line.deleteObject();  // it never came into the scene
    }

    const double middle[] = {0, 0, kCut}, normal[] = {-kSlope, 0, 1};
    const double low[] = {-5, -5, kCut - 2}, high[] = {5, 5, kCut + 2};
    const std::unique_ptr<VoSurface> cut(VoSurfaceExt::createPlane(middle, normal, low, high));
    VoSurfaceNode cutNode;
    check(cutNode.create(cut.get()), "cut");

    std::list<VoDagNode*> halves[2];                // below and above
    std::deque<std::unique_ptr<VoDagNode>> copies;  // their wrappers
    // Keeps the region around a place, and puts the rest on a new node.
    const auto divide = [&](VoSurfaceNode& node, VoSurface& surface, double u, double v) {
        copies.emplace_back(node.copyObject());  // with the curve that was drawn on it
        const std::unique_ptr<VoSurface> rest(copies.back()->asSurfaceNodePtr()->surface());
        check(surface.trim(1, &u, &v), "part");
        check(rest->trim(1, &u, &v, false), "rest");
        return copies.back().get();
    };
    for (VoSurfaceNode& side : sides) {
        const std::unique_ptr<VoSurface> surface(side.surface());
        double d[4], place[3];
        check(VoSurfaceExt::domain(surface.get(), d), "domain");
        const double u = (d[0] + d[2]) / 2, v = 0.99 * d[1] + 0.01 * d[3];
        check(surface->eval(u, v, true, place, nullptr, nullptr, nullptr), "place");
        const bool isAbove = place[2] > kCut + kSlope * place[0];
        halves[isAbove].push_back(&side);
        // It doesn't meet every one.
        if (surface->intersect(cut.get()) == kSuccess)
            halves[!isAbove].push_back(divide(side, *surface, u, v));
    }
    // What lies inside the can closes both.
    double d[4];
    check(VoSurfaceExt::domain(cut.get(), d), "domain");
    const double u = (d[0] + d[2]) / 2, v = (d[1] + d[3]) / 2;
    check(cut->trim(1, &u, &v), "lid");
    halves[0].push_back(&cutNode);
    halves[1].push_back(copies.emplace_back(cutNode.copyObject()).get());

    bool isRight = true;
    for (const int i : {0, 1}) {
        std::list<VoDagNode*> shells;
        VoStitchExt::stitchDagList(halves[i], false, false, false, false, 1e-3, shells);
        if (shells.size() != 1) return 1;
        const std::unique_ptr<VoDagNode> node(shells.front());
        const std::unique_ptr<VoShell> shell(node->asShellNodePtr()->shell());
        const std::string name = i ? "upper_half.stl" : "lower_half.stl";
        check(VoStlExt::store(name.c_str(), node.get(), 0.005, false, 10), "STL");

        double area;
        check(shell->area(area, true, 1e-3), "area");
        const double tall = i ? kHeight - kCut : kCut;
        const double expected =
            pi * kRadius * kRadius * (1 + std::hypot(1, kSlope)) + 2 * pi * kRadius * tall;
        std::printf("%s: %.2f cm2, %s\n", name.c_str(), area,
                    VoShellExt::isClosed(shell.get()) ? "closed" : "open");
        isRight = isRight && VoShellExt::isClosed(shell.get()) && std::abs(area - expected) < 0.01;
    }
    return isRight ? 0 : 1;
}
