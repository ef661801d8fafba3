// Curves and surfaces far from the origin are projected beside it, where coordinates have more digits left.
#pragma once
#include "nurbs/boxes.h"
#include "nurbs/meeting/far_shapes.h"
#include "nurbs/transform.h"
#include "shapes/regions/uv_curve.h"

template <class Project>
UvCurves projectNearOrigin(const zq_spline& curve, const zq_surface& surface, const Project& project) {
    const zq_mmbox *around = zq_box(&curve), *below = zq_box(&surface);
    const nurbs::Vector3 way = around && below ? nurbs::wayToFarShapes(*around, *below) : nurbs::Vector3{};
    if (way == nurbs::Vector3{}) return project(curve, surface);
    const ZqOwned<zq_spline> nearCurve(zq_bs_copy(&curve));
    const ZqOwned<zq_surface> nearSurface(zq_srf_copy(&surface));
    const double back[] = {-way[0], -way[1], -way[2]};
    zq_translate(nearCurve.get(), back), zq_translate(nearSurface.get(), back);
    return project(*nearCurve, *nearSurface);
}
