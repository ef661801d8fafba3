// Which way the plane of a flat curve faces. Offsets lie to the left, seen from there: each stays on its side when its curve is turned.
#pragma once
#include "base/fields.h"
#include "shapes/offsets/offset.h"

struct OffsetSide {
    qxLinear::Vector towards;  ///< where it was to face
    qxLinear::Vector last;     ///< where it does, in the curve's own space
    /// The same for a shape that lies in many planes, or in none. One that is bent and put back has it again.
    qxLinear::Vector withoutPlane{};

    /// What all normals were told by has turned with the groups of the curves: nobody wants another side.
    void follow(const qxLinear::Vector& before, const qxLinear::Vector& now) {
        if (towards == before) towards = now;
    }
    /// Tells whether the curve is flat, and turns the normal to that of its plane. A plane that stands upright to the wanted one
    /// was drawn in another view, and faces its user: from the front, or else from the right.
    /// The side goes along with where the curve is placed, and that of a mirror image is mirrored.
    void choose(const zq_spline& curve, const qxLinear::AffineMatrix& place, bool findsPlane, MC_Offset& how);

    bool operator==(const OffsetSide&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("towards", towards);
        io("last", last);
        io("withoutPlane", withoutPlane, Since(2));
    }
};
