// A size for pictures that users know by a name. See VoRender::Image::readResolutions.
#pragma once
#include "vorel/VoNameItem.h"

// Adds a width, a height and an aspect ratio to a named list item; they're set on construction and
// then only read.
class VOREL_API VoResolutionItem : public VoNameItem {
 public:
    int width() const { return m_width; }
    int height() const { return m_height; }
    double aspectRatio() const { return m_aspectRatio; }
    // The cast is unchecked, so every neighbour in the list must be a VoResolutionItem too.
    VoResolutionItem* nextItem() const { return static_cast<VoResolutionItem*>(next()); }
    VoResolutionItem* prevItem() const { return static_cast<VoResolutionItem*>(prev()); }

 protected:
    VoResolutionItem(const char* name, int width, int height, double aspectRatio)
        : VoNameItem(name), m_width(width), m_height(height), m_aspectRatio(aspectRatio) {}

 private:
    int m_width, m_height;
    // Stored as given, not worked out from width and height.
    double m_aspectRatio;
};
