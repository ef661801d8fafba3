/*
 * Creates, names, places and frees the image planes of a scene, and converts rectangles between
 * view units and window pixels. The scene's list owns the planes and other code holds plain
 * pointers to them, so deletion by plane or by camera goes through one helper that takes them out
 * of the lists before it sends any message. Names are claimed in the name space of shaders, given
 * back when a plane goes, and claimed anew when scenes merge. The functions for places relate two
 * rectangles, the view and the window's pixels, and scale from one to the other.
 */
#include "images/image_planes.h"

#include <algorithm>
#include <cmath>

#include "animation/item_life.h"
#include "display/views/film.h"
#include "display/views/views.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "scene/viewing/cameras.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

// A NaN already fails the comparisons; the finite test is there for infinities.
bool isSize(double width, double height) {
    return width > 0 && height > 0 && std::isfinite(width) && std::isfinite(height);
}

// A window of less than a pixel counts as none, so callers can divide by the width and height.
IMG_Rectangle pixelsOf(const VO_Window* window) {
    constexpr double kUsualWidth = 645, kUsualHeight = 486;
    if (!window || window->size[0] < 1 || window->size[1] < 1) return {0, 0, kUsualWidth, kUsualHeight};
    return {0, 0, double(window->size[0]), double(window->size[1])};
}

// Fills the height and centres the width, which may reach beyond the view. A picture of 200 by 100
// in a view of 4 by 3 at 0, 0 gets the width 6 and starts at x = -1. An empty picture counts as
// square.
void fitInto(VW_Image& plane, const IMG_Rectangle& view) {
    const double aspect = plane.size[1] > 0 ? double(plane.size[0]) / plane.size[1] : 1;
    const double width = view.height * aspect;
    plane.place = {view.x + (view.width - width) / 2, view.y, width, view.height};
}

/// Frees those that go from all scenes, and from the one that is being read, which is in no list.
template <class Goes>
void eraseEverywhere(Goes goes) {
    std::vector<std::unique_ptr<VW_Image>> gone;  // who hears of one may delete others
    const auto eraseIn = [&](VO_Universe* universe) {
        if (!universe || !universe->imagePlanes) return;
        auto& all = universe->imagePlanes->all;
        // The order of those that stay is kept, because IMG_of_camera falls back on it for equal
        // depths.
        const auto going = std::ranges::stable_partition(all, [&](const auto& each) { return !goes(*each); });
        for (auto& each : going) {
            AI_item_gone({ITEM_IMAGE_PLANE, each.get()});
            // The name goes back to the table of the scene that holds the plane, which needn't be
            // the current one.
            Ar_Release_Name(universe->shaderNames.get(), each->name.c_str());
            gone.push_back(std::move(each));
        }
        // Only emptied pointers are left in this part. The planes themselves live on in `gone`
        // until the messages below are sent.
        all.erase(going.begin(), going.end());
    };
    // If the loop meets the current scene again, nothing in it matches any more, so no plane is
    // freed twice.
    eraseIn(VO_getUniverse());
    for (VO_Universe* each = VO_getFirstUniverse(); each; each = VO_getNextUniverse(each)) eraseIn(each);
    for (const auto& each : gone) MSG_send_image_plane_destroyed(each.get());
}

}  // namespace

VW_Image* IMG_create(AR_camera_info* camera, const VO_Window* window, const std::string& file) {
    VO_Universe* const universe = VO_getUniverse();
    if (!camera || !universe) return nullptr;
    if (!universe->imagePlanes) universe->imagePlanes = std::make_shared<ImagePlaneList>();
    VW_Image& plane = *universe->imagePlanes->all.emplace_back(std::make_unique<VW_Image>());
    plane.camera = camera;
    // Without a slash the search gives npos, and npos + 1 wraps to 0, so the whole text is taken.
    IMG_set_name(plane, file.substr(file.find_last_of("/\\") + 1));
    // Sets the size from which fitInto takes the proportions, so it has to come first. The plane
    // is kept even if the file can't be read.
    IMG_set_file(plane, file);
    fitInto(plane, IMG_view(window));
    return &plane;
}

void IMG_delete(VW_Image* plane) {
    if (!plane) return;
    eraseEverywhere([=](const VW_Image& each) { return &each == plane; });
}

void IMG_forget_camera(const AR_camera_info* camera) {
    eraseEverywhere([=](const VW_Image& each) { return each.camera == camera; });
}

// An empty plane.name means that none is claimed yet, so nothing is given back. The name that is
// claimed in the end may differ from the wanted one, which can be taken.
void IMG_set_name(VW_Image& plane, const std::string& name) {
    const std::string wanted = name.empty() ? "Image" : fileSafeName(name);
    if (wanted == plane.name) return;
    if (!plane.name.empty()) VO_removeShaderName(plane.name.c_str());
    VO_makeUniqueShaderName(wanted.c_str(), &plane.name);
}

std::vector<VW_Image*> IMG_of_camera(const AR_camera_info* camera) {
    std::vector<VW_Image*> found;
    if (const ImagePlaneList* list = VO_getUniverseImagePlanes(nullptr))
        for (const auto& each : list->all)
            if (each->camera == camera) found.push_back(each.get());
    // The least depth comes first and is drawn first, so greater ones cover it.
    std::ranges::stable_sort(found, {}, &VW_Image::depth);
    return found;
}

void VO_mergeImagePlanes(VO_Merge& merge) {
    const std::shared_ptr<ImagePlaneList> coming = std::exchange(merge.source.imagePlanes, nullptr);
    if (!coming) return;
    if (!merge.target.imagePlanes) merge.target.imagePlanes = std::make_shared<ImagePlaneList>();
    for (auto& each : coming->all) {
        // Emptied, so that IMG_set_name neither stops at an equal name nor gives one back, but
        // claims a name for the plane in its new scene.
        const std::string wanted = std::exchange(each->name, {});
        IMG_set_name(*each, wanted);
        // Only the owner changes; the plane keeps its address, and pointers to it stay good.
        merge.target.imagePlanes->all.push_back(std::move(each));
    }
}

// ---- Places

IMG_Rectangle IMG_view(const VO_Window* window) {
    if (!window) return {0, 0, 1, 1};
    const IMG_Rectangle pixels = pixelsOf(window);
    if (WIN_is_perspective_view(window)) {
        AR_camera_info* const camera = WIN_get_camera(window);
        const auto near = CAM_fit_film(camera, {0, pixels.width, 0, pixels.height});
        // The film is measured on the near plane, and dividing by its distance brings it to the
        // distance 1: from -0.05 to 0.05 at 0.1 becomes a width of 1 from -0.5 on. Without a fit,
        // the window's box below serves instead.
        if (near && camera->nearClip > 0)
            return {near->left / camera->nearClip, near->bottom / camera->nearClip,
                    (near->right - near->left) / camera->nearClip,
                    (near->top - near->bottom) / camera->nearClip};
    }
    const double* const box = window->box;
    return {box[0], box[1], box[3] - box[0], box[4] - box[1]};
}

// With a view of 4 by 3 at 0, 0 in a window of 800 by 600, a unit is 200 pixels, and a place of 2
// by 1 at 1, 1 becomes 400 by 200 at 200, 200.
IMG_Rectangle IMG_in_window(const VW_Image& plane, const VO_Window* window) {
    const IMG_Rectangle view = IMG_view(window), pixels = pixelsOf(window), &place = plane.place;
    if (!isSize(view.width, view.height)) return {};
    const double x = pixels.width / view.width, y = pixels.height / view.height;
    return {(place.x - view.x) * x, (place.y - view.y) * y, place.width * x, place.height * y};
}

bool IMG_put_in_window(VW_Image& plane, const VO_Window* window, const IMG_Rectangle& there) {
    const IMG_Rectangle view = IMG_view(window), pixels = pixelsOf(window);
    if (!isSize(there.width, there.height) || !isSize(view.width, view.height)) return false;
    if (!std::isfinite(there.x) || !std::isfinite(there.y)) return false;
    const double x = view.width / pixels.width, y = view.height / pixels.height;
    plane.place = {view.x + there.x * x, view.y + there.y * y, there.width * x, there.height * y};
    return true;
}

bool IMG_scale(VW_Image& plane, double x, double y, double factorX, double factorY) {
    constexpr double kLeast = 1e-3;
    const IMG_Rectangle before = plane.place;
    const double width = before.width * factorX, height = before.height * factorY;
    // The limit applies to the resulting size in view units, not to the factors.
    if (!(width > kLeast && height > kLeast) || !isSize(width, height)) return false;
    if (!std::isfinite(x) || !std::isfinite(y)) return false;
    // With the point at x = 1 and the factor 2, a place from 3 to 5 becomes one from 5 to 9.
    plane.place = {x + (before.x - x) * factorX, y + (before.y - y) * factorY, width, height};
    return true;
}

// Cuts the place to the window and takes the same share of the picture. A picture of 200 by 100,
// drawn 400 by 200 pixels large from x = -200 on, shows its right half: 200 pixels of the window,
// from 100 to 200 in the picture.
IMG_Drawn IMG_drawn(const VW_Image& plane, const VO_Window* window) {
    const IMG_Rectangle all = IMG_in_window(plane, window), pixels = pixelsOf(window);
    if (!isSize(all.width, all.height)) return {};
    const double left = std::max(all.x, 0.0), right = std::min(all.x + all.width, pixels.width);
    const double bottom = std::max(all.y, 0.0), top = std::min(all.y + all.height, pixels.height);
    if (left >= right || bottom >= top) return {};
    // The source counts from 0 and not from the crop's corner, because IMG_shown returns the
    // picture already cropped.
    const bool isCropped = isSize(plane.crop.width, plane.crop.height);
    const double x = (isCropped ? plane.crop.width : plane.size[0]) / all.width;
    const double y = (isCropped ? plane.crop.height : plane.size[1]) / all.height;
    return {{left, bottom, right - left, top - bottom},
            {(left - all.x) * x, (bottom - all.y) * y, (right - left) * x, (top - bottom) * y}};
}
