#include "commands/places_on.h"

#include <algorithm>
#include <unordered_map>

#include "commands/references.h"

namespace {

using Places = std::unordered_map<const Dag_node*, std::vector<const MO_CmdReference*>>;

/// Commands may still go when the program ends.
Places& places() {
    static Places& all = *new Places;
    return all;
}

bool isOnSurface(const MO_CmdReference& entry) {
    return entry.contact && !entry.contact->isFreeCurve();
}

}  // namespace

void MO_note_place(const MO_CmdReference& entry) {
    if (isOnSurface(entry)) places()[entry.node].push_back(&entry);
}

void MO_forget_place(const MO_CmdReference& entry) {
    if (!isOnSurface(entry)) return;
    const auto its = places().find(entry.node);
    if (its == places().end()) return;
    auto& entries = its->second;
    const auto last = std::find(entries.rbegin(), entries.rend(), &entry);  // mostly the newest one
    if (last != entries.rend()) entries.erase(std::next(last).base());
    if (entries.empty()) places().erase(its);
}

const std::vector<const MO_CmdReference*>& MO_places_on(const Dag_node* surface) {
    static const std::vector<const MO_CmdReference*> none;
    const auto its = places().find(surface);
    return its == places().end() ? none : its->second;
}
