// One of the switches that say which fields of an object count when animation is looked at, set or copied. See VoAnimatable.
#pragma once
#include "vorel/VoNameItem.h"

class VOREL_API VoParamItem : public VoNameItem {
 public:
    bool value() const { return m_value; }
    VoParamItem* nextItem() const { return static_cast<VoParamItem*>(next()); }
    VoParamItem* prevItem() const { return static_cast<VoParamItem*>(prev()); }

 protected:
    VoParamItem(const char* name, bool value) : VoNameItem(name), m_value(value) {}

 private:
    friend class VoAnimatable;
    bool m_value;
};
