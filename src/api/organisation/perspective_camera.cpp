/*
 * Wraps the camera of a perspective window and gives access to its placement, lens, film and
 * focus. Getters read the bound camera record, and setters check their input before they hand it
 * to a CAM_ function or to change(). Places in the world go through the small read() and write()
 * helpers, which treat eye, view and up as one set of positions and run an update after a
 * successful write. Film values have a second pair of such helpers. A wrapper without a camera
 * reports kInvalidWrapper from the status methods that test for it, or a stand-by value such as -1
 * or null from plain getters.
 */
#include "vorel/VoPerspectiveCamera.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "application/change.h"
#include "application/tolerances.h"
#include "display/views/views.h"
#include "scene/item_kinds.h"
#include "scene/viewing/aim.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lens.h"
#include "universe/windows.h"
#include "vorel/VoCameraNode.h"

using qxLinear::Point;

VoPerspectiveCamera::VoPerspectiveCamera() = default;
VoPerspectiveCamera::~VoPerspectiveCamera() = default;

VoStatusCode VoPerspectiveCamera::create() {
    VO_Window* window = WIN_create(VO_getMainWindowLayer(), WIN_PERSP, 0, 0, 1200, 800);
    if (!window || !window->camera) return kNotCreated;
    WIN_make_current(window);
    return setData(window->camera) ? kSuccess : kFailure;
}
VoObjectType VoPerspectiveCamera::type() const {
    return kPerspectiveCameraType;
}
VoObject* VoPerspectiveCamera::copyWrapper() const {
    return VoFriend::construct<VoPerspectiveCamera>(key());
}
VoStatusCode VoPerspectiveCamera::deleteObject() {
    if (!camera()) return kInvalidWrapper;
    // Has to come before the deletion: unpicking asks extractType() for the record and its eye
    // node, and both are read from the living camera.
    if (isPicked()) unpick();
    CAM_delete(camera());
    return kSuccess;
}

// Gives the pick code what it needs to find this camera in the pick list, with the eye node as the
// parent. Without a camera the three outputs stay untouched, and pick() and unpick() turn the
// false into a failure.
bool VoPerspectiveCamera::extractType(int& kind, void*& record, void*& parent) const {
    if (!camera()) return false;
    kind = ITEM_CAMERA;
    record = camera();
    parent = camera()->eyeNode;
    return true;
}

// ---- Where it is

Dag_node* VoPerspectiveCamera::eyeDagNode() const {
    return camera() ? camera()->eyeNode : nullptr;
}
Dag_node* VoPerspectiveCamera::viewDagNode() const {
    return camera() ? camera()->viewNode : nullptr;
}
Dag_node* VoPerspectiveCamera::upDagNode() const {
    return camera() ? camera()->upNode : nullptr;
}
VoCameraNode* VoPerspectiveCamera::eye() const {
    return VoFriend::constructCameraNode(eyeDagNode());
}
VoCameraNode* VoPerspectiveCamera::view() const {
    return VoFriend::constructCameraNode(viewDagNode());
}
VoCameraNode* VoPerspectiveCamera::up() const {
    return VoFriend::constructCameraNode(upDagNode());
}

namespace {

using Place = Point CameraPlaces::*;

// The member pointer chooses eye, view or up from the full set of positions. Without a camera, x,
// y and z keep the values they came with.
VoStatusCode read(const AR_camera_info* camera, Place place, double& x, double& y, double& z) {
    if (!camera) return kInvalidWrapper;
    const Point point = CAM_get_positions(camera).*place;
    x = point[0], y = point[1], z = point[2];
    return kSuccess;
}

// Hands over all three positions at once. When CAM_set_positions() refuses them the caller gets
// kInvalidArgument and no update is run.
VoStatusCode write(AR_camera_info* camera, const CameraPlaces& places) {
    if (!camera) return kInvalidWrapper;
    if (!CAM_set_positions(camera, places)) return kInvalidArgument;
    performUpdate();
    return kSuccess;
}
// The camera takes its positions only as a set, so the other two are read first and written back
// unchanged around the new one.
VoStatusCode write(AR_camera_info* camera, Place place, const Point& point) {
    CameraPlaces places = CAM_get_positions(camera);
    places.*place = point;
    return write(camera, places);
}

}  // namespace

VoStatusCode VoPerspectiveCamera::worldEye(double& x, double& y, double& z) const {
    return read(camera(), &CameraPlaces::eye, x, y, z);
}
VoStatusCode VoPerspectiveCamera::worldView(double& x, double& y, double& z) const {
    return read(camera(), &CameraPlaces::view, x, y, z);
}
VoStatusCode VoPerspectiveCamera::worldUp(double& x, double& y, double& z) const {
    return read(camera(), &CameraPlaces::up, x, y, z);
}
VoStatusCode VoPerspectiveCamera::worldEyeViewUp(double& eyeX, double& eyeY, double& eyeZ, double& viewX,
                                                 double& viewY, double& viewZ, double& upX, double& upY,
                                                 double& upZ) const {
    // The first two statuses can be dropped, because a missing camera is the one reason for read()
    // to fail and the last call reports it for all three.
    worldEye(eyeX, eyeY, eyeZ);
    worldView(viewX, viewY, viewZ);
    return worldUp(upX, upY, upZ);
}
VoStatusCode VoPerspectiveCamera::setWorldEye(double x, double y, double z) {
    return write(camera(), &CameraPlaces::eye, {x, y, z});
}
VoStatusCode VoPerspectiveCamera::setWorldView(double x, double y, double z) {
    return write(camera(), &CameraPlaces::view, {x, y, z});
}
VoStatusCode VoPerspectiveCamera::setWorldUp(double x, double y, double z) {
    return write(camera(), &CameraPlaces::up, {x, y, z});
}
VoStatusCode VoPerspectiveCamera::setWorldEyeViewUp(double eyeX, double eyeY, double eyeZ, double viewX,
                                                    double viewY, double viewZ, double upX, double upY,
                                                    double upZ) {
    // One write for all nine numbers means one update, and the camera never passes through a
    // mixture of old and new positions, which CAM_set_positions() might refuse.
    return write(camera(), {{eyeX, eyeY, eyeZ}, {viewX, viewY, viewZ}, {upX, upY, upZ}});
}

double VoPerspectiveCamera::twistAngle() const {
    return CAM_get_twist(camera());
}
VoStatusCode VoPerspectiveCamera::setTwistAngle(double degrees) {
    // The camera is turned by an amount, not to an angle, so the difference is passed on: from a
    // twist of 30, asking for 45 turns it by 15. A NaN or infinite angle stays so in the
    // difference and is refused there.
    return changeTwistAngleBy(degrees - twistAngle());
}
VoStatusCode VoPerspectiveCamera::changeTwistAngleBy(double degrees) {
    if (!camera()) return kInvalidWrapper;
    if (!std::isfinite(degrees)) return kInvalidArgument;
    CAM_rotate_twist(camera(), degrees);
    performUpdate();
    return kSuccess;
}

// ---- Lens and film

double VoPerspectiveCamera::angleOfView() const {
    return camera() ? camera()->angleOfView : -1;
}
VoStatusCode VoPerspectiveCamera::setAngleOfView(double degrees) {
    if (!camera()) return kInvalidWrapper;
    constexpr double kLeast = 2, kMost = 179;
    const double tolerance = get_machine_tolerance();
    // Values that miss the range by less than the tolerance are let in and then clamped, so
    // slightly more than 179 is stored as 179. The condition is written as a negation because NaN
    // fails both comparisons and so is refused too.
    if (!(degrees > kLeast - tolerance && degrees < kMost + tolerance)) return kInvalidArgument;
    const qxHearthBase::RecordsStay stay;
    CAM_set_angle_of_view(camera(), std::clamp(degrees, kLeast, kMost));
    return kSuccess;
}
double VoPerspectiveCamera::focalLength() const {
    // The value -1 stands for a missing camera; setFocalLength() would refuse it as a length.
    return camera() ? camera()->focalLength[0] : -1;
}
VoStatusCode VoPerspectiveCamera::setFocalLength(double millimetres) {
    if (!camera()) return kInvalidWrapper;
    // The negated comparison catches NaN along with zero and negative lengths, which leaves
    // infinity for the second test.
    if (!(millimetres > 0) || !std::isfinite(millimetres)) return kInvalidArgument;
    const qxHearthBase::RecordsStay stay;
    CAM_set_focal_length(camera(), millimetres);
    return kSuccess;
}

namespace {

using Pair = float (AR_camera_info::*)[2];

VoStatusCode read(const AR_camera_info* camera, Pair pair, double& first, double& second) {
    if (!camera) return kInvalidWrapper;
    first = (camera->*pair)[0];
    second = (camera->*pair)[1];
    return kSuccess;
}
VoStatusCode write(AR_camera_info* camera, Pair pair, double first, double second) {
    if (!camera) return kInvalidWrapper;
    const float both[2] = {static_cast<float>(first), static_cast<float>(second)};
    // Tested after the narrowing, since the floats are what gets stored. One sum covers both
    // halves: an infinity or NaN in either makes it non-finite, and even two opposite infinities
    // add up to NaN.
    if (!std::isfinite(both[0] + both[1])) return kInvalidArgument;
    change(camera, pair, both);
    return kSuccess;
}

}  // namespace

VoStatusCode VoPerspectiveCamera::filmBack(double& width, double& height) const {
    return read(camera(), &AR_camera_info::filmBack, width, height);
}
VoStatusCode VoPerspectiveCamera::setFilmBack(double width, double height) {
    return write(camera(), &AR_camera_info::filmBack, width, height);
}
VoStatusCode VoPerspectiveCamera::filmOffset(double& x, double& y) const {
    return read(camera(), &AR_camera_info::filmOffset, x, y);
}
VoStatusCode VoPerspectiveCamera::setFilmOffset(double x, double y) {
    return write(camera(), &AR_camera_info::filmOffset, x, y);
}

int VoPerspectiveCamera::placementFitCode() const {
    return camera() ? camera()->placementFitCode : -1;
}
VoStatusCode VoPerspectiveCamera::setPlacementFitCode(VoCameraWindowFitType code) {
    if (!camera()) return kInvalidWrapper;
    change(camera(), &AR_camera_info::placementFitCode, static_cast<int32_t>(code));
    return kSuccess;
}
double VoPerspectiveCamera::placementShift() const {
    // Any finite shift is accepted by the setter, -1 included, so no result could mark a missing
    // camera; such a wrapper simply gives 0.
    return camera() ? camera()->placementShift : 0;
}
VoStatusCode VoPerspectiveCamera::setPlacementShift(double shift) {
    if (!camera()) return kInvalidWrapper;
    if (!std::isfinite(shift)) return kInvalidArgument;
    change(camera(), &AR_camera_info::placementShift, static_cast<float>(shift));
    return kSuccess;
}

// ---- Focus

VoStatusCode VoPerspectiveCamera::depthOfField(bool& on, double& fStop, double& focusDistance) const {
    if (!camera()) return kInvalidWrapper;
    on = camera()->depthOfField != 0;
    fStop = camera()->fStop[0];
    focusDistance = camera()->focusDistance;
    return kSuccess;
}
VoStatusCode VoPerspectiveCamera::setDepthOfField(bool on, double fStop, double focusDistance) {
    if (!camera()) return kInvalidWrapper;
    // Both numbers are tested before the first change, so a refused call leaves the camera as it
    // was.
    if (!std::isfinite(fStop + focusDistance)) return kInvalidArgument;
    const qxHearthBase::RecordsStay stay;  // who hears of the first change may delete the camera
    // Fetched once and used to the end, since camera() may no longer give the record after a
    // listener has deleted the camera.
    AR_camera_info* changed = camera();
    change(changed, &AR_camera_info::depthOfField, on);
    CAM_set_fstop(changed, fStop);
    const float before = changed->focusDistance;
    CAM_set_focus_distance(changed, focusDistance);
    // Compares what is stored before and after, not the argument, so setting the same distance
    // again leaves auto focus alone. If the stored distance goes from 5 to 7, auto focus is
    // switched off and cannot replace the distance just given.
    if (changed->focusDistance != before) change(changed, &AR_camera_info::autoFocus, 0);
    return kSuccess;
}
VoStatusCode VoPerspectiveCamera::autoFocus(bool& on) const {
    if (!camera()) return kInvalidWrapper;
    on = camera()->autoFocus != 0;
    return kSuccess;
}
VoStatusCode VoPerspectiveCamera::setAutoFocus(bool on) {
    if (!camera()) return kInvalidWrapper;
    change(camera(), &AR_camera_info::autoFocus, on);
    return kSuccess;
}
