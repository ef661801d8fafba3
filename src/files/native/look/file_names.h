// Files that looks name, images above all. Records hold plain names; a packet for each file tells where it is to be found,
// and the file itself can travel along (embedded.h).
#pragma once

class hpfReadInterface;
class hpfWriteInterface;
struct IR_ShaderEntry;

/// Before the entry's packet.
void writeFilesOf(hpfWriteInterface& out, const IR_ShaderEntry& entry);
/// Once the entry is filed: its names lead to where the files lie now.
void findFilesOf(hpfReadInterface& read, const IR_ShaderEntry& entry);
