// The points of a scan, sorted by where they are: what is near a place, or on a ray, among millions.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "base/box_tree.h"
#include "meshes/compact_mesh.h"

namespace qxGeom {

/// It has a copy of the points, with neighbours side by side, and names them by their places there. Points that are no numbers are
/// left out.
class ScanTree {
 public:
    ScanTree() = default;
    explicit ScanTree(std::span<const Float3> points);

    bool isEmpty() const { return m_points.empty(); }
    size_t size() const { return m_points.size(); }
    const std::vector<Float3>& points() const { return m_points; }
    /// Which one it was in the array that the points came from.
    int32_t number(int32_t place) const { return m_numbers[place]; }
    const qx::BoxTree& boxes() const { return m_boxes; }

    /// -1 without points.
    int32_t nearest(const qxLinear::Point& to) const;
    /// The nearest ones first, no more than `count`.
    std::vector<int32_t> nearest(const qxLinear::Point& to, size_t count) const;
    /// Less far away than `radius`, in no order.
    std::vector<int32_t> within(const qxLinear::Point& to, double radius) const;

    /// Where a ray meets the scan: the point that is nearest to the ray, while those near its origin are preferred.
    struct Hit {
        int32_t place = -1;  ///< -1: none lies before the origin
        double along = 0;    ///< the ray, up to the foot of the point
        double away = 0;     ///< from the ray
    };
    /// Points further away than `most` from the ray don't count.
    Hit onRay(const qxLinear::Point& origin, const qxLinear::Normal& direction, double most) const;

 private:
    qxLinear::Point pointAt(int32_t place) const { return qxLinear::Point(m_points[place].data()); }
    double radiusAround(const qxLinear::Point& to) const;
    void collect(const qxLinear::Point& to, double radius,
                 std::vector<std::pair<double, int32_t>>& found) const;

    qx::BoxTree m_boxes;           // it knows the points by their places in ...
    std::vector<Float3> m_points;  // ... this array
    std::vector<int32_t> m_numbers;
};

}  // namespace qxGeom
