// Messages on a connection: their length in four bytes, then as many bytes. A length of 0 only keeps the connection alive.
#pragma once
#include <cstdint>
#include <vector>

#include "base/os/sockets.h"

namespace qxVantor {

/// In one piece, so that no other thread's frame gets into it.
qxUtil::Error writeFrame(qxTCP::Socket& socket, const std::vector<char>& payload);

/// The payload of a frame whose length has been read. Its memory grows as the bytes come: a length can lie.
qxUtil::Error readPayload(qxTCP::Socket& socket, uint32_t length, std::vector<char>& payload);
qxUtil::Error readFrame(qxTCP::Socket& socket, std::vector<char>& payload);

/// False, without an error, when nothing comes in time.
bool waitReadable(qxTCP::Socket& socket, double seconds, qxUtil::Error& error);

}  // namespace qxVantor
