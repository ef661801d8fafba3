// What a command draws on a surface, as far as it lies there, and which of what stands goes on as which part.
#pragma once
#include <vector>

#include "commands/drawn_curves.h"

struct DrawnParts {
    std::vector<zq_spline*> curves;  ///< whoever draws them owns them
    std::vector<CosSides> sides;
    std::vector<size_t> lines;  ///< which ones are parts of one line: these have the same number

    size_t size() const { return curves.size(); }
};
/// Without faces they are drawn over all of the surface. `ofInputs` has the inputs of the parts then.
DrawnParts MO_parts_on(const Dag_node* surface, const zq_face* faces, const UvCurves& curves,
                       DrawnOfInputs* ofInputs);

/// Where inputs make several curves, or more than before.
struct Grown {
    std::vector<size_t> standing;
    std::vector<bool> isNew, isOn;  ///< of each part; the latter where something is left of the surface
};
/// What stood goes on where there is something.
Grown MO_move_onto_rest(Dag_node* surface, const DrawnParts& parts, const DrawnOfInputs* ofInputs,
                        CurveOutputs& outputs);
/// The same where nothing stands in another's place.
Grown MO_new_ones_among(const DrawnParts& parts, const Dag_node* surface, const CurveOutputs& outputs);

/// Two pieces may have run into each other, and part again: then a trim goes on along the one next to where it was picked.
void MO_keep_to_picked(const Dag_node* surface, const DrawnParts& parts, const DrawnOfInputs* ofInputs,
                       CurveOutputs& outputs);

bool MO_bounds_trim_of(const Dag_node* surface, const MO_Curve_on_Surface* curve);
/// They meet at their ends: nearly, as each is fitted by itself.
bool MO_go_on_as_each_other(const zq_surface& ground, const zq_spline& a, const zq_spline& b);
