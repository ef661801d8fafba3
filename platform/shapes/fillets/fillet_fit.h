// The surface through a fillet's sections: as near as its sides ask for, with few spans.
#pragma once
#include "shapes/fillets/surface_fillets.h"
#include "shapes/sweeps/sections.h"

/// A Bezier curve whose points lie nowhere yet: what all sections of a fillet have in common.
ZqOwned<zq_spline> MS_empty_section(int degree);
/// For sections of surfaces with so many spans of equal length. Only its knots count.
ZqOwned<zq_spline> MS_even_rail(double from, double to, int spans, int degree = 5);

struct FilletFit {
    ZqOwned<zq_surface> surface;
    double deviation = 0;  ///< from the sections, at most
    double curvature = 0;  ///< from how its sides bend, where it meets that: at most, as joints count it
    bool isRough = false;  ///< it takes more spans than allowed
};
/// Along them, with as many spans as it takes, or as the options want.
FilletFit MS_fit_fillet(Sections sections, const FilletOptions& options);
