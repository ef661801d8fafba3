// New surfaces of programs: geometry records that no node shows yet.
#pragma once
#include <cstdint>

#include "nurbs/fwd.h"

struct Spline_surface;
class VoSurface;

namespace api {

/// Both take the surface over. Null for null.
Spline_surface* newSurfaceRecord(zq_surface* surface);
/// With a new wrapper of it. Null, and nothing is left, while there is no universe to file it in.
VoSurface* newSurface(zq_surface* surface);

/// The same with trims: takes a ring of faces over, which brings its surface along. On failure it stays the caller's.
VoSurface* newTrimmedSurface(zq_face* faces);

/// Where trims and curves on a surface lie once it has another one in its place.
enum class OnSurface : uint8_t {
    StayAsFar,  ///< along its ranges, whatever these are
    StayAtUV,
};
/// Gives a record another surface in place of its own, undoably where a node shows it.
void replaceSurface(Spline_surface* record, zq_surface* surface, OnSurface things = OnSurface::StayAsFar);

/// Whether a curve lies on a line: what moves along it, or turns about it, leaves no surface behind.
bool keepsTo(const double* point, const double* direction, const zq_spline* curve);
/// The curve moved over a distance, which is the range of v. Below 0 it moves the other way.
zq_surface* newExtrusion(const double* direction, double distance, const zq_spline* curve);
/// The curve turned all round the axis.
zq_surface* newRevolution(const double* axisStart, const double* axisEnd, const zq_spline* curve);

}  // namespace api
