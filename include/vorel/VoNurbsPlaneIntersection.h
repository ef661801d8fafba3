// Kernel objects cut with a plane.
#pragma once
#include "vorel/export.h"

struct zq_curve;
struct zq_ob;

class VOREL_API VoNurbsPlaneIntersection {
 public:
    VoNurbsPlaneIntersection() = delete;

    /// The section of a surface, a face or a shell with the plane through a point, in the object's own space and within the tolerance.
    /// Its pieces needn't meet. It belongs to the caller. Null where there is none, or a part of it couldn't be
    /// followed to its end. The last argument has no effect.
    static zq_curve* intersect(const zq_ob* object, const double point[3], const double normal[3],
                               double tolerance, int count = 0);
};
