// Trims without weights, for receivers that can't read any.
#pragma once
#include "nurbs/fwd.h"

struct Dag_node;

/// The edges of a ring of faces become curves without weights, within the tolerance for trim curves where the node shows them.
void MO_make_edges_nonrational(zq_face* faces, const Dag_node* node = nullptr);
