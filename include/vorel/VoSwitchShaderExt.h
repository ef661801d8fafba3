// Switch shaders by way of VoSwitchShaderPtr, and what other renderers know them by. New handles are for the caller to
// delete.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

struct AR_ShaderInfo;
struct IR_ShaderEntry;
class VoSwitchShaderPtr;

class VOREL_API VoSwitchShaderExt {
 public:
    /// A new one; null on failure. The name gets a number when it is taken. The answer is the library's own record.
    static void* create(const char* name = nullptr);
    static VoSwitchShaderPtr* firstSwitchShader();
    /// Null at the end.
    static VoSwitchShaderPtr* nextSwitchShader(const VoSwitchShaderPtr* shader);
    /// The library's own entry for that record; null without one.
    static IR_ShaderEntry* getSwitchShaderEntry(const AR_ShaderInfo* record);

    // See VoShaderExt.

    static VoStatusCode getRenderMaterialData(const VoSwitchShaderPtr* shader, const char* key,
                                              unsigned long long& size, const char*& data);
    static void getPRAXUuid(const VoSwitchShaderPtr* shader, char** uuid);
    static bool setPRAXUuid(VoSwitchShaderPtr* shader, const char* uuid);
};
