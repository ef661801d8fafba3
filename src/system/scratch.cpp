#include "system/scratch.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <filesystem>

#include "base/os/files.h"
#include "base/uuid.h"

namespace fs = std::filesystem;
using qxOS::Filename;

namespace {

/// The temporary folder is everybody's: somebody else may have left a folder or a link of our name there.
bool isOurs(const std::string& folder) {
    struct stat status;
    return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == getuid() &&
           (status.st_mode & 077) == 0;
}

std::string makePrivateFolder() {
    const std::string name = "QuandrelVorelAPI-" + std::to_string(getuid());
    std::string folder = Filename::join(qxOS::GetTemporaryDirectory(), name);
    mkdir(folder.c_str(), 0700);
    if (isOurs(folder)) return folder;
    folder += "-XXXXXX";
    return mkdtemp(folder.data()) ? folder : "";
}

}  // namespace

std::string tempApiFolder() {
    static std::string folder;
    if (!isOurs(folder)) folder = makePrivateFolder();
    return folder;
}

std::string createTempApiFolder(const std::string& name) {
    const std::string base = tempApiFolder();
    if (name.empty() || base.empty()) return base;
    if (name.find('/') != std::string::npos || name == "." || name == "..") return {};
    const std::string folder = Filename::join(base, name);
    mkdir(folder.c_str(), 0700);
    return isOurs(folder) ? folder : "";
}

std::string processTempFolder() {
    static std::string folder;
    static pid_t owner = 0;
    if (owner != getpid() || !isOurs(folder)) {
        folder = createTempApiFolder(qxOS::Uuid::generate().asString());
        owner = getpid();
    }
    return folder;
}

void cleanTempApiFolder() {
    const time_t now = time(nullptr);
    constexpr time_t day = 24 * 60 * 60;
    std::error_code error;
    for (auto& entry : fs::directory_iterator(tempApiFolder(), error)) {
        struct stat status;
        if (lstat(entry.path().c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
        // Many disks don't note every time that a file is read.
        if (std::max(status.st_atime, status.st_mtime) / day != now / day) unlink(entry.path().c_str());
    }
}

std::string tempNativeFileName(const std::string& folder, const std::string& prefix) {
    std::error_code error;
    if (!fs::is_directory(folder, error) || prefix.find('/') != std::string::npos) return {};
    for (int attempt = 0; attempt < 100; ++attempt) {
        const std::string name = prefix + qxOS::Uuid::generate().asString().substr(0, 8) + ".vor";
        const std::string path = Filename::join(folder, name);
        if (!qxOS::doesFileExist(path)) return path;
    }
    return {};
}

bool findFileInTree(const std::string& folder, const std::string& fileName, std::string& found) {
    if (fileName.empty()) return false;
    const std::string direct = Filename::join(folder, fileName);
    if (qxOS::doesFileExist(direct)) return found = direct, true;
    std::error_code error;
    for (auto& entry : fs::directory_iterator(folder, error))
        if (entry.is_directory(error) && !entry.is_symlink(error) &&
            findFileInTree(entry.path(), fileName, found))
            return true;
    return false;
}

bool resolveShortcut(const std::string& path, std::string& target) {
    target.clear();
    std::error_code error;
    if (!fs::is_symlink(path, error)) return false;
    const fs::path resolved = fs::canonical(path, error);
    if (error) return false;
    target = resolved;
    return true;
}
