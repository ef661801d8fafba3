// Surfaces of the scene stitched to shells.
#pragma once
#include <list>

#include "vorel/VoObject.h"

class VOREL_API VoStitchExt {
 public:
    VoStitchExt() = delete;

    /// Surfaces that share edges within the tolerance become a new shell at the top level, called "shell"; with `useConstructionGap`,
    /// within the largest gap that the user allows. Regions can be cut at the seams of closed surfaces before, and boundaries of a single
    /// closed curve at a second place. Shells wear the first shader that a surface had. The surfaces are deleted unless the
    /// originals are kept. A surface below instances is stitched at each of them, and a reflected half as a whole.
    ///
    /// `result` gets the wrappers of all other nodes, as they were given, and then new ones of the shells, for the caller to delete.
    static void stitchDagList(const std::list<VoDagNode*>& nodes, bool keepOriginals,
                              bool detachSingleCurveBoundaries, bool detachPeriodic, bool useConstructionGap,
                              double tolerance, std::list<VoDagNode*>& result);
};
