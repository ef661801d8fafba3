// Each piece of a window knows which side of it is enclosed. The others tell it that, on the surface or in space.
#pragma once
#include <vector>

#include "geometry/trims/loose_ends.h"
#include "geometry/trims/window_rings.h"

struct Dag_node;
struct MO_Command;

struct WindowPiece {
    MO_Curve_on_Surface* curve;
    UvEnds ends;
    CosInside inside = CosInside::Unknown;  ///< of the ring that it closes
};
using WindowPieces = std::vector<WindowPiece>;

/// All that may close a window with others there: curves that are no rings themselves.
WindowPieces MO_window_pieces_on(const Dag_node* surface, const EndsOnSurface& ends);

/// Commands end surfaces along lines of their own, which may meet the window's beside a corner or a border.
bool MO_is_users_cut(const MO_Curve_on_Surface* curve);
bool MO_is_of_wall(const MO_Curve_on_Surface* curve);
/// The window may tell another side than was known.
bool MO_may_turn_piece(const MO_Curve_on_Surface* curve);
/// While others are on their way, pieces of several windows may close something for a moment. One that has just come from beyond the border
/// was picked with none.
bool MO_are_of_one_window(const PieceRing& pieces);

void MO_tell_ring(const WindowPieces& ring, bool areSomeTurned);
/// What lies over a border encloses the bay that it turns round, as one curve does. New walls also do where they make a corner.
void MO_tell_bay(const WindowPieces& all, const EndsOnSurface& onSurface);
/// These may lie over the border, where the surface has too little of their window to tell what it encloses, or on one that closes.
void MO_tell_as_in_space(std::vector<const MO_Curve_on_Surface*> open);
/// The command has found nowhere to draw anything, and may be the last side of a window that lies over the border.
void MO_close_windows_beside(const MO_Command& drawer);
/// Somebody is about to pick something there. Sheets that close a ring by now part no plates: they are walls of a window.
void MO_tell_before_cut(const Dag_node* surface);
