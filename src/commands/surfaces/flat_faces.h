// Flat faces that turn with their outline, and show their other side only then.
#pragma once
#include <vector>

#include "base/linear/matrix.h"
#include "nurbs/faces/faces.h"

class DagNodeInstance;
struct Dag_node;

/// Where they face. It goes along with the outline.
struct FlatSide {
    /// The space that the outline was drawn in, as it lay when the command came to it. 0 before the first run.
    qxLinear::AffineMatrix drawn = qxLinear::AffineMatrix(0.);
    qxLinear::Vector facing;  ///< as if the outline still lay there

    bool operator==(const FlatSide&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("drawn", drawn);
        io("facing", facing);
    }
};

/// What is going to take the place of the shown ones, if any.
ZqOwnedFaces MO_flat_faces(FlatSide& side, const DagNodeInstance& outline,
                           const std::vector<const zq_spline*>& curves, double gap, const Dag_node* shown);
