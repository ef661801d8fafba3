#include "vorel/VoLinkItem.h"
#include "vorel/VoList.h"

VoLinkItem::~VoLinkItem() = default;

void VoLinkItem::append(VoLinkItem* item) {
    if (!item) return;
    VoLinkItem* last = item;
    while (last->m_next && last->m_next != item) last = last->m_next;
    last->m_next = m_next;
    if (m_next) m_next->m_previous = last;
    item->m_previous = this;
    m_next = item;
}

void VoLinkItem::remove() {
    if (m_previous) m_previous->m_next = m_next;
    if (m_next) m_next->m_previous = m_previous;
    m_next = m_previous = nullptr;
}

VoList::VoList(VoLinkItem* item) {
    if (item) item->m_previous = nullptr;
    append(item);
}

VoList::~VoList() {
    while (VoLinkItem* item = m_first) {
        remove(item);
        delete item;
    }
}

void VoList::append(VoLinkItem* item) {
    if (!item) return;
    item->m_next = nullptr;
    item->m_previous = m_last;
    (m_last ? m_last->m_next : m_first) = item;
    m_last = item;
}

bool VoList::remove(VoLinkItem* item) {
    if (!item) return true;
    if ((!item->m_previous && m_first != item) || (!item->m_next && m_last != item)) return false;
    if (m_first == item) m_first = item->m_next;
    if (m_last == item) m_last = item->m_previous;
    item->remove();
    return true;
}

void VoList::clear() {
    m_first = m_last = nullptr;
}
