/*
 * Reaches the file names in shader entries through one deep walk, whose visitor picks out the
 * marked strings and hands them to a callback. Gathering all names and renaming a moved file
 * differ only in that callback.
 */
#include "shading/textures/file_names.h"

#include "shading/deep_walk.h"

namespace {

struct FileNames {
    const std::function<void(std::string&)>& visit;

    // Accepts a string only if one of its row's descriptions is `NamesFile`; other strings don't
    // meet the constraint.
    template <class... Abouts>
    requires(std::is_same_v<Abouts, NamesFileType> || ...) void operator()(std::string& name,
                                                                           const Abouts&...) const {
        if (!name.empty()) visit(name);
    }
};

}  // namespace

void Ir_each_file_name(const IR_ShaderEntry* entry, const std::function<void(std::string&)>& visit) {
    Ir_walk_deep(entry, FileNames{visit});
}

std::set<std::string> Ir_all_file_names() {
    std::set<std::string> names;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
        Ir_each_file_name(each.current(), [&](const std::string& name) { names.insert(name); });
    return names;
}

void Ir_file_moved(const std::string& from, const std::string& to) {
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) {
        bool isMoved = false;
        Ir_each_file_name(each.current(), [&](std::string& name) {
            if (name != from) return;
            name = to;
            isMoved = true;
        });
        // Announced after the walk, so once for an entry with several such names.
        if (isMoved) Ir_announce_entry_modified(each.current());
    }
}
