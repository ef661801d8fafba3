// More that can be done with surfaces: other ways to make them, the kernel's objects behind them, repairs, rebuilds, and cutting them
// up. VoSurface.h tells how surfaces live and what they are made of.
//
// New surfaces belong to no node yet; they and their wrappers are the caller's to delete. Null stands for input that makes none. They
// are in the own space of what they were made from: the node that shows that may stand elsewhere.
//
// Statuses: kInvalidWrapper for a surface that is gone, kInvalidArgument for arguments that make no sense, kFailure where it can't be
// done; nothing has changed then. Directions are 1 for u, 2 for v and, where several are taken, 3 for both.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"
#include "vorel/VoZQExt.h"

struct zq_face;
struct zq_surface;

class VOREL_API VoSurfaceExt {
 public:
    VoSurfaceExt() = delete;

    // ---- New surfaces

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
    /// With a major radius below 0 it is the outer one whatever is asked for.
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
    /// The curve turned all round the axis through two points. u runs about the axis, from 0 to 2 pi.
    static VoSurface* createSurfaceOfRevolution(const double* axisStart, const double* axisEnd,
                                                const VoCurve* curve);
    static VoSurface* createSurfaceOfRevolution(const double* axisStart, const double* axisEnd,
                                                const VoCurveOnSurface* curve);

    // ---- The kernel's objects

    /// Take the kernel's surface over: see VoZQExt.h.
    static VoSurface* constructSurface(zq_surface* surface);
    static VoSurface* constructSurface(VoZQExt::VoZQSurface* surface);
    /// The surface's own. A face is the first one that the trims leave: null for an untrimmed surface.
    static zq_surface* getSurfacePtr(const VoSurface* surface);
    static zq_face* getFacePtr(const VoSurface* surface);
    static VoZQExt::VoZQSurface* getVoZQSurfacePtr(
        const VoSurface* surface);  ///< include VoZQSurface.h to own it
    static VoZQExt::VoFace* getVoZQFacePtr(const VoSurface* surface);
    /// Put what they take over into the scene, on a new node. A face brings its ring and their surface along; one without boundaries
    /// is an untrimmed surface. The last argument has no effect.
    static VoSurfaceNode* createSurfaceNode(zq_surface* surface, const char* name = nullptr);
    static VoSurfaceNode* createSurfaceNode(zq_face* face, const char* name = nullptr, bool keep = true);

    // ---- What a surface is like

    /// u minimum, v minimum, u maximum, v maximum.
    static VoStatusCode domain(const VoSurface* surface, double domain[4]);
    /// Around the control vertices, in the surface's own space.
    static VoStatusCode getBoundingBox(const VoSurface* surface, double min[3], double max[3]);
    /// As its geometry has it, within a tolerance; uForm and vForm as it is kept.
    static curveFormType getForm(const VoSurface* surface, int direction);
    static curveFormType getSrfForm(const VoSurface* surface, int direction, double tolerance);
    static curveFormType uForm(const VoSurface* surface);
    static curveFormType vForm(const VoSurface* surface);
    /// Which edges are one point: 0 none, 1 the start's, 2 the end's, 3 both.
    static int getPole(const VoSurface* surface, int direction);
    static VoStatusCode getPoles(const VoSurface* surface, int* u, int* v);
    /// Also a point, the unit normal and the unit direction of u, where wanted.
    static bool isPlanar(const VoSurface* surface, double tolerance, double* point, double* normal,
                         double* uDirection);
    /// Whether weights differ from 1, by more than the tolerance.
    static VoStatusCode isRational(const VoSurface* surface, int* rational);
    static VoStatusCode isReallyRational(const VoSurface* surface, int* rational, double tolerance);

    // ---- Repairs and rebuilds. They can be undone for surfaces in the scene, but for what "for good" is said of. Trims and curves on
    // the surface stay where they are on it. The model isn't told of all that follows: programs do that when they are through, with
    // VoDagNode::sendGeometryModifiedMessage. What VoTrimRegionExt has under the same name is told there.

    static VoStatusCode bSplineToBezierPatches(VoSurface* surface);
    /// The same without periodic directions; answers a new wrapper of the same surface.
    static VoSurface* bSplineToBezierSpans(VoSurface* surface);
    /// All copies of knots go, whatever that does to the shape: balls and tubes bulge.
    static VoStatusCode removeAllMultipleknots(VoSurface* surface, int directions);
    static VoStatusCode removeMultipleKnotsHigherThanDegree(VoSurface* surface);
    static VoStatusCode removeRedundantKnots(VoSurface* surface, int directions, double tolerance);
    static VoStatusCode fixDecreasingKnots(VoSurface* surface);
    static VoStatusCode verifySurface(VoSurface* surface);
    static VoStatusCode verifyEndKnots(VoSurface* surface);

    static VoStatusCode periodicToNonPeriodic(VoSurface* surface);
    static VoStatusCode periodicToNonPeriodic(VoSurface* surface, int uCode, int vCode);
    static VoStatusCode periodicToOpenU(VoSurface* surface);
    static VoStatusCode periodicToOpenV(VoSurface* surface);
    /// Directions that only claim to be periodic are closed afterwards: kFailure tells that there were any.
    static VoStatusCode verifyPeriodic(VoSurface* surface);
    static VoStatusCode setForm(VoSurface* surface, curveFormType form, int direction);
    /// As the geometry has it within the tolerance.
    static VoStatusCode setSrfForm(VoSurface* surface, double tolerance);

    static VoStatusCode raiseDegree(VoSurface* surface, int direction, int degree);
    static VoStatusCode fixNegativeWeights(VoSurface* surface, bool all);
    /// So many even spans: 0 for the present ones, below 0 for as many as the tolerance needs. kFailure, and no change, when the result
    /// would be further off, or have more than a million patches. A degree below 1 stays what it is.
    ///
    /// Of degree 1 with measured points as vertices, a surface is fitted through them so: examples/fit_points.cpp. The points have to be
    /// about twice as many as the vertices of the result in each direction. With fewer, the flat pieces between them count as its shape.
    static VoStatusCode rebuildNonRational(VoSurface* surface, int uDegree, int vDegree, double tolerance,
                                           int uSpans, int vSpans);
    /// Even spans, however far off that is. Degrees below 1 stay; spans below 1 are as many as leave the number of vertices as it is.
    static VoStatusCode convertToUniformNonRational(VoSurface* surface, int uDegree, int vDegree, int uSpans,
                                                    int vSpans, int directions);
    /// The same, with parameters that count the spans. Without `apply` it is only found out whether that can be done.
    static VoStatusCode uniformParameterizationRebuild(VoSurface* surface, int uSpans, int vSpans,
                                                       int uDegree, int vDegree, int directions, bool apply);

    /// New surfaces; the one given stays.
    static VoSurface* copyAndRemoveAllMultipleknots(const VoSurface* surface, int directions);
    static VoSurface* rationalToNonRational(const VoSurface* surface, double tolerance);

    // ---- Parameters

    static VoStatusCode reparameterizeUKnotVector(VoSurface* surface, double start, double end);
    static VoStatusCode reparameterizeVKnotVector(VoSurface* surface, double start, double end);
    /// From 0 to 1 both, and none is periodic.
    static VoStatusCode normalizeParameters(VoSurface* surface);
    /// A direction from a to b runs from -b to -a afterwards.
    static VoStatusCode reverseDirectionU(VoSurface* surface);
    static VoStatusCode reverseDirectionV(VoSurface* surface);
    static VoStatusCode reparameterizeArcLength(VoSurface* surface, double tolerance);  ///< for good
    static VoStatusCode reparameterizeChordLength(VoSurface* surface);                  ///< for good

    // ---- The curves that bound trims, for good. kFailure for a surface that is gone

    static VoStatusCode convertEdgesToNonRational(VoSurface* surface);
    /// A knot wherever they, and other curves on the surface, cross one of its knot lines.
    static VoStatusCode addKnotsToEdgesAtSurfaceIsoParms(VoSurface* surface);

    // ---- Cutting a surface up, or down. Curves that don't lie on it any more go.

    /// The surface keeps the part before t, the one behind it is new. Null for trimmed surfaces.
    static VoSurface* divide(VoSurface* surface, int direction, double t);
    /// In the middle of each closed direction, as long as it is wider than the tolerance, or between two poles. The other parts are new
    /// nodes behind the surface's. kFailure where there is nothing to cut.
    static VoStatusCode splitClosedBasis(VoSurface* surface, double tolerance);
    static VoStatusCode splitDoublePoles(VoSurface* surface);

    // Those of a trimmed surface are cut for good. kFailure without trims.

    /// Regions that run across a seam are cut there.
    static VoStatusCode dividePeriodic(VoSurface* surface);
    /// The parts aren't joined to each other any more.
    static VoStatusCode dividePeriodic2(VoSurface* surface);
    /// In the middle of each closed direction. The second argument has no effect.
    static VoStatusCode splitSurface(VoSurface* surface, bool reserved = false);

    /// The same as dividePeriodic2 for surfaces that close within the tolerance. kFailure for others.
    static VoStatusCode removeHandles(VoSurface* surface, double tolerance);
    /// Rows of patches that are narrower than the tolerance go, for good. kFailure where there are none.
    static VoStatusCode removeMicroPatches(VoSurface* surface, double tolerance);

    // ---- Trimming

    /// Cuts the surface down to what its trims use.
    static VoStatusCode shrinkSrfFaces(VoSurface* surface, bool refit);
    /// The same with a narrow margin. What construction history the surface has ends.
    static VoStatusCode shrinkToBoundary(VoSurface* surface);
    /// The same for a trim that is a rectangle in the parameters; kFailure for others. With `untrim` 1 no trim is left.
    static VoStatusCode shrinkSurface(VoSurface* surface, int untrim);
    /// Whether the face is its whole surface: without boundaries, or with one that runs along the surface's sides.
    static bool doNotNeedToTrimSurface(const zq_face* face, double tolerance);
    /// kSuccess when the curve is a rectangle in the parameters. The surface is cut down to it, and needs no trim then.
    static VoStatusCode doNotNeedToTrimSurface(VoSurface* surface, const VoCurveOnSurface* curve);
    /// The curves on a trimmed surface cut it into regions, and the one in the middle of its first face becomes a surface on a node of its
    /// own. Nothing happens where they don't. The new surface goes on with the shape and place of this one, and ends where this one begins,
    /// until it is moved or cut down, or VoDagNodeExt::deleteHistory lets it go: what is done to its vertices before that doesn't last.
    static VoStatusCode extractRegions(VoSurface* surface);

    /// Cuts the surface of a node to what closed curves in its parameters bound: the curve around the largest area is the
    /// outer boundary, the others are holes. So a window alone leaves the pane; the door takes its outline as well. More calls
    /// add what isn't there yet. Curves that run over the seam of a closed surface bound several, which meet there. The curves stay
    /// the caller's, and the surface doesn't follow them. kFailure, and the surface as it was, where all of it is there, or
    /// where they bound no region; the model then has them as new nodes called Trim_Curve, to look at.
    ///
    /// This can't be undone, nor can anything before it when a command reads the surface.
    static VoStatusCode trim3D(VoSurface* surface, int count, const VoCurveOnSurface* const curves[],
                               double tolerance);

    // ---- For programs that ask for it

    /// Whether projections may tell of themselves on the status line. Answers what was set before.
    static bool setShowProjectStatusLineInfo(bool show);
    /// Always kFailure: surfaces aren't picked in windows here.
    static VoStatusCode clickSurfaceIntersection(VoWindow* window, VoSurface* surface, short x, short y,
                                                 double& u, double& v);
};
