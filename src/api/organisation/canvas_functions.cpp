// Sketch canvases as programs have them beside the wrappers.
#include <algorithm>
#include <cmath>
#include <utility>

#include "api/core/guards.h"
#include "api/core/messages/handlers.h"
#include "base/finite.h"
#include "display/canvases/painted.h"
#include "display/canvases/picture_files.h"
#include "display/canvases/shapes.h"
#include "display/entities/planes.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "shading/textures/image_names.h"
#include "system/nesting.h"
#include "system/pictures.h"
#include "universe/universe.h"
#include "vorel/VoConstructionPlane.h"
#include "vorel/canvasFunctions.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace qxSid {

// ---- Signals

constinit Signal<Canvas*> Canvas::sigCanvasAdded;
// constinit has the signals ready before any code runs, so connecting from another file's static
// initialiser works.
constinit Signal<Canvas*> Canvas::sigCanvasDeleted;
constinit Signal<Canvas*> Canvas::sigCanvasGeometryModified;
constinit Signal<Canvas*> Canvas::sigCanvasOpacityModified;
constinit Signal<Canvas*> Canvas::sigCanvasUpdated;
constinit Signal<Canvas*> Canvas::sigActiveCanvasModified;
constinit Signal<LayerHandle> Canvas::sigLayerNameUpdated;
constinit Signal<LayerHandle> Canvas::sigLayerColorUpdated;

namespace {

void tell(Signal<Canvas*>& signal, uint64_t plane) {
    // While silence is on, the event is dropped, not kept for later.
    if (nesting::Silence::now()) return;
    // Has to live until the handlers have returned, so it is a named local and not a temporary.
    const nesting::ProgramAtWork atWork;
    signal.send(SID_canvas_of(reinterpret_cast<const VO_Displayable*>(plane)));
}

/// The events of the scene, from when somebody wants to hear of one.
void listen() {
    static constinit bool listens = false;
    // exchange() gives false on the first call alone. Connecting twice would send every signal
    // twice.
    if (std::exchange(listens, true)) return;
    MSG_connect_canvas_added([](int, uint64_t plane) { tell(Canvas::sigCanvasAdded, plane); });
    MSG_connect_canvas_removed([](int, uint64_t plane) { tell(Canvas::sigCanvasDeleted, plane); });
    MSG_connect_canvas_geometry_modified(
        [](int, uint64_t plane) { tell(Canvas::sigCanvasGeometryModified, plane); });
}

}  // namespace

template <class What>
bool Signal<What>::connect(Function function) {
    if (!function) return false;
    // Comes before the handler is added, so the scene's events are hooked up by the first connect
    // to any signal, and programs that never connect cost nothing.
    listen();
    if (!m_functions) m_functions = new HandlerList;  // for good: scenes may live to the end of the process
    // Kept as an untyped pointer so that one HandlerList serves both kinds of signal; send() casts
    // it back to the same Function type before calling.
    return m_functions->add(reinterpret_cast<void*>(function));
}
template <class What>
bool Signal<What>::disconnect(Function function) {
    // Before the first connect there is no list, and the answer is false.
    return m_functions && function && m_functions->remove(reinterpret_cast<void*>(function));
}
template <class What>
void Signal<What>::send(What what) {
    if (m_functions) m_functions->forEach([&](void* each) { reinterpret_cast<Function>(each)(what); });
}
// The bodies of the template are in this file, so the two kinds in use have to be instantiated
// here for other files to link.
template class Signal<Canvas*>;
template class Signal<LayerHandle>;

// ---- Canvases

namespace {

template <class Value>
Value ask(const Canvas* canvas, Value (*question)(const SID_Canvas& canvas)) {
    // A canvas that can't be found gives Value(), that is false or zero. Callers write the type
    // out, as in ask<bool>, because it can't be deduced from a lambda.
    const SID_Canvas* record = SID_find(canvas);
    return record ? question(*record) : Value();
}
template <class Value>
void change(const Canvas* canvas, Value SID_Canvas::*field, Value value) {
    // Does nothing for a canvas that can't be found, and sends no signal: a setter that wants one
    // sends it itself.
    if (SID_Canvas* record = SID_find(canvas)) record->*field = value;
}

bool hasLayer(const Canvas* canvas, bool (*test)(const PaintLayer& layer)) {
    const SID_Canvas* record = SID_find(canvas);
    return record && std::ranges::any_of(record->painting.layers, test);
}

/// What a layer's file shows now; empty where it isn't to be found, or holds no picture.
PaintPicture pictureInFile(const PaintLayer& layer) {
    return SID_decode_picture(readWhole(AR_expand_image_name(layer.sourceFile)));
}
bool isSame(const PaintPicture& a, const PaintPicture& b) {
    // Sizes come first: the pixel vectors below are both laid out for a's size, and equal pixel
    // counts alone would let 2 by 6 match 3 by 4.
    if (a.width() != b.width() || a.height() != b.height()) return false;
    // Widened before multiplying, since 50000 by 50000 is 2500000000, more than an int holds.
    const size_t size = size_t(a.width()) * size_t(a.height());
    std::vector<PaintPixel> pixels(size), others(size);
    a.copyTo(pixels.data()), b.copyTo(others.data());
    return pixels == others;
}

}  // namespace

void Canvas::LayerStackToWorld(double matrix[4][4]) const {
    const SID_Canvas* canvas = SID_find(this);
    if (canvas && matrix) canvas->toWorld().get(matrix);
}
bool Canvas::SetLayerStackToWorld(const double matrix[4][4]) {
    SID_Canvas* canvas = SID_find(this);
    if (!canvas || !matrix) return false;
    const AffineMatrix toWorld(matrix);
    // The matrix counts in pixels from a corner of the canvas, while SID_move takes the centre and
    // two half sides. With unit axes, no translation and 200 by 100 pixels, right is (100, 0, 0),
    // up is (0, 50, 0), the centre is (100, 50, 0) and the half lengths are 100 and 50.
    const Vector right = toWorld.axis(0) * (canvas->painting.width / 2.0),
                 up = toWorld.axis(1) * (canvas->painting.height / 2.0);
    return SID_move(*canvas, {toWorld.translation() + right + up, right, up, {right.length(), up.length()}});
}

bool Canvas::Overlay() const {
    return ask<bool>(this, [](const SID_Canvas& canvas) { return canvas.isOverlay; });
}
void Canvas::Overlay(bool on) {
    change(this, &SID_Canvas::isOverlay, on);
}
bool Canvas::Perspective() const {
    return ask<bool>(this, [](const SID_Canvas& canvas) { return canvas.isPerspective; });
}
void Canvas::Perspective(bool on) {
    change(this, &SID_Canvas::isPerspective, on);
}
void Canvas::ViewPoint(double point[3]) const {
    const SID_Canvas* canvas = SID_find(this);
    if (canvas && point) std::copy_n(canvas->viewPoint.data(), 3, point);
}
void Canvas::SetViewPoint(const double point[3]) {
    // An overlay ignores a new view point, so a caller who wants both must turn the overlay off
    // first.
    if (point && qx::areFinite(point, 3) && !Overlay()) change(this, &SID_Canvas::viewPoint, Point(point));
}
float Canvas::Opacity() const {
    return ask<float>(this, [](const SID_Canvas& canvas) { return canvas.opacity; });
}
void Canvas::SetOpacity(float opacity) {
    constexpr double kSame = 1e-6;
    SID_Canvas* canvas = SID_find(this);
    // A change of up to 0.000001 counts as none: going from 0.5 to 0.5000005 stores nothing and
    // sends no signal.
    if (!canvas || !std::isfinite(opacity) || std::abs(opacity - canvas->opacity) <= kSame) return;
    canvas->opacity = opacity;
    sigCanvasOpacityModified.send(this);
}

unsigned int Canvas::GetPixelWidth() const {
    return ask<unsigned>(this, [](const SID_Canvas& canvas) { return unsigned(canvas.painting.width); });
}
unsigned int Canvas::GetPixelHeight() const {
    return ask<unsigned>(this, [](const SID_Canvas& canvas) { return unsigned(canvas.painting.height); });
}
const unsigned int* Canvas::GetPixelBuffer() const {
    const SID_Canvas* canvas = SID_find(this);
    // Null outside a GetPixelBufferBegin() and GetPixelBufferEnd() pair, and for a canvas without
    // pixels.
    return canvas && !canvas->shownPixels.empty() ? canvas->shownPixels.data() : nullptr;
}
void Canvas::GetPixelBufferBegin() {
    SID_Canvas* canvas = SID_find(this);
    if (!canvas) return;
    // copyTo() below fills a buffer that must already have its full size. Resizing may move the
    // pixels, so pointers from an earlier GetPixelBuffer() are no longer good after this.
    canvas->shownPixels.resize(size_t(canvas->painting.width) * size_t(canvas->painting.height));
    // A copy taken now: later painting shows up in it only after another GetPixelBufferBegin().
    SID_seen(*canvas).copyTo(canvas->shownPixels.data());
}
void Canvas::GetPixelBufferEnd() {
    // Empties the copy, so pointers got from GetPixelBuffer() must not be used any more.
    change(this, &SID_Canvas::shownPixels, {});
}
bool Canvas::HasMasking() const {
    return hasLayer(this, [](const PaintLayer& layer) { return layer.mode == PaintMode::Mask; });
}
bool Canvas::HasStencil() const {
    return hasLayer(this, [](const PaintLayer& layer) { return layer.mode == PaintMode::Stencil; });
}
bool Canvas::HasShape() const {
    return ask<bool>(this, [](const SID_Canvas& canvas) { return !SID_shapes(canvas).empty(); });
}

// ---- Their image files

bool Canvas::HasSourceFile() const {
    return !LayerAndSourceFilePath().empty();
}
bool Canvas::IsSourceFileNotFound() const {
    return hasLayer(this, [](const PaintLayer& layer) {
        // The layer names a file, but the name expands to nothing. Layers without a file name
        // don't count, and one such layer is enough.
        return !layer.sourceFile.empty() && AR_expand_image_name(layer.sourceFile).empty();
    });
}
bool Canvas::IsSourceFileOutOfSync() const {
    return hasLayer(this, [](const PaintLayer& layer) {
        // A file that isn't found is left to IsSourceFileNotFound() and doesn't count here. The
        // others are read and decoded in full until one differs, so this may be slow with large
        // pictures.
        return !layer.sourceFile.empty() && !AR_expand_image_name(layer.sourceFile).empty() &&
               !isSame(pictureInFile(layer), layer.picture);
    });
}
std::vector<std::string> Canvas::SourceFilePath() const {
    std::vector<std::string> paths;
    // The list is a temporary that lives until the loop ends, so its strings can be moved out
    // instead of copied.
    for (auto& [layer, path] : LayerAndSourceFilePath()) paths.push_back(std::move(path));
    return paths;
}
std::vector<std::pair<LayerHandle, std::string>> Canvas::LayerAndSourceFilePath() const {
    std::vector<std::pair<LayerHandle, std::string>> found;
    const SID_Canvas* canvas = SID_find(this);
    if (!canvas) return found;
    for (const PaintLayer& layer : canvas->painting.layers) {
        if (layer.sourceFile.empty()) continue;
        LayerHandle handle;
        std::ranges::copy(layer.handle.stack.get(), handle.begin());
        // The layer's own part of the handle goes behind that of its stack, from the fifth element
        // on.
        std::ranges::copy(layer.handle.item.get(), handle.begin() + 4);
        // The path is given as the layer stores it, before AR_expand_image_name().
        found.emplace_back(handle, layer.sourceFile);
    }
    return found;
}

// ---- Finding them

static VoConstructionPlane* planeOf(const SID_Canvas* canvas) {
    // Makes a new wrapper at each call, so a walk through the planes leaves one per step for the
    // caller to free.
    return canvas ? VoFriend::constructConstructionPlane(canvas->plane) : nullptr;
}

Canvas* ActiveCanvas() {
    // Without a universe the current window isn't even asked for.
    return VO_getUniverse() ? SID_active(getVorelCurrentWindow()) : nullptr;
}
VoConstructionPlane* FirstCPlaneWithCanvas() {
    return VO_getUniverse() ? planeOf(SID_first()) : nullptr;
}
VoConstructionPlane* NextCPlaneWithCanvas(const VoConstructionPlane* plane) {
    return planeOf(SID_first_behind(recordOf<VO_Displayable>(plane)));
}
Canvas* GetCanvasFromCPlane(const VoConstructionPlane* plane) {
    return SID_canvas_of(recordOf<VO_Displayable>(plane));
}
Canvas* GetCanvasFromDisplayable(const VoObject* object) {
    // The const_cast is there to call asConstructionPlanePtr() on a const object.
    return object ? GetCanvasFromCPlane(const_cast<VoObject*>(object)->asConstructionPlanePtr()) : nullptr;
}
bool isCanvasNormalToVector(const Canvas* canvas, const double vector[3]) {
    const SID_Canvas* record = SID_find(canvas);
    // False also when the canvas isn't found or no vector is given.
    return record && vector && record->isFacing(Vector(vector));
}

}  // namespace qxSid
