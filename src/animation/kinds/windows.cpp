// Modelling windows with perspective. A window can look through one camera after the other: its field holds their numbers.
#include <utility>

#include "animation/kinds/kinds.h"
#include "display/views/camera_list.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "scene/viewing/cameras.h"

namespace {

constexpr AI_Field kFields[] = {{0, "Camera", "", AI_Type::Int}};

VO_Window* windowOf(const AI_Item& item) {
    return static_cast<VO_Window*>(item.record);
}

bool hasOwnPerspective(const AI_Item& item) {
    return (windowOf(item)->flags & (WIN_PERSPECTIVE | WIN_CHILD)) == WIN_PERSPECTIVE;
}

void write(const AI_Item& item, std::span<AI_Value> values) {
    for (const AI_Value& each : values) {
        VO_Window* const window = windowOf(item);
        AR_camera_info* const camera = CAM_find_by_id(AI_whole_number(each.value));
        if (camera && !CAM_is_in_scene(camera)) continue;  // undo or redo may bring it back
        if (std::exchange(window->camera, camera) != camera) MSG_send_window_camera_changed(window);
    }
}

}  // namespace

constinit const AI_Kind AI_windows = {
    .kind = ITEM_WINDOW,
    .name = "Window",
    .fields = kFields,
    .read =
        [](const AI_Item& item, int32_t, double& value) {
            value = CAM_create(windowOf(item)->camera);
            return true;
        },
    .write = write,
    .nodeOf = nullptr,
    .nameOf = [](const AI_Item& item) { return std::string(hasOwnPerspective(item) ? "Window.Persp" : ""); },
    .canBeAnimated = hasOwnPerspective,
    .shown =
        [](const AI_Item& item) {
            const uint32_t flags = windowOf(item)->flags;
            return (flags & WIN_SHOWN) && !(flags & WIN_NOT_YET_SHOWN) ? AI_Shown::Yes : AI_Shown::No;
        },
};
