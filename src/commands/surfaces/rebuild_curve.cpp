#include "commands/surfaces/rebuild_curve.h"

#include "commands/registry.h"
#include "commands/surfaces/rebuild_name.h"
#include "display/views/units.h"
#include "nurbs/build.h"
#include "scene/node.h"
#include "scene/places/pivots.h"
#include "scene/places/world_matrices.h"
#include "shapes/curves/samples.h"
#include "shapes/knots/spline_knots.h"
#include "shapes/regions/project.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(RebuildCurve::kNumber, kDrawsOnSurfaces, makeCommand<RebuildCurve>);

const char* wordsFor(CurveRebuildWay way) {
    using enum CurveRebuildWay;
    switch (way) {
        case Curvature:
            return "curvature";
        case Match:
            return "match knots";
        case Uniform:
            return "uniform";
        case SingleKnots:
            return "delete multiple knots";
        case Copy:
            return "no rebuild";
        case Reduce:
            return "reduce spans";
    }
    return "";
}

void report(const char* of, CurveRebuildWay way, int before, int after, double deviation) {
    UNITS_to_display(0, &deviation);
    if (before == after)
        api_prompt_printf("Rebuild on %s (%s):  Resulting curve spans unchanged (%d).  Max. error %6.4f.", of,
                          wordsFor(way), after, deviation);
    else
        api_prompt_printf("Rebuild on %s (%s):  Resulting curve spans %s (%d to %d).  Max. error %6.4f.", of,
                          wordsFor(way), after < before ? "reduced" : "increased", before, after, deviation);
}

}  // namespace

int RebuildCurve::validate() const {
    if (way == CurveRebuildWay::Match && !pattern) return -5;
    return CommandOf::validate();
}

bool RebuildCurve::showInSpace(const zq_spline& before, ZqOwned<zq_spline> rebuilt) {
    MC_fill_multiple_knots(rebuilt.get());
    const bool isNew = !result;
    const Dag_node* node = curve->node();
    const double deviation = MC_apart_at_most(&before, rebuilt.get());
    const int spans = MC_count_spans(rebuilt.get());
    if (!show(result, rebuilt.release(), nameOfRebuilt(node, "Curve").c_str())) return false;
    report(node->name.c_str(), way, MC_count_spans(&before), spans, deviation);
    if (!isNew || !result) return true;
    pivot_set_position(result, Pivot::Rotate, MO_get_world_rotate_pivot(node));
    pivot_set_position(result, Pivot::Scale, MO_get_world_scale_pivot(node));
    return true;
}

int RebuildCurve::run() {
    const bool isDrawnOn = curve->isOnSurface() && !isInSpace;
    const zq_spline* before = isDrawnOn ? curve->uvCurve() : curve->xyzCurve(true);
    const zq_spline* knots = !pattern                                 ? nullptr
                             : isDrawnOn && (*pattern)->isOnSurface() ? (*pattern)->uvCurve()
                                                                      : (*pattern)->xyzCurve(true);
    if (!before) return 1;
    if (!isDrawnOn) {
        ZqOwned<zq_spline> rebuilt = MC_rebuilt(*before, *this, knots);
        if (!rebuilt || !showInSpace(*before, std::move(rebuilt))) return 1;
        keepFirst(0, onSurface);
        return 0;
    }
    const zq_surface& surface = *curve->surface(true);
    UvCurves rebuilt(1);
    rebuilt[0].spline = MC_rebuilt_on(*before, surface, *this, knots);
    if (!rebuilt[0].spline) return 1;
    const int spans = MC_count_spans(rebuilt[0].spline.get());
    const auto inSpace = MO_uv_curve_in_space(*rebuilt[0].spline, surface, tolerance / 10, {});
    const double deviation = inSpace ? MC_apart_at_most(curve->xyzCurve(true), inSpace.get()) : 0;
    if (!showOn(curve->node(), onSurface, std::move(rebuilt))) return 1;
    report(curve->node()->name.c_str(), way, MC_count_spans(before), spans, deviation);
    if (result) command_fields::remove(std::exchange(result.value, nullptr));
    return 0;
}
