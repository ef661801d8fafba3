// Curves that a command has drawn on a surface, and which of them go on as those that it draws now.
#pragma once
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "commands/command.h"
#include "commands/drawn_sources.h"
#include "nurbs/fwd.h"
#include "shapes/regions/uv_curve.h"

using CurveOutputs = std::vector<Output<MO_Curve_on_Surface*>>;
/// Of windows that are cut out of other surfaces, and that somebody has left whole here.
using SparedCurves = std::unordered_set<const MO_Curve_on_Surface*>;

/// What the second side has to draw where both lie on one surface, as a half and its mirror image: a line at which both end is drawn once.
SurfaceEnds MO_without_doubles(const SurfaceEnds& first, SurfaceEnds second, double near);

/// Each lies where one of the outputs does, on the same wall, whichever way it runs: these have the new curves' order then.
bool MO_are_where_they_stood(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                             const std::vector<CosSides>& sides, CurveOutputs& outputs);
/// These sides as the outputs have them: a surface that alone is mirrored along the way shows its other side, and what lies where it lay
/// does so on the other wall.
std::vector<CosSides> MO_sides_as_they_stood(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                                             std::vector<CosSides> sides, const CurveOutputs& outputs);
/// Brings the outputs into the order of the new curves. One goes on as what lies there, the rest as the nearest, on the same wall of a
/// tube if they can. What is left over stands behind them.
void MO_follow_drawn(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                     const std::vector<CosSides>& sides, CurveOutputs& outputs);

bool MO_are_trimmed_along(const CurveOutputs& outputs);  ///< along any of them
/// Somebody has trimmed along one of them, or has gone on from it.
bool MO_are_built_on(const CurveOutputs& outputs);
/// Of those behind the first ones, what others are made from: they would lose their history with it.
CurveOutputs MO_take_read(size_t count, CurveOutputs& outputs);
/// It waits, and belongs to a trim that has gone on without it.
bool MO_comes_back_to_trim(const MO_Curve_on_Surface* curve);
/// There are new curves for those that stay, and the ones behind them go. A trim keeps one of the curves that it was made along while
/// anything is drawn there, unless one comes back to it: so does what somebody reads, where the rest was left whole and is still there.
void MO_keep_trimmed_along(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                           const std::vector<CosSides>& sides, CurveOutputs& outputs);
/// They wait behind the first ones. So many have to stay.
size_t MO_let_wait(size_t count, CurveOutputs& outputs);
/// There is nothing on their surface. Those that are built on wait together with their trims, and have to stay, as do spared ones. `counts`
/// are as in `DrawnOfInputs`.
size_t MO_let_all_wait(CurveOutputs& outputs, std::vector<int32_t>& counts, const SparedCurves& spared = {});
inline size_t MO_let_all_wait(CurveOutputs& outputs) {
    std::vector<int32_t> unknown;
    return MO_let_all_wait(outputs, unknown);
}
/// The same where the command is told to draw none: holes along them close until they are back.
size_t MO_take_off(CurveOutputs& outputs, std::vector<int32_t>& counts);
inline size_t MO_take_off(CurveOutputs& outputs) {
    std::vector<int32_t> unknown;
    return MO_take_off(outputs, unknown);
}

/// Who has picked a stretch of the source goes on along that, whatever of it the curves are by now. The first ones get these shapes,
/// and the rest are about to go.
void MO_follow_stretches(const SourceStep& step, const std::vector<zq_spline*>& shapes,
                         const std::vector<CosSides>& sides, const CurveOutputs& outputs);

/// For kinds that draw what several inputs make.
struct DrawnOfInputs {
    std::vector<size_t> inputs;  ///< of each curve that is to be drawn, its input's number: these never fall
    std::vector<int32_t>& counts;  ///< how many each input made last, which the kind keeps
    size_t inputCount;
    std::vector<bool> areNew = {};  ///< of the inputs; empty where that isn't known
    /// Of each input, where its curves run at its own parameters.
    std::vector<SourceStep> courses = {};
    /// Of each input, in which direction it is thrown onto surfaces. None where it isn't.
    std::vector<qxLinear::Vector> ways = {};
    /// Others have gone on from these, or trimmed along them, and there is nothing of them now. With their inputs' numbers, which never
    /// fall.
    std::vector<std::pair<size_t, MO_Curve_on_Surface*>> waiting = {};
    const SparedCurves* spared = nullptr;  ///< they wait, too, and stay so when they are back
    /// Also where the surface has been cut off: what these bound is going to be picked anew.
    bool areDrawnWhole = false;
    /// By these shapes the picked stretches on standing curves count already.
    std::unordered_map<const MO_Curve_on_Surface*, const zq_spline*> shapes = {};

    bool areKnown(const CurveOutputs& outputs) const;
    bool isNew(size_t input) const { return areNew.empty() || areNew[input]; }
    /// Of a curve's input. Null where it isn't thrown.
    const qxLinear::Vector* wayOf(size_t curve) const {
        return inputs[curve] < ways.size() ? &ways[inputs[curve]] : nullptr;
    }
    /// Who has picked edges along the input goes on along these, whichever of its curves they lie on.
    bool areEdgesPicked(size_t input, const MO_Command& reader, const MO_Curve_on_Surface* curve) const;
    bool isSpared(const MO_Curve_on_Surface* curve) const { return spared && spared->contains(curve); }
    /// Standing curves may have changed places since `MO_follow_inputs`: picked stretches stay where they are on the source.
    void keepStretches(const std::vector<zq_spline*>& curves, const std::vector<CosSides>& sides,
                       const CurveOutputs& outputs);
    /// Each comes behind what its input has drawn.
    void letWait(CurveOutputs& outputs);
};
/// Brings the outputs into the order of the new curves, so that each goes on as what its input made. Others stand behind them, or wait.
void MO_follow_inputs(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                      const std::vector<CosSides>& sides, DrawnOfInputs& ofInputs, CurveOutputs& outputs);

/// What is one curve in space: on a closed surface the seam may cut it, or have cut it before.
struct DrawnRing {
    std::vector<size_t> parts;                   ///< of the new curves, by their numbers
    std::vector<MO_Curve_on_Surface*> standing;  ///< of each ring that it was, what was picked first
};
/// Nothing unless there are several, and a seam cuts one of them: then numbers alone don't tell which is which.
std::vector<DrawnRing> MO_rings_over_seams(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                                           const std::vector<CosSides>& sides, const CurveOutputs& outputs);
/// The same as above for these.
void MO_follow_rings(const zq_surface& surface, const std::vector<DrawnRing>& rings,
                     const std::vector<zq_spline*>& curves, const std::vector<CosSides>& sides,
                     CurveOutputs& outputs);
