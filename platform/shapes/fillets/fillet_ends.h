// Fillets that end elsewhere: along the edges of their sides, or where others meet them in a corner.
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/fillets/surface_fillets.h"

/// A line across a fillet, from the first side to the second.
struct FilletEnd {
    double at[2];     ///< v at both sides
    double slope[2];  ///< how v changes with u there

    /// Straight in the fillet's parameters.
    static FilletEnd straight(const zq_surface& fillet, double atFirst, double atSecond);
};

/// The same fillet between two such lines. It leaves its sides as before, and its sections pass little by little from one line to the
/// other. Null where lines cross or run back.
ZqOwned<zq_surface> MS_fillet_between(const zq_surface& fillet, const FilletEnd& start, const FilletEnd& end,
                                      const FilletOptions& options);

/// Fillets cut back to a corner in which they meet, in the order round it: neighbours lean on one face, where their contact lines
/// cross. Each ends there as the other's line would go on, so that a patch between the ends closes whatever the radii.
struct CutFillet {
    ZqOwned<zq_surface> surface;
    bool atStart = true;  ///< the corner lies at the start of v, else at its end
    bool turned = false;  ///< u runs against the order round the corner
};
/// Empty where two neighbours have no face in common, or lines don't cross.
std::vector<CutFillet> MS_cut_at_corner(std::span<const SurfaceFillet* const> fillets,
                                        const FilletOptions& options);
