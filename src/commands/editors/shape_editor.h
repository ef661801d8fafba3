// A curve or surface that is changed in place: it goes through points, and follows what leads them.
#pragma once
#include <memory>
#include <vector>

#include "commands/command.h"
#include "commands/moved_results.h"
#include "shapes/rebuild/shape_pull.h"

enum class ShapeEditWay : int32_t {
    Pull,     ///< only what is near the points follows
    Stretch,  ///< all of a curve does, smoothly
    Turn,     ///< a curve keeps its form: two points turn and scale it, one moves it
    Move      ///< it keeps its form and goes the longer way that one of two points is told to
};

/// A place of the shape, and where it has to be. All of it is in the shape's own space; on a surface, in its parameters.
struct EditPoint {
    PullPlace place;
    qxLinear::Point position;
    qxLinear::Vector direction;  ///< a curve's derivative, or a surface's normal, where there are tangents
    double strength = 1;         ///< how long a surface's tangents get, for as long as they were
    /// What leads them: points to where they are, vectors and planes to their directions. Without it they stay where they were led.
    std::optional<Input<VO_Displayable*>> positionGuide, directionGuide;
    bool operator==(const EditPoint&) const = default;

    template <class Io>
    void fields(Io& io) {
        io("u", place.u);
        io("v", place.v);
        io("hasTangents", place.hasTangents);
        io("reachU", place.reachU, AtLeast(0));
        io("reachV", place.reachV, AtLeast(0));
        io("position", position);
        io("direction", direction);
        io("positionGuide", positionGuide, MayGo);
        io("directionGuide", directionGuide, MayGo);
        io("strength", strength);
    }
};

struct ShapeEditor final : CommandOf<ShapeEditor>, ChangesResults {
    static constexpr int kNumber = 41;
    /// A status: it only meets its points by going several times as far elsewhere as they are pulled. It is shown all the same.
    static constexpr int kSwings = 2;

    // One of them
    std::optional<Input<Dag_node*>> node;
    std::optional<Input<MO_Curve_on_Surface*>> onSurface;
    std::vector<EditPoint> points;
    ShapeEditWay way = ShapeEditWay::Pull;
    bool followsChords =
        false;  ///< for `Stretch`: between the first two points, the others spread as their targets lie
    bool keepsScale = false;  ///< for `Turn`
    // Rows of a surface that stay along its edges
    int32_t heldAtStartV = 0, heldAtEndU = 0, heldAtEndV = 0, heldAtStartU = 0;

    Changed<Reshaped<zq_spline>> curves;
    Changed<Reshaped<zq_surface>> surfaces;
    Changed<Reshaped<zq_spline, MO_Curve_on_Surface*>> curvesOnSurfaces;

    /// The solution for whatever the targets are.
    struct Solved;
    std::shared_ptr<Solved> solved;

    template <class Io>
    void fields(Io& io) {
        io("node", node);
        io("onSurface", onSurface);
        io("points", points, NotCopied);
        io("way", way, Range(ShapeEditWay::Pull, ShapeEditWay::Move));
        io("followsChords", followsChords);
        io("keepsScale", keepsScale);
        io("heldAtStartV", heldAtStartV, Range(0, 3));
        io("heldAtEndU", heldAtEndU, Range(0, 3));
        io("heldAtEndV", heldAtEndV, Range(0, 3));
        io("heldAtStartU", heldAtStartU, Range(0, 3));
        io("curves", curves);
        io("surfaces", surfaces);
        io("curvesOnSurfaces", curvesOnSurfaces);
        io("solved", solved, ByHand);
    }

    /// A place that stays where it is for now; its targets are as the shape is there. For before it is installed, or an edit.
    EditPoint& addPoint(double u, double v = 0, bool hasTangents = false);

    int validate() const override;
    int run() override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool onNewParameters(Dag_node* changed, const NewParameters& parameters) override;
    bool beginAgain(const Dag_node* result) override;

 private:
    const zq_spline* curve() const;
    const zq_surface* surface() const;
    void followGuides();
    void spreadByChords();
    bool moveAll(zq_spline& curve);
    template <class Edited>
    int editCurve(Edited& edited);
    int editSurface();
    ShapePull* solve(OwnShape<zq_spline> fromCurve, OwnShape<zq_surface> fromSurface);
};
extern template class CommandOf<ShapeEditor>;
void readFormerList(ioReadContext& io, ShapeEditor& editor);
void readSecondList(ioReadContext& io, ShapeEditor& editor);
