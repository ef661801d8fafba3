// More about textures. Null and invalid textures answer null, false or kInvalidWrapper; textures of another kind null, false or
// kInvalidArgument.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoList;
class VoShader;
class VoTexture;

class VOREL_API VoTextureExt {
 public:
    static bool isACubeEnvironmentTexture(const VoTexture* texture);
    static bool isARampTexture(const VoTexture* texture);
    static bool isAStencilTexture(const VoTexture* texture);

    /// The images on the sides of a "Cube", null where there is none. kInvalidArgument also when one of the pointers is null
    /// beforehand.
    static VoStatusCode cubePixFileParameters(const VoTexture* texture, const char*& left, const char*& right,
                                              const char*& top, const char*& bottom, const char*& front,
                                              const char*& back);
    /// VoRampFieldItems for the colours of a "Ramp", by their positions. The list is the caller's; null for a ramp without any.
    static VoList* rampFields(const VoTexture* texture);
    /// The colour that a "Stencil" has where it has no image, and its fourth value.
    static VoStatusCode stencilImageParameters(const VoTexture* texture, float& red, float& green,
                                               float& blue, float& value);
    static VoStatusCode stencilMaskParameter(const VoTexture* texture, float& value);

    // The image behind the scene that the active environment shows.
    static const char* environmentPixFileBackdrop();
    /// One image for every frame.
    static bool environmentPixFileSequence();

    /// The texture's image came with the scene file.
    static bool isTextureEmbedded(const VoTexture* texture);
    /// Copies such an image to a file of its own, which the scene uses from then on.
    static bool extractTexture(const VoTexture* texture, const char* destination);

    /// The shader that it belongs to, itself or by way of one other texture: a new wrapper, for the caller to delete. Null for
    /// other textures.
    static VoShader* getShader(const VoTexture* texture);
};
