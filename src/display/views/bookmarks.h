// View bookmarks: how a camera saw the scene, and what was shown then. A group bundles some of them, and says what of them counts
// when a view is recalled. Each scene keeps both, in the order in which they came. Nothing here can be undone.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/fields.h"
#include "base/uuid.h"
#include "display/views/diagnostic_shading.h"
#include "display/views/hardware_shading.h"

struct AR_camera_info;
struct VO_Universe;

class ViewBookMarkGroup {
 public:
    /// What a group takes from its bookmarks.
    enum Aspect : uint32_t {
        View = 1,
        Shading = 2,
        GeometryVisibility = 4,
        LayerVisibility = 8,
        CategoryVisibility = 16,
        GeometrySelection = 32,
        All = 127,
    };

    std::string name;
    uint32_t mask = All;
    qxOS::Uuid uuid = qxOS::Uuid::generate();
};

class ViewBookMark {
 public:
    using Id = std::array<uint32_t, 4>;
    using File = std::pair<std::string, Id>;
    using FileLayer = std::pair<File, int32_t>;
    using ShaderChoice = std::pair<Id, std::string>;  ///< what a switch shader was switched to

    /// What was shown, and what was hidden.
    template <class Name>
    struct Shown {
        std::vector<Name> visible, invisible;
    };

    std::string name;
    std::string tabName;  ///< that of its group
    std::weak_ptr<ViewBookMarkGroup> group;
    bool perspective = true;
    bool pinned = false;

    std::array<double, 3> eye{}, view{}, up{};
    double nearPlane = 0.1, farPlane = 1e6;
    std::array<double, 3> min{}, max{};  ///< of what the window showed
    double windowAspectRatio = 0;
    float fov = 0;  ///< degrees
    float perspGain = 0;
    float oDistance = 0, fDistance = 0;

    Shown<Id> nodes, entities;
    Shown<int32_t> layers;
    Shown<std::string> categories, fileSets;
    Shown<File> files;
    Shown<FileLayer> fileLayers;
    std::vector<int32_t> symmetryOn, symmetryOff;  ///< layers
    std::vector<ShaderChoice> shaderChoices;
    uint64_t drawModes = 1u << 1 | 1u << 5 | 1u << 6 | 1u << 17 | 1u << 20;  ///< as a window has them

    /// A small picture of the view, row by row. Each pixel has a byte for red, green, blue and opacity.
    struct Thumbnail {
        uint32_t width = 0, height = 0;
        std::vector<uint32_t> pixels;

        template <class Io>
        void fields(Io& io) {
            io("width", width);
            io("height", height);
            io("pixels", pixels);
        }
    };
    Id uuid = qxOS::Uuid::generate().get();
    Thumbnail thumbnail;
    DiagnosticShadeParams diagnosticShading;
    std::unique_ptr<HardwareShadeOptions> hardwareShading;  ///< null: the view has none of its own

    template <class Io>
    void fields(Io& io) {
        io("name", name);
        io("tabName", tabName);
        io("perspective", perspective);
        io("eye", eye);
        io("view", view);
        io("up", up);
        io("nearPlane", nearPlane);
        io("farPlane", farPlane);
        io("min", min);
        io("max", max);
        io("windowAspectRatio", windowAspectRatio);
        io("fov", fov);
        io("perspGain", perspGain);
        io("oDistance", oDistance);
        io("fDistance", fDistance);
        io("drawModes", drawModes);
        const auto shown = [&io](qx::FieldName visible, qx::FieldName invisible, auto& lists) {
            io(visible, lists.visible);
            io(invisible, lists.invisible);
        };
        shown("visibleNodes", "invisibleNodes", nodes);
        shown("visibleEntities", "invisibleEntities", entities);
        shown("visibleLayers", "invisibleLayers", layers);
        shown("visibleCategories", "invisibleCategories", categories);
        shown("visibleFileSets", "invisibleFileSets", fileSets);
        shown("visibleFiles", "invisibleFiles", files);
        shown("visibleFileLayers", "invisibleFileLayers", fileLayers);
        io("symmetryOn", symmetryOn);
        io("symmetryOff", symmetryOff);
        io("shaderChoices", shaderChoices);
        io("group", group, ByHand);
        io("pinned", pinned, NotStored);
        io("uuid", uuid, Since(2));
        io("thumbnail", thumbnail, Since(2));
        io("diagnosticShading", diagnosticShading, Since(2));
        io("hardwareShading", hardwareShading, Since(2));
    }
};

// In the current scene. They take a free name like the one given: no shader has it, nor any other bookmark or group. Null without
// a scene.
std::shared_ptr<ViewBookMark> VB_create_bookmark(const char* name);
std::shared_ptr<ViewBookMarkGroup> VB_create_group(const char* name);
/// The bookmarks' tabs go by the new name.
void VB_rename_group(ViewBookMarkGroup& group, const char* name);

/// Announces groups that change by it.
void VB_set_mask(ViewBookMarkGroup& group, ViewBookMarkGroup::Aspect aspect, bool on);

/// Where a record stands in the scene's list; the list's size for one that isn't there. Most ask for one after the other: the search
/// starts where the last one ended.
template <class Record>
size_t VB_place(const std::vector<std::shared_ptr<Record>>& all, const Record* record) {
    static size_t last = 0;
    for (size_t tried = 0; tried < all.size(); ++tried) {
        const size_t place = (last + tried) % all.size();
        if (all[place].get() == record) return last = place;
    }
    return all.size();
}

/// Of the first group with that very name in the bookmark's scene. False when there is none, or no such bookmark in any.
bool VB_assign_group_by_name(const ViewBookMark* bookmark, const char* group);
/// Gives each bookmark without a group the one that its tab is named after, made where it is missing. Those without a tab share one
/// when the scene had no groups, and get one each otherwise.
void VB_settle_groups(VO_Universe& universe);

// They look for the record in all scenes, in the current one first.

void VB_delete_bookmark(const ViewBookMark* bookmark);
/// Bookmarks that stay have no group then.
void VB_delete_group(const ViewBookMarkGroup* group, bool withBookmarks);
/// A pinned bookmark stands in no scene's list. Unpinned, it joins the current scene, last.
void VB_set_pinned(const std::shared_ptr<ViewBookMark>& bookmark, bool on);

// ---- One after the other

/// The one that was recalled last: the others are next to it. Null when it isn't in the current scene.
std::shared_ptr<ViewBookMark> VB_current_bookmark();
void VB_set_current_bookmark(const ViewBookMark* bookmark);
// Among those of the group, or of all for null. Behind a group's last one comes its first, and before its first one its last; in the
// list of all, the first one stands for both. Null when there is none.
std::shared_ptr<ViewBookMark> VB_next_bookmark(const ViewBookMarkGroup* group);
std::shared_ptr<ViewBookMark> VB_previous_bookmark(const ViewBookMarkGroup* group);

// ---- What a bookmark remembers

/// None for null, and for a size without pixels.
void VB_set_thumbnail(ViewBookMark& bookmark, const uint32_t* pixels, uint32_t width, uint32_t height);
/// With the thumbnail, where there is one.
void VB_copy_camera(const ViewBookMark& from, ViewBookMark& to);
void VB_set_camera(ViewBookMark& bookmark, const AR_camera_info& camera);
/// Gives the scene's windows the bookmark's shading, when the current one is shaded by hardware.
void VB_apply_hardware_shading(const ViewBookMark& bookmark);

/// The user's choice: a recalled bookmark moves the camera, and leaves all else as it is.
bool VB_use_only_camera_mode();
/// Answers the new choice.
bool VB_toggle_use_only_camera_mode();
