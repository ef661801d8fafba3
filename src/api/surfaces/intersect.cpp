#include "vorel/VoIntersect.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "api/core/guards.h"
#include "api/surfaces/world_shapes.h"
#include "base/finite.h"
#include "base/linear/points.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "scene/node.h"
#include "shapes/chains/pieces.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoList.h"
#include "vorel/VoSurface.h"

VoIntersectCurveCurveInfo::VoIntersectCurveCurveInfo() = default;
VoIntersectCurveCurveInfo::~VoIntersectCurveCurveInfo() = default;
VoIntersectCurveCurveInfo* VoIntersectCurveCurveInfo::nextItem() const {
    return static_cast<VoIntersectCurveCurveInfo*>(next());
}
VoIntersectCurveCurveInfo* VoIntersectCurveCurveInfo::prevItem() const {
    return static_cast<VoIntersectCurveCurveInfo*>(prev());
}

VoIntersectCurveSurfInfo::VoIntersectCurveSurfInfo() = default;
VoIntersectCurveSurfInfo::~VoIntersectCurveSurfInfo() = default;
VoIntersectCurveSurfInfo* VoIntersectCurveSurfInfo::nextItem() const {
    return static_cast<VoIntersectCurveSurfInfo*>(next());
}
VoIntersectCurveSurfInfo* VoIntersectCurveSurfInfo::prevItem() const {
    return static_cast<VoIntersectCurveSurfInfo*>(prev());
}
VoIntersectCurveSurfInfoExt::VoIntersectCurveSurfInfoExt() = default;
VoIntersectCurveSurfInfoExt::~VoIntersectCurveSurfInfoExt() = default;

VoIntersectSurfSurfInfo::~VoIntersectSurfSurfInfo() {
    delete[] isectPoints;
}

using api::worldCurve;
using api::worldSurface;

namespace {

/// Items in a new list; `newItem` makes one for each place, and for both ends of an overlap.
template <class Hits, class NewItem>
VoStatusCode listOf(const Hits& hits, VoList*& list, NewItem newItem) {
    if (hits.empty()) return kFailure;
    auto made = std::make_unique<VoList>();
    for (const auto& hit : hits) {
        made->append(newItem(hit, false));
        if (hit.overlap) made->append(newItem(hit, true));
    }
    list = made.release();
    return kSuccess;
}

template <class Item>
VoStatusCode meet(const zq_curve* curve, const zq_surface* surface, VoList*& list) {
    const auto found = zq_bld_csxh_eps(curve, surface, ZQ_tol_dist);
    if (!found || zq_x_crv_srf_eps(found.get()) != 0) return kFailure;
    // Over a seam or a pole the surface has other parameters, and the curve goes on.
    std::vector<zq_csxd> hits;
    for (const zq_csxd& hit : found->hits) {
        if (hits.empty() || !hit.overlap || !hits.back().overlap || hit.t > hits.back().end + ZQ_tol_knot)
            hits.push_back(hit);
        else
            hits.back().end = hit.end, std::copy_n(hit.endUv, 2, hits.back().endUv);
    }
    return listOf(hits, list, [&](const zq_csxd& hit, bool end) {
        auto* item = VoFriend::allocate<Item>();
        item->tCurve = end ? hit.end : hit.t;
        item->uSurface = end ? hit.endUv[0] : hit.uv[0];
        item->vSurface = end ? hit.endUv[1] : hit.uv[1];
        zq_eval1_0(item->tCurve, curve, item->pointOnCurve);
        zq_eval_srf_0(item->uSurface, item->vSurface, surface, item->pointOnSurface);
        return item;
    });
}

}  // namespace

// ---- Curves

VoStatusCode VoIntersect::intersect(const VoCurve* a, const VoCurve* b, VoList*& list) {
    const auto first = worldCurve(a), second = worldCurve(b);
    if (!first || !second) return kInvalidArgument;
    const auto found = zq_bld_ccxh(first.get(), second.get());
    if (!found || zq_x_crv_crv(found.get()) != 0) return kFailure;
    return listOf(found->hits, list, [](const zq_ccxd& hit, bool end) {
        auto* item = VoFriend::allocate<VoIntersectCurveCurveInfo>();
        item->tCurve1 = end ? hit.end1 : hit.t1;
        item->tCurve2 = end ? hit.end2 : hit.t2;
        std::copy_n(end ? hit.endPoint : hit.point, 3, item->point);
        return item;
    });
}

VoStatusCode VoIntersect::intersect(const VoCurve* curve, const VoSurface* surface, VoList*& list) {
    const auto line = worldCurve(curve);
    const auto onto = worldSurface(surface);
    return line && onto ? meet<VoIntersectCurveSurfInfo>(line.get(), onto.get(), list) : kInvalidArgument;
}

VoStatusCode VoIntersectExt::intersect(const VoCurve* curve, const double planePoint[3],
                                       const double planeNormal[3], VoList*& list) {
    const auto line = worldCurve(curve);
    if (!line || !planePoint || !planeNormal) return kInvalidArgument;
    zq_mmbox box = *zq_box(line.get());
    double size = 0;
    for (int c = 0; c < 3; ++c) size = std::max(size, box.max[c] - box.min[c]);
    for (int c = 0; c < 3; ++c) box.min[c] -= size / 10, box.max[c] += size / 10;
    const ZqOwned<zq_surface> plane(zq_srf_ipl(planePoint, planeNormal, &box));
    return plane ? meet<VoIntersectCurveSurfInfoExt>(line.get(), plane.get(), list) : kFailure;
}

VoStatusCode VoIntersectExt::intersect(const double linePoint[3], const double lineDirection[3],
                                       const double planePoint[3], const double planeNormal[3],
                                       double (&result)[3]) {
    for (const double* each : {linePoint, lineDirection, planePoint, planeNormal})
        if (!qx::areFinite(each, 3)) return kInvalidArgument;
    const qxLinear::Vector direction(lineDirection), normal(planeNormal);
    const qxLinear::Vector way = qxLinear::Point(planePoint) - qxLinear::Point(linePoint);
    std::copy_n(linePoint, 3, result);
    constexpr double kParallel = 1e-10;
    const double fall = dot(direction, normal);
    if (!(std::abs(fall) > kParallel * direction.length() * normal.length())) return kFailure;
    for (int c = 0; c < 3; ++c) result[c] += dot(way, normal) / fall * lineDirection[c];
    return kSuccess;
}

// ---- Surfaces

namespace {

/// New curves, in an array for the caller.
void handOver(const std::vector<const zq_curve*>& found, int& count, VoCurve**& curves) {
    count = static_cast<int>(found.size());
    curves = found.empty() ? nullptr : new VoCurve*[found.size()];
    std::ranges::transform(found, curves, [](const zq_curve* curve) {
        return VoCurveExt::constructCurve(MC_merge_to_single_bspline(curve));
    });
}

void tell(const zq_Hsegs& sections, VoIntersectSurfSurfInfo& info) {
    std::vector<const zq_curve*> crossings, ridges;
    for (const zq_xseg& section : sections.segments)
        if (section.space) (section.tangent ? ridges : crossings).push_back(section.space);
    handOver(crossings, info.numberIsectCurves, info.isectCurves);
    handOver(ridges, info.numberBoundaryCurves, info.boundaryCurves);
    delete[] info.isectPoints;
    info.numberIsectPoints = static_cast<int>(sections.touches.size());
    info.isectPoints = sections.touches.empty() ? nullptr : new double[sections.touches.size()][3];
    for (int i = 0; i < info.numberIsectPoints; ++i)
        std::copy_n(sections.touches[i].point, 3, info.isectPoints[i]);
}

/// The section of a surface of the scene with a plane.
VoStatusCode cut(const VoSurface* surface, const double* point, const double* normal, zq_Hsegs& sections) {
    if (!surface || !point || !normal) return kInvalidArgument;
    if (!VoFriend::isValid(surface)) return kInvalidWrapper;
    if (!VoFriend::getSurfaceDagNode(surface)) return kFailure;
    const auto inWorld = worldSurface(surface);
    const int status = zq_srf_contour_2crv(inWorld.get(), point, normal, ZQ_tol_dist, &sections);
    return status == ZQ_SECTION_DONE ? kSuccess : kFailure;
}

}  // namespace

VoStatusCode VoIntersect::intersect(const VoSurface* a, const VoSurface* b, VoIntersectSurfSurfInfo& info) {
    if (!VoFriend::isValid(a) || !VoFriend::isValid(b)) return kInvalidArgument;
    if (!VoFriend::getSurfaceDagNode(a) || !VoFriend::getSurfaceDagNode(b)) return kFailure;
    const auto first = worldSurface(a), second = worldSurface(b);
    // A thousandth of a centimetre, but no more of what is smaller than that.
    constexpr double kTolerance = 0.001;
    double tolerance = kTolerance;
    for (const zq_surface* each : {first.get(), second.get()})
        if (const zq_mmbox* box = zq_box(each))
            tolerance = std::min(tolerance, kTolerance * zq_v_dist(box->min, box->max, 3));
    const auto found = zq_bld_ssxh(first.get(), second.get(), tolerance);
    if (!found || zq_x_srf_srf_eps(found.get()) != ZQ_SECTION_DONE) return kFailure;
    tell(*found, info);
    return kSuccess;
}

VoStatusCode VoIntersect::intersect(const VoSurface* surface, const double point[3], const double normal[3],
                                    VoIntersectSurfSurfInfo& info) {
    zq_Hsegs sections;
    const VoStatusCode status = cut(surface, point, normal, sections);
    if (status == kSuccess) tell(sections, info);
    return status;
}

VoStatusCode VoIntersect::intersect(const VoSurface* surface, const double point[3], const double normal[3],
                                    double, bool& empty, bool& second, double& x, double& y, double& z) {
    zq_Hsegs sections;
    if (const VoStatusCode status = cut(surface, point, normal, sections)) return status;
    zq_mmbox box;
    zq_set_box_init(&box, 3);
    for (const zq_xseg& section : sections.segments)
        if (const zq_mmbox* its = section.space ? zq_box(section.space) : nullptr)
            zq_box_box_join(&box, its, &box, 3);
    for (const zq_xtouch& touch : sections.touches) {
        const zq_mmbox its = zq_box_of_pt(touch.point);
        zq_box_box_join(&box, &its, &box, 3);
    }
    empty = !zq_q_box_valid(&box, 3);
    second = false;
    double* const middle[] = {&x, &y, &z};
    for (int c = 0; c < 3; ++c) *middle[c] = empty ? 0 : (box.min[c] + box.max[c]) / 2;
    return kSuccess;
}
