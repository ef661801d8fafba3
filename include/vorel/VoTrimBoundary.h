// A boundary of a trim region: a closed ring of trim curves. The outer one comes first, the holes follow.
//
// Operations answer kInvalidWrapper or null when the boundary is gone. Wrappers that they answer are new ones, for the caller
// to delete.
#pragma once
#include "vorel/VoObject.h"

struct Spline_surface;
class VoIterator;

class VOREL_API VoTrimBoundary : public VoObject {
 public:
    ~VoTrimBoundary() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoTrimRegion* parentRegion() const;
    /// The node of the surface or shell.
    VoDagNode* parentDagNode() const;

    VoTrimCurve* firstCurve() const;
    /// Round the boundary once, until the iterator answers something else than 0; `result` is its last answer.
    VoStatusCode applyIteratorToCurves(VoIterator* iterator, int& result) const;

    /// The boundary as a polygon in the surface's parameters: rows of u and v. The array is new, for the caller to delete with delete[].
    VoStatusCode convertToUVPolyline(int& count, double*& points) const;

    /// Null behind the last boundary.
    VoTrimBoundary* nextBoundary() const;
    /// Backwards from the first one: the last, the one before it, and so on. Null when the first is reached.
    VoTrimBoundary* prevBoundary() const;
    /// Let this wrapper stand for that boundary instead. kFailure, and no change, where there is none.
    VoStatusCode nextBoundaryD();
    VoStatusCode prevBoundaryD();

 protected:
    friend class VoFriend;
    explicit VoTrimBoundary(Spline_surface* surface);

 private:
    Spline_surface* m_parent;
};
