/*
 * Groups edge ends into corners, links pairs of ends across which one fillet carries on, and
 * follows these links to string edges into runs. Ends are linked where an edge just goes on, or
 * beside the odd one of three; other corners link nothing, so runs stop there. All links are made
 * before the first walk, as that goes back along them to find where a run begins.
 */
#include "shapes/fillets/round_runs.h"

#include <algorithm>
#include <map>
#include <optional>

using qxLinear::Point;

namespace {

struct End {
    int edge;
    bool atEnd;
    auto operator<=>(const End&) const = default;
};
struct Corner {
    Point at;
    std::vector<End> ends;
};

// An end joins the first corner nearer than the reach. The corner keeps the place of its first
// end, so the order of edges can decide how ends group.
std::vector<Corner> cornersOf(std::span<const RoundCourse> edges, double reach) {
    std::vector<Corner> corners;
    for (int i = 0; i < static_cast<int>(edges.size()); ++i)
        for (const bool atEnd : {false, true}) {
            if (!edges[i].hasCorners) continue;
            const Point& place = edges[i].ends[atEnd];
            const auto isHere = [&](const Corner& corner) { return distance(corner.at, place) < reach; };
            auto corner = std::ranges::find_if(corners, isHere);
            if (corner == corners.end()) corner = corners.insert(corner, {place, {}});
            corner->ends.push_back({i, atEnd});
        }
    return corners;
}

/// Whether both balls lie on the same side of the face that the edges have in common; nothing without one.
std::optional<bool> agree(const RoundCourse& a, const RoundCourse& b) {
    for (const int i : {0, 1})
        for (const int j : {0, 1})
            if (a.faces[i] == b.faces[j]) return a.isInside[i] == b.isInside[j];
    return std::nullopt;
}

/// The edge's fillet is wider than those of the others: a ball can roll round it.
bool isWide(const RoundCourse& edge, const RoundCourse& a, const RoundCourse& b) {
    constexpr double kWide = 1.001;  // a ball fills one of its own size
    // A varying radius, given as 0, fails here for any of the three. With 2 at both others, the
    // edge needs at least 2.002.
    return a.radius > 0 && std::abs(a.radius - b.radius) <= 1e-9 * a.radius &&
           edge.radius >= kWide * a.radius;
}

/// The one of three that disagrees with the others, or is much wider.
std::optional<int> oddOf(std::span<const RoundCourse> edges, const Corner& corner) {
    if (corner.ends.size() != 3) return std::nullopt;
    for (int odd = 0; odd < 3; ++odd) {
        const RoundCourse &own = edges[corner.ends[odd].edge], &a = edges[corner.ends[(odd + 1) % 3].edge],
                          &b = edges[corner.ends[(odd + 2) % 3].edge];
        const auto alike = agree(own, a);
        // Each pair has to share a face. If this edge differs from both others, its radius doesn't
        // matter; if all three agree, only the width decides.
        if (agree(a, b) == true && alike && alike == agree(own, b) && (!*alike || isWide(own, a, b)))
            return odd;
    }
    return std::nullopt;
}

/// Two parts of one edge meet there.
bool goesOn(std::span<const RoundCourse> edges, const Corner& corner) {
    if (corner.ends.size() != 2) return false;
    const End &first = corner.ends[0], &second = corner.ends[1];
    const RoundCourse &a = edges[first.edge], &b = edges[second.edge];
    const bool isTurned = a.grounds[0] != b.grounds[0];
    // Both directions lead away from the corner, so where the edge goes straight on their product
    // is close to -1.
    return first.edge != second.edge && a.grounds[0] == b.grounds[isTurned] &&
           a.grounds[1] == b.grounds[!isTurned] &&
           dot(a.out[first.atEnd], b.out[second.atEnd]) < qxLinear::degreeTol - 1;
}

}  // namespace

std::vector<RoundRun> MS_round_runs(std::span<const RoundCourse> edges, double reach) {
    struct Link {
        End next;
        int odd;
        Point corner;
    };
    std::map<End, Link> links;
    for (const Corner& corner : cornersOf(edges, reach))
        if (goesOn(edges, corner)) {
            links[corner.ends[0]] = {corner.ends[1], -1, corner.at};
            links[corner.ends[1]] = {corner.ends[0], -1, corner.at};
        } else if (const auto odd = oddOf(edges, corner)) {
            const End &a = corner.ends[(*odd + 1) % 3], &b = corner.ends[(*odd + 2) % 3];
            // The odd edge's own end gets no link, so its run stops here.
            links[a] = {b, corner.ends[*odd].edge, corner.at};
            links[b] = {a, corner.ends[*odd].edge, corner.at};
        }

    std::vector<RoundRun> runs;
    std::vector<bool> isTaken(edges.size(), false);
    for (int i = 0; i < static_cast<int>(edges.size()); ++i) {
        if (isTaken[i]) continue;
        RoundRun& run = runs.emplace_back();
        // The end by which the walk quits an edge, opposite to the one where it came in. If edges
        // 0 and 1 meet at their starts, going back from 0 stops at the end of 1, and the run is 1
        // reversed, then 0.
        End leaving{i, false};  // back to where it begins, then on to its end
        for (auto link = links.find(leaving); link != links.end(); link = links.find(leaving)) {
            leaving = {link->second.next.edge, !link->second.next.atEnd};
            if (leaving.edge == i) break;
        }
        const int first = leaving.edge;
        leaving.atEnd = !leaving.atEnd;
        while (true) {
            isTaken[leaving.edge] = true;
            run.steps.push_back({leaving.edge, !leaving.atEnd, -1, {}});
            const auto link = links.find(leaving);
            if (link == links.end()) break;
            // The last step of an open run keeps -1; in a closed one it holds the joint with the
            // first step.
            run.steps.back().odd = link->second.odd, run.steps.back().corner = link->second.corner;
            leaving = {link->second.next.edge, !link->second.next.atEnd};
            run.isClosed = leaving.edge == first;
            if (isTaken[leaving.edge]) break;
        }
    }
    return runs;
}
