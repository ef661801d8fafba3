/*
 * Fetches the preview of a scene file at most once: the thumbnail inside the file comes first, the
 * picture beside it is the fallback, and the decoded pixels stay in the object.
 */
#include "files/native/icon.h"

#include <strings.h>

#include "base/os/files.h"
#include "files/native/thumbnail.h"
#include "images/decode.h"
#include "system/pictures.h"
#include "system/projects.h"

namespace {

std::string pictureOf(const std::string& path) {
    std::vector<unsigned char> jpeg;
    readSceneThumbnail(path.c_str(), jpeg);
    return jpeg.empty() ? readWhole(path + ".ICON") : std::string(jpeg.begin(), jpeg.end());
}

}  // namespace

void VO_iconData::load(const std::string& fileName) {
    const qxOS::Filename name(fileName);
    if (!m_mayLoad || strcasecmp(name.baseSuffix().c_str(), "wire") != 0) return;
    // Cleared before the picture is read or decoded. A name with another suffix returned above and
    // leaves the one attempt for a later call.
    m_mayLoad = false;
    const std::string path =
        name.isAbsolute() ? fileName : projectPathFor(PROJECT_MODELS, fileName).fullPath();
    std::optional<DecodedImage> image = decodeImage(pictureOf(path));
    if (!image) return;
    m_width = image->width;
    m_height = image->height;
    m_pixels = std::move(image->pixels);
}
