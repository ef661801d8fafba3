/*
 * Builds a mesh from cells that carry normals. It estimates signed distances to the surface at the
 * corners of a grid, puts a vertex on each edge where the sign changes, and joins the vertices of
 * each cube into triangles. Distances, settled vertices and the search for strays all rest on
 * look, which fits a sphere to the cells around a place. takeOutStrays belongs before build, relax
 * and trim after it. Distances and vertex numbers are kept per block, while cover and normals run
 * parallel to the mesh's vertices.
 */
#include "meshes/scans/skin.h"

#include <cmath>
#include <limits>
#include <map>
#include <numbers>
#include <utility>

namespace qxGeom::scans {

// ---- How far away the surface is

/// With each cell's points counted from the place (mean p, normal n, number m) and weights w that fade with the distance, the sphere
/// `c + g·x + k x²` fits their sums best where
///     k = ½ (Σw p·n - Σwp·Σwn / W) / (Σw p² - (Σwp)² / W),  g = (Σwn - 2k Σwp) / W,  c = -(Σwp·g + k Σw p²) / W.
Sight Skin::look(const Around& around, const Vector& from) const {
    // Points count within the reach, by the fourth power of a fading weight. The area within the
    // hole radius is summed apart, for the cover, regardless of how many points a cell has.
    const float reach2 = m_reach * m_reach, hole2 = m_hole * m_hole;
    float weights = 0, alongNormals = 0, squares = 0, area = 0;
    Vector places, normals;
    for (size_t i = 0; i < around.size(); ++i) {
        const Vector to = around.places[i] - from;
        const float away2 = to.length2();
        if (away2 < hole2) area += (1 - away2 / hole2) * around.areas[i];
        if (away2 >= reach2) continue;
        float weight = 1 - away2 / reach2;
        weight *= weight;
        weight *= weight * around.counts[i];
        weights += weight;
        places += weight * to;
        normals += weight * around.normals[i];
        alongNormals += weight * dot(to, around.normals[i]);
        squares += weight * away2;
    }
    if (weights <= 1e-6F) return {};

    // This is 0 when all places coincide; the bend is then 0 as well, which leaves a plane.
    const float spread = squares - places.length2() / weights;
    float bend =
        spread > 1e-6F * weights ? 0.5F * (alongNormals - dot(places, normals) / weights) / spread : 0;
    Vector slope = (normals - 2 * bend * places) / weights;
    float above = -(dot(places, slope) + bend * squares) / weights;
    float steepness = slope.length(), root = steepness * steepness - 4 * bend * above;
    if (root < 0 || steepness < 0.1F) {  // no sphere: a plane
        slope = normals / weights;
        above = -dot(places, slope) / weights;
        steepness = slope.length();
        root = steepness * steepness;
        if (steepness < 0.05F) return {};
    }
    const float halfDisc =
        std::numbers::pi_v<float> * hole2 / 2;  // what a full one adds up to, as its rim counts less
    // The nearer solution of the quadratic, in a form that doesn't divide by the bend and so
    // serves planes too. One cell outside a sphere of radius 2, the bend is 0.25, the steepness
    // 1.5 and `above` 1.25: 2.5 / (1.5 + √(2.25 - 1.25)) = 1.
    return {true, 2 * above / (steepness + std::sqrt(root)), slope / steepness, area / halfDisc};
}

void Skin::takeOutStrays() {
    // These are chars because vector<bool> packs its bits, and threads would write into the same
    // byte.
    std::vector<char> isStray(m_cells.cells.size());
    m_cells.eachBlock(m_reach, [&](const Block& block, Around& around) {
        for (size_t i = 0; i < around.size(); ++i) {
            const int number = around.cells[i];
            if (number < block.first || number >= block.last) continue;
            const float count = std::exchange(around.counts[i], 0.F);  // the others decide
            const Sight sight = look(around, around.places[i]);
            around.counts[i] = count;
            // A stray is over half a cell off the surface of the others, or tilted by more than
            // 60° against it, whichever way it faces.
            isStray[number] = !sight.isFound || std::abs(sight.distance) > 0.5F ||
                              std::abs(dot(sight.normal, around.normals[i])) < 0.5F;
        }
    });
    // Counts change only after all cells have been judged, so no verdict depends on the order.
    for (size_t i = 0; i < isStray.size(); ++i)
        if (isStray[i]) m_cells.cells[i].count = 0;
}

// ---- From distances to triangles

constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();

void Skin::findDistances() {
    m_corners.resize(m_cells.blocks.size());
    qxUtil::parallelFor(m_cells.blocks.size(), 8, [&](size_t from, size_t to) {
        Around around;
        for (size_t b = from; b < to; ++b) {
            float* const distances = m_corners[b].distances;
            std::fill_n(distances, kCorners, kUnknown);
            m_cells.collect(m_cells.blocks[b], m_reach, around);
            bool isNear[kCorners] = {};  // a surface can pass between a cell's corners and the next ones
            for (const Vector& place : around.places) {
                int low[3], high[3];
                for (int k = 0; k < 3; ++k) {
                    const int cell = int(std::floor(place[k]));
                    // Marks corners from one below the cell to two above it, clipped to this
                    // block. Along an axis, a place at 4.3 marks only 3, while one at 5.3 has its
                    // low 4 above its high 3 and marks nothing.
                    low[k] = std::max(0, cell - 1), high[k] = std::min(kSide - 1, cell + 2);
                }
                for (int x = low[0]; x <= high[0]; ++x)
                    for (int y = low[1]; y <= high[1]; ++y)
                        for (int z = low[2]; z <= high[2]; ++z) isNear[(x * kSide + y) * kSide + z] = true;
            }
            for (int c = 0; c < kCorners; ++c) {
                if (!isNear[c]) continue;
                const Sight sight = look(around, Vector(c / 16, c / 4 % 4, c % 4));
                if (sight.isFound && std::abs(sight.distance) < 2.5F) distances[c] = sight.distance;
            }
        }
    });
}

/// The corner may lie in the next block.
Skin::CornerPlace Skin::cornerAt(size_t block, int x, int y, int z) const {
    // Coordinates start at 0 and may pass the end of the block. (4, 2, 3) gives neighbour 13 + 9 =
    // 22, the next block along x, and in it corner (0 · 4 + 2) · 4 + 3 = 11. Callers have to check
    // for block -1, where there is no neighbour.
    const int neighbour = 13 + 9 * (x >= kSide) + 3 * (y >= kSide) + (z >= kSide);
    return {m_cells.blocks[block].neighbours[neighbour],
            ((x % kSide) * kSide + y % kSide) * kSide + z % kSide};
}
float Skin::distanceAt(size_t block, int x, int y, int z) const {
    const CornerPlace at = cornerAt(block, x, y, z);
    return at.block < 0 ? kUnknown : m_corners[at.block].distances[at.corner];
}

/// Puts a vertex onto the surface, near a place.
void Skin::settle(const Around& around, const Block& block, int vertex, Vector place) {
    Sight sight;
    // The second look starts from the corrected place and so refines the first. Steps are held to
    // half a cell, so that a poor fit can't throw the vertex far off.
    for (int i = 0; i < 2; ++i) {
        sight = look(around, place);
        if (!sight.isFound) break;
        place -= std::clamp(sight.distance, -0.5F, 0.5F) * sight.normal;
    }
    mesh.vertices[vertex] = m_cells.toScan(block, place);
    m_cover[vertex] = sight.cover;
    m_normals[vertex] = sight.normal;
}

// Vertices are numbered in two steps, so that blocks can work in parallel: each block counts its
// own from 0, then the summed counts shift them to their places in the mesh. Those of block b lie
// from m_firstVertex[b] up to, but without, m_firstVertex[b + 1], which relax relies on.
void Skin::makeVertices() {
    const size_t count = m_cells.blocks.size();
    std::vector<int> counts(count);
    qxUtil::parallelFor(count, 64, [&](size_t b) {
        for (int c = 0; c < kCorners; ++c)
            for (int axis = 0; axis < 3; ++axis) {
                const float from = m_corners[b].distances[c];
                const float to =
                    distanceAt(b, c / 16 + (axis == 0), c / 4 % 4 + (axis == 1), c % 4 + (axis == 2));
                // A distance of 0 counts as above, as it does in the patterns of makeTriangles, so
                // both agree on which edges are cut.
                const bool crosses = !std::isnan(from) && !std::isnan(to) && (from < 0) != (to < 0);
                m_corners[b].vertices[c][axis] = crosses ? counts[b]++ : -1;
            }
    });
    m_firstVertex.assign(count + 1, 0);
    for (size_t b = 0; b < count; ++b) m_firstVertex[b + 1] = m_firstVertex[b] + counts[b];
    const int total = m_firstVertex[count];
    mesh.vertices.resize(total);
    m_cover.resize(total);
    m_normals.resize(total);
    qxUtil::parallelFor(count, 8, [&](size_t first, size_t last) {
        Around around;
        for (size_t b = first; b < last; ++b) {
            if (counts[b] == 0) continue;
            // Needs one cell more than the reach, as edges lead up to the corners of the next
            // block and settle may move the vertex further.
            m_cells.collect(m_cells.blocks[b], m_reach + 1, around);
            for (int c = 0; c < kCorners; ++c)
                for (int axis = 0; axis < 3; ++axis) {
                    int& vertex = m_corners[b].vertices[c][axis];
                    if (vertex < 0) continue;
                    vertex += m_firstVertex[b];
                    Vector place(c / 16, c / 4 % 4, c % 4);
                    const float from = m_corners[b].distances[c];
                    const float to =
                        distanceAt(b, c / 16 + (axis == 0), c / 4 % 4 + (axis == 1), c % 4 + (axis == 2));
                    // From -0.3 to 0.6 the surface is crossed at -0.3 / -0.9, a third of the way.
                    // The signs differ, so the divisor isn't 0. The limits keep vertices on edges
                    // that meet in a corner from starting at the same place.
                    place[axis] += std::clamp(from / (from - to), 0.02F, 0.98F);
                    settle(around, m_cells.blocks[b], vertex, place);
                }
        }
    });
}

namespace {

/// For each pattern of corners below the surface (4x + 2y + z is a corner's bit) the loops of edges in which the surface cuts the
/// cube. An edge is three times its lower corner, plus its axis. Where a face leaves a choice, the corners below stay apart: so
/// neighbours agree.
using Loops = std::array<std::vector<std::vector<int>>, 256>;

// The corners must differ in just one bit. 3 and 7 differ in 4, which is the x axis, so their edge
// is 3 · 3 + 0 = 9.
int edgeBetween(int a, int b) {
    const int axisBit = a ^ b;
    return 3 * std::min(a, b) + (axisBit == 4 ? 0 : axisBit == 2 ? 1 : 2);
}

Loops makeLoops() {
    constexpr int kFaces[6][4] = {
        // each around, as seen from outside
        {0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1}, {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}};
    Loops loops;
    for (int pattern = 0; pattern < 256; ++pattern) {
        const auto isBelow = [pattern](int corner) { return (pattern >> corner & 1) != 0; };
        std::map<int, int> next;
        for (const auto& face : kFaces)
            for (int k = 0; k < 4; ++k) {
                // Around a face, each run of corners below is one cut, linked from the edge where
                // it ends to the edge where it starts. Two diagonal corners make two runs. The
                // face on the other side of an edge passes it in the opposite direction, so the
                // start of one run is the end of another and the links close into loops.
                const int before = face[k], first = face[(k + 1) % 4];
                if (isBelow(before) || !isBelow(first)) continue;
                int last = (k + 1) % 4;
                while (isBelow(face[(last + 1) % 4])) last = (last + 1) % 4;
                next[edgeBetween(face[last], face[(last + 1) % 4])] = edgeBetween(before, first);
            }
        while (!next.empty()) {
            std::vector<int> loop;
            for (auto at = next.begin(); at != next.end();) {
                const int to = at->second;
                loop.push_back(at->first);
                next.erase(at);
                at = next.find(to);
            }
            // After this, triangles face away from the corners below. With only corner 0 below,
            // the loop becomes 1, 2, 0: its edges along y, z and x.
            std::reverse(loop.begin(), loop.end());
            loops[pattern].push_back(std::move(loop));
        }
    }
    return loops;
}

/// 1 for triangles with equal sides, 0 for those without area.
float quality(const Vector& a, const Vector& b, const Vector& c) {
    const float sides = (b - a).length2() + (c - b).length2() + (a - c).length2();
    return sides > 0 ? 2 * std::numbers::sqrt3_v<float> * cross(b - a, c - a).length() / sides : 0;
}

}  // namespace

/// As the fan whose worst triangle is best.
void Skin::addLoop(const std::vector<int>& vertices, std::vector<Triangle>& triangles) const {
    const size_t count = vertices.size();
    size_t best = 0;
    // Lower than any quality, so that even a loop without area gets a fan.
    float bestQuality = -1;
    for (size_t from = 0; from < (count > 3 ? count : 1); ++from) {
        float worst = 1;
        for (size_t i = 1; i + 1 < count; ++i)
            worst = std::min(worst, quality(vertex(vertices[from]), vertex(vertices[(from + i) % count]),
                                            vertex(vertices[(from + i + 1) % count])));
        if (worst <= bestQuality) continue;
        bestQuality = worst;
        best = from;
    }
    for (size_t i = 1; i + 1 < count; ++i)
        triangles.push_back({vertices[best], vertices[(best + i) % count], vertices[(best + i + 1) % count]});
}

void Skin::makeTriangles() {
    static const Loops loops = makeLoops();
    std::vector<std::vector<Triangle>> made(m_cells.blocks.size());
    qxUtil::parallelFor(made.size(), 16, [&](size_t b) {
        std::vector<int> vertices;
        for (int c = 0; c < kCorners; ++c) {
            CornerPlace corners[8];
            int pattern = 0;
            bool isWhole = true;
            for (int k = 0; k < 8 && isWhole; ++k) {
                corners[k] = cornerAt(b, c / 16 + (k >> 2), c / 4 % 4 + (k >> 1 & 1), c % 4 + (k & 1));
                const float distance = corners[k].block < 0
                                           ? kUnknown
                                           : m_corners[corners[k].block].distances[corners[k].corner];
                isWhole = !std::isnan(distance);
                pattern |= (distance < 0) << k;
            }
            if (!isWhole) continue;
            for (const std::vector<int>& loop : loops[pattern]) {
                vertices.clear();
                for (const int edge : loop) {
                    const CornerPlace& corner = corners[edge / 3];
                    // An edge's vertex is kept at its lower corner, which may lie in another
                    // block, so makeVertices must be done with all blocks. The loops hold only cut
                    // edges, so the number is never -1.
                    vertices.push_back(m_corners[corner.block].vertices[corner.corner][edge % 3]);
                }
                addLoop(vertices, made[b]);
            }
        }
    });
    for (const auto& each : made) mesh.triangles.insert(mesh.triangles.end(), each.begin(), each.end());
}

void Skin::build() {
    findDistances();
    makeVertices();
    makeTriangles();
}

// ---- Better triangles

void Skin::relax(int passes) {
    const size_t count = mesh.vertices.size();
    const MeshAdjVertices triangles(mesh);
    // Each pass reads the old places and writes the new ones here, so threads don't see neighbours
    // that have already moved.
    std::vector<Float3> moved(count);
    for (int pass = 0; pass < passes; ++pass) {
        qxUtil::parallelFor(count, 2000, [&](size_t v) {
            moved[v] = mesh.vertices[v];
            const Vector from = vertex(int(v));
            Vector sum;
            float weights = 0;
            for (const int32_t t : triangles.around(int32_t(v))) {
                const auto& [a, b, c] = mesh.triangles[t];
                const Vector toA = vertex(a) - from, toB = vertex(b) - from, toC = vertex(c) - from;
                const float weight = cross(toB - toA, toC - toA).length();
                sum += (weight / 3) * (toA + toB + toC);
                weights += weight;
            }
            if (weights <= 0) return;
            // Drops the part along the normal, which would shrink round shapes: with the normal
            // (0, 0, 1), a step of (0.2, 0, 0.1) becomes (0.2, 0, 0).
            const Vector step = sum / weights, along = step - m_normals[v] * dot(m_normals[v], step);
            for (int k = 0; k < 3; ++k) moved[v][k] += along[k];
        });
        mesh.vertices.swap(moved);
    }
    // Straight steps lead off a curved surface, so the vertices are settled again, which also
    // renews their cover and normals. They are found by their block's range of numbers, so this
    // has to happen before trim cuts the mesh.
    qxUtil::parallelFor(m_cells.blocks.size(), 8, [&](size_t first, size_t last) {
        Around around;
        for (size_t b = first; b < last; ++b) {
            if (m_firstVertex[b] == m_firstVertex[b + 1]) continue;
            const Block& block = m_cells.blocks[b];
            m_cells.collect(block, m_reach + 1, around);
            for (int v = m_firstVertex[b]; v < m_firstVertex[b + 1]; ++v)
                settle(around, block, v, m_cells.fromScan(block, mesh.vertices[v]));
        }
    });
}

void Skin::trim(size_t fewest) {
    if (mesh.vertices.empty()) return;
    // A copy, as nth_element reorders and m_cover must keep matching the vertices. With a hole
    // radius of 3, the cut lies at 0.5 + 0.113 = 0.613 of the median cover.
    std::vector<float> sorted(m_cover);
    const auto usual = sorted.begin() + std::ptrdiff_t(sorted.size() / 2);
    std::nth_element(sorted.begin(), usual, sorted.end());
    // At the border half a disc is covered; cells reach half their width beyond it.
    cutAtBorder(mesh, m_cover, (0.5F + 0.34F / m_hole) * *usual);
    // Comes after the cut, which can separate small pieces from the rest.
    dropSmallParts(mesh, fewest);
}

}  // namespace qxGeom::scans
