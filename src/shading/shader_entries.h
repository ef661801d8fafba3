// A universe's list of shaders, textures, environments and lights. An entry files one of them, and goes with it. Textures are
// members of the entry whose record they serve.
//
// The first entry is the active environment, the second the shader that objects without one of their own wear. Both come into
// being when somebody asks for them.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string_view>
#include <vector>

struct AR_EnvironmentInfo;
struct AR_LayeredShaderInfo;
struct AR_LightInfo;
struct AR_ShaderInfo;
struct AR_SwitchShaderInfo;
struct AR_TextureInfo;
struct Dag_node;
struct Hanger;
struct IR_ShaderList;
struct NameSpace;
struct VO_Universe;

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
    IR_ShaderEntry* members = nullptr;  ///< the first of its textures
    IR_ShaderEntry* lastMember = nullptr;
    IR_ShaderEntry* parent = nullptr;
    IR_ShaderList* list = nullptr;
    IR_RenderInfoType kind = IR_RenderInfoType::Shader;
    void* record = nullptr;  ///< what the entry stands for
    Hanger* hangers = nullptr;
    bool isGoing = false;  ///< its deletion is under way, and others hear of that
};

// ---- Filing and deleting

// Puts a record where its kind belongs in the current universe's list, and its textures below it. Its name becomes unique. Null
// when it is filed already, or when no universe is current.
IR_ShaderEntry* Ir_new_shader_entry(AR_ShaderInfo* shader);
IR_ShaderEntry* Ir_new_shader_entry(AR_EnvironmentInfo* environment);  ///< not the active one yet
IR_ShaderEntry* Ir_new_shader_entry(AR_LayeredShaderInfo* layered);
IR_ShaderEntry* Ir_new_shader_entry(AR_SwitchShaderInfo* switched);
IR_ShaderEntry* Ir_new_shader_entry(AR_TextureInfo* texture, IR_ShaderEntry* parent);
/// Textures stand on each other up to this many deep: each takes a few levels of packets in a file, and there are 256.
constexpr int kDeepestTexture = 64;
bool Ir_can_have_textures(const IR_ShaderEntry* owner);
/// Puts a new texture in the place of that parameter's value, and files it. Null when it has no place for a texture.
IR_ShaderEntry* Ir_map_texture(IR_ShaderEntry* owner, std::string_view keyword, AR_TextureInfo* texture);
/// Takes the entry away; the texture stays with whoever owns it.
void Ir_unfile_texture(AR_TextureInfo* texture);

/// For readers, who have a scene's whole list: at its end, whatever stands in front. What every list begins with is made first
/// where the file begins with something else. Null when it is filed already.
template <class Record>
IR_ShaderEntry* Ir_append_shader_entry(Record* record);
/// Puts an entry in the place of another one of its kind, which nobody wears: that one is deleted, and its name is free.
void Ir_take_entry_place(IR_ShaderEntry* entry, IR_ShaderEntry* from);
/// Takes all of these kinds out of the current universe's list and deletes them, even those that others expect there. Nobody
/// may wear them. What is left begins with an environment as before.
void Ir_drop_shader_entries(std::initializer_list<IR_RenderInfoType> kinds);

/// Takes the entry with its record out of another universe and files it in the current one, as if it were new.
void Ir_move_shader_entry(IR_ShaderEntry* entry, VO_Universe& from);

/// Deletes what the entry stands for, with its textures. Objects that wore nothing but the shader wear the default
/// shader from now on. False for that one and for the active environment, which stay. It can't be undone; steps that need the
/// record leave the history.
bool Ir_delete_shader_entry(IR_ShaderEntry* entry);

/// Brings it to the front. The one that was active stays in the list.
void Ir_activate_environment_entry(IR_ShaderEntry* entry);

/// Leaves the current universe the default shader and the environment that every new one has. For scenes that are cleared: a file
/// brings no environment that nobody has changed, and would be shown in the one that was left.
void Ir_delete_all_shaders();

/// Made when there is none yet. Without a universe it is one that belongs to nobody.
AR_ShaderInfo* Ir_get_default_shader();

/// The shader that new objects wear; null for the default shader. It counts in its own universe.
IR_ShaderEntry* Ir_get_picked_shader();
void Ir_set_picked_shader(IR_ShaderEntry* entry);
/// That one, or the default shader.
AR_ShaderInfo* Ir_shader_of_new_objects();

/// What the user means by deleting the node that places a texture: the texture goes, and its shader if nobody wears that.
void Ir_delete_texture_by_placement_node(Dag_node* node);

/// Shaders of any kind, and environments, that look alike. The numbers behind "#" in their names don't count.
bool Ir_entries_are_same(const IR_ShaderEntry* a, const IR_ShaderEntry* b);

// ---- Names

/// Characters that no file can have in its name are left out, and the name becomes unique. Null gives the kind's usual name.
void Ir_set_entry_name(IR_ShaderEntry* entry, const char* name);
/// Empty for lights and for null.
const char* Ir_get_entry_name(const IR_ShaderEntry* entry);
/// Takes the keywords of shaders: in a scene's description nothing else can be called so.
void IR_seed_reserved_names(NameSpace* names);
/// The first shader of that name; textures aren't searched.
AR_ShaderInfo* Ir_find_shader_by_name(std::string_view name);

/// Announces the entry, then those above it, as modified. `field` is the parameter's code, or 0.
void Ir_announce_entry_modified(IR_ShaderEntry* entry, int field = 0);

// ---- Walking the list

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
