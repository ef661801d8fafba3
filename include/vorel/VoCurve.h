// A curve: one NURBS, on a curve node of the scene or not in the scene yet. VoObject.h tells how wrappers live.
//
//     VoCurve line;
//     line.createLine(start, end);
//     VoCurveNode node;
//     node.create(&line);
//
// A new curve belongs to no node. VoCurveNode::create puts it into the scene; until then it lives until deleteObject(),
// whatever becomes of its wrappers. An undo only takes it out of the scene again, unless the same step has made it: then it goes.
//
// Control vertices are rows of x, y, z and the weight w, where x, y and z are already multiplied by w. Knots are those of
// the edit points, one at each end of a span: one more than there are spans. The real knot vector has
// the knots outside the domain and every repetition, too, but not the outermost two, which have no effect.
//
// Operations answer kInvalidWrapper, null, -1 or false when the curve is gone. Wrappers that they answer are new ones, for
// the caller to delete. Changes of curves in the scene can be undone; they end what the curve is known to have been built
// as (see VoAttributes).
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoDisplayModeType.h"
#include "vorel/VoObject.h"

struct Attributes;
struct zq_spline;
class VoIterator;
class VoTM;

/// What VoCurve::append puts behind the end.
enum VoPointType : int {
    kCV = 0,         ///< a control vertex
    kEditPoint = 1,  ///< a point that the curve passes through
};

class VOREL_API VoCurve : public VoObject {
 public:
    /// Stands for nothing yet.
    VoCurve();
    ~VoCurve() override;

    VoObjectType type() const override;
    /// Deletes the curve, with its node when it has one.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    // ---- Making curves. The wrapper stands for the new curve afterwards; the curve that it stood for goes on existing.
    // When an operation fails nothing changes. kNotCreated: no memory. Curves through points are those of VoBlendCurve.

    /// From control vertices and the knots of the edit points. An open or closed curve has `numControlPts - deg` spans,
    /// and a closed one ends in its first vertex; a periodic one has a span for each vertex. `numKnots` is one more than
    /// there are spans. Each multiplicity, if given, has to lie between 1 and 3; it has no effect.
    VoStatusCode create(int deg, curveFormType form, int numKnots, const double knotVector[],
                        int numControlPts, const double controlPoint[][4],
                        const int multiplicity[] = nullptr);
    /// With `numControlPts + deg + 1` knots. The first and the last have no effect, but have to go with the others: vo_RealKnotVector fills
    /// them in. Here the vertices of a periodic curve end with its first `deg` ones once more.
    VoStatusCode create(int deg, curveFormType form, const double knotVector[], int numControlPts,
                        const double controlPoint[][4]);

    /// An arc that turns from one angle to another (radians, right-handed about the normal). Angles count from the
    /// direction to `reference`, which needn't lie on the arc. `dimension`: 3, or 2 for points in the plane z = 0.
    /// kFailure when there is no such arc.
    VoStatusCode createArc(const double* center, const double* normal, const double* reference, double radius,
                           double startAngle, double endAngle, int dimension, bool makeCubic);
    /// Through three points, `other` lying between the ends; with `circle` the whole circle. kFailure for points on a
    /// line.
    VoStatusCode createArc(const double start[3], const double end[3], const double other[3], bool circle);
    /// The part of a x² + b xy + c y² + d x + e y + f = 0, in the plane z = 0, from one point to another, or between the places beside
    /// which these lie; on circles and ellipses counter-clockwise, all round when both are the same. kFailure for equations of lines.
    VoStatusCode createConic(double a, double b, double c, double d, double e, double f,
                             const double start[2], const double end[2]);
    /// Axes are half axes, as long as they are given. The ellipse turns from the major to the minor one, from the
    /// direction of one point to that of another; it is a whole one when they agree.
    VoStatusCode createEllipse(const double center[3], const double majorAxis[3], const double minorAxis[3],
                               const double start[3], const double end[3]);
    /// The major axis leads to the branches. The points choose the branch and how far it reaches.
    VoStatusCode createHyperbola(const double center[3], const double majorAxis[3], const double minorAxis[3],
                                 const double start[3], const double end[3]);
    VoStatusCode createParabola(const double vertex[3], const double focus[3], const double start[3],
                                const double end[3]);
    /// Of degree 3. kNotCreated for points closer than 1e-6. kFailure for a VoFace.
    VoStatusCode createLine(const double start[3], const double end[3]);
    /// A curve of a single control vertex.
    VoStatusCode createPoint(const double point[3]);

    /// The same as create, but the node that shows this curve shows the new one instead, and all its wrappers stand for
    /// that, where the node stands: points are in its own space, and where they are to be seen, whatever clusters do. Single vertices
    /// leave their clusters, unless only their places or the knots are others and the former curve wasn't made as a line, an arc or
    /// the like. A curve without a node stays as it is: kSuccess all the same. For the second form, a new curve without a node
    /// tells its vertices by CVsUnaffectedPositionInclMultiples, and by realKnotVector all knots but the first and the last.
    VoStatusCode replace(int deg, curveFormType form, int numKnots, const double knotVector[],
                         int numControlPts, const double controlPoint[][4],
                         const int multiplicity[] = nullptr);
    VoStatusCode replace(int deg, curveFormType form, const double knotVector[], int numControlPts,
                         const double controlPoint[][4]);

    // ---- Degree, knots and form

    int degree() const;
    int numberOfSpans() const;
    int numberOfKnots() const;
    int realNumberOfKnots() const;
    /// kOpen when the curve is gone.
    curveFormType form() const;
    /// Arrays have room for as many values as there are. kInvalidArgument for null, here and below.
    VoStatusCode knotVector(double knots[]) const;
    VoStatusCode realKnotVector(double knots[]) const;
    /// The same number of knots as there are; the first and the last span mustn't be empty.
    VoStatusCode setKnotVector(const double knots[]);
    /// The knots mustn't fall. The curve counts as open afterwards, or as closed where its ends meet.
    VoStatusCode setRealKnotVector(const double knots[]);

    // ---- Control vertices. Those that a periodic curve repeats at its end count once, except "InclMultiples".

    /// -1 also for a curve without a node.
    int numberOfCVs() const;
    int numberOfCVsInclMultiples() const;
    VoCurveCV* firstCV() const;
    /// Counted from 0. Null when there is none.
    VoCurveCV* getCV(int index) const;
    /// `result` is what the iterator answered last.
    VoStatusCode applyIteratorToCVs(VoIterator* iterator, int& result) const;

    // All at once. Arrays have a row for each vertex; each gets the multiplicity 1. A curve without a node has no place in the world:
    // kFailure, but for CVsUnaffectedPositionInclMultiples and CVsAffectedPositionInclMultiples.

    VoStatusCode CVsWorldPosition(double CVs[][4], int multiplicity[]) const;
    VoStatusCode CVsWorldPositionInclMultiples(double CVs[][4]) const;
    /// Through a matrix of the caller's.
    VoStatusCode CVsAffectedPosition(const VoTM& tm, double CVs[][4], int multiplicity[]) const;
    VoStatusCode CVsAffectedPositionInclMultiples(const VoTM& tm, double CVs[][4]) const;
    /// In the node's own space, before clusters move them.
    VoStatusCode CVsUnaffectedPosition(double CVs[][4], int multiplicity[]) const;
    VoStatusCode CVsUnaffectedPositionInclMultiples(double CVs[][4]) const;
    /// As many rows as numberOfCVs(), in both.
    VoStatusCode setCVsUnaffectedPosition(const double CVs[][4]);
    VoStatusCode setCVsUnaffectedPositionInclMultiples(const double CVs[][4]);

    // ---- Points and measures, in the node's own space or in that of the world. Tolerances have to be above 0. VoCurveExt::domain
    // tells the range of the parameter. Below instances the world's is the place of the first one: see
    // VoDagNode::affectedTransformationMatrix for the others.

    /// The point at a parameter, and the first derivative. Either may be null. Beyond its ends a curve goes on as nobody drew it;
    /// kFailure where that is further than a number tells.
    VoStatusCode eval(double t, bool worldSpace, double P[3], double dP[3]) const;
    /// The point at a length from the start, and its parameter. Those of the nearer end where the curve isn't that long.
    VoStatusCode eval(double length, double P[3], double& t, bool worldSpace, double tolerance) const;
    VoStatusCode length(double& length, bool worldSpace, double tolerance) const;
    /// Of the curve's plane, in its own space; the curve runs counter-clockwise about it. kFailure for straight lines, and without a plane.
    VoStatusCode normal(double normal[3]) const;

    // ---- Changing the curve. kFailure for a curve without a node, where nothing else is said. (Those that the library
    // hands out as the program's own are changed all the same.)

    /// Puts a point of the world behind the end; kFailure for a periodic curve as well, kInvalidArgument for what is no number or has
    /// no weight. A point where the end is already isn't added.
    VoStatusCode append(const double position[4], VoPointType type);
    /// An edit point at a parameter, in the same shape. Where there is one, the curve can be bent to a corner afterwards.
    VoStatusCode insert(double t);
    /// Makes the last span longer by that much in its parameter, with a knot at the former end. `endCV` gets the new last
    /// vertex. kFailure where it would run to infinity, as a weight falls to 0, or turn back, as its last vertices lie together.
    VoStatusCode extendCurve(double distance, double endCV[4]);
    /// Gives the last span that length in its parameter. The last vertex stays where it is.
    VoStatusCode adjustEndSpan(double distance);
    /// One degree higher, in the same shape. A periodic curve becomes a closed one.
    VoStatusCode incrementDegree();
    VoStatusCode reverseCurve();
    /// Keeps what lies between two parameters. kInvalidArgument unless t0 < t1.
    VoStatusCode trimCurve(double t0, double t1);
    /// Turns a periodic curve into a closed one. Only for curves without a node: kFailure for others, and for one that is gone.
    VoStatusCode periodicToNonPeriodic() const;

    // ---- What belongs to the curve

    /// What it was built as; null when nothing is known of that.
    VoAttributes* firstAttribute() const;
    /// Null for a curve without a node and for a curve of a face.
    VoCurveNode* curveNode() const;

    /// Hull, edit points, key points and CVs. Other modes are never set.
    bool isDisplayModeSet(VoDisplayModeType mode) const;
    /// kInvalidArgument for other modes.
    VoStatusCode setDisplayMode(VoDisplayModeType mode, bool on);

    /// Off: what depends on the curve waits until this wrapper's updates are on again.
    VoStatusCode doUpdates(bool on);

 protected:
    friend class VoFriend;
    explicit VoCurve(bool ownsRecord);

 private:
    bool isFace() const;
    /// Lets the wrapper stand for a new curve; takes both over.
    VoStatusCode take(zq_spline* spline, Attributes* attributes);
    /// Puts another spline in the place of the curve's; takes it over.
    VoStatusCode show(zq_spline* spline);
    void freeOwnRecord();
    template <class Report, class Edit>
    VoStatusCode change(Report vertices, Edit edit, int error = 0);
    void updatePerform();

    bool m_ownsRecord = false;
    bool m_immediate = true;
    bool m_pending = false;
};

/// Fills in the first and the last knot of a whole knot vector, which count for nothing: the period repeats them, or they repeat their
/// neighbours. `numKnots` is all that there are. The number of spans follows from it; the argument has no effect.
VOREL_API void vo_RealKnotVector(curveFormType form, int degree, int numSpans, int numKnots, double* knots);
