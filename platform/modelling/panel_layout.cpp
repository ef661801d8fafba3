#include "modelling/panel_layout.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "modelling/face_layout.h"

using namespace qxDGA;
using qxGeom::FlatPoint;

static constexpr size_t kFewest = 3;  // corners of an outline, and of a panel

static bool hasFourSides(const PanelLayout::Panel& panel) {
    return panel.nodes.size() == 4;
}

PanelLayout::PanelLayout(const FaceNet& net, const FaceOutline& outline) {
    std::vector<Loop> loops;
    if (!findLoops(net, loops)) return;
    const size_t faces = loops.size();
    if (!findHoles(net, outline, loops)) return;
    findNodes(net, outline, loops);
    const bool isDone = corners.size() >= kFewest &&
                        std::ranges::all_of(loops, [&](const Loop& loop) { return findPanel(net, loop); });
    if (!isDone) panels.clear();
    for (size_t i = faces; i < panels.size(); ++i) panels[i].isHole = true;
}

/// The way round each face. False where one touches itself.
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
    for (auto& [face, ways] : next) {
        double most = 0;
        Loop longest;  // the others are holes
        while (!ways.empty()) {
            double length = 0;
            Loop loop;
            for (auto way = ways.begin(); way != ways.end();) {
                const auto [from, to] = *way;
                loop.push_back(from), length += distance(net.points[from], net.points[to]);
                ways.erase(way);
                way = ways.find(to);
            }
            if (length > most) most = length, longest = std::move(loop);
        }
        loops.push_back(std::move(longest));
    }
    return isPlain && loops.size() > 1;
}

/// Where three faces meet, or two on the outline, or where that turns. Without enough of these, they are spread over it.
void PanelLayout::findNodes(const FaceNet& net, const FaceOutline& outline, const std::vector<Loop>& loops) {
    std::vector<int> facesAt(net.points.size(), 0);
    for (const Loop& loop : loops)
        for (const int32_t point : loop) ++facesAt[point];
    const std::vector<int32_t> border = net.border(outline.pointAt(0));
    std::vector<char> isOnBorder(net.points.size(), 0), isCorner = isOnBorder;
    for (const int32_t point : border) isOnBorder[point] = 1, isCorner[point] = facesAt[point] > 1;
    const auto addCorner = [&](double at) {
        isCorner[*std::ranges::min_element(border, {}, [&](int32_t point) {
            return distance2(net.points[point], outline.pointAt(at));
        })] = 1;
    };
    for (const FaceOutline::Corner& corner : outline.corners())
        if (corner.turn >= kLeastTurn) addCorner(corner.at);
    if (std::ranges::count(isCorner, 1) < std::ptrdiff_t(kFewest))
        std::ranges::for_each(cageCorners(outline, {}), addCorner);
    std::vector<std::pair<double, int32_t>> outer;
    for (int32_t point = 0; point < int32_t(net.points.size()); ++point)
        if (isCorner[point]) outer.emplace_back(outline.nearest(net.points[point]), point);
    std::ranges::sort(outer);
    for (const auto& [at, point] : outer) corners.push_back(at), nodes.push_back(point);
    constexpr int kMeet = 3;
    for (int32_t point = 0; point < int32_t(net.points.size()); ++point)
        if (!isOnBorder[point] && facesAt[point] >= kMeet) nodes.push_back(point);
    for (const int32_t node : nodes) panelsAt.push_back(facesAt[node]), places.push_back(net.points[node]);
}

bool PanelLayout::findPanel(const FaceNet& net, const Loop& loop) {
    const auto nodeAt = [&](int32_t point) {
        const auto found = std::ranges::find(nodes, point);
        return found == nodes.end() ? -1 : int(found - nodes.begin());
    };
    std::vector<std::pair<int, size_t>> its;  // with their places in the loop
    for (size_t i = 0; i < loop.size(); ++i)
        if (const int node = nodeAt(loop[i]); node >= 0) its.emplace_back(node, i);
    if (its.size() < kFewest) return false;
    Panel panel;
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
        panel.nodes.push_back(node), panel.lines.push_back(int(known - lines.begin()));
        if (known == lines.end()) lines.push_back(std::move(line));
    }
    panels.push_back(std::move(panel));
    return true;
}

/// Adds the ways round what several faces leave open between them. False where such holes touch.
bool PanelLayout::findHoles(const FaceNet& net, const FaceOutline& outline, std::vector<Loop>& loops) {
    std::map<std::pair<int32_t, int32_t>, int> uses;
    for (const qxGeom::Triangle& t : net.triangles)
        for (int k = 0; k < 3; ++k) ++uses[std::minmax(t[k], t[(k + 1) % 3])];
    const std::vector<int32_t> border = net.border(outline.pointAt(0));
    for (size_t i = 0; i < border.size(); ++i)
        uses[std::minmax(border[i], border[(i + 1) % border.size()])] = 0;
    std::map<int32_t, std::pair<int32_t, int>> next;  // with the face beside it
    for (size_t t = 0; t < net.triangles.size(); ++t)
        for (int k = 0; k < 3; ++k) {
            const int32_t from = net.triangles[t][(k + 1) % 3], to = net.triangles[t][k];
            if (uses[std::minmax(from, to)] == 1 &&
                !next.emplace(from, std::pair(to, net.corners[t][0].face)).second)
                return false;
        }
    while (!next.empty()) {
        const int face = next.begin()->second.second;
        bool isBetween = false;
        Loop loop;
        for (auto way = next.begin(); way != next.end();) {
            const auto [to, beside] = way->second;
            loop.push_back(way->first), isBetween |= beside != face;
            next.erase(way);
            way = next.find(to);
        }
        if (isBetween) loops.push_back(std::move(loop));
    }
    return true;
}

void PanelLayout::findFolds(const FaceNet& net, const FaceGround& ground, double angle, int32_t atEnd) {
    struct Step {
        int line;
        std::array<qxLinear::Normal, 2> normals = {};  ///< of the first panel that is met there
        bool isKnown = false;
    };
    std::map<std::pair<int32_t, int32_t>, Step> steps;
    for (size_t i = 0; i < lines.size(); ++i)
        for (size_t k = 1; k < lines[i].points.size(); ++k)
            steps[std::minmax(lines[i].points[k - 1], lines[i].points[k])] = {int(i)};
    for (size_t t = 0; t < net.triangles.size(); ++t)
        for (int k = 0; k < 3; ++k) {
            int from = k, to = (k + 1) % 3;
            if (net.triangles[t][from] > net.triangles[t][to]) std::swap(from, to);
            const auto found = steps.find({net.triangles[t][from], net.triangles[t][to]});
            if (found == steps.end()) continue;
            Step& step = found->second;
            std::array<qxLinear::Normal, 2> normals;
            const bool isThere = ground.normalAt(net.corners[t][from], normals[0]) &&
                                 ground.normalAt(net.corners[t][to], normals[1]);
            if (!isThere) continue;
            const auto isFolded = [&](int end) {  // at a pole one end may tell anything
                return std::acos(std::clamp(dot(step.normals[end], normals[end]), -1., 1.)) >= angle;
            };
            lines[step.line].isFolded |= step.isKnown && isFolded(0) && isFolded(1);
            step.normals = normals, step.isKnown = true;
        }
    foldHoles(atEnd);
}

void PanelLayout::foldHoles(int32_t atEnd) {
    const size_t count = panels.size();
    std::vector<size_t> open;
    for (size_t p = 0; p < count; ++p) {
        if (!panels[p].isHole) continue;
        const std::vector<int> its = panels[p].nodes, round = panels[p].lines;
        std::vector<size_t> folds;
        for (size_t k = 0; k < its.size(); ++k)
            if (std::ranges::any_of(lines, [&](const Line& line) {
                    return line.isFolded && std::ranges::count(line.nodes, its[k]) > 0;
                }))
                folds.push_back(k);
        const auto isAtEnd = [&](int line) { return std::ranges::count(lines[line].points, atEnd) > 0; };
        if (folds.size() > 2 || std::ranges::any_of(round, isAtEnd)) {
            ends.push_back(its), open.push_back(p);
            continue;
        }
        if (folds.size() < 2) continue;
        const size_t a = folds[0], b = folds[1];
        if (b == a + 1 || (a == 0 && b + 1 == its.size())) {
            lines[round[b == a + 1 ? a : b]].isFolded = true;
            continue;
        }
        const int across = int(lines.size());
        lines.push_back({{its[a], its[b]},
                         {nodes[its[a]], nodes[its[b]]},
                         distance(places[its[a]], places[its[b]]),
                         across,
                         true});
        Panel parts[2];
        for (size_t k = 0; k < its.size(); ++k) {
            Panel& part = parts[k >= a && k < b];
            part.nodes.push_back(its[k]), part.lines.push_back(round[k]);
        }
        parts[1].nodes.push_back(its[b]), parts[1].lines.push_back(across);
        const auto after = std::ptrdiff_t(a);
        parts[0].nodes.insert(parts[0].nodes.begin() + after, its[a]);
        parts[0].lines.insert(parts[0].lines.begin() + after, across);
        panels[p] = std::move(parts[0]);
        panels.push_back(std::move(parts[1]));
    }
    while (!open.empty()) panels.erase(panels.begin() + std::ptrdiff_t(open.back())), open.pop_back();
}

void PanelLayout::makeFourSided(std::vector<FlatPoint>& flat) {
    if (std::ranges::all_of(panels, hasFourSides)) return findGroups();
    const auto addNode = [&](const std::vector<int>& between) {
        FlatPoint middle{};
        for (const int node : between)
            for (const int c : {0, 1}) middle[c] += flat[node][c] / double(between.size());
        flat.push_back(middle);
        return int(flat.size()) - 1;
    };
    const auto addLine = [&](int from, int to, double length, bool isFolded = false) {
        lines.push_back({{from, to}, {}, length, int(lines.size()), isFolded});
        return int(lines.size()) - 1;
    };
    const std::vector<Line> whole = std::exchange(lines, {});
    std::vector<int> middles;
    for (const Line& line : whole) {  // number i becomes 2i and 2i + 1
        middles.push_back(addNode({line.nodes[0], line.nodes[1]}));
        addLine(line.nodes[0], middles.back(), line.length / 2, line.isFolded);
        addLine(middles.back(), line.nodes[1], line.length / 2, line.isFolded);
    }
    for (const Panel& panel : std::exchange(panels, {})) {
        const int centre = addNode(panel.nodes), count = int(panel.nodes.size());
        const auto lineAt = [&](int k) { return panel.lines[(k + count) % count]; };
        std::vector<int> spokes;
        for (int k = 0; k < count; ++k)
            spokes.push_back(addLine(middles[lineAt(k)], centre,
                                     (whole[lineAt(k - 1)].length + whole[lineAt(k + 1)].length) / 4));
        for (int k = 0; k < count; ++k) {
            const int node = panel.nodes[k], before = lineAt(k - 1), after = lineAt(k);
            const auto halfAt = [&](int line) { return 2 * line + (whole[line].nodes[0] != node); };
            panels.push_back({{middles[before], node, middles[after], centre},
                              {halfAt(before), halfAt(after), spokes[k], spokes[(k + count - 1) % count]}});
        }
    }
    findGroups();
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
