#include "files/iges/entity_list.h"

namespace iges {

Ref EntityList::append(Entry entry, const char* kindLabel) {
    const std::string text = label.empty() ? kindLabel : label;
    const size_t length = std::min(text.size(), sizeof entry.label - 1);
    // Files hold plain letters.
    std::transform(text.begin(), text.begin() + static_cast<ptrdiff_t>(length), entry.label,
                   [](char c) { return c >= ' ' && c <= '~' ? c : '_'; });
    m_entries.push_back(entry);
    return static_cast<Ref>(m_entries.size() - 1);
}

void EntityList::leaveToGroup() {
    constexpr int8_t kMember = 2;
    for (const Ref ref : m_main) m_entries[static_cast<size_t>(ref)].role.subordinate |= kMember;
    m_main.clear();
}

}  // namespace iges
