// Paintings: pictures that lie over each other.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "base/uuid.h"
#include "paint/handles.h"
#include "paint/picture.h"

/// Masks and stencils are kept and stored; they don't change what is seen of others.
enum class PaintMode : int32_t { Image = 0, Mask = 1, Stencil = 2 };

struct PaintLayer {
    PntHandle handle;
    std::string name;
    PaintMode mode = PaintMode::Image;
    float opacity = 1;
    int32_t offset[2] = {0, 0};  ///< where its picture lies in the painting, in pixels
    bool isVisible = true;
    std::string sourceFile;  ///< where the picture came from, if anywhere
    PaintPicture picture;
};

struct LayerStack {
    /// Without layers, and transparent.
    LayerStack(int width, int height) : width(width), height(height) {}

    qxOS::Uuid id = qxOS::Uuid::generate();
    int32_t width, height;
    std::vector<PaintLayer> layers;  ///< from below
};

/// What is seen where one pixel lies over another.
PaintPixel PNT_over(PaintPixel top, PaintPixel below, float opacity);

/// On top of the others. Its handle, which is the invalid one for an empty picture.
PntHandle PNT_add_layer(LayerStack& stack, std::string name, PaintPicture picture);
PaintLayer* PNT_find_layer(LayerStack& stack, const PntHandle& handle);
/// What is seen of all layers together. A single one is seen as it is, to the last bit.
PaintPicture PNT_composite(const LayerStack& stack);
