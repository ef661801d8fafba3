// Trims along curves whose commands find nowhere to draw them any more.
#pragma once

struct MO_Curve_on_Surface;

/// It stays behind, while other pieces of its window are still drawn, there or on another plate: the window is cut out along these. One of
/// which nothing is drawn any more keeps its last cut.
bool MO_is_left_behind(const MO_Curve_on_Surface* curve);
