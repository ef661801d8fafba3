#include "meshes/cut_lines.h"

#include <algorithm>

namespace qxGeom {

using qxLinear::Point;
using qxLinear::Vector;

bool CutLines::hasCorner(int32_t triangle, int32_t vertex) const {
    const Triangle& t = m_mesh.triangles[triangle];
    return t[0] == vertex || t[1] == vertex || t[2] == vertex;
}
bool CutLines::liesOn(const CutNode& node, int32_t triangle) const {
    if (node.kind == CutNode::Inside) return node.a == triangle;
    return hasCorner(triangle, node.a) && hasCorner(triangle, node.b);
}

int32_t CutLines::add(const CutNode& node, std::vector<int32_t>& near) {
    for (const int32_t known : near)
        if (node.kind == CutNode::Corner || distance(nodes[known].at, node.at) <= m_near.gap) return known;
    near.push_back(int32_t(nodes.size()));
    nodes.push_back(node);
    return near.back();
}

CutNode CutLines::nodeAt(const MeshCoordinate& place) const {
    const Triangle& t = m_mesh.triangles[place.triangle];
    const Point at(place.point);
    CutNode node{CutNode::Inside, place.triangle, -1, 0, {}, at};
    std::ranges::copy(place.weights, node.weights.begin());
    double nearest = m_near.tolerance;
    for (const int32_t corner : t)
        if (const double away = distance(placeOf(corner), at); away <= nearest) {
            nearest = away;
            node = {CutNode::Corner, corner, corner, 0, {}, placeOf(corner), corner};
        }
    if (node.kind == CutNode::Corner) return node;
    for (int k = 0; k < 3; ++k) {
        const auto [a, b] = std::minmax({t[k], t[(k + 1) % 3]});
        const Vector side = placeOf(b) - placeOf(a);
        if (!(side.length2() > 0)) continue;
        const double share = std::clamp(dot(at - placeOf(a), side) / side.length2(), 0.0, 1.0);
        const Point foot = placeOf(a) + side * share;
        if (const double away = distance(foot, at); away <= nearest) {
            nearest = away;
            node = {CutNode::Side, a, b, share, {}, foot};
        }
    }
    return node;
}

int32_t CutLines::add(const CutNode& node) {
    if (node.kind == CutNode::Corner) return add(node, m_onCorners[node.a]);
    if (node.kind == CutNode::Side) return add(node, onSides[sideKey(node.a, node.b)]);
    return add(node, touched[node.a].inside);
}

/// Where a line passes a corner that narrow triangles meet in, it has a place on each of their sides, all next to each other. It
/// goes through the corner.
void CutLines::passCorners(std::vector<CutNode>& places) const {
    const std::vector<CutNode> given = places;
    for (size_t i = 1; i < given.size(); ++i) {
        const CutNode &a = given[i - 1], &b = given[i];
        if (a.kind != CutNode::Side || b.kind != CutNode::Side || distance(a.at, b.at) > m_near.gap) continue;
        const int32_t corner = a.a == b.a || a.a == b.b ? a.a : a.b == b.a || a.b == b.b ? a.b : -1;
        const bool isOneSide = a.a == b.a && a.b == b.b;
        if (corner < 0 || isOneSide || distance(placeOf(corner), a.at) > m_near.width / 2) continue;
        places[i - 1] = places[i] = {CutNode::Corner, corner, corner, 0, {}, placeOf(corner), corner};
    }
}

/// A triangle that two nodes lie on, or -1.
int32_t CutLines::triangleUnder(const CutNode& a, const CutNode& b) const {
    if (a.kind == CutNode::Inside) return liesOn(b, a.a) ? a.a : -1;
    for (const int32_t triangle : m_around.around(a.a))
        if (liesOn(a, triangle) && liesOn(b, triangle)) return triangle;
    return -1;
}

void CutLines::lay(const MeshLine& line) {
    std::vector<CutNode> places;
    for (const MeshCoordinate& place : line)
        if (place.triangle >= 0 && place.triangle < int32_t(m_mesh.triangles.size()))
            places.push_back(nodeAt(place));
    passCorners(places);
    int32_t last = -1;
    for (const CutNode& place : places) {
        const int32_t node = add(place);
        if (last >= 0 && node != last) connect(last, node);
        last = node;
    }
}

void CutLines::connect(int32_t from, int32_t to) {
    const CutNode &a = nodes[from], &b = nodes[to];
    const int32_t triangle = triangleUnder(a, b);
    if (triangle < 0) {
        ++gaps;
        return;
    }
    if (a.kind != CutNode::Inside && b.kind != CutNode::Inside) {
        const Triangle& t = m_mesh.triangles[triangle];
        for (int k = 0; k < 3; ++k) {
            const auto isOnSide = [&](const CutNode& node) {
                const int32_t c = t[k], d = t[(k + 1) % 3];
                return (node.a == c || node.a == d) && (node.b == c || node.b == d);
            };
            if (!isOnSide(a) || !isOnSide(b)) continue;
            alongSides.emplace_back(from, to);
            return;
        }
    }
    touched[triangle].lines.emplace_back(from, to);
}

void CutLines::finish() {
    for (auto& [side, along] : onSides) {
        std::ranges::sort(along, {}, [&](int32_t node) { return nodes[node].share; });
        const CutNode& node = nodes[along[0]];
        for (const int32_t triangle : m_around.around(node.a))
            if (hasCorner(triangle, node.b)) touched[triangle];
    }
}

}  // namespace qxGeom
