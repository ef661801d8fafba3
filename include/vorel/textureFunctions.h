// Textures by plain functions: single ones, where they stand in space, and what they show as images for graphics cards. Numbers that are
// answered are 1, or 0 for null and for what is gone.
#pragma once
#include "vorel/VoPixel.h"
#include "vorel/export.h"

class VoDagNode;
class VoTexture;

/// A texture that belongs to no shader, of that kind ("file", "Checker" ...) with its defaults. A new wrapper, for the caller to delete.
/// Null for names of no kind.
VOREL_API VoTexture* Ir_CreateTexture(const char* kind);
/// With its own textures and its node.
VOREL_API int Ir_DeleteTexture(VoTexture* texture);

// ---- Where they stand

/// Sees to it that the texture has its node in space. 0 for those that lie on surfaces.
VOREL_API int Ir_create_texture_dag(VoTexture* texture);
/// Moves a node to where the other one is, in its own group.
VOREL_API int Ir_copy_texture_dag(const VoDagNode* from, VoDagNode* to);

// For programs that say when textures have been moved. They are looked for whenever they are asked: nothing is left to be done.

VOREL_API int Ir_init_all_texture_dags(const VoTexture* texture, bool withParents);
VOREL_API int Ir_init_texture_transforms();

// ---- As images, by rows from v = 0. Where a texture has nothing, they show the value that it stands in for.

/// Without its placement the image is what Ir_tglshade_texture_sample_hwxform leads to. With an object, file textures show the image that is
/// meant for it.
VOREL_API int Ir_tglshade_texture_sample(const VoTexture* texture, int width, int height, VoPixel* pixels,
                                         bool withoutPlacement, const VoDagNode* object = nullptr);
/// Heights from 0 to 1.
VOREL_API int Ir_tglshade_texture_sample_bump(const VoTexture* texture, int width, int height, float* heights,
                                              bool withoutPlacement, const VoDagNode* object = nullptr);
/// What it does to light: alpha is 0 or 255.
VOREL_API int Ir_tglshade_texture_sample_shademap(const VoTexture* texture, int width, int height,
                                                  VoPixel* pixels, bool withoutPlacement,
                                                  const VoDagNode* object = nullptr);
/// Where a card has to look: the image's u is uScale * (u + uOffset). False, and the numbers stay as they are, where the placement is more
/// than that.
VOREL_API bool Ir_tglshade_texture_sample_hwxform(const VoTexture* texture, float& uOffset, float& vOffset,
                                                  float& uScale, float& vScale);
