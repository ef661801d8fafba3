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

/// The file that will be replaced, which links may lead to. Empty when that is no ordinary file, or write-protected.
std::string findSaveTarget(const std::string& path);

/// The new file while it is being written, beside the target. It goes with this object unless it took the target's place.
/// What killed processes have left there goes first.
class SaveTempFile {
 public:
    explicit SaveTempFile(const std::string& target);
    ~SaveTempFile();
    SaveTempFile(const SaveTempFile&) = delete;
    SaveTempFile& operator=(const SaveTempFile&) = delete;

    /// An `hpfStatus`: whether there is a file to write to.
    int32_t status() const { return m_status; }
    const std::string& path() const { return m_path; }
    /// Puts the file, which has to be on the disk, in the target's place and gives it the same rights. `hpfGood` or
    /// `hpfNotRenamed`.
    int32_t swap();

 private:
    const std::string m_target;
    std::string m_path;
    int32_t m_status;
    int m_lock = -1;  ///< held while the file is being written: tells it from leftovers
};

/// Reads a scene file to its end. True when every byte behind the header is as it was written.
bool verifyStreamChecksum(ioBufferedStreamInput& stream);
