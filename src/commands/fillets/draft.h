// Walls at a draft angle, along chains or up to other surfaces, on one side or both.
#pragma once
#include <vector>

#include "commands/fillets/chain_results.h"
#include "commands/fillets/flange_direction.h"
#include "commands/fillets/settings.h"
#include "commands/hand.h"
#include "commands/turned_grounds.h"
#include "shapes/curves/value_law.h"

struct Draft final : AlongCurves<WithHand<OnSeveralGrounds<DirectedCommand<Draft>>>> {
    static constexpr int kNumber = 46;
    enum Status : int {
        IsIncomplete = 1,
        HasTooManySpans = 8,
        HasOpenCorner = 12,  ///< its walls pass each other there
        HasNoWall = 24
    };

    std::vector<Input<MoContact>> curves;
    std::vector<Input<Dag_node*>> targets;
    std::vector<Output<Dag_node*>> walls;
    Output<Dag_node*> group;
    MO_ValueLaw angle, height;     ///< angles in degrees
    bool standsOnSurface = false;  ///< the angle is that to the surfaces' normals, else to the pull direction
    bool isFlipped = false, reachesTargets = false;
    FlangeDirection pull;
    bool isRadial = false;  ///< lines stand across the curve as seen along the pull direction
    bool measuresUpright =
        false;           ///< the height is that along the pull direction or the normals, not the wall's own
    bool isLed = false;  ///< on surfaces, the walls' lines lie in planes of this direction and the normals
    FlangeDirection lead;
    bool standsOnTargets = false;  ///< the angle is that to the way from the curve to the targets
    bool isDoubleSided = false;    ///< the walls go on beyond the curve, as far as on its other side
    bool isOneSurface = false;     ///< both sides together
    bool hasCrown = false;         ///< the walls bulge
    double crownShare = 0, crownHeight = 0, crownShape = 1, crownBias = 0;  ///< see SectionCrown
    bool hasRange = false;  ///< of each stretch only a part has a wall
    double from = 0, to = 1;
    SheetControl control;
    bool meetsInCorners = true;  ///< else each wall ends square to its own side
    Tolerances tolerances;
    int32_t lastCount = 0;  ///< of the curves: earlier versions went by it

    template <class Io>
    void fields(Io& io) {
        io("curves", curves, MayGo);
        io("targets", targets);
        io("picked", picked);
        io("walls", walls);
        io("group", group);
        io("angle", angle);
        io("height", height);
        io("standsOnSurface", standsOnSurface);
        io("isFlipped", isFlipped);
        io("reachesTargets", reachesTargets);
        io("pull", pull);
        io("isRadial", isRadial);
        io("measuresUpright", measuresUpright);
        io("isLed", isLed);
        io("lead", lead);
        io("standsOnTargets", standsOnTargets);
        io("isDoubleSided", isDoubleSided);
        io("isOneSurface", isOneSurface);
        io("hasCrown", hasCrown);
        io("crownShare", crownShare, Range(-1., 1.));
        io("crownHeight", crownHeight, Range(-10., 10.));
        io("crownShape", crownShape, Range(0., 1.5));
        io("crownBias", crownBias, Range(-1., 1.));
        io("hasRange", hasRange);
        io("from", from, Range(0., 1.));
        io("to", to, Range(0., 1.));
        io("control", control);
        io("meetsInCorners", meetsInCorners, Since(2));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(3));
        io("tolerances", tolerances, NotCopied, Since(3));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(4));
        io("lastCount", lastCount, NotCopied, Since(5));
        io("along", along, NotCopied, Since(6));
    }
    int validate() const override;
    int run() override;

 private:
    qxLinear::Vector outerSide() const;
    struct Made;
    /// Along one chain, on one side and then on the other.
    bool build(const std::vector<Input<MoContact>>& chain, const qxLinear::Vector& outer,
               const FaceSide* target, Made (&made)[2]);
};
extern template class CommandOf<Draft>;
