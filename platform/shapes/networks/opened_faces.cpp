// Faces with holes are cut open between these and their own sides.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <optional>

#include "shapes/networks/lines.h"
#include "shapes/networks/plans.h"

using qxLinear::Point;

namespace curvenet {
namespace {

constexpr int kSteps = 16;  ///< of a side

std::vector<Point> placesOf(const Graph& graph, const std::vector<Side>& sides) {
    std::vector<Point> places;
    for (const Side& side : sides)
        for (int k = 0; k < kSteps; ++k) {
            const double share = double(k) / kSteps;
            const Part& part = side.partAt(share);
            places.emplace_back(derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(share))[0]);
        }
    return places;
}

/// A line that joins two outlines of a face. Places on these count their sides: 2.5 is the middle of the third one.
struct Bridge {
    int outlines[2];
    double places[2];
};

/// A face with holes, and lines from these to all that lies before and behind them. As all run the same way, each hole hangs on the outer
/// outline by two ways, and none of the parts has a hole.
class OpenFace {
 public:
    OpenFace(const Graph& graph, const Face& face, const std::vector<const Face*>& holes)
        : m_plan(placesOf(graph, face.sides)),
          m_still(1e-6 * std::sqrt(m_plan.area())),
          m_sheet(face.sheet),
          m_isFloor(face.isFloor) {
        m_outlines.push_back({face.sides, {}, {}, {}});
        for (const Face* hole : holes) m_outlines.push_back({hole->sides, {}, {}, {}});
        for (Outline& outline : m_outlines)
            for (const Point& place : placesOf(graph, outline.sides))
                outline.places.push_back(m_plan.flat(place));
    }

    /// By the best lines, or the next best ones after that.
    std::vector<Face> cut(Graph& graph, int attempt) {
        std::vector<Bridges> all;
        for (const Flat& way : ways())
            if (Bridges its = bridgesAlong(way); !its.lines.empty()) all.push_back(std::move(its));
        if (all.empty()) return {};
        // In symmetric faces several are worth the same: the first one of them, whatever the last digits say.
        constexpr double kDigits = 1e6;
        std::ranges::stable_sort(all, std::greater(),
                                 [](const Bridges& its) { return std::round(kDigits * its.worth); });
        return along(graph, all[attempt % all.size()].lines);
    }

 private:
    struct Bridges {
        std::vector<Bridge> lines;
        double worth = 0;  ///< more the more of them end in corners, and the shorter they are
    };
    /// Where a bridge begins or ends.
    struct Stop {
        double place;
        std::vector<std::pair<int, bool>>
            ends;  ///< bridges, and whether they end here: from the next side on round to the one before
    };
    struct Outline {
        std::vector<Side> sides;
        std::vector<Flat> places;
        std::vector<Stop> stops;
        std::vector<char> isDone;
        double count() const { return static_cast<double>(sides.size()); }
    };

    Flat at(int outline, double place) const {
        const std::vector<Flat>& places = m_outlines[outline].places;
        const double step = place * kSteps;
        const size_t i = static_cast<size_t>(step) % places.size();
        const Flat &a = places[i], &b = places[(i + 1) % places.size()];
        const double share = step - std::floor(step);
        return {std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share)};
    }

    /// Towards the corners from a lone hole; from many along the sides of the face, or askew where these run along holes.
    std::vector<Flat> ways() const {
        std::vector<Flat> all;
        const auto add = [&](const Flat& from, const Flat& to) {
            const double x = to[0] - from[0], y = to[1] - from[1], length = std::hypot(x, y);
            constexpr double kSame = 1e-6;  // forwards or backwards
            const auto isSame = [&](const Flat& way) {
                return std::abs(way[0] * y - way[1] * x) < kSame * length;
            };
            if (length > 0 && std::ranges::none_of(all, isSame)) all.push_back({x / length, y / length});
        };
        const Outline& outer = m_outlines[0];
        Flat middle{};
        for (const Flat& place : m_outlines[1].places)
            for (const int c : {0, 1}) middle[c] += place[c] / m_outlines[1].places.size();
        for (size_t i = 0; i < outer.sides.size(); ++i) {
            if (m_outlines.size() == 2) add(middle, outer.places[i * kSteps]);
            add(outer.places[i * kSteps], outer.places[(i + 1) % outer.sides.size() * kSteps]);
        }
        constexpr int kAskew = 8;
        for (int k = 0; k < kAskew; ++k) {
            const double angle = std::numbers::pi * (k + 0.3) / kAskew;
            all.push_back({std::cos(angle), std::sin(angle)});
        }
        return all;
    }

    /// The place of a hole that lies farthest that way.
    double farthest(int hole, const Flat& way) const {
        const std::vector<Flat>& places = m_outlines[hole].places;
        const auto far = [&](size_t i) {
            const Flat& place = places[i % places.size()];
            return place[0] * way[0] + place[1] * way[1];
        };
        size_t best = 0;
        for (size_t i = 1; i < places.size(); ++i)
            if (far(i) > far(best) + m_still) best = i;
        double place = static_cast<double>(best);
        const double before = far(best + places.size() - 1), here = far(best), after = far(best + 1);
        if (const double bend = before - 2 * here + after; best % kSteps != 0 && bend < 0)
            place += (before - after) / (2 * bend);
        return settled(hole, place / kSteps, 1e-3);
    }

    /// Beside a corner it would leave a sliver of a side.
    double settled(int outline, double place, double near) const {
        if (std::abs(place - std::round(place)) < near) place = std::round(place);
        const double count = m_outlines[outline].count();
        return place >= count ? place - count : place < 0 ? place + count : place;
    }

    /// What a straight way meets first.
    std::optional<std::pair<int, double>> firstMet(const Flat& from, const Flat& way) const {
        constexpr double kCorner = 0.08, kBeside = 0.5;
        std::optional<std::pair<int, double>> met;
        double nearest = HUGE_VAL;
        for (int o = 0; o < static_cast<int>(m_outlines.size()); ++o) {
            const std::vector<Flat>& places = m_outlines[o].places;
            for (size_t i = 0; i < places.size(); ++i) {
                const Flat &a = places[i], &b = places[(i + 1) % places.size()];
                const auto aside = [&](const Flat& p) {
                    const double its = way[0] * (p[1] - from[1]) - way[1] * (p[0] - from[0]);
                    return std::abs(its) < m_still ? 0 : its;  // windows in a row have their corners in line
                };
                const auto ahead = [&](const Flat& p) {
                    return way[0] * (p[0] - from[0]) + way[1] * (p[1] - from[1]);
                };
                const double left = aside(a), right = aside(b);
                if ((left < 0) == (right < 0)) continue;
                const double share = left / (left - right), far = std::lerp(ahead(a), ahead(b), share);
                if (far < m_still || far >= nearest) continue;
                nearest = far;
                // One that is only grazed is met where it comes nearest.
                constexpr double kGrazes = 0.35;
                const double length = std::hypot(b[0] - a[0], b[1] - a[1]);
                const bool isGrazed = o > 0 && std::abs(right - left) < kGrazes * length;
                // On a long side, as that of a plate with many holes, a corner may be far away all the same.
                const double near = std::min(kCorner, kBeside * far / (kSteps * length));
                met = {o,
                       isGrazed ? farthest(o, {-way[0], -way[1]}) : settled(o, (i + share) / kSteps, near)};
            }
        }
        return met;
    }

    /// Whether a straight line runs closely past an outline, as beside the windows of a row.
    bool grazes(const Flat& from, const Flat& to) const {
        constexpr double kNarrow = 0.1, kAtEnd = 1e-6;
        const double x = to[0] - from[0], y = to[1] - from[1], length = std::hypot(x, y);
        return std::ranges::any_of(m_outlines, [&](const Outline& outline) {
            return std::ranges::any_of(outline.places, [&](const Flat& place) {
                const double ahead = ((place[0] - from[0]) * x + (place[1] - from[1]) * y) / length,
                             aside = ((place[1] - from[1]) * x - (place[0] - from[0]) * y) / length;
                const double fromEnds = std::min(ahead, length - ahead);
                return fromEnds > kAtEnd * length && std::abs(aside) < kNarrow * fromEnds;
            });
        });
    }

    bool areNear(int outline, double a, double b) const {
        constexpr double kNear = 0.05;
        return std::abs(std::remainder(a - b, m_outlines[outline].count())) < kNear;
    }

    /// None where one finds no end.
    Bridges bridgesAlong(const Flat& way) const {
        Bridges bridges;
        for (const double sign : {1., -1.})
            for (int hole = 1; hole < static_cast<int>(m_outlines.size()); ++hole) {
                const Flat out{sign * way[0], sign * way[1]};
                const double start = farthest(hole, out);
                const Flat from = at(hole, start);
                const auto met = firstMet(from, out);
                if (!met || met->first == hole) return {};
                const auto [other, end] = *met;
                const bool isThere = std::ranges::any_of(bridges.lines, [&](const Bridge& its) {
                    return its.outlines[0] == other && its.outlines[1] == hole &&
                           areNear(other, its.places[0], end) && areNear(hole, its.places[1], start);
                });
                if (isThere) continue;
                const Flat to = at(other, end);
                const bool endsInCorner = end == std::round(end);
                constexpr double kWorse = 10;
                bridges.worth += endsInCorner - kWorse * grazes(from, to) -
                                 std::hypot(to[0] - from[0], to[1] - from[1]) / std::sqrt(m_plan.area()) /
                                     m_outlines.size();
                bridges.lines.push_back({{hole, other}, {start, end}});
            }
        return bridges;
    }

    Stop& stopAt(int outline, double place) {
        std::vector<Stop>& stops = m_outlines[outline].stops;
        for (Stop& stop : stops)
            if (areNear(outline, stop.place, place)) return stop;
        return stops.emplace_back(Stop{place, {}});
    }

    std::vector<Face> along(Graph& graph, std::vector<Bridge>& bridges) {
        for (Bridge& bridge : bridges)
            for (const int end : {0, 1}) {
                Stop& stop = stopAt(bridge.outlines[end], bridge.places[end]);
                bridge.places[end] = stop.place;
                stop.ends.push_back({static_cast<int>(&bridge - bridges.data()), end == 1});
            }
        for (int o = 0; o < static_cast<int>(m_outlines.size()); ++o) {
            Outline& outline = m_outlines[o];
            std::ranges::sort(outline.stops, {}, &Stop::place);
            outline.isDone.assign(outline.stops.size(), false);
            for (Stop& stop : outline.stops) {
                const Flat here = at(o, stop.place), next = at(o, stop.place + 0.5 / kSteps);
                const auto angleTo = [&](const Flat& p) {
                    return std::atan2(p[1] - here[1], p[0] - here[0]);
                };
                std::ranges::sort(stop.ends, {}, [&](const std::pair<int, bool>& end) {
                    const Bridge& its = bridges[end.first];
                    const double angle =
                        angleTo(at(its.outlines[!end.second], its.places[!end.second])) - angleTo(next);
                    return angle < 0 ? angle + 2 * std::numbers::pi : angle;
                });
            }
        }
        std::vector<int> lines;
        for (const Bridge& bridge : bridges) {
            Vertex ends[2];
            for (const int end : {0, 1}) {
                const double place = bridge.places[end];
                const auto side = static_cast<size_t>(place);
                ends[end] =
                    vertexOn(graph, m_outlines[bridge.outlines[end]].sides[side], place - side, m_isFloor);
            }
            lines.push_back(addStraight(graph, ends, {}, 0, 0, m_sheet));
        }
        std::vector<Face> parts;
        for (int o = 0; o < static_cast<int>(m_outlines.size()); ++o)
            for (size_t k = 0; k < m_outlines[o].stops.size(); ++k)
                if (!m_outlines[o].isDone[k]) parts.push_back(partFrom(o, k, bridges, lines));
        return parts;
    }

    /// Round the part to the left of an outline, where it leaves a stop.
    Face partFrom(int o, size_t stop, const std::vector<Bridge>& bridges, const std::vector<int>& lines) {
        Face part;
        while (!m_outlines[o].isDone[stop]) {
            Outline& outline = m_outlines[o];
            outline.isDone[stop] = true;
            const size_t next = (stop + 1) % outline.stops.size();
            addSides(outline, outline.stops[stop].place, outline.stops[next].place, part.sides);
            // Always by the next way to the left, until that is an outline again.
            stop = next;
            int end = static_cast<int>(outline.stops[stop].ends.size()) - 1;
            while (end >= 0) {
                const auto [bridge, isEnd] = m_outlines[o].stops[stop].ends[end];
                part.sides.push_back({{{lines[bridge], isEnd}}});
                o = bridges[bridge].outlines[!isEnd];
                std::vector<Stop>& stops = m_outlines[o].stops;
                stop = std::ranges::find(stops, bridges[bridge].places[!isEnd], &Stop::place) - stops.begin();
                const auto& ends = stops[stop].ends;
                end = static_cast<int>(std::ranges::find(ends, std::pair(bridge, !isEnd)) - ends.begin()) - 1;
            }
        }
        return part;
    }

    static void addSides(const Outline& outline, double from, double to, std::vector<Side>& sides) {
        if (to <= from) to += outline.count();
        for (auto i = static_cast<size_t>(from); i < to; ++i) {
            const double start = std::max(from - i, 0.), end = std::min(to - i, 1.);
            const Side& side = outline.sides[i % outline.sides.size()];
            sides.push_back(start > 0 || end < 1 ? side.between(start, end) : side);
        }
    }

    Plan m_plan;
    double m_still;  ///< places that are no farther apart are one
    std::shared_ptr<const Sheet> m_sheet;
    bool m_isFloor;
    std::vector<Outline> m_outlines;  ///< the outer one first
};

}  // namespace

void openHoles(Graph& graph, int attempt) {
    std::vector<std::vector<const Face*>> holes(graph.faces.size());
    bool isAny = false;
    for (const Face& face : graph.faces)
        if (face.holeIn >= 0) holes[face.holeIn].push_back(&face), isAny = true;
    if (!isAny) return;
    std::vector<Face> faces;
    for (size_t f = 0; f < graph.faces.size(); ++f) {
        const Face& face = graph.faces[f];
        if (face.holeIn >= 0) continue;
        if (holes[f].empty()) {
            faces.push_back(face);
            continue;
        }
        constexpr int kSeveral = 5;  // surfaces, at least
        int sides = static_cast<int>(face.sides.size());
        for (const Face* hole : holes[f]) sides += static_cast<int>(hole->sides.size());
        std::vector<Face> parts = OpenFace(graph, face, holes[f]).cut(graph, attempt);
        if (parts.empty()) graph.partsLost.push_back(face.loop);
        for (Face& part : parts) {
            part.sidesBefore = std::max(sides, kSeveral), part.loop = face.loop;
            part.sheet = face.sheet, part.isFloor = face.isFloor;
            faces.push_back(std::move(part));
        }
    }
    graph.faces = std::move(faces);
}

}  // namespace curvenet
