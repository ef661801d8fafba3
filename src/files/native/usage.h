// Which packets a file had, for diagnosis.
#pragma once

class ioPacketRegistry;
class ioReadContext;

/// Writes "hearth.hpf.packetCount" when VOREL_DEBUG_HPF_PACKET_COUNT is set. After a read it tells what refers to
/// nothing, too.
void dumpPacketUsage(const ioPacketRegistry& registry, const ioReadContext* read);
