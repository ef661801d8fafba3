/*
 * Reads and changes one polygon of a polyset through a wrapper that may outlive it. The record
 * behind the wrapper holds just the polyset and the polygon's index; corners, normals, texture
 * settings and looks are kept by the polyset and fetched anew in each call. Adding or removing
 * corners ends with an update of the node, at once or later depending on the flags that
 * doUpdates() sets. Changes to normals, st and textures copy the stored values, alter the copy and
 * write it back, without asking for such an update.
 */
#include "vorel/VoPolygon.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>
#include <vector>

#include "api/core/messages/updates.h"
#include "api/core/records/blind_data.h"
#include "api/scene/walks.h"
#include "meshes/polyset.h"
#include "scene/item_kinds.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
#include "shapes/matrices.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoTM.h"

namespace {

/// None for a polygon that is gone.
std::span<const int32_t> cornersOf(const VoPolygon* wrapper) {
    // A corner is a place within the polygon, and the number found there is a vertex index of the
    // polyset. The span owns nothing, so callers fetch it again instead of keeping it across
    // changes to the corners.
    const auto* polygon = recordOf<PS_Polygon>(wrapper);
    return polygon ? polygon->polyset->polygon(polygon->index) : std::span<const int32_t>();
}

bool has(std::span<const int32_t> corners, int corner) {
    // With 4 corners, 0 to 3 pass. An empty span has no corner at all, so a polygon that is gone
    // fails here too.
    return corner >= 0 && static_cast<size_t>(corner) < corners.size();
}

}  // namespace

VoPolygon::VoPolygon() = default;
VoPolygon::VoPolygon(Dag_node* node) : m_parent(node) {}
VoPolygon::~VoPolygon() = default;

VoObjectType VoPolygon::type() const {
    return kPolygonType;
}
VoObject* VoPolygon::copyWrapper() const {
    // The copy gets the key and the node; the update flags are not handed over.
    return VoFriend::construct<VoPolygon>(key(), m_parent);
}

VoPolyset* VoPolygon::polyset() const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    return polygon ? VoFriend::constructPolyset(polygon->polyset, m_parent) : nullptr;
}
int VoPolygon::index() const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    return polygon ? polygon->index : -1;
}

// ---- Corners

int VoPolygon::numberOfVertices() const {
    // Asks for validity first, because cornersOf() gives an empty span for a dead polygon and the
    // answer would be 0 instead of -1.
    return isValid() ? static_cast<int>(cornersOf(this).size()) : -1;
}
int VoPolygon::vertexPolysetIndex(int corner) const {
    const std::span<const int32_t> corners = cornersOf(this);
    // For corners 7, 3, 9, corner 1 gives vertex 3 and corner 3 gives -1.
    return has(corners, corner) ? corners[corner] : -1;
}

VoPolysetVertex* VoPolygon::vertex(int corner) const {
    const int vertex = vertexPolysetIndex(corner);
    if (vertex < 0) return nullptr;
    // An index that isn't negative proves that the record exists, so it is used without another
    // check.
    return VoFriend::constructPolysetVertex(recordOf<PS_Polygon>(this)->polyset->vertexRecord(vertex),
                                            m_parent);
}

VoStatusCode VoPolygon::vertexD(int corner, VoPolysetVertex& wrapper) const {
    if (!isValid()) return kInvalidWrapper;
    const int vertex = vertexPolysetIndex(corner);
    if (vertex < 0) return kFailure;
    // The caller's wrapper is pointed at another vertex instead of a new one being made. It needs
    // the node as well as the record, and on failure it keeps what it had.
    VoFriend::setDataOf(&wrapper, recordOf<PS_Polygon>(this)->polyset->vertexRecord(vertex));
    wrapper.m_parent = m_parent;
    return kSuccess;
}

int VoPolygon::findVertexIndex(const VoPolysetVertex* vertex) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    const auto* sought = recordOf<PS_Vertex>(vertex);
    // Indexes mean something only within one polyset, so a vertex of another one must be ruled out
    // before they are compared.
    if (!polygon || !sought || sought->polyset != polygon->polyset) return -1;
    const std::span<const int32_t> corners = cornersOf(this);
    // The first match counts: for corners 4, 7, 4, vertex 4 is found at 0.
    const auto found = std::ranges::find(corners, sought->index);
    return found == corners.end() ? -1 : static_cast<int>(found - corners.begin());
}

VoStatusCode VoPolygon::applyIteratorToVertices(VoIterator* iterator, int& result) const {
    if (!isValid()) return kInvalidWrapper;
    if (!iterator) return kInvalidArgument;
    result = 0;
    int corner = 0;
    // The walk starts at corner 0 and ends when vertex() returns null past the last corner. It
    // also ends when the vertex just visited has lost its record, which shows as a negative index.
    return api::walk(vertex(0), iterator, result, [&](const VoPolysetVertex& last) {
        return last.index() < 0 ? nullptr : vertex(++corner);
    });
}

VoStatusCode VoPolygon::append(int count, const int* vertices, int lostNode, VoStatusCode (*missing)()) {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (!m_parent) return fail(lostNode);
    // Each caller sets two numbers aside: with 40000, a missing node gives 40000 and a node
    // without a polyset gives 40001.
    if (!DAG_get_polyset(m_parent)) return fail(lostNode + 1);
    if (count < 1 || !vertices) return kInvalidArgument;
    PS_Polyset& polyset = *polygon->polyset;
    const std::span<const int> added(vertices, count);
    // All indexes are checked before the first is appended, so one bad vertex leaves the polygon
    // unchanged.
    if (!std::ranges::all_of(added, [&](int vertex) { return polyset.getVertexPtr(vertex); }))
        return missing();
    for (const int vertex : added) polyset.appendVertex(polygon->index, vertex);
    // Done once after the whole batch, not for each vertex.
    performLastingUpdate(m_parent, m_immediate, m_pending);
    return kSuccess;
}
VoStatusCode VoPolygon::addVertex(int vertex) {
    return append(1, &vertex, 40000, [] { return kInvalidArgument; });
}
VoStatusCode VoPolygon::addVertices(int count, const int* vertices) {
    // An unknown vertex has its own error number here, after 40002 and 40003 for the node, while
    // addVertex() calls it an invalid argument.
    return append(count, vertices, 40002, [] { return fail(40004); });
}

VoStatusCode VoPolygon::removeVertex(int corner) {
    return removeVertices(1, &corner);
}
VoStatusCode VoPolygon::removeVertices(int count, const int* corners) {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    // Repeated corners count towards the limit, so four entries are refused for a triangle even if
    // they name the same corner.
    if (count < 0 || count > numberOfVertices() || (count && !corners)) return kFailure;
    std::vector<int> removed(corners, corners + count);
    // Checked as a whole before anything is removed, so a bad corner leaves the polygon as it was.
    if (!std::ranges::all_of(removed, [&](int corner) { return has(cornersOf(this), corner); }))
        return kFailure;
    std::ranges::sort(removed, std::greater());  // so that the places of the others stay good
    // Sorting has put equal corners side by side, so 1, 3, 1 has become 3, 1, 1 and is now 3, 1.
    // Without this, the second 1 would remove the corner that moved into its place.
    removed.erase(std::ranges::unique(removed).begin(), removed.end());
    for (const int corner : removed) polygon->polyset->removeCorner(polygon->index, corner);
    performLastingUpdate(m_parent, m_immediate, m_pending);
    return kSuccess;
}

// ---- Shape

VoStatusCode VoPolygon::normal(double& x, double& y, double& z) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    const std::array<double, 3> normal = polygon->polyset->polygonNormal(polygon->index);
    // A normal of zeros has no direction and counts as a failure; the caller's numbers stay
    // untouched.
    if (normal == std::array<double, 3>{}) return kFailure;
    x = normal[0], y = normal[1], z = normal[2];
    return kSuccess;
}

namespace {

/// Changes what the polygon has beside its corners.
template <class Change>
VoStatusCode editExtras(const VoPolygon* wrapper, Change change) {
    const auto* polygon = recordOf<PS_Polygon>(wrapper);
    if (!polygon) return kInvalidWrapper;
    // The extras are altered as a copy and only setExtras() stores them, so a change can't be made
    // through the copy alone.
    PS_PolygonExtras extras = polygon->polyset->extras(polygon->index);
    change(extras);
    polygon->polyset->setExtras(polygon->index, extras);
    return kSuccess;
}
template <class Number>
VoStatusCode readExtras(const VoPolygon* wrapper, Number PS_PolygonExtras::*field, auto& value) {
    const auto* polygon = recordOf<PS_Polygon>(wrapper);
    if (!polygon) return kInvalidWrapper;
    // The caller's value is written only for a living polygon, which lets queryPerPolyTextures()
    // rely on its own default.
    value = polygon->polyset->extras(polygon->index).*field;
    return kSuccess;
}

template <class Change>
VoStatusCode editCorner(const VoPolygon* wrapper, int corner, Change change) {
    const auto* polygon = recordOf<PS_Polygon>(wrapper);
    if (!polygon) return kInvalidWrapper;
    // The corner has to be checked before it is read from the polyset, since corner() and
    // setCorner() are given the bare number.
    if (!has(cornersOf(wrapper), corner)) return kInvalidArgument;
    PS_Corner own = polygon->polyset->corner(polygon->index, corner);
    change(own);
    polygon->polyset->setCorner(polygon->index, corner, own);
    return kSuccess;
}

}  // namespace

VoStatusCode VoPolygon::setNormal(double x, double y, double z) {
    // One sum tests all three, as NaN or infinity in one of them carries through. Finite numbers
    // whose sum overflows, such as 1e308 twice, are refused as well.
    if (!std::isfinite(x + y + z)) return isValid() ? kInvalidArgument : kInvalidWrapper;
    return editExtras(this, [=](PS_PolygonExtras& own) { own.normal = {x, y, z}; });
}
VoStatusCode VoPolygon::calcNormal() {
    // Works nothing out itself: it drops the normal that setNormal() stored.
    return editExtras(this, [](PS_PolygonExtras& own) { own.normal.reset(); });
}

VoStatusCode VoPolygon::normal(int corner, double& x, double& y, double& z) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (!has(cornersOf(this), corner)) return kInvalidArgument;
    const PS_Polyset& polyset = *polygon->polyset;
    // A normal set on the corner comes first, then that of its vertex. The vertex is looked up
    // even when the corner has its own, because value_or() evaluates its argument either way.
    const auto normal =
        polyset.corner(polygon->index, corner)
            .normal.value_or(std::to_array(polyset.getVertexPtr(cornersOf(this)[corner])->normal));
    if (normal == std::array<float, 3>{}) return kFailure;
    x = normal[0], y = normal[1], z = normal[2];
    return kSuccess;
}
VoStatusCode VoPolygon::setNormal(int corner, double x, double y, double z) {
    if (!std::isfinite(x + y + z)) return isValid() ? kInvalidArgument : kInvalidWrapper;
    return editCorner(this, corner, [=](PS_Corner& own) { own.normal = {float(x), float(y), float(z)}; });
}

VoStatusCode VoPolygon::st(int corner, double& s, double& t) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (!has(cornersOf(this), corner)) return kInvalidArgument;
    const PS_Polyset& polyset = *polygon->polyset;
    // Decides for the whole polyset: while it is off, even a corner with its own st fails.
    if (!polyset.hasST) return kFailure;
    const auto st = polyset.corner(polygon->index, corner)
                        .st.value_or(std::to_array(polyset.getVertexPtr(cornersOf(this)[corner])->st));
    s = st[0], t = st[1];
    return kSuccess;
}
VoStatusCode VoPolygon::setSt(int corner, double s, double t) {
    // Tested after the conversion to float, because 1e39 is finite as a double but becomes
    // infinite as a float.
    if (!std::isfinite(float(s) + float(t))) return isValid() ? kInvalidArgument : kInvalidWrapper;
    return editCorner(this, corner, [=](PS_Corner& own) { own.st = {float(s), float(t)}; });
}

// ---- A texture of its own

bool VoPolygon::queryPerPolyTextures() const {
    bool on = false;
    // The status is ignored on purpose of the default above: a dead wrapper leaves it false.
    readExtras(this, &PS_PolygonExtras::hasTexture, on);
    return on;
}
VoStatusCode VoPolygon::setPerPolyTextures(bool on) {
    return editExtras(this, [=](PS_PolygonExtras& own) { own.hasTexture = on; });
}

// Makes a query and a set method for one field of the extras. Name is pasted into both method
// names and the field, so Index gives queryPerPolyTextureIndex(), setPerPolyTextureIndex() and
// textureIndex, and must match the field exactly.
#define TEXTURE_NUMBER(Name, Type)                                                          \
    VoStatusCode VoPolygon::queryPerPolyTexture##Name(Type& value) const {                  \
        return readExtras(this, &PS_PolygonExtras::texture##Name, value);                   \
    }                                                                                       \
    VoStatusCode VoPolygon::setPerPolyTexture##Name(Type value) {                           \
        return editExtras(this, [=](PS_PolygonExtras& own) { own.texture##Name = value; }); \
    }
TEXTURE_NUMBER(Index, unsigned short)
TEXTURE_NUMBER(Other1, unsigned short)
TEXTURE_NUMBER(Other2, unsigned short)
TEXTURE_NUMBER(Rotation, int)
TEXTURE_NUMBER(Flip, int)
#undef TEXTURE_NUMBER

VoStatusCode VoPolygon::positions(const double (*matrix)[4], double* xyz) const {
    const auto* polygon = recordOf<PS_Polygon>(this);
    if (!polygon) return kInvalidWrapper;
    if (!xyz) return kInvalidArgument;
    // Writes three numbers for each corner in order, so the caller's array must hold 3 *
    // numberOfVertices(), which is 12 for four corners. Its size can't be checked here.
    for (const int32_t corner : cornersOf(this)) {
        std::copy_n(polygon->polyset->getVertexPtr(corner)->position, 3, xyz);
        // Transforms the copy in the caller's array, never the vertex. Without a matrix the
        // coordinates stay as the polyset stores them.
        if (matrix) GM_trans_Pw3(matrix, xyz);
        xyz += 3;
    }
    return kSuccess;
}

VoStatusCode VoPolygon::verticesWorldPosition(double* xyz) const {
    // Comes before the matrix is fetched, because the node is of no use once the polygon is gone.
    if (!isValid()) return kInvalidWrapper;
    double matrix[4][4];
    MO_get_global_matrix(m_parent, matrix, true);
    return positions(matrix, xyz);
}
VoStatusCode VoPolygon::verticesUnaffectedPosition(double* xyz) const {
    return positions(nullptr, xyz);
}
VoStatusCode VoPolygon::verticesAffectedPosition(const VoTM& tm, double* xyz) const {
    return positions(VoFriend::getMatrix(tm), xyz);
}

// ---- A program's data

VoStatusCode VoPolygon::blindData(int id, long& size, const char*& data) const {
    // The data is looked up by the kind of item, the record and the id. A dead wrapper passes a
    // null record on, here and in the two methods below.
    return blindDataOn(ITEM_POLYGON, recordOf<PS_Polygon>(this), id, size, data);
}
VoStatusCode VoPolygon::setBlindData(int id, long size, const char* data) {
    return setBlindDataOn(ITEM_POLYGON, recordOf<PS_Polygon>(this), id, size, data);
}
VoStatusCode VoPolygon::removeBlindData(int id) {
    return removeBlindDataOn(ITEM_POLYGON, recordOf<PS_Polygon>(this), id);
}

VoStatusCode VoPolygon::doUpdates(bool on) {
    if (!isValid()) return kInvalidWrapper;
    // Sets the two flags that append() and removeVertices() hand to their updates, so it has to be
    // called before the changes it is meant to affect.
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}
