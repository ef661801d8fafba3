// Who wears which shader: layered and switch shaders, and the objects of the scene. All of them stand in the file by then.
#include "files/native/look/worn.h"

#include <list>
#include <vector>

#include "files/native/order.h"
#include "files/native/registry.h"
#include "meshes/polyset.h"
#include "scene/look/render_info.h"
#include "scene/shapes/polysets.h"
#include "scene/viewing/lights.h"
#include "scene/walks/walkers.h"
#include "shading/combined_shaders.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "universe/universe.h"

namespace {

// ---- Members

void writeMembers(hpfWriteInterface& out, const void* combined, const AR_ShaderMembers& members) {
    // Members go out as true and a reference each, with a false to end them, so no count is
    // needed. The file keeps their order.
    out.io.writeReference(combined);
    for (const AR_ShaderSlot& member : members) {
        out.io(true);
        out.io.writeReference(member.shader());
    }
    out.io(false);
}
template <class Combined>
Combined* readMembers(hpfReadInterface& read, bool (*add)(Combined*, AR_ShaderInfo*)) {
    auto* combined = read.io.lookAtReference<Combined>();
    // A combined shader that already has members is left alone; null tells the caller that nothing
    // was added.
    if (!combined || !combined->members.empty()) return nullptr;
    while (read.io.getBool()) add(combined, read.io.lookAtReference<AR_ShaderInfo>());
    return combined;
}

const hpfPacketKind layeredMembers("qx.ht.layeredShader.members", [](hpfReadInterface& read) {
    readMembers(read, Ir_add_shader_to_layeredshader);
});

const hpfPacketKind switchMembers("qx.ht.switchShader.members", [](hpfReadInterface& read) {
    auto* switched = readMembers(read, Ir_add_shader_to_switchshader);
    std::vector<int32_t> positions;
    read.io(positions);
    // Positions belong to the members just added, so they are set last, and only if the members
    // were taken.
    if (switched) switched->members.setPositions(positions);
});

// ---- Objects

template <class Combined>
Combined* withMember(Combined* combined, const AR_ShaderInfo* shader) {
    // A slot may name a layered or switch shader only if that one holds the slot's shader;
    // otherwise the slot gets null and the shader is worn by itself.
    return combined && combined->members.contains(shader) ? combined : nullptr;
}

}  // namespace

void hpfWriteLook(hpfWriteInterface& out, const AR_ObjectInfo& object) {
    out.io(object);
    for (const AR_ShaderSlot& slot : object.shaders) {
        out.io(true);
        out.io.writeReference(slot.shader());
        out.io.writeReference(slot.layered);
        out.io.writeReference(slot.switched);
    }
    out.io(false);
    for (const AR_LightLink& link : object.lights) {
        // A link to a light whose node isn't stored would refer to something that the file lacks,
        // so it is left out.
        if (!out.stores(link.light->node)) continue;
        out.io(true);
        out.io.writeReference(link.light);
    }
    out.io(false);
}

void hpfReadLook(hpfReadInterface& read, AR_ObjectInfo& object) {
    read.io(object);
    // Slots gather in a list of their own, so that the object's present shaders are replaced only
    // when at least one from the file was found.
    std::list<AR_ShaderSlot> shaders;
    while (read.io.getBool()) {
        auto* shader = read.io.lookAtReference<AR_ShaderInfo>();
        auto* layered = read.io.lookAtReference<AR_LayeredShaderInfo>();
        auto* switched = read.io.lookAtReference<AR_SwitchShaderInfo>();
        // All three references are read before a slot without a shader is skipped, so that the
        // next flag is read from its right place.
        if (!shader) continue;
        shaders.emplace_back(&object, shader, withMember(layered, shader), withMember(switched, shader));
    }
    if (!shaders.empty()) object.shaders = std::move(shaders);
    while (read.io.getBool())
        if (auto* light = read.io.lookAtReference<AR_LightInfo>(); light && light->node)
            IR_link_object_light(&object, light);
}

namespace {

/// Polygons with a look of their own have its number, from 1.
void writeParts(hpfWriteInterface& out, const AR_ObjectInfo& object) {
    const PS_Polyset* polyset = object.parts.empty() ? nullptr : DAG_get_polyset(object.node);
    std::vector<int32_t> numbers;
    for (int i = 0; polyset && i < polyset->numPolygons(); ++i) numbers.push_back(polyset->polygonLook(i));
    if (!polyset) return out.io(false);
    for (const auto& part : object.parts) {
        out.io(true);
        hpfWriteLook(out, *part);
    }
    out.io(false, numbers);
}

void readParts(hpfReadInterface& read, AR_ObjectInfo& object) {
    while (read.io.getBool()) {
        // Parts are appended in file order, because the polygons' numbers count on it: number 2
        // means parts[1].
        AR_ObjectInfo& part = *object.parts.emplace_back(IR_newRenderInfo(object.node));
        hpfReadLook(read, part);
    }
    std::vector<int32_t> numbers;
    read.io(numbers);
    PS_Polyset* polyset = DAG_get_polyset(object.node);
    // Without a polyset there are no polygons to wear the parts, so those just read are dropped
    // again.
    if (!polyset) return object.parts.clear();
    // Both counts are checked: with 6 polygons, 4 numbers and 2 parts, only the first 4 polygons
    // can be set, and a number 3 among them is passed over. A 0 is let through, for a polygon
    // without a look of its own.
    for (int i = 0; i < std::min(polyset->numPolygons(), static_cast<int>(numbers.size())); ++i)
        if (numbers[i] >= 0 && numbers[i] <= std::ssize(object.parts)) polyset->setPolygonLook(i, numbers[i]);
}

const hpfPacketKind objects("qx.ht.renderObject", [](hpfReadInterface& read) {
    AR_ObjectInfo* object = DAG_get_render_info(read.io.getReference<Dag_node>(), true);
    // An object that already has parts is left as it is, and the rest of its packet isn't read.
    if (!object || !object->parts.empty()) return;
    hpfReadLook(read, *object);
    readParts(read, *object);
});

void writeObject(hpfWriteInterface& out, const AR_ObjectInfo& object) {
    out.io.startPacket(objects.name, nullptr);
    out.io.writeReference(object.node);
    hpfWriteLook(out, object);
    writeParts(out, object);
    out.io.endPacket();
}

}  // namespace

void hpfStoreWornShaders(hpfWriteInterface& out, VO_Universe& universe) {
    for (TiteratorShaderList each(universe.shaders.get(), false); each.notAtEnd(); each.next()) {
        if (!out.stores(each.current())) continue;
        if (const AR_LayeredShaderInfo* layered = each.layeredShader()) {
            out.io.startPacket(layeredMembers.name, nullptr);
            writeMembers(out, layered, layered->members);
            out.io.endPacket();
        }
        if (const AR_SwitchShaderInfo* switched = each.switchShader()) {
            out.io.startPacket(switchMembers.name, nullptr);
            writeMembers(out, switched, switched->members);
            out.io(switched->members.positions());
            out.io.endPacket();
        }
    }
    // Objects come after the members written above, because withMember asks on reading whether the
    // layered or switch shader holds the slot's shader.
    for (DagEachNodeOnceWalker walker(universe.world, true); walker.notAtEnd(); walker.nextSkipInstances()) {
        const AR_ObjectInfo* object = DAG_get_render_info(walker.current(), false);
        // The info names one node as its own and is written there alone, even if other nodes lead
        // to it.
        if (object && object->node == walker.current() && out.stores(object->node)) writeObject(out, *object);
    }
}
