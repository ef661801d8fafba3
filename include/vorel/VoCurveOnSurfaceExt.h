// More that can be done with curves on surfaces. VoCurveOnSurface.h tells how they live.
//
// Nothing here is reported to VoStatusHandler. Operations answer kInvalidWrapper when the curve is gone. Changes of a curve
// that lies on a surface can be undone.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"
#include "vorel/VoZQExt.h"

struct zq_spline;
class VoTM;

class VOREL_API VoCurveOnSurfaceExt {
 public:
    VoCurveOnSurfaceExt() = delete;

    // ---- Making curves: as the operations of VoCurveOnSurface

    /// With the whole knot vector: numCVs + deg + 1 knots, as in VoCurve.
    static VoStatusCode create(VoCurveOnSurface* curve, int deg, curveFormType form, const double knots[],
                               int numCVs, const double CVs[][4]);
    /// The curves may come in any order and direction.
    static VoStatusCode createCONSFromWorldSpaceCurves(VoCurveOnSurface* curve, int count,
                                                       const VoCurve* curves[]);
    /// The wrapper stands for a closed copy afterwards. The curve before goes on existing.
    static VoStatusCode reOrient(VoCurveOnSurface* curve);

    // ---- Changes

    /// Keeps what lies between two parameters, in the curve's direction; of a periodic curve the piece across the seam. With
    /// `asGiven`, it runs from a to b. Parameters begin at 0 afterwards. kFailure when nothing would be left.
    static VoStatusCode trim(VoCurveOnSurface* curve, double a, double b, bool asGiven);
    static VoStatusCode reverse(VoCurveOnSurface* curve);
    /// In the plane of the parameters, or about any axis that keeps it. Radians; kInvalidArgument for 0, and for turns out of
    /// the plane.
    static VoStatusCode rotate(VoCurveOnSurface* curve, double* point, double* axis, double angle);

    // ---- What a curve is like

    /// 1 when it runs round counter-clockwise, closed by a line where it is open; 0 clockwise, -1 when there is no telling.
    /// The last argument has to be 0.
    static int counterClockwise(const VoCurveOnSurface* curve, const VoSurface* surface, double tolerance,
                                int reserved);
    /// kSuccess when start, middle and end lie in one place of the surface. kFailure when they don't.
    static VoStatusCode zeroLength(const VoCurveOnSurface* curve, double tolerance);
    /// The box around curves in the parameters.
    static VoStatusCode getBoundingBox(const VoCurveOnSurface* const curves[], int count, double min[2],
                                       double max[2]);
    /// Rows of u, v and the weight, where u and v are multiplied by it, and as many knots as realNumberOfKnots().
    static VoStatusCode CVsUVPosition(const VoCurveOnSurface* curve, double knots[], double CVs[][3]);
    static int realNumberOfKnots(const VoCurveOnSurface* curve);
    static bool invisible(const VoCurveOnSurface* curve);
    /// The next one on the surface; with `includeInternal`, also those that commands keep for themselves.
    static VoCurveOnSurface* nextCurveOnSurface(const VoCurveOnSurface* curve, bool includeInternal);

    static zq_spline* getSplinePtr(const VoCurveOnSurface* curve);
    static VoZQExt::VoSpline* getVoZQSpline(const VoCurveOnSurface* curve);  ///< shows it

    // ---- The parts that lie on the surface. The arrays are new, with new wrappers of curves on new nodes: the caller
    // deletes the wrappers, then the arrays with delete[]. On failure there are none.

    static VoStatusCode clipToSurface2D(const VoCurveOnSurface* curve, double tolerance, int& count,
                                        VoCurve**& curves);
    /// The same, and what they are in space, through a matrix. Null for parts that aren't one spline there.
    static VoStatusCode clipToSurfaceAffected(const VoCurveOnSurface* curve, const VoTM& tm, double tolerance,
                                              int& count, VoCurve**& uvCurves, VoCurve**& xyzCurves);

    // ---- Construction history

    /// 1 when a command reads or makes the curve, else 0; -1 when there is no curve.
    static int hasConstructionHistory(const VoCurveOnSurface* curve);
    /// Takes the commands away that make it. Undoable.
    static void deleteConstructionHistory(VoCurveOnSurface* curve);

    // ---- As those of VoCurveOnSurface

    static VoStatusCode blindData(const VoCurveOnSurface* curve, int userType, long& size, const char*& data);
    static VoStatusCode setBlindData(VoCurveOnSurface* curve, int userType, long size, const char* data);
};
