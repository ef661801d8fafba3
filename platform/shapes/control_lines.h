// Control points for programs that read directions off them: in line where a surface is smooth, and apart where it ends. `allowed` is how
// far a point may move, and with it the surface.
#pragma once
#include "nurbs/fwd.h"

/// Where a knot is as often there as the degree, each point on it comes onto the line between its neighbours, and all divide these lines
/// alike if they nearly do. A knot where one of them would move too far keeps all: flat sheets have corners there.
void MS_straighten_at_knots(zq_surface& surface, double allowed);
/// Points that lie together with the first or the last one of a row are drawn apart, by a hair.
void MS_part_end_points(zq_surface& surface, double allowed);
