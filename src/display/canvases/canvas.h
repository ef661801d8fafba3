// Sketch canvases: paintings on construction planes. The plane says where: a canvas that is asked for its place looks there, so it goes
// wherever the plane goes. It belongs to the plane, and leaves and returns with it.
#pragma once
#include <memory>

#include "base/linear/shapes.h"
#include "display/canvases/texts.h"
#include "paint/layers.h"
#include "vorel/canvasFunctions.h"

struct VO_Displayable;
class DISP_Plane;

/// Programs know it as their `qxSid::Canvas`, which tells them of what is here.
struct SID_Canvas final : qxSid::Canvas {
    explicit SID_Canvas(LayerStack painting) : painting(std::move(painting)) {}
    SID_Canvas(const SID_Canvas&) = delete;
    SID_Canvas& operator=(const SID_Canvas&) = delete;

    LayerStack painting;
    std::vector<SID_Text> texts;
    bool isOverlay = false;      ///< belongs to one view, and can be painted on from its view point alone
    bool isPerspective = false;  ///< was made in a view with perspective
    qxLinear::Point viewPoint;
    float opacity = 1;
    std::vector<uint32_t> shownPixels;  ///< while a program looks at them

    DISP_Plane* plane = nullptr;  ///< whose it is: see SID_put_on_plane
    /// Carries pixels to the world: the corner of the first one, in which rows begin, is the origin. The identity without a plane.
    qxLinear::AffineMatrix toWorld() const;
    bool isFacing(const qxLinear::Vector& direction) const;  ///< from its front or from behind
};

/// Null, and the canvas is gone, for what is no plane and for one that has a canvas; also when a program that hears of it deletes it.
SID_Canvas* SID_put_on_plane(std::unique_ptr<SID_Canvas> canvas, VO_Displayable* plane);

/// Where a picture lies: its middle, the ways along its rows and columns, and half of its size along them.
struct SID_Place {
    qxLinear::Point middle;
    qxLinear::Vector x, y;
    double half[2] = {1, 1};
};
/// A canvas with this picture as its only layer, on a plane of its own. Null, and nothing is made, without a picture or a scene, and for
/// places that are no numbers, axes that are parallel, and sizes that aren't above 0.
SID_Canvas* SID_create(const char* name, PaintPicture picture, const SID_Place& place);
/// With its plane, which rests on a point of its own from then on. False, and nothing changes, for places that aren't any.
bool SID_move(SID_Canvas& canvas, const SID_Place& place);

// ---- Those of the current scene that are there, in the order of their planes. Null where there is none.

SID_Canvas* SID_first();
SID_Canvas* SID_next(const SID_Canvas* canvas);
/// The first one behind something in the list of construction entities.
SID_Canvas* SID_first_behind(const VO_Displayable* displayable);
/// What a program has of it; null also when it has gone.
SID_Canvas* SID_find(const qxSid::Canvas* canvas);
/// Of a plane. Null for anything else.
SID_Canvas* SID_canvas_of(const VO_Displayable* displayable);
