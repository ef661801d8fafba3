// View bookmarks: how a camera saw the scene, and what was shown then. A group bundles some of them, and says what of them counts
// when a view is recalled. Each scene keeps both, in the order in which they came. Nothing here can be undone.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/uuid.h"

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
};

// In the current scene. They take a free name like the one given: no shader has it, nor any other bookmark or group. Null without
// a scene.
std::shared_ptr<ViewBookMark> VB_create_bookmark(const char* name);
std::shared_ptr<ViewBookMarkGroup> VB_create_group(const char* name);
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

/// Of the first group with that very name. False when there is none, or no such bookmark in the scene.
bool VB_assign_group_by_name(const ViewBookMark* bookmark, const char* group);
