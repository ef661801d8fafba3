// Solid textures as images, for viewers and files that know no others.
#pragma once

struct AR_ShaderInfo;
struct Dag_node;

/// See shading/asks.h. False, with the shader as it was, where the node has no surface that an image could lie on: polygons need
/// texture coordinates.
bool AR_bake_solid_textures(AR_ShaderInfo* shader, Dag_node* node, int resolution, bool smooth,
                            const char* fileName);
