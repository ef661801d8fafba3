/*
 * Rebuilds a curve with other knots, either as a curve in space or on the surface that it lies on.
 * run() picks one of the two ways; both make the new curve, show it in place of the last result,
 * and tell users how spans and shape changed. A command holds its outcome in `result` or in
 * `onSurface`, so each way clears the other one's output, but only after its own was shown. Where
 * a step fails, fail() prints the error.
 */
#include "commands/surfaces/rebuild_curve.h"

#include "commands/registry.h"
#include "commands/surfaces/rebuild_name.h"
#include "display/views/units.h"
#include "nurbs/build.h"
#include "options/global.h"
#include "scene/flags.h"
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

const char* wordsFor(MO_CmdContact::Type type) {
    switch (type) {
        case MO_CmdContact::AtU:
            return "U isoparam on ";
        case MO_CmdContact::AtV:
            return "V isoparam on ";
        case MO_CmdContact::CurveOnSurface:
            return "curve-on-surface on ";
        case MO_CmdContact::TrimEdge:
            return "trim edge on ";
        default:
            return "curve ";
    }
}

// The ways for which the report names the tolerance that was asked for.
bool holdsTolerance(CurveRebuildWay way) {
    return way == CurveRebuildWay::Curvature || way == CurveRebuildWay::Reduce;
}

/// The user's options say how new ones are drawn.
void setUpDisplay(Dag_node* node) {
    const auto isOn = [](const char* option) { return tuiIntegerOption(option) > 0; };
    DAG_set_disp_draw_edit_points(node, isOn("mo_disp_crv_edit"));
    DAG_set_disp_draw_blend_points(node, isOn("mo_disp_crv_blend_point"));
    DAG_set_disp_draw_cvs(node, isOn("mo_disp_crv_cv"));
    DAG_set_disp_draw_hull(node, isOn("mo_disp_crv_hull"));
    DAG_set_disp_draw_key_points(node, isOn("mo_disp_crv_key_point"));
}

// Leaves a pivot alone that is already there within the tolerance for coincident points.
void putPivot(Dag_node* node, Pivot pivot, const qxLinear::Point& place, const qxLinear::Point& now) {
    if (distance(place, now) > get_point_coincident_tol()) pivot_set_position(node, pivot, place);
}

}  // namespace

template class CommandOf<RebuildCurve>;

int RebuildCurve::validate() const {
    if (way == CurveRebuildWay::Match && !pattern) return -5;
    return CommandOf::validate();
}

// ---- What users are told

std::string RebuildCurve::whatFor() const {
    // For a trim edge on a node called `hood`, rebuilt by Reduce, this reads "trim edge on hood
    // (reduce spans)".
    return wordsFor(curve->contact().type) + curve->node()->name + " (" + wordsFor(way) + ")";
}

/// Both in the world; null where there is nothing to measure.
void RebuildCurve::report(int spansBefore, int spansNow, const zq_spline* before,
                          const zq_spline* now) const {
    const char* const operation = isInSpace ? "Duplicate" : "Rebuild";
    if (holdsTolerance(way)) {
        // Converted in a copy, as UNITS_to_display writes into what it is given and the command's
        // own tolerance must stay.
        double asked = tolerance;
        UNITS_to_display(0, &asked);
        api_prompt_printf("%s on %s, requested tolerance (%6.4f):", operation, whatFor().c_str(), asked);
    } else {
        api_prompt_printf("%s on %s:", operation, whatFor().c_str());
    }

    // From 12 spans to 5 it reads "reduced (12 to 5)"; with 5 before and after, "unchanged (5)".
    std::string change = "unchanged (" + std::to_string(spansNow) + ")";
    if (spansNow != spansBefore)
        change = (spansNow < spansBefore ? "reduced (" : "increased (") + std::to_string(spansBefore) +
                 " to " + std::to_string(spansNow) + ")";
    double deviation = before && now ? MC_apart_at_most(before, now) : 0;
    // Written this way round, it also catches a deviation that is not a number. Without two curves
    // to compare, the report ends with the spans.
    if (!(deviation > 0)) {
        api_prompt_printf("  Resulting curve spans %s.", change.c_str());
        return;
    }
    constexpr int kInSpan = 10;
    // Only the place is taken from MO_crv_deviation; the error that is printed comes from
    // MC_apart_at_most. The start of the curve stands in until a place is written.
    double where = before->start();
    MO_crv_deviation(now, before, kInSpan, &where);
    UNITS_to_display(0, &deviation);
    api_prompt_printf("  Resulting curve spans %s.  Max. error %6.4f at %6.4f.", change.c_str(), deviation,
                      where);
}

int RebuildCurve::fail() const {
    const char* const help =
        way == CurveRebuildWay::Curvature ? "  Relax tolerance or increase number of spans." : "";
    // The advice is given only where there is no earlier result, since otherwise users are told
    // that this one was kept.
    const bool hadResult = result || !onSurface.empty();
    api_error_printf("%s failed on %s.%s", isInSpace ? "Duplicate" : "Rebuild", whatFor().c_str(),
                     hadResult ? "  Previous result was kept." : help);
    return 1;
}

// ---- The work

bool RebuildCurve::rebuildInSpace() {
    const zq_spline* const before = curve->xyzCurve(true);
    const zq_spline* const knots = pattern ? (*pattern)->xyzCurve(true) : nullptr;
    ZqOwned<zq_spline> rebuilt = before ? MC_rebuilt(*before, *this, knots) : nullptr;
    if (!rebuilt) return false;
    // Counted before the multiple knots are filled, so that the report tells of the rebuild
    // itself.
    const int spans = MC_count_spans(rebuilt.get());
    MC_fill_multiple_knots(rebuilt.get());
    // Has to come before show(), which takes the curve over. A copy hands in null, so no deviation
    // is measured for it.
    report(MC_count_spans(before), spans, before, way == CurveRebuildWay::Copy ? nullptr : rebuilt.get());

    const Dag_node* const node = curve->node();
    // Noted before show() fills `result`, as the display options are set just once and a later run
    // leaves alone what users changed since.
    const bool isNew = !result, isLikeIt = way == CurveRebuildWay::SingleKnots ||
                                           way == CurveRebuildWay::Reduce || way == CurveRebuildWay::Copy;
    const std::string name = isLikeIt && curve->isFreeCurve() ? nameOfRebuilt(node, "Curve") : "rebuildCurve";
    if (!show(result, rebuilt.release(), name.c_str())) return false;
    // The result is in space now, so none of the curves on the surface are kept.
    keepFirst(0, onSurface);
    if (!result) return true;  // whoever heard of it has deleted it
    // The result takes over the source's pivots, compared and set in the world.
    putPivot(result, Pivot::Rotate, MO_get_world_rotate_pivot(node), MO_get_world_rotate_pivot(result));
    putPivot(result, Pivot::Scale, MO_get_world_scale_pivot(node), MO_get_world_scale_pivot(result));
    if (isNew) setUpDisplay(result);
    return true;
}

bool RebuildCurve::rebuildOnSurface() {
    const zq_spline* const before = curve->uvCurve();
    const zq_surface* const surface = curve->surface(true);
    if (!before || !surface) return false;
    const zq_spline* knots = nullptr;
    if (pattern) {
        // A pattern on a surface lends its curve in the parameters, any other one its curve in
        // space. The latter only brings a warning, and only for Match.
        knots = (*pattern)->isOnSurface() ? (*pattern)->uvCurve() : (*pattern)->xyzCurve(true);
        if (way == CurveRebuildWay::Match && !(*pattern)->isOnSurface())
            api_warning_printf("Rebuild match warning: Matching curve on surface with a space curve basis.");
    }
    UvCurves rebuilt(1);
    rebuilt[0].spline = MC_rebuilt_on(*before, *surface, *this, knots);
    if (!rebuilt[0].spline) return false;
    const int degree = rebuilt[0].spline->degree;
    // Match and Uniform can end up with other degrees, which are refused here before anything is
    // shown, so an earlier result stays.
    if ((way == CurveRebuildWay::Match || way == CurveRebuildWay::Uniform) && degree != 1 && degree != 3) {
        api_error_printf("Curve on surface has to be degree 1 or 3");
        return false;
    }
    const int spansBefore = MC_count_spans(before), spans = MC_count_spans(rebuilt[0].spline.get());
    const auto inSpace = [&](const zq_spline& uvCurve) {
        // A tenth of the tolerance keeps the error of this conversion small beside the deviation
        // to be reported: 0.001 for 0.01.
        return MO_uv_curve_in_space(uvCurve, *surface, tolerance / 10, {});
    };
    // Both are drawn before showOn() takes `rebuilt` away; after that there would be no new curve
    // to measure.
    const ZqOwned<zq_spline> was = inSpace(*before), now = inSpace(*rebuilt[0].spline);
    if (!showOn(curve->node(), onSurface, std::move(rebuilt))) return false;
    report(spansBefore, spans, was.get(), now.get());
    // `result` is emptied before the node is removed, so whoever looks at it during the removal
    // finds no node that is going away.
    if (result) command_fields::remove(std::exchange(result.value, nullptr));
    return true;
}

int RebuildCurve::run() {
    // A free curve goes the way through space whatever isInSpace says.
    return (curve->isOnSurface() && !isInSpace ? rebuildOnSurface() : rebuildInSpace()) ? 0 : fail();
}
