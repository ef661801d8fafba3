#include "paint/brush.h"

#include <algorithm>
#include <cmath>

PaintLayer* PNT_current_layer(LayerStack& stack) {
    if (PaintLayer* const chosen = PNT_find_layer(stack, stack.current)) return chosen;
    const auto lowest = std::ranges::find(stack.layers, PaintMode::Image, &PaintLayer::mode);
    return lowest == stack.layers.end() ? nullptr : &*lowest;
}

bool PNT_paint(LayerStack& stack, std::vector<PaintLine> lines, double width, const PaintColors& colorAt) {
    PaintLayer* const layer = PNT_current_layer(stack);
    if (!layer) return false;
    const double left = layer->offset[0], bottom = layer->offset[1];
    for (PaintLine& line : lines)
        for (qxLinear::Point2* end : {&line.from, &line.to}) (*end)[0] -= left, (*end)[1] -= bottom;
    const PaintLayer* const found = PNT_find_layer(stack, stack.selection);
    const PaintLayer selection = found ? *found : PaintLayer();  // it may be the layer that is painted on
    const auto pixelAt = [](double place) {                      // offsets may be anything
        return static_cast<int>(std::clamp(std::floor(place), -1.0, double{1 << 28}));
    };
    const auto colorWithin = [&](double x, double y) {
        x += left, y += bottom;
        PaintPixel color = colorAt(x, y);
        if (!found) return color;
        const PaintPixel there =
            selection.picture.pixel(pixelAt(x - selection.offset[0]), pixelAt(y - selection.offset[1]));
        color[3] = static_cast<uint8_t>((color[3] * there[3] + 127) / 255);
        return color;
    };
    width > 0 ? PNT_stroke(layer->picture, lines, width, colorWithin)
              : PNT_fill(layer->picture, lines, colorWithin);
    return true;
}
