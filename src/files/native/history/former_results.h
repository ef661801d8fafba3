// What users had said of results that weren't there when the scene was stored, within the packet of their command.
#pragma once

class hpfReadInterface;
class hpfWriteInterface;
struct MO_Command;

void writeFormerResults(hpfWriteInterface& out, const MO_Command& command);
void readFormerResults(hpfReadInterface& read, MO_Command& command);
