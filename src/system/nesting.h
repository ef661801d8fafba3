// Whether the model is in the middle of a command or of another long operation. Every enter needs its leave.
// Plain counters: they belong to the thread that changes the model.
#pragma once
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "application/undo.h"

namespace nesting {
inline constinit int32_t operations = 0;
inline constinit int32_t second = 0;
/// How many message handlers of programs are at work, one inside another.
inline constinit int32_t programHandlers = 0;

/// While one lives, a program hears of a change. What it does then is its own doing, not that of who made the change: it comes back
/// with the step that is open, also where the change itself doesn't, and what can't be undone ends the history.
struct ProgramAtWork {
    ProgramAtWork() { ++programHandlers; }
    ~ProgramAtWork() { --programHandlers; }
    ProgramAtWork(const ProgramAtWork&) = delete;
    ProgramAtWork& operator=(const ProgramAtWork&) = delete;

 private:
    const qxHearthBase::Recording m_recording{true};
    const qxUndo::Uncovered m_ownDoing;
};

/// While one lives, programs hear of nothing: for what is half made, or goes with all around it.
struct Silence {
    Silence() { ++s_count; }
    ~Silence() { --s_count; }
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;
    static bool now() { return s_count > 0; }

 private:
    static inline constinit int32_t s_count = 0;
};

/// While one lives, what programs would hear of nodes and shaders waits. They are told at its end, when the change is whole: their handlers
/// may edit. What is deleted by then goes without a word.
class Postponed {
 public:
    Postponed() { ++s_count; }
    ~Postponed() {
        if (--s_count) return;
        for (const auto& message : std::exchange(s_messages, {})) message();
    }
    Postponed(const Postponed&) = delete;
    Postponed& operator=(const Postponed&) = delete;
    static bool now() { return s_count > 0; }
    static void add(std::function<void()> message) { s_messages.push_back(std::move(message)); }

 private:
    const qxHearthBase::RecordsStay m_stay;
    static inline constinit int32_t s_count = 0;
    static inline std::vector<std::function<void()>> s_messages;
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
