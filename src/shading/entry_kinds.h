// What differs between the kinds of things that have an entry: shaders, textures, environments, lights ...
#pragma once
#include <string>

#include "shading/shader_entries.h"

class AR_PluginShaderInfo;

struct EntryKind {
    using Send = void (*)(IR_ShaderEntry* entry);

    const char* defaultName;
    Send added, deleted;
    void (*modified)(IR_ShaderEntry* entry, int field);
    std::string* (*name)(void* record);  ///< null for lights, which have the names of their nodes
    IR_ShaderEntry*& (*entryIn)(void* record);
    void (*free)(void* record);
    AR_PluginShaderInfo* (*plugins)(void* record);
};

const EntryKind& entryKind(IR_RenderInfoType kind);
