// Where curves, surfaces and planes meet in the world.
//
// Where a curve runs along another one, or in a surface, both ends of that part are told.
//
// Statuses: kInvalidArgument for objects that are gone, kFailure where they don't meet; nothing is written then, where nothing else is
// said. Lists and their items are new, for the caller: deleting a list deletes its items. New curves belong to no node yet, and are the
// caller's to delete with their wrappers.
#pragma once
#include "vorel/VoLinkItem.h"
#include "vorel/VoObject.h"

class VoList;

/// A place where two curves meet, midway between them.
class VOREL_API VoIntersectCurveCurveInfo : public VoLinkItem {
 public:
    VoIntersectCurveCurveInfo* nextItem() const;
    VoIntersectCurveCurveInfo* prevItem() const;

    double tCurve1 = 0, tCurve2 = 0;  ///< the curves' parameters there
    double point[3] = {};

 protected:
    friend class VoFriend;
    VoIntersectCurveCurveInfo();
    ~VoIntersectCurveCurveInfo() override;
};

/// A place where a curve meets a surface.
class VOREL_API VoIntersectCurveSurfInfo : public VoLinkItem {
 public:
    VoIntersectCurveSurfInfo* nextItem() const;
    VoIntersectCurveSurfInfo* prevItem() const;

    double tCurve = 0;
    double pointOnCurve[3] = {};
    double uSurface = 0, vSurface = 0;
    double pointOnSurface[3] = {};

 protected:
    friend class VoFriend;
    VoIntersectCurveSurfInfo();
    ~VoIntersectCurveSurfInfo() override;
};

/// The same for a curve and a plane, whose parameters mean nothing. Programs may make their own.
class VOREL_API VoIntersectCurveSurfInfoExt : public VoIntersectCurveSurfInfo {
 public:
    VoIntersectCurveSurfInfoExt();
    ~VoIntersectCurveSurfInfoExt() override;
};

/// What a surface has in common with another one, or with a plane. The points go with it; the arrays of curves and the curves are the
/// caller's.
struct VOREL_API VoIntersectSurfSurfInfo {
    VoIntersectSurfSurfInfo() = default;
    ~VoIntersectSurfSurfInfo();
    VoIntersectSurfSurfInfo(const VoIntersectSurfSurfInfo&) = delete;
    VoIntersectSurfSurfInfo& operator=(const VoIntersectSurfSurfInfo&) = delete;

    int numberIsectPoints = 0;  ///< single points at which surfaces touch
    double (*isectPoints)[3] = nullptr;
    int numberIsectCurves = 0;  ///< along which they cross
    VoCurve** isectCurves = nullptr;
    int numberBoundaryCurves = 0;  ///< along which they touch
    VoCurve** boundaryCurves = nullptr;
};

class VOREL_API VoIntersect {
 public:
    VoIntersect() = delete;

    static VoStatusCode intersect(const VoCurve* a, const VoCurve* b, VoList*& list);
    static VoStatusCode intersect(const VoCurve* curve, const VoSurface* surface, VoList*& list);
    /// Both need a node, as below. kFailure where one lies on the other as well. Surfaces that don't meet have nothing in common:
    /// kSuccess all the same. Trims don't count: VoSurface::intersect draws on both what these leave. The curves keep so close that they
    /// have hundreds of vertices; VoCurveExt::curvatureRebuild makes them light.
    static VoStatusCode intersect(const VoSurface* a, const VoSurface* b, VoIntersectSurfSurfInfo& info);
    /// kFailure where the surface lies in the plane. VoNurbsPlaneIntersection.h cuts what trims leave.
    static VoStatusCode intersect(const VoSurface* surface, const double point[3], const double normal[3],
                                  VoIntersectSurfSurfInfo& info);
    /// Only whether the plane misses the surface, and the middle of the box around what they have in common. `ignored` has no effect, and
    /// `second` is always false.
    static VoStatusCode intersect(const VoSurface* surface, const double point[3], const double normal[3],
                                  double ignored, bool& empty, bool& second, double& x, double& y, double& z);
};

class VOREL_API VoIntersectExt {
 public:
    VoIntersectExt() = delete;

    /// A line and a plane. kFailure for parallel ones; the result is the line's own point then.
    static VoStatusCode intersect(const double linePoint[3], const double lineDirection[3],
                                  const double planePoint[3], const double planeNormal[3],
                                  double (&result)[3]);
    /// Items are VoIntersectCurveSurfInfoExt.
    static VoStatusCode intersect(const VoCurve* curve, const double planePoint[3],
                                  const double planeNormal[3], VoList*& list);
};
