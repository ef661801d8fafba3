// Bookmarks leave their scenes, are walked through, and take on what a camera sees.
#include <algorithm>

#include "display/views/bookmarks.h"
#include "display/views/windows.h"
#include "options/global.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

namespace {

/// The current scene, then the others.
template <class Visit>
void eachUniverse(Visit visit) {
    VO_Universe* const current = VO_getUniverse();
    if (current) visit(*current);
    for (VO_Universe* each = VO_getFirstUniverse(); each; each = VO_getNextUniverse(each))
        if (each != current) visit(*each);
}

/// Names are kept by the scene that they were taken in.
void releaseName(VO_Universe& universe, const std::string& name) {
    VO_Universe* const current = VO_getUniverse();
    VO_setUniverse(&universe);
    VO_removeShaderName(name.c_str());
    VO_setUniverse(current);
}

/// Out of all scenes.
template <class Record, class Goes>
void takeOut(std::vector<std::shared_ptr<Record>> VO_Universe::*list, Goes goes) {
    eachUniverse([&](VO_Universe& universe) {
        std::erase_if(universe.*list, [&](const auto& each) {
            const bool isGoing = goes(*each);
            if (isGoing) releaseName(universe, each->name);
            return isGoing;
        });
    });
}

/// No scene owns them.
std::vector<std::shared_ptr<ViewBookMark>>& pinnedBookmarks() {
    static std::vector<std::shared_ptr<ViewBookMark>> pinned;
    return pinned;
}

}  // namespace

// ---- Leaving

void VB_delete_bookmark(const ViewBookMark* bookmark) {
    takeOut(&VO_Universe::bookmarks, [=](const ViewBookMark& each) { return &each == bookmark; });
    std::erase_if(pinnedBookmarks(), [=](const auto& each) { return each.get() == bookmark; });
}

void VB_delete_group(const ViewBookMarkGroup* group, bool withBookmarks) {
    if (!group) return;
    const auto leaves = [=](ViewBookMark& each) {
        if (each.group.lock().get() != group) return false;
        each.group.reset();
        each.tabName.clear();
        return withBookmarks;
    };
    takeOut(&VO_Universe::bookmarks, leaves);
    std::erase_if(pinnedBookmarks(), [&](const auto& each) { return leaves(*each); });
    takeOut(&VO_Universe::bookmarkGroups, [=](const ViewBookMarkGroup& each) { return &each == group; });
}

void VB_set_pinned(const std::shared_ptr<ViewBookMark>& bookmark, bool on) {
    if (!bookmark || bookmark->pinned == on || !VO_getUniverse()) return;
    bookmark->pinned = on;
    if (on) {
        pinnedBookmarks().push_back(bookmark);
        takeOut(&VO_Universe::bookmarks, [&](const ViewBookMark& each) { return &each == bookmark.get(); });
        return;
    }
    std::erase(pinnedBookmarks(), bookmark);
    VO_Universe& universe = *VO_getUniverse();
    const std::string name = std::exchange(bookmark->name, {});
    VO_makeUniqueShaderName(name.c_str(), &bookmark->name);
    const auto& groups = universe.bookmarkGroups;
    if (std::ranges::find(groups, bookmark->group.lock()) ==
        groups.end()) {  // it was pinned in another scene
        bookmark->group.reset();
        bookmark->tabName.clear();
    }
    universe.bookmarks.push_back(bookmark);
}

// ---- One after the other

static ViewBookMark::Id currentBookmark{};

void VB_set_current_bookmark(const ViewBookMark* bookmark) {
    currentBookmark = bookmark ? bookmark->uuid : ViewBookMark::Id();
}
std::shared_ptr<ViewBookMark> VB_current_bookmark() {
    const auto* const all = VO_getBookmarks();
    if (!all || currentBookmark == ViewBookMark::Id()) return nullptr;
    const auto found = std::ranges::find(*all, currentBookmark, [](const auto& each) { return each->uuid; });
    return found == all->end() ? nullptr : *found;
}

namespace {

std::shared_ptr<ViewBookMark> neighbour(const ViewBookMarkGroup* group, int step) {
    std::vector<std::shared_ptr<ViewBookMark>> members;
    for (const auto& each : *VO_getBookmarks())
        if (!group || each->group.lock().get() == group) members.push_back(each);
    if (members.empty()) return nullptr;
    const auto current = std::ranges::find(members, VB_current_bookmark());
    if (current == members.end()) return group && step < 0 ? members.back() : members.front();
    const auto place = current - members.begin() + step, count = std::ssize(members);
    if (place >= 0 && place < count) return members[place];
    return group && step < 0 ? members.back() : members.front();
}

}  // namespace

std::shared_ptr<ViewBookMark> VB_next_bookmark(const ViewBookMarkGroup* group) {
    return VO_getBookmarks() ? neighbour(group, 1) : nullptr;
}
std::shared_ptr<ViewBookMark> VB_previous_bookmark(const ViewBookMarkGroup* group) {
    return VO_getBookmarks() ? neighbour(group, -1) : nullptr;
}

// ---- What a bookmark remembers

void VB_set_thumbnail(ViewBookMark& bookmark, const uint32_t* pixels, uint32_t width, uint32_t height) {
    bookmark.thumbnail = {};
    if (!pixels || width == 0 || height == 0) return;
    bookmark.thumbnail = {width, height, {pixels, pixels + size_t{width} * height}};
}

void VB_copy_camera(const ViewBookMark& from, ViewBookMark& to) {
    to.perspective = from.perspective;
    to.nearPlane = from.nearPlane, to.farPlane = from.farPlane;
    to.fov = from.fov;
    to.oDistance = from.oDistance, to.fDistance = from.fDistance;
    to.eye = from.eye, to.view = from.view, to.up = from.up;
    to.min = from.min, to.max = from.max;
    to.windowAspectRatio = from.windowAspectRatio;
    if (!from.thumbnail.pixels.empty()) to.thumbnail = from.thumbnail;
}

void VB_set_camera(ViewBookMark& bookmark, const AR_camera_info& camera) {
    bookmark.perspective = camera.kind == AR_camera_info::Perspective;
    bookmark.nearPlane = camera.nearClip, bookmark.farPlane = camera.farClip;
    bookmark.fov = camera.angleOfView;
    bookmark.oDistance = 10;
    std::copy_n(camera.eye, 3, bookmark.eye.begin());
    std::copy_n(camera.view, 3, bookmark.view.begin());
    std::copy_n(camera.up, 3, bookmark.up.begin());
}

void VB_apply_hardware_shading(const ViewBookMark& bookmark) {
    constexpr uint64_t kShadedByHardware = 1u << 10;
    const VO_Window* const window = getVorelCurrentWindow();
    HardwareShadeOptions* const options = VO_getHardwareShadeOptions();
    if (bookmark.hardwareShading && options && window && (window->drawModes & kShadedByHardware))
        qx::copyFields(*bookmark.hardwareShading, *options);
}

static const char* const kOnlyCamera = "view_bookmark_useOnlyCameraMode";

bool VB_use_only_camera_mode() {
    return tuiIntegerOption(kOnlyCamera) == 1;
}
bool VB_toggle_use_only_camera_mode() {
    const bool on = !VB_use_only_camera_mode();
    tuiSetIntegerOption(kOnlyCamera, on);
    return on;
}
