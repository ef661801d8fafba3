// Pictures whose names carry the number of a frame: sky.0012, sky.0012.tif, sky.12.Z.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// Nothing for a name without a number of its own between dots.
std::optional<int32_t> IMG_frame(const std::string& name);
/// The name of another frame, with as many digits at least. As it is where there is no number.
std::string IMG_with_frame(const std::string& name, int32_t frame);
/// Those that lie beside the named one, in order.
std::vector<int32_t> IMG_frames_on_disk(const std::string& name);
