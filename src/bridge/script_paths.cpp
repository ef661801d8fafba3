/*
 * Rewrites a script's path relative to the scene's file and back. Both ways split the paths into
 * parts, drop or count the leading ones, and join the rest with "/". If either path is empty, the
 * given one returns unchanged.
 */
#include "bridge/script_paths.h"

#include <algorithm>
#include <sstream>
#include <vector>

#include "base/os/files.h"

namespace qxVantor {

namespace {

using Parts = std::vector<std::string>;

/// What stands before the first separator counts, too: nothing in an absolute path.
Parts partsOf(const std::string& path) {
    Parts parts;
    std::istringstream rest(qxOS::Filename::canonicalize(path));
    for (std::string part; std::getline(rest, part, qxOS::Filename::separator());) parts.push_back(part);
    return parts;
}

std::string join(const Parts& parts) {
    std::string path;
    // Compares addresses, not text: the first part of an absolute path is empty and still needs a
    // "/" after it, as {"", "a"} gives "/a".
    for (const std::string& part : parts) path += (&part == &parts.front() ? "" : "/") + part;
    return path;
}

}  // namespace

std::string relativeToScene(const std::string& path, const std::string& sceneFile) {
    if (path.empty() || sceneFile.empty()) return path;
    const Parts scene = partsOf(sceneFile), script = partsOf(path);
    const auto [there, here] = std::ranges::mismatch(scene, script);
    if (there == scene.begin() || there == scene.end() || here == script.end())
        return qxOS::Filename::canonicalize(path);
    // The last part is the scene's file, not a folder, hence - 1. "/a/b/s" and "/a/c/r" differ
    // from "b" on, so 2 - 1 = 1 step up gives "../c/r".
    const auto ups = scene.end() - there - 1;
    Parts relative(std::max<size_t>(ups, 1), ups ? ".." : ".");
    relative.insert(relative.end(), here, script.end());
    return join(relative);
}

std::string absoluteFromScene(const std::string& path, const std::string& sceneFile) {
    if (path.empty() || sceneFile.empty()) return path;
    Parts scene = partsOf(sceneFile), script = partsOf(path);
    const auto rest = std::ranges::find_if(script, [](const std::string& part) { return part != ".."; });
    const bool isBeside = rest == script.begin() && rest != script.end() && *rest == ".";
    if (rest == script.end() || (rest == script.begin() && !isBeside))
        return qxOS::Filename::canonicalize(path);
    const size_t ups = rest - script.begin();
    // Drops the file's name and a folder for each "..": "/a/b/s" has 4 parts, and one ".." leaves
    // 4 - 1 - 1 = 2, "/a". Too many steps leave none.
    scene.resize(scene.size() > ups + 1 ? scene.size() - ups - 1 : 0);
    scene.insert(scene.end(), rest + isBeside, script.end());
    return join(scene);
}

}  // namespace qxVantor
