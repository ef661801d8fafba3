#include "images/encode.h"

#include <png.h>

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <memory>
#include <utility>

namespace {

/// Collects what the encoder makes, and comes back from its errors: by itself it ends the process.
struct JpegEncoder {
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
        destination.empty_output_buffer = [](j_compress_ptr encoder) -> boolean {
            JpegEncoder& self = of(encoder->client_data);
            self.destination.free_in_buffer = 0;  // the buffer is full, whatever the count says
            self.take();
            return TRUE;
        };
        destination.term_destination = [](j_compress_ptr encoder) { of(encoder->client_data).take(); };
    }

    static JpegEncoder& of(void* data) { return *static_cast<JpegEncoder*>(data); }
    void emptyBuffer() {
        destination.next_output_byte = buffer;
        destination.free_in_buffer = sizeof(buffer);
    }
    void take() {
        bytes.append(reinterpret_cast<char*>(buffer), sizeof(buffer) - destination.free_in_buffer);
        emptyBuffer();
    }
};

}  // namespace

std::string encodeJpeg(const std::vector<unsigned char>& rgb, int width, int height, int quality) {
    const auto encoder = std::make_unique<JpegEncoder>();
    jpeg_compress_struct& state = encoder->state;
    if (setjmp(encoder->back)) {
        jpeg_destroy_compress(&state);
        return {};
    }
    jpeg_create_compress(&state);
    state.dest = &encoder->destination;
    state.image_width = static_cast<JDIMENSION>(width);
    state.image_height = static_cast<JDIMENSION>(height);
    state.input_components = 3;
    state.in_color_space = JCS_RGB;
    jpeg_set_defaults(&state);
    jpeg_set_quality(&state, quality, TRUE);
    jpeg_start_compress(&state, TRUE);
    while (state.next_scanline < state.image_height) {
        auto* row = const_cast<JSAMPLE*>(rgb.data() + size_t{3} * state.image_width * state.next_scanline);
        jpeg_write_scanlines(&state, &row, 1);
    }
    jpeg_finish_compress(&state);
    jpeg_destroy_compress(&state);
    return std::move(encoder->bytes);
}

std::string encodePng(const std::vector<unsigned char>& rgb, int width, int height) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(width);
    image.height = static_cast<png_uint_32>(height);
    image.format = PNG_FORMAT_RGB;
    std::string bytes(PNG_IMAGE_PNG_SIZE_MAX(image), '\0');
    png_alloc_size_t size = bytes.size();
    const bool done = png_image_write_to_memory(&image, bytes.data(), &size, 0, rgb.data(), 0, nullptr);
    bytes.resize(done ? size : 0);
    return bytes;
}
