// What objects of the interface wear. worn.def has the operations that are the same in all classes.
#pragma once
#include "vorel/VoStatusCode.h"

class VoLayeredShader;
class VoShader;
class VoSwitchShader;
struct AR_ObjectInfo;
struct Dag_node;
struct Spline_surface;
struct VoRenderInfo;

namespace api {

/// Of a surface, face or shell, on a node or not; null without any.
AR_ObjectInfo* infoOfGeometry(const Spline_surface* record);

// New wrappers; null when there is none. Layers are walked from the top down.

VoShader* firstShader(const AR_ObjectInfo* info);
/// The first one for null.
VoShader* nextShader(const AR_ObjectInfo* info, const VoShader* shader);
VoLayeredShader* layeredShader(const AR_ObjectInfo* info);
VoSwitchShader* switchShader(const AR_ObjectInfo* info);

/// Lets the wrapper stand for the next one. kFailure at the end.
VoStatusCode moveToNext(const AR_ObjectInfo* info, VoShader* shader);

// kFailure without a node, with that error where the class has one for it.

VoStatusCode assignShader(Dag_node* node, const VoShader* shader, int errorWithoutNode = 0);
VoStatusCode assignShader(Dag_node* node, const VoLayeredShader* shader, int errorWithoutNode = 0);
VoStatusCode assignShader(Dag_node* node, const VoSwitchShader* shader, int errorWithoutNode = 0);
VoStatusCode layerShader(Dag_node* node, const VoShader* shader, int errorWithoutNode = 0);

// kFailure without render information.

VoStatusCode getRenderInfo(VoRenderInfo& to, const AR_ObjectInfo* info);
/// kInvalidArgument, with nothing changed, for numbers out of their ranges.
VoStatusCode setRenderInfo(const VoRenderInfo& from, AR_ObjectInfo* info);

}  // namespace api
