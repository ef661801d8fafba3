/*
 * Keeps the process-wide modelling tolerances in one file-local object behind plain getters and
 * setters. A getter returns the current field, and a setter passes its field and the new value to
 * store, which keeps the old value when it refuses the new one. A change therefore shows at the
 * next getter call and lasts until another setter call. The functions at the end return constants,
 * or a value derived from one, that no setter reaches.
 */
#include "application/tolerances.h"

#include <algorithm>
#include <cmath>

#include "base/linear/points.h"

namespace {

// The initialisers are the defaults until a setter is called. Both angles are written in degrees
// and held in radians: 30 becomes about 0.5236. Their setters don't convert, so they expect
// radians.
struct Settings {
    double curveFit = 0.01;
    double trimCurveFit = 0.001;
    double continuityAngle = qxLinear::toRadians(0.1);
    double curvature = 0.1;
    double continuityGap = 0.01;
    double intersection = 0.001;
    double vertexMerge = 0.01;
    double curveOnSurfaceGap = 0.1;
    double topologicalG0 = 0.02;
    double topologicalG1 = qxLinear::toRadians(30);
    double topologicalG2 = 1;
    double arcStep = 1;
    int checkpoints = 5;
    int checkpointStepType = 2;  // so many checkpoints a span; otherwise steps of the arc length
    int surfaceSpans = 100;
} settings;

// Turns away NaN, infinities and negatives without telling the caller: with 0.01 stored, passing
// -1 leaves 0.01. Zero is taken, so whoever divides by a setting has to allow for it.
void store(double& setting, double value) {
    if (std::isfinite(value) && value >= 0) setting = value;
}

// The field's type picks this overload, since a double& can't bind to an int. There is no upper
// bound.
void store(int& setting, int value) {
    if (value >= 0) setting = value;
}

}  // namespace

double get_crv_fit_tolerance() {
    return settings.curveFit;
}
double get_cfit_tolerance() {
    return settings.curveFit;
}
double get_trim_crv_fit_tolerance() {
    return settings.trimCurveFit;
}
double get_continuity_angle_tolerance() {
    return settings.continuityAngle;
}
double get_curvature_tolerance() {
    return settings.curvature;
}
double get_max_continuity_gap() {
    return settings.continuityGap;
}
double get_crv_intersect_tolerance() {
    return settings.intersection;
}
double get_vertex_merge_tolerance() {
    return settings.vertexMerge;
}
double get_cos_gap() {
    return settings.curveOnSurfaceGap;
}
double get_topological_G0() {
    return settings.topologicalG0;
}
double get_topological_G1() {
    return settings.topologicalG1;
}
double get_topological_G2() {
    return settings.topologicalG2;
}
double get_arc_stepsize_tolerance() {
    return settings.arcStep;
}
int get_checkpoints() {
    return settings.checkpoints;
}
int get_checkpoint_steptype() {
    return settings.checkpointStepType;
}
int get_max_surf_spans() {
    return settings.surfaceSpans;
}

// Doesn't apply get_crv_fit_minimum_tolerance: 1e-9 is stored as given.
void set_crv_fit_tolerance(double value) {
    store(settings.curveFit, value);
}
void set_trim_crv_fit_tolerance(double value) {
    store(settings.trimCurveFit, value);
}
void set_continuity_angle_tolerance(double value) {
    store(settings.continuityAngle, value);
}
void set_curvature_tolerance(double value) {
    store(settings.curvature, value);
}
void set_max_continuity_gap(double value) {
    store(settings.continuityGap, value);
}
void set_crv_intersect_tolerance(double value) {
    store(settings.intersection, value);
}
void set_vertex_merge_tolerance(double value) {
    store(settings.vertexMerge, value);
}
void set_cos_gap(double value) {
    store(settings.curveOnSurfaceGap, value);
}
void set_tol_topological_G0(double value) {
    store(settings.topologicalG0, value);
}
void set_tol_topological_G1(double value) {
    store(settings.topologicalG1, value);
}
void set_tol_topological_G2(double value) {
    store(settings.topologicalG2, value);
}
void set_arc_stepsize_tolerance(double value) {
    store(settings.arcStep, value);
}
void set_checkpoints(int value) {
    store(settings.checkpoints, value);
}
void set_checkpoint_steptype(int value) {
    store(settings.checkpointStepType, value);
}
void set_max_surf_spans(int value) {
    store(settings.surfaceSpans, value);
}

double get_knot_tolerance() {
    return 1e-8;
}

// Rounding errors add up over the levels of the recurrence.
double get_knot_tolerance_degree(int degree) {
    // A degree of 0 or below counts as 1, so the result is never less than 1e-8. Degree 3 gives
    // 3e-8.
    return get_knot_tolerance() * std::max(degree, 1);
}

double get_bspline_tolerance() {
    return 1e-7;
}
double get_point_coincident_tol() {
    return 1e-4;
}
double get_arc_len_tolerance() {
    return 1e-6;
}
double get_machine_tolerance() {
    return 1e-12;
}
double get_crv_fit_minimum_tolerance() {
    return 1e-5;
}
double get_trim_crv_fit_minimum_tolerance() {
    return 1e-5;
}
