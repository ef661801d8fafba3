// Where a camera stands and what it looks at. Its nodes say so, and users move those like any others; the record has a copy, as
// old as the last `CAM_update_from_nodes`.
#pragma once
#include "base/linear/matrix.h"

struct AR_camera_info;

/// In the world.
struct CameraPlaces {
    qxLinear::Point eye;
    qxLinear::Point view;  ///< what it looks at
    qxLinear::Point up;    ///< what is above the eye in the picture
};

CameraPlaces CAM_get_positions(const AR_camera_info* camera);
/// Moves the nodes, undoably, and tells of the camera. False, with nothing changed, for places that are no numbers.
bool CAM_set_positions(AR_camera_info* camera, const CameraPlaces& places);

/// From the camera's own space to the world: its eye is the origin, x runs to the right in the picture, y upwards, and what it looks
/// at has negative z.
qxLinear::AffineMatrix CAM_get_frame(const AR_camera_info* camera);

/// Degrees by which the picture is rolled: 0 when the z axis of the world points up in it.
double CAM_get_twist(const AR_camera_info* camera);
/// Rolls it further. Undoable.
void CAM_rotate_twist(AR_camera_info* camera, double degrees);
/// The same about a point that stays where it is in the picture.
void CAM_rotate_twist(AR_camera_info* camera, double degrees, const qxLinear::Point& pivot);

/// Brings the record's places up to date, and the directions and the twist that follow from them.
void CAM_update_from_nodes(AR_camera_info* camera);
