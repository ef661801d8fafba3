// Modelling windows: views onto the scene, with a camera, a rectangle of pixels and their own ways of drawing. They lie
// in numbered layers, and each universe has layers of its own.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/fields.h"

struct AR_camera_info;
struct Hanger;
struct VO_Universe;
struct WIN_SavedView;

enum WIN_Flag : uint32_t {
    WIN_PERSPECTIVE = 0x4000,
    WIN_SHOWN = 0x20000,
    WIN_NOT_YET_SHOWN = 0x40000,
    WIN_CHILD = 0x200000,  ///< magnifies its parent window, whose camera it shows
    WIN_PAINT = 0x400000,  ///< shows a canvas flat: see canvases/painted.h
};

/// Kinds 0 to 5 look along an axis, from the front, back, right, left, top and bottom.
enum WIN_Kind : int32_t { WIN_FRONT = 0, WIN_PERSP = 6, WIN_SUBDIV = 9 };

struct VO_Window {
    VO_Window() = default;
    ~VO_Window();
    VO_Window(const VO_Window&) = delete;
    VO_Window& operator=(const VO_Window&) = delete;

    uint32_t flags = WIN_NOT_YET_SHOWN;
    uint16_t masks[2] = {0x7ff, 0};
    uint64_t drawModes = 0;  ///< a bit for each mode
    int32_t kind = WIN_FRONT;
    double box[6] = {-600, -400, 0,
                     600,  400,  0};  ///< x, y and z from, then to: what the window shows, in world units
    double gridSpacing = 1;
    double aspect = 1;  ///< width by height
    double alternateAspect = 0;
    double viewScale = 1;
    double pixelScale[2] = {0.5, 0.5};
    AR_camera_info* camera = nullptr;        ///< its nodes own it; null for child windows
    AR_camera_info* absentCamera = nullptr;  ///< one that undo can bring back
    VO_Window* parent = nullptr;             ///< of a child window, in the same universe
    int16_t position[2] = {0, 0};            ///< in pixels, as the next
    int16_t size[2] = {0, 0};
    int32_t dragRatio[2] = {0, 0};  ///< kept while the user drags a corner; 0: none
    // The sides left, top, right and bottom: a fraction of the surrounding area, and pixels from there.
    double sideFractions[4] = {0, 0, 1, 1};
    int32_t sideOffsets[4] = {0, 0, 0, 0};
    // Written by the display, kept for it.
    uint16_t displayWords[2] = {0, 0};
    int32_t lastWord = 0;
    Hanger* hangers = nullptr;
    std::shared_ptr<WIN_SavedView> saved;  ///< null until somebody has kept one
};

template <class Io>
void fields(Io& io, VO_Window& w) {
    io("camera", w.camera, ByHand);
    io("absentCamera", w.absentCamera, ByHand);
    io("parent", w.parent, ByHand);
    io("hangers", w.hangers, ByHand);
    io("saved", w.saved, ByHand);
    io("flags", w.flags);
    io("masks", w.masks);
    io("drawModes", w.drawModes);
    io("kind", w.kind);
    io("box", w.box);
    io("gridSpacing", w.gridSpacing);
    io("aspect", w.aspect);
    io("alternateAspect", w.alternateAspect);
    io("viewScale", w.viewScale);
    io("pixelScale", w.pixelScale);
    io("position", w.position);
    io("size", w.size);
    io("dragRatio", w.dragRatio);
    io("sideFractions", w.sideFractions);
    io("sideOffsets", w.sideOffsets);
    io("displayWords", w.displayWords);
    io("lastWord", w.lastWord);
}

/// What lies in it is in front of everything behind it in the list.
struct Winlayer {
    int32_t number = 0;
    int32_t flags = 3;  ///< bit 0: its windows are shown
    int32_t words[2] = {0, 0};
    float ratios[2] = {0.5F, 0.5F};
    int32_t sizes[4] = {0, 0, 0, 0};  ///< half width and height, width and height
    VO_Window* slots[9] = {};         ///< windows of the universe that the display remembers
    std::vector<std::unique_ptr<VO_Window>> windows;
};

template <class Io>
void fields(Io& io, Winlayer& layer) {
    io("slots", layer.slots, ByHand);
    io("windows", layer.windows, ByHand);
    io("number", layer.number);
    io("flags", layer.flags);
    io("words", layer.words);
    io("ratios", layer.ratios);
    io("sizes", layer.sizes);
}

struct WinlayerList {
    std::vector<std::unique_ptr<Winlayer>> layers;
};

constexpr int WIN_MAIN_LAYER = 1;
constexpr int WIN_SUBDIV_LAYER = 2;
/// Layers that float beside the main one have numbers from here on.
constexpr int WIN_FIRST_FLOATING_LAYER = 100;

/// Null when the universe has a layer with that number already.
Winlayer* WIN_layer_create(int number, VO_Universe* universe, int width, int height);
/// Layers 1, 2, 4 and 99, of those that the universe lacks. Answers the last one where it is new; its windows are hidden.
Winlayer* WIN_create_standard_layers(VO_Universe* universe);
/// The layer with that number in the universe whose windows are shown, or in another one. Null when there is none.
Winlayer* WIN_find_by_view_type(int number);
Winlayer* WIN_find_layer(const VO_Universe* universe, int number);

/// The window that the user works in. Null until the display names one, and when that is gone.
VO_Window* getVorelCurrentWindow();
void setVorelCurrentWindow(VO_Window* window);

/// Windows let go of a camera that is deleted, and show it again when an undo brings it back.
void WIN_show_camera(AR_camera_info* camera, bool show);
/// The camera is being freed.
void WIN_forget_camera(AR_camera_info* camera);

// Of null, all are 0.
int32_t window_get_type(const VO_Window* window);
uint32_t window_get_flags(const VO_Window* window);
/// The modes are numbered from 1.
bool WIN_draw_mode_test(const VO_Window* window, int mode);
/// A way of shading ends those that exclude it. The window's child windows follow.
void WIN_draw_mode_set(VO_Window* window, int mode, bool on);
/// Where the window's own point lies, in pixels: y in the upper 16 bits, x in the lower.
uint32_t window_pixel_point(const VO_Window* window);

/// Gives a window that was read a view that can be shown.
void WIN_sanitize(VO_Window& window);
/// Those of the main layer and of the one behind it, whose number is 2.
void WIN_delete_windows(VO_Universe* universe);
/// Windows and layers refer to no windows any more but those in the list.
void WIN_forget_strangers(WinlayerList& list);

/// Moves the windows of one universe to another: those of the main layer in front of the ones there, or behind them, and
/// the floating layers whole. What else the source has stays there.
void WIN_merge_layers(VO_Universe* source, VO_Universe* target, bool append);

/// The windows of shown layers, in the universe whose windows are shown.
///
///     for (WindowIterator at(true); at.notAtEnd(); at.next()) use(at.currentWindow());
class WindowIterator {
 public:
    /// With `visibleOnly` it passes by windows that are hidden, or not shown yet.
    explicit WindowIterator(bool visibleOnly);
    void next();
    bool notAtEnd() const { return m_layer < m_layers.size(); }
    VO_Window* currentWindow() const;
    Winlayer* currentGroup() const { return notAtEnd() ? m_layers[m_layer].get() : nullptr; }

 private:
    void moveToShown();

    std::span<const std::unique_ptr<Winlayer>> m_layers;
    size_t m_layer = 0, m_window = 0;
    bool m_visibleOnly;
};
