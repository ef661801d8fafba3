/*
 * Loads image files by name and shares the decoded pictures. AR_picture expands the name and asks
 * the one Pictures object, which compares the file's times and size with those of its last reading
 * and decodes again when they differ. Its weak pointers find pictures that somebody still holds,
 * while Kept items in the global cache hold them strongly for later use. AR_picture_written drops
 * the record of a file, so that the next request reads it afresh, and counts up.
 */
#include "render/textures/pictures.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_map>

#include "base/cache.h"
#include "base/os/files.h"
#include "images/files.h"
#include "images/sampled.h"
#include "shading/textures/image_names.h"
#include "system/pictures.h"
#include "system/user_messages.h"

namespace {

using Picture = std::shared_ptr<const SampledImage>;

constexpr int kMostPixelsAcross = 8192;  // the shorter way

/// A red question mark on white.
Picture questionMark() {
    static constexpr int kSide = 64;
    static constexpr double kHalfLine = 4, kRadius = 12, kMiddleX = 32, kMiddleY = 22, kStemEnd = 41,
                            kDotY = 55;
    // Drawn at the first need, then shared by whatever asks for it.
    static const Picture mark = [] {
        DecodedImage image{.width = kSide, .height = kSide, .channels = 3, .pixels = {}};
        for (int row = 0; row < kSide; ++row)
            for (int column = 0; column < kSide; ++column) {
                // Measured from the middle of the bow to the middle of the pixel; y grows
                // downwards.
                const double x = column + 0.5 - kMiddleX, y = row + 0.5 - kMiddleY;
                // The bow runs from the left over the top and the right to the bottom, and goes on as the stem.
                const double bow =
                    x < 0 && y > 0 ? std::hypot(x + kRadius, y) : std::abs(std::hypot(x, y) - kRadius);
                // The distance to a vertical line from y = 12 to y = 19.
                const double stem = std::hypot(x, y - std::clamp(y, kRadius, kStemEnd - kMiddleY));
                const double dot = std::hypot(x, y - (kDotY - kMiddleY)) - 1;
                // Edges fade over one pixel: at a distance of 4 from the nearest stroke the ink is
                // 0.5.
                const double ink = std::clamp(kHalfLine + 0.5 - std::min({bow, stem, dot}), 0.0, 1.0);
                const auto mix = [&](int red) { return static_cast<unsigned char>(255 + ink * (red - 255)); };
                image.pixels.insert(image.pixels.end(), {mix(199), mix(0), mix(0), 255});
            }
        return std::make_shared<SampledImage>(std::move(image));
    }();
    return mark;
}

/// Keeps a picture in memory while there is room, also when no texture shows it any more.
struct Kept final : qxUtil::CacheItem {
    Kept(qxUtil::CacheGroupBase& group, std::string p, Picture i = nullptr)
        : CacheItem(group), path(std::move(p)), image(std::move(i)) {}
    // Counts the pixels as well, as they are nearly all of what an item takes.
    size_t byteSize() const override { return sizeof *this + (image ? image->byteSize() : 0); }

    std::string path;
    Picture image;
};

class Pictures final : public qxUtil::CacheGroup<Kept> {
 public:
    Picture get(const std::string& path) {
        qxOS::FileStatus file;
        if (qxOS::File(path).query(file)) return nullptr;
        // A new path gets an empty entry, whose weak pointer yields null and so leads to a
        // reading.
        Loaded& loaded = m_loaded[path];
        Picture image = loaded.image.lock();
        if (image && loaded.time == file.modificationTime && loaded.nanoseconds == file.nanoseconds &&
            loaded.size == file.size) {
            // The key needs no image, because itemOrder compares paths alone.
            qxUtil::getGlobalCache().find(Kept(*this, path));
            return image;
        }
        image = read(path);
        // A failed reading leaves a null image here, so the next call tries again.
        loaded = {image, file.modificationTime, file.nanoseconds, file.size};
        if (image) qxUtil::getGlobalCache().insert(std::make_unique<Kept>(*this, path, image));
        return image;
    }

    void forget(const std::string& path) { m_loaded.erase(path); }

 private:
    struct Loaded {
        std::weak_ptr<const SampledImage> image;
        int64_t time = 0, nanoseconds = 0, size = 0;
    };

    static Picture read(const std::string& path) {
        std::optional<DecodedImage> image = decodeImageFile(readWhole(path));
        return image ? std::make_shared<SampledImage>(std::move(*image)) : nullptr;
    }
    bool itemOrder(const Kept& a, const Kept& b) const override { return a.path < b.path; }

    std::unordered_map<std::string, Loaded> m_loaded;
};

void warnOnce(const char* format, const std::string& name) {
    static std::set<std::string> told;
    // Format and name form the key together, so one name can be reported both as not found and as
    // not opened.
    if (told.insert(format + name).second) api_warning_printf(format, name.c_str());
}

Pictures& pictures() {
    static Pictures all;
    return all;
}

}  // namespace

static int written = 0;

void AR_picture_written(const std::string& path) {
    // The name is expanded as in AR_picture, since m_loaded goes by expanded paths.
    pictures().forget(AR_expand_image_name(path));
    ++written;
}
int AR_pictures_written() {
    return written;
}

Picture AR_picture(const std::string& name) {
    if (name.empty()) return nullptr;
    const std::string path = AR_expand_image_name(name);
    if (path.empty()) {
        warnOnce("Warning: Couldn't find texture file '%s'\n", name);
        return questionMark();
    }
    Picture image = pictures().get(path);
    if (!image) {
        warnOnce("Warning: Couldn't open texture file '%s'\n", name);
        return questionMark();
    }
    // The shorter side decides: 20000 by 4000 passes, 9000 by 9000 doesn't. Unlike the warnings,
    // this error comes with each call.
    if (std::min(image->width(), image->height()) <= kMostPixelsAcross) return image;
    api_error_printf("Error: Texture file %s too big\n", path.c_str());
    return nullptr;
}
