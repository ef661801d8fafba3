// What a store of a part takes along of the list of shaders: what the objects in it wear, the textures whose places are in it, or
// one entry that has a file of its own.
#include <vector>

#include "files/native/interfaces.h"
#include "files/native/model/active.h"
#include "files/native/motion/active.h"
#include "scene/leaf_nodes.h"
#include "scene/look/render_info.h"
#include "scene/walks/walkers.h"
#include "shading/records.h"
#include "universe/universe.h"

namespace {

// Gathers in activeObjects the entries that a partial store needs. Entries, objects and animated
// items lead to one another here, so the methods call each other until nothing new turns up.
class Looks {
 public:
    Looks(hpfWriteInterface& out, const VO_Universe& universe) : m_out(out), m_universe(universe) {}

    /// With its textures and their places, its members, or a light's nodes.
    void add(const IR_ShaderEntry* entry) {
        // The insert is also the mark of a visit: an entry met again returns here, so combined
        // shaders and expressions that lead back to it can't recurse forever. Callers may pass
        // null.
        if (!entry || !m_out.activeObjects.insert(entry).second) return;
        for (TiteratorShaderList each(entry->members, true); each.notAtEnd(); each.next()) {
            m_out.activeObjects.insert(each.current());
            addPlace(*each.texture());
            addReadBy({ITEM_SHADER_ENTRY, each.current()});
        }
        addReadBy({ITEM_SHADER_ENTRY, const_cast<IR_ShaderEntry*>(entry)});
        // The visit hands over the record with its own type, so each branch exists just for the
        // types that it fits: a texture brings its node, a light look the node of its light, and a
        // record with members the entries of their shaders.
        Ir_visit_record(entry, [this]<class Record>(const Record& record) {
            if constexpr (std::is_same_v<Record, AR_TextureInfo>) addPlace(record);
            if constexpr (std::is_same_v<Record, AR_LightLook>)
                takeBranchAlong(m_out, m_universe, record.light->node);
            if constexpr (requires { record.members; })
                for (const AR_ShaderSlot& member : record.members) add(member.shader()->entry);
        });
    }

    void add(const AR_ObjectInfo& object) {
        for (const AR_ShaderSlot& slot : object.shaders) {
            add(slot.shader()->entry);
            if (slot.layered) add(slot.layered->entry);
            if (slot.switched) add(slot.switched->entry);
        }
        // Parts are objects too, with slots, parts and lights of their own.
        for (const auto& part : object.parts) add(*part);
        for (const AR_LightLink& link : object.lights) takeBranchAlong(m_out, m_universe, link.light->node);
    }

    /// Without them its expressions would be lost.
    void addReadBy(const AI_Item& item) {
        // A needed entry goes in from its top, because members are written in the packet of the
        // one that holds them. Anything else comes along through its node, if it has one.
        for (const AI_Item& each : hpfAnimationNeeds(item))
            if (each.kind == ITEM_SHADER_ENTRY)
                add(topOf(static_cast<const IR_ShaderEntry*>(each.record)));
            else if (Dag_node* node = AI_node_of(each))
                takeBranchAlong(m_out, m_universe, node);
    }

    static const IR_ShaderEntry* topOf(const IR_ShaderEntry* entry) {
        while (entry && entry->parent) entry = entry->parent;
        return entry;
    }

 private:
    void addPlace(const AR_TextureInfo& texture) {
        if (texture.node) takeBranchAlong(m_out, m_universe, texture.node);
    }

    hpfWriteInterface& m_out;
    const VO_Universe& m_universe;
};

/// Of the nodes that are stored by now.
void takeLooksAlong(const hpfWriteInterface& out, VO_Universe& universe, Looks& looks) {
    // The walk only collects. Adding can put further nodes into activeObjects, which would change
    // what `stores` answers halfway; those nodes get their turn in the caller's next round.
    std::vector<const AR_ObjectInfo*> worn;
    std::vector<const IR_ShaderEntry*> placed;
    std::vector<Dag_node*> stored;
    for (DagEachNodeOnceWalker walker(universe.world, true); walker.notAtEnd(); walker.nextSkipInstances()) {
        Dag_node* node = walker.current();
        if (!out.stores(node)) continue;
        stored.push_back(node);
        if (const AR_ObjectInfo* object = DAG_get_render_info(node, false)) worn.push_back(object);
        if (const AR_TextureInfo* texture = DAG_get_texture(node)) placed.push_back(texture->entry);
    }
    for (const AR_ObjectInfo* object : worn) looks.add(*object);
    // A texture on a node can be a member of a shader, and then the shader has to come along. Null
    // passes through both calls.
    for (const IR_ShaderEntry* entry : placed) looks.add(Looks::topOf(entry));
    for (Dag_node* node : stored) looks.addReadBy({ITEM_NODE, node});
    for (TiteratorShaderList each(universe.shaders.get(), false); each.notAtEnd(); each.next())
        if (each.light() && out.stores(each.light()->node)) looks.add(each.current());
}

}  // namespace

void hpfStoreActiveLooks(hpfWriteInterface& out, VO_Universe& universe) {
    Looks looks(out, universe);
    const IR_ShaderEntry* const part = out.options.entry;
    if (part || out.options.looksOnly) {
        looks.add(part);
        // Without a single entry, or with a layered or switch shader, the whole list except the
        // lights comes along. Another kind of entry brings just what `add` finds from it.
        const bool withOthers = !part || part->kind == IR_RenderInfoType::LayeredShader ||
                                part->kind == IR_RenderInfoType::SwitchShader;
        for (TiteratorShaderList each(universe.shaders.get(), false); withOthers && each.notAtEnd();
             each.next())
            if (!each.light()) looks.add(each.current());
        return;
    }
    // Environments are on no object, so the rounds below wouldn't find them by what is worn.
    for (TiteratorShaderList each(universe.shaders.get(), false); each.notAtEnd(); each.next())
        if (each.current()->kind == IR_RenderInfoType::Environment) looks.add(each.current());
    // What comes along may wear something, too, and be lit.
    for (size_t before = 0; before != out.activeObjects.size();) {
        // Taken before the round and compared after it: 10 and then 13 objects call for another
        // round, 13 and 13 end them.
        before = out.activeObjects.size();
        takeLooksAlong(out, universe, looks);
    }
}
