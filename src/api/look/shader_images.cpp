// Shaders whose textures become images.
#include <memory>
#include <new>

#include "api/look/combined.h"
#include "images/formats.h"
#include "shading/asks.h"
#include "shading/textures/textures.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoTexture.h"

static bool write(const VoPixel* pixels, int resolution, const char* fileName, VoPixFile::Format format) {
    VoPixFile file;
    if (file.openForWrite(fileName, resolution, resolution, 4, format) != kSuccess) return false;
    // With a resolution of 4 the rows go out as 3, 2, 1, 0, starting at pixels 12, 8, 4 and 0. The
    // counter has to be signed, or the loop would never see it fall below zero.
    for (int row = resolution - 1; row >= 0; --row)  // the picture begins with its lowest one
        if (file.write(pixels + size_t(row) * size_t(resolution)) < 0) return false;
    // A failed close makes the whole write fail, so the caller won't build a texture on an image
    // that wasn't finished.
    return file.close() == kSuccess;
}

VoShader* VoShader::convertEnvironmentToFileTexture(int resolution, const char* fileName,
                                                    VoPixFile::Format format, bool ofImage) {
    // Widened before multiplying, because an int overflows here: 65536 * 65536 is 4294967296. The
    // short circuit also keeps zero and negative sizes away from the allocation below.
    if (!isValid() || resolution < 1 || int64_t{resolution} * resolution > kMostPixels || !fileName)
        return nullptr;
    const std::unique_ptr<VoPixel[]> pixels(new (std::nothrow)
                                                VoPixel[size_t(resolution) * size_t(resolution)]);
    // A failed allocation leaves texture null too, so the single test below covers both no memory
    // and no texture.
    const std::unique_ptr<VoTexture> texture(pixels ? firstTexture() : nullptr);
    if (!texture) return nullptr;
    // Moves one wrapper along the shader's textures until one can supply a picture, and gives up
    // at the end of the list. Nothing has been written or created up to this point.
    while (texture->environmentPixMap(pixels.get(), resolution, ofImage) != kSuccess)
        if (nextTextureD(texture.get()) != kSuccess) return nullptr;
    if (!write(pixels.get(), resolution, fileName, format)) return nullptr;

    auto shader = std::make_unique<VoShader>();
    if (shader->create() != kSuccess) return nullptr;
    VoTexture* added = nullptr;
    const bool done = shader->addTexture("color", "file", &added) == kSuccess;
    const std::unique_ptr<VoTexture> image(added);
    // The test of done comes first because image may be null if addTexture failed. On success the
    // caller takes over the wrapper.
    if (done && image->setFilename(fileName) == kSuccess) return shader.release();
    // The unique_ptr only frees the wrapper. The shader that create filed has to be deleted
    // explicitly, or it would remain in the list.
    shader->deleteObject();
    return nullptr;
}

// Looks at the shader's direct members only, not at textures mapped onto those textures. A solid
// texture that is switched off doesn't count.
static bool hasSolidTexture(const IR_ShaderEntry* shader) {
    for (const IR_ShaderEntry* each = shader->members; each; each = each->next) {
        const auto* texture = static_cast<AR_TextureInfo*>(each->record);
        if (texture->active && texture->kind().form == AR_TextureForm::Solid) return true;
    }
    return false;
}

VoShader* VoShader::convertSolidToFileTexture(VoDagNode* node, int resolution, bool smooth,
                                              const char* fileName) {
    constexpr int kLeast = 8, kMost = 1024;
    auto* record = recordOf<Dag_node>(node);
    if (!isValid() || !record || !fileName || resolution < kLeast || resolution > kMost) return nullptr;
    // Checked before copying, so a shader with nothing to bake doesn't bring a short-lived copy
    // into the list.
    if (!hasSolidTexture(recordOf<IR_ShaderEntry>(this))) return nullptr;
    std::unique_ptr<VoShader> copy(copyObject());
    if (!copy) return nullptr;
    // The baking is given the copy, so this shader isn't the one being converted.
    if (shadingAsks.bakeSolidTextures(api::infoOf(copy.get()), record, resolution, smooth, fileName))
        return copy.release();
    copy->deleteObject();
    return nullptr;
}
