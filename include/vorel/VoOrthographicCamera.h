// The camera of a window that looks along an axis. Its nodes aren't seen by programs, and it can't be moved.
#pragma once
#include "vorel/VoCamera.h"
#include "vorel/VoWindow.h"

class VOREL_API VoOrthographicCamera : public VoCamera {
 public:
    /// Stands for nothing yet.
    VoOrthographicCamera();

    /// Makes a camera, with its window: kWindowFront to kWindowBottom. kInvalidArgument for others, kNotCreated without a scene.
    VoStatusCode create(VoWindow::VoViewType view);
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    VoStatusCode deleteObject() override;
};
