// Binomial coefficients, exact as far as any degree needs them.
#pragma once

namespace nurbs {

inline double binomial(int n, int k) {
    double result = 1;
    for (int i = 1; i <= k; ++i) result = result * (n - k + i) / i;  // whole after every step
    return result;
}

}  // namespace nurbs
