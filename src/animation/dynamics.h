// What hangs on items for the dynamics of a scene: ranges that fields stay in, and properties of bodies. It is kept, copied with
// its node and released; nothing here moves anything.
#pragma once
#include <cstdint>
#include <vector>

#include "base/fields.h"

/// Hung under HL_PARAM_RANGE, all of an item together.
struct AX_ParmRange {
    int32_t field = 0;
    double min = 0, max = 0;
};
template <class Io>
void fields(Io& io, AX_ParmRange& range) {
    io("field", range.field);
    io("min", range.min);
    io("max", range.max);
}
using AX_ParmRanges = std::vector<AX_ParmRange>;

/// Hung under HL_DYNAMICS, by these indices.
enum DY_Index : int32_t { DY_FIELD = 1, DY_EMITTER = 2, DY_PARTICLES = 3, DY_OBJECT_DATA = 4 };

/// Under the first three.
struct DY_Thing {
    virtual ~DY_Thing() = default;
};
/// Under DY_OBJECT_DATA. Copies of a node get their own.
struct DY_ObjectData {
    uint32_t words[4] = {};
};
template <class Io>
void fields(Io& io, DY_ObjectData& data) {
    io("words", data.words);
}
