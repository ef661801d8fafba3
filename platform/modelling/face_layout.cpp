/*
 * Turns an outline and the faces within it into a flat map that can be asked both ways.
 * `cageCorners` picks ascending places on the outline, `OutlinePolygon` makes them the corners of
 * a flat polygon and settles where folds end on its sides, and `FlatFaces` pins outline and folds
 * of a triangle net to it and lets `spread` place the rest. Afterwards `at` leads from the flat to
 * the faces, and `nearest` back. Places on the outline are lengths along it that begin again at
 * zero after a full round, so several steps add or take off the whole length.
 */
#include "modelling/face_layout.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "meshes/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

using namespace qxDGA;
using qxGeom::FlatPoint;
using qxLinear::Point;

std::vector<double> qxDGA::cageCorners(const FaceOutline& outline, std::span<const Point> wanted,
                                       size_t most) {
    constexpr double kNear = 0.01;  // of the outline: so far from a corner may the point be that means it
    constexpr size_t kFewest = 3, kWithout = 4;
    std::vector<FaceOutline::Corner> turns = outline.corners();
    std::vector<double> corners;
    if (!wanted.empty()) {
        for (const Point& point : wanted) {
            // `near` shrinks with each corner found, so the nearest one wins. Distances go the
            // short way round: on an outline of length 100 a point at 99.5 is 0.7 from a corner at
            // 0.2, within the 1 allowed, and is moved there.
            double at = outline.nearest(point), near = kNear * outline.length();
            for (const FaceOutline::Corner& turn : turns) {
                const double way = std::abs(turn.at - at), apart = std::min(way, outline.length() - way);
                if (apart < near) near = apart, at = turn.at;
            }
            corners.push_back(at);
        }
        std::ranges::sort(corners);
        // Two points moved to the same corner have exactly equal values here. They would enclose a
        // side without length, so the answer is empty, as it is with fewer than three.
        const bool areApart = std::ranges::adjacent_find(corners) == corners.end();
        return corners.size() >= kFewest && areApart ? corners : std::vector<double>();
    }
    std::erase_if(turns, [](const FaceOutline::Corner& corner) { return corner.turn < kLeastTurn; });
    // Largest turns first, so that cutting to `most` drops the smallest. The places are sorted
    // along the outline again below, since `sideAt` relies on ascending corners.
    std::ranges::stable_sort(turns, std::greater(), &FaceOutline::Corner::turn);
    turns.resize(std::min(turns.size(), most));
    for (const FaceOutline::Corner& turn : turns) corners.push_back(turn.at);
    if (corners.empty()) corners.push_back(0);
    std::ranges::sort(corners);
    // `turns` doesn't grow here: three or more real corners stay as they are, fewer are filled up
    // to four by halving the longest stretch. Without any, a length of 100 gives 0, then 50, 25
    // and 75.
    while (turns.size() < kFewest && corners.size() < kWithout) {
        double longest = 0, middle = 0;
        for (size_t i = 0; i < corners.size(); ++i) {
            // The last stretch runs over the outline's start: corners at 40 and 60 of 100 leave 60
            // to 140, whose middle is 100 and, after `fmod`, 0.
            const double next = i + 1 < corners.size() ? corners[i + 1] : corners[0] + outline.length();
            if (next - corners[i] > longest) longest = next - corners[i], middle = (corners[i] + next) / 2;
        }
        corners.push_back(std::fmod(middle, outline.length()));
        std::ranges::sort(corners);
    }
    return corners;
}

// ---- The polygon

OutlinePolygon::OutlinePolygon(const FaceOutline& outline, std::vector<double> corners)
    : m_outline(outline), m_corners(std::move(corners)) {
    const std::vector<FlatPoint> flat = flatPolygon(count());
    for (int k = 0; k < count(); ++k) m_sides.push_back({flat[k], flat[next(k)]});
    findFolds();
}
OutlinePolygon::OutlinePolygon(const FaceOutline& outline, std::vector<double> corners,
                               std::vector<std::array<FlatPoint, 2>> sides)
    : m_outline(outline), m_corners(std::move(corners)), m_sides(std::move(sides)) {
    findFolds();
}

// Gives each side an ascending list from {0, 0} to {1, 1}, so that `across` can interpolate
// between neighbours and `folds` can cut off both ends. It asks `sideAt`, so the corners have to
// be there first.
void OutlinePolygon::findFolds() {
    constexpr double kEnd = 1e-3;  // of a side
    m_folds.assign(size_t(count()), {{0, 0}});
    for (const FaceOutline::Corner& corner : m_outline.corners()) {
        if (corner.fold < kFolded) continue;
        const int side = sideAt(corner.at);
        const double share = shareAt(side, corner.at);
        // A fold that ends at a corner of the polygon has its place there already; another entry
        // would leave a stretch of almost no length.
        if (share > kEnd && share < 1 - kEnd) m_folds[side].push_back({share, share});
    }
    for (std::vector<Fold>& folds : m_folds) {
        folds.push_back({1, 1});
        std::ranges::sort(folds, {}, &Fold::at);
    }
    // Start, one fold, end. With other than four sides a single fold goes to the middle of the
    // flat side, wherever it is on the outline; several keep their shares.
    constexpr size_t kOne = 3;
    for (std::vector<Fold>& folds : m_folds)
        if (count() != 4 && folds.size() == kOne) folds[1].flat = 0.5;
    // Opposite sides of a square run against each other, so the first fold of one faces the last
    // of the other. Both move to the mean: 0.3 and 0.6 give 0.35 and 0.65, while the ends stay at
    // 0 and 1. Unequal numbers of folds aren't paired. The count is tested first, as a triangle
    // has no side 3.
    for (const int k : {0, 1}) {
        if (count() != 4 || m_folds[k].size() != m_folds[k + 2].size()) continue;
        for (size_t i = 0, last = m_folds[k].size() - 1; i <= last; ++i) {
            Fold &fold = m_folds[k][i], &opposite = m_folds[k + 2][last - i];
            fold.flat = (fold.at + 1 - opposite.at) / 2, opposite.flat = 1 - fold.flat;
        }
    }
}

std::vector<double> OutlinePolygon::folds(int side) const {
    std::vector<double> flat;
    for (const Fold& fold : std::span(m_folds[side]).subspan(1, m_folds[side].size() - 2))
        flat.push_back(fold.flat);
    return flat;
}

std::vector<double> OutlinePolygon::foldEnds() const {
    std::vector<double> ends;
    // Folds are shares of the flat side and go back to lengths through `lengthTo`. The last side
    // may run over the outline's start, hence `fmod`.
    for (int k = 0; k < count(); ++k)
        for (const double flat : folds(k))
            ends.push_back(std::fmod(m_corners[k] + lengthTo(k, flat), m_outline.length()));
    return ends;
}

FlatPoint OutlinePolygon::middle() const {
    // Sides 0 and 1 of the square run along its two directions, so a fold of each gives one
    // coordinate. Both need to have one.
    return count() == 4 ? FlatPoint{folds(0)[0], folds(1)[0]} : FlatPoint{};
}

int OutlinePolygon::sideAt(double onOutline) const {
    // What comes before the first corner still belongs to the last side.
    int side = count() - 1;
    for (int k = 0; k < count(); ++k)
        if (m_corners[k] <= onOutline) side = k;
    return side;
}
double OutlinePolygon::shareAt(int side, double onOutline) const {
    // With corners at 10, 40, 70 and 90 of 100, a place at 5 is on side 3, counts as 105 and has
    // the share 15 / 20. The limit catches rounding past the end.
    if (onOutline < m_corners[0]) onOutline += m_outline.length();
    return std::min((onOutline - m_corners[side]) / length(side), 1.0);
}

/// From one of its values to the other.
double OutlinePolygon::across(int side, double share, double Fold::*from, double Fold::*to) const {
    // Linear between neighbouring folds, either way round depending on the members given. With a
    // fold at 0.3 that is flat at 0.35, 0.15 of the length becomes 0.175 of the flat side.
    const std::vector<Fold>& folds = m_folds[side];
    size_t i = 1;
    while (i + 1 < folds.size() && folds[i].*from < share) ++i;
    const double size = folds[i].*from - folds[i - 1].*from;
    // Two folds at the same place leave nothing to divide by.
    if (!(size > 0)) return folds[i].*to;
    return std::lerp(folds[i - 1].*to, folds[i].*to, (share - folds[i - 1].*from) / size);
}

double OutlinePolygon::lengthTo(int side, double share) const {
    side = wrapped(side);
    return length(side) * across(side, share, &Fold::flat, &Fold::at);
}

double OutlinePolygon::length(int side) const {
    const double way = m_corners[next(side)] - m_corners[wrapped(side)];
    return way < 0 ? way + m_outline.length() : way;
}

double OutlinePolygon::longest() const {
    double most = 0;
    for (int k = 0; k < count(); ++k) most = std::max(most, length(k));
    return most;
}

FlatPoint OutlinePolygon::flatAt(double onOutline) const {
    const int side = sideAt(onOutline);
    return at(side, across(side, shareAt(side, onOutline), &Fold::at, &Fold::flat));
}

OutlinePolygon::OnSide OutlinePolygon::onSide(const FlatPoint& flat) const {
    OnSide best{};
    double least = HUGE_VAL;
    for (int k = 0; k < count(); ++k) {
        const auto& [a, b] = m_sides[k];
        const double x = b[0] - a[0], y = b[1] - a[1], p = flat[0] - a[0], q = flat[1] - a[1];
        const double share = std::clamp((p * x + q * y) / (x * x + y * y), 0.0, 1.0);
        const double away = std::hypot(p - share * x, q - share * y);
        // On a tie the earlier side stays. A flat side without length is passed over too, as its
        // distance is not a number.
        if (!(away < least)) continue;
        least = away;
        // Not taken back below the outline's length, so that `from` <= `at` <= `to` also holds on
        // the side that runs over the start.
        best = {m_corners[k] + lengthTo(k, share), m_corners[k], m_corners[k] + length(k), away};
    }
    return best;
}

// ---- The faces on it

namespace {

nurbs::MeshLimits limitsFor(const OutlinePolygon& polygon) {
    constexpr int kAlongSide = 20;
    nurbs::MeshLimits limits;
    // The net's fineness follows the polygon's size: a longest side of 10 gives edges of 0.5 and a
    // chord of 0.125.
    limits.maxEdge = polygon.longest() / kAlongSide;
    limits.chord = limits.maxEdge / 4;
    limits.turn = 0.3;
    return limits;
}

/// Lines between faces, from point to point of a net.
class FaceLines {
 public:
    explicit FaceLines(const FaceNet& net) {
        // Triangle edges, by their two points in ascending order, with the face that had them
        // first. An edge met again from another face is part of a line between them, which needs
        // both faces to use the same point numbers there.
        std::map<std::pair<int32_t, int32_t>, int> faces;
        for (size_t t = 0; t < net.triangles.size(); ++t)
            for (int k = 0; k < 3; ++k) {
                const int32_t a = net.triangles[t][k], b = net.triangles[t][(k + 1) % 3];
                const int face = net.corners[t][0].face;
                const auto [known, isNew] = faces.try_emplace(std::minmax(a, b), face);
                if (!isNew && known->second != face) m_beside[a].push_back(b), m_beside[b].push_back(a);
            }
    }
    /// From its end on the outline to the other one, or to where it meets others. Empty where none ends there.
    std::vector<int32_t> from(int32_t end) const {
        std::vector<int32_t> line{end};
        const auto beside = [&] {
            const auto found = m_beside.find(line.back());
            return found == m_beside.end() ? std::vector<int32_t>() : found->second;
        };
        // One line ends here, so there is one neighbour. With none or several there is no clear
        // way to go.
        if (beside().size() != 1) return {};
        line.push_back(beside()[0]);
        // Of two neighbours one is where the walk came from, and the other leads on. A single one
        // means the far end, more than two a place where lines meet.
        for (auto next = beside(); next.size() == 2; next = beside())
            line.push_back(next[0] == line[line.size() - 2] ? next[1] : next[0]);
        return line;
    }

 private:
    // Holds both directions of an edge, so that a line can be walked from either end.
    std::map<int32_t, std::vector<int32_t>> m_beside;
};

/// Folds become straight lines, so that edges of the cage can run along them. `held`: the outline.
void holdFolds(const FaceNet& net, const FaceOutline& outline, const OutlinePolygon& polygon,
               std::vector<std::pair<int, FlatPoint>>& held) {
    const std::vector<double> ends = polygon.foldEnds();
    if (ends.empty() || held.empty()) return;
    const FaceLines all(net);
    // A copy, since `held` grows below while `placeOf` hands out pointers into this one.
    const std::vector<std::pair<int, FlatPoint>> border = held;
    std::vector<std::vector<int32_t>> lines;
    for (const double end : ends) {
        const Point at = outline.pointAt(end);
        const auto nearest = std::ranges::min_element(
            border, {}, [&](const auto& each) { return distance2(net.points[each.first], at); });
        lines.push_back(all.from(nearest->first));
        // One fold that can't be followed leaves all of them out, and only the outline is held.
        if (lines.back().empty()) return;
    }
    // If all lines end in one point, with exactly one fold on each side, that point goes to the
    // polygon's middle and the lines become spokes. Otherwise a line is straightened only if its
    // far end is on the outline too.
    const int32_t hub = lines[0].back();
    bool meet = std::ranges::all_of(lines, [=](const auto& line) { return line.back() == hub; });
    for (int k = 0; k < polygon.count(); ++k) meet = meet && polygon.folds(k).size() == 1;
    const auto placeOf = [&](int32_t point) -> const FlatPoint* {
        const auto found = std::ranges::find(border, point, &std::pair<int, FlatPoint>::first);
        return found == border.end() ? nullptr : &found->second;
    };
    // `middle` reads first folds without asking whether there are any, so it may be called only
    // after the test above.
    const FlatPoint middle = meet ? polygon.middle() : FlatPoint{};
    for (const std::vector<int32_t>& line : lines) {
        const FlatPoint *from = placeOf(line.front()), *to = meet ? &middle : placeOf(line.back());
        if (!from || !to) continue;
        // Shares follow the length on the faces: points at 0, 1 and 4 along a line put the inner
        // one at a quarter of the flat one. Both ends are left out below, being held already or,
        // like the hub, added once at the end.
        std::vector<double> lengths{0};
        for (size_t i = 1; i < line.size(); ++i)
            lengths.push_back(lengths.back() + distance(net.points[line[i - 1]], net.points[line[i]]));
        for (size_t i = 1; i + 1 < line.size(); ++i)
            held.emplace_back(line[i], mix(*from, *to, lengths[i] / lengths.back()));
    }
    if (meet) held.emplace_back(hub, middle);
}

}  // namespace

using Held = std::vector<std::pair<int, FlatPoint>>;

static Held heldOutline(const FaceNet& net, const FaceOutline& outline, const OutlinePolygon& polygon) {
    Held held;
    for (const int32_t i : net.border(polygon.corner(0)))
        held.emplace_back(i, polygon.flatAt(outline.nearest(net.points[i])));
    for (int k = 0; k < polygon.count() && !held.empty(); ++k) {
        const Point corner = polygon.corner(k);
        // The net's points needn't hit a corner exactly. The nearest one is put there, or the flat
        // faces would cut the corner off.
        std::ranges::min_element(held, {}, [&](const auto& each) {
            return distance2(net.points[each.first], corner);
        })->second = polygon.flatCorner(k);
    }
    return held;
}

namespace {

/// Below a window in a single face its surface goes on. What lies there would else begin at the window's rim, all in one place.
void closeWindows(FaceNet& net, const zq_face& face, const FaceOutline& outline) {
    // On a closed surface parameters jump at the seam, and the mean of a rim across it could lie
    // far from the window.
    if (face.surface->u.form != ZQ_FORM_OPEN || face.surface->v.form != ZQ_FORM_OPEN) return;
    const std::vector<int32_t> own = net.border(outline.pointAt(0));
    const std::vector<std::vector<int32_t>> rings = net.borders();
    if (rings.size() < 2) return;
    std::vector<GroundPlace> places(net.points.size());
    for (size_t t = 0; t < net.triangles.size(); ++t)
        for (int k = 0; k < 3; ++k) places[net.triangles[t][k]] = net.corners[t][k];
    for (const std::vector<int32_t>& ring : rings) {
        if (std::ranges::count(own, ring[0]) > 0) continue;
        GroundPlace middle = places[ring[0]];
        // The mean, taken as steps from the first point: a rim with u of 0, 1, 1, 0 has five
        // entries, so the share is 1/4 and the middle 0 + (1 + 1 + 0) / 4 = 0.5.
        const double share = 1. / double(ring.size() - 1);  // it ends where it begins
        for (size_t i = 1; i + 1 < ring.size(); ++i) {
            const GroundPlace& its = places[ring[i]];
            middle.u += share * (its.u - places[ring[0]].u), middle.v += share * (its.v - places[ring[0]].v);
        }
        middle.point = nurbs::pointAt(*face.surface, middle.u, middle.v);
        const auto number = int32_t(net.points.size());
        net.points.push_back(middle.point);
        // A fan from the rim to the new point. `corners` has to grow in step with `triangles`, as
        // `at` reads both with one index.
        for (size_t i = 1; i < ring.size(); ++i) {
            net.triangles.push_back({ring[i], ring[i - 1], number});
            net.corners.push_back({places[ring[i]], places[ring[i - 1]], middle});
        }
    }
}

}  // namespace

FlatFaces::FlatFaces(const zq_face* faces, const FaceOutline& outline, const OutlinePolygon& polygon)
    : m_net(faces, limitsFor(polygon)) {
    // A hole between several faces has no single surface to go on, so it stays open and `at`
    // reports it.
    if (zq_ring_length(faces) == 1) closeWindows(m_net, *faces, outline);
    Held held = heldOutline(m_net, outline, polygon);
    // Needs the outline to be held already: fold ends take their flat places from it.
    holdFolds(m_net, outline, polygon, held);
    spread(held);
}

FlatFaces::FlatFaces(const FaceNet& net, const PanelLayout& layout) : m_net(net) {
    std::map<std::pair<int, int32_t>, int32_t> numbers;  // what panels have in common lies on each of them
    m_net.points.clear();
    // Reads from `net`, as the points of `m_net` have just been emptied. A point on a line between
    // two faces gets a number for each, so that its copies can lie on different panels.
    for (size_t t = 0; t < net.triangles.size(); ++t)
        for (int32_t& point : m_net.triangles[t]) {
            const auto [its, isNew] =
                numbers.try_emplace(std::pair(net.corners[t][0].face, point), int32_t(m_net.points.size()));
            if (isNew) m_net.points.push_back(net.points[point]);
            point = its->second;
        }
    Held held;
    for (const PanelLayout::Panel& panel : layout.panels) {
        if (panel.face < 0) continue;
        if (panel.toFlat) {
            // The panel's own map places all its points, so nothing is left to spread on it. The
            // third coordinate is dropped.
            for (const auto& [its, number] : numbers) {
                const Point flat = net.points[its.second] * *panel.toFlat;
                if (its.first == panel.face) held.emplace_back(number, FlatPoint{flat[0], flat[1]});
            }
            continue;
        }
        for (size_t k = 0; k < panel.nodes.size(); ++k) {
            const PanelLayout::Line& line = layout.lines[panel.lines[k]];
            FlatPoint from = panel.flat[k], to = panel.flat[(k + 1) % panel.nodes.size()];
            // The face's triangles must use these points: `[]` would enter an unknown one as
            // number 0.
            held.emplace_back(numbers[{panel.face, layout.nodes[panel.nodes[k]]}], from);
            // The line may run against the panel's direction. `way` counts from the line's own
            // start, so the ends are exchanged to match.
            if (line.points[0] != layout.nodes[panel.nodes[k]]) std::swap(from, to);
            double way = 0;
            for (size_t i = 1; i + 1 < line.points.size(); ++i) {
                way += distance(net.points[line.points[i - 1]], net.points[line.points[i]]);
                held.emplace_back(numbers[{panel.face, line.points[i]}], mix(from, to, way / line.length));
            }
        }
    }
    spread(held);
}

void FlatFaces::spread(const Held& held) {
    m_flat = qxGeom::meshSpread({m_net.points, m_net.triangles}, held);
    // An empty result is what the conversion to `bool` reports; the tree isn't built then.
    if (m_flat.empty()) return;
    m_tree = qx::BoxTree(m_net.triangles.size(), [&](int32_t t) {
        qx::Box box;
        for (const int32_t i : m_net.triangles[t]) box.include(Point(m_flat[i][0], m_flat[i][1], 0.));
        return box;
    });
}

GroundPlace FlatFaces::at(const FlatPoint& flat) const {
    const Point point(flat[0], flat[1], 0.);
    // Measured from the first corner, so the weights belong to the triangle's corners in their
    // order.
    const auto placeOn = [&](int32_t t) {
        const qxGeom::Triangle& corners = m_net.triangles[t];
        const FlatPoint &a = m_flat[corners[0]], &b = m_flat[corners[1]], &c = m_flat[corners[2]];
        const double toB[] = {b[0] - a[0], b[1] - a[1], 0}, toC[] = {c[0] - a[0], c[1] - a[1], 0},
                     to[] = {flat[0] - a[0], flat[1] - a[1], 0};
        return qxGeom::nearestOnTriangle(toB, toC, to);
    };
    double away2 = HUGE_VAL;
    const int32_t t = m_tree.nearest(point, away2, [&](int32_t i) { return placeOn(i).distance2; });
    if (t < 0) return {};
    const auto& [p, q, r] = m_net.corners[t];
    const auto& weights = placeOn(t).weights;
    // Squared, so 0.001 on the flat. Farther away the place is off the net: among several faces
    // that counts as a hole, on a single one the nearest place on its rim serves. Comparing the
    // first triangle with the last relies on triangles being in the order of their faces.
    constexpr double kRounding2 = 1e-6;
    const bool isInHole = away2 > kRounding2 && m_net.corners[0][0].face != m_net.corners.back()[0].face;
    // The weights add up to 1, so the point needs just two of them. It lies on the net's triangle,
    // which may be a little off the curved surface.
    return {isInHole ? -1 : p.face, weights[0] * p.u + weights[1] * q.u + weights[2] * r.u,
            weights[0] * p.v + weights[1] * q.v + weights[2] * r.v,
            p.point + weights[1] * (q.point - p.point) + weights[2] * (r.point - p.point)};
}

FlatPoint FlatFaces::nearest(const Point& point) const {
    // Tries all points and answers with the flat place of one of them, not with one in between.
    // Ask only where the conversion to `bool` gives true, as `m_flat` is read unchecked.
    size_t best = 0;
    for (size_t i = 0; i < m_net.points.size(); ++i)
        if (distance2(m_net.points[i], point) < distance2(m_net.points[best], point)) best = i;
    return m_flat[best];
}
