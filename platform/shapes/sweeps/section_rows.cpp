#include "shapes/sweeps/section_rows.h"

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
            for (int axis = 0; axis < 3; ++axis)
                cv[axis] = along.cv(j)[3 * i + axis] * (isRational ? weight : 1);
            if (isRational) cv[3] = weight * (isWeighted ? along.cv(j)[3 * count] : 1);
        }
    zq_set_formuv(made.get()), zq_set_poleuv(made.get());
    return made;
}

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
