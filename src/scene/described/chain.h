// The pieces of a curve keep together when one of them gets another shape: ends that met meet again, and joints that were
// tangent are tangent again.
//
// A piece that has to follow gives up as little as it can. Free-form pieces bend near the joint. An arc keeps its other end,
// with its direction there where it can choose; between two lines it slides along the one behind it. A line keeps its other
// end, unless it has to turn: then it keeps its length, and what is behind it follows in turn. Conics and rectangles can't
// follow.
#pragma once
#include <optional>
#include <vector>

#include "scene/described/arc_shapes.h"
#include "scene/described/attribute_edits.h"

/// Where a piece ends and how it runs there. Without direction for what has shrunk to nothing.
MO_Passage MO_piece_end(const Attributes& record, MO_PieceEnd end);

/// How two pieces meet: 1 smoothly, -1 in a cusp, 0 at an angle. A joint of two lines is always an angle: it can be moved
/// alone.
int MO_piece_tangency(const Attributes& before, const Attributes& after);

class MO_Chain {
 public:
    /// Remembers how the pieces of a list meet. Those of a closed curve meet all round.
    explicit MO_Chain(Attributes* list);

    /// Brings the others after a piece that has got another shape. False when one can't follow; some may have moved by then.
    bool follow(const Attributes& changed);
    /// Brings one end of a piece to a place, and into a direction where it has one. Nobody follows yet.
    bool fit(Attributes& record, MO_PieceEnd end, const MO_Passage& passage);

    /// The piece that meets this end, or null, and how it did when the chain was made.
    Attributes* neighbour(const Attributes& record, MO_PieceEnd end) const;
    int tangency(const Attributes& record, MO_PieceEnd end) const;

 private:
    struct Piece {
        Attributes* record;
        MO_Passage start, end;  ///< as they were
        bool hadLength;
        int joint = 0;  ///< tangency with the next one; across those that have no length
        bool hasChanged = false;
    };
    size_t indexOf(const Attributes& record) const;
    std::optional<size_t> beside(size_t i, MO_PieceEnd end) const;
    int tangencyAt(size_t i, MO_PieceEnd end) const;

    bool fitAt(size_t i, MO_PieceEnd end, const MO_Passage& passage);
    bool slide(ArcFields& arc, size_t behind, MO_PieceEnd end, const MO_Passage& passage) const;
    bool spread(size_t changed, MO_PieceEnd side);
    bool holdsBehind(size_t i) const;

    std::vector<Piece> m_pieces;
    bool m_isClosed = false;
};

/// The arc between two lines that go on from it smoothly gets another radius, and its ends slide along them; 0 makes a corner
/// of it, from which it can come back. It grows no further than the lines reach. Of one line may be null: that end stays.
bool MO_arc_set_radius_between(ArcAttributes& arc, const LineAttributes* before, const LineAttributes* after,
                               double radius);
