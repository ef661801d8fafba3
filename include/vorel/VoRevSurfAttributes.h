// A surface of revolution. The attributes behind this one are its axis (VoLineAttributes) and its profile.
#pragma once
#include "vorel/VoAttributes.h"

class VOREL_API VoRevSurfAttributes : public VoAttributes {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    double startAngle() const;  ///< degrees
    double endAngle() const;

 protected:
    friend class VoFriend;
    using VoAttributes::VoAttributes;
};
