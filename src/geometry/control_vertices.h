// Where single control vertices are, whatever they belong to: kind 69 is a curve's control node, 70 a surface's, 91 a mesh
// vertex. Of other kinds nothing is read or written.
//
// Positions are as the kernel keeps them: x, y and z multiplied by the weight, which comes last; a mesh vertex has the weight
// 1. The points that a periodic curve or surface repeats move together.
//
// Nothing here is recorded for undo or announced: clusters and animation place thousands of vertices, and tell of the whole.
// `MO_move_cv_world` and `DAG_move_surface_cv` do both.
#pragma once

struct Dag_node;

/// False, and nothing is written, without such a vertex. Here and below.
bool MO_get_cv_hpos(void* item, int kind, double position[4]);
bool MO_get_cv_pos(void* item, int kind, double position[3]);  ///< the same without the weight
void MO_setPW(void* item, int kind, const double position[4]);
void MO_setPos(void* item, int kind, const double position[3]);  ///< the weight stays

// ---- Vertices that clusters move keep the place that they would have without. Others have but one.

bool MO_get_unclustered_hpos(void* item, int kind, double position[4]);
void MO_setUnclusteredPW(void* item, int kind, const double position[4]);
/// Takes the vertex there.
void MO_passPWs(void* item, int kind);
/// Exchanges the two.
void MO_swapPWs(void* item, int kind);

// ---- A place for a while

/// Takes the vertex through a matrix and remembers where it was. May be done several times over.
bool MO_cv_push_transformed(void* item, int kind, const double matrix[4][4]);
/// Back to where it was before the last time. False when there was none.
bool MO_cv_pop_saved(void* item, int kind);

/// Of the nodes that stand for one point, the one that counts. Null for other kinds.
void* MO_cv_canonical_item(int kind, void* item, const Dag_node* node);
