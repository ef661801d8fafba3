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

// Its steps, for files that aren't written through such a stream.

/// The file that will be replaced, which links may lead to. Empty when it is a folder or write-protected.
std::string findSaveTarget(const std::string& path);
/// Beside the target: a name for the new file while it is being written.
std::string makeSaveTempName(const std::string& target);
/// Puts the new file, which has to be on the disk, in the target's place and gives it the same rights. `hpfGood` or
/// `hpfNotRenamed`.
int32_t swapSavedFile(const std::string& target, const std::string& saved);

/// Reads a scene file to its end. True when every byte behind the header is as it was written.
bool verifyStreamChecksum(ioBufferedStreamInput& stream);
