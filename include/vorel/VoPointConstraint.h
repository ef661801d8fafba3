// A node that stays where another one is.
#pragma once
#include "vorel/VoConstraint.h"

class VOREL_API VoPointConstraint : public VoConstraint {
 public:
    /// Stands for nothing yet.
    VoPointConstraint();
    ~VoPointConstraint() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// kFailure for a source that can't follow, such as a joint inside the chain of an IK handle.
    VoStatusCode create(VoDagNode* source, VoDagNode* destination);
    /// To a place on a curve (u) or surface (u and v).
    VoStatusCode create(VoDagNode* source, VoDagNode* destination, double* uv);

    /// Where it draws the source, in the world.
    VoStatusCode point(double point[3]) const;
};
