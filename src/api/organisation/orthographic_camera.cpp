/*
 * Opens one of the windows from kWindowFront to kWindowBottom and binds the wrapper to the camera
 * that comes with it. The window is made current before the binding, and deletion later acts on
 * that same camera.
 */
#include "vorel/VoOrthographicCamera.h"

#include "api/core/guards.h"
#include "display/views/views.h"
#include "scene/viewing/cameras.h"
#include "universe/windows.h"

VoOrthographicCamera::VoOrthographicCamera() = default;

VoStatusCode VoOrthographicCamera::create(VoWindow::VoViewType view) {
    if (view < VoWindow::kWindowFront || view > VoWindow::kWindowBottom) return kInvalidArgument;
    // Window kinds are counted from kWindowFront, so that view itself becomes kind 0.
    const int32_t kind = view - VoWindow::kWindowFront;
    VO_Window* window = WIN_create(VO_getMainWindowLayer(), kind, 0, 0, 1200, 800);
    if (!window || !window->camera) return kNotCreated;
    WIN_make_current(window);
    return setData(window->camera) ? kSuccess : kFailure;
}
VoObjectType VoOrthographicCamera::type() const {
    return kOrthographicCameraType;
}
VoObject* VoOrthographicCamera::copyWrapper() const {
    return VoFriend::construct<VoOrthographicCamera>(key());
}
VoStatusCode VoOrthographicCamera::deleteObject() {
    if (!camera()) return kInvalidWrapper;
    CAM_delete(camera());
    return kSuccess;
}
