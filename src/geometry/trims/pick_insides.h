// Stages that take all that curves enclose, or all else, wherever these run by now.
#pragma once
#include <vector>

#include "geometry/trims/stages.h"

/// The stage, which may be a further one, is cut along these curves from now on.
TrimStatus trimAgainBeside(Dag_node* surface, int stage, const std::vector<MO_Curve_on_Surface*>& curves,
                           bool areInsidesGone);
/// The stage has left just what it would if it was cut so.
bool isCutBeside(const Dag_node* surface, int stage, const std::vector<MO_Curve_on_Surface*>& curves,
                 bool areInsidesGone);
/// But for slivers that nobody sees, all that is left of the surface lies inside the curves, or outside.
bool liesOnSide(const Dag_node* surface, const std::vector<MO_Curve_on_Surface*>& curves, bool isInside);
