// A curve, a blend curve or a surface that stays symmetric: whichever half its user edits, the other one follows.
#pragma once
#include "commands/command.h"
#include "shapes/joints/self_mirror.h"

struct ObjectSymmetric final : CommandOf<ObjectSymmetric> {
    static constexpr int kNumber = 61;
    static constexpr int kNotSymmetric = -2;

    Input<DagNodeInstance> node;
    // In the node's own space, so that it goes where the node goes
    qxLinear::Point origin;
    qxLinear::Vector normal;
    bool upperLeads = false;  ///< the half with higher numbers, unless the user edits the other one alone
    SelfMirror how;           ///< of the shape as it was found last
    OwnShape<zq_surface> original;        ///< before the first run; curves as sheets
    OwnShape<zq_surface> mirrored;        ///< as the last run left it
    std::vector<qxLinear::Point> points;  ///< of a blend curve, as the last run left them
    std::vector<qxLinear::Point> originalPoints;

    template <class Io>
    void fields(Io& io) {
        io("node", node);
        io("origin", origin, NotCopied);
        io("normal", normal, NotCopied);
        io("upperLeads", upperLeads);
        io("how", how, NotCopied);
        io("original", original, NotCopied);
        io("mirrored", mirrored, NotCopied);
        io("points", points, NotCopied);
        io("originalPoints", originalPoints, NotCopied);
    }
    /// About the plane of its layer, as that lies now.
    void setNode(const DagNodeInstance& instance);
    /// The other half leads, from the shape as it was before. Undoable.
    void flip();
    /// The layer's plane may have been moved since.
    bool liesInPlaneOfLayer() const;

    int validate() const override;
    void declare() override;
    int run() override;
    int undo() override;
    bool onNewParameters(Dag_node* changed, const NewParameters& parameters) override;

 private:
    qxLinear::Plane plane(bool inWorld) const;
    ZqOwned<zq_surface> shapeNow() const;
    void setShape(const zq_surface& shape);
    int runOnBlend();
};
extern template class CommandOf<ObjectSymmetric>;
