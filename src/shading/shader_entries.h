// The entries of a universe's list of shaders, textures, environments and lights.
#pragma once
#include <cstdint>
#include <vector>

struct AR_EnvironmentInfo;
struct AR_LayeredShaderInfo;
struct AR_LightInfo;
struct AR_ShaderInfo;
struct AR_SwitchShaderInfo;
struct AR_TextureInfo;
struct Hanger;

enum class IR_RenderInfoType : int32_t {
    Shader = 1,
    Texture,
    Environment,
    Light,
    LayeredShader,
    SwitchShader
};

struct IR_ShaderEntry {
    IR_ShaderEntry* next = nullptr;
    IR_ShaderEntry* prev = nullptr;
    IR_ShaderEntry* members =
        nullptr;  ///< the first one: of a layered or switch shader, or the textures of any
    IR_ShaderEntry* parent = nullptr;
    IR_RenderInfoType kind = IR_RenderInfoType::Shader;
    void* record = nullptr;  ///< what the entry stands for
    Hanger* hangers = nullptr;
};

/// What the first environment of a list holds; null without one.
AR_EnvironmentInfo* IR_first_environment(IR_ShaderEntry* list);

/// The entries of a list, and with `descend` the members of each right behind it.
class TiteratorShaderList {
 public:
    TiteratorShaderList(IR_ShaderEntry* first, bool descend) : m_current(first), m_descend(descend) {}
    /// All of the current universe.
    explicit TiteratorShaderList(bool descend);

    bool notAtEnd() const { return m_current; }
    IR_ShaderEntry* current() const { return m_current; }
    void next();

    // Null for entries of another kind.
    AR_ShaderInfo* shader() const { return as<AR_ShaderInfo>(IR_RenderInfoType::Shader); }
    AR_TextureInfo* texture() const { return as<AR_TextureInfo>(IR_RenderInfoType::Texture); }
    AR_EnvironmentInfo* environment() const { return as<AR_EnvironmentInfo>(IR_RenderInfoType::Environment); }
    AR_LightInfo* light() const { return as<AR_LightInfo>(IR_RenderInfoType::Light); }
    AR_LayeredShaderInfo* layeredShader() const {
        return as<AR_LayeredShaderInfo>(IR_RenderInfoType::LayeredShader);
    }
    AR_SwitchShaderInfo* switchShader() const {
        return as<AR_SwitchShaderInfo>(IR_RenderInfoType::SwitchShader);
    }

 private:
    template <class Info>
    Info* as(IR_RenderInfoType kind) const {
        return m_current && m_current->kind == kind ? static_cast<Info*>(m_current->record) : nullptr;
    }

    IR_ShaderEntry* m_current;
    std::vector<IR_ShaderEntry*> m_owners;  ///< whose members are being walked
    bool m_descend;
};
