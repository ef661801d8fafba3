// More ways to make surfaces, and trimming them. Each of the first answers a new surface that belongs to no node yet, as a new wrapper for the caller to
// delete, and null for input that makes none. VoSurface.h tells how surfaces live and what they are made of.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"

class VOREL_API VoSurfaceExt {
 public:
    VoSurfaceExt() = delete;

    /// The arguments of VoSurface::create, for data that it turns down: neither forms nor clamped ends are checked. Knots
    /// have to ascend and weights to be above 0 all the same.
    static VoSurface* forceCreate(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                                  const double* uKnotVector, const double* vKnotVector, int uNumberOfCVs,
                                  int vNumberOfCVs, const double controlPoints[][4]);

    static VoSurface* createCone(const double* end1, double radius1, const double* end2, double radius2);
    static VoSurface* createCylinder(const double* end1, const double* end2, double radius);
    static VoSurface* createSphere(const double* centre, double radius);
    /// Parameters run from 0 to 2 pi, in u about the axis, in v about the tube. When the tube reaches the axis this is the
    /// outer part of createDegenerateTorus.
    static VoSurface* createTorus(const double* centre, const double* axis, double majorRadius,
                                  double minorRadius);
    /// A torus whose tube crosses its axis has two parts: the outer one, like an apple, and the inner one, like a lemon.
    /// Major radii below 0 only have the inner one.
    static VoSurface* createDegenerateTorus(const double* centre, const double* axis, double majorRadius,
                                            double minorRadius, bool outer);

    /// The part of a plane that covers the box between two corners.
    static VoSurface* createPlane(const double* point, const double* normal, const double* low,
                                  const double* high);
    /// The plane origin + u a + v b, large enough for all u and v that the curve has as its x and y, and 5 % more on each
    /// side. A scale above 0 multiplies it about the origin of the space.
    static VoSurface* createPlane(const double* origin, const double* a, const double* b, double scale,
                                  const VoCurve* curve);
    static VoSurface* createPlane(const double* origin, const double* a, const double* b, double scale,
                                  const VoCurveOnSurface* curve);
    /// Gives a surface such a plane in place of its own geometry, unless its parameters cover the curve already. It covers
    /// what the surface did, too. kFailure, and no change, when there is none.
    static VoStatusCode createPlaneAndReplace(VoSurface* surface, const double* origin, const double* a,
                                              const double* b, double scale, const VoCurve* curve);
    static VoStatusCode createPlaneAndReplace(VoSurface* surface, const double* origin, const double* a,
                                              const double* b, double scale, const VoCurveOnSurface* curve);

    /// The curve moved over a distance. Curves on surface count as curves in the plane of their parameters, here and below.
    static VoSurface* createSurfaceOfLinearExtrusion(const double* direction, double distance,
                                                     const VoCurve* curve);
    static VoSurface* createSurfaceOfLinearExtrusion(const double* direction, double distance,
                                                     const VoCurveOnSurface* curve);
    /// The curve turned all round the axis through two points.
    static VoSurface* createSurfaceOfRevolution(const double* axisStart, const double* axisEnd,
                                                const VoCurve* curve);
    static VoSurface* createSurfaceOfRevolution(const double* axisStart, const double* axisEnd,
                                                const VoCurveOnSurface* curve);

    /// Cuts the surface of a node to what closed curves in its parameters bound: the curve around the largest area is the
    /// outer boundary, the others are holes. More calls add more regions. Curves that run over the seam of a closed surface
    /// bound several, which meet there. The curves stay the caller's. kFailure, and the surface as it was, where they bound no
    /// region; the model then has them as new nodes called Trim_Curve, to look at. This can't be undone.
    static VoStatusCode trim3D(VoSurface* surface, int count, const VoCurveOnSurface* const curves[],
                               double tolerance);
};
