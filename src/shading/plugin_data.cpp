#include "shading/plugin_data.h"

#include <algorithm>

#include "files/scenes/merge.h"
#include "universe/managers.h"
#include "universe/universe.h"

AR_PluginShader::~AR_PluginShader() {
    while (!m_connections.empty()) disconnect(m_connections.back());
    while (!m_users.empty()) m_users.back()->disconnect(this);
}

void AR_PluginShader::connect(AR_PluginShader* target) {
    if (!target || std::ranges::find(m_connections, target) != m_connections.end()) return;
    m_connections.push_back(target);
    target->m_users.push_back(this);
}

void AR_PluginShader::disconnect(AR_PluginShader* target) {
    if (target && std::erase(m_connections, target)) std::erase(target->m_users, this);
}

AR_PluginShaderInfo& AR_PluginShaderInfo::operator=(const AR_PluginShaderInfo& other) {
    if (this == &other) return *this;
    for (const AR_PluginShader& each : other.m_parameters) {
        AR_PluginShader& own = obtain(each.name);
        own.valueB = each.valueB;
        own.flagA = each.flagA;
        own.flagB = each.flagB;
        own.data = each.data;
        for (AR_PluginShader* target : each.connections()) own.connect(target);
    }
    return *this;
}

bool AR_PluginShaderInfo::operator==(const AR_PluginShaderInfo& other) const {
    return std::ranges::equal(m_parameters, other.m_parameters,
                              [](const AR_PluginShader& a, const AR_PluginShader& b) {
                                  return a.name == b.name && a.data == b.data;
                              });
}

AR_PluginShader* AR_PluginShaderInfo::find(std::string_view name) {
    const auto found = std::ranges::find(m_parameters, name, &AR_PluginShader::name);
    return found == m_parameters.end() ? nullptr : &*found;
}

AR_PluginShader& AR_PluginShaderInfo::obtain(std::string_view name) {
    if (AR_PluginShader* parameter = find(name)) return *parameter;
    AR_PluginShader& parameter = m_parameters.emplace_back();
    parameter.name = name;
    parameter.owner = this;
    return parameter;
}

// ---- Of a scene as a whole

namespace {

struct SceneData final : qxDMD::PerUniverseManager {
    AR_PluginData data;
    bool mergeFrom(PerUniverseManager*) override { return true; }  // it stays: see VO_mergePluginData
};

}  // namespace

AR_PluginData* AR_plugin_data() {
    auto* manager = static_cast<SceneData*>(getPerUniverseManager(
        PerUniverseSlot::PluginData,
        []() -> std::unique_ptr<qxDMD::PerUniverseManager> { return std::make_unique<SceneData>(); }));
    return manager ? &manager->data : nullptr;
}

/// What comes takes the place of what has the same name.
void VO_mergePluginData(VO_Merge& merge) {
    VO_setUniverse(&merge.source);
    AR_PluginData coming = std::move(*AR_plugin_data());
    VO_setUniverse(&merge.target);
    coming.merge(*AR_plugin_data());
    *AR_plugin_data() = std::move(coming);
}
