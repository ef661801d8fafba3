/*
 * Lays one cage onto another by walking both in step, half-edge by half-edge, and keeps the best
 * of the ways that fit. matchFrom spreads from a given pair of half-edges across their twins and
 * gives up at the first contradiction. matchCages holds one start in the first cage, tries it
 * against the candidates in the other, and ranks the results by creases that differ, then by
 * distance.
 */
#include "modelling/cage_match.h"

using qxDGA::CageMatch;
using qxDGD::SubdivControlCage;
using qxGeom::kNone;

namespace {

/// Starts with a half-edge of each cage. Empty where they aren't built alike.
CageMatch matchFrom(const SubdivControlCage& cage, int32_t start, const SubdivControlCage& other,
                    int32_t otherStart) {
    CageMatch match{std::vector<int32_t>(size_t(cage.vertexEnd()), kNone), 0, 0};
    std::vector<int32_t>& vertices = match.vertices;
    std::vector<int32_t> edges(size_t(cage.edgeEnd()), kNone), takenBy(size_t(other.vertexEnd()), kNone);
    std::vector<std::pair<int32_t, int32_t>> open = {{start, otherStart}};
    int32_t faces = 0;
    while (!open.empty()) {
        auto [e, its] = open.back();
        open.pop_back();
        if (edges[e] != kNone) {
            if (edges[e] != its) return {};
            continue;
        }
        if (cage.sideCount(cage.faceOf(e)) != other.sideCount(other.faceOf(its))) return {};
        for (++faces; edges[e] == kNone; e = cage.next(e), its = other.next(its)) {
            const int32_t v = cage.from(e), there = other.from(its);
            if (vertices[v] == kNone && takenBy[there] == kNone) vertices[v] = there, takenBy[there] = v;
            // Fails in two cases: v already stands for another vertex, or `there` is taken by
            // another one, which leaves v at kNone. So no two vertices share a partner.
            if (vertices[v] != there) return {};
            edges[e] = its;
            match.otherCreases += (cage.edge(e) > 0) != (other.edge(its) > 0);
            if (cage.twin(e) == kNone) continue;
            // The first cage may end where the other goes on, but not the other way round.
            if (other.twin(its) == kNone) return {};
            open.emplace_back(cage.twin(e), other.twin(its));
        }
    }
    // Faces that can't be reached across edges from the start leave the count short, and the match
    // is dropped.
    return faces == cage.faceCount() ? match : CageMatch();
}

}  // namespace

qxDGA::CageMatch qxDGA::matchCages(const SubdivControlCage& cage, std::span<const qxLinear::Point> places,
                                   const SubdivControlCage& other) {
    // Whole cages have their borders in common, which leaves few places to start.
    const bool isWhole = cage.faceCount() == other.faceCount();
    int32_t start = kNone;
    for (int32_t e = 0; e < cage.edgeEnd() && start == kNone; ++e)
        if (cage.hasEdge(e) && (!isWhole || cage.twin(e) == kNone)) start = e;
    CageMatch best;
    for (int32_t e = 0; e < other.edgeEnd() && start != kNone; ++e) {
        if (!other.hasEdge(e) || (isWhole && other.twin(e) != kNone)) continue;
        CageMatch match = matchFrom(cage, start, other, e);
        for (size_t v = 0; v < match.vertices.size(); ++v)
            if (match.vertices[v] != kNone)
                match.away2 += distance2(places[v], other.vertex(match.vertices[v]));
        if (match && match.isBetterThan(best)) best = std::move(match);
    }
    return best;
}
