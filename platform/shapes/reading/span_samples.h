// Points and frames along a curve, and over a surface, with as many in each span: for who goes along with a shape while that is edited.
// When a knot has come in, only the spans beside it are sampled anew.
#pragma once
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

struct MO_meas_options {
    int inSpan = 4;
    /// All lie inside of spans, evenly. Else the first one lies at its span's first knot; at a corner, it and another one at the end of the
    /// span before keep a hundredth of their spans away, as directions there differ.
    bool isUniform = false;
    bool areUnit = false;  ///< directions have length 1, and not that of the derivatives
};

struct MO_meas_station {
    double t = 0;
    bool isAtEnd = false;  ///< just before a corner, or the end
};

// ---- Curves in space

struct MO_meas_crv_sample {
    MO_meas_station station;
    qxLinear::Point point;
    qxLinear::Vector tangent, second;
    qxLinear::Vector normal;   ///< of the plane that the curve bends in; 0 where it is straight
    qxLinear::Vector inPlane;  ///< across it in that plane
};
/// `normal`: one for all, such as that of the plane which the curve lies in.
MO_meas_crv_sample mo_meas_crv_sample_eval(const zq_spline& curve, MO_meas_station station, bool isUnit,
                                           const std::optional<qxLinear::Vector>& normal = std::nullopt);

/// In their order. None for a damaged curve.
std::vector<MO_meas_crv_sample> mo_meas_crv_build(
    const zq_spline& curve, const MO_meas_options& how,
    const std::optional<qxLinear::Vector>& normal = std::nullopt);
/// `knot` has come in since they were made in the same way. False, and no change, where the curve has none there.
bool mo_meas_crv_refresh_span(const zq_spline& curve, const MO_meas_options& how, double knot,
                              std::vector<MO_meas_crv_sample>& samples,
                              const std::optional<qxLinear::Vector>& normal = std::nullopt);

// ---- Surfaces

struct MO_meas_srf_sample {
    qxLinear::Point point;
    qxLinear::Vector uTangent, vTangent, normal;
};
struct MO_meas_srf_grid {
    std::vector<MO_meas_station> u, v;
    std::vector<MO_meas_srf_sample> samples;  ///< one row along v behind the other

    const MO_meas_srf_sample& at(size_t i, size_t j) const { return samples[i * v.size() + j]; }
};
MO_meas_srf_sample mo_meas_srf_sample_eval(const zq_surface& surface, double u, double v, bool isUnit);

MO_meas_srf_grid mo_meas_srf_build(const zq_surface& surface, const MO_meas_options& how);
/// The same for a knot in u, or in v.
bool mo_meas_srf_refresh_span(const zq_surface& surface, const MO_meas_options& how, bool isInU, double knot,
                              MO_meas_srf_grid& grid);
