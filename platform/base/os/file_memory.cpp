#include "base/os/file_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <string>

#include "base/os/files.h"

namespace qx {

namespace {

/// The disk's blocks are taken at once: what is written later has nobody to tell that there are none.
bool hasRoom(int file, size_t bytes) {
    struct statvfs disk;
    return ::fstatvfs(file, &disk) == 0 && disk.f_bavail * disk.f_frsize / 2 >= bytes &&
           ::posix_fallocate(file, 0, static_cast<off_t>(bytes)) == 0;
}

}  // namespace

bool FileMemory::take(size_t bytes) {
    const std::string name = qxOS::CreateTemporaryFileName();
    const int file = ::open(name.c_str(), O_RDWR | O_CLOEXEC);
    if (file < 0) return false;
    ::unlink(name.c_str());
    if (bytes > 0 && hasRoom(file, bytes)) {
        void* const data = ::mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
        if (data != MAP_FAILED) m_data = data, m_bytes = bytes;
    }
    ::close(file);
    return m_data;
}

FileMemory::~FileMemory() {
    if (m_data) ::munmap(m_data, m_bytes);
}

}  // namespace qx
