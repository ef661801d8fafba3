// A circular arc, in the space of its node. Changes of an arc reshape its curve and can be undone. In a curve of several
// pieces the others follow, so that it stays joined, and smooth where it was. Where one can't, such as a conic, the answer is
// kFailure and nothing changes.
#pragma once
#include "vorel/VoAttributes.h"

class VOREL_API VoArcAttributes : public VoAttributes {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoStatusCode centerPoint(double& x, double& y, double& z) const;
    VoStatusCode startPoint(double& x, double& y, double& z) const;
    VoStatusCode endPoint(double& x, double& y, double& z) const;
    double radius() const;
    double sweep() const;  ///< degrees

    /// Where the arc starts and ends, in degrees about its z axis, and the axes that these angles are measured in.
    VoStatusCode calculateStartAndEndAngles(double& startAngle, double& endAngle, double xAxis[3],
                                            double yAxis[3], double zAxis[3]) const;

    /// Move one end. The other one and the middle of the arc stay; in a curve of several pieces the other one with the
    /// direction that the arc has there.
    VoStatusCode setStartPoint(double x, double y, double z);
    VoStatusCode setEndPoint(double x, double y, double z);
    /// The ends stay, and the centre moves; kFailure when they lie too far apart for it. A whole circle keeps its centre. An
    /// end that goes on smoothly into a line slides along it. Between two such lines the arc grows no further than they
    /// reach, and the radius 0 leaves a corner, which can be rounded again.
    VoStatusCode setRadius(double radius);
    /// Set the sweep by moving the end point (the start point); a full circle at the most.
    VoStatusCode setSweepFromEndPoint(double degrees);
    VoStatusCode setSweepFromStartPoint(double degrees);

 protected:
    friend class VoFriend;
    using VoAttributes::VoAttributes;
};
