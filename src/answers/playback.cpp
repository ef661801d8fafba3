// What playback switches on and off.
#include "commands/playback.h"

#include "animation/clusters/moved_shapes.h"
#include "animation/constraints/constraints.h"
#include "animation/skeletons/solving.h"
#include "construction/blends/blend_curves.h"
#include "display/entities/displayables.h"
#include "geometry/meshes/shown.h"

constinit const PlaybackAsks playbackAsks = {
    .constraints = [](bool on) { CN_set_enabled(on); },
    .ik = [](bool on) { IK_set_enabled(on); },
    .blendCurves = MO_blend_set_enabled,
    .trimBoundaries = MO_draw_trim_edges,
    .clusters = CL_set_apply_clusters,
    .displayables = DISP_set_measures_follow,
};
