// TIFF images: see encode.h and decode.h.
#pragma once
#include <string>

#include "images/decode.h"

bool isTiff(const std::string& bytes);
bool decodeTiff(const std::string& bytes, DecodedImage& image);
/// The pixels have as many bytes as channels.
std::string encodeTiff(const std::string& pixels, int width, int height, int channels);
