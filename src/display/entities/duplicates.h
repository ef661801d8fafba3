// Duplicates of construction entities: copy k stands k steps further on, turned and scaled as often. They rest on nothing.
#pragma once
#include <cstdint>
#include <vector>

#include "base/linear/fwd.h"

struct MO_DupOptions;
struct VO_Displayable;

/// In the list already. None of points that something holds, and of what only measures.
std::vector<VO_Displayable*> DISP_duplicate(const VO_Displayable* displayable, const MO_DupOptions& options);

/// Copies along the curve, or the edge of a surface, that a point lies on, or the point that a vector or a plane starts at.
struct DISP_Row {
    enum class Way : int32_t { ToFartherEnd, Forwards, Backwards };

    int32_t count = 1;
    double step = 0;  ///< 0: evenly up to the end, or all round a closed curve
    Way way = Way::ToFartherEnd;
};
/// Of the same kind, on the same shape; the next one first. Those that would lie behind its end are left out.
std::vector<VO_Displayable*> DISP_duplicate_along(const VO_Displayable* displayable, const DISP_Row& row);

// ---- Copies that a command keeps in their places. Undoable, unlike the others: nobody runs a command after an undo.

/// Makes the copy where there is none yet, gives it what the original is, and brings it from the origin to this place. No copies are
/// made of what only measures.
void DISP_place_copy(VO_Displayable*& copy, const VO_Displayable* original,
                     const qxLinear::AffineMatrix& place);
void DISP_take_copy_away(VO_Displayable* copy);
