// The corner between two curves in space: an arc, a curve like one, or a free one. The curves can end there.
#pragma once
#include <array>

#include "commands/command.h"
#include "commands/construction/shortened_curve.h"

struct Fillet final : CommandOf<Fillet> {
    static constexpr int kNumber = 1;
    enum class Kind : int32_t { Freeform = 1, Arc = 3, Knee = 5 };
    enum Status : int { HasNoCurve = -5, IsOutside = -6, HasNoFillet = -1 };

    Input<MoContact> first, second;
    Kind kind = Kind::Arc;
    /// Where the fillet leaves the curves, for a free one; else places near the corner, where the search starts.
    std::array<double, 2> places = {0, 0};
    double radius = 1;
    double knee = 1;  ///< the radius in the middle of that kind
    double depth = 0.5,
           bias = 0;         ///< of a free fillet: how far it reaches into the corner, and towards which side
    bool meetsRays = false;  ///< the corner is where the tangents come nearest to each other
    bool isBlended = false;  ///< a free one leaves the curves where an arc would touch them
    bool trims = false;
    bool isRational = true;   ///< an arc may have weights
    qxLinear::Vector normal;  ///< of its plane, where the curves lie in none
    double tolerance = 0.01;

    Output<Dag_node*> curve;
    Changed<ShortenedCurve> shortened;

    Fillet();
    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("kind", kind, Range(Kind::Freeform, Kind::Knee));
        io("places", places, NotCopied);
        io("radius", radius);
        io("knee", knee);
        io("depth", depth, Range(0.01, 1.));  // a straight line leaves the curves at a corner
        io("bias", bias, Range(-1., 1.));
        io("meetsRays", meetsRays);
        io("isBlended", isBlended);
        io("trims", trims);
        io("isRational", isRational);
        io("normal", normal);
        io("tolerance", tolerance, FitTolerance);
        io("curve", curve);
        io("shortened", shortened);
    }
    int validate() const override;
    int run() override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
};
extern template class CommandOf<Fillet>;
void readFormerList(ioReadContext& io, Fillet& fillet);

/// The fillet of that kind which made the node.
MO_Command* MO_fillet_find_by_result(const Dag_node* node, Fillet::Kind kind);
/// Of an arc that a fillet made. Nothing for other nodes; false, with all as it was, where the corner has no room for it.
std::optional<bool> MO_arc_set_history_radius(const Dag_node* node, double radius);
