// The points of triangles on surfaces while they are moved. A point has a corner on each face that meets there; all of them move
// together, so that nothing tears.
#pragma once
#include <array>
#include <functional>
#include <vector>

#include "base/linear/matrix.h"

namespace nurbs {
struct Tessellation;
}

class AR_RaisedPoints {
 public:
    explicit AR_RaisedPoints(const nurbs::Tessellation& mesh);

    /// Each corner by a height of its own, in the world, one face's corners after the other's: edges stay as sharp as they are, and
    /// inner corners don't fold. False for heights without an end.
    bool raise(const std::vector<double>& heights, const qxLinear::AffineMatrix& toWorld,
               const qxLinear::AffineMatrix& toNode);
    /// By its place alone. False for ways without an end.
    bool move(const std::function<void(qxLinear::Point& point)>& function);
    /// With normals as the triangles lie now.
    void write(nurbs::Tessellation& mesh) const;

 private:
    qxLinear::Vector moveOf(int place, const std::vector<double>& heights,
                            const std::vector<qxLinear::Vector>& normals) const;
    void unfold(const std::vector<qxLinear::Point>& before);

    std::vector<qxLinear::Point> m_points;        ///< by the numbers of their places
    std::vector<qxLinear::Vector> m_normals;      ///< of the corners, as they were
    std::vector<int> m_placeOf;                   ///< for each corner
    std::vector<int> m_firstAt, m_cornersAt;      ///< the corners of each place, one place after the other
    std::vector<std::array<int, 3>> m_triangles;  ///< their corners
};
