// Where the library keeps a user's data: work environment, preferences, resources. Folders come from environment
// variables and the desktop's standard folders, are created when missing, and are looked up once per process.
// Problems are told to the user; a location that can't be had is an empty text.
#pragma once
#include <cstdio>
#include <string>
#include <string_view>

/// The value of VOREL_WORKENV, read anew on every call; empty when it isn't set.
std::string workEnvVariable();
std::string workEnvLocation();

/// The preference folder of this release. While the preferences of an earlier release wait to be taken over, the folder
/// is named but not created; the first request for a folder or file in it ends the wait.
std::string prefsLocation();
/// The newest preferences of an earlier release that can be taken over into a folder; empty when there are none, and
/// when the folder is there already. `searchOlder` also looks where releases of long ago kept them.
std::string prefsPredecessor(bool searchOlder, const std::string& versionFolder,
                             const std::string& productFolder);
/// A folder inside it, created when missing. Names that lead elsewhere are refused.
std::string prefsSubfolder(const std::string& name = {});
std::string prefsFilePath(const std::string& subfolder, const std::string& fileName);  ///< refused likewise
/// A folder that a caller prefers to the usual one; false when there is none of that name. Empty takes it back.
bool setPrefsLocationOverride(const std::string& path);
std::string prefsLocationOverride();
/// What counts as the folder found; empty looks for it again.
void setPrefsLocationCache(const std::string& path);
std::string sharedPrefsLocation();
std::string exceptionLogLocation();
int prefsVersionFromPath(const std::string& path);

std::string documentsFolder();
std::string picturesFolder();
std::string commonMakerFolder();  ///< shared by all users of the machine
std::string commonVersionFolder();
std::string praxPrefsFolder();  ///< the renderer's, created when missing

/// The product's own files.
std::string resourcesFolder();
std::string resourcePath(const std::string& name);

/// Files that a user may override: the preference folder is searched before the resources.
FILE* openPrefsFile(const std::string& subfolder, const std::string& fileName, const char* mode);
FILE* openResourceFile(const std::string& fileName);
std::string findPrefsOrResourceFile(const std::string& subfolder, const std::string& fileName);

/// The first file of that name in a list of folders, with ";" between them. An absolute name only stands for itself. Empty when there is
/// none.
std::string locateFileWithPath(const std::string& name, std::string_view folders);

/// Null for a new file whose path is too long for other systems.
FILE* openFileForWrite(const std::string& path, const char* mode);

std::string userName();
std::string productShortName();  ///< one word, without the maker
bool isAbsolutePath(const char* path);
bool isDirectoryPath(const std::string& path);
bool isPlainFilePath(const std::string& path);
bool isOwnerWritablePath(const std::string& path);
bool isImageFileName(const std::string& path);
/// What follows the last backslash, else the last slash.
const char* fileBaseName(const char* path);
