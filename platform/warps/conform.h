// Shapes that others lie down on: laid flat, so that what lay on a plane keeps its lengths.
#pragma once
#include <array>
#include <memory>
#include <optional>

#include "base/linear.h"
#include "nurbs/fitting/warp.h"
#include "warps/axis.h"

namespace qxGeom {
struct CompactMesh;
}

namespace qxWarp {

class FlatShape {
 public:
    FlatShape() = default;  ///< not valid
    /// A whole surface. With `isFlipped`, heights count on its other side.
    explicit FlatShape(const zq_surface& surface, bool isFlipped = false);
    /// A face, and those in its ring that are joined to it. Their own sides count.
    explicit FlatShape(const zq_face& faces);
    FlatShape(const qxGeom::CompactMesh& mesh, bool isFlipped);

    /// False for what doesn't hang together, or has no extent.
    bool isValid() const { return m_data != nullptr; }

    /// A place of the plane, whose origin is the shape's middle. Nothing beyond the shape but for a tenth of its size.
    struct Ground {
        qxLinear::Point place;
        qxLinear::Normal normal;
    };
    std::optional<Ground> at(double x, double y) const;
    /// Where the plane holds the place of the shape that is nearest to the point.
    std::array<double, 2> placeOf(const qxLinear::Point& point) const;

    /// A place on the shape, and the way that x leads there. That of a mesh or of several faces depends on their triangles and the world.
    struct Bearing {
        qxLinear::Point at;
        qxLinear::Vector ahead;
    };

    /// What is round can't lie flat as a whole. So it is laid flat anew around the place where something goes, which reaches so far: there
    /// lengths are as true as they can be. It goes so far along and across from a point, or else from where the bearing is.
    struct Spot;
    Spot spotFor(std::optional<qxLinear::Point> from, double along, double across, double reach,
                 const std::optional<Bearing>& bearing = {}) const;

    struct Data;

 private:
    explicit FlatShape(std::shared_ptr<const Data> data) : m_data(std::move(data)) {}
    std::optional<Bearing> middle(double reach) const;
    qxLinear::Vector slope(const std::array<double, 2>& place, bool across) const;
    std::shared_ptr<const Data> m_data;
};

struct FlatShape::Spot {
    FlatShape shape;
    double along = 0, across = 0;  ///< in its plane
    double turn = 0;               ///< of the bearing's x there
    Bearing bearing = {};          ///< the one that was given, or the shape's own
};

/// What lies on a plane, whose frame has axes of length 1, comes to lie on the shape. Heights stand on its normals, or so far along
/// one direction as `influence` says, from 0 to 1.
nurbs::Warp conformWarp(const qxLinear::AffineMatrix& plane, const FlatShape& onto,
                        const Placement& placement = {}, double influence = 0,
                        const qxLinear::Vector& direction = {0, 0, 1});

/// What lies over a place of one surface comes to lie over the same share of the other one's parameters, as high as before. Feet are
/// looked for along a direction, where there is one; it may point either way. Heights stand as those of `conformWarp` do.
nurbs::Warp snapWarp(std::shared_ptr<const zq_surface> from, std::shared_ptr<const zq_surface> onto,
                     const Placement& placement = {}, std::optional<qxLinear::Vector> direction = {},
                     double influence = 0, const qxLinear::Vector& parallel = {0, 0, 1});

}  // namespace qxWarp
