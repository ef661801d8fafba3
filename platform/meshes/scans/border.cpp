// Where a scan ends, and so its mesh has to.
#include <cmath>
#include <numeric>
#include <unordered_map>

#include "meshes/scans/skin.h"

namespace qxGeom::scans {

namespace {

class Cut {
 public:
    Cut(CompactMesh& mesh, const std::vector<float>& cover, float limit)
        : m_mesh(mesh), m_cover(cover), m_limit(limit) {}

    void run() {
        for (const float cover : m_cover) m_sides.push_back(cover >= m_limit ? 1 : -1);
        moveOntoCut();
        std::vector<Triangle> triangles;
        triangles.swap(m_mesh.triangles);
        for (const Triangle& each : triangles) add(each);
    }

 private:
    /// How far along the edge the cut is.
    float shareAt(int32_t from, int32_t to) const {
        return std::clamp((m_limit - m_cover[from]) / (m_cover[to] - m_cover[from]), 0.F, 1.F);
    }
    Float3 pointOn(int32_t from, int32_t to, float share) const {
        Float3 point = m_mesh.vertices[from];
        for (int k = 0; k < 3; ++k) point[k] += share * (m_mesh.vertices[to][k] - point[k]);
        return point;
    }

    void moveOntoCut() {
        constexpr float kClose = 0.35F;
        struct Move {
            float share;
            int32_t to;
        };
        std::unordered_map<int32_t, Move> moves;
        const auto note = [&](int32_t from, int32_t to) {
            const float share = shareAt(from, to);
            if (share > kClose) return;
            const auto [known, isNew] = moves.emplace(from, Move{share, to});
            const Move& best = known->second;
            if (!isNew && (share < best.share || (share == best.share && to < best.to)))
                known->second = {share, to};
        };
        for (const Triangle& each : m_mesh.triangles)
            for (int k = 0; k < 3; ++k) {
                const int32_t a = each[k], b = each[(k + 1) % 3];
                if (m_sides[a] == m_sides[b]) continue;
                note(a, b), note(b, a);
            }
        std::vector<std::pair<int32_t, Float3>> places;
        for (const auto& [from, move] : moves) places.emplace_back(from, pointOn(from, move.to, move.share));
        for (const auto& [vertex, place] : places) {
            m_mesh.vertices[vertex] = place;
            m_sides[vertex] = 0;
        }
    }

    /// A vertex on the cut; both triangles at an edge get the same one.
    int32_t between(int32_t a, int32_t b) {
        if (a > b) std::swap(a, b);
        const auto [known, isNew] = m_between.emplace(int64_t{a} << 32 | b, int32_t(m_mesh.vertices.size()));
        if (isNew) m_mesh.vertices.push_back(pointOn(a, b, shareAt(a, b)));
        return known->second;
    }

    void add(const Triangle& triangle) {
        const auto side = [&](int k) { return m_sides[triangle[k % 3]]; };
        const auto count = [&](int which) {
            return (side(0) == which) + (side(1) == which) + (side(2) == which);
        };
        const int inside = count(1), outside = count(-1);
        if (inside == 0) return;
        if (outside == 0) return m_mesh.triangles.push_back(triangle);
        // Begins with the corner that is alone on its side, or on the cut.
        int first = 0;
        const int alone = inside + outside == 2 ? 0 : inside == 1 ? 1 : -1;
        while (side(first) != alone) ++first;
        const int32_t a = triangle[first], b = triangle[(first + 1) % 3], c = triangle[(first + 2) % 3];
        auto& kept = m_mesh.triangles;
        if (alone == 0) {
            const int32_t bc = between(b, c);
            kept.push_back(m_sides[b] > 0 ? Triangle{a, b, bc} : Triangle{a, bc, c});
            return;
        }
        const int32_t ab = between(a, b), ac = between(a, c);
        if (alone == 1) return kept.push_back({a, ab, ac});
        kept.push_back({ab, b, c});
        kept.push_back({ab, c, ac});
    }

    CompactMesh& m_mesh;
    const std::vector<float>& m_cover;
    const float m_limit;
    std::vector<int8_t> m_sides;  // 1 within the scan, -1 beyond, 0 on the cut
    std::unordered_map<int64_t, int32_t> m_between;
};

}  // namespace

void cutAtBorder(CompactMesh& mesh, const std::vector<float>& cover, float limit) {
    Cut(mesh, cover, limit).run();
}

void dropSmallParts(CompactMesh& mesh, size_t fewest) {
    std::vector<int32_t> above(mesh.vertices.size());
    std::iota(above.begin(), above.end(), 0);
    const auto root = [&](int32_t vertex) {
        while (above[vertex] != vertex) vertex = above[vertex] = above[above[vertex]];
        return vertex;
    };
    for (const Triangle& each : mesh.triangles) {
        above[root(each[0])] = root(each[1]);
        above[root(each[1])] = root(each[2]);
    }
    std::vector<size_t> counts(above.size());
    for (const Triangle& each : mesh.triangles) ++counts[root(each[0])];
    std::erase_if(mesh.triangles, [&](const Triangle& each) { return counts[root(each[0])] < fewest; });

    std::vector<int32_t> numbers(above.size(), -1);
    std::vector<Float3> vertices;
    for (Triangle& each : mesh.triangles)
        for (int32_t& vertex : each) {
            int32_t& number = numbers[vertex];
            if (number < 0) {
                number = int32_t(vertices.size());
                vertices.push_back(mesh.vertices[vertex]);
            }
            vertex = number;
        }
    mesh.vertices.swap(vertices);
}

}  // namespace qxGeom::scans
