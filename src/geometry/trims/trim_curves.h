// How a surface was trimmed, found out for one that only has its faces: imported ones, and those that programs trim.
#pragma once
#include <optional>
#include <vector>

#include "nurbs/fwd.h"

struct Dag_node;
struct MO_Curve_on_Surface;

/// Makes curves on surface of the trim edges, but for those along the surface's own sides. Undoable. Nothing happens to
/// surfaces that have curves already. Either way the faces count as the first trim stage.
void MO_cos_rebuild_from_trims(Dag_node* surface);
/// Those that nobody has drawn, nor reads.
std::vector<MO_Curve_on_Surface*> MO_cos_made_of_trim_edges(const Dag_node* surface);
/// The command that makes the surface has trimmed it anew. Of these curves, those go along which it doesn't end any more: whoever cuts it next
/// would cut along them, too.
void MO_cos_leave_trim_edges(Dag_node* surface, const std::vector<MO_Curve_on_Surface*>& madeOfFormer);

/// Makes the faces the first trim stage, with a picked point in each. Surfaces that have stages keep them. Nothing that can be
/// seen changes, so undo leaves it alone.
void MO_record_trim_selectors_from_faces(Dag_node* surface);

/// The curve that a trim edge runs along, with its parameters at the edge's start and end.
struct CurveAlongEdge {
    MO_Curve_on_Surface* curve;
    double from, to;
};
/// One that stands for a curve of the surface that this one was made from.
std::optional<CurveAlongEdge> MO_cos_follower_along(const Dag_node* surface, zq_tedge* edge);
/// That one, or any other. Trimmed surfaces without curves get theirs first.
std::optional<CurveAlongEdge> MO_cos_find_for_trim_edge(Dag_node* surface, zq_tedge* edge);
