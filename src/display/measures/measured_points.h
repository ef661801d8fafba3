// The points that distances, angles, annotations and closest places stand on: a user may want to see the measures alone.
#pragma once
#include <optional>

#include "display/entities/displayables.h"

/// Whether any of these measures rests on it.
bool DISP_is_measured(const VO_Displayable* displayable);
/// Those of one measure, or of all measures that rest on a point. Only points that were made for measures are hidden: others are the
/// user's. Hidden measures keep theirs hidden.
void DISP_show_measured_points(VO_Displayable* displayable, bool show);
/// Of all shown measures of the scene, or those of one kind.
void DISP_show_all_measured_points(bool show, std::optional<DISP_Kind> kind = {});
