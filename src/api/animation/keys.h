// What wrappers of keys and of the actions that have them share.
#pragma once
#include "animation/actions.h"
#include "vorel/VoStatusCode.h"
#include "vorel/VoTangentType.h"

class VoKeyframe;
class VoParamAction;

struct ActionLife {
    /// Wrappers of the action stand for nothing from now on.
    static int end(Aa_Action* action);
    static bool isOver(const VoParamAction& wrapper);
};

/// Of the key with that number.
VoKeyframe* keyframeOf(Aa_ParamCurve* curve, uint32_t key);

/// The tangent types of the interface and those of the keys.
VoTangentType tangentTypeOf(uint32_t type);
/// The neighbours follow. kFailure for a locked key, or a type that there isn't.
VoStatusCode setTangentTypes(Aa_ParamCurve* curve, uint32_t key, VoTangentType in, VoTangentType out);
