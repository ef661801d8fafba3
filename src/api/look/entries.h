// What shaders, textures, environments and lights have in common for programs: parameters by their codes, and textures. Each
// is known by its entry in the list of shaders. entries.def has the operations that are the same in all classes.
#pragma once
#include "shading/shader_entries.h"
#include "system/nesting.h"
#include "vorel/VoStatusCode.h"

class VoHashable;
class VoIterator;
class VoList;
class VoObject;
class VoTexture;

namespace api {

/// Files a new record. Null, and the record goes again, without a universe. Whoever makes a wrapper of it holds a
/// `nesting::Postponed`: programs that hear of it may delete it.
template <class Info>
IR_ShaderEntry* file(Info* info) {
    Ir_get_default_shader();  // a scene's first shader would become it
    IR_ShaderEntry* entry = Ir_new_shader_entry(info);
    if (!entry) delete info;
    return entry;
}

/// Of a shader, layered or switch shader, texture or environment; null for other objects.
IR_ShaderEntry* entryOfLook(const VoObject* look);

// ---- Parameters

/// VoShadingFieldItems for all parameters with a number; null without any.
VoList* fieldsOf(const IR_ShaderEntry* entry);
/// kInvalidArgument for codes that the entry has no parameter for.
VoStatusCode getParameter(const IR_ShaderEntry* entry, int code, double& value);
/// Undoable. Toggles and choices take the nearest value that they have. kInvalidArgument also for what is no number.
VoStatusCode setParameter(IR_ShaderEntry* entry, int code, double value);

// ---- Names

/// kNameMadeUnique when the entry got another name than the wish, kInvalidArgument for null.
VoStatusCode setEntryName(IR_ShaderEntry* entry, const char* name);

// ---- Textures

/// VoMappedFieldItems for all parameters that can have a texture, maybe none.
VoList* mappedFieldsOf(const IR_ShaderEntry* entry);
/// Puts a new texture of that kind in the place of the parameter's value. kInvalidArgument for names of no such parameter
/// or kind, kNotDeleted when the texture that was there can't go. The wrapper is the caller's; null asks for none.
VoStatusCode addTexture(const VoHashable* owner, const char* field, const char* kind, VoTexture** added);
/// kFailure when there is none.
VoStatusCode removeTexture(const IR_ShaderEntry* entry, const char* field);

/// A new wrapper of the texture beside it; null at the end.
VoTexture* textureBehind(const VoTexture* texture);
/// Lets the wrapper stand for the texture beside it. kFailure with that error at the end; 0 for none.
VoStatusCode moveToNext(VoTexture* texture, int atTheEnd);
/// One wrapper after the other, until the iterator answers something else than 0.
void applyToTextures(const IR_ShaderEntry* entry, VoIterator& iterator, int& result);

}  // namespace api
