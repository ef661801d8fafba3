// A list of linked items. It owns them: deleting the list deletes what is still in it.
#pragma once
#include "vorel/export.h"

class VoLinkItem;

class VOREL_API VoList {
 public:
    /// A list of one item, or an empty one for null.
    explicit VoList(VoLinkItem* item = nullptr);
    VoList(const VoList&) = delete;
    VoList& operator=(const VoList&) = delete;
    virtual ~VoList();

    VoLinkItem* first() const { return m_first; }
    VoLinkItem* last() const { return m_last; }

    /// Takes an item that is in no list. Null is ignored.
    void append(VoLinkItem* item);
    /// Hands the item back to the caller; null counts as removed. False for the first or last item of another list.
    /// An item from the middle of another list isn't recognised: it leaves that one.
    bool remove(VoLinkItem* item);
    /// Forgets all items without deleting them.
    void clear();

 private:
    VoLinkItem* m_first = nullptr;
    VoLinkItem* m_last = nullptr;
};
