// Finding entries in the list of shaders, and the words that they are described with.
#include <set>

#include "shading/parameters.h"
#include "shading/records.h"
#include "universe/names.h"
#include "universe/universe.h"

TiteratorShaderList::TiteratorShaderList(bool descend) : TiteratorShaderList(VO_getShaderList(), descend) {}

// Descending, it goes depth first: an entry comes before its members, and waits in m_owners while
// they are visited. With A holding B and C, and D behind A, the order is A, B, C, D. At the end,
// another call changes nothing.
void TiteratorShaderList::next() {
    if (!m_current) return;
    if (m_descend && m_current->members) {
        m_owners.push_back(m_current);
        m_current = m_current->members;
        return;
    }
    m_current = m_current->next;
    // A loop, because an owner can itself be the last in its list; then the search for a next
    // entry goes on with the owner above it.
    while (!m_current && !m_owners.empty()) {
        m_current = m_owners.back()->next;
        m_owners.pop_back();
    }
}

// Looks at the top level and not into members. The last line also runs when the list is used up,
// and then gives what environment() answers at the end.
AR_EnvironmentInfo* IR_first_environment(IR_ShaderEntry* list) {
    TiteratorShaderList entry(list, false);
    while (entry.notAtEnd() && !entry.environment()) entry.next();
    return entry.environment();
}

// The words are gathered at the first call and kept. One temporary shader is set to the shading
// models in turn, as the parameters are asked for per model, and the set drops the names that
// models share.
void IR_seed_reserved_names(NameSpace* names) {
    static const std::set<std::string> words = [] {
        std::set<std::string> found;
        AR_ShaderInfo shader;
        IR_ShaderEntry standIn;
        standIn.record = &shader;
        for (const AR_Choice& model : kShadingModels) {
            shader.shading.model = static_cast<AR_ShadingModel>(model.value);
            for (const AR_Parameter& parameter : Ir_parameters(&standIn, true))
                found.emplace(parameter.about.name);
        }
        return found;
    }();
    for (const std::string& word : words) Ar_Seed_Name_Space(names, word.c_str());
}

// The match is exact, a number behind the name included, and members aren't searched. Of several
// shaders with the name, the first in the list wins.
AR_ShaderInfo* Ir_find_shader_by_name(std::string_view name) {
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
        if (each.shader() && each.shader()->name == name) return each.shader();
    return nullptr;
}
