// Edits of the surface under a trim region.
#include <algorithm>

#include "api/core/guards.h"
#include "api/surfaces/extension.h"
#include "api/surfaces/queries.h"
#include "api/surfaces/records.h"
#include "construction/trim_records.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/face_edit.h"
#include "nurbs/region.h"
#include "nurbs/surfaces.h"
#include "scene/node.h"
#include "vorel/VoSurface.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoTrimRegionExt.h"

using Ext = VoTrimRegionExt;
using Surface = VoSurfaceExtFriend;

namespace {

/// Runs an edit on the surface. Boundaries lie in its parameters, which have to keep their range for that.
template <class Edit>
VoStatusCode change(const VoTrimRegion* region, Edit edit) {
    zq_surface* surface = api::surfaceUnder(region);
    // A valid region may still have no surface to give, which is a failure and not a bad wrapper.
    if (!surface) return VoFriend::isValid(region) ? kFailure : kInvalidWrapper;
    double before[4], after[4];
    // Read ahead of the edit, which works on the surface in place. If the range can't be read
    // there is nothing to go back to, and the surface stays as the edit leaves it.
    const bool known = zq_domain(surface, before) == 0;
    const VoStatusCode status = edit(surface);
    // The comparison is exact, and it doesn't depend on the edit's status, so a failed edit has
    // its range put back too. The order is u start, v start, u end, v end: if {0, 0, 1, 2} comes
    // back as {0, 0, 4, 2}, U returns to 0..1 and V is set to 0..2 again.
    if (known && zq_domain(surface, after) == 0 && !std::equal(before, before + 4, after)) {
        Surface::reparameterizeUKnotVector(surface, before[0], before[2]);
        Surface::reparameterizeVKnotVector(surface, before[1], before[3]);
    }
    return status;
}

/// What else lies in the surface's parameters: the curves on it, and what its trims remember.
void carryAlong(Spline_surface* record, const zq_surface* surface, const double* from, const double* to) {
    // Flat boxes, as only u and v are mapped. When U goes from 0..1 to 0..4 and V stays, a curve
    // point at (0.5, 1) moves to (2, 1).
    const double min1[] = {from[0], from[1], 0}, max1[] = {from[2], from[3], 0};
    const double min2[] = {to[0], to[1], 0}, max2[] = {to[2], to[3], 0};
    double matrix[4][4];
    // One matrix serves the curves, the trim records and the stage faces, so they move together
    // or, without a matrix, not at all.
    if (!MO_box_map_matrix(matrix, min1, max1, min2, max2)) return;
    MO_transform_cos_list(matrix, record->curvesOnSurface);
    Trim_info* trims = record->trimInfo.get();
    if (!trims) return;
    MO_trim_record_transform_uv(trims, matrix);
    // A stage on another surface has parameters of its own, to which this matrix doesn't apply.
    for (zq_face* stage : trims->stageFaces)
        if (stage && stage->surface == surface) MO_transform_face_list_curves(matrix, stage, false);
}

// Gives one direction a new range, 0 for U and 1 for V. It doesn't go through change, which would
// put the old range straight back.
VoStatusCode stretch(const VoTrimRegion* region, int direction, double start, double end) {
    auto* face = recordOf<zq_face>(region);
    if (!face) return kInvalidWrapper;
    // Written as a negation so that NaN is refused along with empty and reversed ranges.
    if (!(start < end)) return kInvalidArgument;
    double before[4], after[4];
    // The old range has to be taken before the face changes, because carryAlong maps from it to
    // the new one.
    if (zq_domain(face->surface, before) != 0) return kFailure;
    if (zq_face_chv_ln(face, start, end, direction) != 0) return kFailure;
    Spline_surface* record = VoFriend::parentOf(region);
    const bool isWhole = record && DAG_ss_get_zq_surface(record) == face->surface;  // not a shell's face
    if (isWhole && zq_domain(face->surface, after) == 0) carryAlong(record, face->surface, before, after);
    return kSuccess;
}

}  // namespace

// ---- Knots

VoStatusCode Ext::bSplineToBezierPatches(const VoTrimRegion* region) {
    return change(region, Surface::bSplineToBezierPatches);
}
VoStatusCode Ext::bSplineToBezierSpans(const VoTrimRegion* region) {
    // Periodic directions are opened first, and a nonzero status from that stops the work before
    // the surface is cut into patches.
    const VoStatusCode status = periodicToNonPeriodic(region);
    return status ? status : bSplineToBezierPatches(region);
}
VoStatusCode Ext::removeAllMultipleknots(const VoTrimRegion* region, int directions) {
    return change(region, [&](zq_surface* s) { return Surface::removeAllMultipleknots(s, directions); });
}
VoStatusCode Ext::removeMultipleKnotsHigherThanDegree(const VoTrimRegion* region) {
    return change(region, Surface::removeMultipleKnotsHigherThanDegree);
}
VoStatusCode Ext::removeRedundantKnots(const VoTrimRegion* region, int directions, double tolerance) {
    return change(region,
                  [&](zq_surface* s) { return Surface::removeRedundantKnots(s, directions, tolerance); });
}
VoStatusCode Ext::fixDecreasingKnots(const VoTrimRegion* region) {
    return change(region, Surface::fixDecreasingKnots);
}
VoStatusCode Ext::verifySurface(const VoTrimRegion* region) {
    return change(region, Surface::verifySurface);
}
VoStatusCode Ext::verifyEndKnots(const VoTrimRegion* region) {
    const zq_surface* surface = api::surfaceUnder(region);
    // A periodic direction is passed on as -2 and the others as 0, the code that the short
    // periodicToNonPeriodic uses for both. The forms are read before the edit, while they still
    // tell which direction was periodic.
    const auto code = [](curveFormType form) { return form == kPeriodic ? -2 : 0; };
    return periodicToNonPeriodic(region, code(Surface::uForm(surface)), code(Surface::vForm(surface)));
}

// ---- Form

VoStatusCode Ext::periodicToNonPeriodic(const VoTrimRegion* region) {
    return periodicToNonPeriodic(region, 0, 0);
}
VoStatusCode Ext::periodicToNonPeriodic(const VoTrimRegion* region, int uCode, int vCode) {
    return change(region, [&](zq_surface* s) { return Surface::periodicToNonPeriodic(s, uCode, vCode); });
}
VoStatusCode Ext::periodicToOpenU(const VoTrimRegion* region) {
    return change(region, Surface::periodicToOpenU);
}
VoStatusCode Ext::periodicToOpenV(const VoTrimRegion* region) {
    return change(region, Surface::periodicToOpenV);
}
VoStatusCode Ext::setForm(const VoTrimRegion* region, curveFormType form, int direction) {
    return change(region, [&](zq_surface* s) { return Surface::setForm(s, form, direction); });
}
curveFormType Ext::getSrfForm(const VoTrimRegion* region, int direction, double tolerance) {
    // The queries only read, so they take the surface directly and need no range put back.
    return Surface::getSrfForm(api::surfaceUnder(region), direction, tolerance);
}
VoStatusCode Ext::getPoles(const VoTrimRegion* region, int& u, int& v) {
    return Surface::getPoles(api::surfaceUnder(region), u, v);
}

// ---- Degree, weights and rebuilds

VoStatusCode Ext::raiseDegree(const VoTrimRegion* region, int direction, int degree) {
    return change(region, [&](zq_surface* s) {
        // Directions here are 1 and 2, unlike the 0 and 1 of stretch. The test sits inside the
        // edit, so a bad region is reported ahead of a bad direction.
        const bool isDirection = direction == 1 || direction == 2;
        return isDirection ? Surface::raiseDegree(s, direction, degree) : kInvalidArgument;
    });
}
VoStatusCode Ext::isReallyRational(const VoTrimRegion* region, int& rational, double tolerance) {
    // Tested first so that a bad region gives kInvalidWrapper, whatever the query would make of
    // its surface.
    if (!VoFriend::isValid(region)) return kInvalidWrapper;
    return Surface::isReallyRational(api::surfaceUnder(region), rational, tolerance);
}
VoStatusCode Ext::fixNegativeWeights(const VoTrimRegion* region, bool all) {
    return change(region, [&](zq_surface* s) { return Surface::fixNegativeWeights(s, all); });
}
VoStatusCode Ext::rationalToNonRational(const VoTrimRegion* region, double tolerance) {
    return change(region, [&](zq_surface* s) {
        // The conversion yields a separate surface, whose content is then moved into the old one.
        // The result has to end up in s, since change goes on to compare and restore the range of
        // that same object.
        zq_surface* nearest = Surface::rationalToNonRational(s, tolerance);
        return nearest && zq_srf_transfer(&nearest, s) == 0 ? kSuccess : kFailure;
    });
}
VoStatusCode Ext::rebuildNonRational(const VoTrimRegion* region, int uDegree, int vDegree, double tolerance,
                                     int uSpans, int vSpans) {
    return change(region, [&](zq_surface* s) {
        return Surface::rebuildNonRational(s, uDegree, vDegree, tolerance, uSpans, vSpans);
    });
}
VoStatusCode Ext::convertToUniformNonRational(const VoTrimRegion* region, int uDegree, int vDegree,
                                              int uSpans, int vSpans, int directions) {
    return change(region, [&](zq_surface* s) {
        return Surface::convertToUniformNonRational(s, uDegree, vDegree, uSpans, vSpans, directions);
    });
}

// ---- Parameters

VoStatusCode Ext::reparameterizeUKnotVector(const VoTrimRegion* region, double start, double end) {
    return stretch(region, 0, start, end);
}
VoStatusCode Ext::reparameterizeVKnotVector(const VoTrimRegion* region, double start, double end) {
    return stretch(region, 1, start, end);
}

// Makes a new surface cut down to the parameter box of the region's boundaries. With a domain of
// 0..1 both ways and boundaries within 0.2..0.6, the result covers just 0.2..0.6. The region keeps
// its own surface, as the cut is made on a copy.
VoSurface* Ext::getShrunkSurface(const VoTrimRegion* region) {
    const auto* face = recordOf<zq_face>(region);
    // Without an outer boundary there is nothing to shrink to, and the result is null, not a full
    // copy.
    if (!face || !face->surface || !face->outer) return nullptr;
    const nurbs::Region used(face);
    if (used.empty()) return nullptr;
    const double *low = used.min(), *high = used.max();
    zq_surface* copy = zq_srf_copy(face->surface);
    if (zq_srf_sub_trim(copy, low[0], low[1], high[0], high[1]) == 0) return api::newSurface(copy);
    // A failed cut leaves the copy with no other owner, so it is freed here.
    zq_delete(&copy);
    return nullptr;
}
