/*
 * Turns the bytes of a PNG, JPEG or TIFF file into rows of RGBA bytes. decodeImage picks a decoder
 * by the first bytes, and each decoder fills the same DecodedImage with format, size, channels and
 * pixels. Before memory is taken for pixels, the size that the header claims is held against the
 * most pixels that so many bytes can stand for. Errors of libjpeg, and of libpng's row reader,
 * come back by a long jump, so their state lies on the heap and is set up before the jump's
 * target.
 */
#include "images/decode.h"

#include <png.h>

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <memory>
#include <string_view>
#include <vector>

#include <jpeglib.h>
// behind it
#include <jerror.h>

#include "images/tiff.h"

namespace {

// Both sides come from fields of 32 bits at most, so the product fits into 64. Once it has passed,
// neither side exceeds 2^28: the casts to int keep their values, and the pixels take 1 GiB at
// most.
bool takeSize(DecodedImage& image, uint64_t width, uint64_t height, uint64_t most) {
    if (!width || !height || width * height > std::min<uint64_t>(kMostPixels, most)) return false;
    image.width = static_cast<int>(width);
    image.height = static_cast<int>(height);
    image.pixels.resize(4 * width * height);
    return true;
}

// ---- PNG

constexpr size_t kBitsPlace = 24, kColoursPlace = 25, kInterlacePlace = 28;

/// The most pixels that the file can hold: a byte of the packed rows stands for 1032 at most.
uint64_t mostPixelsOfPng(const std::string& bytes) {
    // Too short to have a colour type. The 0 makes takeSize refuse the file.
    if (bytes.size() <= kColoursPlace) return 0;
    const auto at = [&](size_t place) { return static_cast<unsigned char>(bytes[place]); };
    // Grey and palette images both have one sample for each pixel.
    const int samples = at(kColoursPlace) == PNG_COLOR_TYPE_RGB          ? 3
                        : at(kColoursPlace) == PNG_COLOR_TYPE_RGB_ALPHA  ? 4
                        : at(kColoursPlace) == PNG_COLOR_TYPE_GRAY_ALPHA ? 2
                                                                         : 1;
    // 100 bytes of RGB with 8 bits give 100 * 1032 * 8 / 24 = 34,400 pixels. The 1 keeps a depth
    // of 0 from dividing by zero.
    return uint64_t{bytes.size()} * 1032 * 8 / std::max(at(kBitsPlace) * samples, 1);
}

/// Comes back from the decoder's errors: by itself it ends the process.
struct PngDecoder {
    png_structp state;
    png_infop about = nullptr;
    std::string_view left;  ///< of the file
    // Point into the image's pixels, which must not be resized before reading ends.
    std::vector<png_bytep> rows;

    explicit PngDecoder(std::string_view bytes)
        : state(png_create_read_struct(
              PNG_LIBPNG_VER_STRING, this,
              [](png_structp failed, png_const_charp) { png_longjmp(failed, 1); },
              [](png_structp, png_const_charp) {})),
          left(bytes) {
        // `about` stays null then, which is what decodeInterlaced checks.
        if (!state) return;
        about = png_create_info_struct(state);
        png_set_read_fn(state, this, read);
    }
    ~PngDecoder() { png_destroy_read_struct(&state, &about, nullptr); }
    // The library holds `this` for its callbacks, so the object has to stay where it is.
    PngDecoder(const PngDecoder&) = delete;
    PngDecoder& operator=(const PngDecoder&) = delete;

    static void read(png_structp state, png_bytep out, size_t count) {
        std::string_view& left = static_cast<PngDecoder*>(png_get_io_ptr(state))->left;
        // The library expects exactly `count` bytes. png_error doesn't return, so a short file
        // never gets to the copy.
        if (count > left.size()) png_error(state, "");
        left.copy(reinterpret_cast<char*>(out), count);
        left.remove_prefix(count);
    }
};

/// The decoder's usual way mixes up the rows of such files when it is asked for 8 bits.
bool isDeepAndInterlaced(const std::string& bytes) {
    // Needs a complete header: decodePng asks only after the library has read it.
    return bytes[kBitsPlace] == 16 && bytes[kInterlacePlace] != 0;
}
bool decodeInterlaced(const std::string& bytes, DecodedImage& image) {
    const auto decoder = std::make_unique<PngDecoder>(bytes);
    png_structp state = decoder->state;
    if (!decoder->about) return false;
    for (int y = 0; y < image.height; ++y)
        decoder->rows.push_back(image.pixels.data() + size_t{4} * image.width * y);
    // Errors of the calls below land here. The rows are collected before, so that no jump skips
    // the destructor of anything made in between.
    if (setjmp(png_jmpbuf(state))) return false;
    png_read_info(state, decoder->about);
    png_set_alpha_mode(state, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB);
    // Together these steps bring every colour type to four bytes a pixel, which is the length that
    // the row pointers allow for. Alpha is added only where the file has none.
    png_set_expand(state);
    png_set_scale_16(state);
    png_set_gray_to_rgb(state);
    png_set_add_alpha(state, 0xFF, PNG_FILLER_AFTER);
    // Goes over the rows once for each pass of the interlacing, so it needs all row pointers at
    // once.
    png_read_image(state, decoder->rows.data());
    return true;
}

bool decodePng(const std::string& bytes, DecodedImage& image) {
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    const std::unique_ptr<png_image, decltype(&png_image_free)> owner(&png, png_image_free);
    if (!png_image_begin_read_from_memory(&png, bytes.data(), bytes.size())) return false;
    image.format = ImageFormat::Png;
    // Has to be read before the format is overwritten below. Without the colour map's flag a
    // palette image counts as 3 channels, or 4 with transparency, and not as the 1 of its index.
    image.channels = static_cast<int>(PNG_IMAGE_PIXEL_CHANNELS(png.format & ~PNG_FORMAT_FLAG_COLORMAP));
    if (!takeSize(image, png.width, png.height, mostPixelsOfPng(bytes))) return false;
    if (isDeepAndInterlaced(bytes)) return decodeInterlaced(bytes, image);
    png.format = PNG_FORMAT_RGBA;
    // Samples of 16 bits that come without a colour space are then taken as sRGB and not as
    // linear.
    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
    return png_image_finish_read(&png, nullptr, image.pixels.data(), 0, nullptr);
}

// ---- JPEG

/// Comes back from the decoder's errors: by itself it ends the process.
struct JpegDecoder {
    jpeg_decompress_struct state{};
    jpeg_error_mgr errors{};
    // Must be set by setjmp before the first library call that can fail.
    std::jmp_buf back;

    JpegDecoder() {
        // Fills in all handlers, so the own ones have to follow.
        state.err = jpeg_std_error(&errors);
        state.client_data = this;
        errors.error_exit = leave;
        // A file that ends too soon is a mere warning there, with grey for what is missing.
        errors.emit_message = [](j_common_ptr state, int) {
            // Other warnings are dropped, and decoding goes on with what the library makes of the
            // data.
            if (state->err->msg_code == JWRN_JPEG_EOF) leave(state);
        };
    }
    [[noreturn]] static void leave(j_common_ptr failed) {
        std::longjmp(static_cast<JpegDecoder*>(failed->client_data)->back, 1);
    }
};

bool decodeJpeg(const std::string& bytes, DecodedImage& image) {
    const auto decoder = std::make_unique<JpegDecoder>();
    jpeg_decompress_struct& state = decoder->state;
    // Also reached from any error below. The state can be destroyed however far its setup got.
    if (setjmp(decoder->back)) {
        jpeg_destroy_decompress(&state);
        return false;
    }
    jpeg_create_decompress(&state);
    jpeg_mem_src(&state, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    jpeg_read_header(&state, TRUE);
    constexpr uint64_t kMostPixelsOfByte = 8 * 64;  // a block of 64 takes a bit at least
    // 1000 bytes allow 512,000 pixels, such as 800 by 640.
    if (!takeSize(image, state.image_width, state.image_height, kMostPixelsOfByte * bytes.size())) {
        jpeg_destroy_decompress(&state);
        return false;
    }
    image.format = ImageFormat::Jpeg;
    image.channels = state.num_components == 1 ? 1 : 3;
    // Reading the header sets a default here, so this has to come between it and the start. The
    // library fills alpha with 255.
    state.out_color_space = JCS_EXT_RGBA;
    jpeg_start_decompress(&state);
    while (state.output_scanline < state.output_height) {
        JSAMPLE* row = image.pixels.data() + size_t{4} * state.output_width * state.output_scanline;
        jpeg_read_scanlines(&state, &row, 1);
    }
    jpeg_destroy_decompress(&state);
    return true;
}

}  // namespace

std::optional<DecodedImage> decodeImage(const std::string& bytes) {
    const auto decode = bytes.starts_with("\x89PNG")    ? decodePng
                        : bytes.starts_with("\xff\xd8") ? decodeJpeg
                        : isTiff(bytes)                 ? decodeTiff
                                                        : nullptr;
    DecodedImage image;
    // A decoder that fails may leave a size and some pixels behind; they are dropped with the
    // image.
    if (!decode || !decode(bytes, image)) return std::nullopt;
    return image;
}
