/*
 * Turns the triangles of several faces into nodes, lines and panels that refer to each other by
 * number, and these into four-sided panels. The constructor walks round the faces and the holes
 * between them, chooses nodes on these loops and cuts them there into lines that neighbours share;
 * where that fails, it leaves no panels. findFolds then marks creases, fills or opens the holes
 * and gives panels their places in a plane. makeFourSided needs those creases and places, so it
 * comes last, and ends with the groups of opposite lines.
 */
#include "modelling/panel_layout.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>
#include <utility>

#include "base/rounding.h"
#include "modelling/face_layout.h"
#include "modelling/panel_angles.h"

using namespace qxDGA;
using qxGeom::FlatPoint;
using qxLinear::Vector;

static constexpr size_t kFewest = 3;  // corners of an outline, and of a panel

static bool hasFourSides(const PanelLayout::Panel& panel) {
    return panel.nodes.size() == 4;
}

// Compares normals with the first one that can be told. As 1 - cos a is about a * a / 2, 1e-9
// allows an angle of about 4.5e-5 radians. Without a triangle of some area nothing is flat, so a
// hole isn't either.
static bool isFlat(const FaceNet& net, int face) {
    constexpr double kAlike = 1e-9;  // of the cosine
    std::optional<qxLinear::Normal> first;
    for (size_t i = 0; i < net.triangles.size(); ++i) {
        if (net.corners[i][0].face != face) continue;
        const qxGeom::Triangle& t = net.triangles[i];
        const qxLinear::Vector area =
            cross(net.points[t[1]] - net.points[t[0]], net.points[t[2]] - net.points[t[0]]);
        if (!(area.length2() > 0)) continue;
        if (!first) first = qxLinear::Normal(area);
        if (!(dot(*first, qxLinear::Normal(area)) > 1 - kAlike)) return false;
    }
    return first.has_value();
}

static std::vector<int32_t> borderOf(const FaceNet& net, const FaceOutline& outline) {
    return outline ? net.border(outline.pointAt(0)) : std::vector<int32_t>();
}

PanelLayout::PanelLayout(const FaceNet& net, const FaceOutline& outline) {
    std::vector<Loop> loops;
    if (!findLoops(net, loops) || !findHoles(net, outline, loops)) return;
    findNodes(net, outline, loops);
    // An outline needs three nodes on it; without one there is no such condition. findPanel adds
    // panels as it goes, so those of earlier loops have to go when a later one fails.
    const bool isDone = (!outline || corners.size() >= kFewest) &&
                        std::ranges::all_of(loops, [&](const Loop& loop) { return findPanel(net, loop); });
    if (!isDone) panels.clear();
}

/// The way round each face. False where one touches itself.
bool PanelLayout::findLoops(const FaceNet& net, std::vector<Loop>& loops) const {
    // Within a face, an edge that counts twice is inside and one that counts once is on the rim.
    // next keeps the rim edges by their first point, so a second one from the same point shows
    // that the face touches itself.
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
        Loop longest{face, {}};  // the others are holes
        // Each walk takes away the edges it follows, so it ends back at its start, and another
        // begins with what is left. Of loops with lengths 12 and 3, the one of 12 stays as the way
        // round the face.
        while (!ways.empty()) {
            double length = 0;
            std::vector<int32_t> loop;
            for (auto way = ways.begin(); way != ways.end();) {
                const auto [from, to] = *way;
                loop.push_back(from), length += distance(net.points[from], net.points[to]);
                ways.erase(way);
                way = ways.find(to);
            }
            if (length > most) most = length, longest.points = std::move(loop);
        }
        loops.push_back(std::move(longest));
    }
    return isPlain && loops.size() > 1;
}

/// A panel between two nodes gets two more: both on the longer way between them where the other one is a straight side, as of a tongue.
static void addToPairs(const FaceNet& net, const std::vector<int32_t>& loop, std::vector<char>& isNode) {
    std::vector<size_t> its;
    std::vector<double> ways{0};
    for (size_t i = 0; i < loop.size(); ++i) {
        if (isNode[loop[i]]) its.push_back(i);
        ways.push_back(ways.back() + distance(net.points[loop[i]], net.points[loop[(i + 1) % loop.size()]]));
    }
    if (its.size() != 2) return;
    const double whole = ways.back(), first = ways[its[1]] - ways[its[0]];
    const auto add = [&](double way) {
        const auto behind = std::ranges::lower_bound(ways, std::fmod(way, whole));
        const bool isBefore =
            behind != ways.begin() && std::fmod(way, whole) - behind[-1] < *behind - std::fmod(way, whole);
        isNode[loop[size_t(behind - ways.begin() - isBefore) % loop.size()]] = 1;
    };
    constexpr double kTwice = 2;
    // The longer way starts at the second node if the first way is the shorter one. With ways of 2
    // and 8, 8 is more than twice 2, so both new nodes go on the longer way, 8/3 and 16/3 from its
    // start. With 4 and 6 each way gets one in its middle, at 3 and 8.
    const double from = ways[its[first < whole - first]], longer = std::max(first, whole - first);
    if (longer > kTwice * (whole - longer)) {
        for (const int third : {1, 2}) add(from + third * longer / 3);
    } else {
        add(from + longer / 2), add(from + longer + (whole - longer) / 2);
    }
}

/// Where three faces meet, or two on the outline, or where that turns. Without enough of these, they are spread over it.
void PanelLayout::findNodes(const FaceNet& net, const FaceOutline& outline, const std::vector<Loop>& loops) {
    std::vector<int> facesAt(net.points.size(), 0);
    for (const Loop& loop : loops)
        for (const int32_t point : loop.points) ++facesAt[point];
    const std::vector<int32_t> border = borderOf(net, outline);
    std::vector<char> isOnBorder(net.points.size(), 0), isNode = isOnBorder;
    for (const int32_t point : border) isOnBorder[point] = 1, isNode[point] = facesAt[point] > 1;
    const auto addCorner = [&](double at) {
        isNode[*std::ranges::min_element(border, {}, [&](int32_t point) {
            return distance2(net.points[point], outline.pointAt(at));
        })] = 1;
    };
    for (const FaceOutline::Corner& corner : outline.corners())
        if (corner.turn >= kLeastTurn) addCorner(corner.at);
    // Only points on the border are marked so far. Inner nodes have to come after this count, or
    // they would hide that the outline has too few.
    if (outline && std::ranges::count(isNode, 1) < std::ptrdiff_t(kFewest))
        std::ranges::for_each(cageCorners(outline, {}), addCorner);
    constexpr int kMeet = 3;
    for (size_t point = 0; point < net.points.size(); ++point)
        if (!isOnBorder[point]) isNode[point] = facesAt[point] >= kMeet;
    for (const Loop& loop : loops) addToPairs(net, loop.points, isNode);
    // Nodes on the outline come first, sorted by their place along it, so that corners[i] belongs
    // to nodes[i]. Inner nodes follow and have no corner.
    std::vector<std::pair<double, int32_t>> outer;
    for (int32_t point = 0; point < int32_t(net.points.size()); ++point)
        if (isNode[point] && isOnBorder[point]) outer.emplace_back(outline.nearest(net.points[point]), point);
    std::ranges::sort(outer);
    for (const auto& [at, point] : outer) corners.push_back(at), nodes.push_back(point);
    for (int32_t point = 0; point < int32_t(net.points.size()); ++point)
        if (isNode[point] && !isOnBorder[point]) nodes.push_back(point);
    for (const int32_t node : nodes) panelsAt.push_back(facesAt[node]), places.push_back(net.points[node]);
}

// Goes by length along the way, of which the line covers the part between from and to. On the
// second half of a way 10 long, from 0.5 to 1, share 0.5 lies at 7.5. The way needs at least two
// points, which lines added without one, such as spokes, don't have.
qxLinear::Point PanelLayout::Line::at(double share) const {
    std::vector<double> lengths{0};
    for (size_t i = 1; i < way.size(); ++i) lengths.push_back(lengths.back() + distance(way[i - 1], way[i]));
    const double wanted = std::lerp(from, to, share) * lengths.back();
    size_t next = 1;
    while (next + 1 < way.size() && lengths[next] < wanted) ++next;
    const double step = lengths[next] - lengths[next - 1];
    return way[next - 1] + (wanted - lengths[next - 1]) / step * (way[next] - way[next - 1]);
}

/// Of a bent line, too.
static Vector directionAtStart(const FaceNet& net, const std::vector<int32_t>& line) {
    const auto step = [&](size_t i) {
        return Vector(qxLinear::Normal(net.points[line[i + 1]] - net.points[line[i]]));
    };
    // A chord's direction holds for its middle, so the one at the start lies half a step further
    // back. Chords heading 10 and then 30 degrees give about 0. The result isn't exactly of length
    // 1.
    return line.size() > 2 ? 1.5 * step(0) - 0.5 * step(1) : step(0);
}

bool PanelLayout::findPanel(const FaceNet& net, const Loop& round) {
    const std::vector<int32_t>& loop = round.points;
    const auto nodeAt = [&](int32_t point) {
        const auto found = std::ranges::find(nodes, point);
        return found == nodes.end() ? -1 : int(found - nodes.begin());
    };
    std::vector<std::pair<int, size_t>> its;  // with their places in the loop
    for (size_t i = 0; i < loop.size(); ++i)
        if (const int node = nodeAt(loop[i]); node >= 0) its.emplace_back(node, i);
    if (its.size() < kFewest) return false;
    Panel panel{{}, {}, round.face, isFlat(net, round.face)};
    for (size_t k = 0; k < its.size(); ++k) {
        const auto [node, from] = its[k];
        const auto [next, to] = its[(k + 1) % its.size()];
        Line line{{node, next}, {loop[from]}, 0, int(lines.size())};
        for (size_t i = from; i != to;) {
            i = (i + 1) % loop.size();
            line.length += distance(net.points[line.points.back()], net.points[loop[i]]);
            line.points.push_back(loop[i]);
        }
        for (const int32_t point : line.points) line.way.push_back(net.points[point]);
        const std::vector<int32_t> back(line.points.rbegin(), line.points.rend());
        line.leaves = {directionAtStart(net, line.points), directionAtStart(net, back)};
        // A neighbour runs along the same points in the other direction, so a line is known if its
        // reversed points are there. If not, the position found is the end, which is just the
        // number that the line gets when it is added.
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
    const std::vector<int32_t> border = borderOf(net, outline);
    for (size_t i = 0; i < border.size(); ++i)
        uses[std::minmax(border[i], border[(i + 1) % border.size()])] = 0;
    std::map<int32_t, std::pair<int32_t, int>> next;  // with the face beside it
    for (size_t t = 0; t < net.triangles.size(); ++t)
        for (int k = 0; k < 3; ++k) {
            // Against the triangle's direction, as a face that filled the hole would run, so that
            // findPanel recognizes the lines of its neighbours.
            const int32_t from = net.triangles[t][(k + 1) % 3], to = net.triangles[t][k];
            if (uses[std::minmax(from, to)] == 1 &&
                !next.emplace(from, std::pair(to, net.corners[t][0].face)).second)
                return false;
        }
    while (!next.empty()) {
        const int face = next.begin()->second.second;
        bool isBetween = false;
        Loop loop{-1, {}};
        for (auto way = next.begin(); way != next.end();) {
            const auto [to, beside] = way->second;
            loop.points.push_back(way->first), isBetween |= beside != face;
            next.erase(way);
            way = next.find(to);
        }
        // A hole with one face all round it was already dropped by findLoops and gets no panel.
        // One between several faces becomes a loop with face -1, by which foldHoles finds it.
        if (isBetween) loops.push_back(std::move(loop));
    }
    return true;
}

void PanelLayout::findFolds(const FaceNet& net, const FaceGround& ground, double angle,
                            std::span<const int32_t> atEnds) {
    struct Step {
        int line;
        int face = -1;  ///< the first one that is met there
        std::array<qxLinear::Normal, 2> normals = {};
    };
    std::map<std::pair<int32_t, int32_t>, Step> steps;
    for (size_t i = 0; i < lines.size(); ++i)
        for (size_t k = 1; k < lines[i].points.size(); ++k)
            steps[std::minmax(lines[i].points[k - 1], lines[i].points[k])] = {int(i)};
    const auto isFlatFace = [&](int face) {
        return std::ranges::any_of(panels, [=](const Panel& its) { return its.face == face && its.isFlat; });
    };
    for (size_t t = 0; t < net.triangles.size(); ++t)
        for (int k = 0; k < 3; ++k) {
            int from = k, to = (k + 1) % 3;
            // With the smaller point number first, both faces find the same step, and their
            // normals at the same end are compared, whichever way the triangles run.
            if (net.triangles[t][from] > net.triangles[t][to]) std::swap(from, to);
            const auto found = steps.find({net.triangles[t][from], net.triangles[t][to]});
            if (found == steps.end()) continue;
            Step& step = found->second;
            std::array<qxLinear::Normal, 2> normals;
            const bool isThere = ground.normalAt(net.corners[t][from], normals[0]) &&
                                 ground.normalAt(net.corners[t][to], normals[1]);
            if (!isThere) continue;
            const int face = net.corners[t][0].face;
            const bool areFlat = step.face >= 0 && isFlatFace(step.face) && isFlatFace(face);
            const auto isFolded = [&](int end) {  // at a pole one end may tell anything
                return std::acos(std::clamp(dot(step.normals[end], normals[end]), -1., 1.)) >=
                       (areFlat ? std::min(angle, kSlightly) : angle);
            };
            // The first face met at an edge only leaves its normals for the second one to be
            // compared with, so a line with a face on just one side isn't folded here. One folded
            // edge is enough to fold the whole line.
            lines[step.line].isFolded |= step.face >= 0 && isFolded(0) && isFolded(1);
            step.normals = normals, step.face = face;
        }
    // Holes come first, since they may change panels and creases that the inner corners are judged
    // by. The flat places also need the panels as they are after that, one place for each node.
    foldHoles(atEnds);
    foldInnerCorners();
    layFlat();
}

void PanelLayout::foldHoles(std::span<const int32_t> atEnds) {
    const size_t count = panels.size();
    // Panels to be removed, erased from the back once the loop is over, so that the numbers still
    // in use stay valid.
    std::vector<size_t> open;
    for (size_t p = 0; p < count; ++p) {
        if (panels[p].face >= 0) continue;
        const std::vector<int> its = panels[p].nodes, round = panels[p].lines;
        // Corners of the hole where a crease arrives. With none or one the hole is filled
        // smoothly; with more than two, or with a side that has a point in atEnds, it stays open.
        std::vector<size_t> folds;
        for (size_t k = 0; k < its.size(); ++k)
            if (std::ranges::any_of(lines, [&](const Line& line) {
                    return line.isFolded && std::ranges::count(line.nodes, its[k]) > 0;
                }))
                folds.push_back(k);
        const auto isAtEnd = [&](int line) {
            return std::ranges::find_first_of(lines[line].points, atEnds) != lines[line].points.end();
        };
        if (folds.size() > 2 || std::ranges::any_of(round, isAtEnd)) {
            ends.push_back(its), open.push_back(p);
            continue;
        }
        if (folds.size() < 2) continue;
        const size_t a = folds[0], b = folds[1];
        // Creases at neighbouring corners go on along the side between them: side a, or side b
        // where it leads from the last corner to the first.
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
        // The second part runs from a to b and back across, the first one keeps the rest. Six
        // corners with a = 1 and b = 3 give 1, 2, 3 and 0, 1, 3, 4, 5.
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

std::vector<FlatPoint> qxDGA::flatPolygon(int count) {
    if (count == 4) return {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    std::vector<FlatPoint> corners;
    for (int k = 0; k < count; ++k) {
        const double angle = 2 * std::numbers::pi * k / count;
        corners.push_back({std::cos(angle), std::sin(angle)});
    }
    return corners;
}

// Points away from the node, which must be one of the line's ends. Leaves of zero length mean a
// straight line, as for those that cutInnerCorners adds. The length of the result has no meaning.
Vector PanelLayout::directionFrom(int node, int line) const {
    const Line& its = lines[line];
    const int end = its.nodes[0] == node ? 0 : 1;
    const bool isStraight = its.leaves[end].length2() == 0;
    return isStraight ? places[its.nodes[1 - end]] - places[node] : its.leaves[end];
}

// For each side of the round, looks for a line between the same two nodes that a single panel
// uses, and gives its ends in that panel's flat places, in the round's direction. Sides of a hole
// left open can be found like this, since the hole's own panel is gone.
std::vector<std::array<FlatPoint, 2>> PanelLayout::flatSides(const std::vector<int>& round) const {
    std::vector<int> uses(lines.size(), 0);
    for (const Panel& panel : panels)
        for (const int line : panel.lines) ++uses[line];
    std::vector<std::array<FlatPoint, 2>> sides(round.size());
    for (size_t i = 0; i < round.size(); ++i) {
        const int from = round[i], to = round[(i + 1) % round.size()];
        for (const Panel& panel : panels)
            for (size_t k = 0; k < panel.nodes.size(); ++k) {
                const size_t next = (k + 1) % panel.nodes.size();
                const int start = panel.nodes[k], end = panel.nodes[next];
                if (uses[panel.lines[k]] != 1 || std::minmax(start, end) != std::minmax(from, to)) continue;
                sides[i] = {panel.flat[k], panel.flat[next]};
                if (start != from) std::swap(sides[i][0], sides[i][1]);
            }
    }
    return sides;
}

void PanelLayout::layFlat() {
    constexpr double kApart = 4;  // so that none touches the next one
    for (size_t i = 0; i < panels.size(); ++i) {
        Panel& panel = panels[i];
        panel.flat = flatPolygon(int(panel.nodes.size()));
        for (FlatPoint& corner : panel.flat) corner[0] += kApart * double(i);
        const auto isStraight = [&](int line) {
            const Line& its = lines[line];
            return its.length < distance(places[its.nodes[0]], places[its.nodes[1]]) * (1 + qx::kNothing);
        };
        // A matrix can carry the true shape over only if the panel is flat and its sides are
        // straight. It is used where a corner turns inwards, which the regular polygon couldn't
        // show; the other panels keep the polygon.
        if (!panel.isFlat || !std::ranges::all_of(panel.lines, isStraight)) continue;
        const PanelAngles angles(*this, panel);
        if (!angles.turnsInwards()) continue;
        panel.toFlat = angles.toFlat({kApart * double(i), 0});
        for (size_t k = 0; k < panel.nodes.size(); ++k) {
            const qxLinear::Point its = places[panel.nodes[k]] * *panel.toFlat;
            panel.flat[k] = {its[0], its[1]};
        }
    }
}

/// Between creases and borders several panels may fill more than half of what is around a node. The surface would fold there without
/// further creases, which nobody sees between flat ones.
void PanelLayout::foldInnerCorners() {
    struct Corner {
        const Panel* panel;
        int first, last;  ///< the lines beside it, counter-clockwise
        double angle;
    };
    std::vector<std::vector<Corner>> around(places.size());
    for (const Panel& panel : panels) {
        const PanelAngles angles(*this, panel);
        const size_t count = panel.nodes.size();
        for (size_t k = 0; k < count; ++k)
            around[panel.nodes[k]].push_back(
                {&panel, panel.lines[k], panel.lines[(k + count - 1) % count], angles.at(k)});
    }
    for (const std::vector<Corner>& corners : around)
        for (const Corner& start : corners) {
            const auto behind = [&](int line) { return std::ranges::find(corners, line, &Corner::first); };
            const bool isInside = std::ranges::find(corners, start.first, &Corner::last) != corners.end();
            // A sum starts only behind a crease or a border. Round a node without either, each
            // corner has another one before it, so nothing is folded there.
            if (isInside && !lines[start.first].isFolded) continue;
            double sum = start.angle;
            std::vector<int> between;
            const Panel* last = start.panel;
            // Adds up corners until the next crease or border, with the number of corners as a
            // limit. Corners of 80, 80 and 100 degrees between two borders make 260, which is held
            // against kInwards. A line beside a panel that isn't flat is noted as -1 and stays
            // smooth.
            for (int line = start.last;
                 between.size() < corners.size() && !lines[line].isFolded && behind(line) != corners.end();) {
                const Corner& next = *behind(line);
                between.push_back(last->isFlat && next.panel->isFlat ? line : -1);
                sum += next.angle, last = next.panel, line = next.last;
            }
            for (const int line : between)
                if (line >= 0 && sum > kInwards) lines[line].isFolded = true;
        }
}

/// No square of the cage can fill a corner that turns inwards, and several only with creases between them: nobody sees these on a flat
/// panel.
void PanelLayout::cutInnerCorners() {
    // After a cut p stays, so that the first part is looked at again, while the second waits at
    // the end. bestCut doesn't join neighbours, so each part has at least three corners but fewer
    // than the whole, and the cutting ends.
    for (size_t p = 0; p < panels.size();) {
        const Panel whole = panels[p];
        const auto cut = whole.isFlat ? PanelAngles(*this, whole).bestCut() : std::nullopt;
        if (!cut) {
            ++p;
            continue;
        }
        const auto [a, b] = *cut;
        const int from = whole.nodes[a], to = whole.nodes[b], across = int(lines.size());
        lines.push_back({{from, to}, {}, distance(places[from], places[to]), across, true});
        // Goes round from first to last and closes along the new line. Six corners cut between 1
        // and 4 give 1, 2, 3, 4 and 4, 5, 0, 1, with their flat places kept.
        const auto part = [&](size_t first, size_t last) {
            Panel its{{}, {}, whole.face, true};
            for (size_t k = first;; k = (k + 1) % whole.nodes.size()) {
                its.nodes.push_back(whole.nodes[k]), its.flat.push_back(whole.flat[k]);
                its.lines.push_back(k == last ? across : whole.lines[k]);
                if (k == last) return its;
            }
        };
        panels[p] = part(a, b);
        panels.push_back(part(b, a));
    }
}

void PanelLayout::makeFourSided() {
    cutInnerCorners();
    // A single panel with another number of sides has them all split, because halved lines must
    // match in the panels on both sides.
    if (std::ranges::all_of(panels, hasFourSides)) return findGroups();
    const auto addNode = [&] {
        nodes.push_back(-1);
        return int(nodes.size()) - 1;
    };
    const auto addLine = [&](int from, int to, double length, bool isFolded = false) {
        lines.push_back({{from, to}, {}, length, int(lines.size()), isFolded});
        return int(lines.size()) - 1;
    };
    // With the old lines taken out, the new ones count from 0. All halves have to be added before
    // the first spoke, or their numbers wouldn't follow from i.
    const std::vector<Line> whole = std::exchange(lines, {});
    std::vector<int> middles;
    for (const Line& line : whole) {  // number i becomes 2i and 2i + 1
        middles.push_back(addNode());
        addLine(line.nodes[0], middles.back(), line.length / 2, line.isFolded);
        addLine(middles.back(), line.nodes[1], line.length / 2, line.isFolded);
        for (const int half : {0, 1}) {
            Line& its = lines[lines.size() - 2 + half];
            its.way = line.way, its.from = 0.5 * half, its.to = its.from + 0.5;
        }
    }
    for (const Panel& panel : std::exchange(panels, {})) {
        const int centre = addNode(), count = int(panel.nodes.size());
        FlatPoint flatCentre{};
        for (const FlatPoint& corner : panel.flat)
            for (const int c : {0, 1}) flatCentre[c] += corner[c] / count;
        const auto flatMiddle = [&](int k) {
            return mix(panel.flat[(k + count) % count], panel.flat[(k + 1) % count], 0.5);
        };
        const auto lineAt = [&](int k) { return panel.lines[(k + count) % count]; };
        std::vector<int> spokes;
        // A spoke gets the mean of half the line before and half the line after the one it starts
        // from: between lines of 4 and 6 that is 10 / 4 = 2.5.
        for (int k = 0; k < count; ++k)
            spokes.push_back(addLine(middles[lineAt(k)], centre,
                                     (whole[lineAt(k - 1)].length + whole[lineAt(k + 1)].length) / 4));
        for (int k = 0; k < count; ++k) {
            const int node = panel.nodes[k], before = lineAt(k - 1), after = lineAt(k);
            const auto halfAt = [&](int line) { return 2 * line + (whole[line].nodes[0] != node); };
            panels.push_back({{middles[before], node, middles[after], centre},
                              {halfAt(before), halfAt(after), spokes[k], spokes[(k + count - 1) % count]},
                              panel.face,
                              panel.isFlat,
                              {flatMiddle(k - 1), panel.flat[k], flatMiddle(k), flatCentre}});
        }
    }
    findGroups();
}

void PanelLayout::findGroups() {
    // Opposite lines take the lower of their groups until a whole pass changes nothing, as a
    // change may reach panels already visited. Groups start as the lines' own numbers and only
    // fall, so this ends. Each panel must have four lines by now.
    for (bool isStill = false; !isStill;) {
        isStill = true;
        for (const Panel& panel : panels)
            for (const int k : {0, 1}) {
                int &a = lines[panel.lines[k]].group, &b = lines[panel.lines[k + 2]].group;
                isStill = isStill && a == b;
                a = b = std::min(a, b);
            }
    }
    // Numbers the groups from 0 without gaps: 0, 3, 3, 7 become 0, 1, 1, 2, which makes three
    // groups.
    std::vector<int> numbers;
    for (const Line& line : lines) numbers.push_back(line.group);
    std::ranges::sort(numbers);
    numbers.erase(std::ranges::unique(numbers).begin(), numbers.end());
    for (Line& line : lines)
        line.group = int(std::ranges::lower_bound(numbers, line.group) - numbers.begin());
    groups = int(numbers.size());
}
