// What a tool reshapes a body with: guides, and curves that it draws itself or that follow others. The command keeps them together with
// the body; the reshaping is the tool's.
#pragma once
#include "commands/command.h"
#include "commands/common_move.h"
#include "commands/former_arrangements.h"

struct Reform final : CommandOf<Reform> {
    static constexpr int kNumber = 99;

    struct ToolPoint {
        qxLinear::Point position{0., 0., 0.};
        bool isFree = false;  ///< a followed curve doesn't lie on anything there
        bool operator==(const ToolPoint&) const = default;
    };
    struct ToolCurve {
        std::optional<Input<Dag_node*>> followed;  ///< a curve that it is the same as
        int32_t setting = 0;
        OwnShape<zq_spline> shape;
        std::vector<ToolPoint> points;
        bool operator==(const ToolCurve&) const = default;
    };
    struct Guide {
        Input<Dag_node*> node;
        int32_t setting = 0;
        bool operator==(const Guide&) const = default;
    };

    Input<Dag_node*> source;
    Output<Dag_node*> result;
    std::vector<Guide> guides;
    std::vector<ToolCurve> toolCurves;
    bool firstFlag = false, secondFlag = true;
    int32_t firstMode = 1, secondMode = 1;
    std::array<uint32_t, 3> values{~0U, ~0U, ~0U};  ///< ~0 where none is given
    std::vector<ThingPlace> places;                 ///< of all that it reads, in the last run
    FormerArrangements<ThingPlace> formerPlaces;

    template <class Io>
    void fields(Io& io) {
        io("source", source);
        io("result", result);
        io("guides", guides, MayGo);
        io("toolCurves", toolCurves, MayGo);
        io("firstFlag", firstFlag);
        io("secondFlag", secondFlag);
        io("firstMode", firstMode);
        io("secondMode", secondMode);
        io("values", values);
        io("places", places, NotCopied, Since(2));
        io("formerPlaces", formerPlaces, NotCopied, Since(2));
    }
    /// Free curves stand in the world, and go along where all that it reads is moved as one.
    int run() override;

    /// Curves as they are now: those that are followed, and the calm ones through free points.
    void updateToolCurves();
    /// A free one with two points or more comes into the scene as a blend curve, beside the body, and is followed from then on. Null
    /// for others.
    Dag_node* showToolCurve(size_t number, const char* name);
};
extern template class CommandOf<Reform>;
void readFormerList(ioReadContext& io, Reform& reform);
template <class Io>
void fields(Io& io, Reform::ToolPoint& point) {
    io("position", point.position);
    io("isFree", point.isFree);
}
template <class Io>
void fields(Io& io, Reform::Guide& guide) {
    io("node", guide.node);
    io("setting", guide.setting);
}
template <class Io>
void fields(Io& io, Reform::ToolCurve& curve) {
    io("followed", curve.followed);
    io("setting", curve.setting);
    io("shape", curve.shape);
    io("points", curve.points);
}
