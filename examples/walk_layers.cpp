// How do I walk the scene, and find what lies on a layer? Nodes hang in groups, and each names its layer, wherever it hangs.
#include <vorel/VoGroupNode.h>
#include <vorel/VoLayer.h>
#include <vorel/VoMessage.h>
#include <vorel/VoUniverse.h>
#include <vorel/product.h>

#include <map>
#include <memory>
#include <string>

#include "check.h"

using Counts = std::map<std::string, int>;

/// A node, those behind it, and all that lies in them. Every wrapper that an operation answers is the program's to delete, and
/// deleting it leaves the node alone: unique_ptr does it.
static void walk(std::unique_ptr<VoDagNode> node, int depth, Counts& counts) {
    for (; node; node.reset(node->nextNode())) {
        const std::unique_ptr<VoLayer> layer(node->layer());
        double x, y, z;
        check(node->translation(x, y, z), "place");
        std::printf("%*s%s at %g %g %g, on %s%s\n", 2 * depth, "", node->name(), x, y, z, layer->name(),
                    layer->invisible() ? " (hidden)" : "");
        ++counts[layer->name()];
        // The same wrapper as another class, not a new one
        if (VoGroupNode* group = node->asGroupNodePtr())
            walk(std::unique_ptr<VoDagNode>(group->childNode()), depth + 1, counts);
    }
}

static void hear(int, VoDagNode* node) {
    std::printf("%s is gone\n", node->name());
}

int main() {
    check(VoUniverse::initialize(), "start");
    std::printf("%s %s\n", product_name, version_str);

    VoGroupNode car, wheel;
    check(car.create(), "car");
    check(wheel.create(), "wheel");
    car.setName("car");
    wheel.setName("wheel");
    check(car.addChildNode(&wheel), "hang the wheel into the car");

    // Three more wheels, each 80 cm behind the last. The answer is the last one: it goes to a layer of its own.
    VoDagNode::VoCopyOptions options;
    options.setNumCopies(3);
    options.setTranslation(80, 0, 0);
    const std::unique_ptr<VoDagNode> spare(wheel.copyObject(&options));
    VoLayer layer;
    check(layer.create("spare parts"), "layer");
    check(spare->setLayer(&layer), "move to the layer");
    check(layer.setInvisible(true), "hide the layer");

    Counts counts;
    walk(std::unique_ptr<VoDagNode>(VoUniverse::firstDagNode()), 0, counts);
    for (const auto& [name, count] : counts) std::printf("%d on %s\n", count, name.c_str());

    // Another stage is another scene: the wrappers wait until theirs is back.
    const char* name = nullptr;
    const std::string first = VoUniverse::currentStage();
    check(VoUniverse::createNewStage("empty", name), "stage");
    std::printf("in %s, the car is %s\n", name, VoIsValid(&car) ? "there" : "not there");
    check(VoUniverse::setCurrentStage(first.c_str()), "go back");

    // What lies in the car goes with it, and all wrappers know.
    check(VoMessage::addMessageHandler(kDagDeletedMessage, reinterpret_cast<void*>(hear)), "listen");
    check(car.deleteObject(), "delete");
    return counts["spare parts"] == 1 && !VoIsValid(spare.get()) ? 0 : 1;
}
