/*
 * Makes a child window as a copy of another one, with its own place, size and aspect, and puts it
 * at the front of the same layer.
 */
#include "display/views/magnifiers.h"

#include "display/views/windows.h"
#include "events/events.h"
#include "universe/windows.h"

VO_Window* WIN_magnify(VO_Window* window, int x, int y, int width, int height) {
    Winlayer* const layer = VO_findWindowLayerOf(window);
    if (!layer || (window->flags & WIN_CHILD) || width < 1 || height < 1) return nullptr;
    auto made = std::make_unique<VO_Window>();
    qx::copyFields(*window, *made);
    // The copy brings the original's flags along, so the shown and paint marks have to be cleared
    // here.
    made->flags = (window->flags & ~(WIN_SHOWN | WIN_PAINT)) | WIN_NOT_YET_SHOWN | WIN_CHILD;
    made->parent = window;
    made->position[0] = static_cast<int16_t>(x), made->position[1] = static_cast<int16_t>(y);
    made->size[0] = static_cast<int16_t>(width), made->size[1] = static_cast<int16_t>(height);
    made->aspect = static_cast<double>(width) / height;
    // Taken before the move below, which leaves `made` empty.
    VO_Window* const magnifier = made.get();
    layer->windows.insert(layer->windows.begin(), std::move(made));
    MSG_send_window_created(magnifier);
    return VO_findWindowLayerOf(magnifier) ? magnifier : nullptr;  // a handler may have deleted it
}
