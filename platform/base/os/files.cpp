/*
 * Reads, writes, copies and examines files through system calls and std::filesystem, and reports
 * failures as Error values, which test true when something went wrong. File wraps one descriptor,
 * with -1 for none; its reads and writes repeat interrupted calls, and the looping ones also go on
 * after partial transfers. The free functions below build on it: a copy is written under a new
 * name beside its target and takes the target's place only when complete.
 */
#include "base/os/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <utility>
#include <vector>

#include "base/uuid.h"

using qxUtil::Error;
namespace fs = std::filesystem;

namespace qxOS {

namespace {

/// Repeats a system call that a signal interrupted.
template <class Call>
auto uninterrupted(Call call) {
    decltype(call()) result;
    do result = call();
    while (result < 0 && errno == EINTR);
    return result;
}

Error copyBytes(const std::string& source, const std::string& target) {
    File from(source), to(target);
    if (Error error = from.open(File::Read)) return error;
    if (Error error = to.open(File::Write)) return error;
    std::vector<char> buffer(256 * 1024);
    for (size_t got = 0, done = 0;;) {
        if (Error error = from.readSome(buffer.data(), buffer.size(), got)) return error;
        // Closing can bring up the error of an earlier write, so its result decides too.
        if (got == 0) return to.close();
        if (Error error = to.write(buffer.data(), got, done)) return error;
    }
}

}  // namespace

File::File(File&& other) noexcept
    : m_path(std::move(other.m_path)),
      m_descriptor(std::exchange(other.m_descriptor, -1)),
      m_owned(other.m_owned) {}

File& File::operator=(File&& other) noexcept {
    // Without this, close() would give up the very descriptor that is to be kept.
    if (this == &other) return *this;
    close();
    m_path = std::move(other.m_path);
    m_descriptor = std::exchange(other.m_descriptor, -1);
    m_owned = other.m_owned;
    return *this;
}

Error File::open(Mode mode) {
    if (Error error = close()) return error;
    const int flags = mode == Read ? O_RDONLY : O_WRONLY | O_CREAT | O_TRUNC;
    m_descriptor = uninterrupted([&] { return ::open(m_path.c_str(), flags | O_CLOEXEC, 0666); });
    m_owned = true;
    return isOpen() ? Error() : Error::ofSystem(errno);
}

// The descriptor is forgotten first, so a second call does nothing and succeeds. One that isn't
// owned stays open for its owner.
Error File::close() {
    const int descriptor = std::exchange(m_descriptor, -1);
    if (descriptor < 0 || !m_owned) return {};
    // An interrupted close has closed all the same: a second one could hit another thread's file.
    return ::close(descriptor) == 0 || errno == EINTR ? Error() : Error::ofSystem(errno);
}

// Goes on until size bytes are there or the file ends; fewer in done without an error means the
// end.
Error File::read(void* buffer, size_t size, size_t& done) {
    done = 0;
    while (done < size) {
        size_t some = 0;
        if (Error error = readSome(static_cast<char*>(buffer) + done, size - done, some)) return error;
        if (some == 0) break;
        done += some;
    }
    return {};
}

// One system call, which may bring less than asked for; 0 is the end of the file.
Error File::readSome(void* buffer, size_t size, size_t& done) {
    const ssize_t count = uninterrupted([&] { return ::read(m_descriptor, buffer, size); });
    done = static_cast<size_t>(std::max<ssize_t>(count, 0));
    return count < 0 ? Error::ofSystem(errno) : Error();
}

Error File::write(const void* buffer, size_t size, size_t& done) {
    done = 0;
    while (done < size) {
        const ssize_t count = uninterrupted(
            [&] { return ::write(m_descriptor, static_cast<const char*>(buffer) + done, size - done); });
        if (count < 0) return Error::ofSystem(errno);
        // Nothing written and no error either: taken as a full disk, or the loop might never end.
        if (count == 0) return Error::ofSystem(ENOSPC);
        done += static_cast<size_t>(count);
    }
    return {};
}

// Leaves the file's own position alone. If 4 of 10 bytes for position 100 get written at first,
// the next call puts the other 6 at 104.
Error File::writeAt(int64_t position, const void* buffer, size_t size) const {
    for (size_t done = 0; done < size;) {
        const ssize_t count = uninterrupted([&] {
            return ::pwrite(m_descriptor, static_cast<const char*>(buffer) + done, size - done,
                            position + static_cast<int64_t>(done));
        });
        if (count <= 0) return Error::ofSystem(count < 0 ? errno : ENOSPC);
        done += static_cast<size_t>(count);
    }
    return {};
}

Error File::seek(int64_t position) {
    return ::lseek(m_descriptor, position, SEEK_SET) < 0 ? Error::ofSystem(errno) : Error();
}

int64_t File::tell() const {
    return ::lseek(m_descriptor, 0, SEEK_CUR);
}

// -1 for whatever isn't a regular file, such as a pipe, and on failure.
int64_t File::size() const {
    struct stat status;
    return ::fstat(m_descriptor, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}

Error File::sync() {
    if (uninterrupted([&] { return ::fsync(m_descriptor); }) == 0) return {};
    // Pipes and terminals keep nothing that could be lost.
    return errno == EINVAL || errno == ENOTSUP ? Error() : Error::ofSystem(errno);
}

// Sets the writing of changed pages going, up to the end of the file. It doesn't vouch for the
// data as sync() does, and tells of no failure.
void File::startSync() {
    ::sync_file_range(m_descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
}

// A missing file is an answer, not an error: exists stays false. The same goes for a link that
// leads nowhere, as stat() follows links.
Error File::query(FileStatus& status) const {
    status = {};
    struct stat found;
    if (::stat(m_path.c_str(), &found) != 0)
        return errno == ENOENT || errno == ENOTDIR ? Error() : Error::ofSystem(errno);
    status.exists = true;
    status.isDirectory = S_ISDIR(found.st_mode);
    status.isReadable = ::faccessat(AT_FDCWD, m_path.c_str(), R_OK, AT_EACCESS) == 0;
    status.isWritable = ::faccessat(AT_FDCWD, m_path.c_str(), W_OK, AT_EACCESS) == 0;
    status.size = found.st_size;
    status.modificationTime = found.st_mtim.tv_sec;
    status.nanoseconds = found.st_mtim.tv_nsec;
    return {};
}

Error File::makeDirectory() const {
    if (::mkdir(m_path.c_str(), 0777) == 0) return {};
    // Kept at once, because the look at the directory may change errno.
    const int reason = errno;
    std::error_code ignored;
    return reason == EEXIST && fs::is_directory(m_path, ignored) ? Error() : Error::ofSystem(reason);
}

std::string File::getFullName() const {
    std::error_code failed;
    const std::string full = fs::absolute(m_path, failed).string();
    return failed ? m_path : full;
}

bool doesFileExist(const Filename& name) {
    std::error_code ignored;
    return fs::exists(name.path(), ignored);
}

// CopyFileTo() needs the file itself, since a rename onto a link would replace the link. The weak
// form also resolves a link whose target doesn't exist yet.
std::string behindLinks(const std::string& path) {
    std::error_code failed;
    if (!fs::is_symlink(path, failed)) return path;
    const fs::path file = fs::weakly_canonical(path, failed);
    return failed ? path : file.string();
}

Error CopyFileTo(const std::string& source, const std::string& path) {
    const std::string target = behindLinks(path);
    // Written beside the target first: a full disk must not cost the file that was there.
    const std::string copy = target + "." + Uuid::generate().asString() + ".tmp";
    std::error_code failed;
    Error error = copyBytes(source, copy);
    if (!error) {
        // A new file gets the permissions of new files, not those of a private temporary source.
        const fs::file_status old = fs::status(target, failed);
        // Before the rename, so that the file never appears with other permissions. If they can't
        // be set, the copy goes on: the rename overwrites failed.
        if (fs::exists(old)) fs::permissions(copy, old.permissions(), failed);
        fs::rename(copy, target, failed);
        if (failed) error = Error::ofSystem(failed.value());
    }
    if (error) fs::remove(copy, failed);
    return error;
}

std::string GetTemporaryDirectory() {
    std::error_code failed;
    const std::string directory = fs::temp_directory_path(failed).string();
    return failed ? "/tmp" : directory;
}

// The file is created along with its name, so nobody else gets the same one, and whoever calls
// this has to remove it. The name is empty on failure; FileMemory::take() then fails at its
// open().
std::string CreateTemporaryFileName() {
    std::string name = Filename::join(GetTemporaryDirectory(), "vorel-XXXXXX");
    const int descriptor = ::mkostemp(name.data(), O_CLOEXEC);
    if (descriptor < 0) return {};
    ::close(descriptor);
    return name;
}

// "a" and "copy" give "a_copy", then "a_copy_2", "a_copy_3" and so on. The links themselves are
// looked at, so a name whose link leads nowhere counts as taken. Nothing is created.
std::string createNewFilenameVariant(const std::string& path, const std::string& variant) {
    const std::string first = path + "_" + variant;
    std::string name = first;
    std::error_code ignored;
    for (int number = 2; fs::exists(fs::symlink_status(name, ignored)); ++number)
        name = first + "_" + std::to_string(number);
    return name;
}

Error Filesystem::stat(const std::string& path) {
    *this = {};
    std::error_code failed;
    const fs::space_info space = fs::space(path, failed);
    struct statfs status;
    if (failed) return Error::ofSystem(failed.value());
    if (::statfs(path.c_str(), &status) != 0) return Error::ofSystem(errno);

    availableKilobytes = static_cast<int64_t>(space.available / 1024);
    // NFS, the generations of SMB, AFS, Ceph and 9P, by the numbers the kernel gives them.
    constexpr uint32_t kRemote[] = {0x6969,     0x517B,     0xFF534D42, 0xFE534D42,
                                    0x5346414F, 0x00C36400, 0x01021997};
    // Cast to 32 bits, as a signed f_type could otherwise differ from the numbers with the top bit
    // set.
    isRemote = std::ranges::find(kRemote, static_cast<uint32_t>(status.f_type)) != std::end(kRemote);
    return {};
}

}  // namespace qxOS
