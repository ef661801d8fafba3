#include "modelling/panel_layout.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "modelling/face_layout.h"

using namespace qxDGA;
using qxGeom::FlatPoint;

PanelLayout::PanelLayout(const FaceNet& net, const FaceOutline& outline) {
    std::vector<Loop> loops;
    if (!findLoops(net, loops)) return;
    findNodes(net, outline, loops);
    constexpr size_t kFewest = 3;
    const bool isDone = corners.size() >= kFewest &&
                        std::ranges::all_of(loops, [&](const Loop& loop) { return findPanel(net, loop); });
    if (isDone)
        findGroups();
    else
        panels.clear();
}

/// The way round each face. False where one has holes.
bool PanelLayout::findLoops(const FaceNet& net, std::vector<Loop>& loops) const {
    std::map<int, std::map<int32_t, int32_t>> next;
    std::map<int, std::map<std::pair<int32_t, int32_t>, int>> uses;
    const auto forEdges = [&](const auto& visit) {
        for (size_t t = 0; t < net.triangles.size(); ++t)
            for (int k = 0; k < 3; ++k)
                visit(net.corners[t][0].face, net.triangles[t][k], net.triangles[t][(k + 1) % 3]);
    };
    forEdges([&](int face, int32_t a, int32_t b) { ++uses[face][std::minmax(a, b)]; });
    bool isPlain = true;
    forEdges([&](int face, int32_t a, int32_t b) {
        if (uses[face][std::minmax(a, b)] == 1) isPlain = next[face].emplace(a, b).second && isPlain;
    });
    for (const auto& [face, ways] : next) {
        Loop loop{ways.begin()->first};
        for (auto way = ways.begin();
             way != ways.end() && way->second != loop[0] && loop.size() < ways.size();
             way = ways.find(way->second))
            loop.push_back(way->second);
        if (loop.size() != ways.size()) return false;
        loops.push_back(std::move(loop));
    }
    return isPlain && loops.size() > 1;
}

/// Where three faces meet, or two on the outline, or where that turns.
void PanelLayout::findNodes(const FaceNet& net, const FaceOutline& outline, const std::vector<Loop>& loops) {
    std::vector<int> facesAt(net.points.size(), 0);
    for (const Loop& loop : loops)
        for (const int32_t point : loop) ++facesAt[point];
    const std::vector<int32_t> border = net.border();
    std::vector<char> isOnBorder(net.points.size(), 0), isCorner = isOnBorder;
    for (const int32_t point : border) isOnBorder[point] = 1, isCorner[point] = facesAt[point] > 1;
    for (const double at : cageCorners(outline, {}, outline.corners().size()))
        isCorner[*std::ranges::min_element(border, {}, [&](int32_t point) {
            return distance2(net.points[point], outline.pointAt(at));
        })] = 1;
    std::vector<std::pair<double, int32_t>> outer;
    for (int32_t point = 0; point < int32_t(net.points.size()); ++point)
        if (isCorner[point]) outer.emplace_back(outline.nearest(net.points[point]), point);
    std::ranges::sort(outer);
    for (const auto& [at, point] : outer) corners.push_back(at), nodes.push_back(point);
    constexpr int kMeet = 3;
    for (int32_t point = 0; point < int32_t(net.points.size()); ++point)
        if (!isOnBorder[point] && facesAt[point] >= kMeet) nodes.push_back(point);
    for (const int32_t node : nodes) panelsAt.push_back(facesAt[node]);
}

bool PanelLayout::findPanel(const FaceNet& net, const Loop& loop) {
    const auto nodeAt = [&](int32_t point) {
        const auto found = std::ranges::find(nodes, point);
        return found == nodes.end() ? -1 : int(found - nodes.begin());
    };
    std::vector<std::pair<int, size_t>> its;  // with their places in the loop
    for (size_t i = 0; i < loop.size(); ++i)
        if (const int node = nodeAt(loop[i]); node >= 0) its.emplace_back(node, i);
    Panel panel;
    if (its.size() != panel.nodes.size()) return false;
    for (size_t k = 0; k < its.size(); ++k) {
        const auto [node, from] = its[k];
        const auto [next, to] = its[(k + 1) % its.size()];
        Line line{{node, next}, {loop[from]}, 0, int(lines.size())};
        for (size_t i = from; i != to;) {
            i = (i + 1) % loop.size();
            line.length += distance(net.points[line.points.back()], net.points[loop[i]]);
            line.points.push_back(loop[i]);
        }
        const std::vector<int32_t> back(line.points.rbegin(), line.points.rend());
        const auto known = std::ranges::find(lines, back, &Line::points);
        panel.nodes[k] = node, panel.lines[k] = int(known - lines.begin());
        if (known == lines.end()) lines.push_back(std::move(line));
    }
    panels.push_back(panel);
    return true;
}

void PanelLayout::findGroups() {
    for (bool isStill = false; !isStill;) {
        isStill = true;
        for (const Panel& panel : panels)
            for (const int k : {0, 1}) {
                int &a = lines[panel.lines[k]].group, &b = lines[panel.lines[k + 2]].group;
                isStill = isStill && a == b;
                a = b = std::min(a, b);
            }
    }
    std::vector<int> numbers;
    for (const Line& line : lines) numbers.push_back(line.group);
    std::ranges::sort(numbers);
    numbers.erase(std::ranges::unique(numbers).begin(), numbers.end());
    for (Line& line : lines)
        line.group = int(std::ranges::lower_bound(numbers, line.group) - numbers.begin());
    groups = int(numbers.size());
}

std::vector<FlatPoint> PanelLayout::spread(const OutlinePolygon& polygon) const {
    std::vector<FlatPoint> flat(nodes.size(), FlatPoint{});
    for (int k = 0; k < polygon.count(); ++k) flat[k] = polygon.flatCorner(k);
    constexpr int kRounds = 1000;
    for (int round = 0; round < kRounds; ++round) {
        std::vector<FlatPoint> sums(nodes.size(), FlatPoint{});
        std::vector<int> counts(nodes.size(), 0);
        for (const Line& line : lines)
            for (const int end : {0, 1}) {
                const FlatPoint& other = flat[line.nodes[1 - end]];
                FlatPoint& sum = sums[line.nodes[end]];
                sum[0] += other[0], sum[1] += other[1], ++counts[line.nodes[end]];
            }
        for (size_t i = corners.size(); i < nodes.size(); ++i)
            flat[i] = {sums[i][0] / counts[i], sums[i][1] / counts[i]};
    }
    return flat;
}
