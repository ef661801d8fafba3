// Faces that users edit, and which of them meet along which edges: the cages of subdivision bodies, and patchworks of surfaces. A
// mesh is a value. Copies share what neither has changed, so a state that undo keeps costs microseconds.
//
// Each side of a face is a half-edge. They run from corner to corner; that of the neighbour, the twin, runs the other way. Vertices,
// half-edges and faces are numbers, and keep them whatever becomes of the others.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "base/shared_pages.h"

namespace qxGeom {

constexpr int32_t kNone = -1;

template <class VertexData, class EdgeData, class FaceData>
class HalfEdgeMesh {
 public:
    int32_t vertexCount() const { return m_vertexCount; }
    int32_t edgeCount() const { return m_edgeCount; }  ///< half-edges
    int32_t faceCount() const { return m_faceCount; }
    /// All numbers are below these. What was removed leaves a gap until `compact`.
    int32_t vertexEnd() const { return int32_t(m_vertices.size()); }
    int32_t edgeEnd() const { return int32_t(m_edges.size()); }
    int32_t faceEnd() const { return int32_t(m_faces.size()); }
    bool hasVertex(int32_t v) const { return v >= 0 && v < vertexEnd() && m_vertices[v].first != kGone; }
    bool hasEdge(int32_t e) const { return e >= 0 && e < edgeEnd() && m_edges[e].from != kGone; }
    bool hasFace(int32_t f) const { return f >= 0 && f < faceEnd() && m_faces[f].first != kGone; }

    const VertexData& vertex(int32_t v) const { return m_vertices[v].data; }
    const EdgeData& edge(int32_t e) const { return m_edges[e].data; }
    const FaceData& face(int32_t f) const { return m_faces[f].data; }
    VertexData& editVertex(int32_t v) { return m_vertices.edit(v).data; }
    EdgeData& editEdge(int32_t e) { return m_edges.edit(e).data; }
    FaceData& editFace(int32_t f) { return m_faces.edit(f).data; }

    int32_t from(int32_t e) const { return m_edges[e].from; }
    int32_t to(int32_t e) const { return from(next(e)); }
    int32_t next(int32_t e) const { return m_edges[e].next; }
    int32_t previous(int32_t e) const { return m_edges[e].previous; }
    int32_t twin(int32_t e) const { return m_edges[e].twin; }  ///< kNone on a border
    int32_t faceOf(int32_t e) const { return m_edges[e].face; }
    int32_t firstEdge(int32_t f) const {
        return m_faces[f].first;
    }  ///< the one that starts at the first corner
    /// Any half-edge that starts at the vertex; kNone for a vertex without faces.
    int32_t anyFrom(int32_t v) const { return m_vertices[v].first; }

    /// The sides of a face, in order.
    template <class Visit>
    void eachSide(int32_t f, Visit visit) const {
        const int32_t first = firstEdge(f);
        int32_t e = first;
        do {
            const int32_t following = next(e);
            visit(e);
            e = following;
        } while (e != first);
    }
    int32_t sideCount(int32_t f) const {
        int32_t count = 0;
        eachSide(f, [&](int32_t) { ++count; });
        return count;
    }
    std::vector<int32_t> corners(int32_t f) const {
        std::vector<int32_t> list;
        eachSide(f, [&](int32_t e) { list.push_back(from(e)); });
        return list;
    }
    /// The half-edges that start at a vertex, one to each face there; in no order.
    template <class Visit>
    void eachFrom(int32_t v, Visit visit) const {
        for (int32_t e = m_vertices[v].first; e != kNone;) {
            const int32_t following = m_edges[e].beside;
            visit(e);
            e = following;
        }
    }
    template <class Visit>
    void eachVertex(Visit visit) const {
        for (int32_t v = 0; v < vertexEnd(); ++v)
            if (hasVertex(v)) visit(v);
    }
    template <class Visit>
    void eachFace(Visit visit) const {
        for (int32_t f = 0; f < faceEnd(); ++f)
            if (hasFace(f)) visit(f);
    }
    /// Those that hang together over edges, each with its faces in order. The first one has the first face.
    std::vector<std::vector<int32_t>> parts() const {
        std::vector<std::vector<int32_t>> all;
        std::vector<char> isKnown(size_t(faceEnd()), 0);
        eachFace([&](int32_t start) {
            if (isKnown[start]) return;
            std::vector<int32_t>& part = all.emplace_back(1, start);
            isKnown[start] = 1;
            for (size_t i = 0; i < part.size(); ++i)
                eachSide(part[i], [&](int32_t e) {
                    if (twin(e) == kNone || std::exchange(isKnown[faceOf(twin(e))], 1)) return;
                    part.push_back(faceOf(twin(e)));
                });
            std::sort(part.begin(), part.end());
        });
        return all;
    }
    /// The half-edge from one vertex to the other, or kNone.
    int32_t find(int32_t a, int32_t b) const {
        // Whoever has fewer neighbours ends the search: the middle of a disc may have thousands.
        for (int32_t x = anyFrom(a), y = anyFrom(b); x != kNone && y != kNone;
             x = m_edges[x].beside, y = m_edges[y].beside) {
            if (to(x) == b) return x;
            if (from(previous(y)) == a) return previous(y);
        }
        return kNone;
    }

    /// The faces at a vertex lie in fans: each begins at a border, or closes. The first half-edge of each.
    std::vector<int32_t> fans(int32_t v) const {
        std::vector<int32_t> all, firsts;
        eachFrom(v, [&](int32_t e) { all.push_back(e); });
        std::sort(all.begin(), all.end());
        std::vector<char> isKnown(all.size(), 0);
        for (const bool closed : {false, true})
            for (size_t i = 0; i < all.size(); ++i) {
                if (isKnown[i] || (!closed && twin(all[i]) != kNone)) continue;
                firsts.push_back(all[i]);
                eachInFan(all[i], [&](int32_t e) {
                    isKnown[std::lower_bound(all.begin(), all.end(), e) - all.begin()] = 1;
                });
            }
        return firsts;
    }
    /// From one half-edge that starts at a vertex to those that follow it there, counter-clockwise.
    template <class Visit>
    void eachInFan(int32_t first, Visit visit) const {
        int32_t e = first;
        do {
            visit(e);
            e = twin(previous(e));
        } while (e != kNone && e != first);
    }

    int32_t addVertex(const VertexData& data = {}) {
        m_vertices.push_back({data, kNone});
        ++m_vertexCount;
        return vertexEnd() - 1;
    }
    /// Joins its neighbours. kNone, and nothing has changed, for corners that don't exist or come twice, and where a face
    /// runs along an edge in that direction already.
    int32_t addFace(std::span<const int32_t> corners, const FaceData& data = {}) {
        if (!canAdd(corners)) return kNone;
        std::vector<int32_t> edges;
        for (size_t i = 0; i < corners.size(); ++i) {
            edges.push_back(edgeEnd());
            m_edges.push_back(goneEdge());
        }
        return putFace(corners, edges, data);
    }
    /// For states that were stored: the same with numbers that were theirs, in ascending order. Edges are those of the sides.
    bool restoreVertex(int32_t number, const VertexData& data) {
        if (number < vertexEnd()) return false;
        while (vertexEnd() < number) m_vertices.push_back({{}, kGone});
        return addVertex(data) == number;
    }
    bool restoreFace(int32_t number, std::span<const int32_t> corners, std::span<const int32_t> edges,
                     const FaceData& data = {}) {
        const bool isFree = std::ranges::none_of(edges, [&](int32_t e) { return e < 0 || hasEdge(e); });
        if (number < faceEnd() || edges.size() != corners.size() || !isFree || !canAdd(corners)) return false;
        while (faceEnd() < number) m_faces.push_back({{}, kGone});
        while (edgeEnd() <= std::ranges::max(edges)) m_edges.push_back(goneEdge());
        putFace(corners, edges, data);
        return true;
    }
    /// Its vertices stay.
    void removeFace(int32_t f) {
        std::vector<int32_t> sides;
        eachSide(f, [&](int32_t e) { sides.push_back(e); });
        for (const int32_t e : sides) {
            if (twin(e) != kNone) m_edges.edit(twin(e)).twin = kNone;
            unlistAt(from(e), e);
        }
        for (const int32_t e : sides) m_edges.edit(e) = goneEdge();
        m_faces.edit(f) = {{}, kGone};
        m_edgeCount -= int32_t(sides.size());
        --m_faceCount;
    }
    /// Only without faces.
    void removeVertex(int32_t v) {
        m_vertices.edit(v) = {{}, kGone};
        --m_vertexCount;
    }
    /// A vertex between two faces goes, and the two edges there become one. False, with nothing changed, for others, and where that
    /// would leave a face with two sides or an edge with three faces.
    bool dissolveVertex(int32_t v) {
        const int32_t a = anyFrom(v), b = a == kNone ? kNone : m_edges[a].beside;
        if (b == kNone || m_edges[b].beside != kNone || twin(previous(a)) != b || twin(previous(b)) != a)
            return false;
        const int32_t before[] = {previous(a), previous(b)};
        if (sideCount(faceOf(a)) == 3 || sideCount(faceOf(b)) == 3) return false;
        if (find(from(before[0]), to(a)) != kNone || find(from(before[1]), to(b)) != kNone) return false;
        for (const int32_t e : {a, b}) {
            const int32_t last = previous(e), following = next(e);
            m_edges.edit(last).next = following;
            m_edges.edit(following).previous = last;
            if (firstEdge(faceOf(e)) == e) m_faces.edit(faceOf(e)).first = following;
            m_edges.edit(e) = goneEdge();
        }
        m_edges.edit(before[0]).twin = before[1];
        m_edges.edit(before[1]).twin = before[0];
        m_edgeCount -= 2;
        removeVertex(v);
        return true;
    }
    /// A copy of the vertex takes over one of its fans.
    int32_t splitFan(int32_t first) {
        const int32_t old = from(first), v = addVertex(vertex(old));
        eachInFan(first, [&](int32_t e) {
            unlistAt(old, e);
            m_edges.edit(e).from = v;
            listAt(v, e);
        });
        return v;
    }

    /// All faces run the other way round, from the same first corner. Half-edges stay in theirs, and start where they ended.
    void turnRound() {
        std::vector<int32_t> ends(size_t(edgeEnd()), kNone);
        for (int32_t e = 0; e < edgeEnd(); ++e)
            if (hasEdge(e)) ends[e] = to(e);
        eachFace([&](int32_t f) { m_faces.edit(f).first = previous(firstEdge(f)); });
        eachVertex([&](int32_t v) { m_vertices.edit(v).first = kNone; });
        for (int32_t e = 0; e < edgeEnd(); ++e) {
            if (!hasEdge(e)) continue;
            HalfEdge& edge = m_edges.edit(e);
            edge.from = ends[e];
            std::swap(edge.next, edge.previous);
            listAt(ends[e], e);
        }
    }

    /// The new numbers of old ones; kNone for what was gone.
    struct Numbers {
        std::vector<int32_t> vertices, edges, faces;
    };
    /// Closes the gaps that removed ones have left. The order stays.
    Numbers compact() {
        Numbers to;
        HalfEdgeMesh mesh;
        const auto number = [](auto& list, int32_t count, const auto& isThere) {
            list.assign(count, kNone);
            for (int32_t i = 0, n = 0; i < count; ++i)
                if (isThere(i)) list[i] = n++;
        };
        number(to.vertices, vertexEnd(), [&](int32_t v) { return hasVertex(v); });
        number(to.edges, edgeEnd(), [&](int32_t e) { return hasEdge(e); });
        number(to.faces, faceEnd(), [&](int32_t f) { return hasFace(f); });
        const auto edge = [&](int32_t e) { return e == kNone ? kNone : to.edges[e]; };
        eachVertex([&](int32_t v) { mesh.m_vertices.push_back({vertex(v), edge(anyFrom(v))}); });
        eachFace([&](int32_t f) { mesh.m_faces.push_back({face(f), edge(firstEdge(f))}); });
        for (int32_t e = 0; e < edgeEnd(); ++e) {
            if (!hasEdge(e)) continue;
            const HalfEdge& old = m_edges[e];
            mesh.m_edges.push_back({old.data, to.vertices[old.from], edge(old.next), edge(old.previous),
                                    edge(old.twin), to.faces[old.face], edge(old.beside)});
        }
        mesh.m_vertexCount = m_vertexCount;
        mesh.m_edgeCount = m_edgeCount;
        mesh.m_faceCount = m_faceCount;
        *this = std::move(mesh);
        return to;
    }

    /// Where two states differ: in data or neighbours of a vertex, a half-edge or a face.
    template <class Vertex, class Edge, class Face>
    void eachDifference(const HalfEdgeMesh& other, Vertex vertex, Edge edge, Face face) const {
        m_vertices.eachDifference(other.m_vertices, [&](size_t i) { vertex(int32_t(i)); });
        m_edges.eachDifference(other.m_edges, [&](size_t i) { edge(int32_t(i)); });
        m_faces.eachDifference(other.m_faces, [&](size_t i) { face(int32_t(i)); });
    }
    bool operator==(const HalfEdgeMesh& other) const {
        bool isSame = true;
        const auto note = [&](int32_t) { isSame = false; };
        eachDifference(other, note, note, note);
        return isSame;
    }
    /// How many bytes this state takes beside the other one.
    size_t bytesBeside(const HalfEdgeMesh& other) const {
        return 64 * (m_vertices.pagesNotIn(other.m_vertices) * sizeof(Vertex) +
                     m_edges.pagesNotIn(other.m_edges) * sizeof(HalfEdge) +
                     m_faces.pagesNotIn(other.m_faces) * sizeof(Face));
    }

 private:
    static constexpr int32_t kGone = -2;
    struct Vertex {
        VertexData data{};
        int32_t first = kNone;
        bool operator==(const Vertex&) const = default;
    };
    struct HalfEdge {
        EdgeData data{};
        int32_t from, next, previous, twin, face;
        int32_t beside;  ///< another one that starts at the same vertex
        bool operator==(const HalfEdge&) const = default;
    };
    struct Face {
        FaceData data{};
        int32_t first = kNone;
        bool operator==(const Face&) const = default;
    };
    static HalfEdge goneEdge() { return {{}, kGone, kNone, kNone, kNone, kNone, kNone}; }

    bool canAdd(std::span<const int32_t> corners) const {
        const size_t n = corners.size();
        if (n < 3) return false;
        std::vector<int32_t> sorted(corners.begin(), corners.end());
        std::sort(sorted.begin(), sorted.end());
        if (std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end()) return false;
        if (!std::all_of(sorted.begin(), sorted.end(), [&](int32_t v) { return hasVertex(v); })) return false;
        for (size_t i = 0; i < n; ++i)
            if (find(corners[i], corners[(i + 1) % n]) != kNone) return false;
        return true;
    }
    int32_t putFace(std::span<const int32_t> corners, std::span<const int32_t> edges, const FaceData& data) {
        const int32_t f = faceEnd();
        const size_t n = corners.size();
        m_faces.push_back({data, edges[0]});
        for (size_t i = 0; i < n; ++i) {
            const int32_t twin = find(corners[(i + 1) % n], corners[i]);
            m_edges.edit(edges[i]) = {{}, corners[i], edges[(i + 1) % n], edges[(i + n - 1) % n], twin,
                                      f,  kNone};
            if (twin != kNone) m_edges.edit(twin).twin = edges[i];
        }
        for (size_t i = 0; i < n; ++i) listAt(corners[i], edges[i]);
        m_edgeCount += int32_t(n);
        ++m_faceCount;
        return f;
    }
    void listAt(int32_t v, int32_t e) {
        m_edges.edit(e).beside = anyFrom(v);
        m_vertices.edit(v).first = e;
    }
    void unlistAt(int32_t v, int32_t e) {
        const int32_t rest = m_edges[e].beside;
        if (anyFrom(v) == e) {
            m_vertices.edit(v).first = rest;
            return;
        }
        int32_t before = anyFrom(v);
        while (m_edges[before].beside != e) before = m_edges[before].beside;
        m_edges.edit(before).beside = rest;
    }

    qx::SharedPages<Vertex> m_vertices;
    qx::SharedPages<HalfEdge> m_edges;
    qx::SharedPages<Face> m_faces;
    int32_t m_vertexCount = 0, m_edgeCount = 0, m_faceCount = 0;
};

}  // namespace qxGeom
