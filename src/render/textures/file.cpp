// Images from files.
#include "images/sampled.h"
#include "render/textures/patterns.h"
#include "render/textures/pictures.h"

namespace {

class Picture final : public AR_Pattern {
 public:
    // Wrapping is settled once here, for each direction by itself, so at() only has to adapt the
    // width to the blur.
    Picture(std::shared_ptr<const SampledImage> image, const AR_Preparation& with)
        : m_image(std::move(image)),
          m_blur(with.blur()),
          m_wrapsU(with.texture.uWrap && !with.texture.mirror &&
                   !with.isBare),  // mirrored tiles meet in equal edges
          m_wrapsV(with.texture.vWrap && !with.texture.mirror && !with.isBare) {}

    AR_Rgba at(float u, float v, float width, const AR_Spot&, AR_Rgba) const override {
        return m_image->at(u, v, m_blur(width), m_wrapsU, m_wrapsV);
    }

 private:
    std::shared_ptr<const SampledImage> m_image;
    AR_Blur m_blur;
    bool m_wrapsU, m_wrapsV;
};

// For files whose filter is off: the width is ignored, and no blur or wrapping is handed to the
// image.
class SinglePixels final : public AR_Pattern {
 public:
    explicit SinglePixels(std::shared_ptr<const SampledImage> image) : m_image(std::move(image)) {}
    AR_Rgba at(float u, float v, float, const AR_Spot&, AR_Rgba) const override {
        return m_image->pixelAt(u, v);
    }

 private:
    std::shared_ptr<const SampledImage> m_image;
};

// An object's own entry wins over the common image, even if its name is blank. An empty object
// name is not looked up.
std::string imageName(const AR_FileTexture& file, std::string_view object) {
    const AR_ObjectImage* own = object.empty() ? nullptr : file.objectImages.find(std::string(object));
    std::string name = own ? own->image : file.image;
    // A name of nothing but spaces becomes empty: npos + 1 is 0, so all of it is erased. This
    // comes before the extension, or the spaces would stay in front of the dot.
    name.erase(name.find_last_not_of(' ') + 1);
    // "wood" with a frameExtension of 7 becomes "wood.7". An empty name stays empty instead of
    // turning into ".7".
    if (!name.empty() && file.useExtension) name += "." + std::to_string(file.frameExtension);
    return name;
}

}  // namespace

AR_PatternOwner AR_pattern(const AR_FileTexture& file, const AR_Preparation& with) {
    std::shared_ptr<const SampledImage> image = AR_picture(imageName(file, with.object));
    // Without an image there is no pattern, so callers must expect null.
    if (!image) return nullptr;
    if (!file.filter) return std::make_unique<SinglePixels>(std::move(image));
    return std::make_unique<Picture>(std::move(image), with);
}
