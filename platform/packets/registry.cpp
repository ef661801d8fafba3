/*
 * Owns the packet types and finds them by index or by name.
 */
#include "packets/registry.h"

void ioPacketRegistry::supportedType(std::unique_ptr<ioPacketType> type) {
    if (!type) return;
    // For a repeated name the key still views the older type's text, so that type has to stay in
    // `m_types`.
    m_byName[type->getName()] = type.get();
    m_types.push_back(std::move(type));
}

ioPacketType* ioPacketRegistry::lookup(int index) const {
    return index >= 0 && static_cast<size_t>(index) < m_types.size() ? m_types[index].get() : nullptr;
}

ioPacketType* ioPacketRegistry::find(std::string_view name) const {
    const auto found = m_byName.find(name);
    return found == m_byName.end() ? nullptr : found->second;
}
