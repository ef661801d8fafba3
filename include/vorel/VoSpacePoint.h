// A construction point anywhere in space. Vectors and planes can rest on it, and follow it.
#pragma once
#include "vorel/VoPoint.h"

class VOREL_API VoSpacePoint : public VoPoint {
 public:
    /// Stands for nothing yet.
    VoSpacePoint();
    ~VoSpacePoint() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// kAlreadyCreated for a wrapper that stands for a point.
    VoStatusCode create(double x, double y, double z);

    VoStatusCode worldPosition(double& x, double& y, double& z) const override;
    /// One that is held on a vector or plane comes as near as it can.
    VoStatusCode setWorldPosition(double x, double y, double z);
};
