// Closed curves that begin elsewhere, and edit points where curves meet.
#pragma once
#include <vector>

#include "nurbs/fwd.h"

/// A closed or periodic curve begins at t, in the same shape; its domain runs on from there. A periodic one stays periodic. False,
/// and no change, for open curves and where it begins already.
bool MO_bs_move_seam(zq_spline* spline, double t);
/// Opens a closed or periodic curve at t. False, and no change, for open ones.
bool MO_bs_open_at(zq_spline* spline, double t);

/// Puts edit points where two curves meet, or where one meets itself (`other` null). Where there is a knot already, an open curve can
/// be bent to a corner afterwards; a periodic one stays. Answers how many places there are, -1 for unusable curves.
int MC_insert_points_at_meetings(zq_spline* curve, zq_spline* other, double tolerance);
/// The same on one curve alone, where it meets another one or a surface.
int MC_insert_points_where_met(zq_spline* curve, const zq_spline& by, double tolerance);
int MC_insert_points_where_met(zq_spline* curve, const zq_surface& by, double tolerance);

/// The knots inside one curve that another one lacks, each as often as it does.
std::vector<double> MC_added_knots(const zq_spline& to, const zq_spline& from);
/// Puts knots into a curve, or takes those out again that its shape doesn't need.
void MC_add_knots(zq_spline* spline, const std::vector<double>& knots);
void MC_take_out_knots(zq_spline* spline, const std::vector<double>& knots, double tolerance);
