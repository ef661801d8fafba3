// Cages that are the same on both sides of a plane, or all around an axis, and stay so while they are edited.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "base/fields.h"
#include "modelling/cage.h"

namespace qxDGA {

/// One symmetry. A cage can have several at a time.
struct SymmetryLayer {
    qxLinear::Point origin{0., 0., 0.};
    qxLinear::Vector axis{1., 0., 0.};  ///< the plane's normal, or what the cage turns about
    int32_t turns = 0;                  ///< so many make a full circle. 0: it's mirrored on the plane
    bool operator==(const SymmetryLayer&) const = default;
};
template <class Io>
void fields(Io& io, SymmetryLayer& layer) {
    io("origin", layer.origin);
    io("axis", layer.axis);
    io("turns", layer.turns);
}

class CageSymmetry {
 public:
    using Cage = qxDGD::SubdivControlCage;

    /// What is whose image. Nothing where the cage lacks one of the symmetries: each face needs an image, with corners no further away
    /// than the tolerance.
    static std::optional<CageSymmetry> find(const Cage& cage, std::span<const SymmetryLayer> layers,
                                            double tolerance);

    /// The vertices and creases that differ from an earlier state of the cage take their images along. Of several that are each other's
    /// image the one that has moved farthest counts, or else the first.
    void apply(Cage& cage, const Cage& before) const;

 private:
    struct Step {
        SymmetryLayer layer;
        std::vector<int32_t> images;  ///< of the vertices, by their numbers
    };
    std::vector<int32_t> allImages(int32_t vertex) const;
    std::vector<Step> m_steps;
};

}  // namespace qxDGA
