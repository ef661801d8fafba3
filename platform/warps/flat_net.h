// Places of a shape with triangles between them, and where they lie once it is laid flat.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "base/box_tree.h"
#include "meshes/flat.h"

namespace qxWarp {

struct FlatNet {
    struct Place {
        double uv[2] = {0, 0};
        int face = 0;
    };
    std::vector<qxLinear::Point> points;
    std::vector<qxLinear::Normal> normals;
    std::vector<Place> places;  ///< none for a mesh
    std::vector<qxGeom::Triangle> triangles;
    std::vector<qxGeom::FlatPoint> flat;

    /// The outer side up, with the origin at this point, or else in the middle. The tangent there runs along x. False for what doesn't
    /// hang together.
    bool layFlat(const std::function<qxLinear::Vector(size_t origin)>& tangent,
                 std::optional<size_t> origin = {});
    /// Those that no triangle has. The others stay in their order.
    void leaveLoosePoints();
    /// Of its area in the plane
    qxGeom::FlatPoint centre() const;
    size_t nearestTo(const qxGeom::FlatPoint& place) const;
    double longestEdge() const;  ///< of the shape
    bool isRing() const;         ///< it closes round something, or has a hole
    /// By what share lengths have changed, where it is farthest off; up to a distance from a place of the plane.
    double strainNear(const qxGeom::FlatPoint& place, double reach) const;
};

/// Ways over a net that needn't be laid flat.
class NetWays {
 public:
    /// It has to live as long.
    explicit NetWays(const FlatNet& net);

    struct Stand {
        qxLinear::Point at;
        qxLinear::Normal up;
        qxLinear::Vector ahead;  ///< 1 long, across `up`
        size_t corner = 0;       ///< the point of the net that is nearest
    };
    Stand standAt(size_t corner, const qxLinear::Vector& tangent) const;
    /// On top of what is like a dome, else nowhere in particular.
    Stand middle(const std::function<qxLinear::Vector(size_t)>& tangent) const;
    /// Straight on; it stops where the net ends. Directions are as it would see them that hasn't turned on the way.
    Stand walked(Stand from, double along, double across) const;
    /// To a place on the shape.
    Stand walkedTo(Stand from, const qxLinear::Point& goal) const;
    /// What lies around a place, no farther away. Its first point is the place.
    FlatNet around(const Stand& stand, double reach) const;

 private:
    Stand dropped(const qxLinear::Point& point, const Stand& before) const;
    bool step(Stand& stand, const qxLinear::Vector& way) const;

    const FlatNet& m_net;
    qx::BoxTree m_tree;
    double m_size = 0;
};

}  // namespace qxWarp
