#include "display/canvases/painted.h"

#include <cmath>

#include "base/os/memory.h"
#include "display/canvases/sight.h"
#include "display/entities/planes.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "scene/hanging/hangers.h"

namespace {

/// Canvases go by the identifiers of their planes, which outlive them.
qxOS::Uuid idOf(const SID_Canvas* canvas) {
    return canvas && canvas->plane ? canvas->plane->uuid : qxOS::Uuid();
}
template <class Fits>
SID_Canvas* firstThat(Fits fits) {
    SID_Canvas* canvas = SID_first();
    while (canvas && !fits(*canvas)) canvas = SID_next(canvas);
    return canvas;
}
SID_Canvas* withId(const qxOS::Uuid& id) {
    return id.valid() ? firstThat([&](const SID_Canvas& each) { return idOf(&each) == id; }) : nullptr;
}

qxOS::Uuid active;

// ---- Flat windows

SID_Flat* ownFlat(const VO_Window* window) {
    const Hanger* hanger = MO_find_hanger(window->hangers, SID_FLAT_HANGER);
    return hanger ? static_cast<SID_Flat*>(hanger->data) : nullptr;
}
const SID_Flat* findFlat(const VO_Window* window) {
    if (!SID_is_flat(window)) return nullptr;
    const SID_Flat* own = ownFlat(window);
    return own || !window->parent ? own : ownFlat(window->parent);
}
/// A child window starts from what it showed.
SID_Flat* makeFlat(VO_Window* window) {
    if (!SID_is_flat(window)) return nullptr;
    if (SID_Flat* own = ownFlat(window)) return own;
    const SID_Flat* shown = findFlat(window);
    SID_Flat* const made = qx::newRecord<SID_Flat>();
    if (shown) *made = *shown;
    window->hangers = insert_hanger(window->hangers, SID_FLAT_HANGER, -1, made);
    return made;
}

}  // namespace

void SID_release_flat(Hanger* hanger) {
    qx::freeRecord(static_cast<SID_Flat*>(hanger->data));
}

SID_Canvas* SID_active(const VO_Window* window) {
    SID_Canvas* const chosen = withId(active);
    if (chosen && SID_is_usable(*chosen, window, true)) return chosen;
    const auto firstOf = [&](bool isOverlay) {
        return firstThat([&](const SID_Canvas& each) {
            return each.isOverlay == isOverlay && SID_is_usable(each, window, true);
        });
    };
    SID_Canvas* const overlay = firstOf(true);
    return overlay ? overlay : firstOf(false);
}
void SID_make_active(const SID_Canvas* canvas) {
    active = idOf(canvas);
}

bool SID_is_flat(const VO_Window* window) {
    return window && ((window->flags & WIN_PAINT) || (window->parent && (window->parent->flags & WIN_PAINT)));
}
void SID_set_flat(VO_Window* window, bool on) {
    if (!window) return;
    window->flags = on ? window->flags | WIN_PAINT : window->flags & ~WIN_PAINT;
    if (SID_Flat* own = ownFlat(window)) own->view = {};
    MSG_send_window_camera_changed(window);
}

SID_FlatView SID_flat_view(const VO_Window* window) {
    const SID_Flat* flat = findFlat(window);
    return flat && !flat->isLocked ? flat->view : SID_FlatView();
}
bool SID_set_flat_view(VO_Window* window, const SID_FlatView& view) {
    const bool isView = view.zoom > 0 && std::isfinite(view.zoom + view.x + view.y);
    SID_Flat* const flat = isView ? makeFlat(window) : nullptr;
    if (flat) flat->view = view;
    return flat;
}
bool SID_lock_flat_view(VO_Window* window, bool on) {
    SID_Flat* const flat = makeFlat(window);
    if (flat) flat->isLocked = on;
    return flat;
}
SID_Canvas* SID_flat_canvas(const VO_Window* window) {
    const SID_Flat* flat = findFlat(window);
    return flat ? withId(qxOS::Uuid(flat->canvas)) : nullptr;
}
bool SID_show_flat(VO_Window* window, const SID_Canvas* canvas) {
    SID_Flat* const flat = makeFlat(window);
    if (flat) flat->canvas = idOf(canvas).get();
    return flat;
}
