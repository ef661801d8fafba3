// How do I work on a scene that was modelled by hand? Its surfaces still follow their curves, whoever moves these: networks, fillets,
// flanges, and what else programs have no classes for yet. This one widens the wing of the car that demo/car_front.cpp models, and
// writes it for others.
//
//     edit_scene [car_front.wire]    (otherwise that of the current folder)
#include <vorel/VoMessage.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUndo.h>
#include <vorel/VoUniverse.h>

#include <memory>
#include <set>
#include <string>

#include "check.h"
#include "picture.h"

static std::unique_ptr<VoDagNode> find(const char* name) {
    const std::unique_ptr<VoDagNode> first(VoUniverse::firstDagNode());
    std::unique_ptr<VoDagNode> found(first ? first->searchAcross(name) : nullptr);
    if (!found) check(kNotFound, name);
    return found;
}

static double areaOf(const char* name) {
    double area = 0;
    const std::unique_ptr<VoSurface> surface(find(name)->asSurfaceNodePtr()->surface());
    check(surface->area(area, true, 0.001), "area");
    return area;
}

static std::set<std::string> made;
static void hear(int, VoDagNode* node) {
    made.insert(node->name());
}

int main(int argc, char** argv) {
    check(VoUniverse::initialize(), "start");
    check(VoUniverse::retrieve(argc > 1 ? argv[1] : "car_front.wire"), "read the scene");
    const double before = areaOf("Wing");

    check(VoMessage::addMessageHandler(kDagGeometryReplacedMessage, reinterpret_cast<void*>(hear)), "listen");
    {
        const VoUndoStep step("Widen the wing");
        check(find("wing#6")->setTranslation(0, 5, 0), "move one of its curves");
    }
    const double after = areaOf("Wing");
    std::printf("the wing grows from %.0f to %.0f cm2. Made anew:", before, after);
    for (const std::string& name : made) std::printf(" %s", name.c_str());
    std::printf("\n");
    VoUndo::undo();
    const bool isBack = areaOf("Wing") == before;
    VoUndo::redo();

    check(VoUniverse::store("edit_scene.igs", nullptr, false, false, kIgesFile), "write it for others");
    return writePicture(*meshOfScene(), "edit_scene.bmp", 1200, 700, {-0.65, 0.25}) && after > before + 30 &&
                   isBack && made.contains("Shoulder") && made.contains("flange_srf")
               ? 0
               : 1;
}
