// Fillets from one side to another that touch a third one on their way: round all over, with whatever radius that takes.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "shapes/fillets/face_side.h"
#include "shapes/fillets/surface_fillets.h"

struct BridgeOptions {
    double gap = 1e-3;
    double angle = 1.7e-4;  ///< in radians
    double reach = 0.05;    ///< between the faces of one side
    int mostSpans = 400;
};

struct TouchingFillet {
    /// Null where no ball touches all three. u leads from the first side to the second, v along it.
    ZqOwned<zq_surface> surface;
    std::vector<FilletContact> contacts[2];  ///< where it leaves the sides, over its v
    ZqOwned<zq_spline> bridge;               ///< where it touches the third one
    double radii[2] = {};                    ///< the smallest and the largest
    bool isClosed = false;
    bool isRough =
        false;  ///< a contact line takes too many spans: it is off by more than the gap, or missing
};

TouchingFillet MS_bridge_fillet(const FaceSide& first, const FaceSide& second, const FaceSide& bridge,
                                const BridgeOptions& options);
