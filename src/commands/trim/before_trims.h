// Who changes a surface in place, and who draws what it is trimmed along.
#pragma once

struct Dag_node;
struct MO_Command;

/// Call it before the command runs. Those who throw a hole onto a surface read that, and its trims are a part of it: so all of them and all
/// that change its shape depend on each other in a circle, in which the elder ones wouldn't follow. Whoever changes the shape comes first,
/// whenever he came to it: so holes stay where they are thrown.
void MO_come_before_trims(MO_Command& command);

/// Call it when the command has begun to trim the surface, in a stage that counts from 1. It reads what earlier ones have left: had these
/// been drawn later than it was made, it wouldn't follow them, but end where they were before.
void MO_come_behind_earlier_trims(MO_Command& command, const Dag_node* surface, int stage);
