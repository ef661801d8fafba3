// The rows of the kinds that can be animated. A new kind is a row, and its name in `AI_kinds`.
#pragma once
#include "animation/items.h"

extern const AI_Kind AI_nodes;
extern const AI_Kind AI_shaderEntries;
extern const AI_Kind AI_lights;
