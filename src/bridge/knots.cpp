#include "bridge/knots.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"

namespace qxVantor {

bool takeKnots(std::vector<double>& knots, int degree, const std::vector<double>& full, bool mayExceed) {
    if (full.size() != knots.size() + 2 || !qx::areFinite(full)) return false;
    constexpr double kSame = 1e-10;
    std::vector<double> inner(full.begin() + 1, full.end() - 1);
    int run = 1;
    for (size_t i = 1; i < inner.size(); ++i) {
        const double step = inner[i] - inner[i - 1];
        if (step <= -kSame) return false;
        run = step < kSame ? run + 1 : 1;
        if (run > degree && !mayExceed) return false;
        if (run > 1) inner[i] = inner[i - 1];
    }
    if (!(inner[degree - 1] < inner[inner.size() - degree])) return false;
    knots = std::move(inner);
    return true;
}

bool dropExcess(nurbs::Polygon& p) {
    const auto drop = [&](int point, size_t knot) {
        const auto at = p.cvs.begin() + static_cast<std::ptrdiff_t>(point) * p.size;
        p.cvs.erase(at, at + p.size);
        p.knots.erase(p.knots.begin() + static_cast<std::ptrdiff_t>(knot));
        --p.spans;
    };
    while (p.knots.front() == p.knots[p.degree]) drop(0, 0);
    while (p.knots.back() == p.knots[p.knots.size() - 1 - p.degree])
        drop(p.cvCount() - 1, p.knots.size() - 1);

    constexpr double kSame = 1e-6;
    const nurbs::Polygon whole = p;
    bool isOne = true;
    for (int before = 0; const int gone : nurbs::removeExcess(p)) {
        const double* const point = whole.cv(gone + before++);
        for (int i = 0; i < p.size; ++i) isOne &= std::abs(point[i] - point[i - p.size]) <= kSame;
    }
    return isOne;
}

}  // namespace qxVantor
