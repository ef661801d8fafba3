/*
 * Lets a plugin step through the vertices of a curve, read and move them, and keep its own data on
 * them. The wrapper holds the vertex as its record and the curve in m_parent; together they give
 * the index that most geometry calls need. Reading applies a matrix to the stored position, while
 * setting a world position applies the inverse first. The setters all end in move(), which writes
 * the vertex and those that coincide with it and then updates according to m_immediate and
 * m_pending, the two values that doUpdates() sets.
 */
#include "vorel/VoCurveCV.h"

#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/core/records/blind_data.h"
#include "api/curves/numbers.h"
#include "api/curves/splines.h"
#include "application/undo.h"
#include "geometry/asks.h"
#include "geometry/unmoved_places.h"
#include "scene/hanging/hangers.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/vertex_moves.h"
#include "shapes/matrices.h"
#include "vorel/VoTM.h"

// The curve stays the same for the life of the wrapper's steps: nextD() and prevD() exchange the
// vertex and leave m_parent alone.
VoCurveCV::VoCurveCV(Spline_surface* curve) : m_parent(curve) {}
VoCurveCV::~VoCurveCV() = default;

VoObjectType VoCurveCV::type() const {
    return kCurveCVType;
}

VoObject* VoCurveCV::copyWrapper() const {
    return VoFriend::constructCurveCV(recordOf<zq_cnode>(this), m_parent);
}

VoCurve* VoCurveCV::curve() const {
    return recordOf<zq_cnode>(this) ? VoFriend::constructCurve(m_parent, false) : nullptr;
}

bool VoCurveCV::extractType(int& kind, void*& record, void*& parent) const {
    auto* vertex = recordOf<zq_cnode>(this);
    if (!vertex) return false;
    kind = api::kCurveCVItem;
    record = vertex;
    // The parent handed out is the node, not the curve record, so it is null for a curve that is
    // not in the scene.
    parent = m_parent->node;
    return true;
}

// ---- The others

namespace {

/// The vertex so many places further on; null beyond the ends.
zq_cnode* neighbour(const Spline_surface* curve, const zq_cnode* vertex, int step) {
    const int i = api::vertexIndex(curve, vertex);
    const int other = i + step;
    // The test of i matters as much as that of other: for a vertex not found, -1 plus a step of 1
    // would give 0 and pass for the first vertex.
    const bool isThere = i >= 0 && other >= 0 && other < api::vertexCount(curve);
    return isThere ? zq_cv_node(DAG_ss_get_zq_spline(curve), other) : nullptr;
}

}  // namespace

int VoCurveCV::index() const {
    const auto* vertex = recordOf<zq_cnode>(this);
    // A curve without a node answers -1 even for a good vertex. move() relies on this to refuse
    // such curves with kFailure.
    return vertex && m_parent->node ? api::vertexIndex(m_parent, vertex) : -1;
}

VoCurveCV* VoCurveCV::next() const {
    const auto* vertex = recordOf<zq_cnode>(this);
    if (!vertex || !m_parent->node) return nullptr;
    return VoFriend::constructCurveCV(neighbour(m_parent, vertex, 1), m_parent);
}

VoCurveCV* VoCurveCV::prev() const {
    const auto* vertex = recordOf<zq_cnode>(this);
    return vertex ? VoFriend::constructCurveCV(neighbour(m_parent, vertex, -1), m_parent) : nullptr;
}

VoStatusCode VoCurveCV::nextD() {
    const auto* vertex = recordOf<zq_cnode>(this);
    if (!vertex) return kInvalidWrapper;
    if (!m_parent->node) return fail(16000);
    zq_cnode* other = neighbour(m_parent, vertex, 1);
    // Past the last vertex the wrapper stays where it is, so a loop can end on this error and
    // still use the vertex it reached.
    if (!other) return fail(16001);
    setData(other);
    return kSuccess;
}

VoStatusCode VoCurveCV::prevD() {
    const auto* vertex = recordOf<zq_cnode>(this);
    if (!vertex) return kInvalidWrapper;
    zq_cnode* other = neighbour(m_parent, vertex, -1);
    if (!other) return kFailure;
    setData(other);
    return kSuccess;
}

// ---- Position

int VoCurveCV::multiplicity() const {
    // Each vertex counts once, and 0 marks a wrapper without one. The setter accepts 1 for the
    // same reason and has nothing to change.
    return recordOf<zq_cnode>(this) ? 1 : 0;
}

VoStatusCode VoCurveCV::setMultiplicity(int multiplicity) {
    if (!recordOf<zq_cnode>(this)) return kInvalidWrapper;
    return multiplicity == 1 ? kSuccess : kFailure;
}

namespace {

void copyOut(const double* position, double& x, double& y, double& z, double& w) {
    x = position[0];
    y = position[1];
    z = position[2];
    w = position[3];
}

}  // namespace

VoStatusCode VoCurveCV::worldPosition(double& x, double& y, double& z, double& w) const {
    const auto* vertex = recordOf<zq_cnode>(this);
    if (!vertex) return kInvalidWrapper;
    if (!m_parent->node) return kFailure;
    double matrix[4][4];
    // The node's matrix to world space is the only difference from affectedPosition(), which does
    // the rest.
    MO_get_global_matrix(m_parent->node, matrix, true);
    return affectedPosition(VoTM(matrix), x, y, z, w);
}

VoStatusCode VoCurveCV::affectedPosition(const VoTM& tm, double& x, double& y, double& z, double& w) const {
    const int i = api::vertexIndex(m_parent, recordOf<zq_cnode>(this));
    if (i < 0) return kInvalidWrapper;
    double position[4];
    // The result goes into a local array, so the vertex in the spline keeps its own coordinates.
    api::transformed(DAG_ss_get_zq_spline(m_parent)->cv(i), VoFriend::getMatrix(tm), position);
    copyOut(position, x, y, z, w);
    return kSuccess;
}

VoStatusCode VoCurveCV::unaffectedPosition(double& x, double& y, double& z, double& w) const {
    const int i = api::vertexIndex(m_parent, recordOf<zq_cnode>(this));
    if (i < 0) return kInvalidWrapper;
    copyOut(api::curveCVUnaffectedPosition(recordOf<zq_cnode>(this)), x, y, z, w);
    return kSuccess;
}

namespace {

/// Gives a vertex that clusters move, and those that are the same one, another place to be moved from.
void moveBeforeClusters(Spline_surface* curve, int i, const double position[4]) {
    zq_spline* const spline = DAG_ss_get_zq_spline(curve);
    // The edit itself alters no number. It is run so that the curve goes through
    // DAG_edit_zq_spline() once, because setting unmoved places below does not touch the spline.
    if (DAG_attributes_hanger(spline))  // it is no longer what it was built as
        DAG_edit_zq_spline(curve, Vertices::Keep, [](zq_spline*) { return true; });
    api::forSameVertices(curve, i, [&](int same) {
        MO_set_unmoved_place(curve->node, api::kCurveCVItem, zq_cv_node(spline, same), position);
    });
}

}  // namespace

/// Writes a position to the vertex and to those that are the same one.
VoStatusCode VoCurveCV::move(const double position[4], bool beforeClusters) {
    const auto* vertex = recordOf<zq_cnode>(this);
    if (!vertex) return kInvalidWrapper;
    // The position, the wrapper and the index are all checked before the first write, so a refused
    // call leaves the curve as it was.
    if (!api::isSound(position)) return kInvalidArgument;
    const int i = index();
    if (i < 0) return kFailure;
    const qxHearthBase::RecordsStay stay;
    // A vertex without an unmoved position is not moved by clusters. Its places before and after
    // them are then the same, and the ordinary move is right even when beforeClusters is set.
    if (beforeClusters && geometryAsks.unmovedPosition(api::kCurveCVItem, recordOf<zq_cnode>(this)))
        moveBeforeClusters(m_parent, i, position);
    else
        DAG_move_curve_cv(m_parent, i, position);
    performUpdate(m_immediate, m_pending);
    return kSuccess;
}

VoStatusCode VoCurveCV::setUnaffectedPosition(double x, double y, double z, double w) {
    const double position[] = {x, y, z, w};
    return move(position, true);
}

VoStatusCode VoCurveCV::setWorldPosition(double x, double y, double z, bool includeWorld) {
    // Without a w the position is an ordinary point, which is a weight of 1.
    return setWorldPosition(x, y, z, 1, includeWorld);
}
VoStatusCode VoCurveCV::setWorldPosition(double x, double y, double z, const VoTM& tm) {
    return setWorldPosition(x, y, z, 1, tm);
}

VoStatusCode VoCurveCV::setWorldPosition(double x, double y, double z, double w, bool includeWorld) {
    if (!recordOf<zq_cnode>(this)) return kInvalidWrapper;
    double matrix[4][4];
    // With includeWorld false the node is left out, and its transformation does not enter the
    // matrix.
    MO_get_global_matrix(includeWorld ? m_parent->node : nullptr, matrix, true);
    return setWorldPosition(x, y, z, w, VoTM(matrix));
}

VoStatusCode VoCurveCV::setWorldPosition(double x, double y, double z, double w, const VoTM& tm) {
    if (!recordOf<zq_cnode>(this)) return kInvalidWrapper;
    double inverse[4][4], position[] = {x, y, z, w};
    // A matrix that flattens space, such as one with a scale of 0, has no inverse. No position in
    // the curve's own space would then be the answer, so nothing is moved.
    if (!GM_matrix_invert(VoFriend::getMatrix(tm), inverse)) return kFailure;
    // Changes position in place from world to the curve's own space. If the matrix moves by 5
    // along x, a world x of 7 with weight 1 becomes 2.
    GM_trans_Pw(inverse, position);
    return move(position, false);
}

// ---- A program's data

VoStatusCode VoCurveCV::blindData(int userType, long& size, const char*& data) const {
    // Data is found by the kind of item, the vertex record and userType together, so the three
    // methods here must pass the same kind.
    return blindDataOn(api::kCurveCVItem, recordOf<zq_cnode>(this), userType, size, data);
}

VoStatusCode VoCurveCV::setBlindData(int userType, long size, const char* data) {
    return setBlindDataOn(api::kCurveCVItem, recordOf<zq_cnode>(this), userType, size, data);
}

VoStatusCode VoCurveCV::removeBlindData(int userType) {
    return removeBlindDataOn(api::kCurveCVItem, recordOf<zq_cnode>(this), userType);
}

VoStatusCode VoCurveCV::doUpdates(bool on) {
    if (!recordOf<zq_cnode>(this)) return kInvalidWrapper;
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}
