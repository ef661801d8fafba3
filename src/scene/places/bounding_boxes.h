// Bounding boxes of nodes, in each node's own space. A box is kept with its node as it was when last computed.
#pragma once
#include <cstdint>

struct Dag_node;

struct MO_Box {
    double min[3] = {0, 0, 0};
    double max[3] = {0, 0, 0};
    const double* corner(bool upper) const { return upper ? max : min; }
};

/// What counts besides geometry.
enum MO_BoxScope : uint32_t {
    MO_BOX_JOINTS_AND_TEXTURES = 1,
    MO_BOX_CAMERAS = 2,
    MO_BOX_HIDDEN = 4,     ///< what is invisible, by itself or by its layer
    MO_BOX_PICKABLE = 16,  ///< leaves out templates and what can't be picked
    MO_BOX_NO_TEXTURES = 128,
};

/// The node's box as it is; zeros when none was ever computed. Null for null.
MO_Box* MO_bbox_record(Dag_node* node);

/// Computes the boxes of the node and of all below it. False when there is nothing to put one around: a group then has
/// none any more, another node keeps its old one.
bool MO_bbox_compute(Dag_node* node, uint32_t scope);
/// The same with everything but cameras. Cameras and lights are refused, and so are groups that hold nothing else: the
/// user is told.
bool MO_bbox_update(Dag_node* node);
