#include "display/measures/labels.h"

#include "display/views/views.h"
#include "options/global.h"

namespace {

constexpr int kUsualSize = 10, kLargestSize = 1000;

bool isReadable(int size) {
    return size >= 1 && size <= kLargestSize;
}
double pixelAt(const qxLinear::Point& at) {
    return WIN_pixel_size(getVorelCurrentWindow(), at);
}

}  // namespace

int DISP_font_size(const VO_Displayable* measure) {
    if (measure && measure->fontSize > 0) return measure->fontSize;
    const int usual = tuiIntegerOption("mo_font_default.fontsize");
    return isReadable(usual) ? usual : kUsualSize;
}
bool DISP_set_font_size(VO_Displayable* measure, int size) {
    if (!measure || !isReadable(size)) return false;
    measure->fontSize = size;
    DISP_changed(measure);
    return true;
}

double DISP_LabelOffset::inPixels(const qxLinear::Point& at) const {
    return isInWorld ? value / pixelAt(at) : value;
}
double DISP_LabelOffset::inWorld(const qxLinear::Point& at) const {
    return isInWorld ? value : value * pixelAt(at);
}
void DISP_LabelOffset::show(double pixels, const qxLinear::Point& at) {
    if (!getVorelCurrentWindow()) {
        *this = {pixels, false};
        return;
    }
    *this = {pixels * pixelAt(at), true};
}
