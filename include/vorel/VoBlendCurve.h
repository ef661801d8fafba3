// A curve through a row of points, built anew whenever a point, or what one lies on, has changed.
//
//     const double places[][3] = {{0, 0, 0}, {400, 80, 0}, {900, 0, 50}};
//     VoBlendCurve curve;
//     curve.create(5, VoBlendCurve::kByDistance, 3, places);
//     const std::unique_ptr<VoBlendPoint> start(curve.getPoint(0));
//     start->attachConstraint(&bonnet, u, v);
//     start->setConstraintContinuityType(VoBlendPoint::kCurvature);
//
// The scene shows it by an ordinary curve node. Whoever edits that curve by hand ends the blend curve, and so does whoever deletes
// what a point lies on; the node stays as it is then. While all points are in one place, the curve stays as it was. Everything here
// can be undone. Scene files keep blend curves. A store of active objects keeps the node alone where it lacks what a point lies on.
#pragma once
#include "vorel/VoObject.h"

class VoBlendPoint;
class VoCurveNode;

class VOREL_API VoBlendCurve : public VoObject {
 public:
    /// Stands for nothing yet.
    VoBlendCurve();
    ~VoBlendCurve() override;

    /// How the curve's parameter runs from point to point.
    enum VoKnotSpacingType : int { kByDistance = 0, kEven = 1 };

    /// Degrees are 1, 2, 3, 5 and 7.
    VoStatusCode create(int degree, VoKnotSpacingType spacing);
    /// kInvalidArgument also when a point lies within 0.01 of the one before it.
    VoStatusCode create(int degree, VoKnotSpacingType spacing, int count, const double points[][3]);

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// With its node.
    VoStatusCode deleteObject() override;

    /// Behind the last point.
    VoStatusCode append(double x, double y, double z);
    /// Before the point with that number, from 0.
    VoStatusCode insert(int before, double x, double y, double z);

    int degree() const;  ///< -1 for an invalid wrapper
    VoStatusCode setDegree(int degree);
    VoStatusCode knotSpacingType(VoKnotSpacingType& spacing) const;
    VoStatusCode setKnotSpacingType(VoKnotSpacingType spacing);

    int numberOfPoints() const;  ///< -1 for an invalid wrapper
    /// Null when there is none with that number.
    VoBlendPoint* getPoint(int number) const;
    /// Where the point lies on the curve.
    VoStatusCode param(int number, double& t) const;
    /// Where the first `count` points are: x, y and z of each.
    VoStatusCode points(int count, double places[]) const;

    /// Null until there are two points.
    VoCurveNode* curveNode() const;
    /// With its node.
    bool isPicked() const;

    // In the order in which they were made. The D forms let the wrapper stand for the neighbour.
    VoBlendCurve* next() const;
    VoBlendCurve* prev() const;
    VoStatusCode nextD();
    VoStatusCode prevD();
};
