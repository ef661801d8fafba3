// The construction tolerances as modelling uses them: remembered with what was computed by them, and taken over from the
// user's options.
#pragma once
#include "application/tolerances.h"
#include "nurbs/fwd.h"

struct Dag_node;

/// The settings at one moment. Whoever keeps it with a result sees later whether they have changed since; any difference
/// counts. Angles are in radians.
struct MO_tolerance_record {
    double curveFit = 0;
    double continuityAngle = 0;
    double curvature = 0;
    double curveIntersection = 0;
    int checkpoints = 0;
    int maxSurfaceSpans = 0;
    double maxContinuityGap = 0;
    double topologicalG0 = 0;
    double topologicalG1 = 0;
    double topologicalG2 = 0;
    int checkpointStepType = 0;
    double arcStepSize = 0;

    bool operator==(const MO_tolerance_record&) const = default;
};
MO_tolerance_record MO_get_construction_tolerances();

/// The options that users set become the construction tolerances. Those that are missing leave theirs as they are.
void MO_apply_tolerance_options();
/// The other way round.
void MO_publish_tolerance_options();
/// Raises the options of the fit tolerances to what the numbers can keep; missing ones get that value.
void MO_reset_small_fit_tolerances();

/// How far curves of trims may stray, in the node's own space. Without a node, in the world.
double MO_trim_crv_fit_tolerance(const Dag_node* node = nullptr);
double MO_raysrf_intersection_tolerance();

/// Whether results may have weights: 0 when not, -1 when nobody has decided it, which allows them.
int MO_allow_rational_curves_surfaces();
int MO_allow_rational_fillets_rounds();
/// Gives a curve the weights 1, within the curve-fit tolerance, unless the user's options allow others.
void MO_apply_rational_curve_option(zq_spline* spline);
