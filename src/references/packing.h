// Where data files lie for who opens a stored scene: beside it, or wherever else the caller says. The scene in memory keeps its own.
#pragma once
#include <map>
#include <string>

#include "base/error.h"

namespace qxDMD {

/// The scene and copies of all data files that it shows, in one folder, which is made when it isn't there. The scene is called as the
/// folder. Files that lie there already are replaced; on failure the folder is as it was.
qxUtil::Error REF_pack(const std::string& folder);

/// "identifier,path,identifier,path" for the scene's own files. Paths may hold commas, so an identifier counts by its form.
std::string REF_paths();
/// Stores the scene with other paths for the data files with these identifiers, and answers those that it has changed, like `REF_paths`.
qxUtil::Error REF_store_with_paths(const std::string& scene, const std::map<std::string, std::string>& paths,
                                   std::string& changed);

}  // namespace qxDMD
