// One region of a trimmed surface, or one face of a shell: a surface, and the boundaries that cut it out. Regions follow
// each other as the surface or shell has them. VoObject.h tells how wrappers live.
//
// When the curves move that a surface is trimmed along, or the surface beside them, it gets other regions: ask for them anew. They have
// the identifiers and the data that programs have hung on those before them.
//
// The conventions for knots and control vertices are those of VoSurface. Operations answer kInvalidWrapper, null, -1 or
// false when the region is gone. Wrappers that they answer are new ones, for the caller to delete.
#pragma once
#include "vorel/VoCurveFormType.h"
#include "vorel/VoObject.h"

class VoIterator;
class VoPersistentID;
class VoTM;
struct Spline_surface;

class VOREL_API VoTrimRegion : public VoObject {
 public:
    ~VoTrimRegion() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// The node of the surface or shell.
    VoDagNode* parentDagNode() const;
    /// Null behind the last region.
    VoTrimRegion* nextRegion() const;
    /// The regions backwards from the first one: the last, the one before it, and so on. Null when the first is reached.
    VoTrimRegion* prevRegion() const;
    /// Let this wrapper stand for that region instead. kFailure, and no change, where there is none.
    VoStatusCode nextRegionD();
    VoStatusCode prevRegionD();

    /// The outer one. Null for a region that is a whole surface.
    VoTrimBoundary* firstBoundary() const;
    /// In order, until the iterator answers something else than 0; `result` is its last answer.
    VoStatusCode applyIteratorToBoundaries(VoIterator* iterator, int& result) const;

    // ---- The surface under the region

    int uDegree() const;
    int vDegree() const;
    curveFormType uForm() const;
    curveFormType vForm() const;
    int uNumberOfSpans() const;
    int vNumberOfSpans() const;
    int uNumberOfKnots() const;
    int vNumberOfKnots() const;
    int realuNumberOfKnots() const;
    int realvNumberOfKnots() const;
    int uNumberOfCVs() const;
    int vNumberOfCVs() const;
    int uNumberOfCVsInclMultiples() const;
    int vNumberOfCVsInclMultiples() const;
    VoStatusCode uKnotVector(double knots[]) const;
    VoStatusCode vKnotVector(double knots[]) const;
    VoStatusCode realuKnotVector(double knots[]) const;
    VoStatusCode realvKnotVector(double knots[]) const;
    VoStatusCode CVsWorldPosition(double CVs[][4], int uMultiplicity[], int vMultiplicity[]) const;
    VoStatusCode CVsWorldPositionInclMultiples(double CVs[][4]) const;
    VoStatusCode CVsAffectedPosition(const VoTM& tm, double CVs[][4], int uMultiplicity[],
                                     int vMultiplicity[]) const;
    VoStatusCode CVsAffectedPositionInclMultiples(const VoTM& tm, double CVs[][4]) const;
    VoStatusCode CVsUnaffectedPosition(double CVs[][4], int uMultiplicity[], int vMultiplicity[]) const;
    VoStatusCode CVsUnaffectedPositionInclMultiples(double CVs[][4]) const;
    /// As VoSurface::eval.
    VoStatusCode eval(double u, double v, bool worldSpace, double P[3], double Pu[3], double Pv[3],
                      double N[3], bool sideU = false, bool sideV = false) const;

    /// Clamps both directions; a periodic one is closed then. This can't be undone.
    VoStatusCode periodicToNonPeriodic();
    /// Clamps the directions whose code is 0, and leaves those with -2.
    VoStatusCode periodicToNonPeriodic(int uCode, int vCode);

    // ---- Identifiers that are stored with the region, told apart by an index. Index 1 is the library's.

    /// kSuccess when it has one of that index, else kFailure.
    VoStatusCode hasPersistentID(int index) const;
    /// `id` is a new one, for the caller to delete. That of index 1 is made when the region has none.
    VoStatusCode persistentID(VoPersistentID*& id, int index);
    /// kInvalidArgument for index 1.
    VoStatusCode setPersistentID(const VoPersistentID& id, int index);

 protected:
    friend class VoFriend;
    friend class VoSurface;
    explicit VoTrimRegion(Spline_surface* surface);

 private:
    Spline_surface* m_parent;
    bool m_ownsParent = false;
};
