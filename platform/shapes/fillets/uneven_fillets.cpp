#include "shapes/fillets/uneven_fillets.h"

#include <algorithm>

#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/fillets/cross_section.h"
#include "shapes/fillets/fillet_fit.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/regions/project.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Where the section leaves the side: below the line, at right angles to the way. False where the side has no normal.
bool endAt(const UnevenSide& side, const zq_spline& contact, double t, SectionEnd& end) {
    double uv[4];
    if (zq_eval_bs_0(t, &contact, uv) != 0 ||
        zq_eval2_0normal(uv[0], uv[1], &side.surface, end.at.data(), end.normal.data()) != 0)
        return false;
    if (side.isTurned) end.normal = -end.normal;
    return true;
}

bool sectionAt(const std::array<UnevenSide, 2>& sides, const zq_spline& first, const zq_spline& second,
               double t, Point* points) {
    SectionEnd ends[2];
    if (!endAt(sides[0], first, t, ends[0]) || !endAt(sides[1], second, t, ends[1])) return false;
    for (const int i : {0, 1}) {
        const Vector across = ends[1 - i].at - ends[i].at;
        ends[i].into = across - ends[i].normal * dot(across, ends[i].normal);
        if (!ends[i].into.normalize()) return false;
    }
    constexpr SectionOrder kOrders[] = {SectionOrder::Tangent, SectionOrder::Tangent};
    constexpr double kShapes[] = {1, 1};
    return MS_blend_section(ends, kOrders, kShapes, 0, 0, MS_section_degree(SectionOrder::Tangent), points);
}

}  // namespace

std::vector<UnevenFillet> MS_fillet_unevenly(const std::array<UnevenSide, 2>& sides,
                                             const FilletOptions& options) {
    constexpr double kFiner = 0.1;  // than the fillet: the line through both offsets
    OffsetSurface above[2];
    for (const int i : {0, 1}) {
        const double distance = sides[i].isTurned ? -sides[i].radius : sides[i].radius;
        if (!(sides[i].radius > 0)) return {};
        above[i] = MS_offset_surface_fit(sides[i].surface,
                                         {.distance = distance, .tolerance = kFiner * options.gap});
        if (!above[i].surface) return {};
    }
    UvCurves first, second;
    std::vector<UnevenFillet> made;
    if (!MO_intersect_surfaces(*above[0].surface, *above[1].surface, kFiner * options.gap, first, second))
        return made;
    const ZqOwned<zq_spline> layout = MS_empty_section(MS_section_degree(SectionOrder::Tangent));
    for (size_t i = 0; i < first.size(); ++i) {
        // Offsets have the parameters of their surfaces, so each foot lies where the line does.
        const zq_spline &a = *first[i].spline, &b = *second[i].spline;
        Sections sections{*layout, [&](double t, double* out) {
                              Point points[6];
                              if (!sectionAt(sides, a, b, t, points)) return false;
                              for (const Point& point : points) out = std::copy_n(point.data(), 3, out);
                              return true;
                          }};
        sections.from = a.start(), sections.to = a.end();
        FilletFit fit = MS_fit_fillet(std::move(sections), options);
        if (!fit.surface) continue;
        made.push_back({std::move(fit.surface),
                        {std::move(first[i].spline), std::move(second[i].spline)},
                        fit.deviation,
                        fit.isRough});
    }
    return made;
}
