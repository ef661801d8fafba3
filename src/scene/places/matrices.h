// The single-precision matrices that drawing and picking read. They are kept with each node until something above it or the
// node itself moves, so that asking for one again costs next to nothing. A null node gives the identity.
#pragma once
#include "base/linear/matrix.h"

struct Dag_node;
namespace qxRTB {
template <class... Args>
class Signal;
}

struct NodeMatrices {
    qxLinear::AffineMatrixFlt global;   ///< from the node's own space to the scene's
    qxLinear::AffineMatrixFlt inverse;  ///< made when first asked for
};

// To the world and back; `own` includes the node's own transform. The true forms leave an active construction plane out.
qxLinear::AffineMatrixFlt MO_get_global_float_matrix(Dag_node* node, bool own);
qxLinear::AffineMatrixFlt MO_get_true_global_float_matrix(Dag_node* node, bool own);
qxLinear::AffineMatrixFlt MO_get_inverse_global_float_matrix(Dag_node* node, bool own);
qxLinear::AffineMatrixFlt MO_get_true_inverse_global_float_matrix(Dag_node* node, bool own);

/// The node's transform has changed: its matrices and those below it are out of date.
void MO_update_node_float_matrices(Dag_node* node);

/// The node has come to another place of the graph: its own matrix stands, those that lead to the world don't.
void MO_mark_float_matrices_stale(Dag_node* node);

/// Sent for a node that has got another transform, other contents or another place in the graph, whether or not programs hear of
/// it.
qxRTB::Signal<const Dag_node*>& MO_signal_node_changed();
