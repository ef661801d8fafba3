// Nodes whose curves and surfaces become polylines and flat pieces, for programs that know nothing else.
#pragma once

struct Dag_node;

/// Undoably. Surfaces are cut as finely as they are displayed. False, and no change, when there is nothing bent.
bool MO_node_to_linear_geometry(Dag_node* node);
