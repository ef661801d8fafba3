// Painting on a painting: on its current layer, and within its selection.
#pragma once
#include "paint/filled.h"
#include "paint/layers.h"

/// The lowest picture while none was chosen, or the chosen one isn't there. Null without one.
PaintLayer* PNT_current_layer(LayerStack& stack);
/// Along the lines, in pixels of the painting, or with a width of 0 between them. False without a layer to paint on.
bool PNT_paint(LayerStack& stack, std::vector<PaintLine> lines, double width, const PaintColors& colorAt);
