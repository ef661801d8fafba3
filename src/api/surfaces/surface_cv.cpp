#include "vorel/VoSurfaceCV.h"

#include <algorithm>
#include <memory>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/core/records/blind_data.h"
#include "api/core/records/lent.h"
#include "api/curves/numbers.h"
#include "api/curves/splines.h"
#include "api/surfaces/queries.h"
#include "application/undo.h"
#include "geometry/asks.h"
#include "geometry/transforms.h"
#include "geometry/unmoved_places.h"
#include "nurbs/build.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/vertex_moves.h"
#include "shapes/matrices.h"
#include "vorel/VoIterator.h"
#include "vorel/VoTM.h"

VoSurfaceCV::VoSurfaceCV(Spline_surface* surface) : m_parent(surface) {}
VoSurfaceCV::~VoSurfaceCV() = default;

VoObjectType VoSurfaceCV::type() const {
    return kSurfaceCVType;
}
VoObject* VoSurfaceCV::copyWrapper() const {
    return VoFriend::constructSurfaceCV(recordOf<zq_snode>(this), m_parent);
}
VoSurface* VoSurfaceCV::surface() const {
    return recordOf<zq_snode>(this) ? VoFriend::constructSurface(m_parent) : nullptr;
}
bool VoSurfaceCV::extractType(int& kind, void*& record, void*& parent) const {
    auto* vertex = recordOf<zq_snode>(this);
    if (!vertex) return false;
    kind = ST_SURFACE_CV;
    record = vertex;
    parent = m_parent->node;
    return true;
}

// ---- The others

namespace {

/// Null when the surface has lost it meanwhile.
zq_snode* vertexOf(const VoSurfaceCV* wrapper) {
    auto* vertex = recordOf<zq_snode>(wrapper);
    int i, j;
    return zq_cv_place(vertex, i, j) ? vertex : nullptr;
}

struct Place {
    int i = -1, j = -1;
};
Place placeOf(const VoSurfaceCV* wrapper) {
    Place place;
    zq_cv_place(recordOf<zq_snode>(wrapper), place.i, place.j);
    return place;
}

}  // namespace

int VoSurfaceCV::uIndex() const {
    return placeOf(this).i;
}
int VoSurfaceCV::vIndex() const {
    return placeOf(this).j;
}

/// Null beyond the ends.
zq_snode* VoSurfaceCV::neighbour(int alongU, int alongV) const {
    const auto* vertex = vertexOf(this);
    if (!vertex) return nullptr;
    zq_surface* surface = vertex->surface;
    const Place place = placeOf(this);
    const int i = place.i + alongU, j = place.j + alongV;
    const bool isThere = i >= 0 && j >= 0 && i < api::CVsOf(surface, false) && j < api::CVsOf(surface, true);
    return isThere ? zq_cv_node(surface, i, j) : nullptr;
}

VoStatusCode VoSurfaceCV::step(int alongU, int alongV) {
    if (!isValid()) return kInvalidWrapper;
    zq_snode* other = neighbour(alongU, alongV);
    return other && setData(other) ? kSuccess : kFailure;
}

// clang-format off
VoSurfaceCV* VoSurfaceCV::nextInU() const { return VoFriend::constructSurfaceCV(neighbour(1, 0), m_parent); }
VoSurfaceCV* VoSurfaceCV::nextInV() const { return VoFriend::constructSurfaceCV(neighbour(0, 1), m_parent); }
VoSurfaceCV* VoSurfaceCV::prevInU() const { return VoFriend::constructSurfaceCV(neighbour(-1, 0), m_parent); }
VoSurfaceCV* VoSurfaceCV::prevInV() const { return VoFriend::constructSurfaceCV(neighbour(0, -1), m_parent); }
VoStatusCode VoSurfaceCV::nextInUD() { return step(1, 0); }
VoStatusCode VoSurfaceCV::nextInVD() { return step(0, 1); }
VoStatusCode VoSurfaceCV::prevInUD() { return step(-1, 0); }
VoStatusCode VoSurfaceCV::prevInVD() { return step(0, -1); }
// clang-format on

VoStatusCode VoSurfaceCV::walk(VoIterator* iterator, int& result, int alongU, int alongV) const {
    if (!isValid()) return kInvalidWrapper;
    if (!iterator) return kInvalidArgument;
    const auto vertex = api::lend(static_cast<VoSurfaceCV*>(copyWrapper()));
    while (vertex && (result = iterator->func(vertex.get())) == 0)
        if (vertex->step(alongU, alongV) != kSuccess) break;
    return kSuccess;
}
VoStatusCode VoSurfaceCV::applyIteratorToCVsInU(VoIterator* iterator, int& result) const {
    return walk(iterator, result, 1, 0);
}
VoStatusCode VoSurfaceCV::applyIteratorToCVsInV(VoIterator* iterator, int& result) const {
    return walk(iterator, result, 0, 1);
}

// ---- Position

int VoSurfaceCV::multiplicityInU() const {
    return isValid() ? 1 : -1;
}
int VoSurfaceCV::multiplicityInV() const {
    return isValid() ? 1 : -1;
}
VoStatusCode VoSurfaceCV::setMultiplicity(int u, int v) {
    if (!isValid()) return kInvalidWrapper;
    return u == 1 && v == 1 ? kSuccess : kInvalidArgument;
}

VoStatusCode VoSurfaceCV::worldPosition(double& x, double& y, double& z, double& w) const {
    if (!isValid()) return kInvalidWrapper;
    if (!m_parent->node) return kFailure;
    return affectedPosition(api::worldMatrix(m_parent->node), x, y, z, w);
}
VoStatusCode VoSurfaceCV::affectedPosition(const VoTM& tm, double& x, double& y, double& z, double& w) const {
    const auto* vertex = vertexOf(this);
    if (!vertex) return kInvalidWrapper;
    double position[4];
    api::transformed(vertex->Pw, VoFriend::getMatrix(tm), position);
    x = position[0], y = position[1], z = position[2], w = position[3];
    return kSuccess;
}
VoStatusCode VoSurfaceCV::unaffectedPosition(double& x, double& y, double& z, double& w) const {
    auto* vertex = vertexOf(this);
    if (!vertex) return kInvalidWrapper;
    const double* kept = geometryAsks.unmovedPosition(ST_SURFACE_CV, vertex);
    const double* position = kept ? kept : vertex->Pw;
    x = position[0], y = position[1], z = position[2], w = position[3];
    return kSuccess;
}

VoStatusCode VoSurfaceCV::setUnaffectedPosition(double x, double y, double z, double w) {
    auto* vertex = vertexOf(this);
    const double position[] = {x, y, z, w};
    if (vertex && !api::isSound(position)) return kInvalidArgument;
    if (!vertex || !m_parent->node || !MO_set_unmoved_place(m_parent->node, ST_SURFACE_CV, vertex, position))
        return setWorldPosition(x, y, z, w, false);
    performUpdate(m_immediate, m_pending);
    return kSuccess;
}
VoStatusCode VoSurfaceCV::setWorldPosition(double x, double y, double z, bool includeWorld) {
    return setWorldPosition(x, y, z, 1, includeWorld);
}
VoStatusCode VoSurfaceCV::setWorldPosition(double x, double y, double z, const VoTM& tm) {
    return setWorldPosition(x, y, z, 1, tm);
}
VoStatusCode VoSurfaceCV::setWorldPosition(double x, double y, double z, double w, bool includeWorld) {
    if (!isValid()) return kInvalidWrapper;
    return setWorldPosition(x, y, z, w, api::worldMatrix(includeWorld ? m_parent->node : nullptr));
}

VoStatusCode VoSurfaceCV::setWorldPosition(double x, double y, double z, double w, const VoTM& tm) {
    const auto* vertex = vertexOf(this);
    if (!vertex) return kInvalidWrapper;
    double inverse[4][4], position[] = {x, y, z, w};
    if (!api::isSound(position)) return kInvalidArgument;
    if (!m_parent->node || !GM_matrix_invert(VoFriend::getMatrix(tm), inverse)) return kFailure;
    GM_trans_Pw(inverse, position);
    if (!api::isSound(position)) return kInvalidArgument;

    const Place place = placeOf(this);
    const auto count = [this] {
        const zq_surface* surface = DAG_ss_get_zq_surface(m_parent);
        return surface ? surface->cvs.size() : 0;
    };
    const size_t before = count();
    const qxHearthBase::RecordsStay stay;
    DAG_move_surface_cv(m_parent->node, place.i, place.j, position);
    performUpdate(m_immediate, m_pending);
    return count() == before ? kSuccess
                             : kFailure;  // a program can have given the surface other vertices first
}

// ---- A program's data

VoStatusCode VoSurfaceCV::blindData(int userType, long& size, const char*& data) const {
    return blindDataOn(ST_SURFACE_CV, recordOf<zq_snode>(this), userType, size, data);
}
VoStatusCode VoSurfaceCV::setBlindData(int userType, long size, const char* data) {
    return setBlindDataOn(ST_SURFACE_CV, recordOf<zq_snode>(this), userType, size, data);
}
VoStatusCode VoSurfaceCV::removeBlindData(int userType) {
    return removeBlindDataOn(ST_SURFACE_CV, recordOf<zq_snode>(this), userType);
}

VoStatusCode VoSurfaceCV::doUpdates(bool on) {
    if (!isValid()) return kInvalidWrapper;
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}
