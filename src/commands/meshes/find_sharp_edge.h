// The sharp edge behind a round one of a mesh. It follows the mesh, and what says where it runs: a curve near it, or points on it.
#pragma once
#include "commands/command.h"
#include "commands/tolerances.h"
#include "shapes/curves/value_law.h"
#include "shapes/flanks/sharp_edge.h"

struct FindSharpEdge final : CommandOf<FindSharpEdge>, SharpEdgeOptions {
    static constexpr int kNumber = 52;

    explicit FindSharpEdge(double bandRadius = 1) { radius.add(0, bandRadius); }

    static constexpr int kTooFar = 2;  ///< a status: the edge is there, and needs more spans

    Input<Dag_node*> mesh;
    std::optional<Input<Dag_node*>> guide;
    std::vector<Input<VO_Displayable*>>
        points;                           ///< on the mesh, along the edge; they count where there is no guide
    MO_ValueLaw radius;                   ///< of the cylinder that the round band lies in
    std::vector<Input<MoContact>> rails;  ///< along which the law's parameters count; else along the guide

    Output<Dag_node*> edge, along, through;  ///< "theoretical"; "featureApprox", "featureHelperLQ" are hidden
    Output<Dag_node*> flanksGroup;
    std::vector<Output<Dag_node*>> flanks;
    std::vector<OwnShape<zq_spline>> tangents;  ///< where the cylinder meets the mesh

    bool findsEdge = true;
    bool joinsPointsOnly = false;  ///< nothing but "featureHelperLQ" is made, and the rest stays
    bool showsFlanks = false;
    bool keepsTangents = false;
    bool keepsAlong = false;  ///< when the command goes, "featureApprox" stays, and is seen
    bool isSmooth = true;     ///< the edge; else it runs straight from section to section
    int32_t degree = 5;
    int32_t spans = 1;
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("mesh", mesh);
        io("guide", guide);
        io("points", points);
        io("radius", radius);
        io("rails", rails);
        io("edge", edge);
        io("along", along);
        io("through", through);
        io("flanksGroup", flanksGroup);
        io("flanks", flanks);
        io("tangents", tangents);
        io("findsEdge", findsEdge);
        io("joinsPointsOnly", joinsPointsOnly);
        io("showsFlanks", showsFlanks);
        io("keepsTangents", keepsTangents);
        io("keepsAlong", keepsAlong);
        io("isSmooth", isSmooth);
        io("degree", degree, Range(1, 9));
        io("spans", spans, Range(1, 1000));
        io("flankLength", flankLength, AtLeast(1e-3));
        io("smoothFlanks", smoothFlanks);
        io("flankDegree", flankDegree, Range(1, 9));
        io("flankSpans", flankSpans, Range(1, 100));
        io("tolerances", tolerances, Since(2));
    }
    int run() override;
    /// Two points are enough.
    bool onDisplayableDeleted(VO_Displayable* displayable) override;
    /// Nobody would find what is hidden.
    void onLeaving() override;

 private:
    void showOrRemove(Output<Dag_node*>& output, ZqOwned<zq_spline> curve, const char* name, bool isHidden);
};
extern template class CommandOf<FindSharpEdge>;
