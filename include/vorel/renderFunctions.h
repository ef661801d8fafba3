// How objects are rendered, by plain functions. All take any node: of a group, the first thing in it counts. Shaders that are answered are
// new wrappers, for the caller to delete. Nodes that are gone or aren't rendered count as null.
#pragma once
#include "vorel/VoRenderInfo.h"
#include "vorel/export.h"

class VoDagNode;
class VoLayeredShader;
class VoShader;
class VoSwitchShader;

/// False for null, and `info` stays as it is.
VOREL_API bool IR_getRenderInfo(const VoDagNode* node, VoRenderInfo& info);
/// What a new object with the node's geometry begins with.
VOREL_API VoRenderInfo IR_newRenderInfo(const VoDagNode* node);
/// Lets the object begin anew: with that, without linked lights, and wearing nothing but the shader. False for null, and nothing changes.
VOREL_API bool IR_allocRenderInfo(VoDagNode* node, const VoShader* shader);
/// Roughly, in bytes.
VOREL_API int IR_getRenderInfoSize(const VoDagNode* node);

// What it wears on top: a shader by itself, or the layered or switch shader that it came through. Null for the others.

VOREL_API VoShader* IR_asShader(const VoDagNode* node);
VOREL_API VoLayeredShader* IR_asLayeredShader(const VoDagNode* node);
VOREL_API VoSwitchShader* IR_asSwitchShader(const VoDagNode* node);
/// The name of that one; empty for null.
VOREL_API const char* IR_getShaderName(const VoDagNode* node);

/// The next render goes by the options that VoRender has now.
VOREL_API void Ir_set_render_options();
/// Goes to the renderer's file of triangles, with its end. Answers how much was written: 0, as only a program with a renderer of its own has
/// one open.
VOREL_API int ir_writeTesselationFileString(const char* text);
