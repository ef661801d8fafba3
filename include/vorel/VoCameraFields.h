// The fields of a VoPerspectiveCamera by their numbers, for animation. Where it stands is a matter of its nodes.
#pragma once

enum VoCameraFields : int {
    kCameraAngleOfView = 0,
    kCameraNearClip = 1,
    kCameraFarClip = 2,
    kCameraStereoOffset = 3,
    kCameraFStop = 4,
    kCameraFocalDistance = 6,
    // Switches, 0 or 1
    kCameraStereo = 8,
    kCameraDepthOfField = 9,
    kCameraMotionBlur = 10,

    kCameraScalingFactor = 11,
    kCameraFilmOffsetX = 12,
    kCameraFilmOffsetY = 13,
    kCameraFilmBackX = 14,
    kCameraFilmBackY = 15,
};
