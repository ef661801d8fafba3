// One key of a VoParamAction.
#pragma once
#include "vorel/VoObject.h"
#include "vorel/VoTangentType.h"

class VOREL_API VoKeyframe : public VoObject {
 public:
    VoKeyframe();

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// The keys beside it adapt. The action goes with its last key.
    VoStatusCode deleteObject() override;

    double location() const;  ///< in frames
    double value() const;
    /// Degrees, from -90 to 90. Both lead away from the keyframe, and upwards where they are above 0: on a straight way up
    /// the first one is below.
    double inTangent() const;
    double outTangent() const;
    /// kFailure when one of them is none of the interface's.
    VoStatusCode tangentTypes(VoTangentType& in, VoTangentType& out) const;
    bool isLocked() const;

    // kFailure for a locked key. With `recompute`, every tangent of the action that isn't fixed adapts.

    /// kFailure also where another key stands.
    VoStatusCode setLocation(double time, bool recompute = true);
    VoStatusCode setValue(double value, bool recompute = true);
    /// Up to 89 degrees: steeper ones become that. The side is fixed from then on.
    VoStatusCode setInTangent(double degrees);
    VoStatusCode setOutTangent(double degrees);
    VoStatusCode setTangentTypes(VoTangentType in, VoTangentType out, bool recompute = true);
    VoStatusCode setLock(bool locked);

    VoKeyframe* next() const;
    VoKeyframe* prev() const;
    VoStatusCode nextD();
    VoStatusCode prevD();
};
