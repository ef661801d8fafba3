/*
 * Keeps a copy of a window's settings and view inside the window itself. Both entry points go
 * through `savedOf`, which makes the copy on first use, and each then updates its own share.
 */
#include "display/views/saved_views.h"

#include <algorithm>
#include <array>

#include "base/fields.h"

// The first call copies the whole window, so the part that the calling function leaves alone has
// sensible values too.
static WIN_SavedView& savedOf(VO_Window& window) {
    if (!window.saved) {
        window.saved = std::make_shared<WIN_SavedView>();
        qx::copyFields(window, window.saved->window);
    }
    return *window.saved;
}

void WIN_save_settings(VO_Window* window) {
    if (!window) return;
    VO_Window& saved = savedOf(*window).window;
    // The box belongs to `WIN_save_view`, but the field copy overwrites it, so it is set aside and
    // put back.
    const auto seen = std::to_array(saved.box);
    qx::copyFields(*window, saved);
    std::ranges::copy(seen, saved.box);
}

void WIN_save_view(VO_Window* window) {
    if (!window) return;
    auto& [saved, camera] = savedOf(*window);
    // Emptied first, so a window without a camera of its own doesn't keep an older one.
    camera.reset();
    if (window->camera) qx::copyFields(*window->camera, camera.emplace());
    if ((window->flags & WIN_CHILD) && window->parent) {
        saved.viewScale = window->viewScale;
        saved.box[0] = saved.box[1] = 0;
        return;
    }
    for (const int axis : {0, 1}) {
        const double from = window->box[axis], to = window->box[axis + 3];
        const bool haveSizes = saved.size[axis] > 0 && window->size[axis] > 0;
        // The box is scaled by saved pixels over present ones, so a pixel keeps its size in the
        // scene. With 400 saved and 800 now the share is 0.5, and a range from -1 to 1 is kept as
        // -0.5 to 0.5. The factor 1.0 prevents integer division.
        const double share = haveSizes ? 1.0 * saved.size[axis] / window->size[axis] : 1;
        saved.box[axis] = (from + to) / 2 - share * (to - from) / 2;
        saved.box[axis + 3] = (from + to) / 2 + share * (to - from) / 2;
    }
}
