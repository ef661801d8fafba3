// What all cameras have. VoPerspectiveCamera has the rest; VoOrthographicCamera looks along an axis.
//
// Operations answer kInvalidWrapper, null or false when the camera is gone. Wrappers that they answer are new ones, for the
// caller to delete. Changes can be undone.
#pragma once
#include "vorel/VoObject.h"

struct AR_camera_info;

class VOREL_API VoCamera : public VoObject {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Cameras are deleted by the classes of their kinds: kFailure.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// Letters, digits, '#', '-' and '_' stay, everything else goes. A name that is taken gets a number; an empty one becomes
    /// "camera".
    VoStatusCode setName(const char* name) override;

    // Only what lies between the two planes is seen. kInvalidArgument where the near one wouldn't be in front of the far one.
    // With perspective, the planes stay at least 0.0001 and 0.1 away from the eye.

    VoStatusCode nearClippingPlane(double& distance) const;
    VoStatusCode farClippingPlane(double& distance) const;
    VoStatusCode setNearClippingPlane(double distance);
    VoStatusCode setFarClippingPlane(double distance);

    VoStatusCode motionBlur(bool& on) const;
    VoStatusCode setMotionBlur(bool on);
    /// `offset` is the distance between the eyes.
    VoStatusCode stereoView(bool& on, double& offset) const;
    VoStatusCode setStereoView(bool on, double offset);

    // ---- The windows that show what it sees

    VoWindow* firstWindow() const;
    VoWindow* nextWindow(const VoWindow* window) const;
    /// Lets the wrapper stand for the next one. kFailure at the end.
    VoStatusCode nextWindowD(VoWindow* window) const;

 protected:
    VoCamera();
    friend class VoFriend;
    AR_camera_info* camera() const;
};
