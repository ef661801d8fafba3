// Vertices of a cage that lie on other geometry, and follow it.
#pragma once
#include "commands/command.h"
#include "commands/group_moves.h"
#include "commands/subdiv/cage_command.h"

/// On a curve, piece by piece: each at its closest place, or all of them spread along it, in the order in which edges join them or else as
/// they were picked. A ring of vertices goes all around a closed one.
struct AlignCageToCurve final : CommandOf<AlignCageToCurve>, CagePartsUser {
    static constexpr int kNumber = 89;
    enum class Mode : int32_t { Closest, Spread };
    enum class Spacing : int32_t { Parameter, Length };

    Input<qxDMD::CageParts> parts;
    std::vector<Input<MoContact>> curve;
    Mode mode = Mode::Closest;
    Spacing spacing = Spacing::Parameter;
    double from = 0, to = 1;  ///< the stretch that counts, as shares of the curve's parameters
    bool movesLimit = false;  ///< the limit surface reaches the curve, not the vertices
    CageMoves moves;

    template <class Io>
    void fields(Io& io) {
        io("parts", parts);
        io("curve", curve);
        io("mode", mode, Range(Mode::Closest, Mode::Spread));
        io("spacing", spacing, Range(Spacing::Parameter, Spacing::Length));
        io("from", from, Range(0., 1.));
        io("to", to, Range(0., 1.));
        io("movesLimit", movesLimit);
        io("moves", moves, NotCopied);
    }
    int validate() const override;
    int run() override;
    int undo() override { return moves.restore(parts), CommandOf::undo(); }
    qxDMD::CageParts& cageParts() override { return parts.value; }
    void onCageMoved(const Dag_node*, const qxLinear::AffineMatrix& matrix) override {
        moves.move(parts.value, matrix);
    }
    void onVerticesTaken(const VertexMove& move) override { moves.move(parts.value, move); }

 private:
    std::vector<qxLinear::Point> spread(const zq_spline& spline, const std::vector<qxLinear::Point>& starts,
                                        bool isWholeRing);
};
extern template class CommandOf<AlignCageToCurve>;

/// On a surface: at the closest place, or along an axis of the world, which goes along where both are moved as one.
struct AlignCageToSurface final : LedByGroups<CommandOf<AlignCageToSurface>>, CagePartsUser {
    static constexpr int kNumber = 90;
    static constexpr int kMisses = 2;  ///< a status: vertices stay that find no surface along the axis
    enum class Direction : int32_t { Closest, X, Y, Z };

    Input<qxDMD::CageParts> parts;
    Input<DagNodeInstance> surface;
    Direction direction = Direction::Closest;
    NamedAxes axes;
    bool usesLimit = false;  ///< vertices go where their limit points would
    CageMoves moves;

    template <class Io>
    void fields(Io& io) {
        io("parts", parts);
        io("surface", surface);
        io("direction", direction, Range(Direction::Closest, Direction::Z));
        io("usesLimit", usesLimit);
        io("moves", moves, NotCopied);
        io("axes", axes, NotCopied, Since(2));
        io("groupMoves", groupMoves, NotCopied, Since(2));
    }
    int run() override;
    int undo() override { return moves.restore(parts), CommandOf::undo(); }
    qxDMD::CageParts& cageParts() override { return parts.value; }
    void onCageMoved(const Dag_node*, const qxLinear::AffineMatrix& matrix) override {
        moves.move(parts.value, matrix);
    }
    void onVerticesTaken(const VertexMove& move) override { moves.move(parts.value, move); }
};
extern template class CommandOf<AlignCageToSurface>;
