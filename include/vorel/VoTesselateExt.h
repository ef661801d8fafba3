// Several surfaces as one mesh.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoTesselateExt {
 public:
    VoTesselateExt() = delete;

    /// A polyset at the usual tolerance; the rest as VoTesselate::chordHeightDeviation.
    static VoStatusCode getDefaultTesselation(VoDagNode*& out, const VoDagNode* dagNode);
    /// One mesh of several surfaces, where they are in the world, at the usual tolerance. `out` is a new wrapper, for the
    /// caller to delete; `numFailed` counts the surfaces that gave nothing. kInvalidWrapper, and nothing new, when one of the
    /// wrappers is invalid; kFailure when no surface gave anything.
    static VoStatusCode createMeshFromExistingTessellation(VoMeshNode*& out, int& numFailed, int count,
                                                           const VoSurfaceNode* const* nodes);
};
