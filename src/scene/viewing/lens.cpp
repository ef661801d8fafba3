/*
 * Sets the optical values of a camera: clipping planes, focal length, angle of view, f-stop, focus
 * distance and scaling factor. Each setter first limits its value and then stores it with change,
 * whose result tells whether anything differed. The focal length and angle setters also store each
 * other's value, worked out from the film width, and do so only after a real change.
 */
#include "scene/viewing/lens.h"

#include <algorithm>
#include <cmath>

#include "application/change.h"
#include "base/linear/points.h"
#include "scene/viewing/cameras.h"

namespace {

constexpr double kLeastGap = 0.0001;  // between the clipping planes
constexpr double kMillimetres = 25.4;

bool isPerspective(const AR_camera_info* camera) {
    return camera->kind == AR_camera_info::Perspective;
}

double filmWidth(const AR_camera_info* camera) {
    // The film is kept in inches, focal lengths in millimetres: 0.4 inches make 10.16.
    return camera->filmBack[0] * kMillimetres;
}

/// The lens is no longer one of the standard ones.
void markLens(AR_camera_info* camera) {
    change(camera, &AR_camera_info::lensCode, 13);
    change(camera, &AR_camera_info::lensSet, 1);
}

}  // namespace

void CAM_set_near_clip(AR_camera_info* camera, double distance) {
    if (!camera || !std::isfinite(distance)) return;
    // Parallel cameras have no lower limit, so their near plane may lie at zero or behind the eye.
    // The distance to the far plane is applied last and wins.
    if (isPerspective(camera)) distance = std::max(distance, 0.0001);
    change(camera, &AR_camera_info::nearClip, std::min(distance, camera->farClip - kLeastGap));
}

void CAM_set_far_clip(AR_camera_info* camera, double distance) {
    if (!camera || !std::isfinite(distance)) return;
    if (isPerspective(camera)) distance = std::max(distance, 0.1);
    change(camera, &AR_camera_info::farClip, std::max(distance, camera->nearClip + kLeastGap));
}

void CAM_set_clip(AR_camera_info* camera, double nearClip, double farClip) {
    if (!camera) return;
    // The one that moves away from the other first, or the old one would hold it back
    if (nearClip >= camera->farClip) CAM_set_far_clip(camera, farClip);
    CAM_set_near_clip(camera, nearClip);
    CAM_set_far_clip(camera, farClip);
}

void CAM_set_focal_length(AR_camera_info* camera, double millimetres) {
    if (!camera || !std::isfinite(millimetres)) return;
    const auto length = static_cast<float>(std::max(millimetres, 1.0));
    if (!change(camera, &AR_camera_info::focalLength, length)) return;
    markLens(camera);
    // A width of 10.16 and a length of 12.5734 give 2 * atan(0.404), which is 44 degrees, the
    // values of a new record.
    const double angle = qxLinear::toDegrees(2 * std::atan(filmWidth(camera) / (2 * length)));
    change(camera, &AR_camera_info::angleOfView, static_cast<float>(angle));
}

void CAM_set_angle_of_view(AR_camera_info* camera, double degrees) {
    if (!camera || !std::isfinite(degrees)) return;
    const auto angle = static_cast<float>(std::clamp(degrees, 0.2, 179.0));
    // Without a film width no length can be derived, so the angle changes alone.
    if (!change(camera, &AR_camera_info::angleOfView, angle) || !(filmWidth(camera) > 0)) return;
    markLens(camera);
    const double length = filmWidth(camera) / (2 * std::tan(qxLinear::toRadians(angle) / 2));
    change(camera, &AR_camera_info::focalLength, static_cast<float>(length));
}

void CAM_set_fstop(AR_camera_info* camera, double stop) {
    if (!camera || !change(camera, &AR_camera_info::fStop, static_cast<float>(std::max(stop, 0.5)))) return;
    change(camera, &AR_camera_info::fStopCode, 9);
    change(camera, &AR_camera_info::fStopSet, 1);
}

void CAM_set_focus_distance(AR_camera_info* camera, double distance) {
    change(camera, &AR_camera_info::focusDistance, static_cast<float>(std::max(distance, 0.001)));
}

void CAM_set_scaling_factor(AR_camera_info* camera, double factor) {
    // Zero, negative numbers and NaN become 0.01, while small positive factors stay as they are.
    change(camera, &AR_camera_info::scalingFactor, factor > 0 ? static_cast<float>(factor) : 0.01F);
}
