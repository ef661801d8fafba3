/*
 * Reads and changes a single vertex of a polyset through a wrapper. The wrapper's record names a
 * polyset and an index, and dataOf() looks the vertex up from these on each access; a vertex that
 * is gone gives kInvalidWrapper. World positions pass through a matrix and end in
 * affectedPosition() for reading and setUnaffectedPosition() for writing. Changing a position
 * requests a geometry update on the parent node, while normals, texture coordinates and colours
 * are written without one.
 */
#include "vorel/VoPolysetVertex.h"

#include <algorithm>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/core/records/blind_data.h"
#include "base/finite.h"
#include "meshes/polyset.h"
#include "scene/item_kinds.h"
#include "scene/places/world_matrices.h"
#include "shapes/matrices.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoTM.h"

namespace {

/// Null for a vertex that is gone.
PS_Polyset::Vertex* dataOf(const VoPolysetVertex* wrapper) {
    const auto* vertex = recordOf<PS_Vertex>(wrapper);
    // Looked up afresh each time, so no pointer into the polyset's vertices is kept between calls.
    return vertex ? vertex->polyset->getVertexPtr(vertex->index) : nullptr;
}

}  // namespace

VoPolysetVertex::VoPolysetVertex() = default;
VoPolysetVertex::VoPolysetVertex(Dag_node* node) : m_parent(node) {}
VoPolysetVertex::~VoPolysetVertex() = default;

VoObjectType VoPolysetVertex::type() const {
    return kPolysetVertexType;
}
VoObject* VoPolysetVertex::copyWrapper() const {
    return VoFriend::construct<VoPolysetVertex>(key(), m_parent);
}
bool VoPolysetVertex::extractType(int& kind, void*& record, void*& parent) const {
    // On false the three outputs are left as they were.
    if (!isValid()) return false;
    kind = ITEM_MESH_VERTEX;
    record = recordOf<PS_Vertex>(this);
    parent = m_parent;
    return true;
}

VoPolyset* VoPolysetVertex::polyset() const {
    const auto* vertex = recordOf<PS_Vertex>(this);
    return vertex ? VoFriend::constructPolyset(vertex->polyset, m_parent) : nullptr;
}
int VoPolysetVertex::index() const {
    const auto* vertex = recordOf<PS_Vertex>(this);
    return vertex ? vertex->index : -1;
}

// ---- Position

VoStatusCode VoPolysetVertex::worldPosition(double& x, double& y, double& z) const {
    if (!isValid()) return kInvalidWrapper;
    double matrix[4][4];
    MO_get_global_matrix(m_parent, matrix, true);
    return affectedPosition(VoTM(matrix), x, y, z);
}
VoStatusCode VoPolysetVertex::affectedPosition(const VoTM& tm, double& x, double& y, double& z) const {
    const PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    // GM_trans_Pw3() works in place, so it gets a copy; given the vertex's own numbers, reading
    // would move the vertex.
    double position[3];
    std::copy_n(vertex->position, 3, position);
    GM_trans_Pw3(VoFriend::getMatrix(tm), position);
    x = position[0], y = position[1], z = position[2];
    return kSuccess;
}
VoStatusCode VoPolysetVertex::unaffectedPosition(double& x, double& y, double& z) const {
    const PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    x = vertex->position[0], y = vertex->position[1], z = vertex->position[2];
    return kSuccess;
}

VoStatusCode VoPolysetVertex::setUnaffectedPosition(double x, double y, double z) {
    PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    // Reading works without a parent, but a change needs a node on which to request the update.
    if (!m_parent) return kFailure;
    const double position[] = {x, y, z};
    // Nothing is announced for refused numbers: the update below runs only after the new position
    // is stored.
    if (!qx::copyFinite(position, 3, vertex->position)) return kInvalidArgument;
    performLastingUpdate(m_parent, m_immediate, m_pending);
    return kSuccess;
}
VoStatusCode VoPolysetVertex::setWorldPosition(double x, double y, double z, bool includeWorld) {
    if (!isValid()) return kInvalidWrapper;
    double matrix[4][4];
    // Without includeWorld no node is passed, so the placement of the parent does not enter the
    // matrix.
    MO_get_global_matrix(includeWorld ? m_parent : nullptr, matrix, true);
    return setWorldPosition(x, y, z, VoTM(matrix));
}
VoStatusCode VoPolysetVertex::setWorldPosition(double x, double y, double z, const VoTM& tm) {
    if (!isValid()) return kInvalidWrapper;
    double inverse[4][4], position[] = {x, y, z};
    // The point is taken back through the inverse to get the stored coordinates: if tm shifts by
    // 10 along x, a given x of 12 is stored as 2. A matrix without an inverse, such as a scale by
    // zero, fails here with the vertex unchanged.
    if (!GM_matrix_invert(VoFriend::getMatrix(tm), inverse)) return kFailure;
    GM_trans_Pw3(inverse, position);
    return setUnaffectedPosition(position[0], position[1], position[2]);
}

// ---- Look

VoStatusCode VoPolysetVertex::normal(double& x, double& y, double& z) const {
    const PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    const float* n = vertex->normal;
    // An all-zero normal counts as none. The outputs are not written then.
    if (!n[0] && !n[1] && !n[2]) return kFailure;
    x = n[0], y = n[1], z = n[2];
    return kSuccess;
}
VoStatusCode VoPolysetVertex::setNormal(double x, double y, double z) {
    PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    const double normal[] = {x, y, z};
    // The vertex keeps floats, so the doubles lose precision here. Three zeros are accepted, after
    // which normal() reports kFailure.
    return qx::copyFinite(normal, 3, vertex->normal) ? kSuccess : kInvalidArgument;
}
VoStatusCode VoPolysetVertex::freezeNormalFlag(bool& on) const {
    const PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    on = vertex->normalFrozen;
    return kSuccess;
}
VoStatusCode VoPolysetVertex::setFreezeNormalFlag(bool on) {
    PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    // This flag belongs to the one vertex and is separate from normalsFrozen, which covers the
    // whole polyset.
    vertex->normalFrozen = on;
    return kSuccess;
}

VoStatusCode VoPolysetVertex::st(double& s, double& t) const {
    const PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    // hasST is shared by the whole polyset. Once one vertex has been given coordinates, the others
    // answer too, with whatever they store.
    if (!recordOf<PS_Vertex>(this)->polyset->hasST) return kFailure;
    s = vertex->st[0], t = vertex->st[1];
    return kSuccess;
}
VoStatusCode VoPolysetVertex::setSt(double s, double t) {
    PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    const double place[] = {s, t};
    if (!qx::copyFinite(place, 2, vertex->st)) return kInvalidArgument;
    // Set only after the numbers are accepted, so a refused call does not make the polyset claim
    // coordinates. The record cannot be null here, since dataOf() has already found it.
    recordOf<PS_Vertex>(this)->polyset->hasST = true;
    return kSuccess;
}

VoStatusCode VoPolysetVertex::color(double& r, double& g, double& b, double& a) const {
    const PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    // Unlike texture coordinates, colour is flagged per vertex, so setting one leaves its
    // neighbours without.
    if (!vertex->hasColour) return kFailure;
    r = vertex->colour[0], g = vertex->colour[1], b = vertex->colour[2], a = vertex->colour[3];
    return kSuccess;
}
VoStatusCode VoPolysetVertex::setColor(double r, double g, double b, double a) {
    PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    const double colour[] = {r, g, b, a};
    if (!qx::copyFinite(colour, 4, vertex->colour)) return kInvalidArgument;
    vertex->hasColour = true;
    return kSuccess;
}
VoStatusCode VoPolysetVertex::unsetColor() {
    PS_Polyset::Vertex* vertex = dataOf(this);
    if (!vertex) return kInvalidWrapper;
    // The four numbers stay stored, but color() refuses to return them until setColor() is called
    // again.
    vertex->hasColour = false;
    return kSuccess;
}

// ---- A program's data

VoStatusCode VoPolysetVertex::blindData(int id, long& size, const char*& data) const {
    return blindDataOn(ITEM_MESH_VERTEX, recordOf<PS_Vertex>(this), id, size, data);
}
VoStatusCode VoPolysetVertex::setBlindData(int id, long size, const char* data) {
    return setBlindDataOn(ITEM_MESH_VERTEX, recordOf<PS_Vertex>(this), id, size, data);
}
VoStatusCode VoPolysetVertex::removeBlindData(int id) {
    return removeBlindDataOn(ITEM_MESH_VERTEX, recordOf<PS_Vertex>(this), id);
}

VoStatusCode VoPolysetVertex::doUpdates(bool on) {
    if (!isValid()) return kInvalidWrapper;
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}
