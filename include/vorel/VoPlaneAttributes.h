// A plane: a x + b y + c z = d.
#pragma once
#include "vorel/VoAttributes.h"

class VOREL_API VoPlaneAttributes : public VoAttributes {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoStatusCode coefficients(double& a, double& b, double& c, double& d) const;
    VoStatusCode centerPoint(double& x, double& y, double& z) const;

 protected:
    friend class VoFriend;
    using VoAttributes::VoAttributes;
};
