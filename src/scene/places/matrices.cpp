/*
 * Works out the global matrix of a node and its inverse on demand and keeps both with the node
 * until a change makes them stale. The getters let chainEnd choose the node whose matrix counts,
 * and known() climbs from there to the nearest ancestor with a fresh matrix and fills in the way
 * back down. Changes come in through the update and mark functions, which set flags in extraFlags
 * over the whole branch. The two flags are separate, so an inverse is worked out only when someone
 * asks for it after its global matrix has changed.
 */
#include "scene/places/matrices.h"

#include "base/signals.h"

#include <vector>

#include "scene/flags.h"
#include "scene/places/construction_plane.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::AffineMatrixFlt;

namespace {

constexpr uint16_t kGlobalStale = 0x4;
constexpr uint16_t kInverseStale = 0x8;
constexpr uint16_t kIdentity = 0x10;

bool isKnown(const Dag_node* node) {
    // The flag alone doesn't tell: a node whose matrices were never made need not carry it, so the
    // pointer is tested first.
    return node->matrices && !(node->extraFlags & kGlobalStale);
}

/// Groups up to the first one that is known get their matrices too.
NodeMatrices& known(Dag_node* node) {
    // Callers have to sort out null and the world first: for an unknown one of these the climb
    // would collect nothing, and front() at the end would have no element.
    if (isKnown(node)) return *node->matrices;
    const Dag_node* world = VO_getWorld();
    std::vector<Dag_node*> unknown;
    AffineMatrix matrix;
    for (; node && node != world; node = node->parent) {
        if (isKnown(node)) {
            // Everything above this ancestor is already in its matrix. With A above B above C and
            // only A known, the list holds C and B, and the loop below fills B first, then C.
            matrix = AffineMatrix(node->matrices->global);
            break;
        }
        unknown.push_back(node);
    }
    for (auto each = unknown.rbegin(); each != unknown.rend(); ++each) {
        node = *each;
        // Points are row vectors, so the local matrix goes to the left of what the parents do. The
        // product stays in double precision from node to node, and only the stored copies are
        // rounded to float.
        matrix.preMult(MO_local_affine(node));
        if (!node->matrices) node->matrices = std::make_unique<NodeMatrices>();
        node->matrices->global = AffineMatrixFlt(matrix);
        // The new global matrix makes a kept inverse wrong, so the two flags change together.
        node->extraFlags = static_cast<uint16_t>((node->extraFlags & ~kGlobalStale) | kInverseStale);
    }
    // The node asked for was pushed first. The variable node can't be used here, as the loop has
    // given it other values.
    return *unknown.front()->matrices;
}

/// The node whose global matrix is asked for; null where nothing moves.
Dag_node* chainEnd(Dag_node* node, bool own) {
    // Without its own transform a node has the matrix of its parent. A node directly below the
    // world gets null, and so the identity, as does one without a parent.
    if (own || !node) return node;
    return node->parent == VO_getWorld() ? nullptr : node->parent;
}

}  // namespace

AffineMatrixFlt MO_get_true_global_float_matrix(Dag_node* node, bool own) {
    Dag_node* end = chainEnd(node, own);
    // The climb stops short of the world, which therefore gets no kept matrix and no part in those
    // of the nodes below it. Its own is made anew each time.
    if (end && end == VO_getWorld()) return AffineMatrixFlt(MO_local_affine(end));
    return end ? known(end).global : AffineMatrixFlt();
}

AffineMatrixFlt MO_get_true_inverse_global_float_matrix(Dag_node* node, bool own) {
    Dag_node* end = chainEnd(node, own);
    if (!end) return {};
    if (end == VO_getWorld()) return AffineMatrixFlt(MO_local_inverse_affine(end));
    NodeMatrices& matrices = known(end);
    if (end->extraFlags & kInverseStale) {
        const auto inverse = AffineMatrix(matrices.global).inverse();
        // A matrix without an inverse, as after a scale of 0, gives this stand-by value and no
        // sign of failure. The flag is cleared all the same, so the attempt isn't repeated until
        // something changes.
        matrices.inverse = AffineMatrixFlt(inverse ? *inverse : AffineMatrix(0.0));
        end->extraFlags = static_cast<uint16_t>(end->extraFlags & ~kInverseStale);
    }
    return matrices.inverse;
}

AffineMatrixFlt MO_get_global_float_matrix(Dag_node* node, bool own) {
    const AffineMatrixFlt matrix = MO_get_true_global_float_matrix(node, own);
    const bool withPlane = node && node != VO_getWorld() && MO_cplane_is_active();
    // The plane acts after the node's global matrix, hence on the right. The inverse form below
    // has the two factors the other way round, since the inverse of M * P is the inverse of P
    // times that of M.
    return withPlane ? matrix * AffineMatrixFlt(MO_get_cplane_matrix()) : matrix;
}

AffineMatrixFlt MO_get_inverse_global_float_matrix(Dag_node* node, bool own) {
    const AffineMatrixFlt matrix = MO_get_true_inverse_global_float_matrix(node, own);
    const bool withPlane = node && node != VO_getWorld() && MO_cplane_is_active();
    return withPlane ? AffineMatrixFlt(MO_get_cplane_inverse_matrix()) * matrix : matrix;
}

void MO_update_node_float_matrices(Dag_node* node) {
    if (!node) return;
    const bool isIdentity = !node->ownTransform;
    // DAG_transform_put drops the transform of a node that gets the identity, so a missing one
    // means just that. It has to run before this function.
    node->extraFlags =
        static_cast<uint16_t>(isIdentity ? node->extraFlags | kIdentity : node->extraFlags & ~kIdentity);
    MO_mark_float_matrices_stale(node);
}

// What lies below a node whose global matrix is stale is stale as well: it was computed through that node. So the walk
// ends there, and moving a branch that nobody has drawn costs nothing.
void MO_mark_float_matrices_stale(Dag_node* node) {
    if (!node) return;
    // Sent ahead of the early return: listeners hear of each change, also where the matrices were
    // stale already.
    MO_signal_node_changed().send(node);
    if (node->extraFlags & kGlobalStale) return;
    DAG_for_each_below(node, [](Dag_node* below) { below->extraFlags |= kGlobalStale | kInverseStale; });
}

qxRTB::Signal<const Dag_node*>& MO_signal_node_changed() {
    static qxRTB::Signal<const Dag_node*> signal;
    return signal;
}
