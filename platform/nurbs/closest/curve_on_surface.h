// Where on a curve in a surface's parameters a point in space belongs: the parameter nearest to the surface's place that is
// closest to the point.
//
// One place can have several parameters, on both sides of a seam and all along a pole, and the curve may run on beyond the
// domain: what comes nearest to the point in space counts.
#pragma once
#include <array>
#include <optional>

#include "nurbs/closest/closest.h"

namespace nurbs {

/// For many places. It reads the records' arrays, which have to stay as they are for as long. Queries may run side by side.
class CurveOnSurfaceSearch {
 public:
    CurveOnSurfaceSearch(const zq_surface* surface, const zq_spline* uvCurve);
    CurveOnSurfaceSearch(const zq_surface* surface, const zq_curve* uvCurve);

    /// The curve's parameter. None for unusable objects and points. The search is one on this surface.
    std::optional<double> closest(const double* point, const SurfaceSearch& places) const;
    /// The same for a place on the surface that is known.
    std::optional<double> closestTo(double u, double v) const;

 private:
    CurveOnSurfaceSearch(const zq_surface* surface, const zq_ob* curve, CurveSearch search);

    const zq_surface* m_surface;
    const zq_ob* m_curve;
    CurveSearch m_search;
    bool m_isUsable = false;
    bool m_isClosed[2] = {}, m_isPole[2][2] = {};
    std::array<double, 2> m_ends[2] = {};  ///< of the curve
};

}  // namespace nurbs

// For one point. Who has a search on the surface, kept for many questions, hands it in.
std::optional<double> MS_closest_point_measure(const zq_surface* surface, const zq_spline* uvCurve,
                                               const double* point,
                                               const nurbs::SurfaceSearch* places = nullptr);
std::optional<double> MS_closest_point_measure_crv(const zq_surface* surface, const zq_curve* uvCurve,
                                                   const double* point,
                                                   const nurbs::SurfaceSearch* places = nullptr);
