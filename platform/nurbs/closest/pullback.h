// Curves between space and the parameter plane of a surface.
#pragma once
#include "nurbs/fwd.h"

/// What many searches for nearest places may cost together. Where all are as near to the last digits, each of them looks at thousands of
/// patches, and whoever follows its answers gets nowhere.
struct SearchEffort {
    long most, spent = 0;  ///< in patches

    void add(int patches) { spent += 4 + patches; }
    bool isSpent() const { return spent > most; }
};

/// The curve in the parameter plane that runs under a space curve: at each parameter its point on the surface lies within
/// the tolerance of the surface's point closest to the space curve's. On a closed or periodic surface it runs on across
/// the seam without a jump, outside the domain where it must.
///
/// The ends at t0 and t1 can be told: their (u, v), which also says from which side a seam or a pole is met, and the
/// direction there. Null leaves them to be found. At most `spans` spans are made, 0 for no limit.
/// 0 and a new spline of dimension 2, or -1 and nothing: null or damaged input, or too few spans.
/// `reached` then tells up to where there is one, nearly. It also ends in vain once the effort is spent, where there is a limit to that.
int rma_pullback(const zq_surface* surface, const zq_spline* spline, double t0, const double* uv0,
                 const double* direction0, double t1, const double* uv1, const double* direction1,
                 double tolerance, int spans, zq_spline** result, double* reached = nullptr,
                 SearchEffort* effort = nullptr);

/// The curve in space that a parameter-plane curve stands for, within the tolerance at each parameter. 0, or -1 and
/// nothing.
int rma_pushforward(const zq_surface* surface, const zq_spline* uvSpline, double tolerance,
                    zq_spline** result);
