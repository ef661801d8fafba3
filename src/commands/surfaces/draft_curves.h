// Curves that a draft locator keeps on its surfaces: where these have just its draft angle.
#pragma once

class DISP_Draft;
struct SurfaceLines;

/// They follow the locator and the surfaces. When the locator goes, they stay. Undoable; false when nothing changes.
bool MO_keep_draft_curves(DISP_Draft* draft, bool keep);
/// What draws them. Null while there are none.
SurfaceLines* MO_draft_curves(const DISP_Draft* draft);
