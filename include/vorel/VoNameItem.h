// A list item that carries a name.
#pragma once
#include "vorel/VoLinkItem.h"

class VOREL_API VoNameItem : public VoLinkItem {
 public:
    /// Keeps a copy of the text. Null stays null.
    explicit VoNameItem(const char* text);
    ~VoNameItem() override;

    const char* name() const { return m_name; }
    VoNameItem* nextItem() const { return static_cast<VoNameItem*>(next()); }
    VoNameItem* prevItem() const { return static_cast<VoNameItem*>(prev()); }

 private:
    char* m_name;
};
