// What is written beside measures: how large, and how far away.
#pragma once
#include "base/linear/points.h"
#include "display/entities/displayables.h"

/// Its own size, or the one that users have set for all.
int DISP_font_size(const VO_Displayable* measure);
/// False for sizes that nobody could read.
bool DISP_set_font_size(VO_Displayable* measure, int size);

/// The way from what is measured to the label. Users see it as so many pixels of the current window; in the world it looks longer the
/// nearer one comes.
struct DISP_LabelOffset {
    double value = 0;
    bool isInWorld = false;

    double inPixels(const qxLinear::Point& at) const;
    double inWorld(const qxLinear::Point& at) const;
    /// As many pixels of the current window, and from then on as long in the world.
    void show(double pixels, const qxLinear::Point& at);
};

template <class Io>
void fields(Io& io, DISP_LabelOffset& offset) {
    io("value", offset.value);
    io("isInWorld", offset.isInWorld);
}
