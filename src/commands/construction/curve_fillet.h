// A curve that rounds the corner between two others, which can end where it begins.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "commands/command.h"
#include "commands/construction/shortened_curve.h"

struct CurveFillet final : CommandOf<CurveFillet> {
    static constexpr int kNumber = 72;
    enum class Kind : int32_t { Arc, Freeform };
    enum class Trim : int32_t {
        None,
        Copies,
        InPlace
    };  ///< what becomes of the parts that lead into the corner
    enum Status : int { NoCurves = 1, NoFillet = 2 };

    Input<MoContact> first, second;
    std::optional<Input<VO_Displayable*>> picked;  ///< a vector that leads the direction
    qxLinear::Vector direction;                    ///< upright on the fillet's plane; 0: as the curves lie
    Kind kind = Kind::Arc;
    std::array<double, 2> radii = {1, 1};
    double knee = 0;  ///< of a freeform fillet: its radius in the middle; 0 as small as the corner allows
    /// Where on each curve the fillet is looked for, as shares of its parameters. Below 0: at the corner next to the other curve.
    std::array<double, 2> places = {-1, -1};
    Trim trim = Trim::None;

    Output<Dag_node*> fillet;
    std::vector<Output<Dag_node*>> copies;  ///< what stays of each curve in space, or none
    Changed<ShortenedCurve> shortened;

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("picked", picked, MayGo);  // the direction stays as it was
        io("direction", direction);
        io("kind", kind, Range(Kind::Arc, Kind::Freeform));
        io("radii", radii);
        io("knee", knee, AtLeast(0));
        io("places", places, NotCopied);
        io("trim", trim, Range(Trim::None, Trim::InPlace));
        io("fillet", fillet);
        io("copies", copies);
        io("shortened", shortened);
    }
    int run() override;
};
extern template class CommandOf<CurveFillet>;
void readFormerList(ioReadContext& io, CurveFillet& fillet);
