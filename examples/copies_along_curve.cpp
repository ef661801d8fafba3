// How do I draw a curve through points, and place copies along it? The slats of a car's grille stand on a curve, as far apart as they
// come, each turned as the curve runs there, and a second curve cuts them all from the front.
#include <vorel/VoBlendCurve.h>
#include <vorel/VoCurve.h>
#include <vorel/VoCurveNode.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUndo.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <memory>
#include <numbers>

#include "check.h"
#include "picture.h"

/// It stays in the scene, and can be bent there by its points.
template <int count>
static std::unique_ptr<VoCurveNode> curveThrough(const double (&points)[count][3]) {
    VoBlendCurve curve;
    check(curve.create(3, VoBlendCurve::kByDistance, count, points), "curve through points");
    return std::unique_ptr<VoCurveNode>(curve.curveNode());
}

int main() {
    check(VoUniverse::initialize(), "start");
    const auto sill = curveThrough({{0, 0, 0}, {20, -6, 0}, {45, -8, 0}, {70, -6, 0}, {90, 0, 0}});
    const auto brow = curveThrough({{-5, 0, 14}, {45, 0, 22}, {95, 0, 14}});

    // One slat, 3 cm deep and taller than needed
    VoCurve upright;
    const double from[] = {0, 0, 0}, to[] = {0, 0, 25}, inwards[] = {0, 1, 0};
    check(upright.createLine(from, to), "line");
    VoSurface slat;
    check(slat.createLinearExtrusionSurface(inwards, 3, &upright), "slat");
    upright.deleteObject();  // it never came into the scene
    VoSurfaceNode pattern;
    check(pattern.create(&slat), "node");
    check(pattern.setName("slat"), "name");

    constexpr int kCount = 12;
    const std::unique_ptr<VoCurve> way(sill->curve());
    double length = 0, whole = 0;
    check(way->length(length, true, 1e-4), "length");
    const VoUndoStep step("Place slats");  // all of them go with one undo
    for (int i = 0; i < kCount; ++i) {
        double place[3], along[3], t;
        check(way->eval(length * (i + 0.5) / kCount, place, t, true, 1e-4), "place");
        check(way->eval(t, true, place, along), "direction");
        const std::unique_ptr<VoDagNode> node(pattern.copyObject());
        check(node->setRotation(0, 0, std::atan2(along[1], along[0]) * 180 / std::numbers::pi), "turn");
        check(node->setTranslation(place[0], place[1], place[2]), "move");

        const std::unique_ptr<VoSurface> surface(node->asSurfaceNodePtr()->surface());
        double domain[4], area;
        check(VoSurfaceExt::domain(surface.get(), domain), "domain");
        check(surface->project(brow.get(), inwards), "cut");
        // u runs up here: what lies at its start stays.
        const double u = 0.9 * domain[0] + 0.1 * domain[2], v = (domain[1] + domain[3]) / 2;
        check(surface->trim(1, &u, &v), "trim");
        check(surface->area(area, true, 1e-3), "area");
        std::printf("%s: %.2f cm2\n", node->name(), area);
        whole += area;
    }
    check(pattern.deleteObject(), "pattern");
    std::printf("all: %.2f cm2\n", whole);
    return writePicture(*meshOfScene(), "copies_along_curve.bmp") && std::abs(whole - 714.9) < 0.1 ? 0 : 1;
}
