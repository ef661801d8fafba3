/*
 * Makes, deletes, orders and resizes the windows of a layer, together with the cameras they look
 * through. A new window enters its layer first and then gets a camera whose nodes are added to the
 * window's own scene; deleting takes child windows first, and the camera only under conditions.
 * The layer owns its windows and their order matters: new and current ones stand at the front.
 * Messages may run handlers that delete windows, so a window is looked up again after them before
 * it is used.
 */
#include "display/views/views.h"
#include "display/canvases/painted.h"

#include <algorithm>
#include <array>
#include <string>

#include "application/change.h"
#include "display/views/camera_list.h"
#include "events/events.h"
#include "options/global.h"
#include "scene/asks.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/viewing/aim.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lens.h"
#include "system/nesting.h"
#include "universe/asks.h"
#include "universe/universe.h"
#include "universe/windows.h"

using qxLinear::Point;

namespace {

struct View {
    const char* name;
    WIN_Axes axes;
};
constexpr View kAlongAxes[] = {
    {"Front", {{0, -1, 0}, {0, 0, 1}}}, {"Back", {{0, 1, 0}, {0, 0, 1}}}, {"Right", {{-1, 0, 0}, {0, 0, 1}}},
    {"Left", {{1, 0, 0}, {0, 0, 1}}},   {"Top", {{1, 0, 0}, {0, 1, 0}}},  {"Bottom", {{1, 0, 0}, {0, -1, 0}}},
};

// The window's kind is the index into the table, so the entries have to stay in the order of the
// kinds. Null for kinds that don't look along an axis.
const View* viewAlongAxis(int32_t kind) {
    return kind >= 0 && kind < std::ssize(kAlongAxes) ? &kAlongAxes[kind] : nullptr;
}

constexpr uint64_t kDrawModesOfNew = 1u << 5 | 1u << 6 | 1u << 17 | 1u << 20;
constexpr uint64_t kAlternateAspect = uint64_t{1} << 43;

// Needs a scene with a world node, which `WIN_create` checks before it asks for a camera.
Dag_node* lastAtTop() {
    Dag_node* node = VO_getWorld();
    while (node->next) node = node->next;
    return node;
}

/// Its nodes stand at the end of the scene. The eye of a camera with perspective has a group to move it by.
AR_camera_info* newCamera(int32_t kind, bool paints) {
    AR_camera_info* camera = DAG_new_camera_record();
    const std::string name = WIN_kind_name(kind);
    Dag_node* const eye = DAG_new_camera_eye(camera, (name + "_eye").c_str());
    Dag_node* const view = DAG_new_camera_view(camera, (name + "_view").c_str());
    Dag_node* const up = DAG_new_camera_up(camera, (name + "_up").c_str());
    const bool isPerspective = kind == WIN_PERSP;
    camera->kind = isPerspective ? AR_camera_info::Perspective : AR_camera_info::Orthographic;
    camera->orthographicMark = !isPerspective;
    const char* const ofKind = isPerspective ? "Camera" : kind == WIN_SUBDIV ? "SBD" : name.c_str();
    CAM_set_name(camera, paints ? "Paint" : ofKind);
    if (isPerspective) {
        Dag_node* const group = DAG_new_node(name.c_str());
        // The group, or else the eye, has to be in the scene first, because the view and up nodes
        // are then placed beside the eye, and so share its parent.
        DAG_insert_beside(lastAtTop(), group);
        DAG_insert_below(group, eye);
    } else {
        DAG_insert_beside(lastAtTop(), eye);
    }
    DAG_insert_beside(eye, view);
    DAG_insert_beside(view, up);
    if (isPerspective) CAM_create(camera);
    CAM_set_default_view(camera, kind);
    constexpr double kNearest = 0.01F, kFarthest = 1000;  // whoever paints goes close to the canvas
    // Has to follow `CAM_set_default_view`, which sets clipping planes of its own and would
    // overwrite these.
    if (paints && isPerspective) CAM_set_clip(camera, kNearest, kFarthest);
    return camera;
}

Winlayer* layerOf(const VO_Window* window) {
    return VO_findWindowLayerOf(window);
}
// The end of the list when the layer doesn't have the window.
auto placeIn(Winlayer& layer, const VO_Window* window) {
    return std::ranges::find(layer.windows, window, &std::unique_ptr<VO_Window>::get);
}

}  // namespace

const char* WIN_kind_name(int32_t kind) {
    if (const View* view = viewAlongAxis(kind)) return view->name;
    return kind == WIN_SUBDIV ? "Dag" : "Persp";
}
const WIN_Axes* WIN_axes(int32_t kind) {
    const View* view = viewAlongAxis(kind);
    return view ? &view->axes : nullptr;
}

// ---- Making and deleting

VO_Window* WIN_create(Winlayer* layer, int32_t kind, int x, int y, int width, int height, bool paints) {
    if (!layer || !VO_getWorld() || width < 1 || height < 1) return nullptr;
    constexpr uint32_t kMarksOfAll = 0x3000;
    auto made = std::make_unique<VO_Window>();
    made->flags = kMarksOfAll | WIN_NOT_YET_SHOWN | (kind == WIN_PERSP ? WIN_PERSPECTIVE : 0u) |
                  (paints ? WIN_PAINT : 0u);
    made->kind = kind;
    made->drawModes = kDrawModesOfNew;
    made->position[0] = static_cast<int16_t>(x), made->position[1] = static_cast<int16_t>(y);
    made->size[0] = static_cast<int16_t>(width), made->size[1] = static_cast<int16_t>(height);
    made->aspect = static_cast<double>(width) / height;
    // The height follows from the default width: left over aspect gives the bottom, right over
    // aspect the top.
    for (const int side : {0, 3}) made->box[side + 1] = made->box[side] / made->aspect;
    if (kind == WIN_SUBDIV) {  // which shows small things, by the pixel
        constexpr double kPerPixel = 0.010016695 / 8;
        // Eight pixels show 0.010016695 units, so a window 800 pixels wide sees about 1.0017, half
        // of it on each side of zero.
        made->box[3] = width * kPerPixel / 2, made->box[4] = height * kPerPixel / 2;
        made->box[0] = -made->box[3], made->box[1] = -made->box[4];
    }
    // Taken before the move, after which the layer owns the window and `made` is empty.
    VO_Window* const window = made.get();
    layer->windows.insert(layer->windows.begin(), std::move(made));
    // Windows can be those of another scene than the current one: the camera belongs to theirs
    VO_Universe* const current = VO_getUniverse();
    if (VO_getWindowUniverse()) VO_setUniverse(VO_getWindowUniverse());
    {
        // The braces end the postponement before the scene is switched back, so it ends while the
        // window's own scene is current.
        const nesting::Postponed messages;
        window->camera = newCamera(kind, paints);
    }
    VO_returnToUniverse(current);
    if (!layerOf(window)) return nullptr;  // a handler deleted it
    MSG_send_window_created(window);
    // Creation handlers may delete the window as well, and the caller must not get a dangling
    // pointer.
    return layerOf(window) ? window : nullptr;
}

void WIN_delete(VO_Window* window) {
    Winlayer* const layer = layerOf(window);
    if (!layer) return;
    MSG_send_window_deleted(window);
    // Collected before any is deleted, since each deletion erases from the list that this loop
    // walks. A window that is its own parent is left out, or the recursion would not end.
    std::vector<VO_Window*> children;
    for (const auto& each : layer->windows)
        if (each->parent == window && each.get() != window) children.push_back(each.get());
    std::ranges::for_each(children, WIN_delete);

    // Searched only now, because handlers and the deletion of children may have shifted the list.
    const auto place = placeIn(*layer, window);
    if (place == layer->windows.end()) return;  // a handler deleted it
    if (universeAsks.isAnimated(ITEM_WINDOW, window)) VO_undo_call_unsupported("WIN_delete");
    const bool isPerspective = window->flags & (WIN_PERSPECTIVE | WIN_CHILD);
    // Read before the erase below, which destroys the window. Perspective and child windows leave
    // their camera alone.
    AR_camera_info* const camera = isPerspective ? nullptr : window->camera;
    sceneAsks.animationDeleted(ITEM_WINDOW, window, nullptr);
    layer->windows.erase(place);
    // Another window may still look through the same camera, which then has to stay.
    if (camera && !VO_findWindowOfCamera(camera)) CAM_delete(camera);
}

void WIN_make_current(VO_Window* window) {
    Winlayer* const layer = layerOf(window);
    if (!layer) return;
    setVorelCurrentWindow(window);
    tuiSetIntegerOption("mo_current_win", window->kind);
    tuiSetIntegerOption("mo_current_cam_is_persp", WIN_is_perspective_view(window));
    const auto place = placeIn(*layer, window);
    // Moves this window to the front and keeps the order of the others: A, B, C, D with C made
    // current becomes C, A, B, D.
    std::rotate(layer->windows.begin(), place, place + 1);
}

void WIN_set_shown(VO_Window* window, bool shown) {
    if (!window) return;
    // Clears both marks and sets one, so a window never has both or neither after this.
    const uint32_t flags =
        (window->flags & ~(WIN_SHOWN | WIN_NOT_YET_SHOWN)) | (shown ? WIN_SHOWN : WIN_NOT_YET_SHOWN);
    // A message goes out only when the flags really changed, so repeated calls are silent.
    if (std::exchange(window->flags, flags) != flags) MSG_send_window_camera_changed(window);
}

// Starts behind the given window, or at the front for null, and doesn't wrap around. A window that
// isn't in the main layer gives null.
VO_Window* WIN_next_shown(const VO_Window* window) {
    const Winlayer* layer = VO_getMainWindowLayer();
    if (!layer) return nullptr;
    auto at = layer->windows.begin();
    if (window) at = std::ranges::find(layer->windows, window, &std::unique_ptr<VO_Window>::get);
    if (window && at != layer->windows.end()) ++at;
    at = std::find_if(at, layer->windows.end(),
                      [](const auto& each) { return !(each->flags & WIN_NOT_YET_SHOWN); });
    return at == layer->windows.end() ? nullptr : at->get();
}

VO_Window* WIN_subdivision_window() {
    const Winlayer* layer = WIN_find_by_view_type(WIN_SUBDIV_LAYER);
    if (!layer) return nullptr;
    // Child windows copy the kind of their parent, so they are passed over here.
    for (const auto& each : layer->windows)
        if (each->kind == WIN_SUBDIV && !(each->flags & WIN_CHILD)) return each.get();
    return nullptr;
}

// ---- Cameras

AR_camera_info* WIN_get_camera(const VO_Window* window) {
    // Looks one level up and no further, which is enough for magnifiers, as `WIN_magnify` refuses
    // to magnify a child window.
    if (!window) return nullptr;
    const bool isChild = !window->camera && (window->flags & WIN_CHILD) && window->parent;
    return isChild ? window->parent->camera : window->camera;
}

bool WIN_is_perspective_view(const VO_Window* window) {
    const AR_camera_info* camera = WIN_get_camera(window);
    return camera && (window->flags & WIN_PERSPECTIVE) && camera->kind == AR_camera_info::Perspective;
}

// Without perspective it is the box's width over the pixels: 40 units on 800 pixels give 0.05 at
// zoom 1. With perspective it grows with the distance from the eye: an angle of 90 degrees, 10
// units away, on 800 pixels gives 1.25 * 1 * 10 / 400 = 0.03125.
double WIN_pixel_size(const VO_Window* window, const qxLinear::Point& at) {
    if (!window || window->size[0] < 1 || window->size[1] < 1) return 1;
    double size = (window->box[3] - window->box[0]) / window->size[0];
    if (WIN_is_perspective_view(window)) {
        const AR_camera_info& camera = *WIN_get_camera(window);
        const qxLinear::Point eye(camera.eye[0], camera.eye[1], camera.eye[2]);
        constexpr double kAsLargeAsOthers = 1.25;  // things look as large as in windows without perspective
        const double half = std::tan(qxLinear::toRadians(0.5 * camera.angleOfView));
        size =
            kAsLargeAsOthers * half * distance(at, eye) / (std::max(window->size[0], window->size[1]) / 2.0);
    }
    size /= SID_flat_view(window).zoom;
    // Catches zero, negative, infinite and NaN results, as from a point at the eye itself, so
    // callers can divide by the size.
    return size > 1e-9 && std::isfinite(size) ? size : 1;
}

void CAM_set_default_view(AR_camera_info* camera, int32_t kind) {
    constexpr double kAway = 100, kNear = 12;
    // The third place is a point above the eye, not a direction, so it has to move along with the
    // eye. These values hold for kinds without axes.
    CameraPlaces places{{0, -kNear, 0}, {0, 0, 0}, {0, -kNear, 1}};
    if (const WIN_Axes* axes = WIN_axes(kind)) {
        // Right cross up points from the scene towards the viewer. With right (1, 0, 0) and up (0,
        // 1, 0) the eye stands at (0, 0, 100) and looks down at the origin, halfway to the far
        // plane at 200.
        places.eye = Point(kAway * cross(axes->right, axes->up));
        places.up = places.eye + axes->up;
    }
    CAM_set_near_clip(camera, 0.1F);
    CAM_set_far_clip(camera, 2 * kAway);
    CAM_set_focus_distance(camera, distance(places.eye, places.view));
    CAM_set_angle_of_view(camera, CAM_USUAL_ANGLE);
    CAM_set_fstop(camera, 3.5);
    CAM_set_scaling_factor(camera, 1);
    CAM_set_positions(camera, places);
}

// ---- Sizes

void WIN_resize_view(VO_Window* window, int width, int height, WIN_Fit fit, WIN_Corner corner) {
    // Works out the range shown before and after along each axis, then shifts the box so that the
    // middle or a corner keeps its place. Sizes below 1 change nothing.
    if (!window || width < 1 || height < 1) return;
    double* const box = window->box;
    double before[2] = {box[3] - box[0], box[4] - box[1]};
    // The window may show more than its box, on two sides: what counts is what it shows
    const double aspect = window->drawModes & kAlternateAspect ? window->alternateAspect : window->aspect;
    if (fit != WIN_FIT_SCALE && aspect > 0) {
        // Widens whichever side is too short for the aspect. A box of 2 by 2 at aspect 2 shows 4
        // by 2, and one of 4 by 1 shows 4 by 2 as well. The height relies on the width already
        // corrected.
        before[0] = std::max(before[0], before[1] * aspect);
        before[1] = std::max(before[1], before[0] / aspect);
    }
    const double wanted = static_cast<double>(width) / height;
    double after[2] = {before[0], before[1]};
    if (fit == WIN_FIT_WIDTH) {
        // Keeps the width shown: 4 by 2 in a new square window becomes 4 by 4.
        after[1] = after[0] / wanted;
    } else if (fit == WIN_FIT_HEIGHT) {
        after[0] = after[1] * wanted;
    } else {
        // Scales with the number of pixels, so each pixel shows as much as before: 4 units on 400
        // pixels become 6 on 600. A size of 0 counts as 1 to avoid dividing by zero.
        after[0] *= width / std::max<double>(window->size[0], 1);
        after[1] *= height / std::max<double>(window->size[1], 1);
    }
    const bool isInCorner = fit == WIN_FIT_CORNER;
    // The comparison below needs both upper corners to come after the lower ones in the
    // enumeration.
    const bool isAtEnd[2] = {corner == WIN_LOWER_RIGHT || corner == WIN_UPPER_RIGHT,
                             corner >= WIN_UPPER_LEFT};
    for (int axis = 0; axis < 2; ++axis) {
        const double staying =
            isInCorner ? isAtEnd[axis] : 0.5;  // the share of the range that keeps its place
        const double middle = (box[axis] + box[axis + 3]) / 2;
        // A range from -2 to 2 that grows to 6 becomes -2 to 4 when the lower end stays, -4 to 2
        // when the upper end does, and -3 to 3 about the middle.
        box[axis] = middle - before[axis] / 2 + staying * (before[axis] - after[axis]);
        box[axis + 3] = box[axis] + after[axis];
    }
    // Aspect and size are replaced only now, because the steps above need the old ones.
    window->aspect = static_cast<double>(width) / height;
    window->size[0] = static_cast<int16_t>(width);
    window->size[1] = static_cast<int16_t>(height);
    MSG_send_window_camera_changed(window);
}
