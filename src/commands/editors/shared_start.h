// Two panels that go to each other as wholes go by the place where their joint begins. A vertex that users pull there moves the joint, and
// neither of the panels.
#pragma once
#include "base/linear/matrix.h"
#include "commands/own_shape.h"
#include "shapes/joints/joined_rows.h"

/// One of the two, as it is without the joint.
struct WholePartner {
    OwnShape<zq_surface>& shape;
    OwnShape<zq_surface> former;  ///< before users have edited it
    JoinedRows rows;
    bool beginsAtEnd = false;  ///< the joint, of the edge
    qxLinear::AffineMatrix toWorld;
};
/// The pull goes to both of them.
void MO_share_pulled_start(const WholePartner& first, const WholePartner& second);
