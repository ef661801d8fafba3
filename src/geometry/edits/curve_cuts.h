// Curve nodes are cut, and what belongs to them goes with the parts. All of it can be undone.
#pragma once

struct Dag_node;

/// Cuts a curve at a parameter. The node keeps the part before it; the other one becomes a node behind it, with the same name and
/// looks. Sets, clusters and animation go on with both. Its parameters begin at 0. Null, and no change, at the ends.
Dag_node* MO_detach_curve_at(Dag_node* curve, double t);
