#include "system/locations.h"

#include <pwd.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>

#include "application/application.h"
#include "base/os/files.h"
#include "base/os/system.h"
#include "base/report.h"
#include "base/text.h"
#include "options/global.h"
#include "system/user_messages.h"

namespace fs = std::filesystem;
using qxOS::Filename;

namespace {

constexpr const char* kMaker = "Quandrel";
constexpr const char* kProduct = "Vorel";
constexpr const char* kPrefsPrefix = "UserPrefs";
constexpr const char* kVersion = "2027.0";
constexpr double kRelease = 2027.0;
constexpr double kOldestPredecessor = 2024.0;  // older preferences can't be taken over

/// Tells the user and the log.
template <class... Texts>
void tell(const char* format, Texts... texts) {
    api_prompt_printf(format, texts...);
    rptError((std::string(format) + "\n").c_str(), texts...);
}

std::string environment(const char* name) {
    std::string value;
    qxOS::GetEnv(name, value);
    return value;
}

std::string homeFolder() {
    const std::string home = environment("HOME");
    if (!home.empty()) return home;
    const passwd* user = getpwuid(getuid());
    return user ? user->pw_dir : "";
}

std::string standardFolder(const char* variable, const char* underHome) {
    const std::string folder = environment(variable);
    return isAbsolutePath(folder.c_str()) ? folder : Filename::join(homeFolder(), underHome);
}

std::string configFolder() {
    return standardFolder("XDG_CONFIG_HOME", ".config");
}

/// A folder of the desktop's, which is called in the user's language. The desktop writes its name down for shells:
/// XDG_DOCUMENTS_DIR="$HOME/Dokumente".
std::string desktopFolder(const char* variable, const char* usual) {
    const std::string chosen = environment(variable);
    if (isAbsolutePath(chosen.c_str())) return chosen;
    std::ifstream names(Filename::join(configFolder(), "user-dirs.dirs"));
    const std::string home = "$HOME/", start = std::string(variable) + "=\"";
    std::string folder = Filename::join(homeFolder(), usual);
    for (std::string line; std::getline(names, line);) {
        const size_t end = line.rfind('"');
        if (!line.starts_with(start) || end < start.size()) continue;
        const std::string value = line.substr(start.size(), end - start.size());
        if (value.starts_with(home)) folder = Filename::join(homeFolder(), value.substr(home.size()));
        if (isAbsolutePath(value.c_str())) folder = value;
    }
    return folder;
}

qxOS::FileStatus statusOf(const std::string& path) {
    qxOS::FileStatus status;
    if (!path.empty()) qxOS::File(path).query(status);
    return status;
}

bool isUsableFolder(const std::string& path) {
    const qxOS::FileStatus status = statusOf(path);
    return status.isDirectory && status.isWritable;
}

/// Says so when the folder can't be looked at, which is more than that it is missing.
bool isFolder(const std::string& path) {
    qxOS::FileStatus status;
    const qxUtil::Error unreadable = qxOS::File(path).query(status);
    if (unreadable) qxUtilPrint("%s\n", unreadable.what());
    return status.isDirectory;
}

/// One level at a time: a home that doesn't exist is not made up.
bool ensureFolder(const std::string& path) {
    if (isFolder(path) || !qxOS::File(path).makeDirectory()) return true;
    tell("Failed to open %s", path.c_str());
    return false;
}

/// The folder that the names lead to, with every level made where it is missing; empty when one can't be had.
std::string ensureFolders(std::string folder, std::initializer_list<const char*> names) {
    bool isThere = ensureFolder(folder);
    for (const char* name : names) {
        if (!isThere) break;
        folder = Filename::join(folder, name);
        isThere = ensureFolder(folder);
    }
    return isThere ? folder : "";
}

/// The folder a variable names. Nothing when it isn't set and, after a warning, when it can't be used.
std::optional<std::string> chosenFolder(const char* variable, const std::string& otherwise) {
    const std::string value = environment(variable);
    if (value.empty()) return std::nullopt;
    if (isUsableFolder(value)) return Filename::canonicalize(qxOS::File(value).getFullName());
    VO_warning({{"Problems accessing " + std::string(variable) + " " + value, " Using default location...",
                 otherwise},
                {"Continue"}});
    return std::nullopt;
}

/// The newest preference folder of an earlier release that can still be taken over.
std::string newestPredecessor(const std::string& folder) {
    std::string best;
    double bestRelease = 0;
    std::error_code error;
    for (auto& entry : fs::directory_iterator(folder, error)) {
        const std::string name = entry.path().filename();
        if (!name.starts_with(kPrefsPrefix) || !entry.is_directory(error)) continue;
        double release = 0;
        std::from_chars(name.data() + std::char_traits<char>::length(kPrefsPrefix), name.data() + name.size(),
                        release);
        if (!(release > bestRelease && release < kRelease)) continue;  // "nan" is read as a number
        best = entry.path();
        bestRelease = release;
    }
    return bestRelease >= kOldestPredecessor ? best : "";
}

std::string findPrefsLocation() {
    const std::string config = configFolder();
    const auto chosen = chosenFolder("VOREL_PREFS_LOCATION", config);
    const std::string product =
        chosen ? ensureFolders(*chosen, {kProduct}) : ensureFolders(config, {kMaker, kProduct});
    if (product.empty()) return {};

    const std::string version = Filename::join(product, std::string(kPrefsPrefix) + kVersion);
    if (!prefsPredecessor(false, version, product).empty() || isDirectoryPath(version)) return version;
    if (const qxUtil::Error error = qxOS::File(version).makeDirectory()) {
        tell("Failed to create %s: %s", version.c_str(), error.what());
        return {};
    }
    return version;
}

std::string findWorkEnvLocation() {
    const std::string documents = documentsFolder();
    const auto chosen = chosenFolder("VOREL_WORKENV", Filename::join(documents, kMaker));
    if (chosen) return ensureFolders(*chosen, {kProduct});
    qxOS::UnsetEnv("VOREL_WORKENV");  // one that can't be used is warned of once
    return ensureFolders(documents, {kMaker, kProduct});
}

/// What a search found stays; a search that found nothing is made again.
const std::string& remembered(std::string& kept, std::string (*find)()) {
    if (kept.empty()) kept = find();
    return kept;
}

std::string prefsFound;
std::string prefsOverride;

bool staysInside(const std::string& name) {
    const fs::path path = fs::path(name).lexically_normal();
    return !path.is_absolute() && (path.empty() || *path.begin() != "..");
}

std::string trimmed(const char* text) {
    std::string result = text ? text : "";
    result.erase(result.find_last_not_of(' ') + 1);
    result.erase(0, std::min(result.find_first_not_of(' '), result.size()));
    return result;
}

}  // namespace

std::string workEnvVariable() {
    return environment("VOREL_WORKENV");
}

std::string workEnvLocation() {
    static std::string location;
    return remembered(location, findWorkEnvLocation);
}

std::string prefsLocation() {
    return prefsOverride.empty() ? remembered(prefsFound, findPrefsLocation) : prefsOverride;
}

std::string prefsPredecessor(bool searchOlder, const std::string& versionFolder,
                             const std::string& productFolder) {
    if (statusOf(versionFolder).exists) return {};
    if (const std::string found = newestPredecessor(productFolder); !found.empty()) return found;
    if (const std::string found = newestPredecessor(workEnvVariable()); !found.empty()) {
        VO_warning(
            {{"You have VOREL_WORKENV defined as an environment variable.",
              " This will override the default Project location. "
              "Vorel preferences are no longer controlled by VOREL_WORKENV.",
              "Your Vorel preferences are now being stored in ", versionFolder + ".", "",
              "To override the default Preference location you can set VOREL_PREFS_LOCATION "
              "as an environment variable. Please refer to the Vorel documentation for more information."},
             {"Continue"}});
        return found;
    }
    if (!searchOlder) return {};
    const std::string chosen = environment("VOREL_PREFS_LOCATION");
    for (const std::string& folder : {chosen.empty() ? "" : Filename::join(chosen, kProduct),
                                      Filename::join(Filename::join(configFolder(), kProduct), kProduct),
                                      Filename::join("/qx", userName())})
        if (const std::string found = newestPredecessor(folder); !found.empty()) return found;
    return {};
}

std::string prefsSubfolder(const std::string& name) {
    const std::string location = prefsLocation();
    if (location.empty()) return {};
    const std::string folder = name.empty() ? location : Filename::join(location, name);
    const auto isThere = [](const std::string& path) {
        return isDirectoryPath(path) || !qxOS::File(path).makeDirectory();
    };
    // Preferences that nobody has taken over by now don't keep the user from having new ones.
    if (staysInside(name) && isThere(location) && isThere(folder)) return folder;
    tell("Failed to directory open %s", folder.c_str());
    return {};
}

std::string prefsFilePath(const std::string& subfolder, const std::string& fileName) {
    const std::string folder = staysInside(fileName) ? prefsSubfolder(subfolder) : "";
    return folder.empty() ? "" : Filename::join(folder, fileName);
}

bool setPrefsLocationOverride(const std::string& path) {
    if (!path.empty() && !isFolder(path)) return false;
    prefsOverride = path;
    return true;
}

std::string prefsLocationOverride() {
    return prefsOverride;
}

void setPrefsLocationCache(const std::string& path) {
    prefsFound = path;
}

std::string sharedPrefsLocation() {
    static const std::string variable = environment("VOREL_SHARED_PREFS_LOCATION");
    static std::string chosen;
    const char* option = nullptr;
    if (!tuiGetString(nullptr, "conf_common_prefs_location", &option)) return {};
    if (chosen.empty()) chosen = trimmed(variable.empty() ? option : variable.c_str());
    if (chosen.size() < 2 || !isDirectoryPath(chosen)) return {};
    if (!variable.empty()) {
        tuiSetInteger(nullptr, "conf_common_prefs_location_EnvSet", 1);
        tuiSetString(nullptr, "conf_common_prefs_location_Env", chosen.c_str());
    }
    return chosen;
}

std::string exceptionLogLocation() {
    static std::string location;
    return remembered(location, [] {
        const std::string chosen = trimmed(tuiStringOption("conf_exception_log_location"));
        return chosen.empty() ? prefsSubfolder("ExceptionLogs") : chosen;
    });
}

int prefsVersionFromPath(const std::string& path) {
    const size_t prefix = path.find(kPrefsPrefix);
    return prefix == std::string::npos ? 0
                                       : std::atoi(path.c_str() + prefix + std::string(kPrefsPrefix).size());
}

std::string documentsFolder() {
    return desktopFolder("XDG_DOCUMENTS_DIR", "Documents");
}
std::string picturesFolder() {
    return desktopFolder("XDG_PICTURES_DIR", "Pictures");
}
std::string commonMakerFolder() {
    return Filename::join("/usr/local/share", kMaker);
}
std::string commonVersionFolder() {
    return Filename::join(commonMakerFolder(), std::string("VorelKestrix") + kVersion);
}

std::string praxPrefsFolder() {
    static std::string folder;
    return remembered(folder, [] { return ensureFolders(configFolder(), {kMaker, "Voprax"}); });
}

std::string productShortName() {
    std::string name = VorelBehaviour::get()->displayName();
    const size_t maker = std::string_view(kMaker).size();
    if (name.starts_with(kMaker) && name.size() > maker + 1) name.erase(0, maker + 1);
    return name.substr(0, name.find_first_of(" \t"));
}

std::string resourcesFolder() {
    static std::string folder;
    return remembered(folder, [] {
        const std::string installed = qxOS::AppMain::getInstance().getResourcesDirectory();
        if (installed.empty()) return std::string();
        const std::string found = Filename::join(installed, VorelBehaviour::get()->resourceFolderName());
        return isDirectoryPath(found) ? found : std::string();
    });
}

std::string resourcePath(const std::string& name) {
    const std::string folder = resourcesFolder();
    return folder.empty() ? "" : Filename::join(folder, name);
}

FILE* openPrefsFile(const std::string& subfolder, const std::string& fileName, const char* mode) {
    const std::string path = isAbsolutePath(fileName.c_str()) ? fileName : prefsFilePath(subfolder, fileName);
    return path.empty() ? nullptr : std::fopen(path.c_str(), mode);
}

FILE* openResourceFile(const std::string& fileName) {
    const std::string path = resourcePath(fileName);
    return path.empty() ? nullptr : std::fopen(path.c_str(), "r");
}

std::string findPrefsOrResourceFile(const std::string& subfolder, const std::string& fileName) {
    for (const std::string& path : {prefsFilePath(subfolder, fileName), resourcePath(fileName)})
        if (statusOf(path).exists) return path;
    return {};
}

std::string locateFileWithPath(const std::string& name, std::string_view folders) {
    const auto existing = [](const std::string& path) {
        return statusOf(path).exists ? path : std::string();
    };
    if (name.empty() || isAbsolutePath(name.c_str())) return existing(name);
    while (!folders.empty()) {
        const std::string_view folder = folders.substr(0, folders.find(';'));
        folders.remove_prefix(std::min(folder.size() + 1, folders.size()));
        if (folder.empty()) continue;
        if (const std::string found = existing(Filename::join(folder, name)); !found.empty()) return found;
    }
    return {};
}

std::string userName() {
    static std::string name;
    return remembered(name, [] {
        const passwd* user = getpwuid(getuid());
        return user ? std::string(user->pw_name) : environment("USER");
    });
}

bool isAbsolutePath(const char* path) {
    return path && Filename(path).isAbsolute();
}
bool isDirectoryPath(const std::string& path) {
    return statusOf(path).isDirectory;
}
bool isPlainFilePath(const std::string& path) {
    const qxOS::FileStatus status = statusOf(path);
    return status.exists && !status.isDirectory;
}

bool isOwnerWritablePath(const std::string& path) {
    std::error_code error;
    return (fs::status(path, error).permissions() & fs::perms::owner_write) != fs::perms::none && !error;
}

FILE* openFileForWrite(const std::string& path, const char* mode) {
    // Scenes travel: a new file gets no name that the other systems can't open.
    constexpr size_t kLongestName = 259;
    const bool isNew = *mode != 'r' && !statusOf(path).exists;
    if (isNew && strUtil::toWString(path).size() > kLongestName) return nullptr;
    return std::fopen(path.c_str(), mode);
}

bool isImageFileName(const std::string& path) {
    static constexpr const char* suffixes[] = {"bmp", "jpeg", "jpg", "jpe", "tif", "tiff", "psd", "vor",
                                               "pix", "gif",  "rla", "iff", "rgb", "png",  "tga"};
    const std::string suffix = Filename(path).baseSuffix();
    return std::any_of(std::begin(suffixes), std::end(suffixes),
                       [&](const char* known) { return strcasecmp(known, suffix.c_str()) == 0; });
}

const char* fileBaseName(const char* path) {
    const std::string_view text = path;
    size_t separator = text.rfind('\\');
    if (separator == std::string_view::npos) separator = text.rfind('/');
    return separator == std::string_view::npos ? path : path + separator + 1;
}
