// What is known of an object beside its shape, for whoever draws or renders it. Its surface, mesh or polyset owns it.
#pragma once
#include <cstdint>
#include <list>
#include <memory>
#include <vector>

struct AR_LayeredShaderInfo;
struct AR_ObjectInfo;
struct AR_ShaderInfo;
struct AR_SwitchShaderInfo;
struct Dag_node;

/// A shader in its place: on an object, or among the members of a layered or switch shader. The shader knows all its places,
/// so that none is left with a shader that is gone.
class AR_ShaderSlot {
 public:
    explicit AR_ShaderSlot(AR_ShaderInfo* shader, AR_LayeredShaderInfo* throughLayered = nullptr,
                           AR_SwitchShaderInfo* throughSwitch = nullptr)
        : layered(throughLayered), switched(throughSwitch) {
        show(shader);
    }
    AR_ShaderSlot(const AR_ShaderSlot&) = delete;
    ~AR_ShaderSlot() { show(nullptr); }

    AR_ShaderInfo* shader() const { return m_shader; }
    void show(AR_ShaderInfo* shader);
    AR_ShaderSlot* nextWearer() const { return m_nextWearer; }

    AR_ObjectInfo* object = nullptr;  ///< null among members
    AR_LayeredShaderInfo* layered;    ///< it came through this one, or is its member
    AR_SwitchShaderInfo* switched;

 private:
    AR_ShaderInfo* m_shader = nullptr;
    AR_ShaderSlot* m_nextWearer = nullptr;
    AR_ShaderSlot* m_prevWearer = nullptr;
};

struct AR_ObjectInfo {
    Dag_node* node = nullptr;
    int32_t turned = 0;                ///< the outer side is the one that the normals lead away from
    std::list<AR_ShaderSlot> shaders;  ///< from the layer on top down; never none
    /// Of polygons with a shader of their own, which have the numbers of these, counted from 1.
    std::vector<std::unique_ptr<AR_ObjectInfo>> parts;
};

/// Wears the default shader.
AR_ObjectInfo* IR_newRenderInfo(Dag_node* node);
AR_ObjectInfo* IR_copyRenderInfo(const AR_ObjectInfo* info);
void IR_deleteRenderInfo(AR_ObjectInfo* info);
void IR_set_render_owner(AR_ObjectInfo* info, Dag_node* node);
