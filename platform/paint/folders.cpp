#include "paint/folders.h"

#include <algorithm>
#include <unordered_set>

namespace {

using Folders = std::unordered_set<qxOS::Uuid>;

/// A folder with all that lie in it. The invalid handle stands for the painting.
Folders within(const LayerStack& stack, const PntHandle& folder) {
    Folders inside{folder.item};
    for (const PaintFolder& each : stack.folders)
        if (inside.contains(each.folder.item)) inside.insert(each.handle.item);
    return inside;
}

using Place = std::vector<PaintLayer>::iterator;

/// Above the topmost layer before `end` that lies in the folder, or else in the one around it.
Place topOf(LayerStack& stack, PntHandle folder, Place end) {
    while (true) {
        const Folders inside = within(stack, folder);
        for (Place top = end; top != stack.layers.begin(); --top)
            if (inside.contains(std::prev(top)->folder.item)) return top;
        const PaintFolder* const empty = PNT_find_folder(stack, folder);
        if (!empty) return end;
        folder = empty->folder;
    }
}

}  // namespace

PntHandle PNT_add_folder(LayerStack& stack, std::string name) {
    PaintFolder& folder = stack.folders.emplace_back();
    folder.handle = {stack.id, qxOS::Uuid::generate()};
    folder.name = std::move(name);
    return folder.handle;
}

PaintFolder* PNT_find_folder(LayerStack& stack, const PntHandle& handle) {
    const auto found = std::ranges::find(stack.folders, handle, &PaintFolder::handle);
    return found == stack.folders.end() ? nullptr : &*found;
}

bool PNT_put_into(LayerStack& stack, const PntHandle& item, const PntHandle& folder) {
    PaintFolder* const movedFolder = PNT_find_folder(stack, item);
    PaintItem* const moved = movedFolder ? movedFolder : static_cast<PaintItem*>(PNT_find_layer(stack, item));
    const Folders inside = movedFolder ? within(stack, item) : Folders();
    if (!moved || inside.contains(folder.item) ||
        (folder != kInvalidPaintHandle && !PNT_find_folder(stack, folder)))
        return false;
    moved->folder = folder;
    const auto stays = [&](const PaintItem& each) {
        return each.handle != item && !inside.contains(each.folder.item);
    };
    std::ranges::stable_partition(stack.folders, stays);  // each behind the one in which it lies
    const Place end = std::ranges::stable_partition(stack.layers, stays).begin();
    std::rotate(topOf(stack, folder, end), end, stack.layers.end());
    return true;
}
