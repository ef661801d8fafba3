// Who draws the curves that surfaces are trimmed along, also on the pieces of divided ones.
#pragma once

struct MO_Command;
struct MO_Curve_on_Surface;

/// The command that draws the curve. On a piece of a divide it is a copy, and counts as drawn like its original. Null for curves that
/// nothing draws.
const MO_Command* MO_cos_drawer(const MO_Curve_on_Surface* curve);
