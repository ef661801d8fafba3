/*
 * Holds the data of small items: an ID compares its words and hands out the first four, a name
 * item owns a copy of its text until it ends, and a pick item takes kind, record and parent from
 * an object.
 */
#include <algorithm>

#include "api/core/friend.h"
#include "base/os/memory.h"
#include "vorel/VoNameItem.h"
#include "vorel/VoPersistentID.h"
#include "vorel/VoPickable.h"
#include "vorel/VoUserPickItem.h"

VoPersistentID::~VoPersistentID() = default;

bool VoPersistentID::operator==(const VoPersistentID& other) const {
    return std::ranges::equal(m_words, other.m_words);
}
void VoPersistentID::id(int& a, int& b, int& c, int& d) const {
    a = m_words[0];
    b = m_words[1];
    c = m_words[2];
    d = m_words[3];
}

VoNameItem::VoNameItem(const char* text) : m_name(qx::copyText(text)) {}
VoNameItem::~VoNameItem() {
    MA_free(m_name);
}

VoUserPickItem::VoUserPickItem(const VoPickable& object) {
    int kind;
    void *record, *parent;
    // On failure the three locals are not read, as they may be unset.
    if (!VoFriend::extractType(&object, kind, record, parent)) return;
    m_kind = kind;
    m_data = record;
    m_node = static_cast<Dag_node*>(parent);
}
void VoUserPickItem::data(int& kind, void*& data, Dag_node*& node) const {
    kind = m_kind;
    data = m_data;
    node = m_node;
}
