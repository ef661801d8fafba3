// How do I turn a whole model, history and all? All that lies in the scene goes into one group. What follows other things goes on
// following: the car that demo/car_front.cpp models has the same surfaces wherever it stands.
//
//     turntable [car_front.wire]    (otherwise that of the current folder)
#include <vorel/VoFace.h>
#include <vorel/VoFaceNode.h>
#include <vorel/VoGroupNode.h>
#include <vorel/VoLayer.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <chrono>
#include <cmath>
#include <memory>
#include <numbers>
#include <string>
#include <vector>

#include "check.h"
#include "picture.h"

/// Of all surfaces, as far as they are shown.
static double areaFrom(std::unique_ptr<VoDagNode> node) {
    double whole = 0;
    for (; node; node.reset(node->nextNode())) {
        if (const VoGroupNode* group = node->asGroupNodePtr())
            whole += areaFrom(std::unique_ptr<VoDagNode>(group->childNode()));
        double area = 0;
        if (const VoSurfaceNode* surface = node->asSurfaceNodePtr())
            check(std::unique_ptr<VoSurface>(surface->surface())->area(area, true, 0.001), "area");
        whole += area;
    }
    return whole;
}
static double areaOfScene() {
    return areaFrom(std::unique_ptr<VoDagNode>(VoUniverse::firstDagNode()));
}

/// The plane of a symmetric layer stays where it is in the world, so whoever turns what lies there turns it, too.
struct Mirror {
    std::unique_ptr<VoLayer> layer;
    double normal[3] = {};

    void turn(double angle) const {
        const double cosine = std::cos(angle), sine = std::sin(angle);
        check(layer->setSymmetricNormal(cosine * normal[0] - sine * normal[1],
                                        sine * normal[0] + cosine * normal[1], normal[2]),
              "turn the mirror");
    }
};
static std::vector<Mirror> mirrors() {
    std::vector<Mirror> all;
    for (std::unique_ptr<VoLayer> layer(VoUniverse::firstLayer()); layer;) {
        std::unique_ptr<VoLayer> next(VoUniverse::nextLayer(layer.get()));
        if (layer->isSymmetric()) {
            Mirror& mirror = all.emplace_back(std::move(layer));
            check(mirror.layer->symmetricNormal(mirror.normal[0], mirror.normal[1], mirror.normal[2]),
                  "mirror");
        }
        layer = std::move(next);
    }
    return all;
}

int main(int argc, char** argv) {
    check(VoUniverse::initialize(), "start");
    check(VoUniverse::retrieve(argc > 1 ? argv[1] : "car_front.wire"), "read the scene");

    std::vector<std::unique_ptr<VoDagNode>> all;
    for (std::unique_ptr<VoDagNode> node(VoUniverse::firstDagNode()); node;) {
        std::unique_ptr<VoDagNode> next(node->nextNode());
        all.push_back(std::move(node));
        node = std::move(next);
    }
    VoGroupNode table;
    check(table.create(), "group");
    for (const auto& node : all) check(table.addChildNode(node.get()), "onto the table");

    const std::vector<Mirror> sides = mirrors();
    const double before = areaOfScene();
    double worst = 0;
    std::chrono::duration<double, std::milli> took{};
    constexpr int kSteps = 12;
    for (int i = 1; i <= kSteps; ++i) {
        const auto start = std::chrono::steady_clock::now();
        VoUniverse::doUpdates(false);
        check(table.setRotation(0, 0, 360. * i / kSteps), "turn");
        for (const Mirror& side : sides) side.turn(2 * std::numbers::pi * i / kSteps);
        VoUniverse::doUpdates(true);
        took += std::chrono::steady_clock::now() - start;
        worst = std::max(worst, std::abs(areaOfScene() / before - 1));
        if (i % 3 != 0) continue;
        const std::string picture = "turntable_" + std::to_string(i / 3) + ".bmp";
        const std::unique_ptr<VoMesh> mesh = meshOfScene();
        if (!writePicture(*mesh, picture.c_str(), 800, 500)) return 1;
        check(mesh->deleteObject(), "delete the mesh");
    }
    std::printf("%d steps of %.1f ms; areas differ by %.4f %% at most\n", kSteps, took.count() / kSteps,
                100 * worst);
    return worst < 1e-3 ? 0 : 1;
}
