// Who changes a surface in place, and who draws what it is trimmed along.
#pragma once
#include <cstdint>

struct Dag_node;
struct MO_Command;

/// Call it before the command runs. Those who throw a hole onto a surface read that, and its trims are a part of it: so all of them and all
/// that change its shape depend on each other in a circle, in which the elder ones wouldn't follow. Whoever changes the shape comes first,
/// whenever he came to it: so holes stay where they are thrown.
void MO_come_before_trims(MO_Command& command);

/// Call it when the command has begun to trim the surface, in a stage that counts from 1. It reads what earlier ones have left: had these
/// been drawn later than it was made, it wouldn't follow them, but end where they were before.
void MO_come_behind_earlier_trims(MO_Command& command, const Dag_node* surface, int stage);

/// Call it before the command begins to trim the surface, which may end at results of younger ones by then. It gets a stage before theirs,
/// as if it had trimmed from the start, but behind what users have cut. False where there are none.
bool MO_come_before_younger_ends(const MO_Command& command, Dag_node* surface, uint64_t owner);
