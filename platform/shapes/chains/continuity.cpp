/*
 * Measures how far two curvatures are apart, by a measure shared by the whole process, and works
 * out the derivatives that make an end run on smoothly into a target. The factors come from least
 * squares: speeds from the first derivatives, then what is added from the rest of the second ones.
 * Composing turns factors back into derivatives, and the search does both for many speeds to find
 * the one that moves the points least.
 */
#include "shapes/chains/continuity.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "base/os/system.h"
#include "base/rounding.h"
#include "shapes/curves/end_derivatives.h"

using qxLinear::Vector;

namespace {

int& measure() {
    // The environment is read on the first call; after that the value changes through the setter
    // alone.
    static int present = [] {
        std::string ratio;
        const bool isOff =
            qxOS::GetEnv("VOREL_G2_CONTINUITY_USE_RATIO", ratio) && (ratio == "false" || ratio == "0");
        return isOff ? G2_DIFFERENCE : G2_MEAN;
    }();
    return present;
}

/// Curvatures beyond this belong to corners.
double infiniteCurvature() {
    static const double value = [] {
        double set;
        qxOS::GetEnv("VOREL_G2_INFINITY_TOL", set, 1e5);
        return set;
    }();
    return value;
}

}  // namespace

int MO_get_G2_deviation_mode() {
    return measure();
}
void MO_set_G2_deviation_mode(int mode) {
    measure() = mode;
}

// Signs are dropped first. For 2 and -3 the difference is 1, over the larger one 0.33, over the
// mean 0.4.
double MO_G2_deviation(double curvature1, double curvature2) {
    const auto [low, high] = std::minmax({std::abs(curvature1), std::abs(curvature2)});
    if (measure() == G2_DIFFERENCE) return high - low;
    // Comes before the divisions, so that two curvatures of zero don't give 0 / 0.
    if (high - low <= qx::kNothing) return 0;
    if (measure() == G2_LARGER) return (high - low) / high;
    // The smaller one is tested, so both have to be that strong; a corner against a smooth end
    // still differs.
    if (low > infiniteCurvature()) return 0;
    return 2 * (high - low) / (high + low);
}

double MO_G2_deviation_across(const MO_JointBend& a, const MO_JointBend& b) {
    // Signs count here, unlike for curves: 0.1 against -0.1 is 0.2 apart. Where both surfaces bend
    // by 10 at the strongest, that is a share of 0.02.
    const double apart = std::abs(a.across - b.across);
    if (measure() == G2_DIFFERENCE) return apart;
    if (apart <= qx::kNothing) return 0;
    // Taking in the amount across keeps the divisor from falling below it, even if `strongest` was
    // left at 0. So the share over the mean can't exceed 2.
    const auto [low, high] =
        std::minmax({std::max(a.strongest, std::abs(a.across)), std::max(b.strongest, std::abs(b.across))});
    if (measure() == G2_LARGER) return apart / high;
    return low > infiniteCurvature() ? 0 : 2 * apart / (high + low);
}

bool MO_G2_within(double curvature1, double curvature2, double tolerance, double* deviation,
                  std::optional<double> limit) {
    const double found = MO_G2_deviation(curvature1, curvature2);
    if (deviation) *deviation = found;
    return found <= tolerance || (limit && found > *limit);
}

// What the end of a curve has to become

namespace {

struct Pair {
    double a = 0, b = 0;
};

/// a A + b B as near as possible to a vector. Where the directions agree, all is A's.
Pair leastSquares(const Vector& wanted, const Vector& A, const Vector* B) {
    const double AA = A.length2(), aw = dot(A, wanted);
    if (!B || !(B->length2() > 0)) return {AA > 0 ? aw / AA : 0, 0};
    const double BB = B->length2(), AB = dot(A, *B), bw = dot(*B, wanted);
    const double determinant = AA * BB - AB * AB;
    // The determinant is AA * BB times the squared sine of the angle between them, so this sets in
    // at a sine of about 1e-6, before the division blows up.
    if (!(determinant > 1e-12 * AA * BB)) return {AA > 0 ? aw / AA : 0, AA > 0 ? 0 : bw / BB};
    return {(aw * BB - bw * AB) / determinant, (bw * AA - aw * AB) / determinant};
}

// The chain rule for moving with speed alpha along and beta across, without the terms from a
// changing speed: gamma and kappa supply those.
Vector secondWithout(const MO_ContinuityTarget& target, const MO_ContinuityFactors& f) {
    Vector second = f.alpha * f.alpha * target.along.second;
    if (target.across)
        second =
            second + 2 * f.alpha * f.beta * target.across->mixed + f.beta * f.beta * target.across->second;
    return second;
}

}  // namespace

MO_EndDerivatives MO_continuity_compose(const MO_ContinuityTarget& target, const MO_ContinuityFactors& f) {
    // Without a speed along the target there is nothing to scale, and its own derivatives are the
    // answer.
    if (std::abs(f.alpha) < qx::kNoise) return target.along;
    MO_EndDerivatives end{f.alpha * target.along.first,
                          secondWithout(target, f) + f.gamma * target.along.first};
    if (target.across) {
        end.first = end.first + f.beta * target.across->first;
        end.second = end.second + f.kappa * target.across->first;
    }
    return end;
}

MO_ContinuityFactors MO_continuity_target_derivs(const MO_EndDerivatives& present,
                                                 const MO_ContinuityTarget& target, int order) {
    const Vector* across = target.across ? &target.across->first : nullptr;
    MO_ContinuityFactors f;
    const Pair speeds = leastSquares(present.first, target.along.first, across);
    f.alpha = speeds.a, f.beta = speeds.b;
    if (order < 2 || std::abs(f.alpha) < qx::kNoise) return f;
    // The speeds are settled, so their share of the second derivative is fixed and just the
    // remainder is fitted. With a target of (1, 0, 0) and (0, 1, 0) and an end of (2, 0, 0) and
    // (3, 1, 0), alpha is 2, the remainder (3, -3, 0) and gamma 3.
    const Pair added = leastSquares(present.second - secondWithout(target, f), target.along.first, across);
    f.gamma = added.a, f.kappa = added.b;
    return f;
}

MO_ContinuityFactors MO_continuity_target_search(const SplineEnd& end, const double* P0, const double* P1,
                                                 const double* P2, const MO_ContinuityTarget& target) {
    double first[3] = {};
    MO_end_deriv1(end, P0, P1, first);
    // Rational points carry their weight behind the coordinates, so up to four numbers are copied,
    // and `place` divides by it to compare true distances.
    const int stride = end.dim + (end.rational ? 1 : 0);
    const auto place = [&](const double* P) {
        Vector result;
        for (int c = 0; c < end.dim; ++c) result[c] = P[c] / (end.rational ? P[end.dim] : 1);
        return result;
    };

    struct Candidate {
        MO_ContinuityFactors factors;
        double moved = HUGE_VAL;
    };
    const auto at = [&](double speed) {
        // The end as it would be with this speed and its third point where it is.
        double moved1[4], moved2[4], second[3] = {};
        std::copy_n(P1, stride, moved1), std::copy_n(P2, stride, moved2);
        const Vector wanted = speed * target.along.first;
        MO_cv1_from_deriv1(end, P0, wanted.data(), moved1);
        // Uses the second point already moved: the second derivative depends on it, and the fit
        // should start from what the new speed does to the end.
        MO_end_deriv2(end, P0, moved1, P2, second);
        Candidate candidate{MO_continuity_target_derivs({wanted, Vector(second)}, target, 2)};
        const MO_EndDerivatives made = MO_continuity_compose(target, candidate.factors);
        MO_cv2_from_deriv2(end, P0, made.first.data(), made.second.data(), moved1, moved2);
        candidate.moved = (place(moved1) - place(P1)).length() + (place(moved2) - place(P2)).length();
        return candidate;
    };

    // From standing still to twice the present speed, ever closer round the best.
    constexpr int kSteps = 10;
    constexpr double kNear = 1e-7;
    const double present = leastSquares(Vector(first), target.along.first, nullptr).a;
    double low = 0, high = 2 * present;
    Candidate best;
    // Each round leaves a fifth of the range, so 11 rounds bring it from twice the speed to below
    // 1e-7 of it. A present speed of 0 skips the loop and leaves all factors 0. A negative one
    // works too, with negative steps.
    while (std::abs(high - low) > kNear * std::abs(present)) {
        const double step = (high - low) / kSteps;
        for (int i = 0; i <= kSteps; ++i) {
            const Candidate candidate = at(low + i * step);
            // Speeds of almost nothing are left out, since composing answers them with the
            // unscaled target.
            if (std::abs(candidate.factors.alpha) > qx::kNoise && candidate.moved < best.moved)
                best = candidate;
        }
        low = best.factors.alpha - step, high = best.factors.alpha + step;
    }
    return best.factors;
}
