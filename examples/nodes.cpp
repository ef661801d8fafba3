// Making, copying and walking nodes, with layers and stages, and how wrappers learn that their node is gone.
#include <vorel/VoGroupNode.h>
#include <vorel/VoLayer.h>
#include <vorel/VoMessage.h>
#include <vorel/VoUniverse.h>

#include <cstdio>
#include <memory>

static void hear(int, VoDagNode* node) {
    std::printf("%s is gone\n", node->name());
}

/// A node, those behind it, and all that lies in them.
static void print(std::unique_ptr<VoDagNode> node, int depth) {
    for (; node; node.reset(node->nextNode())) {
        double x, y, z;
        node->translation(x, y, z);
        std::printf("%*s%s at %g %g %g on layer %s\n", 2 * depth, "", node->name(), x, y, z,
                    std::unique_ptr<VoLayer>(node->layer())->name());
        if (VoGroupNode* group = node->asGroupNodePtr())
            print(std::unique_ptr<VoDagNode>(group->childNode()), depth + 1);
    }
}

int main() {
    if (VoUniverse::initialize() != kSuccess) return 1;
    VoMessage::addMessageHandler(kDagDeletedMessage, reinterpret_cast<void*>(hear));

    VoGroupNode car, wheel;
    car.create();
    car.setName("car");
    wheel.create();
    wheel.setName("wheel");
    car.addChildNode(&wheel);

    // Three more wheels, each 2 further along x, on a layer of their own.
    VoDagNode::VoCopyOptions options;
    options.setNumCopies(3);
    options.setTranslation(2, 0, 0);
    const std::unique_ptr<VoDagNode> spare(wheel.copyObject(&options));
    VoLayer layer;
    layer.create("spare parts");
    spare->setLayer(&layer);
    print(std::unique_ptr<VoDagNode>(VoUniverse::firstDagNode()), 0);

    // Another stage is another scene: the wrappers wait until theirs is back.
    const char* name = nullptr;
    const char* const first = VoUniverse::currentStage();
    VoUniverse::createNewStage("empty", name);
    std::printf("in %s, the car is %s\n", name, VoIsValid(&car) ? "there" : "not there");
    VoUniverse::setCurrentStage(first);

    // The wheels go with the car, and all their wrappers know.
    car.deleteObject();
    return VoIsValid(spare.get()) ? 1 : 0;
}
