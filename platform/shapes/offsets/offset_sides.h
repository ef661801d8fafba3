// Which way the planes of flat curves face. Offsets lie to the left, seen from there: each stays on its side when its curve is turned.
#pragma once
#include <vector>

#include "shapes/offsets/offset.h"

struct OffsetSides {
    qxLinear::Vector towards;            ///< where they were to face
    std::vector<qxLinear::Vector> last;  ///< of each curve, in its own space

    /// Tells whether one of the curves is flat, and turns the normal to that of its plane. A plane that stands upright to the wanted one
    /// was drawn in another view, and faces its user: from the front, or else from the right.
    /// The sides go along with where the curve is placed, and those of mirror images are mirrored.
    void choose(size_t curve, const zq_spline& spline, const qxLinear::AffineMatrix& place, bool findsPlane,
                MC_Offset& how);

    bool operator==(const OffsetSides&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("towards", towards);
        io("last", last);
    }
};
