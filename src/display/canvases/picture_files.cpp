/*
 * Converts between the bytes of image files and PaintPicture, turning the order of the rows in
 * each direction.
 */
#include "display/canvases/picture_files.h"

#include <algorithm>
#include <vector>

#include "images/encode.h"
#include "images/files.h"

// Swaps rows from both ends towards the middle; of three rows the second stays. The width must be
// above 0, or the loop wouldn't end.
static void turnOver(std::vector<unsigned char>& pixels, int width) {
    const std::ptrdiff_t row = std::ptrdiff_t{width} * 4;
    for (auto top = pixels.begin(), bottom = pixels.end(); bottom - top >= 2 * row; top += row) {
        bottom -= row;
        std::swap_ranges(top, top + row, bottom);
    }
}

PaintPicture SID_decode_picture(const std::string& bytes) {
    std::optional<DecodedImage> image = decodeImageFile(bytes);
    if (!image) return PaintPicture();
    turnOver(image->pixels, image->width);
    return PaintPicture(image->width, image->height, image->pixels.data());
}

std::string SID_encode_picture(const PaintPicture& picture, ImageFormat format) {
    if (picture.isEmpty()) return {};
    std::vector<unsigned char> pixels(size_t(picture.width()) * size_t(picture.height()) * 4);
    picture.copyTo(pixels.data());
    turnOver(pixels, picture.width());
    // The buffer has four bytes a pixel for either format; JPEG knows no alpha, hence its 3.
    return encodeImage(format, pixels.data(), picture.width(), picture.height(),
                       format == ImageFormat::Jpeg ? 3 : 4);
}
