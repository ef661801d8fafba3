// The distance between two construction points.
#pragma once
#include "vorel/VoLocator.h"

class VOREL_API VoDistanceLocator : public VoLocator {
 public:
    /// Stands for nothing yet.
    VoDistanceLocator();
    ~VoDistanceLocator() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// With `trueDisplay` it is shown as long as it is, not as it looks in the window.
    VoStatusCode create(const VoPoint* start, const VoPoint* end, bool trueDisplay);

    VoPoint* startPoint() const;
    VoPoint* endPoint() const;
    /// From the start to the end.
    VoStatusCode distance(double& x, double& y, double& z) const;

    /// Of the label, in pixels of the current window.
    VoStatusCode offset(double& offset) const;
    VoStatusCode setOffset(double offset);
    VoStatusCode trueDisplay(bool& on) const;
    VoStatusCode setTrueDisplay(bool on);
};
