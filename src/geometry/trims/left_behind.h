// Trims along curves whose commands find nowhere to draw them any more.
#pragma once
#include <span>
#include <vector>

#include "geometry/trims/trim_records.h"

/// Takes out those of which other pieces are still there, or have gone on to another plate: the window is cut out along these. One that lies
/// beside the surface with all its pieces keeps its last cut.
void MO_leave_out_left_behind(const Dag_node* surface, std::span<const trim_selector> picks,
                              std::vector<MO_Curve_on_Surface*>& curves);
