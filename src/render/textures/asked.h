// What programs ask of single textures: the answers to shading/asks.h.
#pragma once
#include <cstdint>

struct AR_TextureInfo;
struct AR_TextureSample;

bool AR_evaluate_texture(AR_TextureInfo* texture, AR_TextureSample& sample);
bool AR_paint_surroundings(AR_TextureInfo* texture, int resolution, uint32_t* pixels);
