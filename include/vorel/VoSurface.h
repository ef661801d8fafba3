// A surface: one NURBS, on a surface node of the scene or not in the scene yet. VoObject.h tells how wrappers live.
//
//     VoSurface sphere;
//     sphere.createSphere(centre, 10);
//     VoSurfaceNode node;
//     node.create(&sphere);
//
// A new surface belongs to no node. VoSurfaceNode::create puts it into the scene; until then it lives until deleteObject(),
// whatever becomes of its wrappers. An undo only takes it out of the scene again, unless the same step has made it: then it goes.
//
// Control vertices are rows of x, y, z and the weight w, where x, y and z are already multiplied by w. In arrays v runs
// faster: vertex (i, j) is row i * vNumber + j. Knots are those that bound the spans: one more than there are spans. The
// real knot vector has the knots outside the domain and every repetition, too, but for the outermost two, which have no
// effect: it has `degree - 1` values more than there are vertices in its direction.
//
// Edges are numbered 0 v start, 1 u end, 2 v end, 3 u start.
//
// Operations answer kInvalidWrapper, null, -1 or false when the surface is gone. Wrappers that they answer are new ones,
// for the caller to delete. Changes of surfaces in the scene can be undone.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoDisplayModeType.h"
#include "vorel/VoObject.h"

struct VoRenderInfo;
class VoTM;

class VOREL_API VoSurface : public VoObject {
 public:
    /// Stands for nothing yet.
    VoSurface();
    ~VoSurface() override;

    VoObjectType type() const override;
    /// Deletes the surface, with its node when it has one.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    // ---- Making surfaces. The wrapper stands for the new surface afterwards; the one that it stood for goes on existing.
    // When an operation fails nothing changes: kInvalidArgument for input that makes no surface (VoStatusHandler tells what
    // is wrong), kNotCreated without memory.

    /// From control vertices and whole knot vectors: each has `degree + 1` values more than there are vertices in its direction. The
    /// outermost two have no effect, but have to go with the others: vo_RealKnotVector fills them in. Open and closed directions have
    /// clamped ends, a closed one ends in its first row, and a periodic one with its first `degree` rows and knots once more.
    VoStatusCode create(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                        const double* uKnotVector, const double* vKnotVector, int uNumberOfCVs,
                        int vNumberOfCVs, const double controlPoints[][4]);
    /// With the knots that bound the spans alone. An open or closed direction has as many spans as vertices less the
    /// degree; a periodic one has a span for each row, and no row twice. The multiplicities have no effect.
    VoStatusCode create(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                        int uNumberOfKnots, int vNumberOfKnots, const double* uKnotVector,
                        const double* vKnotVector, int uNumberOfCVs, int vNumberOfCVs,
                        const double controlPoints[][4], const int* uMultiplicity = nullptr,
                        const int* vMultiplicity = nullptr);

    /// Radii have to be above 0, and the ends apart.
    VoStatusCode createCone(const double* end1, double radius1, const double* end2, double radius2);
    VoStatusCode createCylinder(const double* end1, const double* end2, double radius);
    VoStatusCode createSphere(const double* centre, double radius);
    /// The part of a torus between two angles about its axis, which count from the direction `start`, and two about its
    /// tube, which count from the outer side. Angles are radians.
    VoStatusCode createTorus(const double* centre, const double* axis, double majorRadius, double minorRadius,
                             const double* start, double uStart, double uEnd, double vStart, double vEnd);
    // Curves count as they are in their own space here: the nodes that show them may stand elsewhere.

    /// The curve moved over a distance. kFailure for a curve without a spline, and for a line along which it would move, or about which
    /// it would turn, here and below.
    VoStatusCode createLinearExtrusionSurface(const double* direction, double distance, const VoCurve* curve);
    /// The curve turned about the axis through two points: all round (u is the angle), or from one angle to another in degrees (v is):
    /// kNotCreated where these are the same, or more than a turn apart.
    VoStatusCode createRevolvedSurface(const double* axisStart, const double* axisEnd, const VoCurve* curve);
    VoStatusCode createRevolvedSurface(const double* axisStart, const double* axisEnd, double startAngle,
                                       double endAngle, const VoCurve* curve);

    /// The same as create, but the node that shows this surface shows the new one instead, and all its wrappers stand for
    /// that, where the node stands: points are in its own space. Trims and curves on it keep their shares of the
    /// ranges of u and v. A surface without a node stays as it is: kSuccess all the same.
    VoStatusCode replace(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                         const double* uKnotVector, const double* vKnotVector, int uNumberOfCVs,
                         int vNumberOfCVs, const double controlPoints[][4]);
    VoStatusCode replace(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                         int uNumberOfKnots, int vNumberOfKnots, const double* uKnotVector,
                         const double* vKnotVector, int uNumberOfCVs, int vNumberOfCVs,
                         const double controlPoints[][4], const int* uMultiplicity = nullptr,
                         const int* vMultiplicity = nullptr);

    // ---- Degree, knots and form

    int uDegree() const;
    int vDegree() const;
    /// kClosed where all rows end in the vertex that they begin with. kInvalidCurve when the surface is gone.
    curveFormType uForm() const;
    curveFormType vForm() const;
    int uNumberOfSpans() const;
    int vNumberOfSpans() const;
    int uNumberOfKnots() const;
    int vNumberOfKnots() const;
    int realuNumberOfKnots() const;
    int realvNumberOfKnots() const;
    /// Arrays have room for as many values as there are. kInvalidArgument for null, here and below.
    VoStatusCode uKnotVector(double knots[]) const;
    VoStatusCode vKnotVector(double knots[]) const;
    VoStatusCode realuKnotVector(double knots[]) const;
    VoStatusCode realvKnotVector(double knots[]) const;

    // ---- Control vertices. Those that a periodic direction repeats at its end count once, except "InclMultiples".

    int uNumberOfCVs() const;
    int vNumberOfCVs() const;
    int uNumberOfCVsInclMultiples() const;
    int vNumberOfCVsInclMultiples() const;
    VoSurfaceCV* firstCV() const;
    /// Counted from 0. Null when there is none.
    VoSurfaceCV* getCV(int uIndex, int vIndex) const;

    // All at once. Arrays have a row for each vertex; each row and column gets the multiplicity 1.

    /// "InclMultiples" needs a node: kFailure. Without one the other form answers the surface's own space.
    VoStatusCode CVsWorldPosition(double CVs[][4], int uMultiplicity[], int vMultiplicity[]) const;
    VoStatusCode CVsWorldPositionInclMultiples(double CVs[][4]) const;
    /// Through a matrix of the caller's.
    VoStatusCode CVsAffectedPosition(const VoTM& tm, double CVs[][4], int uMultiplicity[],
                                     int vMultiplicity[]) const;
    VoStatusCode CVsAffectedPositionInclMultiples(const VoTM& tm, double CVs[][4]) const;
    /// In the node's own space, before clusters move them.
    VoStatusCode CVsUnaffectedPosition(double CVs[][4], int uMultiplicity[], int vMultiplicity[]) const;
    VoStatusCode CVsUnaffectedPositionInclMultiples(double CVs[][4]) const;

    // ---- Points and measures, in the node's own space or in that of the world. VoSurfaceExt::domain tells the ranges of u and v,
    // VoMeasure::minDist the parameters of the place nearest to a point of the world. Below instances the world's is the place of the
    // first one: see VoDagNode::affectedTransformationMatrix for the others.

    /// The point, the derivatives and the unit normal. Each may be null. Where the surface has an edge, the side flags ask for what lies
    /// before the parameter. kFailure where it has no normal and one is asked for. Beyond its borders it goes on as nobody drew it;
    /// kFailure where that is further than a number tells.
    VoStatusCode eval(double u, double v, bool worldSpace, double P[3], double Pu[3], double Pv[3],
                      double N[3], bool sideU = false, bool sideV = false) const;
    /// Of what the trims leave. kInvalidArgument unless the tolerance is above 0; the result is right within 0.001
    /// whatever it is.
    VoStatusCode area(double& area, bool worldSpace, double tolerance) const;
    /// The length of all four edges or, of a trimmed surface, of the outer boundaries without seams.
    VoStatusCode circumference(double& length, bool worldSpace, double tolerance) const;
    /// The trims leave the point at these parameters. Always true for an untrimmed surface.
    bool isPointActive(double u, double v) const;

    // ---- Changing the surface. Where nothing else is said its shape stays the same, and kFailure stands for a surface that
    // can't be changed so.

    enum Direction : int { kU = 0, kV = 1 };

    /// Before clusters move them, in the order in which CVsUnaffectedPosition answers them. Those that a periodic direction
    /// repeats follow; "InclMultiples" has rows for them all the same. kFailure without a node.
    VoStatusCode setCVsUnaffectedPosition(const double CVs[][4]);
    VoStatusCode setCVsUnaffectedPositionInclMultiples(const double CVs[][4]);

    /// The same number of knots as there are. They mustn't fall, and in u the first and the last span mustn't be empty. The shape
    /// changes. kFailure for a trimmed surface, here and below.
    VoStatusCode setuKnotVector(const double knots[]);
    VoStatusCode setvKnotVector(const double knots[]);
    /// Nothing is checked here: a surface with falling knots has no points, or wrong ones, until it gets others.
    VoStatusCode setRealuKnotVector(const double knots[]);
    VoStatusCode setRealvKnotVector(const double knots[]);

    /// A knot at a parameter. Where there is one, the surface can be bent to an edge afterwards. kFailure without a node.
    VoStatusCode insert(double parameter, Direction direction);
    /// Clamps the ends of the directions whose code is 0; -2 leaves one as it is. A periodic one is closed then.
    VoStatusCode periodicToNonPeriodic(int uCode, int vCode);
    VoStatusCode periodicToNonPeriodic();
    /// Turns directions round, with the trims and curves on the surface; the range of the parameters stays. kFailure without a
    /// node.
    VoStatusCode reverseDirection(bool u, bool v);
    /// A surface close to this one, with even spans in the directions asked for and without weights, on a new node for the caller to
    /// delete. There the parameters count the spans unless they are kept. Trims and curves on surface come along, the transform of
    /// this one's node doesn't.
    VoStatusCode uniformRebuild(VoSurfaceNode*& newNode, int uSpans, int vSpans, bool inU, bool inV,
                                bool keepParameterization) const;
    /// Spreads the knots that lie together at ends: 1 u start, 2 v start, 4 u end, 8 v end, or a sum of them. Each distance leads
    /// from one knot to the next one outwards, one less than the degree; without any, they are as far apart as the knots inside.
    /// kInvalidArgument for periodic directions.
    VoStatusCode unpileEndKnots(int whichEnds, const double* distances = nullptr);

    // ---- Trims and curves on surface

    /// Puts a curve that lies on no surface on this one. kFailure for one that lies on a surface already. An undo takes it off again.
    VoStatusCode addCurveOnSurface(VoCurveOnSurface* curve);
    /// Takes one off again, unless it bounds a trim: kInvalidArgument. It goes on existing, without its construction history. This
    /// can't be undone.
    VoStatusCode removeCurveOnSurface(VoCurveOnSurface* curve);

    // Curves that follow from others are drawn on the surface, which needs a node. With `keepHistory` they are drawn anew whenever
    // what they come from changes. They are as near as the option "mo_tol_trim_crv_fit" says, in cm. kFailure where there are none.

    /// The curve moved along the direction, both ways, to where it meets the surface. With history, the direction stays while one of
    /// the two is moved. It turns with both, in a group or one after the other, and comes back with them.
    VoStatusCode project(const VoCurveNode* curve, const double direction[3], bool keepHistory = false);
    /// Where the surface's normals lead to the curve.
    VoStatusCode projectNormal(const VoCurveNode* curve, bool keepHistory = false);
    /// Where the surfaces meet. The curves are drawn on both.
    VoStatusCode intersect(const VoSurface* other, bool keepHistory = false);

    /// Leaves what the curves bound: each is closed, by a line where it has to be, and the one around the largest area is the
    /// outline, the others are holes. More calls add what isn't there yet. The curves count as bounding a trim then. When those
    /// that lie on the surface move, it is trimmed anew, unless a line had to close one. kFailure, and the surface as it was,
    /// where they bound nothing, or nothing more. The last argument has no effect. This can't be undone, here and below,
    /// nor can anything before it when a command reads the surface or the surface follows curves already.
    VoStatusCode trim(int count, const VoCurveOnSurface* const curves[], bool outerFirst = false);
    /// With boundaries that are made of several curves each, one behind the other: as many as `counts` says.
    VoStatusCode trim(int count, const int counts[], const VoCurveOnSurface* const curves[]);
    /// The curves on the surface cut what the trims leave into regions, and those that hold one of the points stay; without `keep`, they
    /// go. Curves that have bounded a trim cut no more, unless they enclose a point with others: that trim goes on with it then. Ends that
    /// miss a neighbour by up to the option "mo_tol_cos_gap" reach it. kInvalidArgument for points beside the surface, kFailure where no
    /// region would go or none would stay. This can be undone.
    /// When the curves change, the surface is trimmed anew, on the same side of each curve and of each surface that cuts: the points no
    /// longer count, and who turns or mirrors what cuts turns or mirrors that side. Of the two walls of a tube or a ball, a hole stays in
    /// the one that it was cut out of. A hole closes while what cut it lies beside the surface. Where nothing would be left of that, the
    /// last cut stays.
    VoStatusCode trim(int count, const double* u, const double* v, bool keep = true);
    /// A new surface of the same shape that belongs to no node and has its own four edges as a trim. Null for a trimmed one.
    VoSurface* untrimmedToTrimmedSurface() const;
    /// The region that such a new surface of this one would have; its surface goes with this wrapper. Null for a trimmed one.
    VoTrimRegion* trimSurfaceToRegion() const;

    // ---- Boundaries as curves. Each call puts a new curve into the scene, on a node of its own, and answers it. Null, and
    // nothing new, where there is none.

    /// All edges in a row, in the world or in the parameter plane.
    VoCurve* getModelSpaceSurfaceBoundary() const;
    VoCurve* getParamSpaceSurfaceBoundary() const;
    /// One edge, with the same parameters in both.
    VoCurve* localBoundary(int edge) const;
    VoCurve* parameterBoundary(int edge) const;

    // ---- What belongs to the surface

    /// Null for a surface without a node.
    VoSurfaceNode* surfaceNode() const;
    VoCurveOnSurface* firstCurveOnSurface() const;
    /// Null for an untrimmed surface.
    VoTrimRegion* firstTrimRegion() const;
    bool trimmed() const;
    /// What it was built as; null when nothing is known of that.
    VoAttributes* firstAttribute() const;
    /// A command with construction history made the surface.
    bool isConstructionHistoryResultingSurface() const;
    /// Curves on surface lie on it, and it isn't trimmed.
    bool isTargetSurface() const;

    /// Hull, edit points, key points and CVs. Other modes are never set.
    bool isDisplayModeSet(VoDisplayModeType mode) const;
    /// kInvalidArgument for other modes. Surfaces without a node have no modes: kSuccess all the same.
    VoStatusCode setDisplayMode(VoDisplayModeType mode, bool on);

    // ---- Its looks. None of this can be undone. Layers are walked from the top down; null when there is none.

    /// The only one from now on. kFailure without a node.
    VoStatusCode assignShader(const VoShader* shader);
    /// The shader that it shows.
    VoStatusCode assignSwitchShader(const VoSwitchShader* shader);
    /// On top of those that are there.
    VoStatusCode layerShader(const VoShader* shader);
    VoShader* firstShader() const;
    /// The first one for null.
    VoShader* nextShader(const VoShader* shader) const;
    /// Lets the wrapper stand for the next one. kFailure at the end.
    VoStatusCode nextShaderD(VoShader* shader) const;
    /// Through which its shaders came.
    VoLayeredShader* getLayeredShader() const;
    VoSwitchShader* getSwitchShader() const;
    /// kFailure without a node. Setting answers kInvalidArgument, and changes nothing, for numbers out of their ranges.
    VoStatusCode renderInfo(VoRenderInfo& info) const;
    VoStatusCode setRenderInfo(const VoRenderInfo& info);

    /// Off: what depends on the surface waits until this wrapper's updates are on again.
    VoStatusCode doUpdates(bool on);

 private:
    friend class VoFriend;

    VoStatusCode standFor(struct zq_surface* surface);
    VoStatusCode putOnNode(struct zq_surface* surface);
    template <class Report, class Edit>
    VoStatusCode change(Report vertices, int error, Edit edit);
    VoStatusCode setCVs(const double (*CVs)[4], int rowLength);
    VoStatusCode setKnots(bool v, const double* knots);
    VoStatusCode setRealKnots(bool v, const double* knots);
    void updatePerform();

    bool m_immediate = true;
    bool m_pending = false;
};
