// Surfaces that end where the results of a command take over.
#pragma once
#include <map>
#include <span>
#include <utility>
#include <vector>

#include "base/in_order.h"
#include "shapes/regions/uv_curve.h"

struct Dag_node;
struct MO_Curve_on_Surface;
template <class T>
struct Output;

enum class EndTrim : int32_t { None, Curves, Surfaces };  ///< what is left on them

struct SurfaceEnd {
    UvCurves curves;  ///< where others take over
    std::vector<std::pair<double, double>>
        behind;  ///< places that stay; none where others take over all of it
};
/// What `BaseCommand::showEnds` draws, and trims.
using SurfaceEnds = MapInOrder<Dag_node*, SurfaceEnd>;

/// Curves for several surfaces, in their parameters.
using CurvesByNode = std::vector<std::pair<Dag_node*, UvCurves>>;
/// Their curves, for `showOnEach`.
CurvesByNode takeCurves(SurfaceEnds& ends);
/// Once a surface is trimmed along the curves drawn on it, its trim follows them by itself. Where there are several, now or
/// before, their regions may be other ones, and it is made anew.
void MO_trim_ends(const SurfaceEnds& ends, std::span<const Output<MO_Curve_on_Surface*>> drawn,
                  const std::map<Dag_node*, int>& before = {});
