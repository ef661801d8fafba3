// Finds, among many points, those that lie close together. How long it takes doesn't grow with their number.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

namespace qxGeom {

class NearPoints {
 public:
    using Point = std::array<double, 3>;

    /// Points are near that lie no further apart than this along each axis.
    NearPoints(const Point& tolerance, size_t expectedPoints);

    /// The number of the first point that is near. Where there is none, this one is added, and gets the next number.
    size_t findOrAdd(const Point& point);
    size_t size() const { return m_points.size(); }

 private:
    using Cell = std::array<int64_t, 3>;
    struct Hash {
        size_t operator()(const Cell& cell) const;
    };

    bool isNear(const Point& a, const Point& b) const;

    Point m_tolerance;
    std::vector<Point> m_points;
    std::unordered_map<Cell, std::vector<size_t>, Hash> m_cells;
};

}  // namespace qxGeom
