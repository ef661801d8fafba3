// An item of a VoList.
#pragma once
#include "vorel/export.h"

class VOREL_API VoLinkItem {
 public:
    VoLinkItem() = default;
    VoLinkItem(const VoLinkItem&) = delete;
    VoLinkItem& operator=(const VoLinkItem&) = delete;
    /// Doesn't take the item out of its list: VoList::remove does.
    virtual ~VoLinkItem();

    /// The neighbours in the list, null at its ends.
    VoLinkItem* next() const { return m_next; }
    VoLinkItem* prev() const { return m_previous; }

 protected:
    /// Links the chain that starts at `item` in behind this one.
    void append(VoLinkItem* item);
    /// Joins the neighbours to each other and leaves this item alone.
    void remove();

 private:
    friend class VoList;

    VoLinkItem* m_next = nullptr;
    VoLinkItem* m_previous = nullptr;
};
