// Blind data on the scene as a whole: runs of bytes under a type and an index, several of the same if need be. The
// bytes stay the caller's. All act on the current universe; without one there is nothing, and nothing is stored.
#pragma once
#include <cstdint>

struct Hanger;

/// Size 0 and null when there is none. `occurrence` counts entries of the same type and index from 0.
void VO_getUniverseHanger(int32_t type, int32_t index, int occurrence, int32_t* size, void** data);
void VO_getUniverseBlindData(int32_t index, int32_t* size, void** data);
/// Replaces the first entry of that type and index, or adds one. Size 0 removes them all.
bool VO_setUniverseHanger(int32_t type, int32_t index, int32_t size, void* data);
/// False when there was none.
bool VO_removeUniverseHanger(int32_t type, int32_t index, int occurrence);
Hanger* VO_findUniverseHanger(Hanger* list, int32_t type, int32_t index, int occurrence);
