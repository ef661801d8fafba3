#include "meshes/scans/cells.h"

#include <cmath>
#include <limits>

#include "base/finite.h"

namespace qxGeom::scans {

namespace {

constexpr int kKeyBits = 20;  // for each axis
constexpr int64_t kKeyMask = (int64_t{1} << kKeyBits) - 1;
constexpr int kNone = -1, kNew = std::numeric_limits<int>::max();

int64_t keyOf(int x, int y, int z) {
    return int64_t{x} << 2 * kKeyBits | int64_t{y} << kKeyBits | z;
}
Block blockOf(int64_t key) {
    return {key, {int(key >> 2 * kKeyBits), int(key >> kKeyBits & kKeyMask), int(key & kKeyMask)}};
}

struct Bounds {
    std::array<double, 3> low, high;
};
/// The middle 98 % of the points, and as much again on each side: a single point far away would use up all numbers of blocks.
Bounds boundsOfMost(std::span<const Float3> points, double cell) {
    Bounds bounds;
    const size_t step = 1 + points.size() / 20'000;
    for (int axis = 0; axis < 3; ++axis) {
        std::vector<float> some;
        for (size_t i = 0; i < points.size(); i += step) some.push_back(points[i][axis]);
        std::sort(some.begin(), some.end());
        const double low = some[some.size() / 100], high = some[some.size() - 1 - some.size() / 100];
        const double more = high - low + 20 * cell;
        bounds.low[axis] = low - more, bounds.high[axis] = high + more;
    }
    return bounds;
}

}  // namespace

Cells::Cells(std::span<const Float3> points, double size) : m_size(size) {
    if (points.empty()) return;
    addUp(points);
    link();
}

void Cells::addUp(std::span<const Float3> points) {
    const Bounds bounds = boundsOfMost(points, m_size);
    for (int k = 0; k < 3; ++k)  // off the grid that people measure on
        m_origin[k] = bounds.low[k] - (2 * kSide + 0.37) * m_size;
    struct Entry {
        int64_t key;
        uint32_t point;
    };
    std::vector<Entry> entries(points.size());
    qxUtil::parallelFor(points.size(), 10'000, [&](size_t i) {
        int at[3];
        bool isInside = true;
        for (int k = 0; k < 3; ++k) {
            const double x = (points[i][k] - m_origin[k]) / (kSide * m_size);
            isInside = isInside && x >= 1 && x < double(kKeyMask) && points[i][k] < bounds.high[k];
            at[k] = isInside ? int(x) : 0;
        }
        entries[i] = {isInside ? keyOf(at[0], at[1], at[2]) : kNone, uint32_t(i)};
    });
    sortParallel(entries, [](const Entry& a, const Entry& b) {
        return a.key != b.key ? a.key < b.key : a.point < b.point;
    });

    std::vector<size_t> starts;
    for (size_t i = 0; i < entries.size(); ++i)
        if (entries[i].key != kNone && (i == 0 || entries[i].key != entries[i - 1].key)) starts.push_back(i);
    const size_t count = starts.size();
    starts.push_back(entries.size());
    blocks.resize(count);
    std::vector<std::vector<Cell>> made(count);
    qxUtil::parallelFor(count, 32, [&](size_t b) {
        const Block& block = blocks[b] = blockOf(entries[starts[b]].key);
        qxLinear::Vector sums[kCorners];
        int counts[kCorners] = {};
        for (size_t i = starts[b]; i < starts[b + 1]; ++i) {
            qxLinear::Vector place;
            int cell = 0;
            for (int k = 0; k < 3; ++k) {
                place[k] = (points[entries[i].point][k] - m_origin[k]) / m_size - kSide * block.at[k];
                cell = cell * kSide + qx::wholeWithin(place[k], 0, kSide - 1);
            }
            sums[cell] += place;
            ++counts[cell];
        }
        for (int c = 0; c < kCorners; ++c)
            if (counts[c]) made[b].push_back({Vector(sums[c] / counts[c]), Vector(), float(counts[c])});
    });
    for (size_t b = 0; b < count; ++b) {
        blocks[b].first = int(cells.size());
        cells.insert(cells.end(), made[b].begin(), made[b].end());
        blocks[b].last = int(cells.size());
    }
}

/// The surface's distance is asked for at corners of blocks without cells, too: those beside cells near their border.
void Cells::link() {
    const size_t count = blocks.size();
    std::vector<std::vector<int64_t>> wanted(count);
    qxUtil::parallelFor(count, 256, [&](size_t b) {
        const Block& block = blocks[b];
        bool isNear[3][3] = {{false, true, false}, {false, true, false}, {false, true, false}};
        for (int i = block.first; i < block.last; ++i)
            for (int k = 0; k < 3; ++k) {
                isNear[k][0] |= cells[i].place[k] < 1;
                isNear[k][2] |= cells[i].place[k] >= kSide - 2;
            }
        for (int n = 0; n < 27; ++n) {
            const int step[3] = {n / 9, n / 3 % 3, n % 3};
            if (n != 13 && isNear[0][step[0]] && isNear[1][step[1]] && isNear[2][step[2]])
                wanted[b].push_back(
                    keyOf(block.at[0] + step[0] - 1, block.at[1] + step[1] - 1, block.at[2] + step[2] - 1));
        }
    });

    std::vector<std::pair<int64_t, int>> known;  // sorted by key, with the number of the block
    for (size_t b = 0; b < count; ++b) {
        known.emplace_back(blocks[b].key, int(b));
        for (const int64_t key : wanted[b]) known.emplace_back(key, kNew);
    }
    sortParallel(known, std::less<>());
    known.erase(std::unique(known.begin(), known.end(),
                            [](const auto& a, const auto& b) { return a.first == b.first; }),
                known.end());
    for (auto& [key, number] : known)
        if (number == kNew) {
            number = int(blocks.size());
            blocks.push_back(blockOf(key));
        }
    const auto find = [&](int64_t key) {
        const auto found = std::lower_bound(known.begin(), known.end(), std::pair(key, 0));
        return found == known.end() || found->first != key ? kNone : found->second;
    };
    qxUtil::parallelFor(blocks.size(), 64, [&](size_t b) {
        const auto& at = blocks[b].at;
        for (int n = 0; n < 27; ++n)
            blocks[b].neighbours[n] =
                find(keyOf(at[0] + n / 9 - 1, at[1] + n / 3 % 3 - 1, at[2] + n % 3 - 1));
    });
}

void Cells::collect(const Block& block, float reach, Around& around) const {
    around.places.clear(), around.normals.clear();
    around.counts.clear(), around.areas.clear(), around.cells.clear();
    for (int n = 0; n < 27; ++n) {
        if (block.neighbours[n] < 0) continue;
        const Block& other = blocks[block.neighbours[n]];
        const Vector shift = shiftTo(n);
        for (int i = other.first; i < other.last; ++i) {
            if (cells[i].count <= 0) continue;
            const Vector place = cells[i].place + shift;
            if (std::min({place[0], place[1], place[2]}) < -reach ||
                std::max({place[0], place[1], place[2]}) > kSide + reach)
                continue;
            around.places.push_back(place);
            around.normals.push_back(cells[i].normal);
            around.counts.push_back(cells[i].count);
            around.areas.push_back(cells[i].area);
            around.cells.push_back(i);
        }
    }
}

Float3 Cells::toScan(const Block& block, const Vector& place) const {
    Float3 point;
    for (int k = 0; k < 3; ++k) point[k] = float(m_origin[k] + m_size * (place[k] + kSide * block.at[k]));
    return point;
}
Vector Cells::fromScan(const Block& block, const Float3& point) const {
    Vector place;
    for (int k = 0; k < 3; ++k) place[k] = float((point[k] - m_origin[k]) / m_size - kSide * block.at[k]);
    return place;
}
qxLinear::Vector Cells::placeOf(const Block& block, const Cell& cell) const {
    return qxLinear::Vector(cell.place) +
           qxLinear::Vector(kSide * block.at[0], kSide * block.at[1], kSide * block.at[2]);
}

}  // namespace qxGeom::scans
