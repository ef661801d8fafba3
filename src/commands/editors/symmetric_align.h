// What meets its own mirror image without an edge: the end of a curve, an edge of a surface, or a border of a cage lies on the symmetry
// plane of its layer, and the legs beside it stand upright there. Mirrored, such a joint is continuous in curvature as well.
#pragma once
#include <optional>
#include <vector>

#include "commands/command.h"
#include "commands/subdiv/cage_command.h"

/// The control points that it moves, as the last run left them in the world: on the plane and beside it, in turn. They stay so, as the shape is
/// its user's.
struct MovedPairs {
    DagNodeInstance whose;
    std::vector<int32_t> vertices;  ///< of a cage
    std::vector<qxLinear::Point> was;

    void restore() {}
    bool isChanged() const { return !was.empty(); }
    void follow(const NewParameters&) { was.clear(); }
    bool operator==(const MovedPairs&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("vertices", vertices);
        io("was", was);
    }
};

struct SymmetricAlign final : CommandOf<SymmetricAlign>, CagePartsUser {
    static constexpr int kNumber = 34;

    std::optional<Input<DagNodeInstance>> node;   ///< a curve or a surface
    int32_t boundary = 0;                         ///< as in `AlignSide`
    std::optional<Input<qxDMD::CageParts>> cage;  ///< or edges of a body's border

    bool movesOntoPlane = true;  ///< else the boundary keeps its distance from the plane
    bool boundaryLeads =
        true;  ///< in the next run the vertices beside it follow, whichever the user has moved

    Changed<MovedPairs> changed;
    double moved = 0;  ///< the farthest that it has moved one

    template <class Io>
    void fields(Io& io) {
        io("node", node);
        io("boundary", boundary, Range(0, 3), NotCopied);
        io("cage", cage);
        io("movesOntoPlane", movesOntoPlane);
        io("boundaryLeads", boundaryLeads, NotCopied);
        io("changed", changed);
        io("moved", moved, NotCopied);
    }
    int validate() const override;
    int run() override;
    qxDMD::CageParts& cageParts() override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;

    /// There is one for each boundary: the command that is there, or a new one.
    static MO_Command* of(const DagNodeInstance& node, int boundary);

 private:
    bool alignPairs(std::vector<qxLinear::Point>& places, MovedPairs& its);
    int runOnShape();
    int runOnCage();
};
extern template class CommandOf<SymmetricAlign>;
void readFormerList(ioReadContext& io, SymmetricAlign& align);
