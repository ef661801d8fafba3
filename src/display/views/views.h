// Making, showing and deleting modelling windows. Each comes with a camera in the scene, which looks along the window's axis.
//
// Windows of the kinds 0 to 5 see the scene as engineers draw a car: its front points against the x axis, its right side along
// the y axis.
#pragma once
#include <cstdint>

#include "base/linear/points.h"
#include "display/views/windows.h"

/// "Front", "Back", "Right" ... Others are called "Persp".
const char* WIN_kind_name(int32_t kind);

/// Directions in the world: to the right and upwards in the window.
struct WIN_Axes {
    qxLinear::Vector right, up;
};
/// Null for kinds that don't look along an axis.
const WIN_Axes* WIN_axes(int32_t kind);

/// In front of the layer, with a camera below the scene's own nodes; not shown yet. One that `paints` shows canvases flat. Null without a
/// layer or a scene. The window stays when the making of its nodes is undone, and gets its camera back with a redo.
VO_Window* WIN_create(Winlayer* layer, int32_t kind, int x, int y, int width, int height,
                      bool paints = false);
/// Also its child windows. The camera goes too, undoably, unless the window has perspective: then the scene keeps it. The window
/// itself is gone for good.
void WIN_delete(VO_Window* window);

/// The window is the current one from here on, and in front of its layer.
void WIN_make_current(VO_Window* window);
void WIN_set_shown(VO_Window* window, bool shown);

/// Of the main layer: behind the window, or the first one for null. Those that aren't shown yet are left out.
VO_Window* WIN_next_shown(const VO_Window* window);
/// Shows how subdivision bodies are made; null when there is none.
VO_Window* WIN_subdivision_window();

/// A child window shows that of its parent. Null when there is none.
AR_camera_info* WIN_get_camera(const VO_Window* window);
/// The user sees perspective there.
bool WIN_is_perspective_view(const VO_Window* window);
/// How long a pixel of the window is in the scene, at this place. 1 without a window, and for one that shows nothing.
double WIN_pixel_size(const VO_Window* window, const qxLinear::Point& at);
/// The angle of view of new cameras, in degrees.
inline constexpr float CAM_USUAL_ANGLE = 55;
/// Gives a camera the place and the lens that those of new windows have.
void CAM_set_default_view(AR_camera_info* camera, int32_t kind);

/// How the part of the scene that a window shows follows its size. It stays about its middle, or in a corner.
enum WIN_Fit : int { WIN_FIT_SCALE = 0, WIN_FIT_WIDTH = 1, WIN_FIT_HEIGHT = 2, WIN_FIT_CORNER = 3 };
enum WIN_Corner : int { WIN_LOWER_LEFT = 1, WIN_LOWER_RIGHT = 2, WIN_UPPER_LEFT = 4, WIN_UPPER_RIGHT = 8 };
/// The first and the last keep a pixel as large in the scene, the others the width or the height shown. Sizes below 1 change nothing.
void WIN_resize_view(VO_Window* window, int width, int height, WIN_Fit fit,
                     WIN_Corner corner = WIN_LOWER_LEFT);
