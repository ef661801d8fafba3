// Flat faces that turn with their outline, and show their other side only then.
#pragma once
#include <vector>

#include "base/linear/matrix.h"
#include "nurbs/faces/faces.h"

class DagNodeInstance;
struct Dag_node;

/// How they lay when the command came to the outline. Since then they go along with it.
struct FlatStart {
    qxLinear::AffineMatrix drawn =
        qxLinear::AffineMatrix(0.);  ///< the space of the outline; 0 before the first run
    bool isTurned = false;           ///< they showed the other side than new ones

    bool operator==(const FlatStart&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("drawn", drawn);
        io("isTurned", isTurned);
    }
};

/// What is going to take the place of the shown ones, if any.
ZqOwnedFaces MO_flat_faces(FlatStart& start, const DagNodeInstance& outline,
                           const std::vector<const zq_spline*>& curves, double gap, const Dag_node* shown);
