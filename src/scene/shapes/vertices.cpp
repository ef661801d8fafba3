/*
 * Links control vertices and mesh vertices to the scene: it finds the node that owns one, moves
 * one to a place in the world, and shifts a node's whole geometry for a while. Owners come from a
 * map of shapes to nodes that is checked at each question and filled again from the whole scene
 * when it fails. Moves of control vertices are converted to the node's own space and handed to the
 * undoable functions for single vertices, while mesh vertices are written in place. Temporary
 * shifts save the coordinates first and write them back when the guard object dies.
 */
#include "scene/shapes/vertices.h"

#include <algorithm>
#include <array>
#include <unordered_map>
#include <utility>
#include <vector>

#include "events/events.h"
#include "geometry/transforms.h"
#include "meshes/polyset.h"
#include "nurbs/build.h"
#include "nurbs/transform.h"
#include "scene/described/curve_attributes.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/geometry_change.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/vertex_moves.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;

// ---- Owners

namespace {

/// Calls `visit` with each object of a node that vertices belong to.
template <class Visit>
void forEachShape(const Dag_node* node, Visit visit) {
    for (const Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next) visit(ss->geometry);
    if (const PS_Polyset* polyset = DAG_get_polyset(node)) visit(polyset);
}

/// What the nodes held when somebody last looked. Nothing tells of changes, so each answer is checked.
struct {
    // Keys are the addresses of splines, surfaces and polysets, not of single vertices, so all
    // vertices of a shape share one entry.
    std::unordered_map<const void*, Dag_node*> of;
    // The count of freed nodes at the time the map was filled. When it differs, a node in the map
    // may be gone, and no pointer in it may be followed.
    uint64_t freedCount = 0;
    int stayCount = 0;
    bool areAllKnown = false;  ///< for as long as they stay
} owners;

// The kind has to be checked beforehand, since whatever isn't a curve's or a surface's vertex is
// taken for a mesh vertex here.
const void* shapeOf(int kind, const void* item) {
    if (kind == ITEM_CURVE_CV) return static_cast<const zq_cnode*>(item)->spline;
    if (kind == ITEM_SURFACE_CV) return static_cast<const zq_snode*>(item)->surface;
    return polygonAsks.polysetOfVertex(item);
}

Dag_node* knownOwner(const void* shape) {
    // This test stands before the lookup because even asking whether a node is deleted would read
    // freed memory if the node were gone.
    if (owners.freedCount != DAG_get_freed_count()) return nullptr;
    const auto found = owners.of.find(shape);
    if (found == owners.of.end() || DAG_is_deleted(found->second)) return nullptr;
    // A living node may have got other geometry since it was noted, so the entry counts only if
    // the shape is still found there.
    bool isThere = false;
    forEachShape(found->second, [&](const void* each) { isThere |= each == shape; });
    return isThere ? DAG_get_first_instance(found->second) : nullptr;
}

}  // namespace

void MO_cache_node_owners(Dag_node* node) {
    // Old entries are thrown away before the new count is stored. Otherwise the count would vouch
    // for nodes that were noted before something was freed.
    if (const uint64_t count = DAG_get_freed_count(); owners.freedCount != count) {
        owners.of.clear();
        owners.freedCount = count;
    }
    DAG_for_each_below(node, [](Dag_node* below) {
        forEachShape(below, [below](const void* shape) { owners.of[shape] = below; });
    });
}

MO_OwnersStay::MO_OwnersStay() {
    ++owners.stayCount;
}
MO_OwnersStay::~MO_OwnersStay() {
    // Guards may be nested; what is known about missing owners holds until the last of them goes.
    if (--owners.stayCount == 0) owners.areAllKnown = false;
}

Dag_node* MO_get_item_dag_node(int kind, const void* item, int* status) {
    const auto answer = [status](MO_OwnerStatus how, Dag_node* node = nullptr) {
        if (status) *status = how;
        return node;
    };
    if (!item) return answer(MO_OWNER_NO_ITEM);
    if (kind != ITEM_CURVE_CV && kind != ITEM_SURFACE_CV && kind != ITEM_MESH_VERTEX)
        return answer(MO_OWNER_OTHER_KIND);

    const void* shape = shapeOf(kind, item);
    Dag_node* owner = knownOwner(shape);
    // A miss leads to one walk through the whole scene and a second lookup. If 100 vertices
    // without an owner are asked for under a guard, the first question walks and the other 99 are
    // answered from the map; without a guard each of them walks.
    if (!owner && !owners.areAllKnown) {
        owners.areAllKnown = owners.stayCount > 0;
        owners.of.clear();
        for (Dag_node* top = VO_getWorld(); top; top = top->next) MO_cache_node_owners(top);
        owner = knownOwner(shape);
    }
    return owner ? answer(MO_OWNER_FOUND, owner) : answer(MO_OWNER_NONE);
}

// ---- Points

void MO_points_to_world(const Dag_node* node, std::span<qxLinear::Point> points) {
    const AffineMatrix matrix = MO_true_global_affine(node, true);
    for (qxLinear::Point& point : points) point = point * matrix;
}

void MO_points_to_local(const Dag_node* node, std::span<qxLinear::Point> points) {
    const AffineMatrix matrix = MO_true_inverse_global_affine(node, true);
    for (qxLinear::Point& point : points) point = point * matrix;
}

namespace {

// Null when the node has no record with this shape, which is how the callers notice a vertex that
// belongs to another node.
Spline_surface* recordOf(const Dag_node* node, const zq_ob* shape) {
    Spline_surface* ss = DAG_get_spline_surface(node);
    while (ss && ss->geometry != shape) ss = ss->next;
    return ss;
}

bool moveCurveCv(const zq_cnode* cv, const Dag_node* node, const qxLinear::HPoint& place) {
    Spline_surface* const ss = recordOf(node, cv->spline);
    const int index = ss ? zq_cv_index(cv) : -1;
    if (index < 0) return false;
    DAG_move_curve_cv(ss, index, place.data());
    return true;
}

bool moveSurfaceCv(const zq_snode* cv, Dag_node* node, const qxLinear::HPoint& place) {
    int atU = 0, atV = 0;
    // The place of the vertex is filled in by the second test, so `atU` and `atV` mean something
    // only once both have passed.
    if (!recordOf(node, cv->surface) || !zq_cv_place(cv, atU, atV)) return false;
    DAG_move_surface_cv(node, atU, atV, place.data());
    return true;
}

bool moveMeshVertex(const PS_Vertex* vertex, Dag_node* node, const qxLinear::HPoint& place) {
    PS_Polyset* const polyset = DAG_get_polyset(node);
    if (!polyset || vertex->polyset != polyset) return false;
    // The position has three numbers, so the weight is left out. It is written straight into the
    // polyset, without a command, and the message has to follow the write.
    std::copy_n(place.data(), 3, polyset->getVertexPtr(vertex->index)->position);
    MSG_send_dag_modified_geometry(node);
    return true;
}

}  // namespace

bool MO_move_cv_world(int kind, void* item, Dag_node* node, const qxLinear::HPoint& place) {
    if (!item || !node) return false;
    // The weight goes through the matrix along with the weighted coordinates. For a node shifted
    // by 5 in x, a place (16, 0, 0, 2), which is x = 8, becomes (6, 0, 0, 2), which is x = 3.
    const qxLinear::HPoint own = place * qxLinear::ProjMatrix(MO_inverse_global_affine(node, true));
    if (kind == ITEM_CURVE_CV) return moveCurveCv(static_cast<zq_cnode*>(item), node, own);
    if (kind == ITEM_SURFACE_CV) return moveSurfaceCv(static_cast<zq_snode*>(item), node, own);
    return kind == ITEM_MESH_VERTEX && moveMeshVertex(static_cast<PS_Vertex*>(item), node, own);
}

// ---- Geometry in the world

struct MO_MovedCvs::Saved {
    // Whole coordinate arrays are kept rather than the inverse matrix, because transforming back
    // would leave rounding errors.
    std::vector<std::pair<zq_ob*, std::vector<double>>> shapes;
    PS_Polyset* polyset = nullptr;
    std::vector<std::array<double, 3>> vertices;  ///< of the polyset
};

namespace {}  // namespace

MO_MovedCvs::MO_MovedCvs(Dag_node* node, const AffineMatrix& matrix) : m_saved(std::make_unique<Saved>()) {
    double m[4][4];
    matrix.get(m);
    for (const Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next)
        if (const std::vector<double>* cvs = cvsOf(ss->geometry)) {
            // The copy must be taken before the transform. Geometry without control points is
            // passed over, and so isn't touched by the destructor either.
            m_saved->shapes.emplace_back(ss->geometry, *cvs);
            zq_transform(ss->geometry, m);
        }
    m_saved->polyset = DAG_get_polyset(node);
    // The test of the polyset is part of the loop's condition, so a node without one saves no
    // vertices.
    for (int i = 0; m_saved->polyset && i < m_saved->polyset->numVertices(); ++i) {
        double(&position)[3] = m_saved->polyset->getVertexPtr(i)->position;
        m_saved->vertices.push_back(std::to_array(position));
        std::copy_n((qxLinear::Point(position) * matrix).data(), 3, position);
    }
}

MO_MovedCvs::MO_MovedCvs(MO_MovedCvs&&) noexcept = default;

MO_MovedCvs::~MO_MovedCvs() {
    // An object that has been moved from holds nothing and must not restore, or the geometry would
    // come back too early.
    if (!m_saved) return;
    for (auto& [shape, cvs] : m_saved->shapes) {
        // The shape must still exist with at least as many numbers as were saved, so nobody may
        // free or shrink it while the guard lives.
        std::copy(cvs.begin(), cvs.end(), cvsOf(shape)->begin());  // in place: control nodes point there
        zq_boxdel(shape);
    }
    for (size_t i = 0; i < m_saved->vertices.size(); ++i)
        std::ranges::copy(m_saved->vertices[i],
                          m_saved->polyset->getVertexPtr(static_cast<int>(i))->position);
}

MO_MovedCvs MO_transform_node_cvs_to_world(Dag_node* node) {
    return MO_MovedCvs(node, MO_global_affine(node, true));
}

MO_MovedCvs MO_transform_node_cvs(Dag_node* node, const AffineMatrix& matrix) {
    // Points are multiplied from the left, so the node's own matrix acts first and the given one
    // on the result, in world space.
    return MO_MovedCvs(node, MO_global_affine(node, true) * matrix);
}

zq_spline* MO_copy_spline_transformed(const zq_spline* spline, const AffineMatrix& matrix,
                                      bool withAttributes) {
    zq_spline* copy = zq_copy(spline);
    if (!copy) return nullptr;
    // Attributes are put on the copy before it is transformed, so that the transform meets a curve
    // that already has them.
    if (withAttributes) MO_copy_spline_attributes(const_cast<zq_spline*>(spline), copy);
    double m[4][4];
    matrix.get(m);
    MO_transform_zq_spline(m, copy);
    return copy;
}

zq_spline* MO_copy_curve_transformed(const Dag_node* node, const Dag_path* path, bool withAttributes) {
    if (DAG_get_type(node) != DAG_CURVE) return nullptr;
    return MO_copy_spline_transformed(DAG_get_zq_spline(node), MO_path_global_affine(node, path, true),
                                      withAttributes);
}
