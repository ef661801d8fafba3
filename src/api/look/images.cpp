// Image files and pixels.
#include <algorithm>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "api/core/guards.h"
#include "base/os/files.h"
#include "images/decode.h"
#include "images/encode.h"
#include "images/scale.h"
#include "render/textures/pictures.h"
#include "system/pictures.h"
#include "vorel/VoImageUtilityExt.h"
#include "vorel/VoPixFile.h"

struct VoPixFile::Open {
    DecodedImage image;
    size_t place = 0;    ///< of the next row, in bytes
    std::string target;  ///< empty for a file that is read

    size_t rowSize() const { return size_t(image.width) * sizeof(VoPixel); }
};

VoPixFile::VoPixFile() = default;
VoPixFile::~VoPixFile() {
    close();
}

VoStatusCode VoPixFile::openForRead(const char* fileName) {
    if (m_open) return kAlreadyCreated;
    if (!fileName) return kInvalidArgument;
    std::optional<DecodedImage> image = decodeImage(readWhole(fileName));
    if (!image) return kFailure;
    m_open = std::make_unique<Open>();
    m_open->image = std::move(*image);
    return kSuccess;
}

static bool canHoldFile(const std::string& path) {
    const std::string folder = qxOS::Filename(path).dirname();
    qxOS::FileStatus around, there;
    return !qxOS::File(folder.empty() ? "." : folder).query(around) && around.isDirectory &&
           around.isWritable && !qxOS::File(path).query(there) && !there.isDirectory;
}

VoStatusCode VoPixFile::openForWrite(const char* fileName, int width, int height, int channels,
                                     Format format) {
    if (m_open) return kAlreadyCreated;
    if (!fileName || std::ranges::find(kImageFormats, ImageFormat(format)) == std::end(kImageFormats))
        return kInvalidArgument;
    if (width < 1 || height < 1 || int64_t{width} * height > kMostPixels || channels < 1 || channels > 4)
        return kInvalidArgument;
    if (!canHoldFile(fileName)) return kFailure;
    m_open = std::make_unique<Open>();
    m_open->image = {ImageFormat(format), width, height, channels, {}};
    m_open->target = fileName;
    return kSuccess;
}

VoStatusCode VoPixFile::close() {
    const std::unique_ptr<Open> closed = std::move(m_open);
    if (!closed) return kInvalidArgument;
    if (closed->target.empty()) return kSuccess;
    const DecodedImage& image = closed->image;
    if (image.pixels.size() < closed->rowSize() * size_t(image.height)) return kFailure;
    const std::string bytes =
        encodeImage(image.format, image.pixels.data(), image.width, image.height, image.channels);
    if (!saveWhole(closed->target, bytes)) return kFailure;
    AR_picture_written(closed->target);
    return kSuccess;
}

VoStatusCode VoPixFile::fileFormat(Format& format) const {
    if (!m_open) return fail(39000);
    format = static_cast<Format>(m_open->image.format);
    return kSuccess;
}
int VoPixFile::width() const {
    return m_open ? m_open->image.width : -1;
}
int VoPixFile::height() const {
    return m_open ? m_open->image.height : -1;
}
int VoPixFile::numChannels() const {
    return m_open ? m_open->image.channels : -1;
}

int VoPixFile::read(VoPixel* scanline) {
    if (!m_open || !scanline || !m_open->target.empty()) return -1;
    if (m_open->place == m_open->image.pixels.size()) return -1;
    std::memcpy(scanline, m_open->image.pixels.data() + m_open->place, m_open->rowSize());
    m_open->place += m_open->rowSize();
    return 1;
}
int VoPixFile::write(const VoPixel* scanline) {
    if (!m_open || !scanline || m_open->target.empty()) return -1;
    std::vector<unsigned char>& pixels = m_open->image.pixels;
    if (pixels.size() == m_open->rowSize() * size_t(m_open->image.height)) return -1;
    const auto* bytes = reinterpret_cast<const unsigned char*>(scanline);
    pixels.insert(pixels.end(), bytes, bytes + m_open->rowSize());
    return 1;
}

// ---- Pixels

unsigned char* VoImageUtilityExt::CurrentWindowGrab(int, int) {
    return nullptr;
}

VoStatusCode VoImageUtilityExt::ScaleImage(void*& data, int width, int height, void*& scaled,
                                           int& scaledWidth, int& scaledHeight, float scale) {
    const ScaledImage image = scaleImage(static_cast<const unsigned char*>(data), width, height, scale);
    void* pixels = image.pixels.empty() ? nullptr : operator new(image.pixels.size(), std::nothrow);
    if (!pixels) return kFailure;
    std::memcpy(pixels, image.pixels.data(), image.pixels.size());
    scaled = pixels;
    scaledWidth = image.width;
    scaledHeight = image.height;
    return kSuccess;
}
