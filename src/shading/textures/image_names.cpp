#include "shading/textures/image_names.h"

#include <algorithm>
#include <cctype>
#include <vector>

#include "base/os/files.h"
#include "base/os/system.h"
#include "shading/render_options.h"
#include "system/locations.h"

namespace {

constexpr char kLastResort[] = "pix mask";
constexpr int kMostZeros = 3;

/// Where the number of a frame begins: behind the last dot with a digit; npos without one.
size_t frameNumberIn(const std::string& name) {
    for (size_t at = name.size(); at-- > 1 && name[at] != '/';)
        if (name[at - 1] == '.' && std::isdigit(static_cast<unsigned char>(name[at]))) return at;
    return std::string::npos;
}

/// A file can have been packed since it was named. Images of single fields have a letter behind the name.
std::vector<std::string> formsOf(const std::string& path) {
    std::vector<std::string> forms = {path, path + ".Z"};
    if (Render_opt.fieldsMode == AR_RenderFields::Off) return forms;
    const char field = Render_opt.fieldsMode == AR_RenderFields::Second ? 'o' : 'e';
    forms.insert(forms.end(), {path + field, path + field + ".Z"});
    if (path.ends_with(".Z")) forms.push_back(path.substr(0, path.size() - 2) + field + ".Z");
    return forms;
}

/// The first that exists of the ways in which a file of that name can lie in the folder.
std::string findVariant(const std::string& folder, std::string name) {
    const size_t frame = frameNumberIn(name);
    for (int zeros = 0; zeros <= kMostZeros; ++zeros) {
        const std::string path = folder.empty() ? name : qxOS::Filename::join(folder, name);
        for (const std::string& form : formsOf(path))
            if (isPlainFilePath(form)) return form;
        if (frame == std::string::npos) break;
        name.insert(frame, 1, '0');
    }
    return {};
}

/// The name as a place below some folder, whatever machine it comes from.
std::string relativeForm(std::string name) {
    std::ranges::replace(name, '\\', '/');
    if (name.size() > 1 && name[1] == ':') name.erase(0, 2);
    return name.substr(std::min(name.find_first_not_of('/'), name.size()));
}

/// "a/b/c.tif", then "b/c.tif", then "c.tif".
std::string findInTails(const std::string& folder, const std::string& name) {
    for (size_t at = 0; at < name.size();) {
        if (std::string path = findVariant(folder, name.substr(at)); !path.empty()) return path;
        const size_t end = name.find('/', at);
        if (end == std::string::npos) break;
        at = end + 1;
    }
    return {};
}

std::string findOnPath(const std::string& workEnvironment, std::string path, const std::string& name) {
    const std::string base = name.substr(name.rfind('/') + 1);
    for (path += ';'; !path.empty(); path.erase(0, path.find(';') + 1)) {
        std::string folder = path.substr(0, path.find(';'));
        if (folder.empty()) continue;
        if (!isAbsolutePath(folder.c_str())) {
            if (workEnvironment.empty()) continue;  // users without a home folder have none
            folder = qxOS::Filename::join(workEnvironment, folder);
        }
        for (const std::string& wanted : {name, base})
            if (std::string found = findVariant(folder, wanted); !found.empty()) return found;
    }
    return {};
}

}  // namespace

std::string AR_expand_image_name(const std::string& name) {
    if (name.empty()) return {};
    if (std::string found = findVariant({}, name); !found.empty()) return found;
    const std::string workEnvironment = workEnvLocation(), relative = relativeForm(name);
    if (relative.empty() || relative.back() == '/') return {};
    std::string found = workEnvironment.empty() ? std::string() : findInTails(workEnvironment, relative);
    std::string path;
    qxOS::GetEnv("VOREL_PIX_SEARCHPATH", path);
    if (found.empty()) found = findOnPath(workEnvironment, path, relative);
    if (found.empty()) found = findOnPath(workEnvironment, kLastResort, relative);
    return found;
}
