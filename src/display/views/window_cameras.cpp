/*
 * Reads and sets what a window's camera keeps, and tells which windows a change of camera touches.
 * The setters and the test for an orthographic camera go through WIN_get_camera, so a child window
 * acts on its parent's camera, while the mark is read from the window's own field. isDrawnWith
 * decides for the last two functions whether a window's picture depends on a camera.
 */
#include "display/views/window_cameras.h"

#include <algorithm>
#include <cmath>

#include "application/change.h"
#include "display/views/views.h"
#include "options/global.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lens.h"
#include "universe/universe.h"

namespace {

constexpr int kHidesCameras = 6;

// A window without the mode draws cameras, so a change to one that it doesn't look through alters
// its picture too.
bool isDrawnWith(const VO_Window* window, const AR_camera_info* camera) {
    return WIN_get_camera(window) == camera || !WIN_draw_mode_test(window, kHidesCameras);
}

}  // namespace

bool WIN_set_camera_positions(VO_Window* window, const CameraPlaces& places) {
    return CAM_set_positions(WIN_get_camera(window), places);
}
void WIN_set_clip(VO_Window* window, double nearClip, double farClip) {
    CAM_set_clip(WIN_get_camera(window), nearClip, farClip);
}
void WIN_set_perspective_gain(VO_Window* window, double gain) {
    AR_camera_info* camera = WIN_get_camera(window);
    // NaN fails the comparison with 0 already; isfinite is there for infinity.
    if (camera && gain > 0 && std::isfinite(gain))
        change(camera, &AR_camera_info::perspectiveGain, static_cast<float>(gain));
}

bool WIN_camera_flag1(const VO_Window* window) {
    if (!window) return true;
    constexpr uint16_t kMark = 1 << 1;
    return !(window->flags & WIN_CHILD) && window->camera && (window->camera->flags & kMark);
}

bool WIN_is_orthographic_camera(const VO_Window* window) {
    const AR_camera_info* camera = WIN_get_camera(window);
    return camera && camera->kind != AR_camera_info::Perspective;
}

bool WIN_zoom_locked(const VO_Window* window) {
    const bool isView = window && window->kind >= WIN_FRONT && window->kind <= WIN_PERSP;
    return isView && !(window->flags & WIN_CHILD) && tuiGetIntegerValue("mo_window_zoom_locked");
}

bool WIN_shares_camera_view() {
    const VO_Window* const current = getVorelCurrentWindow();
    const Winlayer* const layer = WIN_find_by_view_type(WIN_MAIN_LAYER);
    // Without a current window the flags are 0, so that case ends here too.
    if (!layer || !(window_get_flags(current) & WIN_PERSPECTIVE)) return false;
    return std::ranges::any_of(layer->windows, [&](const auto& each) {
        return each.get() != current && isDrawnWith(each.get(), WIN_get_camera(current));
    });
}

std::vector<VO_Window*> WIN_windows_to_redraw(const AR_camera_info* camera) {
    std::vector<VO_Window*> result;
    // Hidden windows of shown layers are listed as well.
    for (WindowIterator at(false); at.notAtEnd(); at.next())
        if (isDrawnWith(at.currentWindow(), camera)) result.push_back(at.currentWindow());
    return result;
}
