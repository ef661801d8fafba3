// One surface through a row of curves.
#pragma once
#include <span>

#include "nurbs/build.h"

struct SkinOptions {
    bool isLinear = false;  ///< straight from section to section
    bool isClosed = false;  ///< and back to the first one; takes three
    bool isEven = false;    ///< spaced by number, not by distance
    bool matchesFirst =
        false;  ///< the others are rebuilt with the first one's degree and knots, which come near them
    bool followsLength = false;  ///< lines across join places at the same share of every section's length
    double tolerance =
        0;  ///< how far inner sections may lie beside the surface, for fewer spans; 0: not at all
    int32_t subdivisions = 1;  ///< equal parts of every span between sections
};

/// It never leaves its place but for rounding: the surface has a pole there.
bool MO_is_point(const zq_spline& section);

/// Each span between sections in equal parts.
void MO_subdivide_skin(zq_surface& skin, int parts);

/// u runs along the sections, v from the first to the last, from 0 to 1. They may differ in degree, knots and weights: what they
/// have to share is made for the surface, and their shapes stay. Arcs of different angles are only met within a tenth of the fit tolerance:
/// between exact ones the surface would have edges. Null for fewer than two, and for sections that all lie in one
/// place or on one line.
ZqOwned<zq_surface> MO_skin_surface(std::span<const zq_spline* const> sections, const SkinOptions& options);

struct CalmSkin {
    ZqOwned<zq_surface> surface;
    bool turnsOver = false;  ///< somewhere, as where sections cross
};
/// Places with the same parameters may lie far apart in sections that are unlike and near to each other, and cubics through them swing beyond
/// the next section. Where the surface would turn over for that, sections go together by their lengths and are spaced evenly.
CalmSkin MO_calm_skin(std::span<const zq_spline* const> sections, const SkinOptions& options);
