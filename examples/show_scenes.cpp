// How do I show another scene in mine, without taking it in? A wheel is modelled in a scene of its own. The car shows it, moved and
// coloured, and still does when it is read again.
#include <vorel/VoReferenceFile.h>
#include <vorel/VoReferenceFileSet.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <cstdio>
#include <memory>

#include "check.h"

int main() {
    check(VoUniverse::initialize(), "start");
    const double from[] = {0, -10, 0}, to[] = {0, 10, 0};
    VoSurface tyre;
    VoSurfaceNode node;
    check(tyre.createCylinder(from, to, 32), "tyre");
    check(node.create(&tyre), "node");
    check(VoUniverse::store("show_scenes_wheel.wire"), "store the wheel");
    check(VoUniverse::deleteAll(), "an empty scene");

    const std::unique_ptr<VoReferenceFile> wheel(VoUniverse::importReferenceFile("show_scenes_wheel.wire"));
    if (!wheel) return 1;
    unsigned char black[] = {20, 20, 20, 255};
    check(wheel->setTranslation(140, 75, 32), "place");
    check(wheel->setColour(black), "colour");
    check(VoUniverse::store("show_scenes_car.wire"), "store the car");
    check(VoUniverse::deleteAll(), "an empty scene");

    check(VoUniverse::retrieve("show_scenes_car.wire"), "read the car");
    const std::unique_ptr<VoReferenceFileSet> shown(VoUniverse::firstReferenceFileSet());
    const std::unique_ptr<VoReferenceFile> again(shown ? shown->firstReferenceFile() : nullptr);
    if (!again) return 1;
    double x, y, z;
    check(again->translation(x, y, z), "translation");
    std::printf("%s stands at %g %g %g\n", again->name(), x, y, z);
    return x == 140 && y == 75 && z == 32 && again->hasColour() ? 0 : 1;
}
