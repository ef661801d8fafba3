// Where a scene says that its scripts lie: beside itself, as far as they do. So both can be moved together.
#pragma once
#include <string>

namespace qxVantor {

/// From the scene's file: "./ribs.graph", "../scripts/ribs.graph". A path that shares nothing with the scene's stays, and so does any
/// while the scene has no file.
std::string relativeToScene(const std::string& path, const std::string& sceneFile);
/// Back again. Only paths that begin with "." or ".." change.
std::string absoluteFromScene(const std::string& path, const std::string& sceneFile);

}  // namespace qxVantor
