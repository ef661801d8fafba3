#include "display/bookmarks.h"

#include <algorithm>
#include <iterator>

#include "events/events.h"
#include "universe/merge.h"
#include "universe/universe.h"

std::shared_ptr<ViewBookMark> VB_create_bookmark(const char* name) {
    auto* const all = VO_getBookmarks();
    if (!all || !name) return nullptr;
    auto made = std::make_shared<ViewBookMark>();
    VO_makeUniqueShaderName(name, &made->name);
    return all->emplace_back(std::move(made));
}

std::shared_ptr<ViewBookMarkGroup> VB_create_group(const char* name) {
    auto* const all = VO_getBookmarkGroups();
    if (!all || !name) return nullptr;
    const auto made = std::make_shared<ViewBookMarkGroup>();
    VO_makeUniqueShaderName(name, &made->name);
    all->push_back(made);
    MSG_send_bookmark_group_created(made.get());
    return made;
}

void VB_rename_group(ViewBookMarkGroup& group, const char* name) {
    if (!name || group.name == name) return;
    VO_removeShaderName(group.name.c_str());
    VO_makeUniqueShaderName(name, &group.name);
}

void VB_set_mask(ViewBookMarkGroup& group, ViewBookMarkGroup::Aspect aspect, bool on) {
    const uint32_t mask = on ? group.mask | aspect : group.mask & ~aspect;
    if (std::exchange(group.mask, mask) != mask) MSG_send_bookmark_group_modified(&group);
}

bool VB_assign_group_by_name(const ViewBookMark* bookmark, const char* group) {
    const auto* const bookmarks = VO_getBookmarks();
    if (!bookmarks || !group) return false;
    const auto place = std::ranges::find(*bookmarks, bookmark, &std::shared_ptr<ViewBookMark>::get);
    const auto& groups = *VO_getBookmarkGroups();
    const auto found = std::ranges::find_if(groups, [=](const auto& each) { return each->name == group; });
    if (place == bookmarks->end() || found == groups.end()) return false;
    (*place)->group = *found;
    (*place)->tabName = (*found)->name;
    return true;
}

// ---- Two scenes become one

namespace {

template <class Record>
void moveAll(std::vector<std::shared_ptr<Record>>& from, std::vector<std::shared_ptr<Record>>& to) {
    for (const auto& each : from) {
        const std::string name = std::exchange(each->name, {});
        VO_makeUniqueShaderName(name.c_str(), &each->name);
    }
    std::ranges::move(std::exchange(from, {}), std::back_inserter(to));
}

}  // namespace

void VO_mergeBookmarks(VO_Merge& merge) {
    moveAll(merge.source.bookmarks, merge.target.bookmarks);
}
void VO_mergeBookmarkGroups(VO_Merge& merge) {
    moveAll(merge.source.bookmarkGroups, merge.target.bookmarkGroups);
    for (const auto& bookmark : merge.target.bookmarks)
        if (const auto group = bookmark->group.lock()) bookmark->tabName = group->name;
}
