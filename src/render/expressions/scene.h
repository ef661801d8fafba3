// What symbols name in the current scene. It is found anew each time, for it can go, come back, or get another name.
#pragma once

struct AR_LightInfo;
struct AR_ShaderInfo;
struct AR_Symbol;
struct AR_TextureInfo;
struct Dag_node;

// Null for symbols of other types, and where the scene has nothing of that name.

/// Curves, surfaces, polysets, cameras, lights and groups.
Dag_node* AR_node_of(const AR_Symbol* symbol);
AR_LightInfo* AR_light_of(const AR_Symbol* symbol);
AR_ShaderInfo* AR_shader_of(const AR_Symbol* symbol);
AR_TextureInfo* AR_texture_of(const AR_Symbol* symbol);
