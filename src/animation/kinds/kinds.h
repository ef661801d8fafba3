// The rows of the kinds that can be animated. A new kind is a row, and its name in `kinds.cpp`.
#pragma once
#include "animation/items.h"

extern const AI_Kind AI_curveVertices;
extern const AI_Kind AI_surfaceVertices;
extern const AI_Kind AI_cameras;
extern const AI_Kind AI_windows;
extern const AI_Kind AI_universes;
extern const AI_Kind AI_nodes;
extern const AI_Kind AI_shaderEntries;
extern const AI_Kind AI_lights;
extern const AI_Kind AI_clusterPercentages;
extern const AI_Kind AI_imagePlanes;
extern const AI_Kind AI_constraints;
