// What has moved all that a command reads, where some of it may run another way since the last run, or others may have taken their places.
#pragma once
#include "commands/common_move.h"
#include "commands/former_arrangements.h"

struct MO_Command;

/// A flat input that was turned to run another way seems to be turned over. So while all nodes stand still, only places where they stood otherwise tell
/// of a move.
std::optional<qxLinear::AffineMatrix> MO_follow_turned(const MO_Command& command,
                                                       FormerArrangements<ThingPlace>& former,
                                                       const std::vector<ThingPlace>& before,
                                                       const std::vector<ThingPlace>& now);
