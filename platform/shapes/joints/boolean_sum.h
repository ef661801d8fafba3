// Surfaces rebuilt from what others have along their edges.
#pragma once
#include "nurbs/fwd.h"
#include "shapes/joints/hermite_surfaces.h"

/// Make degree, domain and knots of one direction equal; both keep their shape, and a takes b's domain. 0, or -1 for
/// surfaces that can't be used.
int MS_make_compatible_U(zq_surface* a, zq_surface* b);
int MS_make_compatible_V(zq_surface* a, zq_surface* b);

/// a A + b B for compatible surfaces, weights included; B may be null. Null where they don't fit.
zq_surface* MS_sum(double a, const zq_surface* A, double b, const zq_surface* B);
/// The sum of up to three compatible surfaces, by default with the weights 1, 1 and -1. The first two are left out unless
/// their weight is positive.
zq_surface* MS_weighted_sum3(const zq_surface* s1, const zq_surface* s2, const zq_surface* s3,
                             const double* weights = nullptr);

/// Where the parts of a boolean sum go, if wanted. A surface that a place holds already is freed.
struct BooleanSumParts {
    zq_surface** loftU = nullptr;
    zq_surface** loftV = nullptr;
    zq_surface** corners = nullptr;
};
/// The surface that has position and first derivatives of another one along all four edges, and nothing else of it.
/// `factors` scale the derivatives across the edges v start, u start, v end, u end. Null for an unusable surface.
zq_surface* MS_boolean_sum_cubic(const zq_surface* surface, const double* factors = nullptr,
                                 const double* weights = nullptr, const BooleanSumParts& parts = {});
/// The same with second derivatives.
zq_surface* MS_boolean_sum_quintic(const zq_surface* surface, const double* weights = nullptr,
                                   const BooleanSumParts& parts = {});
/// The surface with these places and first and second derivatives along its edges, in the order of
/// `MS_boundary_hermite_curves_quintic`, from 0 to 1: along those of constant u, and those of constant v. In the corners both have to
/// agree.
zq_surface* MS_boolean_sum_from_rows(SplineSet edgesU, SplineSet edgesV);
/// The surface between four curves that meet in its corners: those at the start and the end of u run along v, the others along
/// u. It goes from one side to the other as the blend functions do, from 0 to 1. Curves with weights need the same ones
/// where they meet.
zq_surface* MS_boolean_sum_from_curves(const zq_spline* startU, const zq_spline* endU,
                                       const zq_spline* startV, const zq_spline* endV,
                                       const zq_spline* blendU, const zq_spline* blendV,
                                       const double* weights = nullptr, const BooleanSumParts& parts = {});
