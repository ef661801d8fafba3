// Lines along which faces meet at an angle, and by how much a body misses them.
#pragma once
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/fwd.h"

namespace qxDGA {

/// A body that ends a little before a sharp fold is still near to both faces, and several times as far from the fold.
class FaceFolds {
 public:
    /// Of a ring of faces whose common edges are twins.
    explicit FaceFolds(const zq_face* faces);

    /// How far the farthest place of them is from the nearest surface.
    double missedBy(std::span<const qxZQ::zqCompactSurface> surfaces) const;

 private:
    struct Place {
        qxLinear::Point middle;  ///< between the edges of both faces
        double gap;              ///< from there to either of them: no place in it is more right than others
    };
    std::vector<Place> m_places;
};

}  // namespace qxDGA
