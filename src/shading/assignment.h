// Which shaders objects wear. Groups pass a shader on to all that lies below them. None of this can be undone.
#pragma once
#include <span>

struct AR_LayeredShaderInfo;
struct AR_ObjectInfo;
struct AR_ShaderInfo;
struct AR_SwitchShaderInfo;
struct Dag_node;

/// The only one from now on.
void Ir_assign_shader_to_node(Dag_node* node, AR_ShaderInfo* shader);
/// Its members from now on, the last one on top.
void Ir_assign_layered_shader(Dag_node* node, AR_LayeredShaderInfo* layered);
/// The member that it shows.
void Ir_assign_switch_shader(Dag_node* node, AR_SwitchShaderInfo* switched);
/// Objects that wore `before` through the switch shader wear the member that it shows now.
void Ir_follow_switch_shader(AR_SwitchShaderInfo* switched, AR_ShaderInfo* before);
/// On top of those that the node wears; nothing changes when it wears this one.
void Ir_layer_shader_on_node(Dag_node* node, AR_ShaderInfo* shader);

/// These polygons of a polyset alone, by their numbers. False, with nothing changed, for other nodes and where the polyset
/// would have more than 64 shaders.
bool Ir_assign_polygon_shader(Dag_node* node, std::span<const int> polygons, AR_ShaderInfo* shader);
/// Of a polyset, which can have such lists of shaders for single polygons: 0 is what it wears itself, and polygons go by the
/// numbers of the others (PS_Polyset::setPolygonLook). The shader is the only one of that list from now on. The number behind the
/// last one makes a new list. False, with nothing changed, for numbers beyond that.
bool Ir_assign_shader_to_list(Dag_node* node, size_t list, AR_ShaderInfo* shader);
/// What a polygon wears.
AR_ObjectInfo* Ir_polygon_render_info(Dag_node* node, int polygon);

// The same for all that is picked. Of a polyset whose vertices are picked, the polygons between them get the shader, unless
// the polyset has construction history.
void Ir_assign_shader(AR_ShaderInfo* shader);
void Ir_assign_layeredshader(AR_LayeredShaderInfo* layered);
void Ir_assign_switchshader(AR_SwitchShaderInfo* switched);
void Ir_layer_shader_on_picked(AR_ShaderInfo* shader);

/// No object wears it any more, and it is no member of any other. Objects without another one wear the next member of the
/// switch shader that it came through, or the default shader.
void Ir_detach_shader(AR_ShaderInfo* shader);
// The same for what objects wear through it.
void Ir_detach_layered_shader(AR_LayeredShaderInfo* layered);
void Ir_detach_switch_shader(AR_SwitchShaderInfo* switched);
/// Another one takes its place wherever it is worn, and among the members of layered and switch shaders.
void Ir_replace_shader_everywhere(AR_ShaderInfo* from, AR_ShaderInfo* to);

// What objects wear through the one they wear through the other.
void Ir_replace_layered_shader_everywhere(AR_LayeredShaderInfo* from, AR_LayeredShaderInfo* to);
void Ir_replace_switch_shader_everywhere(AR_SwitchShaderInfo* from, AR_SwitchShaderInfo* to);

/// The same shaders in the same order.
bool Ir_nodes_share_shaders(Dag_node* a, Dag_node* b);
