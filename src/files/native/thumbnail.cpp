#include "files/native/thumbnail.h"

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <memory>
#include <utility>

#include "files/native/header_lines.h"
#include "packets/streams.h"

namespace {

constexpr int kQuality = 75;
constexpr size_t kLineWidth = 76;
constexpr char kBegin[] = "thumbnail JPEG\n";
constexpr char kEnd[] = "thumbnail end\n";
constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

struct Thumbnail {
    int width = 0;
    int height = 0;
    std::vector<unsigned char> rgb;
};

Thumbnail& thumbnailImage() {
    static Thumbnail image;
    return image;
}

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

void setThumbnailImage(const unsigned char* pixels, int width, int height) {
    Thumbnail& image = thumbnailImage();
    image = {};
    if (!pixels || width < 1 || height < 1) return;
    const size_t row = size_t{3} * static_cast<size_t>(width);
    image.width = width;
    image.height = height;
    for (int y = height - 1; y >= 0; --y)
        image.rgb.insert(image.rgb.end(), pixels + row * static_cast<size_t>(y),
                         pixels + row * (static_cast<size_t>(y) + 1));
}

std::string encodeJpeg(const std::vector<unsigned char>& rgb, int width, int height) {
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
    jpeg_set_quality(&state, kQuality, TRUE);
    jpeg_start_compress(&state, TRUE);
    while (state.next_scanline < state.image_height) {
        auto* row = const_cast<JSAMPLE*>(rgb.data() + size_t{3} * state.image_width * state.next_scanline);
        jpeg_write_scanlines(&state, &row, 1);
    }
    jpeg_finish_compress(&state);
    jpeg_destroy_compress(&state);
    return std::move(encoder->bytes);
}

std::string encodeBase64(const std::string& bytes) {
    std::string text;
    for (size_t at = 0; at < bytes.size(); at += 3) {
        unsigned group = 0;
        for (size_t i = 0; i < 3; ++i)
            group = group << 8 | (at + i < bytes.size() ? static_cast<unsigned char>(bytes[at + i]) : 0U);
        for (size_t i = 0; i < 4; ++i)
            text += at + i <= bytes.size() ? kDigits[group >> (18 - 6 * i) & 63] : '=';
    }
    return text;
}

std::string decodeBase64(const std::string& text) {
    std::string bytes;
    unsigned group = 0;
    int digits = 0;
    bool reported = false;
    for (const char character : text) {
        if (character == '=') continue;
        const size_t digit = kDigits.find(character);
        if (digit == kDigits.npos && !reported) {
            std::printf("Error decoding: %d : -1\n", character);
            reported = true;  // one line is enough for a damaged file
        }
        group = group << 6 | (digit & 63);
        if (++digits % 4) continue;
        for (int shift = 16; shift >= 0; shift -= 8) bytes += static_cast<char>(group >> shift);
    }
    const int left = digits % 4;
    group <<= 6 * (4 - left);
    for (int i = 0; i + 1 < left; ++i) bytes += static_cast<char>(group >> (16 - 8 * i));
    return bytes;
}

void writeThumbnailBlock(ioBufferedStreamOutput& stream) {
    const Thumbnail& image = thumbnailImage();
    if (image.rgb.empty()) return;
    const std::string text = encodeBase64(encodeJpeg(image.rgb, image.width, image.height));
    if (text.empty()) return;
    stream.writeString(kBegin);
    for (size_t at = 0; at < text.size(); at += kLineWidth)
        stream.printf("Th %s\n", text.substr(at, kLineWidth).c_str());
    stream.writeString(kEnd);
}

void readSceneThumbnail(const char* fileName, std::vector<unsigned char>& jpeg) {
    jpeg.clear();
    ioBufferedStreamInput stream;
    if (!fileName || !stream.openFile(fileName)) return;

    std::string text;
    std::string line;
    bool inEntries = false;
    bool inside = false;
    while (readHeaderLine(stream, line)) {
        if (line[0] == '@') {
            if (inEntries) return;  // the packets begin, and there was no whole picture
            inEntries = true;
            continue;
        }
        const HeaderEntry entry(line);
        if (inEntries && entry.key == "thumbnail") {
            if (inside) break;
            inside = true;
        } else if (inside) {
            text += entry.value;
        }
    }
    const std::string bytes = decodeBase64(text);
    jpeg.assign(bytes.begin(), bytes.end());
}
