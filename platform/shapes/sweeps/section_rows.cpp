/*
 * Builds a surface from a curve whose control points are whole rows of section control points, and
 * measures how fast such rows change. The surface takes knots and weights across from the section,
 * and its points from the rows. Derivatives come from differences of rows that a callback writes,
 * on one side of a place or inwards from an end. The functions share no state, and a callback that
 * returns false ends a measurement.
 */
#include "shapes/sweeps/section_rows.h"

#include <map>
#include <utility>

#include "nurbs/numbers/vectors.h"

#include <algorithm>
#include <vector>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/surfaces/surface_forms.h"

ZqOwned<zq_surface> surfaceOf(const zq_spline& section, const nurbs::Polygon& along, bool isClosed) {
    const int count = section.cvCount();
    const bool isWeighted = along.size > 3 * count, isRational = isWeighted || section.rational;
    ZqOwned<zq_surface> made(zq_bld_srf(3, section.degree, along.degree, section.spans, along.spans,
                                        isRational, section.form,
                                        isClosed ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN));
    if (!made) return made;
    made->u.knots = section.knots, made->v.knots = along.knots;
    for (int j = 0; j < along.cvCount(); ++j)
        for (int i = 0; i < count; ++i) {
            const double weight = section.weight(i);
            double* cv = made->cv(i, j);
            // The section gives only its weight here, not its points. A row with a weight of its
            // own must already be multiplied by it: with 0.5 from the section and 2 from the row,
            // the weight is 1, but the coordinates are only halved.
            for (int axis = 0; axis < 3; ++axis)
                cv[axis] = along.cv(j)[3 * i + axis] * (isRational ? weight : 1);
            if (isRational) cv[3] = weight * (isWeighted ? along.cv(j)[3 * count] : 1);
        }
    zq_set_formuv(made.get()), zq_set_poleuv(made.get());
    return made;
}

// Asks for no row at `t` itself. A negative step looks backwards and still gives the slope for
// growing `t`, as it divides too. For t * t at 0 with step 1: -2.5 + 16 - 13.5 = 0. After a
// failure `slopes` may be half summed.
bool slopesBeside(const std::function<bool(double, double*)>& at, double t, double step,
                  std::span<double> slopes) {
    constexpr double kShares[] = {-2.5, 4, -1.5};  // the slope at 0 of a parabola through 1, 2 and 3
    std::vector<double> row(slopes.size());
    std::ranges::fill(slopes, 0);
    for (int k = 0; k < 3; ++k) {
        if (!at(t + (k + 1) * step, row.data())) return false;
        for (size_t i = 0; i < row.size(); ++i) slopes[i] += kShares[k] / step * row[i];
    }
    return true;
}

std::optional<EndWays> waysAtEnd(const std::function<bool(double, double*)>& at, double t, double inwards,
                                 size_t size) {
    // Derivatives at 0 of the polynomial through five rows.
    constexpr double kSlope[] = {-25 / 12., 4, -3, 4 / 3., -1 / 4.},
                     kBend[] = {35 / 12., -26 / 3., 19 / 2., -14 / 3., 11 / 12.};
    // Whole numbers as keys let doubled steps find their rows again: after 0 to 4, a step of 2
    // needs only 6 and 8 anew.
    std::map<int, std::vector<double>> rows;  // by how many of the shortest steps they lie inwards
    const double shortest = 1e-4 * inwards;
    const auto waysOver = [&](int each) -> std::optional<EndWays> {
        const double step = each * shortest;
        EndWays ways{std::vector<double>(size), std::vector<double>(size)};
        for (int k = 0; k < 5; ++k) {
            const auto [found, isNew] = rows.try_emplace(k * each, size);
            std::vector<double>& row = found->second;
            if (isNew && !at(t + k * step, row.data())) return std::nullopt;
            for (size_t i = 0; i < size; ++i)
                ways.slopes[i] += kSlope[k] / step * row[i],
                    ways.bends[i] += kBend[k] / (step * step) * row[i];
        }
        return ways;
    };
    // Short steps show how rows are rounded, and long ones how the bend changes: those count that agree best with steps twice as long.
    constexpr int kLongest = 64;
    // The bends may differ by less than this share of slope and bend together: with lengths 3 and
    // 1, by less than 0.08.
    constexpr double kUneven = 0.02;
    std::optional<EndWays> best, ways = waysOver(1);
    double least = kUneven;
    const int count = static_cast<int>(size);
    for (int each = 2; ways && each <= kLongest; each *= 2) {
        std::optional<EndWays> wider = waysOver(each);
        if (!wider) break;
        const double uneven = zq_v_dist(ways->bends.data(), wider->bends.data(), count) /
                              (zq_v_len(ways->slopes.data(), count) + zq_v_len(ways->bends.data(), count));
        // The shorter step of the pair is kept, so 32 is the longest that can win.
        if (uneven < least) least = uneven, best = std::move(ways);
        ways = std::move(wider);
    }
    return best;
}
