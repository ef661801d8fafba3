// The cameras of a scene by their numbers. A number stays with its camera: the animation of windows names cameras by it.
#pragma once
#include <cstdint>
#include <map>

struct AR_camera_info;
struct VO_Universe;

struct CameraList {
    std::map<int32_t, AR_camera_info*> byNumber;
};

// Of the current universe.

/// Lists a camera under the lowest number, from 1, that neither this scene nor the other one has given out. Answers the number
/// that a listed camera has already, and 0 for null.
int32_t CAM_create(AR_camera_info* camera, const VO_Universe* other = nullptr);
/// 0 for cameras that aren't listed.
int32_t CAM_find_id(const AR_camera_info* camera);
AR_camera_info* CAM_find_by_id(int32_t number);
/// Behind the camera, or the first one for null. Cameras that only undo can bring back are left out.
AR_camera_info* CAM_next_listed(const AR_camera_info* camera);
/// The camera is being freed.
void CAM_unlist(const AR_camera_info* camera);
