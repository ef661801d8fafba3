#include "files/native/thumbnail.h"

#include <cstdio>
#include <utility>

#include "files/native/header_lines.h"
#include "images/encode.h"
#include "packets/streams.h"

namespace {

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
