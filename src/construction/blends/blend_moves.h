// Blend curves go where their nodes go, with all that is free about their points.
#pragma once

struct Dag_node;
struct MO_Blend_Curve;

/// It has been moved. Nothing happens where it shows no blend curve.
void MO_blend_follow_node(Dag_node* node);
/// An undo or redo has changed the curve: its points are looked at when that is done.
void MO_blend_note_replayed(MO_Blend_Curve* curve);
