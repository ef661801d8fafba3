// The angle between three construction points, at the one in the middle.
#pragma once
#include "vorel/VoLocator.h"

class VOREL_API VoAngleLocator : public VoLocator {
 public:
    /// Stands for nothing yet.
    VoAngleLocator();
    ~VoAngleLocator() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    VoStatusCode create(const VoPoint* start, const VoPoint* middle, const VoPoint* end, bool trueDisplay);

    VoPoint* startPoint() const;
    VoPoint* middlePoint() const;
    VoPoint* endPoint() const;
    /// In degrees, from 0 to 180. kFailure where the middle point lies on one of the others.
    VoStatusCode angle(double& degrees) const;

    /// Of the label, in pixels of the current window; held between 0 and 100000, as the next.
    VoStatusCode offset(double& offset) const;
    VoStatusCode setOffset(double offset);
    /// As long in the world. The getter answers 0, or 9 when the locator is gone.
    double worldSpaceOffset(double& offset) const;
    VoStatusCode setWorldSpaceOffset(double offset);
    VoStatusCode trueDisplay(bool& on) const;
    VoStatusCode setTrueDisplay(bool on);
};
