// A straight line, in the space of its node; also the axis of a revolved surface.
#pragma once
#include "vorel/VoAttributes.h"

class VOREL_API VoLineAttributes : public VoAttributes {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoStatusCode startPoint(double& x, double& y, double& z) const;
    VoStatusCode endPoint(double& x, double& y, double& z) const;

    /// Move one end, and the curve with it. In a curve of several pieces the others follow, so that it stays joined, and smooth
    /// where it was. Where one can't, such as a conic, and for axes, the answer is kFailure. Undoable.
    VoStatusCode setStartPoint(double x, double y, double z);
    VoStatusCode setEndPoint(double x, double y, double z);

 protected:
    friend class VoFriend;
    using VoAttributes::VoAttributes;
};
