// Which way the surface lies in each cell, and which of its sides is the outer one.
#include <Eigen/Eigenvalues>
#include <bit>
#include <cmath>
#include <numeric>

#include "meshes/scans/cells.h"

namespace qxGeom::scans {

namespace {

/// How much of the plane through a place lies in the cell around it.
float areaInCell(const Vector& normal, const Vector& place) {
    // The axes are mirrored until the normal points up along each; then the area is a sum over the
    // cell's corners, of the squares of what `along` exceeds each by, with alternating signs. For
    // the normal (0, 0, 1) through the middle of a cell, n is (0.01, 0.01, 1) and along 0.51:
    // (0.2601 - 2 · 0.25 + 0.2401) / (2 · 0.0001) = 1.
    double n[3], along = 0;
    for (int k = 0; k < 3; ++k) {
        const double x = place[k] - std::floor(place[k]);
        // The sum is divided by the product of all three, so none may be 0.
        n[k] = std::max(std::abs(double{normal[k]}), 1e-2);
        along += n[k] * (normal[k] < 0 ? 1 - x : x);
    }
    double area = 0;
    for (unsigned corner = 0; corner < 8; ++corner) {
        const double beyond =
            along - (corner & 1 ? n[0] : 0) - (corner & 2 ? n[1] : 0) - (corner & 4 ? n[2] : 0);
        if (beyond > 0) area += (std::popcount(corner) & 1 ? -1 : 1) * beyond * beyond;
    }
    return float(std::max(0.0, area / (2 * n[0] * n[1] * n[2])));
}

/// The direction in which the points around a place differ least. False where they lie in a row.
bool findNormal(const Around& around, Cell& cell, float& pointsNear) {
    constexpr float kReach2 = 2.2F * 2.2F;
    float weights = 0;
    Eigen::Vector3f middle = Eigen::Vector3f::Zero();
    Eigen::Matrix3f spread = Eigen::Matrix3f::Zero();
    pointsNear = 0;
    for (size_t i = 0; i < around.size(); ++i) {
        const Vector to = around.places[i] - cell.place;
        const float near = 1 - to.length2() / kReach2;
        if (near <= 0) continue;
        const float weight = near * near * around.counts[i];
        const Eigen::Vector3f offset(to[0], to[1], to[2]);
        weights += weight;
        pointsNear += around.counts[i];
        middle += weight * offset;
        spread += weight * offset * offset.transpose();
    }
    middle /= weights;
    spread = spread / weights - middle * middle.transpose();
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3f> solver;
    solver.computeDirect(spread);
    // Eigenvalues come in ascending order, so the first vector points across the surface. Which of
    // its two ways it faces is arbitrary until turnOutwards.
    const Eigen::Vector3f normal = solver.eigenvectors().col(0);
    cell.normal = Vector(normal[0], normal[1], normal[2]);
    cell.area = areaInCell(cell.normal, cell.place);
    // These are variances: the points lie in a row when their width is less than a tenth of their
    // length.
    return solver.eigenvalues()[1] >= 0.01F * solver.eigenvalues()[2];
}

// Strays stay in the array with a count of 0, because blocks refer to their cells by number. With
// `fewest` at 8 and an upper quartile of 200, cells with less than 20 points near them go. The
// array must not be empty, or there is no quartile to read.
void takeOutStrays(Cells& all, const std::vector<float>& pointsNear, int fewest) {
    std::vector<float> sorted(pointsNear);
    const auto usual = sorted.begin() + std::ptrdiff_t(sorted.size() * 3 / 4);
    std::nth_element(sorted.begin(), usual, sorted.end());
    const float least = std::max(float(fewest), 0.1F * *usual);
    for (size_t i = 0; i < all.cells.size(); ++i)
        if (pointsNear[i] < least) all.cells[i].count = 0;
}

/// Two cells that say whether their normals face the same side, and how surely.
struct Vote {
    int a, b;
    float same;
};

/// On any arc, `n·n' - 2 (n·e)(n'·e)` is 1 when both face the same side, also around an edge.
std::vector<Vote> vote(const Cells& all) {
    constexpr float kReach = 1.9F, kReach2 = kReach * kReach;
    std::vector<std::vector<Vote>> found(all.blocks.size());
    all.eachBlock(kReach, [&](const Block& block, const Around& around) {
        // Each block fills a list of its own, so the threads need no lock.
        auto& votes = found[&block - all.blocks.data()];
        for (int i = block.first; i < block.last; ++i) {
            const Cell& cell = all.cells[i];
            if (cell.count <= 0) continue;
            for (size_t j = 0; j < around.size(); ++j) {
                if (around.cells[j] <= i) continue;
                const Vector to = around.places[j] - cell.place;
                const float away2 = to.length2();
                if (away2 > kReach2 || away2 < 1e-12F) continue;
                const float a = dot(cell.normal, to), b = dot(around.normals[j], to);
                // At the edge of a box, with normals (1, 0, 0) and (0, 0, 1) and `to` = (-0.5, 0,
                // 0.5), a is -0.5, b is 0.5 and away2 is 0.5: 0 + 0.5 / 0.5 = 1, the same side.
                float same = dot(cell.normal, around.normals[j]) - 2 * a * b / away2;
                // Weakens votes between distant cells and between cells above one another, like
                // the two sides of a thin wall, down to 0 where `to` runs along a normal.
                same *= (1 - away2 / kReach2) * std::max(0.F, 1 - std::max(a * a, b * b) / away2);
                if (same != 0) votes.push_back({i, around.cells[j], same});
            }
        }
    });
    std::vector<Vote> votes;
    for (const auto& each : found) votes.insert(votes.end(), each.begin(), each.end());
    return votes;
}

/// Cells that hang together, each with its side: 1, or -1 for those turned the other way.
class Parts {
 public:
    explicit Parts(size_t count) : m_above(count), m_turn(count, 1) {
        std::iota(m_above.begin(), m_above.end(), 0);
    }
    struct Place {
        int root;
        int8_t side;
    };
    // Multiplies the turns on the way to the root and shortens that way as it goes: a cell is hung
    // onto the one two above it and takes over the turn of the one it skips.
    Place find(int cell) {
        int8_t side = 1;
        while (m_above[cell] != cell) {
            const int next = m_above[cell];
            if (m_above[next] != next) m_turn[cell] = int8_t(m_turn[cell] * m_turn[next]);
            m_above[cell] = m_above[next];
            side = int8_t(side * m_turn[cell]);
            cell = m_above[cell];
        }
        return {cell, side};
    }
    void join(const Vote& vote) {
        const Place a = find(vote.a), b = find(vote.b);
        // Stronger votes have joined the two already; a weaker one that contradicts them is
        // ignored.
        if (a.root == b.root) return;
        m_above[a.root] = b.root;
        // Makes both sides agree with the vote: with a.side -1, b.side 1 and same > 0 the turn is
        // -1, and the side of a becomes -1 · -1 = 1.
        m_turn[a.root] = int8_t(a.side * b.side * (vote.same > 0 ? 1 : -1));
    }

 private:
    std::vector<int> m_above;
    std::vector<int8_t> m_turn;  // against the one above
};

template <class Visit>
void eachCell(Cells& all, Visit visit) {
    for (const Block& block : all.blocks)
        for (int i = block.first; i < block.last; ++i)
            if (all.cells[i].count > 0) visit(i, all.cells[i], all.placeOf(block, all.cells[i]));
}

/// Each part turns away from the middle of all. What is flat and goes through the middle faces up its axis.
void turnOutwards(Cells& all, Parts& parts) {
    qxLinear::Vector middle;
    double area = 0;
    eachCell(all, [&](int, const Cell& cell, const qxLinear::Vector& place) {
        middle += place * cell.area;
        area += cell.area;
    });
    if (area <= 0) return;
    middle /= area;

    struct Part {
        double outwards = 0, area = 0;
        qxLinear::Vector facing;
    };
    std::vector<Part> found(all.cells.size());
    eachCell(all, [&](int i, const Cell& cell, const qxLinear::Vector& place) {
        const auto [root, side] = parts.find(i);
        const qxLinear::Vector facing = qxLinear::Vector(cell.normal) * double(side * cell.area);
        found[root].outwards += dot(facing, place - middle);
        found[root].facing += facing;
        found[root].area += cell.area;
    });
    // In a closed part the facings cancel out, so their sum is short against the area. For a flat
    // part of 100 x 100 cells the limit is 0.01 · 10000^1.5 = 10000, so it counts as going through
    // the middle when it lies less than one cell from it.
    const auto isTurned = [](const Part& part) {
        const bool isFlat = part.facing.length() > 0.1 * part.area;
        if (!isFlat || std::abs(part.outwards) >= 0.01 * std::pow(part.area, 1.5)) return part.outwards < 0;
        int axis = 0;
        for (int k = 1; k < 3; ++k)
            if (std::abs(part.facing[k]) > std::abs(part.facing[axis])) axis = k;
        return part.facing[axis] < 0;
    };
    eachCell(all, [&](int i, Cell& cell, const qxLinear::Vector&) {
        const auto [root, side] = parts.find(i);
        if ((side < 0) != isTurned(found[root])) cell.normal = -cell.normal;
    });
}

}  // namespace

void findNormals(Cells& all, int fewest) {
    std::vector<float> pointsNear(all.cells.size());
    std::vector<Cell> found(all.cells);  // others are read meanwhile
    all.eachBlock(2.3F, [&](const Block& block, const Around& around) {
        for (int i = block.first; i < block.last; ++i)
            if (!findNormal(around, found[i], pointsNear[i])) pointsNear[i] = 0;
    });
    all.cells.swap(found);
    if (all.cells.empty()) return;
    takeOutStrays(all, pointsNear, fewest);

    std::vector<Vote> votes = vote(all);
    // Strong votes go first, as join lets the earlier one win. Ties fall back on the cells'
    // numbers, so the result doesn't depend on how the sort is shared out.
    sortParallel(votes, [](const Vote& a, const Vote& b) {
        const float x = std::abs(a.same), y = std::abs(b.same);
        return x != y ? x > y : a.a != b.a ? a.a < b.a : a.b < b.b;
    });
    Parts parts(all.cells.size());
    for (const Vote& each : votes) parts.join(each);
    turnOutwards(all, parts);
}

}  // namespace qxGeom::scans
