// Surfaces that get other parameters for good, and all that lies in them.
#pragma once
#include <functional>

#include "nurbs/fwd.h"
#include "vorel/VoStatusCode.h"

class ParameterMap;
struct Spline_surface;

namespace api {

/// Lets knots move apart without moving the surface, whose spans are Bezier patches for that. Faces on it follow, and with a record the
/// curves on the surface and what its trims remember.
VoStatusCode followLengths(Spline_surface* record, zq_surface* surface, zq_face* faces,
                           const std::function<VoStatusCode(zq_surface*)>& reparameterize);

/// Takes out rows of patches that are narrower than the tolerance. False where there are none.
bool removeMicroRows(Spline_surface* record, zq_surface* surface, zq_face* faces, double tolerance);

/// Cuts the surface down to a part of its parameters, least u and v and then the greatest, undoably.
bool cutDown(Spline_surface* record, const double part[4]);
/// The surface has become smaller: curves that lie beside it now go, undoably. Those of surfaces without a node stay.
void deleteCurvesBeside(const Spline_surface* record);

/// Takes all of that through a map, without telling anybody. The surface has its new knots already.
void carryAlong(Spline_surface* record, zq_face* faces, const ParameterMap& map);

}  // namespace api
