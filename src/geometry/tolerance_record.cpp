/*
 * Connects the modelling tolerances with the named user options. Two tables pair each option with
 * a getter and a setter, so applying and publishing are loops over the same rows in opposite
 * directions. Angles marked as such are in degrees in the options and in radians behind the
 * getters and setters. The remaining functions take a snapshot, repair fit options that are too
 * small, or read single options directly.
 */
#include "geometry/tolerance_record.h"

#include <algorithm>

#include "application/application.h"
#include "base/linear/points.h"
#include "base/report.h"
#include "options/global.h"
#include "scene/places/world_matrices.h"
#include "shapes/rebuild/unweighted.h"

namespace {

template <class Value>
struct ToleranceOption {
    const char* name;
    Value (*get)();
    void (*set)(Value);
    bool inDegrees = false;  ///< the option's value, that is
};

// A new row takes part in both applying and publishing. Its last field must be true if the option
// is in degrees, or the angle passes through unconverted.
constexpr ToleranceOption<double> kNumbers[] = {
    {"mo_tol_crv_fit", get_crv_fit_tolerance, set_crv_fit_tolerance},
    {"mo_tol_continuity_angle", get_continuity_angle_tolerance, set_continuity_angle_tolerance, true},
    {"mo_tol_curvature", get_curvature_tolerance, set_curvature_tolerance},
    {"mo_tol_vertex", get_vertex_merge_tolerance, set_vertex_merge_tolerance},
    {"mo_tol_cos_gap", get_cos_gap, set_cos_gap},
    {"mo_tol_trim_crv_fit", get_trim_crv_fit_tolerance, set_trim_crv_fit_tolerance},
    {"mo_tol_continuity_gap", get_max_continuity_gap, set_max_continuity_gap},
    {"mo_tol_topological_G0", get_topological_G0, set_tol_topological_G0},
    {"mo_tol_topological_G1", get_topological_G1, set_tol_topological_G1, true},
    {"mo_tol_topological_G2", get_topological_G2, set_tol_topological_G2},
    {"checker.arc_stepsize", get_arc_stepsize_tolerance, set_arc_stepsize_tolerance},
};

constexpr ToleranceOption<int> kCounts[] = {
    {"mo_tol_checkpoints", get_checkpoints, set_checkpoints},
    {"mo_tol_maxsurfspans", get_max_surf_spans, set_max_surf_spans},
    {"checker.steptype", get_checkpoint_steptype, set_checkpoint_steptype},
};

// Replaces an option that is missing or below machine tolerance. A value between machine tolerance
// and the given least one stays as it is. Only the option is written here; the setters run in
// MO_apply_tolerance_options.
void raiseOption(const char* name, double least, const char* what) {
    double value = 0;
    if (tuiGetDouble(nullptr, name, &value) && value >= get_machine_tolerance()) return;
    tuiSetDouble(nullptr, name, least);
    if (VorelDebugEnabled()) rptError("%s:%d %s tolerance reset\n", __FILE__, __LINE__, what);
}

}  // namespace

// The record is a copy, so later changes to the tolerances don't reach it. Angles are as the
// getters return them, in radians. The initializers have to keep the order in which the members
// are declared.
MO_tolerance_record MO_get_construction_tolerances() {
    return {
        .curveFit = get_crv_fit_tolerance(),
        .continuityAngle = get_continuity_angle_tolerance(),
        .curvature = get_curvature_tolerance(),
        .curveIntersection = get_crv_intersect_tolerance(),
        .checkpoints = get_checkpoints(),
        .maxSurfaceSpans = get_max_surf_spans(),
        .maxContinuityGap = get_max_continuity_gap(),
        .topologicalG0 = get_topological_G0(),
        .topologicalG1 = get_topological_G1(),
        .topologicalG2 = get_topological_G2(),
        .checkpointStepType = get_checkpoint_steptype(),
        .arcStepSize = get_arc_stepsize_tolerance(),
    };
}

void MO_apply_tolerance_options() {
    for (const auto& option : kNumbers) {
        double value = 0;
        // A missing option leaves the current tolerance alone. An option of 180 degrees arrives at
        // the setter as pi.
        if (tuiGetDouble(nullptr, option.name, &value))
            option.set(option.inDegrees ? qxLinear::toRadians(value) : value);
    }
    for (const auto& option : kCounts) {
        int value = 0;
        if (tuiGetInteger(nullptr, option.name, &value)) option.set(value);
    }
}

// Overwrites the options with the current tolerances, including any that were missing.
void MO_publish_tolerance_options() {
    for (const auto& option : kNumbers)
        tuiSetDouble(nullptr, option.name,
                     option.inDegrees ? qxLinear::toDegrees(option.get()) : option.get());
    for (const auto& option : kCounts) tuiSetInteger(nullptr, option.name, option.get());
}

void MO_reset_small_fit_tolerances() {
    raiseOption("mo_tol_crv_fit", get_crv_fit_minimum_tolerance(), "crv fit");
    raiseOption("mo_tol_trim_crv_fit", get_trim_crv_fit_minimum_tolerance(), "trim crv fit");
}

double MO_trim_crv_fit_tolerance(const Dag_node* node) {
    constexpr double kLeastInWorld = 5e-5, kLeast = 1e-6;
    const double inWorld = std::max(kLeastInWorld, get_trim_crv_fit_tolerance());
    // The floor in world units applies before scaling and a second one after it, so a node's scale
    // can't shrink the tolerance to almost nothing. A setting of 1e-6 first becomes 5e-5; if
    // scaling turns that into 5e-7, the result is 1e-6.
    return node ? std::max(kLeast, DU_scaled_world_length(node, inWorld)) : inWorld;
}

double MO_raysrf_intersection_tolerance() {
    float value = 0.01f;
    // The fallback is the double 0.01, as the float 0.01f would widen to slightly less.
    return tuiGetFloat(nullptr, "mo_tol_raysrf_intersection", &value) ? value : 0.01;
}

int MO_allow_rational_curves_surfaces() {
    return tuiIntegerOption("mo_allow_rat_curves_surfaces");
}
int MO_allow_rational_fillets_rounds() {
    return tuiIntegerOption("mo_allow_rat_fillets_rounds");
}

void MO_apply_rational_curve_option(zq_spline* spline) {
    // Only 0 forbids rational curves; any other value leaves the spline untouched.
    if (MO_allow_rational_curves_surfaces() == 0) MO_make_curve_nonrational(spline, get_crv_fit_tolerance());
}
