#include "references/looks.h"

#include <algorithm>
#include <string>
#include <utility>

#include "application/undo.h"
#include "base/in_order.h"
#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "references/data.h"
#include "references/edits.h"
#include "references/picked.h"
#include "shading/records.h"
#include "shading/render_info.h"
#include "system/nesting.h"
#include "universe/universe.h"

namespace qxDMD {

// ---- What an object wears

namespace {

const AR_ObjectInfo* ownOf(const RefObject& object) {
    const auto found = object.file->worn.find(object.index);
    return found == object.file->worn.end() ? nullptr : found->second.get();
}

IR_ShaderEntry* shaderCalled(IR_ShaderEntry* list, const std::string& name) {
    while (list && (list->kind != IR_RenderInfoType::Shader || name != Ir_get_entry_name(list)))
        list = list->next;
    return list;
}

}  // namespace

RefDataLook REF_data_look(const RefObject& object) {
    const RefFile& file = *object.file;
    if (!file.contents() || ownOf(object)) return {};
    if (file.shownAs) {
        const auto& worn = file.shownAs->worn;
        const auto found = std::ranges::lower_bound(worn, object.index, {}, &RefWorn::object);
        const auto source = found != worn.end() && found->object == object.index
                                ? RefUniverse::current()->knownSource(found->scene)
                                : nullptr;
        if (source && source->data) return {&found->look, source->data};
    }
    const int32_t look = file.contents()->lookOf[object.index];
    if (look < 0) return {};
    return {&file.contents()->looks[static_cast<size_t>(look)], file.source->data};
}

std::vector<IR_ShaderEntry*> REF_worn_shaders(const RefObject& object) {
    std::vector<IR_ShaderEntry*> found;
    const auto add = [&](IR_ShaderEntry* entry) {
        if (entry && std::ranges::find(found, entry) == found.end()) found.push_back(entry);
    };
    if (const AR_ObjectInfo* own = ownOf(object)) {
        for (const AR_ShaderSlot& slot : own->shaders)
            if (slot.shader()) add(slot.shader()->entry);
        return found;
    }
    const RefDataLook worn = REF_data_look(object);
    if (!worn.look) return found;
    for (const std::string& name : worn.look->shaders) {
        IR_ShaderEntry* entry = shaderCalled(worn.data->shaders(), name);
        if (!entry) entry = shaderCalled(VO_getShaderList(), name);
        add(entry);
    }
    return found;
}

std::vector<const AR_ObjectInfo*> REF_all_worn() {
    std::vector<const AR_ObjectInfo*> found;
    const RefUniverse* universe = RefUniverse::find(VO_getUniverse());
    if (!universe) return found;
    for (const RefFileset* fileset : universe->filesets)
        for (const RefFile* file = fileset->first; file; file = nextFile(file))
            for (const auto& each : file->worn) found.push_back(each.second.get());
    return found;
}
std::vector<const AR_ObjectInfo*> REF_picked_worn(const Pick_item* picked) {
    std::vector<const AR_ObjectInfo*> found;
    for (; picked; picked = picked->next)
        eachObject(*picked, [&](const RefObject& object) {
            if (const AR_ObjectInfo* own = ownOf(object)) found.push_back(own);
        });
    return found;
}

// ---- By names

RefLook REF_describe_look(const AR_ObjectInfo& worn) {
    RefLook look;
    for (const AR_ShaderSlot& slot : worn.shaders)
        if (slot.shader()) look.shaders.emplace_back(Ir_get_entry_name(slot.shader()->entry));
    const AR_ShaderSlot* top = worn.shaders.empty() ? nullptr : &worn.shaders.front();
    if (top && (top->layered || top->switched)) look.combined = IR_getShaderName(&worn);
    return look;
}

std::unique_ptr<AR_ObjectInfo> REF_find_look(const RefLook& look) {
    AR_LayeredShaderInfo* layered = nullptr;
    AR_SwitchShaderInfo* switched = nullptr;
    for (TiteratorShaderList each(false); each.notAtEnd() && !look.combined.empty(); each.next()) {
        if (look.combined != Ir_get_entry_name(each.current())) continue;
        if (each.layeredShader()) layered = each.layeredShader();
        if (each.switchShader()) switched = each.switchShader();
    }
    auto worn = std::make_unique<AR_ObjectInfo>();
    for (const std::string& name : look.shaders)
        if (AR_ShaderInfo* shader = Ir_find_shader_by_name(name))
            worn->shaders.emplace_back(worn.get(), shader, layered, switched);
    return worn->shaders.empty() ? nullptr : std::move(worn);
}

std::vector<RefWorn> REF_describe_worn(const RefFile& file) {
    std::vector<RefWorn> described;
    for (const auto& [object, worn] : file.worn) described.push_back({object, REF_describe_look(*worn)});
    return described;
}

static void wear(RefFile& file, uint32_t object, std::unique_ptr<AR_ObjectInfo> worn) {
    if (!worn) return;
    worn->reference = &file;
    file.worn[object] = std::move(worn);
}
void REF_wear(RefFile& file, const std::vector<RefWorn>& worn) {
    for (const RefWorn& each : worn) wear(file, each.object, REF_find_look(each.look));
}
void REF_copy_worn(const RefFile& from, RefFile& to) {
    for (const auto& [object, worn] : from.worn)
        wear(to, object, std::unique_ptr<AR_ObjectInfo>(IR_copyRenderInfo(worn.get())));
}

// ---- Edits

void REF_edit_looks(const Pick_item* picked, RefLookEdit how,
                    const std::function<bool(AR_ObjectInfo&)>& edit) {
    std::vector<const RefObject*> objects;
    for (; picked; picked = picked->next)
        eachObject(*picked, [&](const RefObject& object) {
            if (object.kind() != RefKind::Curve) objects.push_back(&object);
        });
    if (objects.empty()) return;
    VO_undo_call_unsupported("REF_edit_looks", false);
    if (how == RefLookEdit::OnTop) {
        const RefLooksHere looks(objects);
        for (const RefObject* object : objects)
            if (const AR_ObjectInfo* worn = looks.find(*object))
                wear(*object->file, object->index, std::unique_ptr<AR_ObjectInfo>(IR_copyRenderInfo(worn)));
    }
    SetInOrder<RefFile*> changed;
    for (const RefObject* object : objects) {
        if (!ownOf(*object)) wear(*object->file, object->index, std::make_unique<AR_ObjectInfo>());
        edit(*object->file->worn.at(object->index));
        changed.insert(object->file);
    }
    const qxHearthBase::RecordsStay stay;
    for (RefFile* file : changed) REF_announce(*file, RefFileModification::Shading);
}

// ---- Shaders that come into this scene

namespace {

bool isWornThrough(const auto& worn, const void* combined) {
    return std::ranges::any_of(worn, [&](const auto& each) {
        const AR_ShaderSlot& slot = each.second->shaders.front();
        return slot.layered == combined || slot.switched == combined;
    });
}

/// Layered and switch shaders first: what is a member of one that stays has to stay, too.
void dropUnworn(const auto& worn) {
    std::vector<IR_ShaderEntry*> combined, single;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next())
        (each.shader() ? single : combined).push_back(each.current());
    for (IR_ShaderEntry* entry : combined)
        if (!isWornThrough(worn, entry->record)) Ir_delete_shader_entry(entry);
    for (IR_ShaderEntry* entry : single) {
        const auto* shader = static_cast<AR_ShaderInfo*>(entry->record);
        if (!shader->wearers && !shader->memberships) Ir_delete_shader_entry(entry);
    }
}

}  // namespace

RefLooksHere::RefLooksHere(const std::vector<const RefObject*>& objects) {
    MapInOrder<std::shared_ptr<const RefData>, SetInOrder<const RefLook*>> wanted;
    for (const RefObject* object : objects)
        if (const RefDataLook worn = REF_data_look(*object); worn.look) wanted[worn.data].insert(worn.look);
    for (const auto& [data, looks] : wanted) bring(*data, {looks.begin(), looks.end()});
}

void RefLooksHere::bring(const RefData& data, const std::vector<const RefLook*>& looks) {
    const std::unique_ptr<SR_OwnScene> scene = data.copyShaders();
    if (!scene) return;
    VO_Universe* const current = VO_getUniverse();
    const nesting::Silence silence;
    VO_setUniverse(scene->universe);
    Ir_drop_shader_entries({IR_RenderInfoType::Environment, IR_RenderInfoType::Light});
    std::map<const RefLook*, std::unique_ptr<AR_ObjectInfo>> worn;
    for (const RefLook* look : looks)
        if (auto found = REF_find_look(*look)) worn.emplace(look, std::move(found));
    dropUnworn(worn);
    VO_setUniverse(current);
    // Whoever wears a shader wears the one that takes its place.
    mergeUniverseInto(scene->universe, current);
    m_worn.merge(worn);
}

const AR_ObjectInfo* RefLooksHere::find(const RefObject& object) const {
    if (const AR_ObjectInfo* own = ownOf(object)) return own;
    const auto found = m_worn.find(REF_data_look(object).look);
    return found == m_worn.end() ? nullptr : found->second.get();
}

}  // namespace qxDMD
