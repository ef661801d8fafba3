// Offsets of surface nodes. The nodes themselves stay as they are.
#pragma once
#include <vector>

#include "shapes/offsets/offset_surface.h"

struct Dag_node;

struct NodeOffset : SurfaceOffset {
    /// Surfaces are cut at their creases, each piece becoming a node. Those made of flat facets stay whole, unless they are to be
    /// cut too.
    bool cutCreases = true;
    bool cutFacets = false;
};

/// New nodes, linked nowhere yet, with the node's transform, looks and trims; the distance is measured in its own space. The user
/// is told how near each one is. Pieces that can't be offset are left out, and `failed` (may be null) counts them.
std::vector<Dag_node*> MS_offset_surface_node(Dag_node* node, const NodeOffset& offset,
                                              int* failed = nullptr);
