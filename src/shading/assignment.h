// Which shaders objects wear. Groups pass a shader on to all that lies below them. None of this can be undone.
#pragma once

struct AR_ShaderInfo;
struct Dag_node;

/// The only shader from now on.
void Ir_assign_shader_to_node(Dag_node* node, AR_ShaderInfo* shader);
/// On top of those that the node wears; nothing changes when it wears this one.
void Ir_layer_shader_on_node(Dag_node* node, AR_ShaderInfo* shader);

/// No object wears it any more. Those without another one wear the default shader.
void Ir_detach_shader(AR_ShaderInfo* shader);
/// Another one takes its place wherever it is worn, and among the members of layered and switch shaders.
void Ir_replace_shader_everywhere(AR_ShaderInfo* from, AR_ShaderInfo* to);
