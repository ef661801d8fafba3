/*
 * Finds windows by walking the universes of the list, their layers and the windows in these, in
 * that order; the first match wins. One search answers a window together with its layer and
 * universe, and its callers each take the part they need. The functions for the main layer and for
 * keyframes work on a single universe instead, and the former makes the standard layers when there
 * are none.
 */
#include "universe/windows.h"

#include "display/views/windows.h"
#include "scene/item_kinds.h"
#include "universe/asks.h"
#include "universe/universe.h"

namespace {

struct Place {
    VO_Universe* universe = nullptr;
    Winlayer* layer = nullptr;
    VO_Window* window = nullptr;
};

template <class Test>
Place findWindow(Test isIt) {
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = universe->next) {
        if (!universe->windowLayers) continue;
        for (const auto& layer : universe->windowLayers->layers)
            for (const auto& window : layer->windows)
                if (isIt(*window)) return {universe, layer.get(), window.get()};
    }
    return {};
}

// Null is turned away before the search, since a window without a camera would match it.
Place findWindowOf(const AR_camera_info* camera) {
    return camera ? findWindow([=](const VO_Window& window) { return window.camera == camera; }) : Place();
}

}  // namespace

Winlayer* VO_getMainWindowLayer() {
    // VO_setWindowUniverse would refuse a universe without windows, which the current one may
    // still be: its layers are made only in the next step.
    if (!VO_getWindowUniverse()) VO_assignWindowUniverse(VO_getUniverse());
    if (!VO_getWindowLayers(VO_getWindowUniverse())) WIN_create_standard_layers(VO_getWindowUniverse());
    return WIN_find_layer(VO_getWindowUniverse(), WIN_MAIN_LAYER);
}

VO_Window* VO_getCurrentMainWindow() {
    const Winlayer* main = WIN_find_layer(VO_getUniverse(), WIN_MAIN_LAYER);
    return main && !main->windows.empty() ? main->windows.front().get() : nullptr;
}

Winlayer* VO_findWindowLayerOf(const VO_Window* window) {
    return findWindow([=](const VO_Window& each) { return &each == window; }).layer;
}
VO_Window* VO_findWindowOfCamera(const AR_camera_info* camera) {
    return findWindowOf(camera).window;
}
VO_Window* VO_findMarkedWindowOfCamera(const AR_camera_info* camera) {
    if (!camera) return nullptr;
    return findWindow(
               [=](const VO_Window& window) { return window.camera == camera && (window.flags & WIN_CHILD); })
        .window;
}
VO_Universe* VO_findUniverseOfCamera(const AR_camera_info* camera) {
    return findWindowOf(camera).universe;
}

bool VO_anyUniverseHasWindows(const Winlayer* layer) {
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = universe->next) {
        if (!universe->windowLayers) continue;
        // Compares addresses and never reads through `layer`, so a pointer to a layer that is gone
        // will do.
        for (const auto& each : universe->windowLayers->layers)
            if (each.get() == layer) return true;
    }
    return false;
}

bool VO_remapWindowKeyframes(VO_Universe* universe, int from, int to) {
    const WinlayerList* const list = VO_getWindowLayers(universe);
    if (!list || list->layers.empty()) return false;
    constexpr int kCamera = 0;
    // `universe` is current while its keyframes are replaced; the previous one comes back before
    // the return.
    VO_Universe* const current = VO_getUniverse();
    VO_setUniverse(universe);
    bool changed = false;
    // Takes perspective windows that aren't children. `|=` asks for each of them even after one
    // has answered true, where `||` would stop.
    for (const auto& window : list->layers.front()->windows)
        if ((window->flags & (WIN_PERSPECTIVE | WIN_CHILD)) == WIN_PERSPECTIVE)
            changed |= universeAsks.replaceKeyframes(ITEM_WINDOW, window.get(), kCamera, from, to);
    VO_setUniverse(current);
    return changed;
}
