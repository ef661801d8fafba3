// Several surfaces as one mesh, and what tessellations have in common.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoTesselateExt {
 public:
    VoTesselateExt() = delete;

    /// The tessellator that VoTesselate::chordHeightDeviation asks for. All of them give the same triangles.
    static void VoTessTessTypeZQ();
    static void VoTessTessTypeTavuna();
    static void VoTessTessTypeFast();
    /// Notes the one that is set, and sets the one noted last.
    static void VoTessTessTypeSave();
    static void VoTessTessTypeRestore();

    /// Whether one face that fails leaves its whole shell without triangles. Holds for parameters made from then on; at first
    /// it is false.
    static bool getVODTessParamsDefaultTessFailOnAny();
    static void setVODTessParamsDefaultTessFailOnAny(bool on);

    /// A polyset at the usual tolerance; the rest as VoTesselate::chordHeightDeviation.
    static VoStatusCode getDefaultTesselation(VoDagNode*& out, const VoDagNode* dagNode);
    /// One mesh of several surfaces, where they are in the world, at the usual tolerance. `out` is a new wrapper, for the
    /// caller to delete; `numFailed` counts the surfaces that gave nothing. kInvalidWrapper, and nothing new, when one of the
    /// wrappers is invalid; kFailure when no surface gave anything.
    static VoStatusCode createMeshFromExistingTessellation(VoMeshNode*& out, int& numFailed, int count,
                                                           const VoSurfaceNode* const* nodes);
};
