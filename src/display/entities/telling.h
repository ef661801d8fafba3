// Whoever is told of a construction entity may delete it, or any other.
#pragma once
#include <cstdint>

struct VO_Displayable;

/// While one lives, entities that are freed stay readable, and have no list. Whoever tells anybody of one, and goes on with it or
/// with others, holds one.
class DisplayablesInUse {
 public:
    DisplayablesInUse();
    ~DisplayablesInUse();
    DisplayablesInUse(const DisplayablesInUse&) = delete;
    DisplayablesInUse& operator=(const DisplayablesInUse&) = delete;
};

/// Turns over one of the flags that say whether it is seen, and tells of it.
void DISP_turn_flag(VO_Displayable* displayable, uint32_t flag);
