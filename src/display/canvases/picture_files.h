// Paintings and image files. Rows of paintings go upwards, those of files downwards: pictures stay upright.
#pragma once
#include <string>

#include "images/formats.h"
#include "paint/picture.h"

/// Of the bytes of an image file. Empty for what is none.
PaintPicture SID_decode_picture(const std::string& bytes);
/// Empty for an empty picture, too.
std::string SID_encode_picture(const PaintPicture& picture, ImageFormat format);
