// A surface whose closed directions go round without end: a way over a seam runs on in its parameters.
#pragma once
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/uv_domain.h"

namespace nurbs {

class Unrolled : public UvDomain {
 public:
    explicit Unrolled(const zq_surface& surface) : UvDomain(surface), m_view(surface) {}

    bool at(const double* uv, int order, double* out) const;
    /// How long the way between two places is, by that through the middle of their parameters: where the surface folds back onto
    /// itself, places on two sheets may touch in space. Infinite for no numbers.
    double wayBetween(const double* from, const double* to) const;

 private:
    SurfaceView m_view;
};

}  // namespace nurbs
