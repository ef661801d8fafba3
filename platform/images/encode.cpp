/*
 * Writes pixels as the bytes of a PNG, JPEG or TIFF file. encodeImage checks the size, cuts each
 * RGBA pixel down to the channels that the file gets, and hands the packed rows to the encoder of
 * the format. encodeJpeg has RGB rows already and goes straight to the JPEG encoder. When an
 * encoder fails, an empty string comes back.
 */
#include "images/encode.h"

#include <png.h>

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <memory>
#include <utility>

#include "images/tiff.h"

namespace {

/// Collects what the encoder makes, and comes back from its errors: by itself it ends the process.
struct JpegEncoder {
    // The library keeps pointers to the members below and to the whole object, so it must not move
    // while encoding.
    jpeg_compress_struct state{};
    jpeg_error_mgr errors{};
    jpeg_destination_mgr destination{};
    std::jmp_buf back;
    JOCTET buffer[4096];
    std::string bytes;

    JpegEncoder() {
        state.err = jpeg_std_error(&errors);
        state.client_data = this;
        errors.error_exit = [](j_common_ptr failed) { std::longjmp(of(failed->client_data).back, 1); };
        errors.output_message = [](j_common_ptr) {};
        destination.init_destination = [](j_compress_ptr encoder) { of(encoder->client_data).emptyBuffer(); };
        // The library may count in copies of its own while it encodes, so the count here can be
        // old: if it still said 4096, take would append nothing. TRUE says that there is room
        // again.
        destination.empty_output_buffer = [](j_compress_ptr encoder) -> boolean {
            JpegEncoder& self = of(encoder->client_data);
            self.destination.free_in_buffer = 0;  // the buffer is full, whatever the count says
            self.take();
            return TRUE;
        };
        // Here the count is right, and only the used part of the last buffer is added.
        destination.term_destination = [](j_compress_ptr encoder) { of(encoder->client_data).take(); };
    }

    static JpegEncoder& of(void* data) { return *static_cast<JpegEncoder*>(data); }
    void emptyBuffer() {
        destination.next_output_byte = buffer;
        destination.free_in_buffer = sizeof(buffer);
    }
    void take() {
        // With 1000 bytes still free, the first 3096 are appended.
        bytes.append(reinterpret_cast<char*>(buffer), sizeof(buffer) - destination.free_in_buffer);
        emptyBuffer();
    }
};

/// The samples have a byte each: one for a grey pixel, or three.
std::string encodeSamples(const unsigned char* samples, int width, int height, int channels, int quality) {
    const auto encoder = std::make_unique<JpegEncoder>();
    jpeg_compress_struct& state = encoder->state;
    // Errors of the calls below land here, and what was collected so far is dropped.
    if (setjmp(encoder->back)) {
        jpeg_destroy_compress(&state);
        return {};
    }
    jpeg_create_compress(&state);
    state.dest = &encoder->destination;
    state.image_width = static_cast<JDIMENSION>(width);
    state.image_height = static_cast<JDIMENSION>(height);
    state.input_components = channels;
    state.in_color_space = channels == 1 ? JCS_GRAYSCALE : JCS_RGB;
    // Chooses the file's colours by in_color_space, which must be set before. It also sets a
    // quality, so the wanted one has to come after.
    jpeg_set_defaults(&state);
    jpeg_set_quality(&state, quality, TRUE);
    jpeg_start_compress(&state, TRUE);
    while (state.next_scanline < state.image_height) {
        // The library's signature wants a mutable row, though it only reads it. Rows follow each
        // other without gaps.
        auto* row =
            const_cast<JSAMPLE*>(samples + size_t(channels) * state.image_width * state.next_scanline);
        jpeg_write_scanlines(&state, &row, 1);
    }
    jpeg_finish_compress(&state);
    jpeg_destroy_compress(&state);
    // Complete only after jpeg_finish_compress, which hands over the last buffer.
    return std::move(encoder->bytes);
}

std::string encodePng(const std::string& pixels, int width, int height, int channels) {
    constexpr png_uint_32 kFormats[] = {PNG_FORMAT_GRAY, PNG_FORMAT_GA, PNG_FORMAT_RGB, PNG_FORMAT_RGBA};
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(width);
    image.height = static_cast<png_uint_32>(height);
    // Needs 1 to 4 channels, which encodeImage makes sure of.
    image.format = kFormats[channels - 1];
    // An upper bound for the packed size, so one call is enough; `size` then says how much was
    // used.
    std::string bytes(PNG_IMAGE_PNG_SIZE_MAX(image), '\0');
    png_alloc_size_t size = bytes.size();
    const bool done = png_image_write_to_memory(&image, bytes.data(), &size, 0, pixels.data(), 0, nullptr);
    bytes.resize(done ? size : 0);
    return bytes;
}

/// Grey is taken from red.
std::string withChannels(const unsigned char* pixels, size_t count, int channels) {
    // Two channels take places 0 and 3: the pixel 10, 20, 30, 40 becomes 10, 40.
    constexpr int kPlaces[][4] = {{0}, {0, 3}, {0, 1, 2}, {0, 1, 2, 3}};
    std::string bytes;
    bytes.reserve(count * channels);
    for (const auto* end = pixels + 4 * count; pixels < end; pixels += 4)
        for (int i = 0; i < channels; ++i) bytes += static_cast<char>(pixels[kPlaces[channels - 1][i]]);
    return bytes;
}

}  // namespace

// The caller has to bring at least 3 * width * height bytes.
std::string encodeJpeg(const std::vector<unsigned char>& rgb, int width, int height, int quality) {
    return encodeSamples(rgb.data(), width, height, 3, quality);
}

std::string encodeImage(ImageFormat format, const unsigned char* pixels, int width, int height,
                        int channels) {
    // Multiplied in 64 bits, as 65,536 by 65,536 would overflow an int.
    if (!pixels || width < 1 || height < 1 || int64_t{width} * height > kMostPixels) return {};
    if (channels < 1 || channels > 4) return {};
    // Alpha is dropped: 2 channels become 1, and 4 become 3. This must come before the bytes are
    // picked.
    if (format == ImageFormat::Jpeg) channels = channels < 3 ? 1 : 3;
    const std::string bytes = withChannels(pixels, size_t(width) * size_t(height), channels);
    constexpr int kQuality = 90;
    if (format == ImageFormat::Jpeg)
        return encodeSamples(reinterpret_cast<const unsigned char*>(bytes.data()), width, height, channels,
                             kQuality);
    return format == ImageFormat::Tiff ? encodeTiff(bytes, width, height, channels)
                                       : encodePng(bytes, width, height, channels);
}
