// What the trims of a surface leave of it.
#pragma once
#include <algorithm>
#include <vector>

#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

namespace qxDGA {

class Trims {
 public:
    /// Null for a surface without any.
    explicit Trims(const zq_face* faces) {
        zq_for_ring(faces, [this](const zq_face* face) { m_regions.emplace_back(face); });
    }
    bool leave(double u, double v) const {
        return m_regions.empty() || std::ranges::any_of(m_regions, [&](const nurbs::Region& region) {
                   return region.contains(u, v, ZQ_tol_knot);
               });
    }

 private:
    std::vector<nurbs::Region> m_regions;
};

}  // namespace qxDGA
