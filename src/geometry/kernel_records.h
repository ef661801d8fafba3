// Small questions and edits that the modelling core puts to single control nodes: where one lies among its knots,
// which ones stand for the same point of a periodic curve or surface, and what happens to hangers when points change
// places.
//
// `alongV` chooses the direction of a surface: false for u, true for v.
#pragma once
#include <span>

#include "nurbs/fwd.h"

struct Dag_node;
struct Spline_surface;

/// How many neighbouring nodes share the node's knot, itself included; 0 without a knot.
int MC_node_knot_multiplicity(const zq_cnode* node);
int MS_snode_knot_multiplicity(const zq_snode* node, bool alongV);

/// How many spans lie between a node and the start of the domain, or its end; below 0 for nodes outside.
int MC_node_span_index(const zq_cnode* node, const zq_spline* spline, bool fromStart);
int MS_snode_span_index_u(const zq_snode* node, const zq_surface* surface, bool fromStart);
int MS_snode_span_index_v(const zq_snode* node, const zq_surface* surface, bool fromStart);

/// The node's geometry record that a control node belongs to; the last one when it belongs to none.
Spline_surface* DAG_find_ss_of_cnode(const zq_cnode* cv, const Dag_node* node);
Spline_surface* DAG_find_ss_of_snode(const zq_snode* cv, const Dag_node* node);

/// A periodic spline begins and ends with the same `degree` points. The other node of such a point; null where there is
/// none. Knot-only nodes have one too.
zq_cnode* MC_periodic_mirror_node(zq_cnode* node, zq_spline* spline);
zq_snode* MS_periodic_mirror_node(zq_snode* node, zq_surface* surface, int direction);
zq_cnode* MC_periodic_wrapped_cv(zq_cnode* node, zq_spline* spline);
/// On a surface there may be up to three others: along u, along v and across both. Null for those that aren't there.
struct MS_WrappedCVs {
    zq_snode* u = nullptr;
    zq_snode* v = nullptr;
    zq_snode* both = nullptr;
};
MS_WrappedCVs MS_periodic_wrapped_cvs(zq_snode* node, zq_surface* surface);

/// Of the nodes that stand for one point, the one that counts: the first. On a face's closed boundary the last point is
/// the first one too.
zq_cnode* MC_periodic_canonical_cv(zq_cnode* cv, const Dag_node* node);
zq_snode* MS_periodic_canonical_cv(zq_snode* cv, const Dag_node* node);

/// After a reversal, what hangs on each control point goes with it. What the curve or surface was built as stays on the
/// first one. False when there is nothing to exchange.
bool MC_reverse_swap_cv_hangers(zq_spline* spline);
bool MS_reverse_swap_cv_hangers(int direction, zq_surface* surface);

void MC_set_first_cv(zq_spline* spline, const double* position, double weight);
/// Knots before the domain: from the start backwards in even steps, but not below 0.
void MC_set_start_knots(zq_spline* spline, double start, double step);

/// Moves curves by whole periods along one coordinate, so that their middles lie in the period that begins at the
/// origin.
void MO_shift_curves_into_period(std::span<zq_curve* const> curves, int coordinate, double origin,
                                 double period);
