// What lies where no curve has come past since a surface was trimmed is still what it was: there or gone. The sides of the curves needn't
// tell, which may be cut off elsewhere by now, or come in other parts.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "shapes/regions/uv_curve.h"

struct Dag_node;
struct MO_Command;
struct TrimCut;
struct zq_face;

/// How the curves on a surface ran when it was trimmed.
struct CurveAsTrimmed {
    const MO_Command* drawer;  ///< only compared: it may have gone
    CosInside inside;
    std::vector<std::array<double, 2>> parameters;
    std::vector<qxLinear::Point> places;  ///< the same on the surface
};
using CurvesAsTrimmed = std::vector<CurveAsTrimmed>;
/// Null where there are so many that these are windows in rows, each known by its ring.
std::shared_ptr<const CurvesAsTrimmed> MO_curves_as_trimmed(const Dag_node* surface);

/// Of each region whether the former faces had it. Nothing where curves have come past all of it, it had a part of it alone, or they have
/// gone so far, or turned so much, that nobody knows which way.
std::vector<std::optional<bool>> MO_were_regions_there(const TrimCut& cut, const Dag_node* surface,
                                                       const CurvesAsTrimmed& before, const zq_face* faces);
