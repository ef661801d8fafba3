/*
 * Gives entities labels of at most eight printable ASCII characters and refs that are their places
 * in the list, and hands the main ones over to a group.
 */
#include "files/iges/entity_list.h"

namespace iges {

/// Files hold no others.
std::string EntityList::asPlainLetters(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return c < ' ' || c > '~'; }, '_');
    return text;
}

Ref EntityList::append(Entry entry, const char* kindLabel) {
    const std::string text = asPlainLetters((label.empty() ? kindLabel : label).substr(0, kLabel));
    std::ranges::copy(text, entry.label);
    m_entries.push_back(entry);
    return static_cast<Ref>(m_entries.size() - 1);
}

void EntityList::leaveToGroup() {
    constexpr int8_t kMember = 2;
    // Or-ed in, so a part's 1 becomes 3.
    for (const Ref ref : m_main) m_entries[static_cast<size_t>(ref)].role.subordinate |= kMember;
    m_main.clear();
}

}  // namespace iges
