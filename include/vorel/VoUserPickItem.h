// An item of the user's own kind that was picked, in the list of them.
#pragma once
#include "vorel/VoLinkItem.h"

struct Dag_node;
class VoPickable;

class VOREL_API VoUserPickItem : public VoLinkItem {
 public:
    /// Stands for what the object does. Empty for one that there isn't any more.
    explicit VoUserPickItem(const VoPickable& object);

    VoUserPickItem* nextItem() const { return static_cast<VoUserPickItem*>(next()); }
    VoUserPickItem* prevItem() const { return static_cast<VoUserPickItem*>(prev()); }

 protected:
    VoUserPickItem(int kind, void* data, Dag_node* node) : m_node(node), m_data(data), m_kind(kind) {}
    void data(int& kind, void*& data, Dag_node*& node) const;

 private:
    friend class VoFriend;

    Dag_node* m_node = nullptr;
    void* m_data = nullptr;
    int m_kind = 0;
};
