#include "files/iges/surfaces.h"

#include <array>

#include "files/iges/curves.h"
#include "files/iges/points.h"
#include "files/translation/power_basis.h"
#include "files/translation/rebuild.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surfaces.h"

namespace iges {

namespace {

Ref addPowers(EntityList& list, const zq_surface& surface, const Options& options, Role role) {
    constexpr size_t kPatch = 48;  // numbers, of cubics
    const DT_PowerSurface powers = DT_bsplineToPowerSurface(&surface, options.uniformPowers);
    const int countU = powers.piecesU(), countV = powers.piecesV();
    std::vector<double> coefficients;
    // Each direction has one patch more than it shows, of zeros.
    coefficients.reserve(kPatch * (countU + 1) * (countV + 1));
    for (int i = 0; i < countU; ++i) {
        for (int j = 0; j < countV; ++j)
            for (int c = 0; c < 3; ++c)
                for (int l = 0; l < 4; ++l)
                    for (int k = 0; k < 4; ++k)
                        coefficients.push_back(
                            k <= powers.degreeU && l <= powers.degreeV ? powers.at(i, j, k, l)[c] : 0);
        coefficients.resize(coefficients.size() + kPatch);
    }
    coefficients.resize(coefficients.size() + kPatch * (countV + 1));
    constexpr int kCubic = 6, kFromPieces = 1;
    return list.add(
        PowerSurface{kCubic, kFromPieces, countU, countV, powers.breaksU, powers.breaksV, coefficients},
        role);
}

}  // namespace

ZqOwned<zq_surface> preparedCopy(const zq_surface& surface, const Options& options) {
    ZqOwned<zq_surface> copy(zq_srf_copy(&surface));
    if (options.rebuild || options.parametricSplines)
        DT_rebuildSurface(copy.get(), DT_PLAIN_CUBIC, options.rebuildTolerance);
    zq_set_formuv(copy.get());  // also of what was rebuilt
    return copy;
}

Ref addSurface(EntityList& list, const zq_surface& surface, const Options& options, Role role) {
    const std::vector<double> points = pointsOf(surface);
    list.noteExtent(points);
    if (options.parametricSplines && !DT_surfaceNeedsRebuild(&surface, DT_PLAIN_CUBIC))
        return addPowers(list, surface, options, role);
    const Weights weights(surface);
    const zq_surface::Direction &u = surface.u, &v = surface.v;
    return list.add(SplineSurface{.lastU = u.cvCount() - 1,
                                  .lastV = v.cvCount() - 1,
                                  .degreeU = u.degree,
                                  .degreeV = v.degree,
                                  .closedU = u.form > ZQ_FORM_OPEN,
                                  .closedV = v.form > ZQ_FORM_OPEN,
                                  .polynomial = weights.areOne(),
                                  .periodicU = u.form == ZQ_FORM_PERIODIC,
                                  .periodicV = v.form == ZQ_FORM_PERIODIC,
                                  .knotsU = knotsOf(u.knots),
                                  .knotsV = knotsOf(v.knots),
                                  .weights = weights.all(),
                                  .points = points,
                                  .range = std::array{u.start(), u.end(), v.start(), v.end()}},
                    role);
}

void addIsoparms(EntityList& list, const zq_surface& surface, int precisionU, int precisionV,
                 const Options& options) {
    const struct {
        const zq_surface::Direction* direction;
        zq_spline* (*line)(double, const zq_surface*, zq_spline*);
        int precision;
    } both[] = {{&surface.u, zq_bs_srf_u, precisionU}, {&surface.v, zq_bs_srf_v, precisionV}};
    for (const auto& [direction, line, precision] : both) {
        const int between = std::max(precision - 1, 1);
        std::vector<double> parameters;
        for (int span = 0; span < direction->spans; ++span) {
            const double from = direction->knots[direction->degree - 1 + span],
                         to = direction->knots[direction->degree + span];
            for (int i = 0; i < between && from < to; ++i)
                parameters.push_back(std::lerp(from, to, 1.0 * i / between));
        }
        parameters.push_back(direction->end());
        for (const double t : parameters) {
            const ZqOwned<zq_spline> curve(line(t, &surface, nullptr));
            if (curve) list.setMain(addCurve(list, *curve, options, {}));
        }
    }
}

}  // namespace iges
