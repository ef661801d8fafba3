// What becomes of the data on hangers when these go, and when their node is copied.
#pragma once
#include <cstdint>
#include <span>

struct Hanger;

struct HangerRule {
    int32_t type;
    /// Gets the hanger, and leaves the record itself alone. Without one the data stays: it belongs to others.
    void (*release)(Hanger* hanger) = nullptr;
    /// Hangers of such types follow their node's copies. Others don't, nor does data answered as null.
    void* (*copy)(const Hanger* hanger) = nullptr;
};
/// In the order of the types. src/answers/ has them.
extern const std::span<const HangerRule> MO_hangerRules;

void MO_release_memory(Hanger* hanger);
void MO_release_block(Hanger* hanger);
