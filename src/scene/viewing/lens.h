// What a camera sees of the scene. Each setter brings its value into the range that cameras allow and keeps what belongs together
// consistent; `change` alone would not. Undoable; null cameras are ignored.
#pragma once

struct AR_camera_info;

/// The clipping planes stay in front of the eye, and apart.
void CAM_set_near_clip(AR_camera_info* camera, double distance);
void CAM_set_far_clip(AR_camera_info* camera, double distance);
/// Both at once, wherever they were.
void CAM_set_clip(AR_camera_info* camera, double nearClip, double farClip);

/// Focal length and angle of view follow each other, as the width of the film has it.
void CAM_set_focal_length(AR_camera_info* camera, double millimetres);
void CAM_set_angle_of_view(AR_camera_info* camera, double degrees);

void CAM_set_fstop(AR_camera_info* camera, double stop);
void CAM_set_focus_distance(AR_camera_info* camera, double distance);
void CAM_set_scaling_factor(AR_camera_info* camera, double factor);
