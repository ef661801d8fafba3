/*
 * Keeps one list of print previews for each scene, in a manager slot that is filled on first use.
 * Joining moves previews from another scene's list into the current one, with the uuid deciding
 * what is already there.
 */
#include "display/views/print_previews.h"

#include <set>

#include "universe/universe.h"

PrintPreviews* PrintPreviews::of(const VO_Universe& universe) {
    return static_cast<PrintPreviews*>(universe.managers->get(PerUniverseSlot::PrintPreviews));
}

void VO_join_print_previews(VO_Universe& from) {
    PrintPreviews* const coming = PrintPreviews::of(from);
    if (!coming) return;
    std::vector<PrintPreview>& all = VO_print_previews()->all;
    std::set<std::array<uint32_t, 4>> known;
    for (const PrintPreview& each : all) known.insert(each.uuid);
    for (PrintPreview& each : coming->all)
        if (known.insert(each.uuid).second) all.push_back(std::move(each));
    coming->all.clear();
}

PrintPreviews* VO_print_previews() {
    return static_cast<PrintPreviews*>(getPerUniverseManager(PerUniverseSlot::PrintPreviews, [] {
        return std::unique_ptr<qxDMD::PerUniverseManager>(new PrintPreviews);
    }));
}
