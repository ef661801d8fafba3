// How much room the geometry of a node takes, in its own space and in a view.
//
// A view's matrix takes points to where x, y and z from -w to w are seen.
#pragma once
#include <optional>
#include <span>

#include "base/linear/fwd.h"
#include "scene/places/bounding_boxes.h"

/// Around the curve, surface, faces or shell that a node shows; with `trimmed`, around what trims leave of it. Nothing for other
/// nodes.
std::optional<MO_Box> MO_node_kernel_box(const Dag_node* node, bool trimmed = false);
/// Whoever changes geometry by hand drops the boxes that it keeps.
void MO_clear_node_kernel_boxes(const Dag_node* node);

/// A bit for each side of the view that all of the box lies beyond.
unsigned MO_sides_beyond(const qxLinear::ProjMatrix& toView, const MO_Box& box);
/// True for what surely isn't seen. A node without a box may be.
bool MO_box_outside_view(const qxLinear::ProjMatrix& toView, const Dag_node* node);

/// Around what lies before the eye, seen from -1 to 1. Nothing for a box behind it.
std::optional<MO_Box> MO_project_box(const qxLinear::ProjMatrix& toView, const MO_Box& box);
/// Half the largest side of what is seen of a node: of the axes that have a weight, each times that. Nothing for what isn't seen.
std::optional<double> MO_node_projected_size(const qxLinear::ProjMatrix& toView, const Dag_node* node,
                                             std::span<const double> weights);
