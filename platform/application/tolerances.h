// Construction tolerances: the process-wide settings that modelling reads. Lengths are in the model's unit,
// angles in radians. A value that makes no sense (negative, not a number) is not taken.
#pragma once

double get_crv_fit_tolerance();
double get_cfit_tolerance();  ///< the same setting under the geometry layers' name
double get_trim_crv_fit_tolerance();
double get_continuity_angle_tolerance();
double get_curvature_tolerance();
double get_max_continuity_gap();
double get_crv_intersect_tolerance();
double get_vertex_merge_tolerance();
double get_cos_gap();
double get_topological_G0();
double get_topological_G1();
double get_topological_G2();
double get_arc_stepsize_tolerance();
int get_checkpoints();
int get_checkpoint_steptype();
int get_max_surf_spans();

void set_crv_fit_tolerance(double value);
void set_trim_crv_fit_tolerance(double value);
void set_continuity_angle_tolerance(double value);
void set_curvature_tolerance(double value);
void set_max_continuity_gap(double value);
void set_crv_intersect_tolerance(double value);
void set_vertex_merge_tolerance(double value);
void set_cos_gap(double value);
void set_tol_topological_G0(double value);
void set_tol_topological_G1(double value);
void set_tol_topological_G2(double value);
void set_arc_stepsize_tolerance(double value);
void set_checkpoints(int value);
void set_checkpoint_steptype(int value);
void set_max_surf_spans(int value);

// Fixed by the precision of the numbers, not by the user.
double get_knot_tolerance();  ///< two knots this close are one
double get_knot_tolerance_degree(int degree);
double get_bspline_tolerance();  ///< two control points this close are one
double get_point_coincident_tol();
double get_arc_len_tolerance();
double get_machine_tolerance();
double get_crv_fit_minimum_tolerance();  ///< what a fit tolerance that is too small is raised to
double get_trim_crv_fit_minimum_tolerance();
