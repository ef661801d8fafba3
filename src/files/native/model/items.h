// Things of the scene in packets, as selection sets, channels and clusters name them. They stand in the file by then.
#pragma once
#include "scene/sets/sets.h"

class hpfReadInterface;
class hpfWriteInterface;

/// False for vertices that belong to nothing.
bool canWriteItem(const SetItem& item);
void writeItem(hpfWriteInterface& out, const SetItem& item);
/// Without an item where the file doesn't have it.
SetItem readItem(hpfReadInterface& read);
