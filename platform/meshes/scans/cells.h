// The points of a scan, added up in small cells. The cells lie in blocks, which know their neighbours.
#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "base/os/tasks.h"
#include "meshes/compact_mesh.h"

namespace qxGeom::scans {

/// Places and directions within a block, in cells from its corner.
using Vector = qxLinear::VectorFlt;

constexpr int kSide = 4;  ///< cells along a block
constexpr int kCorners = kSide * kSide * kSide;

/// What the points of one cell have in common.
struct Cell {
    Vector place;
    Vector normal;
    float count = 0;  ///< of points; 0 for strays, which nobody asks
    float area = 1;   ///< of the surface in the cell
};

struct Block {
    int64_t key;
    std::array<int, 3> at;             ///< counted in blocks
    int first = 0, last = 0;           ///< of its cells
    std::array<int, 27> neighbours{};  ///< -1: there is none; the 14th is the block itself
};
/// From a block to its neighbour.
inline Vector shiftTo(int neighbour) {
    return Vector(kSide * (neighbour / 9 - 1), kSide * (neighbour / 3 % 3 - 1), kSide * (neighbour % 3 - 1));
}

/// The cells around a block, side by side.
struct Around {
    std::vector<Vector> places, normals;
    std::vector<float> counts, areas;
    std::vector<int> cells;

    size_t size() const { return places.size(); }
};

class Cells {
 public:
    /// What lies far outside of nearly all points is left out.
    Cells(std::span<const Float3> points, double size);

    std::vector<Cell> cells;
    std::vector<Block> blocks;  ///< also those beside blocks with cells

    double size() const { return m_size; }
    void collect(const Block& block, float reach, Around& around) const;
    Float3 toScan(const Block& block, const Vector& place) const;
    Vector fromScan(const Block& block, const Float3& point) const;
    /// Of the whole, in cells.
    qxLinear::Vector placeOf(const Block& block, const Cell& cell) const;

    /// Calls `visit(block, around)` for all blocks with cells, on all cores.
    template <class Visit>
    void eachBlock(float reach, Visit visit) const {
        qxUtil::parallelFor(blocks.size(), 16, [&](size_t from, size_t to) {
            Around around;
            for (size_t i = from; i < to; ++i) {
                if (blocks[i].first == blocks[i].last) continue;
                collect(blocks[i], reach, around);
                visit(blocks[i], around);
            }
        });
    }

 private:
    void addUp(std::span<const Float3> points);
    void link();

    double m_size;
    std::array<double, 3> m_origin{};
};

/// On all cores.
template <class T, class Less>
void sortParallel(std::vector<T>& all, Less less) {
    constexpr size_t kParts = 16, kWorthSharing = 100'000;
    const size_t count = all.size();
    if (count < kWorthSharing) return std::sort(all.begin(), all.end(), less);
    const auto bound = [&](size_t part) { return all.begin() + count * part / kParts; };
    qxUtil::parallelFor(kParts, 1, [&](size_t i) { std::sort(bound(i), bound(i + 1), less); });
    std::vector<T> merged(count);
    for (size_t step = 1; step < kParts; step *= 2) {
        qxUtil::parallelFor(kParts / (2 * step), 1, [&](size_t i) {
            const auto from = bound(2 * step * i), middle = bound(2 * step * i + step),
                       to = bound(2 * step * (i + 1));
            std::merge(from, middle, middle, to, merged.begin() + (from - all.begin()), less);
        });
        all.swap(merged);
    }
}

/// Gives all cells normals, which face outwards, and takes out those that lie on no surface.
void findNormals(Cells& cells, int fewest);

}  // namespace qxGeom::scans
