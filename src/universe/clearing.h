// Clearing a scene but for how it is looked at and lit.
#pragma once

/// Deletes the shapes of the current scene with the groups that hold nothing else, its clusters, selection sets and construction
/// points. Lights, cameras, texture placements and handles stay, each in its group. It can't be undone. `MO_delete_all`
/// deletes those, too.
void DU_clear_scene_keep_lights();
