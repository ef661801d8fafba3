// The patch that closes the corner where three or four fillets or other blends meet.
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/fillets/fillet_ends.h"
#include "shapes/joints/joints.h"

struct CornerOptions {
    JointOrder order = JointOrder::Tangent;  ///< with which the patch runs on into what lies beside it
    bool meetsBase = true;                   ///< with that order; else only in its place
    /// Of three blends, how far before their crossing the two on the base end there. 0: as far as the patch needs to be even.
    double setback = 0;
    /// The same for the first and the last of the three, each as a share of how far an even corner leaves the base: half the chord
    /// between its ends, over the sine of half the angle between the two on the base. 0: by `setback`.
    double ballShares[2] = {0, 0};
    JointDeviation tolerances = kCloseJoint;
    double reach = 0.05;  ///< so far apart blends may pass each other where they cross
    bool planarRows = false;
    int mostSpans = 16;
};

/// Where the patch takes over, in the parameters of what lies there.
struct CornerCut {
    ZqOwned<zq_spline> line;
    double behind[2] = {};  ///< a place of what goes on as before
    // Of a blend
    bool runsInV = true;  ///< and is crossed in u
    bool atEnd = false;   ///< the corner lies at the end of that parameter
    FilletEnd end{};      ///< the line, by the parameter across
};

enum class CornerFault {
    None,
    Apart,   ///< the blends don't meet around one corner, or end before it
    NoBase,  ///< the base is not where two of three blends cross
    NoPatch
};

struct ClosedCorner {
    CornerFault fault = CornerFault::None;
    ZqOwned<zq_surface> surface;
    std::vector<CornerCut> cuts;  ///< of each blend, in their order, and then of the base
    JointDeviation left;
    bool isClosed = false;  ///< as smoothly as asked
};

/// Edges of the blends, as they lie beside others, have to cross in pairs: there each of them is cut. Three need a base: what the
/// first and the last of them have beside them, where the corner would be a point.
ClosedCorner MS_close_corner(std::span<const zq_surface* const> blends, const zq_surface* base,
                             const CornerOptions& options);

/// The blend ends before its cut does: at its corner, or at its other end.
bool MS_passes_end(const zq_surface& blend, const CornerCut& cut, bool atCorner);

/// The blend up to its corner, with the same parameters across. Null where nothing is left.
ZqOwned<zq_surface> MS_shortened_to_corner(const zq_surface& blend, const CornerCut& cut,
                                           const JointDeviation& tolerances);
