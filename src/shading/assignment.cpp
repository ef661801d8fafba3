/*
 * Puts shaders on nodes, on polygons and on what is picked, and takes them off or exchanges them
 * wherever they are worn. An object holds a list of shader slots, and parts with slots of their
 * own for polygons that look different. Edits by node go through a walk that changes each object,
 * while edits by shader start from the slots that wear it. Changes are made first and announced
 * afterwards, because listeners may delete nodes or edit shaders in turn.
 */
#include "shading/assignment.h"

#include <algorithm>
#include <functional>
#include <set>
#include <unordered_set>

#include "application/undo.h"
#include "base/in_order.h"
#include "base/signals.h"
#include "events/events.h"
#include "meshes/polyset.h"
#include "picking/pick_lists.h"
#include "references/edits.h"
#include "references/looks.h"
#include "scene/asks.h"
#include "scene/flags.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/walks/walkers.h"
#include "shading/combined_shaders.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "system/user_messages.h"

namespace {

/// Listeners may delete nodes that haven't been announced yet.
void announce(const std::vector<Dag_node*>& nodes) {
    if (nodes.size() == 1) return MSG_send_dag_modified_shade_assignment(nodes[0]);
    // Filled while the loop below is announcing. The pointers in it are only compared, so it
    // doesn't matter that their nodes are gone.
    std::unordered_set<const Dag_node*> gone;
    qxRTB::SignalClient client;
    MSG_signal_dag_destroyed().connect(&client, [&](int, Dag_node* node) { gone.insert(node); });
    for (Dag_node* node : nodes)
        if (!gone.contains(node)) MSG_send_dag_modified_shade_assignment(node);
}

/// Whose look has changed.
struct Changed {
    std::vector<Dag_node*> nodes;
    SetInOrder<qxDMD::RefFile*> references;

    void add(const AR_ObjectInfo& object) {
        // The set keeps out a node that is reached through several slots, while the vector keeps
        // the order in which nodes were met.
        if (object.node && m_known.insert(object.node).second) nodes.push_back(object.node);
        if (object.reference) references.insert(object.reference);
    }

 private:
    std::unordered_set<const Dag_node*> m_known;
};
void announce(const Changed& changed) {
    // Taken before the first announcement and held until the last, since the file pointers are
    // read again between them. Whether a file has a fileset is asked only when its turn comes.
    const qxHearthBase::RecordsStay stay;
    announce(changed.nodes);
    for (qxDMD::RefFile* file : changed.references)
        if (file->fileset) qxDMD::REF_announce(*file, qxDMD::RefFileModification::Shading);
}

/// Changes what each object at or below the node wears. The edit answers whether it changed anything.
template <class Edit>
void editLooks(const char* label, Dag_node* top, Edit edit) {
    if (!top) return;
    VO_undo_call_unsupported(label, false);
    // Changed nodes are gathered and announced after the walk, so that no listener can alter the
    // tree while the walk stands in it. Nodes whose edit answers false are not announced.
    std::vector<Dag_node*> changed;
    for (DagEachNodeOnceWalker walk(top); walk.notAtEnd(); walk.nextSkipInstances()) {
        AR_ObjectInfo* info = DAG_get_render_info(walk.current(), true);
        if (info && edit(*info)) changed.push_back(walk.current());
    }
    announce(changed);
}

/// Nobody puts on what is being deleted.
bool isStaying(const auto* look) {
    // A look without an entry counts as staying; null does not.
    return look && !(look->entry && look->entry->isGoing);
}
bool canBeWorn(const AR_ShaderInfo* shader) {
    return isStaying(shader);
}
bool canBeWorn(const AR_LayeredShaderInfo* layered) {
    // One member is enough here, even one that is being deleted: wearing it sorts those out and
    // falls back to the default shader.
    return isStaying(layered) && !layered->members.empty();
}
bool canBeWorn(const AR_SwitchShaderInfo* switched) {
    // The order matters: the active shader is asked for only once the switch shader is known to be
    // there. A switch shader without an active shader can't be worn.
    return isStaying(switched) && isStaying(Ir_switchshader_get_active_shader(switched));
}

/// Polygons with a shader of their own have none any more.
void undress(AR_ObjectInfo& object) {
    // Leaves the object without a shader, so whoever calls this has to put one on before anything
    // is announced.
    object.shaders.clear();
    if (object.parts.empty()) return;
    // Look 0 is the object's own and look n is parts[n - 1]. The numbers go back to 0 before the
    // parts are cleared, or polygons would point at parts that no longer exist.
    if (PS_Polyset* polyset = DAG_get_polyset(object.node))
        for (int i = 0; i < polyset->numPolygons(); ++i) polyset->setPolygonLook(i, 0);
    object.parts.clear();
}

void layer(AR_ObjectInfo& object, AR_ShaderInfo* shader, AR_LayeredShaderInfo* through = nullptr) {
    // Later calls end up further in front: the members A, B, C of a layered shader are worn as C,
    // B, A.
    object.shaders.emplace_front(&object, shader, through);
}

// What an object can be given. They answer whether that changes it.

bool wear(AR_ObjectInfo& object, AR_ShaderInfo* shader) {
    undress(object);
    layer(object, shader);
    return true;
}
bool wear(AR_ObjectInfo& object, AR_LayeredShaderInfo* layered) {
    undress(object);
    for (const AR_ShaderSlot& member : layered->members)
        if (canBeWorn(member.shader())) layer(object, member.shader(), layered);
    // Happens when each member is being deleted. This slot has no link to the layered shader, so
    // detaching or replacing that one later leaves it alone.
    if (object.shaders.empty()) layer(object, Ir_get_default_shader());
    return true;
}
bool wear(AR_ObjectInfo& object, AR_SwitchShaderInfo* switched) {
    undress(object);
    // The slot holds the shader shown now and the switch shader it came through. By that link
    // Ir_follow_switch_shader finds it again when another member becomes active.
    object.shaders.emplace_back(&object, Ir_switchshader_get_active_shader(switched), nullptr, switched);
    return true;
}
bool wearOnTop(AR_ObjectInfo& object, AR_ShaderInfo* shader) {
    // Only the shader is compared, so one that came through a layered or switch shader counts as
    // worn too. Answering false keeps the node from being announced.
    const auto worn = std::ranges::find(object.shaders, shader, &AR_ShaderSlot::shader);
    if (worn != object.shaders.end()) return false;
    layer(object, shader);
    return true;
}

/// The same for what is picked of other scenes.
void wearOnReferences(auto* look) {
    qxDMD::REF_edit_looks(PK_active_list(), qxDMD::RefLookEdit::Anew,
                          [=](AR_ObjectInfo& object) { return wear(object, look); });
}

}  // namespace

void Ir_assign_shader_to_node(Dag_node* node, AR_ShaderInfo* shader) {
    if (!canBeWorn(shader)) return;
    editLooks("Ir_assign_shader_to_node", node, [&](AR_ObjectInfo& object) { return wear(object, shader); });
}

void Ir_assign_layered_shader(Dag_node* node, AR_LayeredShaderInfo* layered) {
    if (!canBeWorn(layered)) return;
    editLooks("Ir_assign_layered_shader", node, [&](AR_ObjectInfo& object) { return wear(object, layered); });
}

void Ir_assign_switch_shader(Dag_node* node, AR_SwitchShaderInfo* switched) {
    if (!canBeWorn(switched)) return;
    editLooks("Ir_assign_switch_shader", node, [&](AR_ObjectInfo& object) { return wear(object, switched); });
}

void Ir_layer_shader_on_node(Dag_node* node, AR_ShaderInfo* shader) {
    if (!canBeWorn(shader)) return;
    editLooks("Ir_layer_shader_on_node", node,
              [&](AR_ObjectInfo& object) { return wearOnTop(object, shader); });
}

// ---- Single polygons

namespace {

// Counts the object's own look 0, so there is room for 63 parts, numbered 1 to 63.
constexpr size_t kMostLooks = 64;

bool wearsOnly(const AR_ObjectInfo& object, const AR_ShaderInfo* shader) {
    return object.shaders.size() == 1 && object.shaders.front().shader() == shader;
}

/// Parts that no polygon goes by any more are dropped.
void dropUnusedParts(PS_Polyset& polyset, AR_ObjectInfo& object) {
    // First marks which looks are in use, then holds their new numbers. With three parts of which
    // polygons use 1 and 3, part 1 stays 1, part 3 becomes 2 and part 2 is dropped.
    std::vector<int> numbers(object.parts.size() + 1);
    for (int i = 0; i < polyset.numPolygons(); ++i) numbers[polyset.polygonLook(i)] = 1;
    std::vector<std::unique_ptr<AR_ObjectInfo>> used;
    for (size_t part = 1; part < numbers.size(); ++part) {
        if (!numbers[part]) continue;
        used.push_back(std::move(object.parts[part - 1]));
        numbers[part] = static_cast<int>(used.size());
    }
    // Polygons with the object's own look have marked this place too, and must keep 0 when the
    // numbers are put in.
    numbers[0] = 0;
    for (int i = 0; i < polyset.numPolygons(); ++i)
        polyset.setPolygonLook(i, numbers[polyset.polygonLook(i)]);
    object.parts = std::move(used);
}

}  // namespace

// Polygons given the same shader share one part. Answers false, with nothing announced, if the
// node has no polyset, the shader can't be worn or no look number is left.
bool Ir_assign_polygon_shader(Dag_node* node, std::span<const int> polygons, AR_ShaderInfo* shader) {
    PS_Polyset* polyset = DAG_get_polyset(node);
    if (!polyset || !canBeWorn(shader)) return false;
    VO_undo_call_unsupported("Ir_assign_polygon_shader", false);
    AR_ObjectInfo& object = *DAG_get_render_info(node, true);
    const auto findPart = [&] {
        return std::ranges::find_if(object.parts, [&](const auto& part) { return wearsOnly(*part, shader); });
    };
    if (findPart() == object.parts.end()) {
        // Parts that lost their polygons stay until the numbers run out, and only then are they
        // cleared away. If the second test still fails, each part was in use and the renumbering
        // has changed nothing.
        if (object.parts.size() + 1 >= kMostLooks) dropUnusedParts(*polyset, object);
        if (object.parts.size() + 1 >= kMostLooks) {
            api_error_printf("Maximum of %d shaders per polyset are allowed. Shader not assigned.",
                             static_cast<int>(kMostLooks));
            return false;
        }
        AR_ObjectInfo& part = *object.parts.emplace_back(IR_newRenderInfo(node));
        part.shaders.front().show(shader);
    }
    // Looked up again, because adding or dropping parts moves them. The added 1 leaves look 0 to
    // the object itself.
    const auto number = static_cast<int>(findPart() - object.parts.begin()) + 1;
    for (const int polygon : polygons) polyset->setPolygonLook(polygon, number);
    MSG_send_dag_modified_shade_assignment(node);
    return true;
}

bool Ir_assign_shader_to_list(Dag_node* node, size_t list, AR_ShaderInfo* shader) {
    AR_ObjectInfo* object = DAG_get_polyset(node) ? DAG_get_render_info(node, true) : nullptr;
    // List 0 is the object's own look. One past the last part adds a part, and anything beyond is
    // refused: with two parts, list 3 is new and list 4 fails.
    if (!object || !canBeWorn(shader) || list > object->parts.size() + 1 || list >= kMostLooks) return false;
    VO_undo_call_unsupported("Ir_assign_shader_to_list", false);
    if (list > object->parts.size())
        qx::copyFields(*object, *object->parts.emplace_back(IR_newRenderInfo(node)));
    // No polygon is moved here; those whose look already has this number show the shader. A part
    // that no polygon goes by may be dropped by dropUnusedParts once the numbers run out.
    AR_ObjectInfo& worn = list ? *object->parts[list - 1] : *object;
    worn.shaders.clear();
    layer(worn, shader);
    MSG_send_dag_modified_shade_assignment(node);
    return true;
}

AR_ObjectInfo* Ir_polygon_render_info(Dag_node* node, int polygon) {
    const PS_Polyset* polyset = DAG_get_polyset(node);
    AR_ObjectInfo* object = polyset ? DAG_get_render_info(node, true) : nullptr;
    const int look = object ? polyset->polygonLook(polygon) : 0;
    // Look 2 gives parts[1]. Look 0, or a number beyond the parts, gives the object's own look.
    // Null when the node has no polyset.
    return look > 0 && look <= std::ssize(object->parts) ? object->parts[look - 1].get() : object;
}

// ---- What is picked

namespace {

/// The polygons whose corners are all picked, of each node with picked vertices.
MapInOrder<Dag_node*, std::vector<int>> pickedPolygons() {
    // Vertices are gathered by node first, as a polygon can only be judged once the whole pick
    // list has been read. A polygon with corners 0, 1, 2, 3 is found only if those four are
    // picked.
    MapInOrder<Dag_node*, std::set<int>> vertices;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (item->kind() == ITEM_MESH_VERTEX && DAG_get_polyset(item->owner()))
            vertices[item->owner()].insert(static_cast<const PS_Vertex*>(item->object())->index);
    MapInOrder<Dag_node*, std::vector<int>> found;
    for (const auto& [node, picked] : vertices) {
        const PS_Polyset* polyset = DAG_get_polyset(node);
        // A node gets an entry only with its first complete polygon, so an empty result means that
        // no polygon is picked, even if single vertices are.
        for (int i = 0; i < polyset->numPolygons(); ++i)
            if (std::ranges::all_of(polyset->polygon(i), [&](int vertex) { return picked.contains(vertex); }))
                found[node].push_back(i);
    }
    return found;
}

}  // namespace

void Ir_assign_shader(AR_ShaderInfo* shader) {
    // Read before anything is assigned, since listeners to the announcements below may change what
    // is picked.
    const auto polygons = pickedPolygons();
    for (Dag_node* node : PK_active_whole_nodes()) Ir_assign_shader_to_node(node, shader);
    if (canBeWorn(shader)) wearOnReferences(shader);
    bool isRefused = false;
    for (const auto& [node, numbers] : polygons) {
        // Nodes with history are skipped one by one while the others are still assigned; the error
        // comes once, after the loop.
        if (sceneAsks.hasHistory(node))
            isRefused = true;
        else
            Ir_assign_polygon_shader(node, numbers, shader);
    }
    if (isRefused)
        api_error_printf("Cannot assign per polygon shading to polysets with construction history.");
}

void Ir_assign_layeredshader(AR_LayeredShaderInfo* layered) {
    if (!canBeWorn(layered)) return;
    const auto polygons = pickedPolygons();
    // Polygons come before whole nodes: a node picked both ways loses its parts again when it is
    // dressed as a whole, and so ends with the full layers.
    for (const auto& [node, numbers] : polygons)
        Ir_assign_polygon_shader(node, numbers, layered->members.front().shader());
    if (!polygons.empty() && layered->members.size() > 1)
        api_error_printf("Individual polygons cannot recieve layered shaders.");
    for (Dag_node* node : PK_active_whole_nodes()) Ir_assign_layered_shader(node, layered);
    wearOnReferences(layered);
}

void Ir_assign_switchshader(AR_SwitchShaderInfo* switched) {
    for (const auto& [node, numbers] : pickedPolygons())
        Ir_assign_polygon_shader(node, numbers, Ir_switchshader_get_active_shader(switched));
    for (Dag_node* node : PK_active_whole_nodes()) Ir_assign_switch_shader(node, switched);
    if (canBeWorn(switched)) wearOnReferences(switched);
}

void Ir_layer_shader_on_picked(AR_ShaderInfo* shader) {
    // Only a notice: whole nodes and references still get the shader.
    if (!pickedPolygons().empty()) api_error_printf("Individual polygons cannot recieve layered shaders.");
    for (Dag_node* node : PK_active_whole_nodes()) Ir_layer_shader_on_node(node, shader);
    if (!canBeWorn(shader)) return;
    qxDMD::REF_edit_looks(PK_active_list(), qxDMD::RefLookEdit::OnTop,
                          [=](AR_ObjectInfo& object) { return wearOnTop(object, shader); });
}

// ---- Wherever it is worn

namespace {

/// Changes the slots of objects that show the shader, and answers whose they are.
template <class Matches, class Edit>
Changed editWearers(AR_ShaderInfo* shader, Matches matches, Edit edit) {
    // Gathered before any edit, because an edit may destroy a slot or make it show another shader,
    // and either changes the chain of wearers being followed.
    std::vector<AR_ShaderSlot*> worn;
    for (AR_ShaderSlot* slot = shader->wearers; slot; slot = slot->next())
        if (matches(*slot)) worn.push_back(slot);
    Changed changed;
    for (AR_ShaderSlot* slot : worn) {
        // Has to come before the edit, which may destroy the slot that leads to the object.
        changed.add(*slot->object);
        edit(slot);
    }
    return changed;
}

bool all(const AR_ShaderSlot&) {
    return true;
}

/// What stands in where an object has nothing else: the next member of a switch shader that stays, or the default shader.
void leave(AR_ShaderSlot* slot, AR_SwitchShaderInfo* staying) {
    AR_ObjectInfo* object = slot->object;
    if (object->shaders.size() > 1) {
        object->shaders.remove_if([&](const AR_ShaderSlot& each) { return &each == slot; });
        return;
    }
    AR_ShaderInfo* next = Ir_switchshader_get_next_shader(staying, slot->shader());
    slot->show(next ? next : Ir_get_default_shader());
    slot->layered = nullptr;
    if (!next) slot->switched = nullptr;
}

}  // namespace

/// What came to objects, or to some of their polygons, through a layered or switch shader makes way for what another one shows there.
/// All else that they wear stays.
template <class Combined>
static void exchangeThrough(Combined* from, Combined* AR_ShaderSlot::*through,
                            const std::function<void(AR_ObjectInfo&, AR_ShaderSlot* place)>& put) {
    // Gathered before any change, as the edits alter the chains of wearers. An object that wears
    // several members is treated once. Objects that belong to neither a node nor a reference are
    // left as they are.
    SetInOrder<AR_ObjectInfo*> objects;
    for (const AR_ShaderSlot& member : from->members)
        for (const AR_ShaderSlot* slot = member.shader()->wearers; slot; slot = slot->next())
            if ((slot->object->node || slot->object->reference) && slot->*through == from)
                objects.insert(slot->object);
    Changed changed;
    for (AR_ObjectInfo* object : objects) {
        const auto isOld = [&](const AR_ShaderSlot& slot) { return slot.*through == from; };
        // New slots go in at the first old one, while that still marks the place, and then the old
        // ones are removed. The new slots are linked to another combined shader and so survive the
        // removal; callers rule out an exchange with itself for that reason.
        put(*object, &*std::ranges::find_if(object->shaders, isOld));
        object->shaders.remove_if(isOld);
        changed.add(*object);
    }
    announce(changed);
}

static auto placeOf(AR_ObjectInfo& object, const AR_ShaderSlot* slot) {
    return std::ranges::find_if(object.shaders, [=](const AR_ShaderSlot& each) { return &each == slot; });
}

void Ir_detach_shader(AR_ShaderInfo* shader) {
    if (!shader || shader == Ir_get_default_shader()) return;
    // Done while the shader is still a member of its switch shaders, as the member that follows is
    // asked for by it. Memberships go next, and listeners hear of it last.
    const Changed changed =
        editWearers(shader, all, [](AR_ShaderSlot* slot) { leave(slot, slot->switched); });
    while (shader->memberships) Ir_members_with(*shader->memberships).erase(shader);
    announce(changed);
}

/// Whoever hears of it may change the members: all objects are seen to first.
static void detachMembers(const AR_ShaderMembers& members, const auto& isThroughIt) {
    Changed changed;
    for (const AR_ShaderSlot& member : members)
        editWearers(member.shader(), isThroughIt, [&](AR_ShaderSlot* slot) {
            // One collection for the members together, so that a node wearing several of them is
            // announced once. The collections that editWearers returns are not used.
            changed.add(*slot->object);
            // An object with three slots through the layered shader loses two of them, and the
            // last shows the default shader. Null is passed because the combined shader itself is
            // going and can't offer another member.
            leave(slot, nullptr);
        });
    announce(changed);
}
void Ir_detach_layered_shader(AR_LayeredShaderInfo* layered) {
    detachMembers(layered->members, [=](const AR_ShaderSlot& slot) { return slot.layered == layered; });
}
void Ir_detach_switch_shader(AR_SwitchShaderInfo* switched) {
    detachMembers(switched->members, [=](const AR_ShaderSlot& slot) { return slot.switched == switched; });
}

void Ir_follow_switch_shader(AR_SwitchShaderInfo* switched, AR_ShaderInfo* before) {
    AR_ShaderInfo* shown = Ir_switchshader_get_active_shader(switched);
    // Without an earlier shader, with the same one as before or with one that can't be worn,
    // objects keep what they show.
    if (!before || !canBeWorn(shown) || shown == before) return;
    VO_undo_call_unsupported("Ir_follow_switch_shader", false);
    const auto throughIt = [&](const AR_ShaderSlot& slot) { return slot.switched == switched; };
    announce(editWearers(before, throughIt, [&](AR_ShaderSlot* slot) { slot->show(shown); }));
}

void Ir_replace_shader_everywhere(AR_ShaderInfo* from, AR_ShaderInfo* to) {
    if (!from || !to || from == to) return;
    // Slots keep their place and their links to layered or switch shaders, which is why the
    // memberships are exchanged as well.
    const Changed changed = editWearers(from, all, [&](AR_ShaderSlot* slot) { slot->show(to); });
    while (from->memberships) Ir_members_with(*from->memberships).replace(from, to);
    announce(changed);
}

void Ir_replace_layered_shader_everywhere(AR_LayeredShaderInfo* from, AR_LayeredShaderInfo* to) {
    if (!from || !to || from == to) return;
    if (to->members.empty()) return;
    exchangeThrough(from, &AR_ShaderSlot::layered, [&](AR_ObjectInfo& object, AR_ShaderSlot* old) {
        // Each member goes in before the one added last: A, B, C become C, B, A, the same order as
        // when the layered shader is assigned directly.
        auto place = placeOf(object, old);
        for (const AR_ShaderSlot& member : to->members)
            if (canBeWorn(member.shader()))
                place = object.shaders.emplace(place, &object, member.shader(), to);
    });
}

void Ir_replace_switch_shader_everywhere(AR_SwitchShaderInfo* from, AR_SwitchShaderInfo* to) {
    if (!from || !to || from == to) return;
    AR_ShaderInfo* const shown = Ir_switchshader_get_active_shader(to);
    if (!canBeWorn(shown)) return;
    exchangeThrough(from, &AR_ShaderSlot::switched, [&](AR_ObjectInfo& object, AR_ShaderSlot* old) {
        // One slot takes the place of however many came through the old switch shader.
        object.shaders.emplace(placeOf(object, old), &object, shown, nullptr, to);
    });
}

// ---- Questions

bool Ir_nodes_share_shaders(Dag_node* a, Dag_node* b) {
    if (a == b) return true;
    const AR_ObjectInfo *x = DAG_get_render_info(a, true), *y = DAG_get_render_info(b, true);
    // The order of the shaders counts, but not what they came through. Parts are not compared, so
    // polygons with looks of their own make no difference.
    return x && y &&
           std::ranges::equal(x->shaders, y->shaders, {}, &AR_ShaderSlot::shader, &AR_ShaderSlot::shader);
}
