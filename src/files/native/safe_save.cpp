#include "files/native/safe_save.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string_view>
#include <utility>
#include <vector>

#include "base/os/files.h"
#include "base/os/threads.h"
#include "base/uuid.h"
#include "files/native/header.h"
#include "files/native/packet_file.h"
#include "packets/streams.h"

namespace fs = std::filesystem;

namespace {

// What the systems that share these files can name.
constexpr size_t kLongestPath = 260;
constexpr size_t kLongestName = 255;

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
    const std::string target = qxOS::behindLinks(path);
    // A device or a pipe would be gone, for all programs, with a file in its place.
    std::error_code failed;
    const fs::file_status type = fs::status(target, failed);
    qxOS::FileStatus old;
    const bool isRefused = (fs::exists(type) && !fs::is_regular_file(type)) ||
                           (!qxOS::File(target).query(old) && old.exists && !old.isWritable);
    return isRefused ? std::string() : target;
}

// ---- The new file

namespace {

constexpr std::string_view kSuffix = "_new.tmp";

std::string prefixOf(const std::string& target) {
    return qxOS::Filename(target).baseTrunk() + "_";
}

/// False when another process has it.
bool lock(int file) {
    return flock(file, LOCK_EX | LOCK_NB) == 0;
}

void removeLeftovers(const std::string& target) {
    const std::string prefix = prefixOf(target), folder = qxOS::Filename(target).dirname();
    std::error_code failed;
    for (const auto& entry : fs::directory_iterator(folder.empty() ? "." : folder, failed)) {
        const std::string name = entry.path().filename().string();
        if (!name.starts_with(prefix) || !name.ends_with(kSuffix)) continue;
        const std::string_view id(name.begin() + static_cast<ptrdiff_t>(prefix.size()), name.end());
        if (!qxOS::Uuid(id.substr(0, id.size() - std::min(id.size(), kSuffix.size()))).valid()) continue;
        const int file = ::open(entry.path().c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
        if (file < 0) continue;
        if (lock(file)) ::unlink(entry.path().c_str());
        ::close(file);
    }
}

}  // namespace

SaveTempFile::SaveTempFile(const std::string& target) : m_target(target), m_status(hpfNotOpened) {
    removeLeftovers(target);
    for (int attempt = 0; attempt < 10 && m_status == hpfNotOpened; ++attempt) {
        const std::string name = prefixOf(target) + qxOS::Uuid::generate().asString() + std::string(kSuffix);
        m_path = qxOS::Filename::join(qxOS::Filename(target).dirname(), name);
        if (m_path.size() > kLongestPath || name.size() > kLongestName) {
            m_status = hpfNameTooLong;
            return;
        }
        m_lock = ::open(m_path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (m_lock < 0) return;
        // Before the lock somebody else may have taken the file for a leftover. Some disks know no locks.
        struct stat file;
        if ((lock(m_lock) || errno != EWOULDBLOCK) && fstat(m_lock, &file) == 0 && file.st_nlink > 0)
            m_status = hpfGood;
        else
            ::close(std::exchange(m_lock, -1));
    }
}

SaveTempFile::~SaveTempFile() {
    if (m_lock < 0) return;
    if (!m_path.empty()) ::unlink(m_path.c_str());
    ::close(m_lock);
}

int32_t SaveTempFile::swap() {
    std::error_code failed;
    const fs::file_status old = fs::status(m_target, failed);
    if (fs::exists(old)) fs::permissions(m_path, old.permissions(), failed);
    fs::rename(m_path, m_target, failed);
    if (failed) return hpfNotRenamed;
    m_path.clear();
    // The new name has to reach the disk as well.
    const std::string folder = qxOS::Filename(m_target).dirname();
    qxOS::File names(folder.empty() ? "." : folder);
    if (!names.open(qxOS::File::Read)) names.sync();
    return hpfGood;
}

int32_t saveSafely(const std::string& path, bool verify,
                   const std::function<int32_t(ioBufferedStreamOutput&)>& write) {
    const std::string target = findSaveTarget(path);
    if (target.empty()) return hpfNotOpened;

    SaveTempFile file(target);
    if (file.status() != hpfGood) return file.status();
    const int32_t status = writeAside(file.path(), verify, write);
    return status == hpfGood ? file.swap() : status;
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
