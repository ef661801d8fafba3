/*
 * Unpacks the file where needed, then hands its bytes to the decoder for block images or to the
 * one for ordinary files.
 */
#include "images/files.h"

#include "images/blocks.h"
#include "images/unpack.h"

std::optional<DecodedImage> decodeImageFile(const std::string& bytes) {
    constexpr size_t kMostBytes = size_t{1} << 30;
    if (isPacked(bytes)) {
        const std::optional<std::string> unpacked = unpack(bytes, kMostBytes);
        // What is still packed after one round is refused, so this calls itself once at most.
        return unpacked && !isPacked(*unpacked) ? decodeImageFile(*unpacked) : std::nullopt;
    }
    return isBlockImage(bytes) ? decodeBlockImage(bytes) : decodeImage(bytes);
}
