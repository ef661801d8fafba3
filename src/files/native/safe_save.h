// Files that are replaced as a whole or not at all, whatever happens on the way.
#pragma once
#include <cstdint>
#include <functional>
#include <string>

class ioBufferedStreamInput;
class ioBufferedStreamOutput;

/// Writes a file beside the target, sees it on the disk, reads it back when it has to be verified, and puts it in the
/// target's place. `write` leaves the stream open and answers an `hpfStatus`; so does the whole.
int32_t saveSafely(const std::string& target, bool verify,
                   const std::function<int32_t(ioBufferedStreamOutput&)>& write);

/// Reads a scene file to its end. True when every byte behind the header is as it was written.
bool verifyStreamChecksum(ioBufferedStreamInput& stream);
