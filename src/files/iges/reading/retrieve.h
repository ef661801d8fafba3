// Reading an IGES file.
#pragma once
#include <string>

struct VO_Universe;

/// Takes what the file holds into a scene, which stays as it is unless all went well. What can't be had of single entities is told,
/// and stands in the report beside the file; there is none for a temporary copy.
bool igesImportMain(const std::string& path, VO_Universe* target, bool isCopy = false);
/// The same as a scene by itself, which belongs to the caller; nobody hears of it. Null for a file that can't be read.
VO_Universe* igesReadScene(const std::string& path);
