// More about trim regions: what VoSurfaceExt does for surfaces, for the one under a region; and a program's own data.
//
// Statuses: kInvalidWrapper for a region that is gone, kInvalidArgument for arguments that make no sense, kFailure where the
// kernel can't do it. Directions are 1 for u and 2 for v. Edits change the surface in place and can't be undone.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"

struct zq_face;
struct zq_surface;

class VOREL_API VoTrimRegionExt {
 public:
    VoTrimRegionExt() = delete;

    // The kernel's objects, which stay the region's
    static zq_face* getFacePtr(const VoTrimRegion* region);
    static zq_surface* getSurfacePtr(const VoTrimRegion* region);

    static VoStatusCode numberOfBoundaries(const VoTrimRegion* region, int& count);
    /// Whether the region's normals are turned against its surface's.
    static VoStatusCode flipNormalState(const VoTrimRegion* region, int& state);
    /// u minimum, v minimum, u maximum, v maximum.
    static VoStatusCode domain(const VoTrimRegion* region, double domain[4]);
    static VoStatusCode getBoundingBox(const VoTrimRegion* region, double min[3], double max[3]);
    static curveFormType getForm(const VoTrimRegion* region, int direction);
    /// Which edges of the surface are one point: 0 none, 1 the start's, 2 the end's, 3 both.
    static int getPole(const VoTrimRegion* region, int direction);
    static VoStatusCode isRational(const VoTrimRegion* region, int& rational);
    /// Also a point, the unit normal and the unit direction of u, where wanted.
    static bool isPlanar(const VoTrimRegion* region, double tolerance, double* point, double* normal,
                         double* uDirection);

    /// The closest place of the whole surface, or kFailure when it isn't within the tolerance.
    static VoStatusCode getPointUV(const VoTrimRegion* region, const double* point, double* uv,
                                   double tolerance);
    /// The same, and it has to lie inside the region's boundaries.
    static VoStatusCode isPointOnRegion(const VoTrimRegion* region, const double* point, double* uv,
                                        double tolerance);

    /// Removes edges without length and boundaries without area, and closes small gaps.
    static VoStatusCode cleanup(const VoTrimRegion* region);
    /// Cuts the surface down to what the region uses.
    static VoStatusCode shrink(const VoTrimRegion* region, bool refit);

    /// A program's own data on the region, under a number of its choice, as those of nodes.
    static VoStatusCode blindData(const VoTrimRegion* region, int userType, long& size, const char*& data);
    static VoStatusCode setBlindData(const VoTrimRegion* region, int userType, long size, const char* data);
};
