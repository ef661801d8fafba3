// Which canvas is painted on, and windows that show one flat, without the model around it.
#pragma once
#include <array>

#include "base/fields.h"
#include "display/canvases/canvas.h"

struct VO_Window;

/// The one that was made active last, while it is there and can be painted on in the window. Else the first one that can: overlays come
/// before others. Null when there is none.
SID_Canvas* SID_active(const VO_Window* window);
void SID_make_active(const SID_Canvas* canvas);

/// How a window shows its canvas: how large a pixel of the window is there, by the factor that makes it smaller, and how far the
/// canvas is moved.
struct SID_FlatView {
    double zoom = 1, x = 0, y = 0;

    template <class Io>
    void fields(Io& io) {
        io("zoom", zoom, AtLeast(1e-9));
        io("x", x);
        io("y", y);
    }
};

/// What a window keeps of its canvas. It hangs there.
struct SID_Flat {
    SID_FlatView view;
    std::array<uint32_t, 4> canvas{};  ///< the identifier of its plane
    bool isLocked = false;
};
inline constexpr int32_t SID_FLAT_HANGER = 2603;

template <class Io>
void fields(Io& io, SID_Flat& f) {
    io("view", f.view);
    io("canvas", f.canvas);
    io("isLocked", f.isLocked);
}

/// In a window that shows a canvas flat, or magnifies one that does. Each time it begins, it begins with the usual view.
bool SID_is_flat(const VO_Window* window);
void SID_set_flat(VO_Window* window, bool on);

// Child windows show what their parents do, until they get a view of their own. Setters answer false where the window isn't flat.

/// The usual one while the window isn't flat, and while its view is locked.
SID_FlatView SID_flat_view(const VO_Window* window);
/// Also false for a zoom that isn't above 0, and for what is no number.
bool SID_set_flat_view(VO_Window* window, const SID_FlatView& view);
bool SID_lock_flat_view(VO_Window* window, bool on);
/// Null without one, and when it has gone.
SID_Canvas* SID_flat_canvas(const VO_Window* window);
bool SID_show_flat(VO_Window* window, const SID_Canvas* canvas);
