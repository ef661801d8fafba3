// How a window was when its display last kept that: its settings, and what it saw. It lasts as long as the window; what users keep for
// later are bookmarks.
#pragma once
#include <optional>

#include "display/views/windows.h"
#include "scene/viewing/cameras.h"

struct WIN_SavedView {
    VO_Window window;                      ///< without a camera
    std::optional<AR_camera_info> camera;  ///< as it was, without nodes
};

// Each keeps all of the window the first time, and leaves what the other one keeps from then on.

/// How it is drawn, and where it lies.
void WIN_save_settings(VO_Window* window);
/// The camera, and as much about the same middle as a window of the saved size shows at this scale. A child window has its scale alone.
void WIN_save_view(VO_Window* window);
