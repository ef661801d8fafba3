// Local axes that users look at.
#pragma once

/// Shows those of all picked nodes, and of nodes with picked parts.
void mo_lcl_axes_show_active();
/// Hides all of the scene.
void mo_lcl_axes_hide_all();
