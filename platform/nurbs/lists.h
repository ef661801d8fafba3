// Lists of curves, and the way between them and chained curves. A list frees its curves.
#pragma once
#include "nurbs/records.h"

zq_crvl* zq_bld_crvl();
int zq_crvl_app_crv(zq_crvl* list, zq_curve* curve);  ///< takes the curve over; -1 for null
void zq_db_crvl(zq_crvl** list);

/// Every piece of a curve as a curve of its own, copied. Null for a curve without pieces.
zq_crvl* zq_crvl_crv(const zq_curve* curve);
/// One curve of copies of all pieces in the list, in order. Null for an empty list.
zq_curve* zq_crv_crvl(const zq_crvl* list);

/// Curve i of a list, or piece i of a curve, counted from 0; null beyond the last.
zq_ob* zq_index(zq_ob* object, int i);
