// Items that lead to objects of one class. They don't own them.
#pragma once
#include "vorel/VoLinkItem.h"
#include "vorel/VoList.h"

template <class Object>
class VoLinkItemT : public VoLinkItem {
 public:
    explicit VoLinkItemT(Object* object) : m_object(object) {}
    Object* object() const { return m_object; }
    VoLinkItemT* next() const { return static_cast<VoLinkItemT*>(VoLinkItem::next()); }

 private:
    Object* m_object;
};

/// Holds nothing but such items.
template <class Object>
class VoListT : public VoList {
 public:
    VoLinkItemT<Object>* first() const { return static_cast<VoLinkItemT<Object>*>(VoList::first()); }
    void append(Object* object) { VoList::append(new VoLinkItemT<Object>(object)); }
};
