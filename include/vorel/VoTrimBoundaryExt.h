// More about the boundaries of trim regions. Operations answer kInvalidWrapper when the boundary is gone.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoTrimBoundaryExt {
 public:
    VoTrimBoundaryExt() = delete;

    /// 1 when it runs round counter-clockwise in the surface's parameters, -1 clockwise, 0 without an area.
    static VoStatusCode boundaryOrientation(const VoTrimBoundary* boundary, int& direction);
    /// Below 0 for a boundary that is marked for removal.
    static VoStatusCode boundaryType(const VoTrimBoundary* boundary, int& type);
    static VoStatusCode numberOfTrimCurves(const VoTrimBoundary* boundary, int& count);
    /// Turns the ring round, and every curve in it. What it bounds lies on its other side then. Curves keep the range of their
    /// parameters for mode 0; for others, these change their sign.
    static VoStatusCode reverseBoundary(const VoTrimBoundary* boundary, int mode);
};
