// A text that points at a place.
#pragma once
#include "vorel/VoLocator.h"

class VOREL_API VoAnnotationLocator : public VoLocator {
 public:
    /// Stands for nothing yet.
    VoAnnotationLocator();
    ~VoAnnotationLocator() override;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    /// On a new construction point at (x, y, z), with which it goes, and with the text at (textX, textY, textZ). The
    /// annotation is picked. kInvalidArgument without a text.
    VoStatusCode create(double x, double y, double z, const char* text, double textX, double textY,
                        double textZ);

    VoStatusCode point(double& x, double& y, double& z) const;

    // Where the text stands: from the point, or in the world
    VoStatusCode offset(double& x, double& y, double& z) const;
    VoStatusCode setOffset(double x, double y, double z);
    VoStatusCode localLeaderPosition(double& x, double& y, double& z) const;
    VoStatusCode setLocalLeaderPosition(double x, double y, double z);
    VoStatusCode worldLeaderPosition(double& x, double& y, double& z) const;
    VoStatusCode setWorldLeaderPosition(double x, double y, double z);

    const char* string() const;
    /// kInvalidArgument for null.
    VoStatusCode setString(const char* text);
    /// With which the leader is drawn: 10 at first. How far away the text stands tells its offset.
    VoStatusCode length(double& length) const;
    VoStatusCode setLength(double length);
    VoStatusCode leftJustify(bool& on) const;
    VoStatusCode setLeftJustify(bool on);
    VoStatusCode showArrow(bool& on) const;
    VoStatusCode setShowArrow(bool on);
};
