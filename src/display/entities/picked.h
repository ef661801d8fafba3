// What can be done to construction entities that are picked, and picking many of them at once. They lie on the lists of
// picking/pick_lists.h, with all else; whoever picks sends the notices of picking/pick_flags.h.
#pragma once
#include <vector>

#include "base/linear/shapes.h"
#include "display/entities/displayables.h"

/// Those of the active list, in the order in which they were picked. Without a kind, all.
std::vector<VO_Displayable*> DISP_picked();
std::vector<VO_Displayable*> DISP_picked(DISP_Kind kind);
std::vector<VO_Displayable*> DISP_picked_points();

/// It is shown, and neither its layer nor what it rests on keeps users from picking it.
bool DISP_can_be_picked(const VO_Displayable* displayable);

// These answer how many they have picked, or unpicked.

int DISP_pick_all();           ///< that one builds by
int DISP_pick_all_measures();  ///< all others
int DISP_pick_on_layer(int layer);
/// What has been hidden since, or locked with its layer.
int DISP_unpick_unavailable();

/// False when all were hidden.
bool DISP_hide_picked();
/// Undoable. False when there is no such layer, or nothing picked.
bool DISP_set_layer_of_picked(int layer);

/// Round all that can be picked, as it is drawn. Unbounded when there are none.
qxLinear::Range3d DISP_box_of_all();
