// How do I light a scene, and let a camera travel past it? A red ball under a spot light, and a camera that its keyframes take
// from the front to the side in 30 frames. The library draws nothing: renderers read all this from the file.
#include <vorel/VoCameraNode.h>
#include <vorel/VoChannel.h>
#include <vorel/VoLightNode.h>
#include <vorel/VoParamAction.h>
#include <vorel/VoPerspectiveCamera.h>
#include <vorel/VoPlayFrame.h>
#include <vorel/VoShader.h>
#include <vorel/VoSpotLight.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <memory>

#include "check.h"

/// Drives one field of a node from one value to another: of nodes, 0 to 2 are the translation.
static void animate(VoDagNode& node, int field, double from, double to) {
    VoParamAction way;
    check(way.addKeyframe(1, from), "first key");
    check(way.addKeyframe(30, to), "last key");
    VoChannel channel;
    check(channel.create(&node, field, &way), "channel");
}

int main() {
    check(VoUniverse::initialize(), "start");

    const double centre[] = {0, 0, 10};
    VoSurface ball;
    VoSurfaceNode node;
    check(ball.createSphere(centre, 10), "ball");
    check(node.create(&ball), "node");  // only what is in the scene wears shaders

    VoShader red;
    check(red.create(), "shader");
    check(red.setShadingModel("PHONG"), "model");
    check(red.setParameter(kShaderColorRed, 200), "red");
    check(red.setParameter(kShaderColorGreen, 20), "green");
    check(red.setParameter(kShaderColorBlue, 20), "blue");
    check(ball.assignShader(&red), "wear it");

    VoSpotLight lamp;
    check(lamp.create(), "lamp");
    const std::unique_ptr<VoDagNode> stand(lamp.lightNode());
    check(stand->setWorldTranslation(30, -40, 80), "hang the lamp");
    check(lamp.setDirection(-30, 40, -70), "aim it");  // at the middle of the ball
    check(lamp.setSpreadAngle(40), "spread");
    check(lamp.setShadows(true), "shadows");

    VoPerspectiveCamera camera;
    check(camera.create(), "camera");
    check(camera.setWorldEyeViewUp(0, -100, 10, 0, 0, 10, 0, -100, 20), "place");
    // The node above the eye tells where up is: it travels along.
    const std::unique_ptr<VoCameraNode> eye(camera.eye()), up(camera.up());
    for (VoCameraNode* each : {eye.get(), up.get()}) {
        animate(*each, 0, 0, 100);
        animate(*each, 1, -100, 0);
    }

    check(VoUniverse::store("light_scene.wire"), "store");

    double x = 0, y = 0, z = 0;
    VoPlayFrame player;
    for (const double frame : {1., 15.5, 30.}) {
        check(player.viewFrame(frame, true), "frame");
        check(camera.worldEye(x, y, z), "eye");
        std::printf("frame %4g: the camera is at %g %g %g, rolled by %g\n", frame, x, y, z,
                    camera.twistAngle());
    }
    const std::unique_ptr<VoShader> worn(ball.firstShader());
    std::printf("the ball wears %s\n", worn->name());
    return std::hypot(x - 100, y, z - 10) < 1e-6 && VoAreEqual(worn.get(), &red) ? 0 : 1;
}
