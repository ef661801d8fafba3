// Sections of what stands in its own space, with or without a node, and what trims leave. VoIntersect.h cuts whole surfaces in the world.
#pragma once
#include <list>

#include "vorel/VoObject.h"

struct zq_curve;
struct zq_ob;

class VOREL_API VoNurbsPlaneIntersection {
 public:
    VoNurbsPlaneIntersection() = delete;

    /// Appends the curves along which the plane through a point cuts a surface, or a shell, within the tolerance. They are new, in no scene
    /// yet, and the caller's to delete with their wrappers. There are none where the plane misses, or where a surface lies in it. kFailure,
    /// and nothing is appended, when a part couldn't be followed to its end. kInvalidArgument for objects that are gone.
    static VoStatusCode intersect(const VoSurface* surface, const double point[3], const double normal[3],
                                  double tolerance, std::list<VoCurve*>& pieces);
    static VoStatusCode intersect(const VoShell* shell, const double point[3], const double normal[3],
                                  double tolerance, std::list<VoCurve*>& pieces);

    /// The same for a surface, a face or a shell of the kernel. Its pieces needn't meet. Null where there is none, or it failed. The last
    /// argument has no effect.
    static zq_curve* intersect(const zq_ob* object, const double point[3], const double normal[3],
                               double tolerance, int count = 0);
};
