// Scratch files: one private folder per user, and in it one folder per process.
#pragma once
#include <string>

/// The user's folder, created when missing. Nobody else can read it; empty when it can't be had.
std::string tempApiFolder();
/// A folder inside it. Names that lead elsewhere are refused with an empty text.
std::string createTempApiFolder(const std::string& name = {});
/// This process's own: two processes never share a scratch file. A forked child gets a new one.
std::string processTempFolder();
/// Deletes the files in the user's folder that nobody has touched today.
void cleanTempApiFolder();

/// A name for a native file that nothing lies at yet; empty when there is no such folder.
std::string tempNativeFileName(const std::string& folder, const std::string& prefix);

/// Looks for a file in a folder, then in the folders below it. Links to folders are not followed.
bool findFileInTree(const std::string& folder, const std::string& fileName, std::string& found);

/// The target of a link; false for anything else.
bool resolveShortcut(const std::string& path, std::string& target);
