// Where canvases can be painted on: in windows that look straight at them. And what lies below the pointer there.
#pragma once
#include <optional>
#include <vector>

#include "base/linear/shapes.h"
#include "display/canvases/canvas.h"

struct VO_Window;

/// The window looks along the canvas's normal, from either side. An overlay has to be seen as it was made: from its view point, with or
/// without perspective.
bool SID_is_usable(const SID_Canvas& canvas, const VO_Window* window, bool evenHidden = false);

struct SID_Hit {
    qxLinear::Point2 pixel;
    double depth;   ///< along the line
    bool isInside;  ///< and not on the border
};
/// Where the line meets the canvas's plane. Nothing for a plane behind its start, or beside it.
std::optional<SID_Hit> SID_intersect(const SID_Canvas& canvas, const qxLinear::Line& line);
/// Those that the line meets and that can be painted on in the window, the nearest first; of those as near, the active one.
std::vector<SID_Canvas*> SID_along(const qxLinear::Line& line, const VO_Window* window);

/// From the world to pixels: for an overlay with perspective along the rays to its view point, else straight onto the canvas.
qxLinear::ProjMatrix SID_projection(const SID_Canvas& canvas);
