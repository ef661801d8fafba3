// Blend curves go where their nodes go, with all that is free about their points. Where nothing is, they go with what these lie on.
#pragma once
#include <utility>
#include <vector>

#include "construction/blends/blend_curves.h"
#include "geometry/edits/uv_remap.h"

class DagNodeInstance;
struct Dag_node;
struct zq_spline;

/// It has been moved. Nothing happens where it shows no blend curve.
void MO_blend_follow_node(Dag_node* node);
/// What the curve goes by, as results of commands do by their first input. Not valid where its user can move it by itself.
DagNodeInstance MO_blend_leader(const MO_Blend_Curve* curve);
/// From now on, this is how the curve lies to what its points lie on.
void MO_blend_note_place(const MO_Blend_Curve& curve);
/// It is going to have this shape, in its node's space. True where that was turned or mirrored with what its points lie on: it is as if the
/// node had been.
bool MO_blend_go_along(const MO_Blend_Curve& curve, zq_spline& made);
/// An undo or redo has changed the curve: its points are looked at when that is done.
void MO_blend_note_replayed(MO_Blend_Curve* curve);

/// Those that have points on the node.
std::vector<MO_Blend_Curve*> MO_blend_curves_on(const Dag_node* node);
/// These may go by directions of the node's shape. When that is turned round, they go on as they did: ask before, and give the directions
/// back afterwards.
using BlendDirections = std::vector<std::pair<qx::Reference<MO_Blend_Curve_Pt>, qxLinear::Vector>>;
BlendDirections MO_blend_directions_on(const Dag_node* node);
void MO_blend_keep_directions(const BlendDirections& directions, UvChange change);
