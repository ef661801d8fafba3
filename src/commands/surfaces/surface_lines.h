// The lines by which designers read surfaces, kept as curves on them that follow.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/remembered.h"
#include "shapes/reading/curvature.h"
#include "shapes/reading/reading_lines.h"

enum class SurfaceLineKind : int32_t {
    Highlights = 1,
    Curvature,
    Contour,      ///< where a plane cuts
    Horizon,      ///< where the surface turns away from the direction, or from an eye
    Parting,      ///< where it is inclined by angles to the direction in which a tool opens
    Inclined = 8  ///< borders of bands of equal inclination
};

struct SurfaceWithLines {
    Input<Dag_node*> surface;
    std::vector<Output<MO_Curve_on_Surface*>> curves;

    SurfaceWithLines() = default;
    SurfaceWithLines(Dag_node* s) : surface(s) {}
    template <class Io>
    void fields(Io& io) {
        io("surface", surface);
        io("curves", curves);
    }
    bool operator==(const SurfaceWithLines&) const = default;
};

struct SurfaceLines final : CommandOf<SurfaceLines> {
    static constexpr int kNumber = 19;

    std::vector<SurfaceWithLines> surfaces;
    /// A point, vector or plane that the lines follow, as far as it has a place and a direction.
    std::optional<Input<VO_Displayable*>> guide;

    SurfaceLineKind kind = SurfaceLineKind::Contour;
    qxLinear::Point point;  ///< on the plane or the first lamp; the eye
    qxLinear::Vector direction{0, 0, 1};
    bool isFromEye = false;  ///< for `Horizon`

    // A row of straight lamps, or both borders of the band that a single one leaves
    int32_t lamps = 1;
    qxLinear::Vector across{1, 0, 0};
    double spacing = 1;
    double width = 0;

    CurvatureKind curvature = CurvatureKind::Mean;
    double curvatureValue = 0;
    std::vector<double> angles = {0};  ///< in degrees, for `Parting`
    InclinationBands bands;
    int32_t depth = 3;  ///< one more finds lines half as small
    Remembered<ZqOwned<zq_curve>> foundBefore;

    template <class Io>
    void fields(Io& io) {
        io("surfaces", surfaces, MayGo);
        io("guide", guide, MayGo);
        io("kind", kind, Range(SurfaceLineKind::Highlights, SurfaceLineKind::Inclined));
        io("point", point);
        io("direction", direction);
        io("isFromEye", isFromEye);
        io("lamps", lamps, Range(1, 1000));
        io("across", across);
        io("spacing", spacing);
        io("width", width, AtLeast(0));
        io("curvature", curvature, Range(CurvatureKind::Mean, CurvatureKind::Most));
        io("curvatureValue", curvatureValue);
        io("angles", angles);
        io("areManyBands", bands.areMany);
        io("bandCount", bands.count, Range(0, 1000));
        io("bandHalves", bands.halves, Range(0, 1000));
        io("bandAngle", bands.angle);
        io("depth", depth, Range(0, 8));
        io("foundBefore", foundBefore, ByHand);
    }
    int validate() const override;
    int run() override;
    /// Whether this thing has what the lines could follow: a place, for an eye, or a direction.
    bool canFollow(const VO_Displayable& displayable) const;

 private:
    struct Sides {
        bool isFlipped;   ///< the other side is shown
        bool isMirrored;  ///< in the world
    };
    void follow(const VO_Displayable& displayable);
    /// Of all that says which lines they are.
    uint64_t wanted() const;
    ZqOwned<zq_curve> linesOn(const zq_surface& surface, Sides sides) const;
};
extern template class CommandOf<SurfaceLines>;
void readFormerList(ioReadContext& io, SurfaceLines& lines);
