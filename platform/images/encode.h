// Pictures as the bytes of an image file. They come as rows of RGB bytes, the highest row first.
#pragma once
#include <string>
#include <vector>

/// Both answer an empty text on failure. The quality goes up to 100.
std::string encodeJpeg(const std::vector<unsigned char>& rgb, int width, int height, int quality = 75);
std::string encodePng(const std::vector<unsigned char>& rgb, int width, int height);
