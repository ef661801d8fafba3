// Images that textures were once prepared as: cut into blocks that are packed one by one, with smaller copies in front.
#pragma once
#include <optional>
#include <string>

#include "images/decode.h"

bool isBlockImage(const std::string& bytes);
/// The image itself; the copies are passed over. Nothing where a block can't be read.
std::optional<DecodedImage> decodeBlockImage(const std::string& bytes);
