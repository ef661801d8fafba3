// Brings boundaries of nodes together, as they stand in the world: in position (C0), tangent planes (G1) and curvature (G2).
//
// Places at the same share of both contacts meet, which therefore have to run the same way. For tangents and curvatures, edges
// that touch already keep the places where they do. What gives way is an edge of a surface, a part of one, or a whole curve
// (in position only); the other contact may be any. Nodes change undoably.
#pragma once
#include "shapes/blends/align.h"
#include "shapes/joints/edge_parts.h"

class MoContact;

/// Beside those of `MO_AlignStatus`. Nothing has changed where there is one.
enum MS_AlignStatus : int {
    ALIGN_IS_POINT = 0x2000,  ///< a boundary has no length
    // A contact would have to give way, but is no line of constant u or v
    ALIGN_FIRST_NO_EDGE = 0x400000,
    ALIGN_SECOND_NO_EDGE = 0x800000,
};

struct BoundaryAlignment {
    int status = ALIGN_DONE;
    JointAlignment joint;  ///< as it has become; curves have only a gap
    /// The node got control vertices beside those that it had, for knots were added or a degree raised: who counts them has to look
    /// again.
    bool newVertices[2] = {false, false};
};

/// How near boundaries have to come: as the user's settings are, unless somebody knows better.
struct BoundaryLimits {
    JointDeviation joint;
    double touching;  ///< lines this near to each other touch already
    int mostSpans;
    BoundaryLimits();
    BoundaryLimits(const JointDeviation& joint, double touching, int mostSpans)
        : joint(joint), touching(touching), mostSpans(mostSpans) {}
};

struct BoundaryMove {
    double blend = 0.5;                 ///< the first one's share of the place where both meet
    const double* direction = nullptr;  ///< boundaries move only along it
    bool wholeCurves = false;           ///< and may meet all of the other line, not just the contact's part
};

/// Options are those of `MO_AlignOption`. The ones that move surfaces as a whole let the start of the boundary meet first.
/// Boundaries that meet already stay.
BoundaryAlignment MS_align_boundary_C0(MoContact& first, MoContact& second, int option,
                                       const BoundaryMove& move = {}, const BoundaryLimits& limits = {});
/// With ALIGN_NEIGHBOURS both surfaces turn about the joint, with ALIGN_JOINT only the joint moves, between them. Where both don't
/// meet from end to end, the first one gives way alone.
BoundaryAlignment MS_align_boundary_G1(MoContact& first, MoContact& second, int option,
                                       const JointManner& manner = {}, const BoundaryLimits& limits = {});
/// With ALIGN_BOTH the rows of both go as far, so short legs give way to long ones. Where both don't meet from end to end, the first one
/// gives way alone. Every other option but ALIGN_SECOND means ALIGN_FIRST.
BoundaryAlignment MS_align_boundary_G2(MoContact& first, MoContact& second, int option,
                                       const JointManner& manner = {}, const BoundaryLimits& limits = {});

/// Lays the first boundary onto the second one, wherever they come nearest, while its knots stay. With a direction, it moves only
/// along that. Options that move surfaces as a whole let all rows go along with the boundary.
BoundaryAlignment MS_align_boundary_closest(MoContact& first, MoContact& second, int option, double tolerance,
                                            const double* direction = nullptr,
                                            const BoundaryLimits& limits = {});

/// Changes how far a surface runs on into its neighbour: see `stretchEdge`. Amounts are those at the contact's ends.
BoundaryAlignment MS_align_boundary_weighted(MoContact& contact, JointOrder order, double atStart,
                                             double atEnd);

/// 0 where the contact is the start of its surface, 1 for the end, 2 for a line inside. -1 for other contacts.
int MS_contact_edge_end(const MoContact& contact);
