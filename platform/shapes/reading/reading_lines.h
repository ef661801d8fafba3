// The lines by which designers read a surface: contours, horizons, isoclines, and what long lamps leave on it.
//
// All come in the surface's parameters, with a piece for each line, and null where there is none. Directions may have any
// length. `depth` is how finely small lines are looked for (`nurbs/meeting/zero_lines.h`).
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"

namespace qxUtil {
class Progress;
}

/// Contours lie where the scalar product of places and the direction has a value, which is their height for one of length 1;
/// horizons where the cosine between the normal and the direction has one. Both have a third coordinate, 0. `space` (may be null)
/// receives the same lines in space.
ZqOwned<zq_curve> MS_contour_curves(const zq_surface* surface, const double* direction, double value,
                                    ZqOwned<zq_curve>* space = nullptr);
ZqOwned<zq_curve> MS_horizon_curves(const zq_surface* surface, const double* direction, double value,
                                    ZqOwned<zq_curve>* space = nullptr);

/// The surface's outline, as the eye sees it from a point.
ZqOwned<zq_curve> MS_silhouette_curves(const zq_surface* surface, const double* eye, int depth,
                                       qxUtil::Progress* progress = nullptr);

/// Straight lamps side by side. The first one leads through the point, and each next one lies further on by the spacing, at right
/// angles to both directions.
struct LightLines {
    double point[3] = {}, direction[3] = {}, across[3] = {};
    double spacing = 0;
    int count = 1;
};
/// Where the surface's normal line meets a lamp.
ZqOwned<zq_curve> MS_highlight_curves(const zq_surface* surface, const LightLines& lamps, int depth,
                                      qxUtil::Progress* progress = nullptr);
/// Both borders of the band that a lamp of this width leaves; one line for width 0.
ZqOwned<zq_curve> MS_highlight_band_curves(const zq_surface* surface, const double* point,
                                           const double* direction, double width, int depth,
                                           qxUtil::Progress* progress = nullptr);

/// Bands of equal inclination: so many in a quarter turn's cosines. With an odd number of halves they begin half a band off.
struct InclinationBands {
    bool areMany =
        true;  ///< else both borders of one band, `angle` degrees wide, at right angles to the direction
    int32_t count = 1, halves = 2;
    double angle = 0;

    /// The cosines at which they change.
    std::vector<double> cosines() const;
};
/// Where the cosine between the normal and the direction has one of the values, or one of them with the other sign.
ZqOwned<zq_curve> MS_isocline_curves(const zq_surface* surface, const double* direction,
                                     std::span<const double> values, int depth,
                                     qxUtil::Progress* progress = nullptr);
/// Where the surface is inclined to the direction by an angle, in degrees: with 0 its silhouette from there.
ZqOwned<zq_curve> MS_isocline_angle_curves(const zq_surface* surface, const double* direction, double angle,
                                           int depth, qxUtil::Progress* progress = nullptr);
