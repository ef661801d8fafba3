// Shapes that are painted on canvases: areas within lines that were drawn there, or within curves of the scene, and strokes along these. A
// shape finds its outline when somebody asks for it. So it follows its curves, leaves and returns with them, and goes with its canvas. On a
// layer that is a mask or a stencil it cuts the layers that this one cuts.
#pragma once
#include <array>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "display/canvases/canvas.h"
#include "display/measures/contact_measures.h"
#include "paint/filled.h"
#include "shading/textures/maps.h"

struct IR_ShaderEntry;

class SID_Shape final : public DISP_ContactMeasure {
 public:
    /// Each curve counts from one to the next of the others that cross it, about the place that was picked on it.
    SID_Shape(VO_Displayable* plane, std::vector<MoContact> curves, std::vector<double> picked);

    DISP_Kind kind() const override { return DISP_SHAPE; }
    const char* kindName() const override { return "Shape"; }
    bool isSupported() const override { return support(0) && support(0)->kind() == DISP_PLANE; }
    void follow() override { clearCurves(); }

    /// In pixels of its canvas; straight lines close it between loose ends, if they shall. Empty while there is no canvas.
    std::vector<PaintLine> outline(bool closed = true) const;

    std::vector<double> picked;          ///< parameters of the curves
    std::vector<qxLinear::Point> drawn;  ///< corners, in pixels
    std::array<uint32_t, 4>
        layer{};  ///< the identifier of the layer that it lies on; without one, it lies on all of them
    AR_ColorMap fill{0, 0, 0};  ///< a texture is as large as the shape; one of kind "File" shows an image
    float opacity = 1;          ///< of what fills it
    bool isInverse = false;     ///< all is filled that lies outside of it
    float strokeWidth = 0;      ///< in pixels
    PaintPixel strokeColor{0, 0, 0, 255};
    bool strokeIsOpen = false;  ///< it ends at loose ends

    template <class Io>
    void fields(Io& io) {
        io("picked", picked);
        io("drawn", drawn);
        io("layer", layer);
        io("fill", fill);
        io("opacity", opacity, Range(0, 1));
        io("isInverse", isInverse, Since(2));
        io("strokeWidth", strokeWidth, AtLeast(0), Since(2));
        io("strokeColor", strokeColor, Since(2));
        io("strokeIsOpen", strokeIsOpen, Since(2));
    }
};

/// Below their name, or a name like it. Null without a canvas, and for what isn't there.
SID_Shape* SID_add_shape(SID_Canvas* canvas, const char* name, std::vector<MoContact> curves,
                         std::vector<double> picked);
SID_Shape* SID_add_shape(SID_Canvas* canvas, const char* name, std::vector<qxLinear::Point> corners);
/// Those that are there, in the order in which they came.
std::vector<SID_Shape*> SID_shapes(const SID_Canvas& canvas);

/// The textures of a fill are in no list. As an entry their files are found as those of others.
IR_ShaderEntry SID_entry_of(const AR_ColorMap& fill);
/// Of the current scene: the images that fill shapes, and those from which layers came. The function may change their names.
void SID_each_file_name(const std::function<void(std::string&)>& visit);

/// What is seen of a canvas: its layers, and the shapes on them.
PaintPicture SID_seen(const SID_Canvas& canvas);
