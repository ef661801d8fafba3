/*
 * Checks what a program asks for and hands it to the STL writer, whose outcome becomes a status
 * code.
 */
#include "api/core/guards.h"
#include "files/stl/scene.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoStlExt.h"
#include "vorel/VoUniverse.h"

VoStatusCode VoStlExt::store(const char* fileName, const VoDagNode* node, double tolerance, bool text,
                             double scale, int (*progress)(int percent)) {
    auto* top = recordOf<Dag_node>(node);
    if (node && !top) return kInvalidWrapper;
    // Put as !(x > 0), so that NaN is refused as well.
    if (!fileName || !(tolerance > 0) || !(scale > 0)) return kInvalidArgument;
    if (!VoUniverse::isInitialized()) return api::noScene();
    qxDMA::StlSceneOptions options{.tolerance = tolerance, .scale = scale, .text = text, .progress = {}};
    // The program's callback answers 0 to go on, where the writer's wants true.
    if (progress) options.progress = [progress](int percent) { return progress(percent) == 0; };
    return writeStlScene(top, fileName, options) == qxDMA::StlOutcome::Written ? kSuccess : kFailure;
}
