// More about shaders. A null or invalid shader answers null, 0 or false.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

struct AR_ShaderInfo;
class VoDagNode;
class VoShader;

class VOREL_API VoShaderExt {
 public:
    /// The library's own record.
    static AR_ShaderInfo* getShaderPtr(const VoShader* shader);

    // How strongly and how brightly a Phong or Blinn shader shines; 0 and false for the other models.
    static float getGloss(const VoShader* shader);
    static bool setGloss(VoShader* shader, float gloss);
    static float getSpecularity(const VoShader* shader);
    static bool setSpecularity(VoShader* shader, float specularity);

    // What another renderer knows the shader by. New texts, for the caller to release with free(); an invalid shader leaves the
    // pointer as it is.

    /// "Metallic Carpaint", "Glass", "None" ...
    static void getPRAXMaterialTag(const VoShader* shader, char** tag);
    /// Unknown texts and null stand for "None".
    static bool setPRAXMaterialTag(VoShader* shader, const char* tag);
    /// Null when there is none.
    static void getPRAXUuid(const VoShader* shader, char** uuid);
    static bool setPRAXUuid(VoShader* shader, const char* uuid);

    /// What a rendering plug-in keeps with the shader under that name, as long as the shader has it. kFailure when there is
    /// none.
    static VoStatusCode getRenderMaterialData(const VoShader* shader, const char* key,
                                              unsigned long long& size, const char*& data);

    /// The name of the layered shader whose members are exactly the shaders that the node's geometry wears; null without one.
    static const char* GetDagLayeredShaderName(const VoDagNode* node);
    /// Writes a copy of an image file as PNG, without its alpha.
    static void storeShaderIcon(const char* source, const char* destination);
};
