// A curve between two others, or between places on surfaces, that runs on into both.
#pragma once
#include <array>
#include <vector>

#include "commands/hand.h"
#include "commands/turned_grounds.h"

/// How the blend leaves one of its ends.
struct BlendEndSettings {
    enum class Way : int32_t {
        Along = 0,    ///< as the curve there goes on
        Across = 1,   ///< at right angles to it, over its surface
        Free = 2,     ///< in the direction that suits it
        AtAngle = 4,  ///< over the surface, too
    };
    Way way = Way::Along;
    int32_t continuity = 2;  ///< 0 its place alone, 1 tangent, 2 curvature, 3 its change
    double place = 0;        ///< a share of the curve's parameters
    double angle = 45;       ///< in degrees, from the curve
    bool isTurned =
        false;  ///< it leaves to the other side: back over a surface, or along a curve, that ends there
    double reach = 0;  ///< how much farther than usual it runs on: 1 is twice as far

    bool operator==(const BlendEndSettings&) const = default;
    bool needsSurface() const { return way == Way::Across || way == Way::AtAngle; }
};
template <class Io>
void fields(Io& io, BlendEndSettings& end) {
    io("way", end.way, Range(BlendEndSettings::Way::Along, BlendEndSettings::Way::AtAngle));
    io("continuity", end.continuity, Range(0, 3));
    io("place", end.place, Range(0., 1.));
    io("angle", end.angle);
    io("isTurned", end.isTurned);
    io("reach", end.reach, Range(-0.99, 100.));
}

struct CurveBlend final : OnSeveralGrounds<CommandOf<CurveBlend>> {
    static constexpr int kNumber = 80;
    /// The curve is there when its degree has no room for an order that was asked for.
    enum Status : int { NoCurve = 1, NotSmooth = 2 };

    Input<MoContact> first, second;
    std::vector<BlendEndSettings> ends = std::vector<BlendEndSettings>(2);
    int32_t degree = 7;  ///< 3 has no room for changes of curvature
    Output<Dag_node*> curve;
    std::vector<Hand> hands = {Hand::AsDrawn, Hand::AsDrawn};  ///< at each end

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("ends", ends);
        io("degree", degree, Range(3, 7));
        io("curve", curve);
        io("hands", hands, Since(2));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(3));
    }
    int run() override;
    void read(ioReadContext& io) override;
    /// An end on a curve in space can't leave over a surface.
    bool copySettings(const BaseCommand& from) override;
};
extern template class CommandOf<CurveBlend>;
