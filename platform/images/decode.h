// Reading image files. Nothing that they say is trusted: memory is taken for what their bytes can hold, not for what they claim.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "images/formats.h"

struct DecodedImage {
    ImageFormat format = ImageFormat::Png;
    int width = 0, height = 0;
    int channels = 0;  ///< of the file: grey, grey and alpha, RGB, RGBA
    std::vector<unsigned char>
        pixels;  ///< four bytes each: red, green, blue, alpha; the highest row comes first
};

/// Nothing for bytes that are no image, that end too soon, or that hold one of more than `kMostPixels`.
std::optional<DecodedImage> decodeImage(const std::string& bytes);
