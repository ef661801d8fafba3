// Curves and planes that know what they are, as what they are.
#pragma once
#include "files/iges/surfaces.h"

struct Attributes;

namespace iges {

/// Lines, arcs, conics and free pieces, several as one curve. None, and nothing is written, when one of them can't be had in
/// its place.
Ref addDescribedCurve(EntityList& list, const Attributes* attributes, const Placement& placement,
                      const Options& options);
Ref addPlane(EntityList& list, const Attributes* attributes, const Placement& placement);

}  // namespace iges
