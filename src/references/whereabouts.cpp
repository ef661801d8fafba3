#include "references/whereabouts.h"

#include <filesystem>

#include "references/data.h"
#include "system/locations.h"

namespace fs = std::filesystem;

namespace qxDMD {

namespace {

constexpr std::string_view kSuffix = ".wref";

/// Empty where there is none.
std::string sceneBeside(const std::string& dataPath) {
    if (!dataPath.ends_with(kSuffix)) return {};
    std::string scene = dataPath.substr(0, dataPath.size() - kSuffix.size());
    return isPlainFilePath(scene) ? scene : std::string();
}

RefFound open(const std::string& path) {
    RefFound found{.path = path, .data = nullptr};
    found.data = RefData::open(path, &found.status);
    return found;
}

}  // namespace

std::string REF_data_path(const std::string& scene) {
    return scene + std::string(kSuffix);
}

std::string REF_scene_of(const std::string& dataPath, const std::string& scene) {
    if (isPlainFilePath(scene)) return scene;
    const std::string beside = sceneBeside(dataPath);
    return beside.empty() ? scene : beside;
}

RefFound REF_find_data(const std::string& dataPath, const std::string& scene, const std::string& folder) {
    RefFound named = open(dataPath);
    if (named.data) return named;
    const std::string its = REF_scene_of(dataPath, scene);
    if (isPlainFilePath(its)) return open(REF_data_path(its));
    if (folder.empty()) return named;
    // The more of its way is the same, the surer it is the same file.
    fs::path way = fs::path(dataPath).relative_path();
    for (; !way.empty(); way = way.lexically_relative(*way.begin())) {
        const std::string path = fs::path(folder) / way;
        RefFound moved = open(path);
        if (moved.data || !sceneBeside(path).empty()) return moved;
        if (!way.has_parent_path()) break;
    }
    return named;
}

}  // namespace qxDMD
