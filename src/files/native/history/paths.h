// In files, the way to one of a node's appearances: the instanced groups that lead there.
#pragma once
#include <optional>

#include "packets/packets.h"
#include "scene/places/dag_path.h"

void writePath(ioWriteContext& io, const Dag_path* path);
/// Nothing where the file doesn't have all of them.
std::optional<Dag_path> readPath(ioReadContext& io);
