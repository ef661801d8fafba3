// Offsets of surface nodes. The nodes themselves stay as they are.
#pragma once
#include <vector>

#include "shapes/offsets/offset_pieces.h"

struct Dag_node;

/// New nodes, linked nowhere yet, with the node's transform, looks and trims; the distance is measured in its own space. The user
/// is told how near each one is. Pieces that can't be offset are left out, and `failed` (may be null) counts them.
std::vector<Dag_node*> MS_offset_surface_node(Dag_node* node, const PiecewiseOffset& offset,
                                              int* failed = nullptr);

/// Tells the user how near the offset of a node is, or that there is none.
void MS_report_offset(const Dag_node* node, const SurfaceOffset& offset, const OffsetSurface& made);
/// How near it came to what was asked for.
void MS_report_offset(const Dag_node* node, double requested, double achieved);
