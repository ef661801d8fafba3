// A curve that lies on a surface: a NURBS in the surface's parameters, with u and v in place of x and y, and z always 0.
// VoObject.h tells how wrappers live.
//
// A new one lies on no surface yet; the operations of surfaces put it on one. Control points are rows of u, v, 0 and the
// weight w, where u and v are already multiplied by w; a periodic curve has its first ones once more at the end. Knots are
// as in VoCurve.
//
// Operations answer kInvalidWrapper, null, -1 or false when the curve is gone. Wrappers that they answer are new ones, for
// the caller to delete. Changes of a curve that lies on a surface can be undone, unless it says otherwise.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"
#include "vorel/VoPickable.h"

class VoPersistentID;
class VoTM;

class VOREL_API VoCurveOnSurface : public VoObject, public VoPickable {
 public:
    /// Stands for nothing yet.
    VoCurveOnSurface();
    ~VoCurveOnSurface() override;

    VoObjectType type() const override;
    /// Takes the curve from its surface and deletes it. This can't be undone.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    // ---- Making curves. The wrapper stands for the new curve afterwards; the one that it stood for goes on existing. When
    // an operation fails nothing changes. kNotCreated: no memory.

    /// An open or closed curve has `numControlPts - deg` spans, and a closed one ends in its first point. A periodic one has
    /// a span for each point. `numKnots` is one more than there are spans.
    VoStatusCode create(int deg, curveFormType form, int numKnots, const double knotVector[],
                        int numControlPts, const double controlPoint[][4]);
    /// Takes x and y of a curve as u and v.
    VoStatusCode create(const VoCurve* curve);
    /// Of several curves, joined end to start and closed. Null and invalid ones are left out. kFailure when they can't be
    /// closed.
    VoStatusCode create(int count, const VoCurve* curves[]);

    // ---- The spline

    int degree() const;
    int numberOfSpans() const;
    int numberOfControlPoints() const;
    int numberOfKnots() const;
    int realNumberOfKnots() const;
    /// kOpen when the curve is gone.
    curveFormType form() const;
    VoStatusCode controlPoint(int index, double P[4]) const;
    /// 0 when there is no such knot.
    double knotValue(int index) const;
    /// Everything at once; arrays have room for as much as there is. kInvalidArgument for null.
    VoStatusCode curveOnSurfaceData(double knots[], double controlPoints[][4]) const;
    VoStatusCode realCurveOnSurfaceData(double knots[], double controlPoints[][4]) const;

    /// Closed and periodic curves stay so: points that are the same one move together. kFailure for a curve that trims.
    VoStatusCode setControlPoint(int index, const double P[4]);
    /// A knot that comes to its neighbour joins it, as long as no more than the degree are together. kAlreadyCreated for a
    /// curve that trims.
    VoStatusCode setKnotValue(int index, double t);
    /// An edit point at a parameter, in the same shape. Only for curves on a surface: kFailure for others, and for one that is gone.
    VoStatusCode insert(double t);
    /// Parameters change their signs: from 0 to 4 becomes from -4 to 0.
    VoStatusCode reverse();

    // ---- On the surface

    /// The curve bounds a trimmed region.
    bool inTrim() const;
    bool visible() const;
    /// Can't be undone. kFailure for the edges that the library keeps for itself.
    VoStatusCode setVisible(bool on);
    /// Null for a curve that lies on none.
    VoSurface* surface() const;
    /// The other curves of the surface, in the order they were made. Null at the end.
    VoCurveOnSurface* nextCurveOnSurface() const;
    VoCurveOnSurface* prevCurveOnSurface() const;
    /// Let this wrapper stand for the next (previous) one instead. kFailure, and no change, at the end.
    VoStatusCode nextCurveOnSurfaceD();
    VoStatusCode prevCurveOnSurfaceD();

    // ---- Copies in space, each on a new node. `curves` is a new array of new wrappers: the caller deletes them, then the
    // array with delete[]. On failure there are none.

    /// Where the curve is in the world.
    VoStatusCode worldSpace3DCopies(int& count, VoCurve**& curves) const;
    /// In the surface's own space.
    VoStatusCode unaffected3DCopies(int& count, VoCurve**& curves) const;
    /// Through a matrix of the caller's.
    VoStatusCode affected3DCopies(const VoTM& tm, int& count, VoCurve**& curves) const;

    // ---- Identifiers that are stored with the curve, told apart by an index. Index 1 is the library's.

    /// kSuccess when it has one of that index, else kFailure.
    VoStatusCode hasPersistentID(int index) const;
    /// `id` is a new one, for the caller to delete. That of index 1 is made when the curve has none.
    VoStatusCode persistentID(VoPersistentID*& id, int index);
    /// kInvalidArgument for index 1.
    VoStatusCode setPersistentID(const VoPersistentID& id, int index);

    // ---- A program's own data on the curve, under a number of its choice. The bytes stay the program's: the curve keeps
    // their address and size, and files store a copy.

    /// kFailure, with 0 and null, when there are none.
    VoStatusCode blindData(int userType, long& size, const char*& data) const;
    /// A size below 1 removes them.
    VoStatusCode setBlindData(int userType, long size, const char* data);
    /// kFailure when there are none.
    VoStatusCode removeBlindData(int userType);

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
