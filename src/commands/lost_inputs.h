// Commands that read what isn't there for now, as a patch while a curve of its network is out of reach, or what a command that fails has left
// from an earlier run. No shape made of that is right, so it waits as well, or the command says so.
#pragma once
#include <optional>

struct CommandThing;
struct MO_Command;

/// Of kinds that have results of each input, but for some that all of these are made with.
struct SharesInputs {
    virtual bool isShared(const CommandThing& input) const = 0;

 protected:
    ~SharesInputs() = default;
};

/// What users are told where a run has gone well with such an input. Programs know the number.
inline constexpr int kLacksInput = -7;

/// The status of its last run, or that what it stands on isn't true.
int MO_status_with_inputs(const MO_Command& command);

/// Before a run, and after one that has shown nothing.
enum class RunWithout : bool { IsToBeTried, HasFailed };
/// kLacksInput where inputs wait and the command can't do without them: all that it has made waits, too. It stays where others end at it or
/// it is changed in place, and a curve is missing. Nothing: the run has to see.
std::optional<int> MO_wait_with_inputs(const MO_Command& command, RunWithout run);
