// Whether the model is in the middle of a command or of another long operation. Every enter needs its leave.
// Plain counters: they belong to the thread that changes the model.
#pragma once
#include <cstdint>

namespace nesting {
inline constinit int32_t operations = 0;
inline constinit int32_t second = 0;
/// How many message handlers of programs are at work, one inside another.
inline constinit int32_t programHandlers = 0;

/// While one lives, a program hears of a change. What it does then is its own doing, not that of who made the change.
struct ProgramAtWork {
    ProgramAtWork() { ++programHandlers; }
    ~ProgramAtWork() { --programHandlers; }
    ProgramAtWork(const ProgramAtWork&) = delete;
    ProgramAtWork& operator=(const ProgramAtWork&) = delete;
};
}  // namespace nesting

inline void MO_nest_count_enter() {
    ++nesting::operations;
}
inline void MO_nest_count_leave() {
    --nesting::operations;
}
inline bool MO_nest_count_active() {
    return nesting::operations > 0;
}

/// A second counter of the same kind, for programs around the library.
inline void MO_nest_count2_enter() {
    ++nesting::second;
}
inline void MO_nest_count2_leave() {
    --nesting::second;
}
inline bool MO_nest_count2_active() {
    return nesting::second > 0;
}
