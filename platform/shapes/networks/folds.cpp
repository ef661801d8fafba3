#include "shapes/networks/folds.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {

namespace {

struct Place {
    double u, v;
    Vector normal{};
    double slant = 1;  ///< the sine of the angle between the surface's lines
};
std::optional<Place> placeOn(const zq_surface& surface, double u, double v) {
    double P[4], alongU[4], alongV[4];
    if (zq_eval2_1(u, v, &surface, P, alongU, alongV) != 0) return std::nullopt;
    const Vector normal = cross(Vector(alongU), Vector(alongV));
    const double most = Vector(alongU).length() * Vector(alongV).length();
    return Place{u, v, normal, most > 0 ? normal.length() / most : 1};
}

bool foldsBetween(const zq_surface& surface, const Place& a, const Place& b, int halvings, double along,
                  double mostTurn = M_PI / 2) {
    if (!(dot(a.normal, b.normal) < 0) || angle(a.normal, b.normal) <= mostTurn) return false;
    if (halvings == 0) return true;
    const auto middle = placeOn(surface, (a.u + b.u) / 2, (a.v + b.v) / 2);
    return !middle || middle->slant < along || foldsBetween(surface, a, *middle, halvings - 1, along) ||
           foldsBetween(surface, *middle, b, halvings - 1, along);
}

/// By which shares of two changes a normal comes as near to nothing as it can. None where they lead to no one place.
std::optional<Flat> stepToNothing(const Vector& normal, const Vector& alongU, const Vector& alongV) {
    const double u = dot(alongU, alongU), both = dot(alongU, alongV), v = dot(alongV, alongV),
                 area = u * v - both * both;
    constexpr double kAlike = 1e-9;
    if (!(area > kAlike * u * v)) return std::nullopt;
    const double byU = -dot(normal, alongU), byV = -dot(normal, alongV);
    return Flat{(byU * v - byV * both) / area, (byV * u - byU * both) / area};
}

/// Between four places lies one without a normal, where the surface begins to run through itself. Normals turn to every side close round it,
/// and farther away nothing tells of it.
bool hasPinch(const zq_surface& surface, const Place& low, const Place& nextU, const Place& nextV,
              const Place& high) {
    constexpr int kMostSteps = 12;
    constexpr double kNothing = 1e-6;
    const auto first = stepToNothing((low.normal + nextU.normal + nextV.normal + high.normal) / 4,
                                     (nextU.normal - low.normal + high.normal - nextV.normal) / 2,
                                     (nextV.normal - low.normal + high.normal - nextU.normal) / 2);
    const double wide = high.u - low.u, deep = high.v - low.v;
    const Flat middle = {std::midpoint(low.u, high.u), std::midpoint(low.v, high.v)};
    if (!first) return false;
    double u = middle[0] + (*first)[0] * wide, v = middle[1] + (*first)[1] * deep;
    for (int i = 0; i < kMostSteps; ++i) {
        if (!(std::abs(u - middle[0]) < wide && std::abs(v - middle[1]) < deep)) return false;
        double P[4];
        Vector du, dv, duu, duv, dvv;
        if (zq_eval2_2(u, v, &surface, P, du.data(), dv.data(), duu.data(), duv.data(), dvv.data()) != 0)
            return false;
        const Vector normal = cross(du, dv);
        if (normal.length() < kNothing * du.length() * dv.length())
            return u >= low.u && u <= high.u && v >= low.v && v <= high.v;
        const auto step =
            stepToNothing(normal, cross(duu, dv) + cross(du, duv), cross(duv, dv) + cross(du, dvv));
        if (!step) return false;
        u += (*step)[0], v += (*step)[1];
    }
    return false;
}

/// Even steps, and both sides of lines on which the surface may have a kink: folds begin there.
std::vector<double> placesAlong(const zq_surface::Direction& way, double beside) {
    const int steps = std::clamp(6 * way.spans, 10, 30);
    const double length = way.end() - way.start();
    std::vector<double> places;
    for (int i = 0; i < steps; ++i)
        places.push_back(way.start() + length * std::lerp(beside, 1 - beside, double(i) / (steps - 1)));
    constexpr double kBesideKink = 1e-3;
    for (size_t i = way.degree; i + 2 * way.degree <= way.knots.size(); ++i)
        if (way.knots[i] == way.knots[i + way.degree - 1])
            for (const double step : {-kBesideKink, kBesideKink})
                places.push_back(way.knots[i] + step * length);
    std::ranges::sort(places);
    return places;
}

/// How sharp an edge between each of these places and the one before it may be: as sharp as it was drawn on the sides where it ends. Elsewhere
/// normals never turn by more than a right angle from place to place.
std::vector<double> mostTurns(const zq_surface& surface, bool inV, const std::vector<double>& places) {
    constexpr double kSame = 0.1;  // radians
    const zq_surface::Direction &way = inV ? surface.v : surface.u, &across = inV ? surface.u : surface.v;
    std::vector<double> most(places.size(), M_PI / 2);
    for (size_t i = 1; i < places.size(); ++i) {
        const auto knot = std::ranges::upper_bound(way.knots, places[i - 1]);
        const auto behind = std::ranges::lower_bound(way.knots, places[i]);
        if (behind - knot < way.degree) continue;
        for (const double end : {across.start(), across.end()}) {
            Vector ways[2];
            for (const int side : {0, 1}) {
                const double at = places[i - 1 + side];
                double P[4], u[4], v[4];
                if (zq_eval2_1(inV ? end : at, inV ? at : end, &surface, P, u, v) == 0)
                    ways[side] = Vector(inV ? v : u);
            }
            if (ways[0].length2() > 0 && ways[1].length2() > 0)
                most[i] = std::max(most[i], angle(ways[0], ways[1]) + kSame);
        }
    }
    return most;
}

/// How far it is to places along a line, and the directions there: a curve's own, or a surface's normals.
class Turning {
 public:
    void add(const Point& place, const Vector& direction) {
        if (m_ways.empty()) m_first = m_last = place;
        m_ways.push_back(length() + distance(m_last, place));
        m_directions.push_back(direction), m_last = place;
    }
    double length() const { return m_ways.empty() ? 0 : m_ways.back(); }
    /// How much longer it is than wide, seen that way: so a mitre shows its section, and less sharply bent. 1 where it hardly leads aside.
    double slantTo(const Vector& way) const {
        constexpr double kLeast = 0.5;
        const double aside = std::sin(angle(m_last - m_first, way));
        return aside > kLeast ? 1 / aside : 1;
    }
    /// By how much it turns at most on any stretch so long.
    double within(double stretch) const {
        double most = 0;
        for (size_t i = 0, first = 0; i < m_ways.size(); ++i) {
            while (m_ways[i] - m_ways[first] > stretch) ++first;
            most = std::max(most, angle(m_directions[first], m_directions[i]));
        }
        return most;
    }
    double largestStep() const {
        double most = 0;
        for (size_t i = 1; i < m_directions.size(); ++i)
            most = std::max(most, angle(m_directions[i - 1], m_directions[i]));
        return most;
    }

 private:
    Point m_first, m_last;
    std::vector<double> m_ways;
    std::vector<Vector> m_directions;
};

constexpr int kTurningSteps = 200;

/// Across a surface, but for places where its sides touch: there it has no normal to speak of.
Turning turningAcross(const zq_surface& surface, bool isAlongV, double share, int steps) {
    constexpr double kTouching = 0.02, kBeside = 0.01;
    Turning turning;
    for (int i = 0; i <= steps; ++i) {
        const double way = std::lerp(kBeside, 1 - kBeside, double(i) / steps);
        const double u = std::lerp(surface.u.start(), surface.u.end(), isAlongV ? share : way),
                     v = std::lerp(surface.v.start(), surface.v.end(), isAlongV ? way : share);
        double P[4];
        Vector alongU, alongV;
        if (zq_eval2_1(u, v, &surface, P, alongU.data(), alongV.data()) != 0) continue;
        const Vector normal = cross(alongU, alongV);
        if (normal.length() > kTouching * alongU.length() * alongV.length()) turning.add(Point(P), normal);
    }
    return turning;
}

/// The way from such a line to the next one, in its middle.
Vector wayBeside(const zq_surface& surface, bool isAlongV, double share) {
    const auto middle = [](const zq_surface::Direction& its) {
        return std::midpoint(its.start(), its.end());
    };
    const double u = isAlongV ? std::lerp(surface.u.start(), surface.u.end(), share) : middle(surface.u),
                 v = isAlongV ? middle(surface.v) : std::lerp(surface.v.start(), surface.v.end(), share);
    double P[4];
    Vector alongU, alongV;
    zq_eval2_1(u, v, &surface, P, alongU.data(), alongV.data());
    return isAlongV ? alongU : alongV;
}

/// From one parameter to another one, with more places where the curve turns, as in a small round corner between long lines.
void follow(const zq_spline& curve, double from, double to, int halvings, Turning& turning) {
    constexpr double kMuch = 0.05;
    const auto start = derivativesAt(curve, from), end = derivativesAt(curve, to);
    if (halvings == 0 || angle(start[1], end[1]) < kMuch) return turning.add(Point(end[0]), end[1]);
    const double middle = (from + to) / 2;
    follow(curve, from, middle, halvings - 1, turning), follow(curve, middle, to, halvings - 1, turning);
}

/// Of the curves drawn round a face, also where it is divided.
std::vector<Turning> turningsRound(const Graph& graph, int loop) {
    std::vector<Turning> turnings;
    for (const Face& face : graph.faces) {
        if (face.loop != loop) continue;
        for (const Side& side : face.sides)
            for (const Part& part : side.parts) {
                const Edge& edge = graph.edges[part.edge];
                if (edge.source < 0) continue;
                Turning& turning = turnings.emplace_back();
                const auto start = derivativesAt(*edge.curve, 0);
                turning.add(Point(start[0]), start[1]);
                constexpr int kHalvings = 6;
                for (double i = 0; i < kTurningSteps; ++i)
                    follow(*edge.curve, i / kTurningSteps, (i + 1) / kTurningSteps, kHalvings, turning);
            }
    }
    return turnings;
}

/// How far a line on a surface bows towards its normals at most, and how far away from them.
struct Bows {
    double towards = 0, away = 0;

    Bows turned(bool isTurned) const { return isTurned ? Bows{away, towards} : *this; }
    void add(const Bows& other) {
        towards = std::max(towards, other.towards), away = std::max(away, other.away);
    }
};
/// Between two places, by their shares of the parameters.
Bows bowsAlong(const zq_surface& surface, const Flat& from, const Flat& to) {
    constexpr int kSteps = 60;
    std::vector<Point> places;
    std::vector<Vector> normals;
    for (int i = 0; i <= kSteps; ++i) {
        const double way = double(i) / kSteps;
        const double u = std::lerp(surface.u.start(), surface.u.end(), std::lerp(from[0], to[0], way)),
                     v = std::lerp(surface.v.start(), surface.v.end(), std::lerp(from[1], to[1], way));
        places.push_back(nurbs::pointAt(surface, u, v)), normals.push_back(nurbs::normalAt(surface, u, v));
    }
    const auto bendsUp = [&](int i) {
        return dot(normals[i], (places[i + 1] - places[i]) - (places[i] - places[i - 1])) > 0;
    };
    Bows bows;
    for (int first = 1, last; first < kSteps; first = last) {
        for (last = first + 1; last < kSteps && bendsUp(last) == bendsUp(first);) ++last;
        const Point& start = places[first - 1];
        const Vector chord = places[last] - start;
        double& most = bendsUp(first) ? bows.away : bows.towards;
        for (int i = first; i < last; ++i) {
            const Vector way = places[i] - start;
            most = std::max(most, std::abs(dot(normals[i], way - dot(way, chord) / chord.length2() * chord)));
        }
    }
    return bows;
}

/// Along the sides that are drawn.
Bows bowsRound(const Graph& graph, const Face& face, const zq_surface& surface) {
    constexpr Flat kCorners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    const auto isDrawn = [&](const Part& part) { return graph.edges[part.edge].source >= 0; };
    Bows drawn;
    for (size_t i = 0; i < 4; ++i)
        if (!face.sides[i].parts.empty() && std::ranges::all_of(face.sides[i].parts, isDrawn))
            drawn.add(bowsAlong(surface, kCorners[i], kCorners[(i + 1) % 4]));
    return drawn;
}
/// Lines across it, straight and aslant.
Bows bowsAcross(const zq_surface& surface) {
    constexpr int kLines = 8;
    Bows most;
    for (int k = 0; k < kLines; ++k) {
        const double at = (k + 0.5) / kLines;
        const std::pair<Flat, Flat> lines[] = {{{0, at}, {1, at}},     {{at, 0}, {at, 1}},
                                               {{at, 0}, {1, 1 - at}}, {{0, at}, {1 - at, 1}},
                                               {{at, 0}, {0, at}},     {{1, at}, {at, 1}}};
        for (const auto& [from, to] : lines) most.add(bowsAlong(surface, from, to));
    }
    return most;
}

}  // namespace

bool hasDent(const Graph& graph, int loop, std::span<const zq_surface* const> surfaces, double deep) {
    constexpr double kHardly = 0.25;
    Vector up;  // its parts may show either side
    Bows drawn, across;
    for (size_t f = 0; f < surfaces.size(); ++f) {
        if (graph.faces[f].loop != loop || !surfaces[f]) continue;
        const zq_surface& its = *surfaces[f];
        const Vector normal = nurbs::normalAt(its, std::midpoint(its.u.start(), its.u.end()),
                                              std::midpoint(its.v.start(), its.v.end()));
        const bool isTurned = dot(up, normal) < 0;
        if (!(up.length2() > 0)) up = normal;
        drawn.add(bowsRound(graph, graph.faces[f], its).turned(isTurned));
        across.add(bowsAcross(its).turned(isTurned));
    }
    const bool isTowards = drawn.towards > drawn.away;
    const double outwards = isTowards ? drawn.towards : drawn.away,
                 inwards = isTowards ? drawn.away : drawn.towards;
    return outwards > deep && inwards < kHardly * deep && (isTowards ? across.away : across.towards) > deep;
}

bool foldsBack(const zq_surface& surface, double beside, bool hasNose, double along) {
    const int halvings = hasNose ? 6 : 0;
    const std::vector<double> us = placesAlong(surface.u, beside), vs = placesAlong(surface.v, beside);
    const std::vector<double> turnsInU = mostTurns(surface, false, us),
                              turnsInV = mostTurns(surface, true, vs);
    std::vector<Place> before(vs.size()), now(vs.size());
    for (size_t i = 0; i < us.size(); ++i, std::swap(before, now))
        for (size_t j = 0; j < vs.size(); ++j) {
            const auto place = placeOn(surface, us[i], vs[j]);
            now[j] = place.value_or(before[j]);
            if (!place) continue;
            if ((i > 0 && foldsBetween(surface, before[j], *place, halvings, along, turnsInU[i])) ||
                (j > 0 && foldsBetween(surface, now[j - 1], *place, halvings, along, turnsInV[j])))
                return true;
            if (hasNose && i > 0 && j > 0 && hasPinch(surface, before[j - 1], now[j - 1], before[j], *place))
                return true;
        }
    return false;
}

bool hasKink(const Graph& graph, int loop, const zq_surface& surface, int lines) {
    constexpr int kFewSteps = 12;
    constexpr double kStretches[] = {0.003, 0.01, 0.03};  // of a line across the face
    constexpr double kKink = 0.35;                        // radians: by so much faces turn at a crease
    constexpr double kMuch = 2;  // a face between curves may be a little rounder than these
    std::vector<Turning> drawn;
    for (const bool alongV : {false, true})
        for (int k = 0; k < lines; ++k) {
            const double line = (k + 0.5) / lines;
            // Most faces hardly turn: a few places tell that.
            if (turningAcross(surface, alongV, line, kFewSteps).largestStep() < kKink / 2) continue;
            const Turning its = turningAcross(surface, alongV, line, kTurningSteps);
            const Vector beside = wayBeside(surface, alongV, line);
            for (const double share : kStretches) {
                const double stretch = share * its.length(), turn = its.within(stretch);
                if (turn < kKink) continue;
                if (drawn.empty()) drawn = turningsRound(graph, loop);
                const auto turnsAsMuch = [&](const Turning& curve) {
                    return kMuch * curve.within(stretch * curve.slantTo(beside)) > turn;
                };
                if (std::ranges::none_of(drawn, turnsAsMuch)) return true;
            }
        }
    return false;
}

bool wouldFold(const Graph& graph, const Face& face) {
    ZqOwned<zq_spline> curves[4];
    for (int i = 0; i < 4; ++i) {
        curves[i] = graph.curveOf(i < 2 ? face.sides[i] : face.sides[i].turned());
        if (!curves[i]) return false;
    }
    const ZqOwned<zq_surface> plain(
        zq_srf_4bs(curves[0].get(), curves[1].get(), curves[2].get(), curves[3].get()));
    return plain && foldsBack(*plain);
}

}  // namespace curvenet
