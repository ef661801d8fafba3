// Pictures as the bytes of an image file.
#pragma once
#include <string>
#include <vector>

#include "images/formats.h"

/// Pixels of four bytes each: red, green, blue and alpha; the highest row comes first. Of each pixel the file gets as many
/// channels as are asked for: 1 is grey, 2 grey and alpha, 3 RGB, 4 RGBA. JPEG has no alpha. Empty on failure.
std::string encodeImage(ImageFormat format, const unsigned char* pixels, int width, int height, int channels);

/// The same from rows of RGB bytes. The quality goes up to 100.
std::string encodeJpeg(const std::vector<unsigned char>& rgb, int width, int height, int quality = 75);
