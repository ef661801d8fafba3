#include "display/views/arrangement.h"

#include <algorithm>
#include <cctype>
#include <cmath>

#include "display/views/views.h"
#include "events/events.h"
#include "universe/universe.h"
#include "universe/windows.h"

namespace {

bool isPaint(const VO_Window* window) {
    const bool isView = window && window->kind >= WIN_FRONT && window->kind <= WIN_PERSP;
    return isView && (window->flags & WIN_PAINT);
}

bool isShown(const VO_Window& window) {
    return (window.flags & WIN_SHOWN) && !(window.flags & WIN_NOT_YET_SHOWN);
}
bool covers(const VO_Window& a, const VO_Window& b) {
    for (int axis = 0; axis < 2; ++axis)
        if (a.position[axis] > b.position[axis] ||
            a.position[axis] + a.size[axis] < b.position[axis] + b.size[axis])
            return false;
    return true;
}

}  // namespace

Winlayer* WIN_new_layer(int width, int height) {
    VO_Universe* const universe = VO_getWindowUniverse();
    if (!universe) return nullptr;
    int number = WIN_FIRST_FLOATING_LAYER;
    while (WIN_find_layer(universe, number)) ++number;
    return WIN_layer_create(number, universe, width, height);
}

void WIN_layer_free(Winlayer* layer) {
    if (!layer || !VO_anyUniverseHasWindows(layer)) return;
    while (!layer->windows.empty()) {
        const size_t before = layer->windows.size();
        WIN_delete(layer->windows.front().get());
        if (layer->windows.size() >= before) return;  // somebody who heard of it makes new ones
    }
    if (layer->number < WIN_FIRST_FLOATING_LAYER) return;
    VO_Universe* const universe = VO_getWindowUniverse();
    if (!universe || WIN_find_layer(universe, layer->number) != layer) return;
    MSG_send_window_layer_deleted(layer);
    std::erase_if(universe->windowLayers->layers, [=](const auto& each) { return each.get() == layer; });
}

std::string WIN_title(const VO_Window* window) {
    if (!window) return " ";
    if (isPaint(window) || isPaint(window->parent)) return "Paint Window";
    std::string title = WIN_kind_name(window->kind);
    if (window->flags & WIN_CHILD)
        std::ranges::transform(title, title.begin(),
                               [](unsigned char c) { return static_cast<char>(std::toupper(c)); });
    return title;
}

void WIN_clamp_position(VO_Window* window) {
    if (!window) return;
    constexpr int kWidth = 1180, kHeight = 800, kLeastWidth = 20, kLeastHeight = 25;
    int x = window->position[0], y = window->position[1];
    const int width = window->size[0], height = window->size[1];
    if (y + height - 1 > kHeight) y = kHeight - height;
    if (y + height - 1 < kLeastHeight) y = kLeastHeight - height;
    if (x + width - 1 < kLeastWidth) x = kLeastWidth - width;
    window->position[0] = static_cast<int16_t>(std::min(x, kWidth));
    window->position[1] = static_cast<int16_t>(y);
}

void WIN_constrain_drag(const VO_Window* window, int& width, int& height, WIN_Leads leads) {
    if (!window) return;
    constexpr double kLeast = 64, kMost = INT16_MAX;  // as large as windows get
    const double ratio[] = {std::abs(1.0 * window->dragRatio[0]), std::abs(1.0 * window->dragRatio[1])};
    double x = std::clamp(std::abs(1.0 * width), 1.0, kMost),
           y = std::clamp(std::abs(1.0 * height), 1.0, kMost);
    if (ratio[0] > 0 && ratio[1] > 0) {
        const double high = ratio[1] / ratio[0];
        const bool byWidth = leads == WIN_Leads::Width || (leads == WIN_Leads::Either && x * high <= y);
        byWidth ? y = x* high : x = y / high;
        const double grown = std::max(kLeast / std::min(x, y), 1.0);
        x *= grown, y *= grown;
    }
    const auto pixels = [&](double value, int like) {
        const int size = static_cast<int>(std::lround(std::clamp(value, kLeast, kMost)));
        return like < 0 ? -size : size;
    };
    width = pixels(x, width), height = pixels(y, height);
}

bool WIN_is_unobscured(const VO_Window* window) {
    const Winlayer* const layer = VO_findWindowLayerOf(window);
    if (!layer || !(layer->flags & 1) || (window->flags & WIN_NOT_YET_SHOWN)) return false;
    for (const auto& each : layer->windows) {
        if (each.get() == window) return true;
        if (isShown(*each) && covers(*each, *window)) return false;
    }
    return true;
}
