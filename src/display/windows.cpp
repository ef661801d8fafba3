/*
 * Makes and finds the numbered layers of windows in a universe, and moves them from one universe
 * to another. The list of layers is made with the first one, and later ones go behind the layer in
 * front. Windows only refer to their cameras, so a function placed in DAG_upperRooms clears those
 * pointers when a camera is to be forgotten.
 */
#include "display/windows.h"

#include <algorithm>
#include <iterator>

#include "events/events.h"
#include "scene/hangers.h"
#include "scene/upper_rooms.h"
#include "universe/universe.h"

VO_Window::~VO_Window() {
    free_hanger_list(hangers);
}

namespace {

void forgetCamera(const VO_Universe* universe, const AR_camera_info* camera) {
    if (!universe || !universe->windowLayers) return;
    for (const auto& layer : universe->windowLayers->layers)
        for (const auto& window : layer->windows)
            if (window->camera == camera) window->camera = nullptr;
}

// The variable is there for its initialiser, which puts the function in place while the program's
// statics are set up.
const bool filled = [] {
    DAG_upperRooms.forgetCamera = [](AR_camera_info* camera) {
        forgetCamera(VO_getUniverse(), camera);  // which may be in no list, while it is read
        for (const VO_Universe* each = VO_getFirstUniverse(); each; each = VO_getNextUniverse(each))
            forgetCamera(each, camera);
    };
    return true;
}();

Winlayer* addLayer(VO_Universe& universe, std::unique_ptr<Winlayer> layer) {
    if (!universe.windowLayers) universe.windowLayers = std::make_shared<WinlayerList>();
    auto& layers = universe.windowLayers->layers;
    // Index 1, or 0 in an empty list. The pointer is read from the list, as the parameter is null
    // after the move.
    return layers.insert(layers.begin() + !layers.empty(), std::move(layer))->get();
}

}  // namespace

Winlayer* WIN_layer_create(int number, VO_Universe* universe, int width, int height) {
    if (!universe || WIN_find_layer(universe, number)) return nullptr;
    auto made = std::make_unique<Winlayer>();
    made->number = number;
    const int32_t sizes[] = {width / 2, height / 2, width, height};
    std::ranges::copy(sizes, made->sizes);
    Winlayer* const layer = addLayer(*universe, std::move(made));
    MSG_send_window_layer_created(layer);
    return layer;
}

Winlayer* WIN_find_layer(const VO_Universe* universe, int number) {
    if (!universe || !universe->windowLayers) return nullptr;
    const auto& layers = universe->windowLayers->layers;
    const auto found = std::ranges::find(layers, number, &Winlayer::number);
    return found == layers.end() ? nullptr : found->get();
}

Winlayer* WIN_find_by_view_type(int number) {
    return WIN_find_layer(VO_getWindowUniverse(), number);
}

void WIN_merge_layers(VO_Universe* source, VO_Universe* target, bool append) {
    if (!source || !source->windowLayers || !target) return;
    if (!target->windowLayers) {
        // Here all layers change hands with their numbers, also those below 100.
        target->windowLayers = std::move(source->windowLayers);
        return;
    }
    if (Winlayer* from = WIN_find_layer(source, WIN_MAIN_LAYER), *to = WIN_find_layer(target, WIN_MAIN_LAYER);
        from && to) {
        if (from->words[0]) {
            std::ranges::copy(from->words, to->words);
            std::ranges::copy(from->ratios, to->ratios);
            // Windows keep their address when their unique_ptr moves, so slots that name them stay
            // right.
            std::ranges::copy(from->slots, to->slots);
        }
        to->windows.insert(append ? to->windows.end() : to->windows.begin(),
                           std::make_move_iterator(from->windows.begin()),
                           std::make_move_iterator(from->windows.end()));
        from->windows.clear();
    }
    for (auto& layer : source->windowLayers->layers) {
        // Numbers count up to the first free one: with 100 and 101 in the target, a layer 100
        // becomes 102. Each layer joins the target before the next is numbered, so two can't end
        // up with the same.
        if (layer->number < WIN_FIRST_FLOATING_LAYER) continue;
        while (WIN_find_layer(target, layer->number)) ++layer->number;
        addLayer(*target, std::move(layer));
    }
    // Layers that were moved out left null pointers in this list, which WIN_find_layer would
    // follow.
    source->windowLayers.reset();
}
