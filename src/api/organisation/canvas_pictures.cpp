/*
 * Makes canvases from pictures for API callers and walks over those that exist. The create and
 * createSidCanvas forms end in newCanvas, which works out the half sizes of the plane and hands
 * picture and placement to SID_create; the file form decodes its picture first, the others take
 * raw pixels. TiteratorSidCanvas owns one wrapper at a time, replaces it at each step and reads
 * the canvas or its plane through it. A getter that finds nothing to read leaves its output
 * arguments as they were, so callers should ask valid() first.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

#include "api/core/guards.h"
#include "display/canvases/canvas.h"
#include "display/canvases/picture_files.h"
#include "display/canvases/shapes.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "options/global.h"
#include "shading/textures/image_names.h"
#include "system/pictures.h"
#include "universe/universe.h"
#include "vorel/VoCanvas.h"
#include "vorel/VoSidCanvasExt.h"

using qxLinear::Point;
using qxLinear::Vector;

// ---- Making them

namespace {

// Ten pixels make one unit, or about 0.39 pixels when the paper unit option is set: 254 pixels
// give 25.4 units, or about 645.16.
double unitsOf(int pixels) {
    constexpr double kPerUnit = 10, kInches = 0.3937007784843445;  // as single precision has 1 / 2.54
    return pixels / (tuiGetIntegerValue("pa_new_paper_unit_type") ? kInches : kPerUnit);
}

// Tells newCanvas how to read its two measures: as factors on the picture's size in units, or as
// finished half sizes.
enum class By { Scale, HalfSize };

SID_Canvas* newCanvas(const char* name, const double* origin, By by, const double* measures, const double* x,
                      const double* y, PaintPicture picture) {
    // Point and Vector read through these pointers, so a null one has to be caught first. The null
    // result becomes false in the create forms.
    if (!origin || !measures || !x || !y || !VO_getUniverse()) return nullptr;
    SID_Place place{Point(origin), Vector(x), Vector(y)};
    const int size[] = {picture.width(), picture.height()};
    // A plane is placed by its centre and half sizes, hence the division by 2. A picture 200
    // pixels wide at scale 2 gives 200 / 10 * 2 / 2 = 20. With By::HalfSize the picture's size
    // plays no part.
    for (int i = 0; i < 2; ++i)
        place.half[i] = by == By::Scale ? unitsOf(size[i]) * measures[i] / 2 : measures[i];
    return SID_create(name, std::move(picture), place);
}
PaintPicture pictureOf(const int* size, const void* pixels) {
    return size ? PaintPicture(size[0], size[1], pixels) : PaintPicture();
}

}  // namespace

qxSid::Canvas* VoSidCanvasExt::createSidCanvas(const char* name, const double origin[3],
                                               const double scale[2], const double xAxis[3],
                                               const double yAxis[3], const double[3], const int size[2],
                                               const void* pixels) {
    return newCanvas(name, origin, By::Scale, scale, xAxis, yAxis, pictureOf(size, pixels));
}
bool VoSidCanvasExt::create(const char* name, const double origin[3], const double scale[2],
                            const double xAxis[3], const double yAxis[3], const double[3], const int* size,
                            const void* pixels) {
    return newCanvas(name, origin, By::Scale, scale, xAxis, yAxis, pictureOf(size, pixels));
}
bool VoSidCanvasExt::create(const char* name, int, const double origin[3], const double half[2],
                            const double xAxis[3], const double yAxis[3], const double[3], const int* size,
                            const void* pixels) {
    return newCanvas(name, origin, By::HalfSize, half, xAxis, yAxis, pictureOf(size, pixels));
}
qxSid::Canvas* VoSidCanvasExt::createSidCanvas(const char* name, const double origin[3],
                                               const double scale[2], const double xAxis[3],
                                               const double yAxis[3], const double[3], const char* file) {
    // The expanded path is kept because it is needed twice, for reading and as the layer's
    // sourceFile.
    const std::string path = file ? AR_expand_image_name(file) : std::string();
    SID_Canvas* const canvas =
        newCanvas(name, origin, By::Scale, scale, xAxis, yAxis, SID_decode_picture(readWhole(path)));
    // Relies on a new canvas having at least one layer, the one that holds the picture.
    if (canvas) canvas->painting.layers.front().sourceFile = path;
    return canvas;
}
bool VoSidCanvasExt::create(const char* name, const double origin[3], const double scale[2],
                            const double xAxis[3], const double yAxis[3], const double zAxis[3],
                            const char* file) {
    return createSidCanvas(name, origin, scale, xAxis, yAxis, zAxis, file);
}

VoCanvas* VoSidCanvasExt::canvas(const qxSid::Canvas* made) {
    return VoFriend::constructCanvas(SID_find(made));
}

// ---- The walk

namespace {

SID_Canvas* of(const VoCanvas* wrapper) {
    return recordOf<SID_Canvas>(wrapper);
}
VoCanvas* wrap(SID_Canvas* canvas) {
    return canvas ? VoFriend::constructCanvas(canvas) : nullptr;
}
// Null for a canvas without a plane as well as for no canvas, so the getters need only one test.
const DISP_Plane* planeOf(const VoCanvas* wrapper) {
    const SID_Canvas* canvas = of(wrapper);
    return canvas ? canvas->plane : nullptr;
}
/// 3 is the origin.
void copyRow(const VoCanvas* wrapper, int row, double* to) {
    // Rows 0 to 2 of the frame are the axes. The target stays untouched when the plane can't
    // supply a frame.
    qxLinear::AffineMatrix frame;
    const DISP_Plane* plane = planeOf(wrapper);
    if (plane && to && plane->plane(frame)) std::copy_n(frame[row], 3, to);
}

}  // namespace

TiteratorSidCanvas::TiteratorSidCanvas() {
    reset();
}
// The copy gets a wrapper of its own for the same canvas, since each iterator deletes the one it
// holds.
TiteratorSidCanvas::TiteratorSidCanvas(const TiteratorSidCanvas& other)
    : m_canvas(wrap(of(other.m_canvas))) {}
TiteratorSidCanvas& TiteratorSidCanvas::operator=(const TiteratorSidCanvas& other) {
    if (this != &other) delete std::exchange(m_canvas, wrap(of(other.m_canvas)));
    return *this;
}
TiteratorSidCanvas::~TiteratorSidCanvas() {
    delete m_canvas;
}

void TiteratorSidCanvas::reset() {
    // The new wrapper is made before the old one is deleted. The constructor comes through here
    // too, so m_canvas has to start out null.
    delete std::exchange(m_canvas, wrap(VO_getUniverse() ? SID_first() : nullptr));
}
void TiteratorSidCanvas::next() {
    // The order matters: the old wrapper is still needed to find the next canvas, and is deleted
    // only after the exchange.
    delete std::exchange(m_canvas, wrap(SID_next(of(m_canvas))));
}
bool TiteratorSidCanvas::valid() const {
    return planeOf(m_canvas);
}

unsigned long long TiteratorSidCanvas::id() const {
    // The cast to the base may shift the address, so the id equals that of the same plane seen as
    // a VO_Displayable. It is 0 without a plane.
    return reinterpret_cast<uintptr_t>(static_cast<const VO_Displayable*>(planeOf(m_canvas)));
}
bool TiteratorSidCanvas::visible() const {
    return valid() && !DISP_is_hidden(planeOf(m_canvas));
}
void TiteratorSidCanvas::getName(char** name) const {
    // The caller owns the copy and releases it with free, as strdup allocates it.
    if (valid() && name) *name = strdup(planeOf(m_canvas)->name.c_str());
}
void TiteratorSidCanvas::getLayer(int& layer) const {
    if (valid()) layer = planeOf(m_canvas)->layer;
}
void TiteratorSidCanvas::getUuid(unsigned int uuid[4]) const {
    if (valid() && uuid) std::ranges::copy(planeOf(m_canvas)->uuid.get(), uuid);
}
void TiteratorSidCanvas::getOrigin(double origin[3]) const {
    copyRow(m_canvas, 3, origin);
}
void TiteratorSidCanvas::getScale(double& x, double& y) const {
    if (!valid()) return;
    // These are the plane's size values as they stand, not converted back into the factors given
    // at creation.
    x = planeOf(m_canvas)->size[0];
    y = planeOf(m_canvas)->size[1];
}
void TiteratorSidCanvas::getWorldXaxis(double axis[3]) const {
    copyRow(m_canvas, 0, axis);
}
void TiteratorSidCanvas::getWorldYaxis(double axis[3]) const {
    copyRow(m_canvas, 1, axis);
}
void TiteratorSidCanvas::getWorldZaxis(double axis[3]) const {
    copyRow(m_canvas, 2, axis);
}

void TiteratorSidCanvas::getCompositeImage(unsigned char** pixels, int& width, int& height) const {
    const SID_Canvas* canvas = of(m_canvas);
    if (!canvas || !pixels) return;
    const PaintPicture seen = SID_seen(*canvas);
    // Multiplied as size_t because int could overflow: 50000 by 50000 pixels are 2.5 billion, more
    // than a 32-bit int holds.
    const size_t count = static_cast<size_t>(seen.width()) * static_cast<size_t>(seen.height());
    auto* copy = static_cast<unsigned char*>(std::malloc(count * sizeof(PaintPixel)));
    if (!copy) return;
    seen.copyTo(copy);
    *pixels = copy;
    // Set only once the copy exists, so a caller sees all three outputs change or none. The pixels
    // are the caller's to free.
    width = seen.width();
    height = seen.height();
}
