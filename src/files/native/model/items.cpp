/*
 * Turns a set item into a type, a reference, two indices and a node, and finds the item again from
 * these. Writing goes through placeOf, which replaces a vertex by its owner and its position
 * there. Reading goes through itemAt, which for things on a node checks that this node really
 * holds what the id leads to. canWriteItem asks placeOf as well, so it accepts just those items
 * that give writeItem an object to refer to.
 */
#include "files/native/model/items.h"

#include "animation/clusters/clusters.h"
#include "bodies/cage_parts.h"
#include "display/views/windows.h"
#include "files/native/interfaces.h"
#include "files/native/model/control_nodes.h"
#include "meshes/polyset.h"
#include "nurbs/rings.h"
#include "scene/item_kinds.h"
#include "scene/records.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "shading/shader_entries.h"

using qxDMD::CagePart;

namespace {

/// Vertices go by their place; everything else has a packet to refer to.
struct Place {
    const void* object = nullptr;
    int32_t i = 0, j = 0;
};

Place placeOf(const SetItem& member) {
    if (member.type == ST_CURVE_CV) {
        const auto* node = static_cast<const zq_cnode*>(member.item);
        return {node->spline, zq_cv_index(node), 0};
    }
    if (member.type == ST_SURFACE_CV) {
        const auto* node = static_cast<const zq_snode*>(member.item);
        Place place{node->surface};
        // zq_cv_place fills in both indices. When it fails, the empty place goes back instead, and
        // canWriteItem then answers false.
        return zq_cv_place(node, place.i, place.j) ? place : Place();
    }
    if (member.type == ST_MESH_VERTEX) {
        const auto* vertex = static_cast<const PS_Vertex*>(member.item);
        return {vertex->polyset, vertex->index, 0};
    }
    if (CagePart::isKind(member.type)) {
        const CagePart part = CagePart::of(member.type, member.item, member.node);
        // The body is what gets referred to, but itemAt doesn't use its id: it finds the part
        // again from the type, the node and the number.
        return part.isThere() ? Place{part.body, part.number, 0} : Place();
    }
    return {member.item, 0, 0};
}

/// Geometry that the node doesn't hold may go before the set does.
bool holds(const Dag_node* node, const zq_ob* geometry) {
    for (const Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next) {
        if (ss->geometry == geometry) return true;
        // A shell isn't the geometry looked for, but one of its faces may lie on it, so the ring
        // of faces is searched too.
        if (ss->geometry->kind == ZqKind::Shell &&
            zq_find_in_ring(static_cast<zq_shell*>(ss->geometry)->first,
                            [&](const zq_face* face) { return face->surface == geometry; }))
            return true;
    }
    return false;
}

/// Null when there is no such thing on the node.
void* itemAt(hpfReadInterface& read, int type, const Dag_node* node, uint32_t id, int i, int j) {
    if (type == ST_NODE) return read.io.getReferenceDefinition<Dag_node>(id);
    if (type == ITEM_UNIVERSE) return &read.universe();
    if (type == ITEM_WINDOW) return read.io.lookAtReferenceDefinition<VO_Window>(id);
    if (type == ITEM_SHADER_ENTRY) return read.io.lookAtReferenceDefinition<IR_ShaderEntry>(id);
    if (type == ITEM_CLUSTER_PERCENTAGE) return read.io.lookAtReferenceDefinition<Cl_Cluster_node>(id);
    // The kinds above are found by id alone or belong to the universe. Those below are checked
    // against their node, so without one they can't be accepted.
    if (!node) return nullptr;
    if (type == ST_CURVE_CV) {
        auto* spline = read.io.lookAtReferenceDefinition<zq_spline>(id);
        return spline && holds(node, spline) ? read.with<hpfControlNodes>().at(spline, i, 0) : nullptr;
    }
    if (type == ST_SURFACE_CV) {
        auto* surface = read.io.lookAtReferenceDefinition<zq_surface>(id);
        return surface && holds(node, surface) ? read.with<hpfControlNodes>().at(surface, i, j) : nullptr;
    }
    if (type == ST_MESH_VERTEX) {
        auto* polyset = read.io.lookAtReferenceDefinition<PS_Polyset>(id);
        // The polyset must be the one on the node before the index is used: vertex 5 of another
        // polyset would be a different vertex.
        return polyset && DAG_get_polyset(node) == polyset ? polyset->vertexRecord(i) : nullptr;
    }
    if (CagePart::isKind(type)) {
        const CagePart part{type, const_cast<Dag_node*>(node), i};
        return part.isThere() ? part.item() : nullptr;
    }
    if (type == ST_LIGHT) {
        auto* light = read.io.lookAtReferenceDefinition<AR_LightInfo>(id);
        return light && DAG_get_light(node) == light ? light : nullptr;
    }
    if (type == ST_CAMERA) {
        auto* camera = read.io.lookAtReferenceDefinition<AR_camera_info>(id);
        return camera && DAG_get_camera(node) == camera ? camera : nullptr;
    }
    if (type == ST_CURVE_ON_SURFACE) {
        auto* curve = read.io.lookAtReferenceDefinition<MO_Curve_on_Surface>(id);
        return curve && curve->surfaceNode == node ? curve : nullptr;
    }
    return nullptr;
}

}  // namespace

bool canWriteItem(const SetItem& item) {
    return placeOf(item).object != nullptr;
}

void writeItem(hpfWriteInterface& out, const SetItem& item) {
    const Place place = placeOf(item);
    out.io(item.type);
    out.io.writeReference(place.object);
    out.io(place.i, place.j);
    out.io.writeReference(item.node);
}

SetItem readItem(hpfReadInterface& read) {
    int32_t type = 0, i = 0, j = 0;
    read.io(type);
    // The id stays unresolved for now, because what it may refer to depends on the type, and
    // itemAt also needs the node, which comes later in the packet.
    const uint32_t id = read.io.readReferenceId();
    read.io(i, j);
    auto* node = read.io.getReference<Dag_node>();
    // A node item is named by the id, so the node field, though consumed, isn't kept.
    if (type == ST_NODE) node = nullptr;
    return {node, itemAt(read, type, node, id, i, j), type};
}
