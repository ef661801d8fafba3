// Edits of paintings that can be undone.
#pragma once
#include "display/canvases/canvas.h"

/// Gives the canvas another painting, such as an edited copy of its own: copies share what wasn't painted on. False for one without a size.
bool SID_repaint(SID_Canvas* canvas, LayerStack painting);
