// A surface swept by one or more profiles along one rail or two, which follows them. Its edges can meet what these curves lie on.
#pragma once
#include <optional>
#include <vector>

#include "commands/command.h"
#include "commands/group_moves.h"
#include "commands/tolerances.h"
#include "commands/turned_grounds.h"
#include "shapes/sweeps/sweep.h"

/// How one of its curves is used.
struct SweptCurve {
    enum Shape : int32_t {
        AsNeeded,  ///< profiles get other knots where they have to go together; rails stay as they are
        Rebuilt,   ///< with few spans and no weights
        Kept,
    };
    Shape shape = AsNeeded;
    double from = 0, to = 1;  ///< shares of its parameters; it runs backwards where `from` is the larger one
    /// With what the surface runs on into the one that the curve lies on, at an edge along it.
    JointOrder order = JointOrder::Position;
    /// So many rows beside the edge take their direction from the curves at its ends: 1, or 2 for how these go on.
    int32_t facingRows = 0;
    /// Where users picked it, as a share of its parameters: the arc of a closed curve, and what comes to a lone rail. Below 0: nowhere.
    double picked = -1;
    /// In place of running on into what the curve lies on, the surface leaves it at an angle: as it comes there by itself at both ends, or as
    /// users say. Smooth is 0, and what is above goes to the side of the normals. The angle runs evenly from the curve's start to its end.
    enum Angles : int32_t { Smooth, Measured, Given };
    Angles angles = Smooth;
    double startAngle = 0, endAngle = 0;  ///< degrees
    bool isHeldByMiddle = false;  ///< a profile on a lone rail: a ring that was drawn beside it goes round it

    bool operator==(const SweptCurve&) const = default;
};
template <class Io>
void fields(Io& io, SweptCurve& use) {
    io("from", use.from, Range(0., 1.));
    io("to", use.to, Range(0., 1.));
    io("shape", use.shape, Range(SweptCurve::AsNeeded, SweptCurve::Kept));
    io("order", use.order, Range(JointOrder::Position, JointOrder::Change));
    io("picked", use.picked, NotCopied, Since(2));
    io("facingRows", use.facingRows, Range(0, 2), Since(2));
    io("isHeldByMiddle", use.isHeldByMiddle, Since(3));
    io("angles", use.angles, Range(SweptCurve::Smooth, SweptCurve::Given), Since(3));
    io("startAngle", use.startAngle, Range(-180., 180.), Since(3));
    io("endAngle", use.endAngle, Range(-180., 180.), Since(3));
}

struct Rail final : OnSeveralGrounds<LedByGroups<CommandOf<Rail>>>, SweepOptions {
    static constexpr int kNumber = 38;

    std::vector<Input<MoContact>> profiles, rails;
    std::optional<Input<MoContact>> spine;
    std::vector<SweptCurve> profileUses, railUses;  ///< in the same order; those that are missing are plain
    bool isCut = false;                             ///< curves count from place to place, not as a whole
    Tolerances tolerances;
    Output<Dag_node*> surface;

    /// As the last run left each edge: how it meets what its curve lies on. Of a curve in space, how far the edge was bent away
    /// from that. Profiles first, then rails.
    struct Left {
        double gap = 0, angle = 0, curvature = 0;
        bool isReached = true;
        bool operator==(const Left&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("gap", gap);
            io("angle", angle);
            io("curvature", curvature);
            io("reached", isReached);
        }
    };
    std::vector<Left> left;
    int32_t message = 0;  ///< of the last run: its number, see MO_construction_text

    template <class Io>
    void fields(Io& io) {
        io("profiles", profiles);
        io("rails", rails);
        io("spine", spine);
        io("profileUses", profileUses);
        io("railUses", railUses);
        io("cut", isCut);
        io("mode", mode, Range(SweepMode::Parameters, SweepMode::Parallel));
        io("fit", fit, Range(SweepFit::Scaled, SweepFit::TurnedAndCut));
        io("direction", direction);
        io("twist", twist);
        io("scale", scale, AtLeast(0));
        io("middle", middle, Range(0., 1.));
        io("maxSpans", maxSpans, Range(0, 10000));
        io("explicit", isExplicit);
        io("railDegree", railDegree, Range(1, 9));
        io("railSpans", railSpans, Range(1, 10000));
        io("profileDegree", profileDegree, Range(1, 9));
        io("profileSpans", profileSpans, Range(1, 10000));
        io("tolerance", tolerances.gap, FitTolerance);
        io("surface", surface);
        io("left", left, NotCopied);
        io("message", message, NotCopied);
        io("tolerances", tolerances, Since(2));
        io("twistHasSpans", twistHasSpans, Since(3));
        io("groupMoves", groupMoves, NotCopied, Since(4));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(5));
    }

    int validate() const override;
    bool isSameAnywhere() const override { return mode != SweepMode::Direction; }
    bool goAlong(const qxLinear::AffineMatrix&) override { return followGroups(), true; }
    int run() override;
    /// Only from one with as many rails, as many profiles (more than two count alike), and a spine where this one has one.
    bool copySettings(const BaseCommand& from) override;

 private:
    void followGroups();
    void takeFacingRows(zq_surface& made) const;
    void meetNeighbours(zq_surface& made);
    Joint leaning(Joint joint, const MoContact& contact, const SweptCurve& use, const zq_surface& made,
                  SurfaceEdge edge) const;
};
extern template class CommandOf<Rail>;
