// Faces that no middle sees all of: those with two sides, and those with corners that turn outwards.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "shapes/networks/folds.h"
#include "shapes/networks/lines.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

constexpr int kSteps = 32;         ///< of a side
constexpr double kOutwards = 0.3;  ///< radians
constexpr double kBulges =
    2;  ///< so far a side turns where it hides parts of its face from others, as a wheel arch

struct Place {
    int side;
    double share;
};
struct Cut {
    Place from, to;
    Vector way{};  ///< how it leaves; 0: straight on to the other end
};

Vector wayAt(const Graph& graph, const Side& side, bool atEnd) {
    const Part& part = atEnd ? side.parts.back() : side.parts.front();
    Vector way = derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(atEnd))[1];
    way.normalize();
    return part.isReversed ? -way : way;
}
Point pointAt(const Graph& graph, const Side& side, double share) {
    const Part& part = side.partAt(share);
    return Point(derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(share))[0]);
}

double lengthOf(const Graph& graph, const Side& side) {
    double length = 0;
    for (const Part& part : side.parts) length += (part.to - part.from) * graph.edges[part.edge].length;
    return length;
}

/// After each side: the normal, on the side from which the face goes round to the left, and how far the corner turns inwards, and the
/// side before it, in all and at each of its steps.
struct Corner {
    Vector normal;
    double turn, sideTurn;
    std::array<double, kSteps> steps;
};
std::vector<Corner> cornersOf(const Graph& graph, const Face& face) {
    std::vector<Corner> corners;
    const Point origin = pointAt(graph, face.sides[0], 0);
    double round = 0;
    Vector area;
    Vector normal = graph.groundAt(face.sides[0], 0, JointOrder::Tangent).normal;
    for (size_t i = 0; i < face.sides.size(); ++i) {
        const Side &side = face.sides[i], &next = face.sides[(i + 1) % face.sides.size()];
        CarriedNormal its(normal, wayAt(graph, side, false));
        Corner corner{};
        Point from = pointAt(graph, side, 0);
        for (int k = 0; k < kSteps; ++k) {
            const Point to = pointAt(graph, side, (k + 1.) / kSteps);
            Vector way = to - from;
            area += cross(from - origin, way);
            from = to;
            if (way.normalize()) corner.steps[k] = its.turnTo(way);
            corner.sideTurn += corner.steps[k];
        }
        const Vector there = graph.groundAt(side, 1, JointOrder::Tangent).normal;
        normal = dot(there, its.normal) < 0 ? -there : there;
        const Vector in = wayAt(graph, side, true), out = wayAt(graph, next, false);
        corner.normal = normal, corner.turn = std::atan2(dot(normal, cross(in, out)), dot(in, out));
        round += corner.sideTurn + corner.turn;
        corners.push_back(corner);
    }
    // Sides that touch have a point between them, which turns back, but to which side? There the area tells how the face goes round.
    constexpr double kTouch = 0.02;
    const auto isPoint = [](const Corner& corner) {
        return std::numbers::pi - std::abs(corner.turn) < kTouch;
    };
    if (std::ranges::any_of(corners, isPoint)) {
        round = dot(area, corners.back().normal);
        for (Corner& corner : corners)
            if (isPoint(corner)) corner.turn = std::copysign(corner.turn, round);
    }
    if (round < 0)
        for (Corner& corner : corners) {
            corner.normal = -corner.normal, corner.turn = -corner.turn, corner.sideTurn = -corner.sideTurn;
            for (double& step : corner.steps) step = -step;
        }
    return corners;
}

/// The corner that turns least, by either number. Of several like it the first one: their last digits change with the place of the drawing.
std::vector<Corner>::const_iterator least(const std::vector<Corner>& corners, double Corner::*turn) {
    constexpr double kAlike = 1e-3;  // radians
    const double its = (*std::ranges::min_element(corners, {}, turn)).*turn;
    return std::ranges::find_if(corners,
                                [=](const Corner& corner) { return !(corner.*turn > its + kAlike); });
}

/// Of the longest bend outwards of a flat face or a calm floor, as at the round inner corner of an L: its middle. Where a line from there
/// already left half of the bend beside a corner, its other end: behind that the face goes straight on.
std::optional<Place> hollowOf(const Graph& graph, const Face& face, const std::vector<Corner>& corners) {
    constexpr double kHollow = -1, kHalfHollow = -0.5, kStraight = -1e-3;
    const bool isCalm = planeOf(graph, face).length2() > 0 || (face.isFloor && face.sheet);
    if (!isCalm) return std::nullopt;
    const int count = static_cast<int>(corners.size());
    const auto turnAt = [&](int k) { return corners[k / kSteps % count].steps[k % kSteps]; };
    const auto isCorner = [&](int k) {
        return k % kSteps == 0 && std::abs(corners[(k / kSteps + count - 1) % count].turn) > kOutwards;
    };
    constexpr size_t kPlain = 4;
    double longest = face.sides.size() < kPlain ? kHalfHollow : kHollow, turn = 0;
    int first = 0, begin = -1, end = -1;
    for (int k = 0; k < 2 * count * kSteps; ++k) {  // it may go on over the end of a side
        if (turnAt(k) > kStraight || isCorner(k)) turn = 0;
        if (turnAt(k) > kStraight) continue;
        if (turn == 0) first = k;
        turn += turnAt(k);
        if (turn < longest) longest = turn, begin = first, end = k + 1;
    }
    if (begin < 0) return std::nullopt;
    const auto placeAt = [&](int k, double step) {
        return Place{k / kSteps % count, std::clamp((k % kSteps + step) / kSteps, 0., 1.)};
    };
    if (longest > kHollow) {
        if (isCorner(begin) == isCorner(end)) return std::nullopt;
        return isCorner(begin) ? placeAt(end - 1, 1) : placeAt(begin, 0);
    }
    double left = longest / 2;
    while (turnAt(begin) > left) left -= turnAt(begin++);
    return placeAt(begin, left / turnAt(begin) - 0.5);
}

bool isRound(const Face& face) {
    return std::ranges::any_of(face.turns, [](double turn) { return std::abs(turn) < kOutwards; });
}
/// Between halves of an outline without corners, where these are nearest to each other: a slot isn't cut askew.
Cut acrossWaist(const Graph& graph, const Face& face) {
    constexpr int kPlaces = 16;
    constexpr double kEqual = 0.99;
    double best = 0.5, nearest = HUGE_VAL;
    const auto look = [&](double share) {
        const double away =
            distance(pointAt(graph, face.sides[0], share), pointAt(graph, face.sides[1], share));
        if (away < kEqual * nearest) nearest = away, best = share;
    };
    for (int k = 0; k < kPlaces / 2 - 2; ++k)
        for (const int sign : {-1, 1}) look(0.5 + double(sign * k) / kPlaces);
    look(0);  // the halves may meet there, but a cut right beside it would leave no corners
    return {{0, best}, {1, best}};
}

/// Where a cut may begin, and the ways on which it may leave.
struct Start {
    Place place;
    Vector normal;
    std::vector<Vector> ways;
    bool isCorner;  ///< at the end of its side, and not within that
};
/// Each of the sides that meet there may go straight on.
Start startInCorner(const Graph& graph, const Face& face, int side, const Vector& normal) {
    const Side &last = face.sides[side], &next = face.sides[(side + 1) % face.sides.size()];
    return {{side, 1}, normal, {wayAt(graph, last, true), -wayAt(graph, next, false)}, true};
}
/// Straight across the side. `up`: on which side of the face its normals lie.
std::optional<Start> startWithin(const Graph& graph, const Face& face, const Place& place, const Vector& up) {
    constexpr double kBeside = 0.01;
    const Side& side = face.sides[place.side];
    // The normal at the end of the side would lead the line aside.
    Vector normal = graph.groundAt(side, place.share, JointOrder::Tangent).normal;
    if (dot(normal, up) < 0) normal = -normal;
    Vector way = cross(
        normal, pointAt(graph, side, place.share + kBeside) - pointAt(graph, side, place.share - kBeside));
    if (!way.normalize()) return std::nullopt;
    return Start{place, normal, {way}, false};
}

/// Goes straight on from there until it meets a side: the shortest cut of those.
class ShortestCut {
 public:
    ShortestCut(const Graph& graph, const Face& face, const std::vector<Corner>& corners, const Start& start)
        : m_graph(graph),
          m_face(face),
          m_corners(corners),
          m_start(start),
          m_at(pointAt(graph, face.sides[start.place.side], start.place.share)) {
        for (const Vector& way : start.ways)
            for (int side = 0; side < count(); ++side)
                if (!start.isCorner || (side != start.place.side && side != after(start.place.side)))
                    lookAt(side, way);
    }
    const std::optional<Cut>& found() const { return m_found; }

 private:
    int count() const { return static_cast<int>(m_face.sides.size()); }
    int after(int side) const { return (side + 1) % count(); }
    bool isSharp(int corner) const { return std::abs(m_corners[corner % count()].turn) > kOutwards; }
    bool isBesideStart(int side, int step) const {
        const Place& start = m_start.place;
        return !m_start.isCorner && side == start.side && std::abs(step - 0.5 - start.share * kSteps) < 1.5;
    }

    void lookAt(int side, const Vector& way) {
        constexpr double kInLine = 0.1;
        const Vector left = cross(m_start.normal, way);
        Vector before = pointAt(m_graph, m_face.sides[side], 0) - m_at;
        // Behind a corner in line with it a side may run along it.
        if (std::abs(dot(left, before)) < kInLine * dot(way, before)) meet({side, 0}, way, dot(way, before));
        for (int k = 1; k <= kSteps; ++k) {
            const Vector there = pointAt(m_graph, m_face.sides[side], double(k) / kSteps) - m_at;
            const double a = dot(left, before), b = dot(left, there), x = a / (a - b);
            if ((a < 0) != (b < 0) && !isBesideStart(side, k)) {
                // A round side that is only grazed is met in its middle: beside its end there would be no corner.
                constexpr double kGrazes = 0.35, kRound = -0.5;
                const bool isGrazed = m_corners[side].sideTurn < kRound &&
                                      std::abs(a - b) < kGrazes * (there - before).length();
                meet({side, isGrazed ? m_graph.middleOf(m_face.sides[side]) : (k - 1 + x) / kSteps}, way,
                     std::lerp(dot(way, before), dot(way, there), x));
            }
            before = there;
        }
    }
    void meet(const Place& place, const Vector& way, double far) {
        constexpr double kNearer = 1 - 1e-4, kNothing = 1e-9;
        if (!(far > 0 && far < kNearer * m_length)) return;
        const Side& side = m_face.sides[place.side];
        const double length = lengthOf(m_graph, side), share = side.settled(inCorner(place, far / length));
        // An outline that passes a line on both sides comes back to where that ends.
        if (distance(pointAt(m_graph, side, share), m_at) < kNothing * length) return;
        m_length = far, m_found = Cut{m_start.place, {place.side, share}, way};
    }
    /// The share of a sharp corner next to it. `far`: how long the cut is, in lengths of the side.
    double inCorner(const Place& place, double far) const {
        constexpr double kCorner = 0.08, kBeside = 0.5;
        const double near = std::min(kCorner, kBeside * far);
        // Where the next sides of the corner end, a cut would leave nothing but a sliver beside them.
        const int side = place.side, last = m_start.place.side;
        const bool isAfter = m_start.isCorner && side == after(after(last)),
                   isBefore = m_start.isCorner && after(side) == last;
        if (place.share < near && !isAfter && isSharp(side + count() - 1)) return 0;
        if (place.share > 1 - near && !isBefore && isSharp(side)) return 1;
        return place.share;
    }

    const Graph& m_graph;
    const Face& m_face;
    const std::vector<Corner>& m_corners;
    const Start& m_start;
    const Point m_at;
    double m_length = HUGE_VAL;
    std::optional<Cut> m_found;
};

/// From the sharpest corner that turns outwards, one of its sides goes straight on until it meets another one. Without such a corner, a
/// line leaves the middle of a round one, or of the side that bulges most into the face.
std::optional<Cut> cutAt(const Graph& graph, const Face& face) {
    const std::vector<Corner> corners = cornersOf(graph, face);
    const auto sharpest = least(corners, &Corner::turn), roundest = least(corners, &Corner::sideTurn);
    const bool isCorner = sharpest->turn < -kOutwards;
    std::optional<Place> within = isCorner ? std::nullopt : hollowOf(graph, face, corners);
    const auto middleOf = [&](int side) { return Place{side, graph.middleOf(face.sides[side])}; };
    if (face.sides.size() == 2 && !within)
        return isRound(face) ? acrossWaist(graph, face) : Cut{middleOf(0), middleOf(1)};
    if (!isCorner && !within && roundest->sideTurn < -kBulges)
        within = middleOf(static_cast<int>(roundest - corners.begin()));
    const std::optional<Start> start =
        within ? startWithin(graph, face, *within, corners[within->side].normal)
               : startInCorner(graph, face, static_cast<int>(sharpest - corners.begin()), sharpest->normal);
    return start ? ShortestCut(graph, face, corners, *start).found() : std::nullopt;
}

void divide(Graph& graph, const Face& face, Cut cut, std::vector<Face>& faces) {
    // Where one ends in a corner, no side goes on beyond it.
    for (Place* place : {&cut.from, &cut.to}) place->share = face.sides[place->side].settled(place->share);
    const Vertex ends[] = {vertexOn(graph, face.sides[cut.from.side], cut.from.share, face.isFloor),
                           vertexOn(graph, face.sides[cut.to.side], cut.to.share, face.isFloor)};
    const int across = addStraight(graph, ends, cut.way, faces.size(), faces.size() + 1, face.sheet);
    const int count = static_cast<int>(face.sides.size());
    const auto part = [&](const Place& start, const Place& end, bool isReversed) {
        Face made;
        made.sidesBefore = face.sidesBefore, made.loop = face.loop, made.cutsLeft = face.cutsLeft - 1;
        made.sheet = face.sheet, made.isFloor = face.isFloor;
        if (start.side == end.side && start.share < end.share) {
            made.sides = {face.sides[start.side].between(start.share, end.share), {{{across, isReversed}}}};
            return faces.push_back(std::move(made));
        }
        if (start.share < 1) made.sides.push_back(face.sides[start.side].between(start.share, 1));
        for (int i = (start.side + 1) % count; i != end.side; i = (i + 1) % count)
            made.sides.push_back(face.sides[i]);
        if (end.share > 0) made.sides.push_back(face.sides[end.side].between(0, end.share));
        made.sides.push_back({{{across, isReversed}}});
        faces.push_back(std::move(made));
    };
    part(cut.from, cut.to, true), part(cut.to, cut.from, false);
}

/// Each cut takes a corner away, and may leave a face with two sides. Where curves lie on each other, it would go on for ever.
int cutsNeeded(const Graph& graph, const Face& face) {
    if (face.woven) return 0;
    // Where a loop was found, a corner of folds may still have been seen from its other side.
    const std::vector<Corner> corners = cornersOf(graph, face);
    const auto outwards =
        std::ranges::count_if(corners, [](const Corner& corner) { return corner.turn < -kOutwards; });
    if (face.sides.size() == 2) {
        // Halves of an outline without corners have two sides, too.
        return 2 * static_cast<int>(outwards + (isRound(face) ? 4 : 2));
    }
    auto bulges =
        std::ranges::count_if(corners, [](const Corner& corner) { return corner.sideTurn < -kBulges; });
    if (bulges == 0 && hollowOf(graph, face, corners)) bulges = 1;
    if (face.sides.size() == 4 && bulges > 0 && !wouldFold(graph, face)) bulges = 0;  // as half a ring
    return 2 * static_cast<int>(outwards + bulges);
}

}  // namespace

bool needsCuts(const Graph& graph, const Face& face) {
    return cutsNeeded(graph, face) > 0;
}

void cutFaces(Graph& graph, int attempt) {
    size_t oldVertices = graph.vertices.size(), oldEdges = graph.edges.size();
    /// Answers which faces are new.
    const auto finish = [&] {
        findNewShapes(graph, oldVertices, oldEdges);
        std::vector<size_t> made;
        for (size_t i = 0; i < graph.faces.size(); ++i) {
            Face& face = graph.faces[i];
            if (!face.turns.empty()) continue;
            for (const Corner& corner : cornersOf(graph, face)) face.turns.push_back(corner.turn);
            made.push_back(i);
        }
        joinSides(graph);
        return made;
    };
    for (Face& face : graph.faces)
        if (!face.woven) face.sidesBefore = static_cast<int>(face.sides.size());
    openHoles(graph, attempt);
    if (graph.edges.size() > oldEdges) finish();
    for (Face& face : graph.faces) face.cutsLeft = cutsNeeded(graph, face);
    while (true) {
        oldVertices = graph.vertices.size(), oldEdges = graph.edges.size();
        std::vector<Face> faces;
        for (Face& face : graph.faces) {
            const std::optional<Cut> cut = face.cutsLeft > 0 ? cutAt(graph, face) : std::nullopt;
            if (cut)
                divide(graph, face, *cut, faces);
            else
                faces.push_back(std::move(face));
        }
        graph.faces = std::move(faces);
        if (graph.edges.size() == oldEdges) return;
        const std::vector<size_t> made = finish();
        for (size_t i = 0; i + 1 < made.size(); i += 2) {
            Face &one = graph.faces[made[i]], &other = graph.faces[made[i + 1]];
            // What is left is shared as they need it, and none is for those that need no more.
            const int left = one.cutsLeft, itsNeeds = cutsNeeded(graph, one),
                      all = itsNeeds + cutsNeeded(graph, other);
            one.cutsLeft = all > 0 ? (left * itsNeeds + all - 1) / all : 0;
            other.cutsLeft = all > itsNeeds ? left - left * itsNeeds / all : 0;
        }
    }
}

}  // namespace curvenet
