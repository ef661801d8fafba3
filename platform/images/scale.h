// Pictures in another size.
#pragma once
#include <vector>

struct ScaledImage {
    int width = 0, height = 0;
    std::vector<unsigned char> pixels;
};

/// Pixels of four bytes each. Where the picture gets smaller, all pixels count that fall together. Empty for a factor that is no
/// positive number, and where the result would have more than `kMostPixels`.
ScaledImage scaleImage(const unsigned char* pixels, int width, int height, double factor);
