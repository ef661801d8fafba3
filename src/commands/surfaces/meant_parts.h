// What users mean with two bodies of which one has no cut walls that tell it, or neither has.
#pragma once
#include <optional>

#include "commands/surfaces/flush_choice.h"
#include "commands/surfaces/met_surfaces.h"

/// One of two that meet, or don't.
struct MeetingBody {
    const Dag_node* whole;  ///< null for a plane
    const DrawnCurves& drawn;
    UncutFaces& uncut;
    std::optional<CutPart>& meant;  ///< to go, where nothing was cut off it
};

/// By what was hidden, where they are flush, and where they don't meet.
void MO_tell_what_is_meant(MeetingBody target, MeetingBody first, FlushChoice& flush);
