#include "files/native/safe_save.h"

#include <filesystem>
#include <vector>

#include "base/files.h"
#include "base/threads.h"
#include "base/uuid.h"
#include "files/native/header.h"
#include "files/native/packet_file.h"
#include "packets/streams.h"

namespace fs = std::filesystem;

namespace {

// What the systems that share these files can name.
constexpr size_t kLongestPath = 260;
constexpr size_t kLongestName = 255;

/// The file that a link leads to is the one that is replaced.
std::string behindLinks(const std::string& path) {
    std::error_code failed;
    if (!fs::is_symlink(path, failed)) return path;
    const fs::path file = fs::weakly_canonical(path, failed);
    return failed ? path : file.string();
}

bool verifyFile(const std::string& path) {
    ioBufferedStreamInput stream;
    return stream.openFile(path) && verifyStreamChecksum(stream);
}

int32_t writeAside(const std::string& path, bool verify,
                   const std::function<int32_t(ioBufferedStreamOutput&)>& write) {
    ioBufferedStreamOutput stream;
    if (!stream.openFile(path)) return hpfNotOpened;
    int32_t status = write(stream);
    stream.flush();
    // Reading the file back costs no time of its own while the disk is at work.
    std::future<bool> verified;
    if (status == hpfGood && verify)
        verified = qxThread::Std::Pool::shared().submit([&] { return verifyFile(path); });
    stream.sync();
    stream.close();
    const bool intact = !verified.valid() || verified.get();
    if (status != hpfGood) return status;
    if (!stream.isGood()) return stream.getStatus() == ioStreamNoRoom ? hpfNoRoom : hpfNotOpened;
    return intact ? hpfGood : hpfNotVerified;
}

}  // namespace

std::string findSaveTarget(const std::string& path) {
    const std::string target = behindLinks(path);
    qxOS::FileStatus old;
    const bool isRefused =
        !qxOS::File(target).query(old) && old.exists && (old.isDirectory || !old.isWritable);
    return isRefused ? std::string() : target;
}

std::string makeSaveTempName(const std::string& target) {
    const qxOS::Filename name(target);
    return qxOS::Filename::join(name.dirname(),
                                name.baseTrunk() + "_" + qxOS::Uuid::generate().asString() + "_new.tmp");
}

int32_t swapSavedFile(const std::string& target, const std::string& saved) {
    std::error_code failed;
    const fs::file_status old = fs::status(target, failed);
    if (fs::exists(old)) fs::permissions(saved, old.permissions(), failed);
    fs::rename(saved, target, failed);
    if (failed) return hpfNotRenamed;
    // The new name has to reach the disk as well.
    const std::string folder = qxOS::Filename(target).dirname();
    qxOS::File names(folder.empty() ? "." : folder);
    if (!names.open(qxOS::File::Read)) names.sync();
    return hpfGood;
}

int32_t saveSafely(const std::string& path, bool verify,
                   const std::function<int32_t(ioBufferedStreamOutput&)>& write) {
    const std::string target = findSaveTarget(path);
    if (target.empty()) return hpfNotOpened;

    const std::string saved = makeSaveTempName(target);
    if (saved.size() > kLongestPath || qxOS::Filename(saved).basename().size() > kLongestName)
        return hpfNameTooLong;

    int32_t status = writeAside(saved, verify, write);
    if (status == hpfGood) status = swapSavedFile(target, saved);
    std::error_code ignored;
    fs::remove(saved, ignored);
    return status;
}

bool verifyStreamChecksum(ioBufferedStreamInput& stream) {
    hpfFileHeader header;
    if (!readHeader(header, stream)) return false;
    stream.checksum(true);
    std::vector<char> block(256 * 1024);
    while (stream.readData(block.data(), static_cast<int64_t>(block.size())) > 0) {
    }
    return stream.getStatus() == ioStreamEnd;
}
