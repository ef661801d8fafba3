// Layered shaders by way of VoLayeredShaderPtr, and what other renderers know them by. New handles are for the caller to
// delete.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

struct AR_ShaderInfo;
struct IR_ShaderEntry;
class VoLayeredShaderPtr;

class VOREL_API VoLayeredShaderExt {
 public:
    /// A new one; null on failure. The name gets a number when it is taken. The answer is the library's own record.
    static void* create(const char* name = nullptr);
    static VoLayeredShaderPtr* firstLayeredShader();
    /// Null at the end.
    static VoLayeredShaderPtr* nextLayeredShader(const VoLayeredShaderPtr* shader);
    /// The library's own entry for that record; null without one.
    static IR_ShaderEntry* getLayeredShaderEntry(const AR_ShaderInfo* record);

    // See VoShaderExt.

    static VoStatusCode getRenderMaterialData(const VoLayeredShaderPtr* shader, const char* key,
                                              unsigned long long& size, const char*& data);
    static void getPRAXUuid(const VoLayeredShaderPtr* shader, char** uuid);
    static bool setPRAXUuid(VoLayeredShaderPtr* shader, const char* uuid);
};
