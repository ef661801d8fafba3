// Surfaces that hang together, laid out for their offsets: which stretches of their edges run beside which others.
#pragma once
#include <cmath>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/faces/edges_together.h"
#include "shapes/offsets/offset_shell.h"
#include "shapes/offsets/shell_edges.h"
#include "shapes/offsets/spent_rounds.h"

/// One way round a face.
struct ShellLoop {
    int piece;
    std::vector<EdgeStretch> stretches;

    bool hasSharp() const;
    bool comesApart() const;  ///< from a neighbour that all but turns back
    /// Where a stretch leads round a tip whose offset lies beyond, between sheets that pass it on both sides. Null elsewhere.
    const OffsetPole* tipPassed(size_t stretch, const OffsetEdges& edges) const;
};

/// Where a stretch begins and ends on an offset, in its shares. Where the next one doesn't follow, a line leads there.
struct EdgeReach {
    double from = 0, to = 1;
    bool isLost = false;  ///< it has no room between its neighbours, which meet instead
    double parted = 0;    ///< of a free one: as far apart have those come then that stand on them
};
/// Of all stretches, by loops.
using ShellReaches = std::vector<std::vector<EdgeReach>>;
/// `gap`: edges no farther apart than this meet.
ShellReaches reachesOf(std::span<const ShellLoop> loops, const OffsetEdges& edges, double gap);
/// Shares within its reach at which it isn't smooth.
std::vector<double> breaksOf(const EdgeStretch& stretch, const EdgeReach& reach);

/// Part of a surface's parameters.
struct UvBox {
    double from[2] = {HUGE_VAL, HUGE_VAL}, to[2] = {-HUGE_VAL, -HUGE_VAL};

    /// False where an edge can't be followed.
    bool include(const ShellLoop& loop, const std::vector<EdgeReach>& reaches, const OffsetEdges& edges);
    void include(const EdgeStretch& stretch);  ///< where it runs on its surface
    /// What lies beyond a pole is the offset's alone.
    void endAt(std::span<const OffsetPole> poles);
};

/// What lies between creases.
struct ShellGround {
    size_t part;  ///< that it belongs to
    SurfacePiece shape;
    ZqOwnedFaces faces;          ///< with boundaries, also where nothing trims it
    ZqOwned<zq_surface> longer;  ///< where edges run far beyond its ends
    bool endsStraight = false;   ///< beyond one of them that leaves its bend, all at once

    const zq_surface& surface() const { return longer ? *longer : *shape.surface; }
};

class ShellLayout {
 public:
    /// Offsets of neighbours that come no farther apart than that are left where they are. `onPlanes`: flat pieces that end in a point get
    /// parameters without one, which go on beyond their edges. `spendsRounds`: what lies on both sides of a round that is smaller than the
    /// distance meets there.
    ShellLayout(std::span<const ShellPart> parts, const ShellOffset& offset, double mostApart, bool onPlanes,
                bool spendsRounds);
    bool hasPlanes() const { return m_hasPlanes; }  ///< some pieces have come onto one

    const std::vector<ShellGround>& pieces() const { return m_pieces; }
    /// In the order of pieces, faces and boundaries.
    const std::vector<ShellLoop>& loops() const { return m_loops; }
    /// Its normals are on the other side.
    bool isTurned(size_t piece) const { return m_isTurned[piece] != 0; }
    /// Nothing is left of it at the distance.
    bool isSpent(size_t piece) const { return bool(m_spent[piece]); }
    bool hasSpent() const;
    /// The free edges of those.
    const std::vector<EdgeStretch>& spentEdges() const { return m_spentEdges; }
    /// By this all of it has been moved to the origin.
    const qxLinear::Vector& away() const { return m_away; }
    OffsetEdges edgesAt(double distance) const;

 private:
    struct Side;
    /// Where a part comes apart, but for its creases.
    struct Cuts {
        bool betweenFacets = false;
        double besideSpent = 0;  ///< at this distance
        std::vector<double> inOpenings[2] = {};
    };
    void layOut(std::span<const ShellPart> parts, const std::vector<Cuts>& cuts);
    void findStretches();
    template <class PieceAt>
    void turnAlike(const std::vector<nurbs::EdgeJoint>& joints, PieceAt pieceAt);
    template <class PieceAt>
    void addStretches(const zq_tedge& edge, std::vector<Side>& sides, PieceAt pieceAt, ShellLoop& loop);
    template <class PieceAt>
    void findSpent(const std::vector<nurbs::EdgeJoint>& joints, PieceAt pieceAt);
    template <class Sides, class PieceAt>
    void leadOverRounds(Sides& all, PieceAt pieceAt) const;
    EdgeStretch::Kind kindOf(EdgeStretch& stretch) const;
    bool normalAt(int piece, const nurbs::TrimCurve& curve, double t, qxLinear::Point& point,
                  qxLinear::Vector& normal) const;

    // ---- Beyond their ends
    struct CurlingEnd;
    std::vector<UvBox> boxesOfLoops() const;
    std::vector<CurlingEnd> curlingEnds(std::span<const UvBox> boxes) const;
    bool cutOpenings(std::vector<Cuts>& cuts) const;
    void lengthen();
    void straighten();
    void turnOn();

    const ShellOffset m_offset;
    const double m_mostApart;
    const bool m_onPlanes, m_spendsRounds;
    bool m_hasPlanes = false;
    qxLinear::Vector m_away;
    std::vector<ShellGround> m_pieces;
    std::vector<char> m_isTurned;
    std::vector<SpentRound> m_spent;
    std::vector<EdgeStretch> m_spentEdges;
    std::vector<ShellLoop> m_loops;
};
