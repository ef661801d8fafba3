// Curves on a surface that close a ring end to end are one window, whoever draws them.
#pragma once
#include <vector>

#include "shapes/regions/uv_curve.h"

struct Dag_node;
struct MO_Command;
struct MO_Curve_on_Surface;
template <class T>
struct Output;

/// A command has drawn these. Where they close a ring with what others have drawn, each piece knows from then on which side is enclosed,
/// and new ones take part in the trim that ended where they begin.
void MO_close_windows(Dag_node* surface, const std::vector<Output<MO_Curve_on_Surface*>>& drawn);
/// What it is about to draw on the surface for the first time may belong to a window that is still cut out where it was: trims hide nothing
/// of it. So it is for pieces that come from the next plate, or from beyond the border. What closes alone, or is made of other curves on the
/// surface, is no such piece.
bool MO_may_complete_window(const MO_Command& drawer, const Dag_node* surface, const UvCurves& curves);
/// It finds nowhere to draw them. They stay, and so does a cut along them, unless others of their windows are still there.
void MO_let_stay_behind(const std::vector<Output<MO_Curve_on_Surface*>>& drawn);
