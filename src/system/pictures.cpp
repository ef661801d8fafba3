#include "system/pictures.h"

#include <cstdio>

#include "base/os/files.h"
#include "base/report.h"
#include "images/encode.h"

namespace {

bool writeFile(const std::string& path, const std::string& bytes) {
    qxOS::File file(path);
    size_t done = 0;
    return !file.open(qxOS::File::Write) && !file.write(bytes.data(), bytes.size(), done) && !file.close();
}

}  // namespace

std::string localPath(const std::string& address) {
    const qxOS::URL url(address);
    return url.isLocalFile() ? url.getPath() : address;
}

int writeImageFile(const std::string& path, int width, int height, const unsigned char* pixels, bool exact) {
    const ImageFormat format = exact ? ImageFormat::Png : ImageFormat::Jpeg;
    return saveWhole(path, encodeImage(format, pixels, width, height, 3));
}

bool saveWhole(const std::string& path, const std::string& bytes) {
    const std::string temporary = bytes.empty() ? "" : qxOS::CreateTemporaryFileName();
    if (temporary.empty()) return false;

    const bool done = writeFile(temporary, bytes) && !qxOS::CopyFileTo(temporary, localPath(path));
    std::remove(temporary.c_str());
    if (!done) rptError("couldn't open image %s for writing <%s>\n", path.c_str(), "");
    return done;
}

std::string readWhole(const std::string& path) {
    qxOS::File file(path);
    if (file.open(qxOS::File::Read) || file.size() < 0) return {};
    std::string bytes(static_cast<size_t>(file.size()), '\0');
    size_t done = 0;
    if (file.read(bytes.data(), bytes.size(), done)) return {};
    bytes.resize(done);
    return bytes;
}
