// Where a surface ends beside a corner: what earlier fillets have cut it along, and where a new one's line would cross that.
#pragma once
#include <optional>

#include "base/linear/fwd.h"
#include "nurbs/build.h"
#include "shapes/regions/uv_curve.h"

struct Dag_node;
namespace nurbs {
class SteadySurface;
}

/// How two lines run on until they cross, in the surface's parameters.
struct CrossingLines {
    ZqOwned<zq_spline> own, former;  ///< null where that line is there already
    std::optional<double> passedAt;  ///< the parameter at which the new line has passed the crossing
};
/// Each fillet of a corner ends where an earlier one has cut off one of its sides, and their lines on a face before they cross. Nothing
/// where no earlier command's line ends near the end of this one, or so far `below` its fillet. In a corner one may also go by. The face is
/// what the surface was before this command, or lies on its steady twin. `taken`: the side of the new line on which its fillet takes over.
std::optional<CrossingLines> MO_crossing_with_former(const Dag_node* surface, const zq_face& face,
                                                     const nurbs::SteadySurface* steady,
                                                     const zq_spline& line, CosInside taken, bool atEnd,
                                                     bool isInCorner, double below, double tolerance);
/// A line's end lies in a corner of three: an earlier fillet has cut off the other side of this one there, and joins it to a surface that
/// the line would come to. `place`: where this fillet leaves that side.
bool MO_ends_in_corner(const Dag_node* surface, const zq_face& face, const zq_spline& line, bool atEnd,
                       const Dag_node* other, const zq_face& otherFace,
                       const nurbs::SteadySurface* otherSteady, const qxLinear::Point& place,
                       double tolerance);
