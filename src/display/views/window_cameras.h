// What users set at a window and its camera keeps. A camera's other values are read from `WIN_get_camera`.
#pragma once
#include <vector>

#include "scene/viewing/aim.h"

struct VO_Window;

/// False, with nothing changed, for places that are no numbers, and for windows without a camera.
bool WIN_set_camera_positions(VO_Window* window, const CameraPlaces& places);
void WIN_set_clip(VO_Window* window, double nearClip, double farClip);
/// 0 keeps the old one.
void WIN_set_perspective_gain(VO_Window* window, double gain);

/// Whether the camera carries the window's mark. Child windows never do; null counts as marked.
bool WIN_camera_flag1(const VO_Window* window);
bool WIN_is_orthographic_camera(const VO_Window* window);
/// Users have locked the zoom of their views.
bool WIN_zoom_locked(const VO_Window* window);
/// The current window has perspective, and another one moves with it.
bool WIN_shares_camera_view();
/// Those whose picture is another one after the camera has changed: its own, and all in which cameras are drawn.
std::vector<VO_Window*> WIN_windows_to_redraw(const AR_camera_info* camera);
