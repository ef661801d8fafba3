// Sketch canvases: paintings on construction planes. The plane says where: a canvas that is asked for its place looks there, so it goes
// wherever the plane goes. It belongs to the plane, and leaves and returns with it.
#pragma once
#include <memory>

#include "base/linear/shapes.h"
#include "display/canvases/texts.h"
#include "paint/layers.h"

struct VO_Displayable;
class DISP_Plane;

namespace qxSid {

class Canvas {
 public:
    explicit Canvas(LayerStack painting) : painting(std::move(painting)) {}
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    LayerStack painting;
    std::vector<SID_Text> texts;
    bool isOverlay = false;      ///< belongs to one view, and can be painted on from its view point alone
    bool isPerspective = false;  ///< was made in a view with perspective
    qxLinear::Point viewPoint;
    float opacity = 1;

    DISP_Plane* plane = nullptr;  ///< whose it is: see SID_put_on_plane
    /// Carries pixels to the world: the corner of the first one, in which rows begin, is the origin. The identity without a plane.
    qxLinear::AffineMatrix toWorld() const;
    bool isFacing(const qxLinear::Vector& direction) const;  ///< from its front or from behind
};

}  // namespace qxSid

/// Null, and the canvas is gone, for what is no plane and for one that has a canvas.
qxSid::Canvas* SID_put_on_plane(std::unique_ptr<qxSid::Canvas> canvas, VO_Displayable* plane);

/// Where a picture lies: its middle, the ways along its rows and columns, and half of its size along them.
struct SID_Place {
    qxLinear::Point middle;
    qxLinear::Vector x, y;
    double half[2] = {1, 1};
};
/// A canvas with this picture as its only layer, on a plane of its own. Null, and nothing is made, without a picture or a scene, and for
/// places that are no numbers, axes that are parallel, and sizes that aren't above 0.
qxSid::Canvas* SID_create(const char* name, PaintPicture picture, const SID_Place& place);

// ---- Those of the current scene that are there, in the order of their planes. Null where there is none.

qxSid::Canvas* SID_first();
qxSid::Canvas* SID_next(const qxSid::Canvas* canvas);
/// Of a plane. Null for anything else.
qxSid::Canvas* SID_canvas_of(const VO_Displayable* displayable);
