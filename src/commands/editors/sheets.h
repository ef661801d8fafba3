// Curves and surfaces that are edited in place, both as surfaces: see `sheetOf`. In the node's own space.
#pragma once
#include "commands/new_parameters.h"
#include "nurbs/build.h"
#include "scene/places/instance.h"

/// A copy of its shape. Null where it has none.
ZqOwned<zq_surface> MO_sheet_of(const DagNodeInstance& instance);
void MO_show_sheet(const DagNodeInstance& instance, const zq_surface& sheet);
/// What was kept of one, after its curve or surface has got other parameters.
OwnShape<zq_surface> MO_sheet_after(const NewParameters& now, const OwnShape<zq_surface>& kept, bool isCurve);
