// A colour of a ramp texture, and its position from 0 to 1. See VoTextureExt::rampFields.
#pragma once
#include "vorel/VoLinkItem.h"

class VOREL_API VoRampFieldItem : public VoLinkItem {
 public:
    VoRampFieldItem(float red, float green, float blue, float alpha, float position)
        : m_red(red), m_green(green), m_blue(blue), m_alpha(alpha), m_position(position) {}

    void rgbaValue(float& red, float& green, float& blue, float& alpha) const {
        red = m_red, green = m_green, blue = m_blue, alpha = m_alpha;
    }
    void positionValue(float& position) const { position = m_position; }
    /// Null at the ends of the list.
    VoRampFieldItem* nextItem() const { return static_cast<VoRampFieldItem*>(next()); }
    VoRampFieldItem* prevItem() const { return static_cast<VoRampFieldItem*>(prev()); }

 private:
    float m_red, m_green, m_blue, m_alpha, m_position;
};
