// The settings of projections, whichever way they throw their curves.
#pragma once

struct MO_Command;

/// As MO_cmd_copy_settings, also from one that goes along a direction to one that goes along the normals, and back. Each goes on in its way.
/// False where one of them is no projection.
bool MO_copy_projection_settings(const MO_Command* from, MO_Command* to);
