// What is seen of image planes.
#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "display/canvases/picture_files.h"
#include "images/image_planes.h"
#include "paint/layers.h"
#include "render/textures/colors.h"
#include "shading/textures/image_names.h"
#include "system/pictures.h"
#include "system/user_messages.h"
#include "universe/universe.h"

namespace {

// Nothing is kept here, so IMG_shown reads the file of an unpainted plane at every call.
PaintPicture read(const std::string& file) {
    return SID_decode_picture(readWhole(AR_expand_image_name(file)));
}

AR_Hsv hsvOf(const uint8_t* color) {
    return AR_rgb_to_hsv(float(color[0]) / 255, float(color[1]) / 255, float(color[2]) / 255);
}

/// Tells pixels of the key's colour from others.
class Key {
 public:
    explicit Key(const VW_Image& plane) : m_plane(plane), m_key(hsvOf(plane.key)) {}

    bool hides(const PaintPixel& pixel) const {
        const AR_Hsv color = hsvOf(pixel.data());
        // Hues lie on a circle, so the shorter way round counts, as a part of 180 degrees. From
        // 350 to 10 the difference is 340, or 1.89; 2 - 1.89 leaves 0.11, which is 20 degrees.
        const float away = std::abs(color.hue - m_key.hue) / 180;
        const bool isKey = isNear(std::min(away, 2 - away), 0) &&
                           isNear(std::abs(color.saturation - m_key.saturation), 1) &&
                           isNear(std::abs(color.value - m_key.value), 2);
        // showsKey turns the choice round: pixels of the key's colour stay and the others are
        // hidden.
        return isKey != m_plane.showsKey;
    }

 private:
    // With a range of 0 the strict comparison would fail even for the key's own colour. The least
    // range lies just above one step of a byte, 1 / 255 or about 0.0039.
    bool isNear(float difference, int range) const {
        constexpr float kLeast = 0.004F;
        return difference < std::max(m_plane.keyRanges[range], kLeast);
    }
    // A reference, so a Key must not outlive its plane. The key's colour is converted just once,
    // in the constructor.
    const VW_Image& m_plane;
    AR_Hsv m_key;
};

// Alpha is changed like the colours. A value of 100 with gain 1.5 and offset 0.2 becomes 150 + 51
// = 201. Clamping has to come before the conversion to a byte, which can't hold anything outside 0
// to 255.
PaintPixel graded(const VW_Image& plane, PaintPixel pixel) {
    for (size_t i = 0; i < pixel.size(); ++i) {
        const float value = float(pixel[i]) * plane.gain[i] + 255 * plane.offset[i];
        pixel[i] = uint8_t(std::lround(std::clamp(value, 0.0F, 255.0F)));
    }
    return pixel;
}

/// Calls change(pixel, x, y) for all that lie in the picture. Plain tiles stay plain where the place doesn't count.
template <class Change>
void changePixels(PaintPicture& picture, bool byPlace, Change change) {
    constexpr int kSide = PaintPicture::kTileSide;
    const auto across = size_t(picture.tilesAcross());
    // Tiles are worked on in parallel, so `change` must not write to anything shared. Each task
    // replaces no tile but its own.
    qxUtil::parallelFor(picture.tiles().size(), 1, [&](size_t i) {
        const PaintPicture::Tile& tile = picture.tiles()[i];
        // One call is enough for a tile of a single colour, unless the result depends on the
        // place; then it has to be spelled out pixel by pixel.
        if (!tile.pixels && !byPlace) return picture.setTile(i, {change(tile.plain, 0, 0), nullptr});
        // Written to new pixels, as the old ones are held by a shared pointer and may belong to
        // other copies of the picture, such as the plane's painted one.
        auto changed = std::make_shared<PaintPicture::TilePixels>();
        const int left = int(i % across) * kSide, bottom = int(i / across) * kSide;
        // Whole tiles are walked, so x and y can lie beyond the picture's edge in the last ones.
        for (int y = 0; y < kSide; ++y)
            for (int x = 0; x < kSide; ++x) {
                const auto at = size_t(y * kSide + x);
                (*changed)[at] = change(tile.pixels ? (*tile.pixels)[at] : tile.plain, left + x, bottom + y);
            }
        picture.setTile(i, {{}, std::move(changed)});
    });
}

/// Where the mask is black, or transparent, nothing stays. It is as large as the picture, whatever its pixels.
void cutBy(const PaintPicture& mask, PaintPicture& picture) {
    // Without a readable mask the picture stays uncut.
    if (mask.isEmpty()) return;
    changePixels(picture, true, [&](PaintPixel pixel, int x, int y) {
        // Takes the mask's pixel at the same relative place: with a mask 512 wide and a picture
        // 1024 wide, x = 300 reads 150. The products are made in 64 bits so that they can't
        // overflow.
        const PaintPixel there = mask.pixel(int(int64_t{x} * mask.width() / picture.width()),
                                            int(int64_t{y} * mask.height() / picture.height()));
        const float light = AR_luminance({float(there[0]), float(there[1]), float(there[2]), 0});
        // The mask can lower the alpha but not raise it. At full light, an alpha of 200 under a
        // mask alpha of 128 becomes 100.
        pixel[3] = uint8_t(std::lround(float(pixel[3]) * std::min(light, 1.0F) * float(there[3]) / 255));
        return pixel;
    });
}

/// The part of the picture from this corner on, which it fills again and again where it repeats.
PaintPicture repeated(const PaintPicture& picture, PaintPicture part, int64_t left, int64_t bottom,
                      const bool (&repeats)[2]) {
    const auto inside = [](int64_t at, int64_t size, bool isAgain) {
        // The remainder of a negative number is negative in C++: -3 % 10 is -3, and adding 10 and
        // taking the remainder again gives 7.
        if (isAgain) at = (at % size + size) % size;
        // Places outside on either side become -1, which also keeps far negative ones within an
        // int.
        return at < size ? int(std::max(at, int64_t{-1})) : -1;
    };
    changePixels(part, true, [&](const PaintPixel&, int x, int y) {
        return picture.pixel(inside(left + x, picture.width(), repeats[0]),
                             inside(bottom + y, picture.height(), repeats[1]));
    });
    return part;
}

// A crop that rounds to less than a pixel, or to a size no picture can have, leaves the picture
// whole. Repeats need the pixel by pixel way; otherwise a stack with a single layer does the
// cutting.
PaintPicture cropped(PaintPicture picture, const VW_Image& plane) {
    const IMG_Rectangle& crop = plane.crop;
    const auto width = std::lround(crop.width), height = std::lround(crop.height);
    if (width < 1 || height < 1 || !PaintPicture::isSize(width, height)) return picture;
    if (plane.repeats[0] || plane.repeats[1])
        return repeated(picture, PaintPicture(int(width), int(height)), int32_t(std::lround(crop.x)),
                        int32_t(std::lround(crop.y)), plane.repeats);
    LayerStack part(static_cast<int>(width), static_cast<int>(height));
    PNT_add_layer(part, "", std::move(picture));
    // The layer moves against the crop's corner: with the corner at 30, 20 the offset is -30, -20,
    // and that pixel lands at 0, 0.
    part.layers[0].offset[0] = int32_t(-std::lround(crop.x));
    part.layers[0].offset[1] = int32_t(-std::lround(crop.y));
    return PNT_composite(part);
}

void setSize(VW_Image& plane, const PaintPicture& picture) {
    plane.size[0] = picture.width();
    plane.size[1] = picture.height();
}

}  // namespace

bool IMG_set_file(VW_Image& plane, const std::string& file) {
    plane.picture.file = file;
    // Has to go, since IMG_shown prefers a painted picture to the file. The place and the crop are
    // left as they were.
    plane.painted = PaintPicture();
    const PaintPicture picture = read(file);
    setSize(plane, picture);
    // An empty name is a way to clear the plane, so it gives no warning.
    if (picture.isEmpty() && !file.empty())
        api_warning_printf("Warning: Could not load image file '%s'\n", file.c_str());
    return !picture.isEmpty();
}

void IMG_paint(VW_Image& plane, PaintPicture picture) {
    plane.painted = std::move(picture);
    setSize(plane, plane.painted);
}

bool IMG_save(VW_Image& plane, ImageFormat format) {
    const std::string found = AR_expand_image_name(plane.picture.file);
    // If the name can't be expanded to a path, it is used as it stands, so that a new file can be
    // written.
    const std::string& path = found.empty() ? plane.picture.file : found;
    if (path.empty() || !saveWhole(path, SID_encode_picture(plane.painted, format))) return false;
    // Given up only after the file is written, so a failed save loses nothing. From here on
    // IMG_shown reads the file.
    plane.painted = PaintPicture();
    return true;
}

// Changes names only: sizes and painted pictures aren't brought up to date. The visitor must not
// add or delete planes, as the list is being walked.
void IMG_each_file_name(const std::function<void(std::string&)>& visit) {
    const VO_Universe* const universe = VO_getUniverse();
    if (!universe || !universe->imagePlanes) return;
    for (const auto& plane : universe->imagePlanes->all)
        for (IMG_Source* source : {&plane->picture, &plane->mask})
            if (!source->file.empty()) visit(source->file);
}

PaintPicture IMG_shown(const VW_Image& plane) {
    PaintPicture picture = plane.painted.isEmpty() ? read(plane.picture.file) : plane.painted;
    if (picture.isEmpty()) return picture;
    const Key key(plane);
    const bool hasKey = plane.cut == IMG_Cut::Key;
    // The key is compared with the colours before grading. A hidden pixel becomes a blank one and
    // skips the grading, so no offset brings it back.
    changePixels(picture, false, [&](const PaintPixel& pixel, int, int) {
        return hasKey && key.hides(pixel) ? PaintPixel() : graded(plane, pixel);
    });
    // Comes before the crop, because the mask is stretched over the whole picture.
    if (plane.cut == IMG_Cut::Mask) cutBy(read(plane.mask.file), picture);
    return cropped(std::move(picture), plane);
}
