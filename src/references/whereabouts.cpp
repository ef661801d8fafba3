#include "references/whereabouts.h"

#include <filesystem>
#include <vector>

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

namespace {

std::string outermostFolder;

/// The surest places first: the more of its way is the same, the surer it is the same file.
std::vector<std::string> placesAfterMove(const fs::path& dataPath, const RefShower& shower) {
    std::vector<std::string> places;
    if (!shower.before.empty() && !shower.folder.empty())
        places.push_back((shower.folder / dataPath.lexically_relative(shower.before)).lexically_normal());
    for (const std::string& folder : {shower.folder, outermostFolder}) {
        if (folder.empty()) continue;
        fs::path way = dataPath.relative_path();
        while (!way.empty()) {
            places.push_back(fs::path(folder) / way);
            if (!way.has_parent_path()) break;
            way = way.lexically_relative(*way.begin());
        }
    }
    return places;
}

}  // namespace

RefOutermostScene::RefOutermostScene(const std::string& file)
    : m_isOutermost(outermostFolder.empty() && !file.empty()) {
    std::error_code failed;
    if (m_isOutermost) outermostFolder = fs::absolute(file, failed).lexically_normal().parent_path();
}
RefOutermostScene::~RefOutermostScene() {
    if (m_isOutermost) outermostFolder.clear();
}

RefFound REF_find_data(const std::string& dataPath, const std::string& scene, const RefShower& shower) {
    RefFound named = open(dataPath);
    if (named.data) return named;
    const std::string its = REF_scene_of(dataPath, scene);
    if (isPlainFilePath(its)) return open(REF_data_path(its));
    for (const std::string& path : placesAfterMove(dataPath, shower)) {
        RefFound moved = open(path);
        if (moved.data || !sceneBeside(path).empty()) return moved;
    }
    return named;
}

}  // namespace qxDMD
