// Surfaces that end where the results of a command take over.
#pragma once
#include <map>
#include <span>
#include <vector>

#include "commands/command.h"

enum class EndTrim : int32_t { None, Curves, Surfaces };  ///< what is left on them

struct SurfaceEnd {
    UvCurves curves;                                ///< where others take over
    std::vector<std::pair<double, double>> behind;  ///< places that stay
};
using SurfaceEnds = std::map<Dag_node*, SurfaceEnd>;

/// Their curves, for `showOnEach`.
CurvesByNode takeCurves(SurfaceEnds& ends);
/// Once a surface is trimmed along the curves drawn on it, its trim follows them by itself.
void MO_trim_ends(const SurfaceEnds& ends, std::span<const Output<MO_Curve_on_Surface*>> drawn);
