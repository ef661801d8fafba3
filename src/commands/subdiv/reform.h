// What a tool reshapes a body with: guides, and curves that it draws itself or that follow others. The command keeps them together with
// the body; the reshaping is the tool's.
#pragma once
#include "commands/command.h"

struct Reform final : CommandOf<Reform> {
    static constexpr int kNumber = 99;

    struct ToolPoint {
        qxLinear::Point position{0., 0., 0.};
        bool isFree = false;  ///< a followed curve doesn't lie on anything there
        bool operator==(const ToolPoint&) const = default;
    };
    struct ToolCurve {
        int32_t setting = 0;
        OwnShape<zq_spline> shape;
        std::vector<ToolPoint> points;
        bool operator==(const ToolCurve&) const = default;
    };

    Input<Dag_node*> source;
    Output<Dag_node*> result;
    std::vector<Input<Dag_node*>> guides;
    std::vector<int32_t> guideSettings;  ///< one for each guide
    std::vector<Input<Dag_node*>> followed;
    std::vector<ToolCurve>
        toolCurves;  ///< first those that follow a curve, in the same order, then free ones
    bool firstFlag = false, secondFlag = true;
    int32_t firstMode = 1, secondMode = 1;
    std::array<uint32_t, 3> values{~0U, ~0U, ~0U};  ///< ~0 where none is given

    template <class Io>
    void fields(Io& io) {
        io("source", source);
        io("result", result);
        io("guides", guides);
        io("guideSettings", guideSettings, NotCopied);
        io("followed", followed);
        io("toolCurves", toolCurves, NotCopied);
        io("firstFlag", firstFlag);
        io("secondFlag", secondFlag);
        io("firstMode", firstMode);
        io("secondMode", secondMode);
        io("values", values);
    }
    int validate() const override;
    int run() override { return 0; }
    bool onDagDeleted(Dag_node* node) override;

    /// Curves as they are now: those that are followed, and the calm ones through free points.
    void updateToolCurves();
    /// A free one with two points or more comes into the scene as a blend curve, beside the body, and is followed from then on. Null
    /// for others.
    Dag_node* showToolCurve(size_t number, const char* name);

 private:
    bool drop(const Dag_node* node);
};
extern template class CommandOf<Reform>;
template <class Io>
void fields(Io& io, Reform::ToolPoint& point) {
    io("position", point.position);
    io("isFree", point.isFree);
}
template <class Io>
void fields(Io& io, Reform::ToolCurve& curve) {
    io("setting", curve.setting);
    io("shape", curve.shape);
    io("points", curve.points);
}
