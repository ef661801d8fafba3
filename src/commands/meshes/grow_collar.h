// A surface that grows out of a mesh, beside its border or a curve on it, and follows both.
#pragma once
#include "commands/command.h"
#include "commands/meshes/mesh_input.h"
#include "commands/tolerances.h"
#include "shapes/flanks/collar.h"

struct GrowCollar final : CommandOf<GrowCollar>, CollarOptions {
    static constexpr int kNumber = 62;

    MeshInput mesh;
    std::optional<Input<Dag_node*>> curve;  ///< or a group of them; without it the collar leaves the border
    int32_t index = 0;                      ///< which border or curve, where there are no points
    /// On the line: the collar stands between the first two.
    std::vector<Input<qx::Reference<qxDMD::Point>>> ends;
    bool takesWholeLine = false;  ///< in spite of them
    /// A border between two points: the other way round. A curve: to its other side.
    bool isFlipped = false;
    bool decidesSide = true;  ///< the next run takes the shorter way
    Output<Dag_node*> collar;
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("mesh", mesh);
        io("curve", curve);
        io("index", index, NotCopied);
        io("ends", ends);
        io("takesWholeLine", takesWholeLine);
        io("isFlipped", isFlipped, SideOf(curve));
        io("decidesSide", decidesSide);
        io("collar", collar);
        io("degree", degree, Range(1, 9));
        io("spans", spans, Range(1, 1000));
        io("length", length, AtLeast(1e-6));
        io("tolerances", tolerances, Since(2));
    }
    int validate() const override;
    int run() override;
    /// Of a group the list of fields knows nothing.
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
};
extern template class CommandOf<GrowCollar>;

void readFormerList(ioReadContext& io, GrowCollar& command);
