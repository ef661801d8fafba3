/*
 * Creates, finds and adjusts the windows that show the scene. A wrapper is turned into its
 * VO_Window by of() on each call, and the window's fields are then read or written directly.
 * Windows store a plain number as their kind; viewTypeOf() and kindOf() translate between it and
 * VoViewType. Neighbours are looked for within one layer.
 */
#include "vorel/VoWindow.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "api/scene/walks.h"
#include "display/views/views.h"
#include "events/events.h"
#include "scene/item_kinds.h"
#include "universe/windows.h"
#include "vorel/VoCamera.h"
#include "vorel/VoPerspectiveCamera.h"

namespace {

VO_Window* of(const VoWindow* window) {
    return recordOf<VO_Window>(window);
}

// Kinds that have axes lie at the same distance from kWindowFront as their number, so kind 2, if
// it has axes, becomes kWindowFront + 2. Both numberings must keep the same order. Of the kinds
// without axes, -1 is invalid and unknown ones count as other.
VoWindow::VoViewType viewTypeOf(int32_t kind) {
    if (WIN_axes(kind)) return static_cast<VoWindow::VoViewType>(VoWindow::kWindowFront + kind);
    return kind == WIN_PERSP    ? VoWindow::kWindowPerspective
           : kind == WIN_SUBDIV ? VoWindow::kWindowSubdivision
           : kind == -1         ? VoWindow::kWindowInvalid
                                : VoWindow::kWindowOther;
}

// The reverse of viewTypeOf(). Any type but the two named is taken for a distance from
// kWindowFront, so the caller must check the range first, as create() does.
int32_t kindOf(VoWindow::VoViewType type) {
    return type == VoWindow::kWindowPerspective   ? WIN_PERSP
           : type == VoWindow::kWindowSubdivision ? WIN_SUBDIV
                                                  : type - VoWindow::kWindowFront;
}

}  // namespace

VoWindow::VoWindow() = default;
VoWindow::~VoWindow() = default;

VoStatusCode VoWindow::create(VoViewType type) {
    Winlayer* const main = VO_getMainWindowLayer();
    Winlayer* const second = WIN_find_by_view_type(WIN_SUBDIV_LAYER);
    // Both layers must exist whichever type is wanted, and this is tested before the type.
    if (!main || !second) return fail(56000);
    if (type < kWindowFront || type > kWindowPerspective) return kInvalidArgument;
    VO_Window* const window = type == kWindowSubdivision ? WIN_create(second, WIN_SUBDIV, 1200, 0, 1200, 400)
                                                         : WIN_create(main, kindOf(type), 0, 0, 2400, 1600);
    if (!window) return fail(56001);
    // Subdivision windows go into the second layer and don't become current.
    if (type != kWindowSubdivision) WIN_make_current(window);
    WIN_set_shown(window, true);
    return setData(window) ? kSuccess : kFailure;
}
VoObjectType VoWindow::type() const {
    return kWindowType;
}
VoObject* VoWindow::copyWrapper() const {
    return VoFriend::construct<VoWindow>(key());
}
VoStatusCode VoWindow::deleteObject() {
    if (!of(this)) return kInvalidWrapper;
    // A window that is in no layer is left alone and reported as a failure.
    if (!VO_findWindowLayerOf(of(this))) return kFailure;
    WIN_delete(of(this));
    return kSuccess;
}

bool VoWindow::extractType(int& kind, void*& record, void*& parent) const {
    if (!of(this)) return false;
    kind = ITEM_WINDOW;
    record = of(this);
    // Cleared so that the caller doesn't go on with an old value; a window has no parent here.
    parent = nullptr;
    return true;
}

VoCamera* VoWindow::camera() const {
    return VoFriend::constructCamera(WIN_get_camera(of(this)));
}
VoStatusCode VoWindow::setCamera(const VoPerspectiveCamera* camera) {
    if (!of(this)) return kInvalidWrapper;
    auto* record = recordOf<AR_camera_info>(camera);
    if (!record) return kInvalidArgument;
    // The exchange stores the new camera and gives back the old one. The message thus goes out
    // after the change, and not at all when the same camera is set again.
    if (std::exchange(of(this)->camera, record) != record) MSG_send_window_camera_changed(of(this));
    return kSuccess;
}

// ---- Neighbours

namespace {

// Skips windows that are not yet shown. With A, B and C in a layer and B not yet shown, a step of
// 1 from A gives C, and a step of -1 from A gives null.
VO_Window* neighbour(const VO_Window* window, int step) {
    const Winlayer* layer = VO_findWindowLayerOf(window);
    if (!layer) return nullptr;
    const auto& all = layer->windows;
    // A signed position, so stepping back from the first window gives -1, which the bounds test
    // catches before the list is read. The loop steps before it tests, so the window itself is
    // never the answer.
    auto at = std::ranges::find(all, window, &std::unique_ptr<VO_Window>::get) - all.begin();
    do at += step;
    while (at >= 0 && at < std::ssize(all) && (all[at]->flags & WIN_NOT_YET_SHOWN));
    return at >= 0 && at < std::ssize(all) ? all[at].get() : nullptr;
}

}  // namespace

VoWindow* VoWindow::next() const {
    return VoFriend::constructWindow(neighbour(of(this), 1));
}
VoWindow* VoWindow::prev() const {
    return VoFriend::constructWindow(neighbour(of(this), -1));
}
VoStatusCode VoWindow::nextD() {
    return api::moveOn(this, neighbour(of(this), 1));
}
VoStatusCode VoWindow::prevD() {
    return api::moveOn(this, neighbour(of(this), -1));
}

// ---- What it is

VoStatusCode VoWindow::windowType(VoViewType& type) const {
    if (!of(this)) return kInvalidWrapper;
    type = viewTypeOf(of(this)->kind);
    return kSuccess;
}
VoStatusCode VoWindow::orthographic(bool& isOrthographic) const {
    const VO_Window* window = of(this);
    // Windows that are neither along an axis nor perspective have no answer, and get
    // kInvalidWrapper although they exist.
    if (!window || !(WIN_axes(window->kind) || window->kind == WIN_PERSP)) return kInvalidWrapper;
    // A window along an axis is orthographic in any case; a perspective one is so only while its
    // WIN_PERSPECTIVE flag is off.
    isOrthographic = window->kind != WIN_PERSP || !(window->flags & WIN_PERSPECTIVE);
    return kSuccess;
}
VoStatusCode VoWindow::isVisible(bool& isVisible) const {
    if (!of(this)) return kInvalidWrapper;
    isVisible = of(this)->flags & WIN_SHOWN;
    return kSuccess;
}
VoStatusCode VoWindow::isZoom(bool& isZoom) const {
    if (!of(this)) return kInvalidWrapper;
    // A zoom window is one that carries the child flag.
    isZoom = of(this)->flags & WIN_CHILD;
    return kSuccess;
}

// ---- Pixels

VoStatusCode VoWindow::position(short& x, short& y) const {
    if (!of(this)) return kInvalidWrapper;
    x = of(this)->position[0], y = of(this)->position[1];
    return kSuccess;
}
VoStatusCode VoWindow::setPosition(short x, short y) {
    if (!of(this)) return kInvalidWrapper;
    // Only stores the numbers; no message is sent from here.
    of(this)->position[0] = x, of(this)->position[1] = y;
    return kSuccess;
}
VoStatusCode VoWindow::resolution(short& width, short& height) const {
    if (!of(this)) return kInvalidWrapper;
    width = of(this)->size[0], height = of(this)->size[1];
    return kSuccess;
}
VoStatusCode VoWindow::setResolution(short width, short height, VoCornerType corner, VoAspectType aspect) {
    VO_Window* const window = of(this);
    if (!window) return kInvalidWrapper;
    // Captures the pointer and not the size, so the same test reads the new size when it is asked
    // again after resizing.
    const auto isSet = [=] { return window->size[0] == width && window->size[1] == height; };
    // A window that has the wanted size already isn't resized, and corner and aspect aren't looked
    // at.
    if (isSet()) return kSuccess;
    if (corner < kCornerLowerLeft || corner > kCornerLowerRight) return kFailure;
    if (aspect < kAspectScale || aspect > kAspectHeight) return kFailure;
    WIN_resize_view(window, width, height, static_cast<WIN_Fit>(aspect));
    // Any other size than the one asked for is a failure, for example 800 by 500 where 800 by 600
    // was wanted, even if the window has changed by then.
    return isSet() ? kSuccess : kFailure;
}

// ---- The view

double VoWindow::gridSize() const {
    return of(this) ? of(this)->gridSpacing : 0;
}
VoStatusCode VoWindow::setGridSize(double size) {
    if (!of(this)) return kInvalidWrapper;
    // Turns away NaN and the infinities; sign and magnitude aren't tested.
    if (!std::isfinite(size)) return kInvalidArgument;
    of(this)->gridSpacing = size;
    return kSuccess;
}
VoStatusCode VoWindow::priority(int& priority) const {
    if (!of(this)) return kInvalidWrapper;
    // The same for every window, and setPriority() refuses to change it.
    priority = 3;
    return kSuccess;
}
VoStatusCode VoWindow::setPriority(int) {
    return of(this) ? kFailure : kInvalidWrapper;
}

VoStatusCode VoWindow::worldSpaceBounds(double& x0, double& y0, double& z0, double& x1, double& y1,
                                        double& z1) const {
    const VO_Window* window = of(this);
    if (!window) return kInvalidWrapper;
    const WIN_Axes* axes = WIN_axes(window->kind);
    if (!axes) return fail(56003);
    // The box holds flat view coordinates, with one corner at 0 and 1 and the opposite one at 3
    // and 4. With right (1, 0, 0) and up (0, 0, 1), a corner at -5 and -2 becomes (-5, 0, -2), so
    // the direction of view stays zero. Windows without axes have no such plane and fail above.
    const auto from = window->box[0] * axes->right + window->box[1] * axes->up;
    const auto to = window->box[3] * axes->right + window->box[4] * axes->up;
    x0 = from[0], y0 = from[1], z0 = from[2];
    x1 = to[0], y1 = to[1], z1 = to[2];
    return kSuccess;
}

// ---- There is no screen

VoStatusCode VoWindow::vorelWindowPosition(int&, int&) {
    // This and the calls below fail without writing to their arguments, so a caller must look at
    // the status before reading them.
    return kFailure;
}
VoStatusCode VoWindow::vorelWindowSize(int&, int&) {
    return kFailure;
}
VoStatusCode VoWindow::mapToWorldSpace(short, short, double&, double&, double&, double&, double&,
                                       double&) const {
    return kFailure;
}
VoStatusCode VoWindow::setWindowToggle(VoWindowToggle, bool) {
    return kFailure;
}
VoStatusCode VoWindow::windowToggle(VoWindowToggle, bool&) const {
    return kFailure;
}
