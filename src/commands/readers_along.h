// Who reads what a command draws on a surface, or trims along it, goes on along all of that, in however many pieces it comes by now.
#pragma once
#include <set>
#include <utility>
#include <vector>

#include "commands/drawn_parts.h"

/// Who lacks a part on purpose, of which inputs.
using Choices = std::set<std::pair<const MO_Command*, size_t>>;
Choices MO_choices_along(Dag_node* surface, const DrawnOfInputs& ofInputs, const CurveOutputs& outputs);

/// What an input makes may come in more pieces than before, and hang together otherwise. Where nothing is left of the surface, nobody
/// follows it. Without choices only new parts are followed.
void MO_go_on_along_parts(const Dag_node* surface, const DrawnOfInputs& ofInputs, const CurveOutputs& outputs,
                          const Grown& grown, const Choices* choices);
/// A side of a window that lay on the border, or beyond it, had no edge that anybody could pick. Who goes along all the rest of the window
/// goes along it, too, once it has one: these `come`. `isCut`: else the window is only drawn, and who goes along it cuts the surface
/// himself.
void MO_go_on_along_sides(Dag_node* surface, const DrawnOfInputs& ofInputs, const CurveOutputs& outputs,
                          std::vector<MO_Curve_on_Surface*> come, bool isCut);
/// What an input makes may have come apart, as where a panel's corner leaves two arcs of a round window. Who can go along several lines
/// goes along all of it, and others along the longest.
void MO_go_on_where_parted(const zq_surface& ground, const DrawnOfInputs& ofInputs,
                           const CurveOutputs& outputs, const Grown& grown);
/// Over the silhouette of a tube the source's parameters are there more than once. A picked stretch that just covers one curve is that one.
void MO_go_on_along_covered(const DrawnParts& parts, const DrawnOfInputs& ofInputs,
                            const CurveOutputs& outputs);
/// A ring in pieces may run round what it encloses the other way now. Whose inside is known tells that itself. A line that was thrown all
/// round a ball has none: in the parameters it encloses one side of that, and beyond a pole the other one.
void MO_turn_readers_of_pieces(const DrawnParts& parts, const DrawnOfInputs* ofInputs,
                               const CurveOutputs& outputs);
