#include "system/pictures.h"

#include <cstdio>
#include <vector>

#include "base/files.h"
#include "base/report.h"
#include "images/encode.h"

namespace {

std::vector<unsigned char> withoutFourthBytes(const unsigned char* pixels, size_t count) {
    std::vector<unsigned char> rgb;
    rgb.reserve(3 * count);
    for (size_t i = 0; i < count; ++i, pixels += 4) rgb.insert(rgb.end(), pixels, pixels + 3);
    return rgb;
}

bool writeFile(const std::string& path, const std::string& bytes) {
    qxOS::File file(path);
    size_t done = 0;
    return !file.open(qxOS::File::Write) && !file.write(bytes.data(), bytes.size(), done) && !file.close();
}

}  // namespace

int writeImageFile(const std::string& path, int width, int height, const unsigned char* pixels, bool exact) {
    if (!pixels || width < 1 || height < 1) return 0;
    constexpr int kQuality = 90;
    const auto rgb = withoutFourthBytes(pixels, size_t(width) * size_t(height));
    const std::string bytes =
        exact ? encodePng(rgb, width, height) : encodeJpeg(rgb, width, height, kQuality);
    const std::string temporary = bytes.empty() ? "" : qxOS::CreateTemporaryFileName();
    if (temporary.empty()) return 0;

    const qxOS::URL address(path);
    const std::string target = address.isLocalFile() ? address.getPath() : path;
    const bool done = writeFile(temporary, bytes) && !qxOS::CopyFileTo(temporary, target);
    std::remove(temporary.c_str());
    if (!done) rptError("couldn't open image %s for writing <%s>\n", path.c_str(), "");
    return done;
}
