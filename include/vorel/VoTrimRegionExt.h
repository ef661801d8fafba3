// More about trim regions: what VoSurfaceExt does for surfaces, for the one under a region; and a program's own data.
//
// Statuses: kInvalidWrapper for a region that is gone, kInvalidArgument for arguments that make no sense, kFailure where the
// kernel can't do it. Directions are 1 for u, 2 for v and, where several are taken, 3 for both. Edits change the surface in
// place for good: steps that know its former shape leave the history. The region's boundaries stay where they are.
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
    /// Null, too, for a region without boundaries, which is the whole surface.
    static zq_surface* getzqSurface(const VoTrimRegion* region);

    static VoStatusCode numberOfBoundaries(const VoTrimRegion* region, int& count);
    /// Whether the region's normals are turned against its surface's.
    static VoStatusCode flipNormalState(const VoTrimRegion* region, int& state);
    /// u minimum, v minimum, u maximum, v maximum. kFailure for null.
    static VoStatusCode domain(const VoTrimRegion* region, double domain[4]);
    static VoStatusCode getBoundingBox(const VoTrimRegion* region, double min[3], double max[3]);
    static curveFormType getForm(const VoTrimRegion* region, int direction);
    /// Which edges of the surface are one point: 0 none, 1 the start's, 2 the end's, 3 both.
    static int getPole(const VoTrimRegion* region, int direction);
    static VoStatusCode isRational(const VoTrimRegion* region, int& rational);
    /// Also a point, the unit normal and the unit direction of u, where wanted.
    static bool isPlanar(const VoTrimRegion* region, double tolerance, double* point, double* normal,
                         double* uDirection);

    static curveFormType getSrfForm(const VoTrimRegion* region, int direction, double tolerance);
    static VoStatusCode getPoles(const VoTrimRegion* region, int& u, int& v);
    /// Whether weights differ by more than the tolerance.
    static VoStatusCode isReallyRational(const VoTrimRegion* region, int& rational, double tolerance);
    /// The region's own surface as one that belongs to no node: edits of one show in the other. The caller deletes it.
    static VoSurface* getSurface(const VoTrimRegion* region);
    /// A copy of the surface, cut down to what the region uses, for the caller. It belongs to no node.
    static VoSurface* getShrunkSurface(const VoTrimRegion* region);

    // ---- Edits of the surface

    /// Every span becomes a Bezier patch.
    static VoStatusCode bSplineToBezierPatches(const VoTrimRegion* region);
    /// The same, and no direction is periodic afterwards.
    static VoStatusCode bSplineToBezierSpans(const VoTrimRegion* region);
    /// All copies of knots go, whatever that does to the shape: balls and tubes bulge.
    static VoStatusCode removeAllMultipleknots(const VoTrimRegion* region, int directions);
    /// The same, and the surface is rational afterwards.
    static VoStatusCode copyAndRemoveAllMultipleknots(const VoTrimRegion* region, int directions);
    static VoStatusCode removeMultipleKnotsHigherThanDegree(const VoTrimRegion* region);
    /// Removes what the shape doesn't need within the tolerance.
    static VoStatusCode removeRedundantKnots(const VoTrimRegion* region, int directions, double tolerance);
    /// Knots that fall back are mirrored at the one before.
    static VoStatusCode fixDecreasingKnots(const VoTrimRegion* region);
    /// The same, and surplus rows at the start go.
    static VoStatusCode verifySurface(const VoTrimRegion* region);
    /// Clamps the directions that aren't periodic.
    static VoStatusCode verifyEndKnots(const VoTrimRegion* region);

    static VoStatusCode periodicToNonPeriodic(const VoTrimRegion* region);
    /// Clamps the directions whose code is 0, and leaves those with -2.
    static VoStatusCode periodicToNonPeriodic(const VoTrimRegion* region, int uCode, int vCode);
    static VoStatusCode periodicToOpenU(const VoTrimRegion* region);
    static VoStatusCode periodicToOpenV(const VoTrimRegion* region);
    /// Without a look at the geometry.
    static VoStatusCode setForm(const VoTrimRegion* region, curveFormType form, int direction);

    static VoStatusCode raiseDegree(const VoTrimRegion* region, int direction, int degree);
    /// Weights that aren't above 0 become 1, or all of them. kFailure when there was nothing to set.
    static VoStatusCode fixNegativeWeights(const VoTrimRegion* region, bool all);
    /// The nearest surface without weights. kFailure when none is within the tolerance.
    static VoStatusCode rationalToNonRational(const VoTrimRegion* region, double tolerance);
    /// Fits the nearest surface without weights and with even spans (examples/fit_points.cpp). Degrees below 1 and
    /// 0 spans mean its own, fewer spans as many as the tolerance needs.
    static VoStatusCode rebuildNonRational(const VoTrimRegion* region, int uDegree, int vDegree,
                                           double tolerance, int uSpans, int vSpans);
    static VoStatusCode convertToUniformNonRational(const VoTrimRegion* region, int uDegree, int vDegree,
                                                    int uSpans, int vSpans, int directions);
    /// The same for a surface of its own, not one of a shell, with parameters that count the spans. Without `apply` it is only found out
    /// whether that can be done.
    static VoStatusCode uniformParameterizationRebuild(const VoTrimRegion* region, int uSpans, int vSpans,
                                                       int uDegree, int vDegree, int directions, bool apply);

    // ---- Parameters. All that lies in them follows: the boundaries of every region on the surface, and the curves on it.

    /// Gives a parameter another range.
    static VoStatusCode reparameterizeUKnotVector(const VoTrimRegion* region, double start, double end);
    static VoStatusCode reparameterizeVKnotVector(const VoTrimRegion* region, double start, double end);
    /// Spans get the length in their parameter that they have in space on the average: along the surface, or straight. They
    /// are Bezier patches afterwards.
    static VoStatusCode reparameterizeArcLength(const VoTrimRegion* region, double tolerance);
    static VoStatusCode reparameterizeChordLength(const VoTrimRegion* region);
    /// The same for the surfaces of all regions beside this one as well: by chords (method 0) or along the surface (1).
    static VoStatusCode reparameterize(const VoTrimRegion* region, int method, double tolerance);

    // ---- Cutting. The parts are regions next to each other, and stay so when the region's trims follow their curves.

    /// Along a line of constant parameter. The wrapper stands for a part behind it then. kFailure where the line passes it by.
    static VoStatusCode divide(const VoTrimRegion* region, int direction, double parameter);
    /// Where the region runs over the seam of a closed surface.
    static VoStatusCode dividePeriodic(const VoTrimRegion* region);
    /// Boundaries that are one closed curve get a second one.
    static VoStatusCode divideSingleBoundaries(const VoTrimRegion* region);

    // ---- Points, in the surface's own space: what its node and the groups around that do to it doesn't count.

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
    /// The same, without the boundaries that are marked for removal.
    static VoStatusCode shrinkAndReparameterize(const VoTrimRegion* region, bool refit);

    /// A program's own data on the region, under a number of its choice, as those of nodes.
    static VoStatusCode blindData(const VoTrimRegion* region, int userType, long& size, const char*& data);
    static VoStatusCode setBlindData(const VoTrimRegion* region, int userType, long size, const char* data);
};
