#include "render/lights/depth_map.h"

#include <algorithm>
#include <cmath>

namespace {

/// Four neighbouring depths.
struct Cell {
    double nearest, farthest, mean;

    Cell(const AR_DepthMap& map, int column, int row) {
        const auto depthAt = [&](int i, int j) {
            return double{map.depths[static_cast<size_t>(j) * size_t(map.width) + size_t(i)]};
        };
        const bool isLastColumn = column + 1 == map.width, isLastRow = row + 1 == map.height;
        const double own = depthAt(column, row), right = isLastColumn ? own : depthAt(column + 1, row),
                     below = isLastRow ? own : depthAt(column, row + 1),
                     across = isLastColumn || isLastRow ? own : depthAt(column + 1, row + 1);
        nearest = std::min({own, right, below, across});
        farthest = std::max({own, right, below, across});
        mean = (own + right + below + across) / 4;
    }
    /// How much of it lies before that distance.
    double before(double distance) const {
        if (distance > farthest) return 1;
        if (!(distance > nearest)) return 0;
        const double farShare = (farthest - mean) / (farthest - nearest);
        const double passed = (distance - nearest) * farShare;
        const double ahead = (farthest - distance) * (1 - farShare);
        return passed + ahead > 0 ? passed / (passed + ahead) : 0;
    }
};

}  // namespace

AR_Shade AR_shade_from(const AR_DepthMap& map, double x, double y, double distance, double translucence) {
    if (map.width < 1 || map.height < 1 ||
        map.depths.size() < static_cast<size_t>(map.width) * static_cast<size_t>(map.height))
        return {};
    const double radius = std::floor(std::clamp(map.edgeQuality, 1.0, 20.0)) + (translucence != 0 ? 2 : 1);
    const double column = (x + 1) / 2 * (map.width - 1), row = (y + 1) / 2 * (map.height - 1);
    const bool isNear =
        column > -radius && column < map.width + radius && row > -radius && row < map.height + radius;
    if (!isNear) return {};

    const auto first = [&](double middle) { return std::max(0, static_cast<int>(middle - radius)); };
    const auto last = [&](double middle, int count) {
        return std::min(count - 1, static_cast<int>(middle + radius));
    };
    const double biased = distance - map.minBias;
    double whole = 0;
    AR_Shade sum;
    for (int j = first(row); j <= last(row, map.height); ++j)
        for (int i = first(column); i <= last(column, map.width); ++i) {
            const double weight =
                1 - ((row - j) * (row - j) + (column - i) * (column - i)) / (radius * radius);
            if (!(weight > 0)) continue;
            whole += weight;
            const Cell cell(map, i, j);
            double shadowed = cell.before(biased - (1 - weight) * map.maxBias);
            if (!(shadowed > 0)) continue;
            if (translucence != 0) {
                const double depth = std::clamp((biased - cell.mean) / translucence, 0.0, 1.0);
                if (depth > 0) shadowed *= depth;
                sum.depth += depth * weight;
            }
            sum.shadowed += shadowed * weight;
        }
    return whole > 0 ? AR_Shade{sum.shadowed / whole, sum.depth / whole} : AR_Shade();
}
