// What lies where no curve has come past since a surface was trimmed is still what it was: there or gone. The sides of the curves needn't
// tell, which may be cut off elsewhere by now, or come in other parts.
#pragma once
#include <array>
#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/faces/region.h"
#include "shapes/regions/uv_curve.h"

struct Dag_node;
struct MO_Command;
struct TrimCut;

/// What a command draws from one of its inputs, or from those that close a ring together. Only compared: both may have gone.
struct DrawnAs {
    const MO_Command* drawer = nullptr;
    std::array<uint32_t, 4> source{};  ///< its identifier
    uint64_t place = 0;                ///< see `DrawnSource`
    auto operator<=>(const DrawnAs&) const = default;
};
/// How the curves on a surface ran when it was trimmed.
struct CurveAsTrimmed {
    DrawnAs drawing;
    CosSides sides;
    std::vector<std::array<double, 2>> parameters;
    std::vector<qxLinear::Point> places;  ///< the same on the surface
    KnownCurve alike = {};  ///< from files, which name no commands here: the same one has drawn it
};
/// What was drawn on a surface when a stage was cut, and what became of it.
struct TrimPicture {
    std::vector<CurveAsTrimmed> curves;
    std::vector<nurbs::Region> left, gone;
};
/// Null where there is so much that these are windows in rows, each known by its ring.
std::shared_ptr<const TrimPicture> MO_trim_picture(const Dag_node* surface, const TrimCut& cut,
                                                   const std::vector<bool>& areLeft);

/// What was left of a region by then, as far as no curve has come past it.
enum class WasLeft { Unknown, Nothing, Part, All };
/// Of each region. Nobody knows where curves have gone so far, or turned so much, that they may have gone any way.
std::vector<WasLeft> MO_were_regions_left(const TrimCut& cut, const Dag_node* surface,
                                          const TrimPicture& before);
