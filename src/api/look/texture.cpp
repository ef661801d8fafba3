/*
 * Implements the VoTexture wrapper: type and place in the shader, walking its own child textures,
 * file images, and sampling. entryOf gives the list entry, used for parents and neighbours, while
 * api::textureOf gives the record, or null if it isn't of the kind asked for. Edits made directly
 * in a record are followed by announceChange, while setFilename goes through api::setValue.
 * Pictures and colours are computed behind shadingAsks.
 */
#include "vorel/VoTexture.h"

#include <algorithm>
#include <vector>

#include "api/core/guards.h"
#include "api/look/entries.h"
#include "api/look/textures.h"
#include "api/look/values.h"
#include "scene/item_kinds.h"
#include "shading/asks.h"
#include "shading/shader_entries.h"
#include "vorel/VoTextureNode.h"

namespace {

IR_ShaderEntry* entryOf(const VoTexture* texture) {
    return recordOf<IR_ShaderEntry>(texture);
}
const char* orNull(const std::string& text) {
    // The pointer leads into the string passed in, so that must be a string in a record and never
    // a temporary.
    return text.empty() ? nullptr : text.c_str();
}

}  // namespace

// Uses the same entries.def as VoShader, so a change there affects both classes.
#define LOOK_CLASS VoTexture
#define LOOK_HAS_PARAMETERS
#include "api/look/entries.def"

VoTexture::VoTexture() = default;
VoTexture::~VoTexture() = default;

VoObjectType VoTexture::type() const {
    return kTextureType;
}
VoStatusCode VoTexture::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    return Ir_delete_shader_entry(entryOf(this)) ? kSuccess : kFailure;
}

const char* VoTexture::textureType() const {
    const AR_TextureInfo* info = api::textureOf(this);
    return info ? info->kind().name : nullptr;
}
const char* VoTexture::fieldType() const {
    if (!isValid()) return nullptr;
    // The texture doesn't know its field. It is found by going through the parent's parameters
    // until one has a map to this very record. Null means that no parameter of the parent uses it.
    for (const AR_Parameter& parameter : Ir_parameters(entryOf(this)->parent, true))
        if (parameter.map() && parameter.map()->texture.get() == api::textureOf(this))
            return parameter.about.name;
    return nullptr;
}
bool VoTexture::isParametric() const {
    // False has two meanings: the texture is placed in space, or the wrapper is invalid.
    return isValid() && !api::textureOf(this)->isInSpace();
}
VoTextureNode* VoTexture::textureNode() const {
    return isValid() ? VoFriend::constructTextureNode(api::textureOf(this)->node) : nullptr;
}

// ---- Parameters

VoStatusCode VoTexture::parameter(VoShadingFields field, double& value) const {
    return isValid() ? api::getParameter(entryOf(this), field, value) : kInvalidWrapper;
}

// ---- Textures of its own

VoTexture* VoTexture::nextTexture(const VoTexture* texture) const {
    // Null asks for the first child, as in VoShader::nextTexture.
    if (!texture) return firstTexture();
    // The one passed in must be a child of this texture. Validity is tested before
    // entryOf(texture) is read, since the parent can only be taken from an entry that exists.
    const bool isOwn = isValid() && VoIsValid(texture) && entryOf(texture)->parent == entryOf(this);
    return isOwn ? api::textureBehind(texture) : nullptr;
}
VoStatusCode VoTexture::nextTextureD(VoTexture* texture) const {
    if (!isValid()) return kInvalidWrapper;
    // Each refusal has a code of its own: 51000 for an invalid texture, 51002 for one that belongs
    // to another parent. Keep this order, as the second test reads the entry that the first one
    // proves.
    if (!VoIsValid(texture)) return fail(51000);
    if (entryOf(texture)->parent != entryOf(this)) return fail(51002);
    return api::moveToNext(texture, 51003);
}

// ---- Images

const char* VoTexture::filename() const {
    const auto* file = api::textureOf<AR_FileTexture>(this);
    // Null stands both for a texture that isn't a file texture and for one whose file name is
    // empty.
    return file ? orNull(file->image) : nullptr;
}
VoStatusCode VoTexture::setFilename(const char* name) {
    if (!isValid()) return kInvalidWrapper;
    // Also guards the lambda below, which dereferences the result of as<AR_FileTexture>() without
    // a test.
    if (!api::textureOf<AR_FileTexture>(this)) return fail(51007);
    return api::setValue(
        api::textureOf(this),
        [](AR_TextureInfo& t) -> std::string& { return t.data.as<AR_FileTexture>()->image; },
        name ? name : "");
}

VoStatusCode VoTexture::addPerObjectPixEntry(const char* objectName, const char* fileName) {
    if (!isValid()) return kInvalidWrapper;
    if (!objectName) return fail(51015);
    auto* file = api::textureOf<AR_FileTexture>(this);
    if (!file) return fail(51018);
    // No earlier entry for the object is needed here, in contrast to setPerObjectPixFilename. A
    // null file name is stored as an empty one.
    file->objectImages.put(objectName, fileName ? fileName : "");
    // The table was changed in place and not through setValue, so the change has to be announced
    // here. The other two editing functions do the same.
    announceChange(api::textureOf(this));
    return kSuccess;
}
VoStatusCode VoTexture::setPerObjectPixFilename(const char* objectName, const char* fileName) {
    if (!isValid()) return kInvalidWrapper;
    if (!objectName) return fail(51009);
    auto* file = api::textureOf<AR_FileTexture>(this);
    if (!file) return fail(51012);
    AR_ObjectImage* found = file->objectImages.find(objectName);
    // Only changes an entry that is there. An unknown object is an error and doesn't create one.
    if (!found) return fail(51014);
    found->image = fileName ? fileName : "";
    announceChange(api::textureOf(this));
    return kSuccess;
}
VoStatusCode VoTexture::removePerObjectPixEntry(const char* objectName) {
    if (!isValid() || !objectName) return kInvalidWrapper;
    auto* file = api::textureOf<AR_FileTexture>(this);
    if (!file) return fail(51023);
    // An empty table is an error, but a name missing from a filled one is a success on the next
    // line, with no announcement because nothing changed.
    if (!file->objectImages.first()) return fail(51025);
    if (!file->objectImages.find(objectName)) return kSuccess;
    file->objectImages.erase(objectName);
    announceChange(api::textureOf(this));
    return kSuccess;
}

static const char* objectOf(const AR_ObjectImage* image) {
    return image ? image->object.c_str() : nullptr;
}
const char* VoTexture::firstPerObjectPixEntry() const {
    auto* file = api::textureOf<AR_FileTexture>(this);
    return file ? objectOf(file->objectImages.first()) : nullptr;
}
const char* VoTexture::nextPerObjectPixEntry(const char* objectName) const {
    auto* file = api::textureOf<AR_FileTexture>(this);
    // The walk keeps no state between calls: the caller passes the name it got last and receives
    // the one behind it, or null at the end.
    return file && objectName ? objectOf(file->objectImages.nextBehind(objectName)) : nullptr;
}
const char* VoTexture::getPerObjectPixFilename(const char* objectName) const {
    auto* file = api::textureOf<AR_FileTexture>(this);
    if (!file || !objectName) return nullptr;
    const AR_ObjectImage* found = file->objectImages.find(objectName);
    // An object without an entry falls back to the texture's own image. An entry with an empty
    // name doesn't fall back but gives null.
    return orNull(found ? found->image : file->image);
}

// ---- What it looks like

VoStatusCode VoTexture::environmentPixMap(VoPixel* pixels, int resolution, bool ofImage) const {
    // The caller's array must have room for resolution * resolution pixels; its size can't be
    // checked here.
    if (!pixels || resolution < 0) return kInvalidArgument;
    AR_TextureInfo* texture = api::textureOf(this);
    if (!texture) return kInvalidWrapper;
    if (texture->kind().form != AR_TextureForm::Environment) return kFailure;
    const auto* ball = texture->data.as<AR_BallTexture>();
    // For a ball with ofImage, the texture mapped onto its image takes the place of the ball.
    // There may be none, which is why texture is tested again before the picture is asked for.
    if (ofImage && ball) texture = ball->image.texture.get();
    const size_t count = size_t(resolution) * size_t(resolution);
    // The picture is made in a buffer of its own, so pixels is written only on success. With
    // nothrow, lack of memory becomes kNotCreated instead of an exception.
    const std::unique_ptr<uint32_t[]> picture(new (std::nothrow) uint32_t[count]);
    if (!picture) return kNotCreated;
    if (!texture || !shadingAsks.pictureAround(texture, resolution, picture.get())) return kFailure;
    std::transform(picture.get(), picture.get() + count, pixels, [](uint32_t pixel) {
        // Takes the packed value apart from the top byte down: 0x11223344 becomes VoPixel{0x11,
        // 0x22, 0x33, 0x44}.
        const auto byte = [=](int place) { return static_cast<unsigned char>(pixel >> (8 * place)); };
        return VoPixel{byte(3), byte(2), byte(1), byte(0)};
    });
    return kSuccess;
}

VoStatusCode VoTexture::eval(double u, double v, double pointX, double pointY, double pointZ, double normalX,
                             double normalY, double normalZ, double uWidth, double vWidth, double* red,
                             double* green, double* blue, double* alpha, bool, double, double, char*) const {
    AR_TextureInfo* texture = api::textureOf(this);
    if (!texture) return kInvalidWrapper;
    if (!red || !green || !blue || !alpha) return kInvalidArgument;
    // The colour is input as well as output: the sample starts with what the caller left in the
    // four values, so they must be set before the call.
    AR_TextureSample sample{.u = u,
                            .v = v,
                            .point = {pointX, pointY, pointZ},
                            .normal = {normalX, normalY, normalZ},
                            .uWidth = uWidth,
                            .vWidth = vWidth,
                            .color = {*red, *green, *blue, *alpha}};
    // A texture that is switched off isn't evaluated, and the caller's colour comes back unchanged
    // with kSuccess. If evaluation fails, the four values aren't written.
    if (texture->active && !shadingAsks.evaluateTexture(texture, sample)) return kFailure;
    *red = sample.color[0];
    *green = sample.color[1];
    *blue = sample.color[2];
    *alpha = sample.color[3];
    return kSuccess;
}

VoStatusCode VoTexture::parameterize(VoPolyset*, int, bool check, bool) const {
    if (!isValid()) return kInvalidWrapper;
    constexpr int kSpherical = 2, kCylindrical = 3;
    const auto* projection = api::textureOf<AR_ProjectionTexture>(this);
    const bool fits = projection && (projection->type == kSpherical || projection->type == kCylindrical);
    // The condition groups as (!check || fits), so without check the answer is kSuccess for any
    // valid texture. With check, only a projection of type 2 or 3 passes.
    return !check || fits ? kSuccess : kInvalidArgument;
}
