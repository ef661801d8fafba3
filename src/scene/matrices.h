// The single-precision matrices that drawing and picking read, kept with each node until something above it or the
// node itself moves.
#pragma once
#include "base/linear/matrix.h"

struct Dag_node;

struct NodeMatrices {
    qxLinear::AffineMatrixFlt local;
    qxLinear::AffineMatrixFlt global;
    qxLinear::AffineMatrixFlt inverse;
};

/// The node's transform has changed: its matrices and those below it are out of date.
void MO_update_node_float_matrices(Dag_node* node);

/// The node has come to another place of the graph: its own matrix stands, those that lead to the world don't.
void MO_mark_float_matrices_stale(Dag_node* node);
