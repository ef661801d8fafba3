/*
 * Gives programs access to the view bookmarks and their groups. The wrappers hold weak pointers,
 * and their methods lock these for the length of a call, so a wrapper may outlive its record:
 * plain getters then answer false, zero or null, getters with output arguments leave them
 * untouched, and setters do nothing. The list getters append to the caller's vector without
 * clearing it, while the list setters replace the whole list. VoBookmarksExt makes bookmarks and
 * walks the universe's lists, handing out new wrappers as it goes.
 */
#include "display/views/bookmarks.h"

#include <algorithm>

#include "base/finite.h"
#include "display/views/views.h"
#include "universe/universe.h"
#include "vorel/VoBookmarksExt.h"

// ---- Bookmarks

#define READ(type, getter, field)                   \
    type VoBookmarkPtr::getter() const {            \
        const auto bookmark = m_bookmark.lock();    \
        return bookmark ? bookmark->field : type(); \
    }
// The zero or false these give for a bookmark that is gone looks the same as a stored one, so the
// answer alone doesn't tell whether the bookmark still exists.
READ(bool, isPinned, pinned)
READ(bool, isPerspective, perspective)
READ(double, getNearPlane, nearPlane)
READ(double, getFarPlane, farPlane)
READ(double, getWindowAspectRatio, windowAspectRatio)
READ(float, getFov, fov)
READ(float, getPerspGain, perspGain)
READ(float, getODistance, oDistance)
READ(float, getFDistance, fDistance)

#define READ_PLACE(getter, field)                                                   \
    void VoBookmarkPtr::getter(double& x, double& y, double& z) const {             \
        if (const auto bookmark = m_bookmark.lock())                                \
            x = bookmark->field[0], y = bookmark->field[1], z = bookmark->field[2]; \
    }
READ_PLACE(getEye, eye)
READ_PLACE(getView, view)
READ_PLACE(getUp, up)
READ_PLACE(getMin, min)
READ_PLACE(getMax, max)

#define LIST(Name, field, ...)                                                       \
    void VoBookmarkPtr::get##Name(std::vector<__VA_ARGS__>& list) const {            \
        if (const auto bookmark = m_bookmark.lock())                                 \
            list.insert(list.end(), bookmark->field.begin(), bookmark->field.end()); \
    }                                                                                \
    void VoBookmarkPtr::set##Name(const std::vector<__VA_ARGS__>& list) {            \
        if (const auto bookmark = m_bookmark.lock()) bookmark->field = list;         \
    }
#define LISTS(Name, field, ...)                         \
    LIST(Name##VisibleList, field.visible, __VA_ARGS__) \
    LIST(Name##InvisibleList, field.invisible, __VA_ARGS__)
LISTS(Dag, nodes, Id)
LISTS(Disp, entities, Id)
LISTS(Layer, layers, int)
LISTS(Category, categories, std::string)
LISTS(RefFileSet, fileSets, std::string)
LISTS(RefFile, files, File)
LISTS(RefLayer, fileLayers, std::pair<File, int>)
LIST(SymmetryOnList, symmetryOn, int)
LIST(SymmetryOffList, symmetryOff, int)
LIST(SwitchShaderAssignments, shaderChoices, std::pair<Id, std::string>)

const char* VoBookmarkPtr::getName() const {
    const auto bookmark = m_bookmark.lock();
    // The pointer leads into the record's own string. The lock ends with this call, so the text
    // lasts as long as the bookmark lives and keeps that name; copy it to hold it longer.
    return bookmark ? bookmark->name.c_str() : nullptr;
}
const char* VoBookmarkPtr::getTabName() const {
    const auto bookmark = m_bookmark.lock();
    // An empty tab name is reported as null, unlike an empty name in getName().
    return bookmark && !bookmark->tabName.empty() ? bookmark->tabName.c_str() : nullptr;
}
bool VoBookmarkPtr::getGroupUuid(Id& id) const {
    const auto bookmark = m_bookmark.lock();
    // Two weak links are followed, to the bookmark and from it to its group. If either is gone, or
    // the bookmark is in no group, the answer is false and id stays as it was.
    const auto group = bookmark ? bookmark->group.lock() : nullptr;
    if (group) id = group->uuid.get();
    return group != nullptr;
}
bool VoBookmarkPtr::isShaded() const {
    constexpr uint64_t kShaded = 1u << 10 | 1u << 12;
    const auto bookmark = m_bookmark.lock();
    // Either bit is enough, the mask being 1024 + 4096 = 5120: draw modes of 4096 count as shaded,
    // 2048 alone does not.
    return bookmark && (bookmark->drawModes & kShaded);
}

// ---- Groups

#define MASK(Name, aspect)                                                                         \
    bool VoBookmarkGroupPtr::is##Name##MaskSet() const {                                           \
        const auto group = m_group.lock();                                                         \
        return group && (group->mask & ViewBookMarkGroup::aspect);                                 \
    }                                                                                              \
    void VoBookmarkGroupPtr::set##Name##Mask(bool on) {                                            \
        if (const auto group = m_group.lock()) VB_set_mask(*group, ViewBookMarkGroup::aspect, on); \
    }
// Makes a getter and a setter for one aspect of the group's mask. The setter goes through
// VB_set_mask with that aspect alone.
MASK(View, View)
MASK(Shading, Shading)
MASK(GeometryViz, GeometryVisibility)
MASK(LayerViz, LayerVisibility)
MASK(CategoryViz, CategoryVisibility)
MASK(GeometrySelection, GeometrySelection)

bool VoBookmarkGroupPtr::createGroup(const char* name, bool view, bool shading, bool geometryViz,
                                     bool layerViz, bool categoryViz, bool geometrySelection) {
    // The wrapper holds the new group weakly, so the group lasts beyond this line only if
    // something else owns it. If none was made, the setters below do nothing and the last line
    // answers false.
    VoBookmarkGroupPtr group(VB_create_group(name));
    group.setViewMask(view);
    group.setShadingMask(shading);
    group.setGeometryVizMask(geometryViz);
    group.setLayerVizMask(layerViz);
    group.setCategoryVizMask(categoryViz);
    group.setGeometrySelectionMask(geometrySelection);
    return !group.m_group.expired();
}

const char* VoBookmarkGroupPtr::getName() const {
    const auto group = m_group.lock();
    return group ? group->name.c_str() : nullptr;
}
void VoBookmarkGroupPtr::setName(const char* name) {
    if (const auto group = m_group.lock()) VB_rename_group(*group, name);
}
bool VoBookmarkGroupPtr::getUuid(Id& id) const {
    const auto group = m_group.lock();
    // Without a group, id keeps what the caller had in it.
    if (group) id = group->uuid.get();
    return group != nullptr;
}
void VoBookmarkGroupPtr::setUuid(const Id& id) {
    if (const auto group = m_group.lock()) group->uuid = qxOS::Uuid(id);
}

// ---- Making and finding them

void* VoBookmarksExt::create(const char* name, float eyeX, float eyeY, float eyeZ, float viewX, float viewY,
                             float viewZ, float upX, float upY, float upZ) {
    const float places[] = {eyeX, eyeY, eyeZ, viewX, viewY, viewZ, upX, upY, upZ};
    // The numbers are checked before the bookmark is made, so a NaN or an infinity among the nine
    // leaves no half-filled bookmark behind.
    const auto bookmark = qx::areFinite(places) ? VB_create_bookmark(name) : nullptr;
    if (!bookmark) return nullptr;
    bookmark->eye = {eyeX, eyeY, eyeZ};
    bookmark->view = {viewX, viewY, viewZ};
    bookmark->up = {upX, upY, upZ};
    // A starting value for callers who give no angle; the longer create() overwrites it.
    bookmark->fov = CAM_USUAL_ANGLE;
    // The shared pointer ends here, so the raw pointer is good only as long as another owner keeps
    // the bookmark.
    return bookmark.get();
}

void* VoBookmarksExt::create(const char* name, float eyeX, float eyeY, float eyeZ, float viewX, float viewY,
                             float viewZ, float upX, float upY, float upZ, double nearPlane, double farPlane,
                             double fov, float perspGain, float oDistance, float fDistance,
                             const double min[3], const double max[3], bool perspective, float aspectRatio) {
    const double numbers[] = {nearPlane, farPlane, fov, perspGain, oDistance, fDistance, aspectRatio};
    // Checked ahead of the shorter create(), which checks the places itself. A call refused here
    // has made nothing yet. Null for min or max is allowed and skips that test.
    if (!qx::areFinite(numbers) || (min && !qx::areFinite(min, 3)) || (max && !qx::areFinite(max, 3)))
        return nullptr;
    auto* bookmark =
        static_cast<ViewBookMark*>(create(name, eyeX, eyeY, eyeZ, viewX, viewY, viewZ, upX, upY, upZ));
    if (!bookmark) return nullptr;
    bookmark->tabName = "BookMarks";
    bookmark->nearPlane = nearPlane, bookmark->farPlane = farPlane;
    bookmark->fov = static_cast<float>(fov);
    bookmark->perspGain = perspGain;
    bookmark->oDistance = oDistance, bookmark->fDistance = fDistance;
    // A corner that isn't given keeps the value the new record came with.
    if (min) std::copy_n(min, 3, bookmark->min.begin());
    if (max) std::copy_n(max, 3, bookmark->max.begin());
    bookmark->perspective = perspective;
    bookmark->windowAspectRatio = aspectRatio;
    return bookmark;
}

namespace {

/// The one behind it; the first for null.
template <class Record>
std::shared_ptr<Record> nextOf(const std::vector<std::shared_ptr<Record>>* all, const Record* record) {
    if (!all) return nullptr;
    // With three records, the one at place 1 leads to place 2, and the one at place 2 to place 3,
    // which is past the end and gives null. An empty list gives null at once.
    const size_t place = record ? VB_place(*all, record) + 1 : 0;
    return place < all->size() ? (*all)[place] : nullptr;
}

}  // namespace

VoBookmarkPtr* VoBookmarksExt::firstBookmark() {
    const auto first = nextOf<ViewBookMark>(VO_getBookmarks(), nullptr);
    // The wrapper is a new object, and nothing here keeps hold of it: it is the caller's to
    // delete. The same goes for the three methods that follow.
    return first ? new VoBookmarkPtr(first) : nullptr;
}
VoBookmarkPtr* VoBookmarksExt::nextBookMark(const VoBookmarkPtr* bookmark) {
    const auto record = bookmark ? bookmark->m_bookmark.lock() : nullptr;
    // A bookmark that has been deleted must end the walk. Passing its null on to nextOf() would
    // mean "the first" and start the walk all over.
    const auto next = record ? nextOf<ViewBookMark>(VO_getBookmarks(), record.get()) : nullptr;
    return next ? new VoBookmarkPtr(next) : nullptr;
}
VoBookmarkGroupPtr* VoBookmarksExt::firstBookmarkGroup() {
    const auto first = nextOf<ViewBookMarkGroup>(VO_getBookmarkGroups(), nullptr);
    return first ? new VoBookmarkGroupPtr(first) : nullptr;
}
VoBookmarkGroupPtr* VoBookmarksExt::nextBookMarkGroup(const VoBookmarkGroupPtr* group) {
    const auto record = group ? group->m_group.lock() : nullptr;
    // As with bookmarks, a group that is gone ends the walk instead of restarting it.
    const auto next = record ? nextOf<ViewBookMarkGroup>(VO_getBookmarkGroups(), record.get()) : nullptr;
    return next ? new VoBookmarkGroupPtr(next) : nullptr;
}

bool VoBookmarksExt::assignBookmarkToGroupByName(void* bookmark, const char* group) {
    // The pointer must be one that create() returned: the cast from void* can't check what it
    // points to.
    return VB_assign_group_by_name(static_cast<ViewBookMark*>(bookmark), group);
}
bool VoBookmarksExt::getActiveGroupId(VoBookmarkGroupPtr::Id&) {
    return false;
}
