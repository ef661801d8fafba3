#include "meshes/near_points.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace qxGeom {

namespace {

/// The cells that hold all that is near a value; a value's own cell is `own`.
struct Reach {
    int64_t first, last, own;
};

/// Cells are twice as wide as the tolerance, so that a point reaches two at most along an axis, and few points that aren't near
/// each other share one.
Reach reachOf(double value, double tolerance) {
    constexpr double kRounding = 1e-9, kFinest = 1e15;
    const double place = value / (2 * tolerance);
    if (!(std::abs(place) < kFinest)) {  // with so small a tolerance only equal values are near
        const int64_t itself = std::bit_cast<int64_t>(value + 0.0) / 2;
        return {itself, itself, itself};
    }
    const double slack = 0.5 + kRounding + std::abs(place) * kRounding * 1e-6;
    return {static_cast<int64_t>(std::floor(place - slack)), static_cast<int64_t>(std::floor(place + slack)),
            static_cast<int64_t>(std::floor(place))};
}

}  // namespace

size_t NearPoints::Hash::operator()(const Cell& cell) const {
    uint64_t hash = 0;
    for (const int64_t value : cell)
        hash = (std::rotl(hash, 29) ^ static_cast<uint64_t>(value)) * 0x9E3779B97F4A7C15u;
    return hash ^ hash >> 32;
}

NearPoints::NearPoints(const Point& tolerance, size_t expectedPoints) : m_tolerance(tolerance) {
    for (double& each : m_tolerance) each = std::max(each, 0.0);
    m_cells.reserve(expectedPoints);
}

bool NearPoints::isNear(const Point& a, const Point& b) const {
    for (int k = 0; k < 3; ++k)
        if (!(std::abs(a[k] - b[k]) <= m_tolerance[k])) return false;
    return true;
}

size_t NearPoints::findOrAdd(const Point& point) {
    Reach reach[3];
    for (int k = 0; k < 3; ++k) reach[k] = reachOf(point[k], m_tolerance[k]);
    size_t found = m_points.size();
    for (int64_t x = reach[0].first; x <= reach[0].last; ++x)
        for (int64_t y = reach[1].first; y <= reach[1].last; ++y)
            for (int64_t z = reach[2].first; z <= reach[2].last; ++z) {
                const auto cell = m_cells.find({x, y, z});
                if (cell == m_cells.end()) continue;
                for (const size_t other : cell->second)
                    if (other < found && isNear(m_points[other], point)) found = other;
            }
    if (found == m_points.size()) {
        m_cells[{reach[0].own, reach[1].own, reach[2].own}].push_back(found);
        m_points.push_back(point);
    }
    return found;
}

}  // namespace qxGeom
