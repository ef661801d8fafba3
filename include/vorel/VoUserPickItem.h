// An item of the user's own kind that was picked, in the list of them.
#pragma once
#include "vorel/VoLinkItem.h"

struct Dag_node;

class VOREL_API VoUserPickItem : public VoLinkItem {
 public:
    VoUserPickItem* nextItem() const { return static_cast<VoUserPickItem*>(next()); }
    VoUserPickItem* prevItem() const { return static_cast<VoUserPickItem*>(prev()); }

 protected:
    VoUserPickItem(int kind, void* data, Dag_node* node) : m_node(node), m_data(data), m_kind(kind) {}
    void data(int& kind, void*& data, Dag_node*& node) const;

 private:
    friend class VoFriend;

    Dag_node* m_node;
    void* m_data;
    int m_kind;
};
