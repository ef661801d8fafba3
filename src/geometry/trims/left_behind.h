// Trims along curves whose commands find nowhere to draw them any more.
#pragma once
#include <vector>

struct MO_Curve_on_Surface;

/// All pieces of its window, on whatever plates: those that met when it was cut out, and what their commands have drawn of them elsewhere.
std::vector<const MO_Curve_on_Surface*> MO_pieces_of_window(const MO_Curve_on_Surface* piece);

/// Its command draws it where it is now.
bool MO_is_piece_there(const MO_Curve_on_Surface* piece);
/// It stays behind, while other pieces of its window are still drawn, there or on another plate: the window is cut out along these. One of
/// which nothing is drawn any more keeps its last cut.
bool MO_is_left_behind(const MO_Curve_on_Surface* curve);
