// Image files as scenes name them.
#pragma once
#include <optional>
#include <string>

#include "images/decode.h"

/// Of any kind that scenes can show, packed or not. Nothing for bytes that are none.
std::optional<DecodedImage> decodeImageFile(const std::string& bytes);
