// Shaders that are made of others, and what becomes of them, by plain functions. VoShader, VoLayeredShader and VoSwitchShader do the same
// for one object. Shaders that are answered are new wrappers, for the caller to delete. Null, and wrappers of what is gone, are answered
// with 0, false or null where nothing else is said.
#pragma once
#include <map>

#include "vorel/export.h"

class VoLayeredShader;
class VoObject;
class VoShader;
class VoSwitchShader;

// ---- Layered shaders

/// With the source's members, and a name like the source's, or one like "LayeredShader". For null it is empty.
VOREL_API VoLayeredShader* Ir_new_layeredshader(const VoLayeredShader* source, bool defaultName);
/// On top of the others. 0 for a shader that is a member.
VOREL_API int Ir_add_shader_to_layeredshader(VoLayeredShader* layered, const VoShader* shader);
/// All that is picked wears it from now on. 1 also when nothing is.
VOREL_API int Ir_assign_layeredshader(const VoLayeredShader* layered);

// ---- Switch shaders: one member shows, which is the last one

/// The same, with one like "SwitchShader". For null its member is the shader that new objects wear.
VOREL_API VoSwitchShader* Ir_new_switchshader(const VoSwitchShader* source, bool defaultName);
/// It shows from now on. 0 for a shader that is a member.
VOREL_API int Ir_add_shader_to_switchshader(VoSwitchShader* switched, const VoShader* shader);
VOREL_API int Ir_assign_switchshader(const VoSwitchShader* switched);

// The member shows, and objects that wear the switch shader follow. Others change nothing.

VOREL_API void Ir_switchshader_activate_shader(VoSwitchShader* switched, const char* name);
VOREL_API void Ir_switchshader_activate_shader_by_info(VoSwitchShader* switched, const VoShader* shader);
/// It keeps its position: see Ir_build_shaderlist_map.
VOREL_API void Ir_switchshader_activate_shader_by_info_without_reorder(VoSwitchShader* switched,
                                                                       const VoShader* shader);
VOREL_API VoShader* Ir_switchshader_get_active_shader(const VoSwitchShader* switched);
/// The member in front of it, or of the last one when it is none. Null at the first.
VOREL_API VoShader* Ir_switchshader_get_next_shader(const VoSwitchShader* switched, const VoShader* shader);
/// Puts the members into the map, by their positions from 0 on. False without any.
VOREL_API bool Ir_build_shaderlist_map(const VoSwitchShader* switched, std::map<int, VoShader*>& members);

// ---- Deleting them. Objects that wore nothing else wear the default shader then, whatever `detach` says. There being nothing to delete
// counts as done.

/// False for the default shader, which stays.
VOREL_API bool Ir_shaderlister_delete_entry(VoShader* shader, bool detach);
VOREL_API int Ir_shaderlister_delete_layeredshader(VoLayeredShader* layered, bool detach);
VOREL_API int Ir_shaderlister_delete_switchshader(VoSwitchShader* switched, bool detach);

/// Whether a rendering plug-in has connected something of the holder to the shader, layered or switch shader, or environment; also by way
/// of others.
VOREL_API bool Ir_isChildOfPluginShader(const VoObject* look, const VoObject* holder);

// ---- Copying

/// 0, as long as nobody sets it. With 1, names of deleted textures stay taken; with 2, it makes no difference to comparisons of shaders
/// where their textures stand. Put back what was there.
VOREL_API int Ir_getShaderCopyMode();
VOREL_API void Ir_setShaderCopyMode(int mode);

// ---- Before they are rendered

/// Reads the images of its textures, which would happen when they are first seen.
VOREL_API void Ir_InitSurface(const VoShader* shader);
/// Lets the shader's own values show where its textures have nothing. They always do: nothing is left to be done.
VOREL_API void Ir_InitShaderRGBout(const VoShader* shader);
