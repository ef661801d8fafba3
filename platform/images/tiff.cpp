/*
 * Reads and writes TIFF files in memory through libtiff. Memory stands in for the file: its
 * callbacks move a place through a string, and `open` gives a handle that closes itself.
 * decodeTiff holds the claimed size against the file's length, tries to copy plain rows, and
 * otherwise lets the library convert the image. encodeTiff writes rows packed with LZW and takes
 * the string once the handle is closed. A Memory has to outlive its handle, so it is declared
 * first.
 */
#include "images/tiff.h"

#include <tiffio.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

/// The library reads and writes through this, and would complain to the user by itself.
struct Memory {
    std::string bytes;
    // May lie behind the end after a seek: reading then gives nothing, and writing fills the gap
    // with zeros.
    size_t place = 0;

    static Memory& of(thandle_t handle) { return *static_cast<Memory*>(handle); }
    static tmsize_t read(thandle_t handle, void* to, tmsize_t size) {
        Memory& self = of(handle);
        // The minimum keeps the subtraction from wrapping: at place 120 of 100 bytes, 0 are left.
        const size_t left = self.bytes.size() - std::min(self.place, self.bytes.size());
        const size_t count = std::min(left, static_cast<size_t>(size));
        if (count) std::memcpy(to, self.bytes.data() + self.place, count);
        self.place += count;
        return static_cast<tmsize_t>(count);
    }
    static tmsize_t write(thandle_t handle, void* from, tmsize_t size) {
        Memory& self = of(handle);
        const size_t end = self.place + static_cast<size_t>(size);
        if (self.bytes.size() < end) self.bytes.resize(end);
        std::memcpy(self.bytes.data() + self.place, from, static_cast<size_t>(size));
        self.place = end;
        return size;
    }
    static toff_t seek(thandle_t handle, toff_t offset, int from) {
        Memory& self = of(handle);
        const size_t start = from == SEEK_CUR ? self.place : from == SEEK_END ? self.bytes.size() : 0;
        // A negative offset arrives as a huge unsigned number, and the sum wraps back: -4 from
        // place 10 gives 6.
        return self.place = start + static_cast<size_t>(offset);
    }
    static toff_t size(thandle_t handle) { return of(handle).bytes.size(); }
};

using Tiff = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

Tiff open(Memory& memory, const char* mode) {
    const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                   TIFFOpenOptionsFree);
    // The 1 tells the library that the message is dealt with, so its global handlers stay out of
    // it.
    const auto keepQuiet = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), keepQuiet, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), keepQuiet, nullptr);
    // Closing has nothing to do for the bytes, as they belong to the caller's Memory.
    return {TIFFClientOpenExt(
                "", mode, &memory, Memory::read, Memory::write, Memory::seek, [](thandle_t) { return 0; },
                Memory::size, nullptr, nullptr, options.get()),
            TIFFClose};
}

// The library writes through an untyped pointer, so T must be the very type that it keeps for the
// tag: 32 bits for width and height, 16 for the others asked for here. A tag with neither value
// nor default gives 0.
template <class T>
T tag(TIFF* tiff, uint32_t name) {
    T value{};
    TIFFGetFieldDefaulted(tiff, name, &value);
    return value;
}

/// Rows of plain bytes are taken as they are. The library's own conversion, which knows all other images, would change colours
/// that are partly transparent.
bool readRows(TIFF* tiff, DecodedImage& image) {
    const auto colours = tag<uint16_t>(tiff, TIFFTAG_PHOTOMETRIC);
    const bool isPlain = (colours == PHOTOMETRIC_RGB && image.channels >= 3) ||
                         (colours == PHOTOMETRIC_MINISBLACK && image.channels <= 2);
    // Nothing has been written to the pixels yet, so the caller can go the other way.
    if (!isPlain || tag<uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE) != 8 || TIFFIsTiled(tiff) ||
        tag<uint16_t>(tiff, TIFFTAG_PLANARCONFIG) != PLANARCONFIG_CONTIG ||
        tag<uint16_t>(tiff, TIFFTAG_ORIENTATION) != ORIENTATION_TOPLEFT)
        return false;
    std::vector<unsigned char> row(static_cast<size_t>(TIFFScanlineSize(tiff)));
    // The loop below reads this many bytes of each row.
    if (row.size() < size_t(image.width) * size_t(image.channels)) return false;
    const bool isGrey = image.channels < 3, hasAlpha = image.channels % 2 == 0;
    unsigned char* to = image.pixels.data();
    for (int y = 0; y < image.height; ++y) {
        // Rows copied so far do no harm: the conversion that the caller tries next overwrites all
        // pixels if it succeeds.
        if (TIFFReadScanline(tiff, row.data(), static_cast<uint32_t>(y)) < 0) return false;
        const unsigned char* from = row.data();
        for (int x = 0; x < image.width; ++x, from += image.channels, to += 4) {
            // Grey 90 with alpha 200 becomes 90, 90, 90, 200.
            for (int i = 0; i < 3; ++i) to[i] = from[isGrey ? 0 : i];
            to[3] = hasAlpha ? from[image.channels - 1] : 255;
        }
    }
    return true;
}

}  // namespace

// Looks at the mark of the byte order only. Whether the rest is a TIFF shows when the library
// opens it.
bool isTiff(const std::string& bytes) {
    return bytes.starts_with("II") || bytes.starts_with("MM");
}

bool decodeTiff(const std::string& bytes, DecodedImage& image) {
    Memory memory{bytes};
    // The "m" turns off memory mapping, so that everything goes through the callbacks.
    const Tiff tiff = open(memory, "rm");
    if (!tiff) return false;
    const auto width = tag<uint32_t>(tiff.get(), TIFFTAG_IMAGEWIDTH);
    const auto height = tag<uint32_t>(tiff.get(), TIFFTAG_IMAGELENGTH);
    const uint64_t count = uint64_t{width} * height;
    const uint64_t bits = uint64_t{tag<uint16_t>(tiff.get(), TIFFTAG_BITSPERSAMPLE)} *
                          tag<uint16_t>(tiff.get(), TIFFTAG_SAMPLESPERPIXEL);
    const bool isPacked = tag<uint16_t>(tiff.get(), TIFFTAG_COMPRESSION) != COMPRESSION_NONE;
    constexpr uint64_t kMostPlain = 2;      // colours may come in half the resolution
    constexpr uint64_t kMostPacked = 2600;  // bytes that one of LZW's can stand for; the others pack less
    // 1000 by 1000 pixels of 24 bits are 3,000,000 bytes: a plain file needs at least 1,500,000
    // for them, a packed one 1154. With the count limited first, the product with the bits can't
    // overflow, and both sides fit into an int.
    if (!count || count > uint64_t{kMostPixels} ||
        count * bits / 8 > bytes.size() * (isPacked ? kMostPacked : kMostPlain))
        return false;

    image.format = ImageFormat::Tiff;
    image.width = static_cast<int>(width);
    image.height = static_cast<int>(height);
    // Files may have more samples than four, or claim none.
    image.channels = std::clamp<int>(tag<uint16_t>(tiff.get(), TIFFTAG_SAMPLESPERPIXEL), 1, 4);
    image.pixels.resize(4 * count);
    if (readRows(tiff.get(), image)) return true;
    std::vector<uint32_t> words(count);
    // Asks for the highest row first, where the library's simpler call would begin with the
    // lowest. The 1 makes it stop at the first error instead of leaving gaps.
    if (!TIFFReadRGBAImageOriented(tiff.get(), width, height, words.data(), ORIENTATION_TOPLEFT, 1))
        return false;
    unsigned char* to = image.pixels.data();
    // Red is in the lowest byte, whatever the machine's byte order: 0xFF1E140A gives 10, 20, 30,
    // 255.
    for (const uint32_t word : words)
        for (int i = 0; i < 4; ++i) *to++ = static_cast<unsigned char>(word >> (8 * i));
    return true;
}

std::string encodeTiff(const std::string& pixels, int width, int height, int channels) {
    Memory memory;
    Tiff tiff = open(memory, "wm");
    if (!tiff) return {};
    TIFFSetField(tiff.get(), TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff.get(), TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, channels);
    TIFFSetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(tiff.get(), TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
    TIFFSetField(tiff.get(), TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff.get(), TIFFTAG_PHOTOMETRIC, channels < 3 ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
    TIFFSetField(tiff.get(), TIFFTAG_COMPRESSION, COMPRESSION_LZW);
    // The default is worked out from the length of a row, so width, samples and bits must be set
    // before.
    TIFFSetField(tiff.get(), TIFFTAG_ROWSPERSTRIP, TIFFDefaultStripSize(tiff.get(), 0));
    const uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
    // Says that the last sample is alpha and that the colours aren't multiplied by it.
    if (channels % 2 == 0) TIFFSetField(tiff.get(), TIFFTAG_EXTRASAMPLES, 1, &alpha);
    std::string row;
    for (int y = 0; y < height; ++y) {
        const size_t size = size_t(width) * size_t(channels);
        row.assign(pixels, size * size_t(y), size);  // the encoder writes into it
        if (TIFFWriteScanline(tiff.get(), row.data(), static_cast<uint32_t>(y)) < 0) return {};
    }
    // Closing can't report a failure, so what is still held back is written here, where it can be
    // checked.
    if (!TIFFFlush(tiff.get())) return {};
    // The handle may still write into the string, so it has to be closed before the bytes are
    // moved out.
    tiff.reset();
    return std::move(memory.bytes);
}
