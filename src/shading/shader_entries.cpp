#include "shading/shader_entries.h"

#include "api/core/scene_records.h"
#include "events/asks.h"
#include "universe/universe.h"

TiteratorShaderList::TiteratorShaderList(bool descend) : TiteratorShaderList(VO_getShaderList(), descend) {}

void TiteratorShaderList::next() {
    if (!m_current) return;
    if (m_descend && m_current->members) {
        m_owners.push_back(m_current);
        m_current = m_current->members;
        return;
    }
    m_current = m_current->next;
    while (!m_current && !m_owners.empty()) {
        m_current = m_owners.back()->next;
        m_owners.pop_back();
    }
}

AR_EnvironmentInfo* IR_first_environment(IR_ShaderEntry* list) {
    TiteratorShaderList entry(list, false);
    while (entry.notAtEnd() && !entry.environment()) entry.next();
    return entry.environment();
}
