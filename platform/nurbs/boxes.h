// Boxes as values: how two of them lie to each other. `dim` coordinates count. The boxes of objects are in build.h.
#pragma once
#include "nurbs/records.h"

/// From two opposite corners; one that holds nothing from null.
zq_mmbox* zq_bld_mmbox(const double* min, const double* max, int dim);
void zq_db_mmbox(zq_mmbox** box);
zq_mmbox zq_box_of_pt(const double* point);        ///< in three dimensions, around nothing but that
int zq_q_box_valid(const zq_mmbox* box, int dim);  ///< 1 when it holds something

int zq_box_Xin(const zq_mmbox* a, const zq_mmbox* b, int dim);                      ///< 1: a lies inside b
int zq_box_Xover(const zq_mmbox* a, const zq_mmbox* b, int dim, double tolerance);  ///< 1: closer than that
int zq_box_box_meet(const zq_mmbox* a, const zq_mmbox* b, int dim);
/// The square of the least and of the greatest distance that two points of the boxes can have.
double zq_box_Xld2(const zq_mmbox* a, const zq_mmbox* b, int dim);
double zq_box_Xgd2(const zq_mmbox* a, const zq_mmbox* b, int dim);
/// In three dimensions: something of the box, which has grown by the tolerance, lies ahead.
bool zq_is_box_on_ray(const zq_mmbox* box, const double* origin, const double* direction, double tolerance);

void zq_pt_mid_box(const zq_mmbox* box, int dim, double* point);
void zq_tr_box_scl(zq_mmbox* box, double factor, int dim);  ///< about its middle
