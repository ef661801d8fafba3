// A node that points at another one with one of its axes. A second axis is kept upright, as far as that goes.
#pragma once
#include "vorel/VoConstraint.h"

enum VoAimConstraintAxis : int { kAimAxisInvalid = 0, kAimAxisX = 1, kAimAxisY = 2, kAimAxisZ = 3 };

class VOREL_API VoAimConstraint : public VoConstraint {
 public:
    /// Stands for nothing yet.
    VoAimConstraint();
    ~VoAimConstraint() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoStatusCode create(VoDagNode* source, VoDagNode* destination, VoAimConstraintAxis aim,
                        VoAimConstraintAxis up);
    VoStatusCode create(VoDagNode* source, VoDagNode* destination, VoAimConstraintAxis aim,
                        VoAimConstraintAxis up, double* uv);

    VoAimConstraintAxis aimAxis() const;
    VoAimConstraintAxis upAxis() const;
    // The two are never the same: the other one makes way.
    VoStatusCode setAimAxis(VoAimConstraintAxis axis);
    VoStatusCode setUpAxis(VoAimConstraintAxis axis);

    /// Where it points to, in the world.
    VoStatusCode at(double point[3]) const;
};
