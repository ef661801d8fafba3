// A construction point, whatever it rests on.
#pragma once
#include "vorel/VoConstructionEntity.h"

class VOREL_API VoPoint : public VoConstructionEntity {
 public:
    ~VoPoint() override;
    virtual VoStatusCode worldPosition(double& x, double& y, double& z) const = 0;

 protected:
    VoPoint();
};
