// Where data files lie and the scenes that they were made from, also when users have moved them.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

namespace qxDMD {

class RefData;

/// Beside its scene: "car.wire.wref".
std::string REF_data_path(const std::string& scene);
/// The scene of a data file: the one that was named, or the one beside the data when that has gone.
std::string REF_scene_of(const std::string& dataPath, const std::string& scene);

struct RefFound {
    std::string path;
    std::shared_ptr<RefData> data;  ///< null where there is no sound file
    int32_t status = 0;             ///< an `hpfStatus`
};
/// Who shows the data, by his folder: now, and when he wrote down where they lie. Empty where nobody knows.
struct RefShower {
    std::string folder, before;
};
/// A data file that others name. When it isn't sound in its place, it is looked for beside its scene, and then where it would
/// lie had it been moved together with whoever shows it: by the same way from him, in his folder or below it, and in that of the
/// outermost scene. Without data, the path is where they can be made.
RefFound REF_find_data(const std::string& dataPath, const std::string& scene, const RefShower& shower);

/// A scene that is coming, with all that it shows. Of several that live, the first is the outermost.
class RefOutermostScene {
 public:
    explicit RefOutermostScene(const std::string& file);
    ~RefOutermostScene();
    RefOutermostScene(const RefOutermostScene&) = delete;
    RefOutermostScene& operator=(const RefOutermostScene&) = delete;

 private:
    const bool m_isOutermost;
};

}  // namespace qxDMD
