// A node that is turned like another one, or like a curve or surface at a place.
#pragma once
#include "vorel/VoConstraint.h"

class VOREL_API VoOrientationConstraint : public VoConstraint {
 public:
    /// Stands for nothing yet.
    VoOrientationConstraint();
    ~VoOrientationConstraint() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoStatusCode create(VoDagNode* source, VoDagNode* destination);
    VoStatusCode create(VoDagNode* source, VoDagNode* destination, double* uv);

    // The directions that the source's axes are to take, in the world

    VoStatusCode goalX(double axis[3]) const;
    VoStatusCode goalY(double axis[3]) const;
    VoStatusCode goalZ(double axis[3]) const;
};
