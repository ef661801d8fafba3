/*
 * Lets programs read and change a camera's name, clipping planes, motion blur and stereo view, and
 * walk through the windows that show it. Methods look the record up through camera() when they are
 * called, and those that return a status answer kInvalidWrapper if it is gone. Setters check their
 * arguments before they change anything.
 */
#include "vorel/VoCamera.h"

#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "application/change.h"
#include "display/views/windows.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lens.h"
#include "universe/windows.h"
#include "vorel/VoWindow.h"

VoCamera::VoCamera() = default;

AR_camera_info* VoCamera::camera() const {
    return recordOf<AR_camera_info>(this);
}

VoObjectType VoCamera::type() const {
    return kCameraType;
}
VoObject* VoCamera::copyWrapper() const {
    return VoFriend::construct<VoCamera>(key());
}
VoStatusCode VoCamera::deleteObject() {
    // Refuses for valid and invalid wrappers alike. VoCameraNode::deleteObject() passes this
    // answer on.
    return kFailure;
}

const char* VoCamera::name() const {
    return camera() ? camera()->name.c_str() : nullptr;
}
VoStatusCode VoCamera::setName(const char* name) {
    if (!camera()) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    CAM_set_name(camera(), name);
    return kSuccess;
}

// ---- What it sees

VoStatusCode VoCamera::nearClippingPlane(double& distance) const {
    if (!camera()) return kInvalidWrapper;
    distance = camera()->nearClip;
    return kSuccess;
}
VoStatusCode VoCamera::farClippingPlane(double& distance) const {
    if (!camera()) return kInvalidWrapper;
    distance = camera()->farClip;
    return kSuccess;
}
VoStatusCode VoCamera::setNearClippingPlane(double distance) {
    if (!camera()) return kInvalidWrapper;
    // Written as a negation so that NaN, for which every comparison is false, is refused along
    // with equal planes. Order matters when both planes move: from 1 and 10 to 20 and 50, the near
    // plane can't go first, since 20 is not below 10. Set the far one first.
    if (!(distance < camera()->farClip)) return kInvalidArgument;
    CAM_set_near_clip(camera(), distance);
    return kSuccess;
}
VoStatusCode VoCamera::setFarClippingPlane(double distance) {
    if (!camera()) return kInvalidWrapper;
    // Infinity would pass the comparison with the near plane, so it needs its own test.
    if (!(distance > camera()->nearClip) || !std::isfinite(distance)) return kInvalidArgument;
    CAM_set_far_clip(camera(), distance);
    return kSuccess;
}

VoStatusCode VoCamera::motionBlur(bool& on) const {
    if (!camera()) return kInvalidWrapper;
    on = camera()->motionBlur != 0;
    return kSuccess;
}
VoStatusCode VoCamera::setMotionBlur(bool on) {
    if (!camera()) return kInvalidWrapper;
    change(camera(), &AR_camera_info::motionBlur, on);
    return kSuccess;
}
VoStatusCode VoCamera::stereoView(bool& on, double& offset) const {
    if (!camera()) return kInvalidWrapper;
    on = camera()->stereo != 0;
    offset = camera()->stereoOffset;
    return kSuccess;
}
VoStatusCode VoCamera::setStereoView(bool on, double offset) {
    if (!camera()) return kInvalidWrapper;
    // Tested before either change, so a bad offset doesn't leave the switch changed alone.
    if (!std::isfinite(offset)) return kInvalidArgument;
    change(camera(), &AR_camera_info::stereo, on);
    change(camera(), &AR_camera_info::stereoOffset, static_cast<float>(offset));
    return kSuccess;
}

// ---- Windows

VoWindow* VoCamera::firstWindow() const {
    return VoFriend::constructWindow(VO_findWindowOfCamera(camera()));
}

/// Behind the window, in its layer.
static VO_Window* nextThatShows(const AR_camera_info* camera, const VO_Window* window) {
    const Winlayer* layer = VO_findWindowLayerOf(window);
    if (!layer || !camera) return nullptr;
    // The search is for the window the layer was found by. The step to at + 1 relies on its being
    // there.
    auto at = std::ranges::find(layer->windows, window, &std::unique_ptr<VO_Window>::get);
    // In a layer whose windows show cameras A, B, A, the first leads to the third, and the third
    // to null. Other layers are not searched.
    at = std::find_if(at + 1, layer->windows.end(), [=](const auto& each) { return each->camera == camera; });
    return at == layer->windows.end() ? nullptr : at->get();
}

VoWindow* VoCamera::nextWindow(const VoWindow* window) const {
    return VoFriend::constructWindow(nextThatShows(camera(), recordOf<VO_Window>(window)));
}
VoStatusCode VoCamera::nextWindowD(VoWindow* window) const {
    if (!camera() || !recordOf<VO_Window>(window)) return kInvalidWrapper;
    VO_Window* next = nextThatShows(camera(), recordOf<VO_Window>(window));
    if (!next) return kFailure;
    // Moves the caller's own wrapper on instead of making a new one. At the end of the walk it
    // still stands on the last window.
    VoFriend::setDataOf(window, next);
    return kSuccess;
}
