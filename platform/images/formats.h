// The kinds of image files that can be read and written.
#pragma once
#include <cstdint>

/// The numbers by which programs and scenes name them.
enum class ImageFormat : int32_t { Png = 1, Tiff = 2, Jpeg = 4 };
inline constexpr ImageFormat kImageFormats[] = {ImageFormat::Png, ImageFormat::Tiff, ImageFormat::Jpeg};

/// More pixels than any screen, sky or print needs. Larger images are refused.
inline constexpr int64_t kMostPixels = int64_t{1} << 28;
