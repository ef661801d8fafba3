// How do I model over a photo? It lies on a plane anywhere in the scene, and goes where the plane goes. This one is a side view of a car
// that is 4 m long; it stands on the ground, 1 m beside the car.
#include <vorel/VoCanvas.h>
#include <vorel/VoConstructionPlane.h>
#include <vorel/VoPixFile.h>
#include <vorel/VoPixel.h>
#include <vorel/VoSidCanvasExt.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <memory>
#include <vector>

#include "check.h"

constexpr int kWidth = 400, kHeight = 150;

static void takePhoto(const char* fileName) {
    VoPixFile photo;
    check(photo.openForWrite(fileName, kWidth, kHeight, 3, VoPixFile::kPng), "photo");
    const std::vector<VoPixel> row(kWidth, VoPixel{200, 210, 220, 255});
    for (int y = 0; y < kHeight; ++y) photo.write(row.data());
    check(photo.close(), "photo");
}

int main() {
    check(VoUniverse::initialize(), "start");
    takePhoto("side_view.png");

    // Ten pixels are a centimetre, unless the scale says otherwise.
    const double middle[] = {200, -100, 75}, scale[] = {10, 10};
    const double ahead[] = {1, 0, 0}, up[] = {0, 0, 1}, side[] = {0, -1, 0};
    const bool isThere = VoSidCanvasExt::create("side view", middle, scale, ahead, up, side, "side_view.png");
    check(isThere ? kSuccess : kFailure, "canvas");

    const std::unique_ptr<VoCanvas> canvas(VoUniverse::firstCanvas());
    const std::unique_ptr<VoConstructionPlane> plane(canvas->plane());
    check(plane->setOrigin(200, -150, 75), "move");  // out of the way

    const TiteratorSidCanvas shown;
    double place[3], halfLength = 0, halfHeight = 0;
    shown.getOrigin(place);
    shown.getScale(halfLength, halfHeight);
    std::printf("%g cm long, %g cm high, at y = %g\n", 2 * halfLength, 2 * halfHeight, place[1]);
    std::remove("side_view.png");  // the scene has a copy
    return std::abs(halfLength - 200) < 1e-9 && std::abs(halfHeight - 75) < 1e-9 && place[1] == -150 ? 0 : 1;
}
