// Duplicating what is picked, and giving it identifiers that last.
#pragma once

struct MO_DupOptions;

/// Duplicates the picked nodes and construction entities or, where the options say so, the picked curves on surface, and the entities
/// along what they rest on. The copies are picked in their place, and the user is told. Nothing happens where nothing can be made: see
/// scene/copies/duplicate.h.
void MO_duplicate_active(bool instance, MO_DupOptions* options);

/// For the picked nodes: see scene/hanging/program_data.h.
void MO_assign_active_pids();
void MO_remove_active_pids();
