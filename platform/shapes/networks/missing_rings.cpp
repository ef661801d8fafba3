// Rings that a drawing leaves out: where a body is drawn by its outlines and some profiles, all of these go on from lines into arcs, or back.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <utility>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/panel.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// A face between two profiles. Its outlines run to the right. Where all profiles begin in one point, the lower one is that.
struct Cell {
    int face;
    Side low, high;
};

/// What lies round a body between two outlines, or round a part of it.
struct Belt {
    std::vector<Cell> cells;
    std::vector<std::vector<Vector>> bends;  ///< of each profile: where it bends otherwise all at once

    bool isClosed() const { return bends.size() == cells.size(); }
};

class Belts {
 public:
    explicit Belts(const Graph& graph) : m_graph(graph) {}

    /// The one that begins in this face, behind a profile that runs upwards. Nothing where it was found before, and where a profile has no bends.
    /// `pole`: the crossing in which all profiles begin, or -1.
    std::optional<Belt> behind(Side left, int face, int pole) {
        const int first = left.parts[0].edge;
        if (!m_passed.insert({first, pole}).second) return std::nullopt;
        const bool isOpen = m_graph.edges[first].isInMirror;
        Belt belt{{}, {bendsOf(left)}};
        while (!belt.bends.back().empty()) {
            const std::vector<Side> sides = fourSides(face, pole);
            const auto entered =
                std::ranges::find_if(sides, [&](const Side& its) { return areOne(its, left); });
            if (entered == sides.end()) return std::nullopt;
            const size_t at = entered - sides.begin();
            const bool isUpwards = entered->parts[0].edge == left.parts[0].edge &&
                                   entered->parts[0].isReversed == left.parts[0].isReversed;
            const auto ahead = [&](size_t by) {
                return isUpwards ? sides[(at + by) % 4] : sides[(at + 4 - by) % 4].turned();
            };
            belt.cells.push_back({face, ahead(3).turned(), ahead(1)});
            left = ahead(2).turned();
            const int next = left.parts[0].edge;
            if (next == first) return belt;
            if (!m_passed.insert({next, pole}).second) return std::nullopt;
            const Edge& edge = m_graph.edges[next];
            belt.bends.push_back(bendsOf(left));
            if (edge.isInMirror && isOpen && !belt.bends.back().empty()) return belt;
            face = edge.faces[edge.faces[0] == face];
            if (face < 0) return std::nullopt;
        }
        return std::nullopt;
    }
    /// Of triangles the fourth one is the pole.
    std::vector<Side> fourSides(int face, int pole) const {
        std::vector<Side> sides = m_graph.faces[face].sides;
        std::erase_if(sides, [](const Side& its) { return its.parts.empty(); });
        if (sides.size() == 3) {
            const auto next = std::ranges::find(sides, pole, [&](const Side& its) { return startOf(its); });
            if (next != sides.end()) sides.insert(next, Side{});
        } else if (pole >= 0) {
            return {};
        }
        return sides.size() == 4 ? sides : std::vector<Side>{};
    }
    int startOf(const Side& side) const {
        return m_graph.edges[side.parts[0].edge].vertices[side.parts[0].isReversed];
    }

 private:
    static bool areOne(const Side& side, const Side& other) {
        return side.parts.size() == other.parts.size() && !side.parts.empty() &&
               (side.parts[0].edge == other.parts[0].edge || side.parts.back().edge == other.parts[0].edge);
    }
    std::vector<Vector> bendsOf(const Side& profile) const {
        const ZqOwned<zq_spline> curve = m_graph.curveOf(profile);
        std::vector<Vector> places;
        for (const CurveBend& its : MC_bends_along(*curve)) places.push_back(derivativesAt(*curve, its.t)[0]);
        return places;
    }

    const Graph& m_graph;
    std::set<std::pair<int, int>> m_passed;  ///< edges of profiles, and where these begin
};

/// In pieces, one for each cell, or a point.
class Outline {
 public:
    struct Spot {
        size_t piece;
        double t;
    };
    Outline(const Graph& graph, const Belt& belt, Side Cell::*side, const Point& pole)
        : m_pole(pole), m_isClosed(belt.isClosed()) {
        if ((belt.cells[0].*side).parts.empty()) return;
        double length = 0;
        for (const Cell& cell : belt.cells) {
            Piece its{graph.curveOf(cell.*side), {0}, 0};
            for (const CurveBend& bend : MC_bends_along(*its.curve)) its.bends.push_back(bend.t);
            its.bends.push_back(1);
            its.end = length += EvenSpeed(*its.curve).length();
            m_pieces.push_back(std::move(its));
        }
        const Vector start = at({0, 0});
        for (Piece& its : m_pieces) {
            its.end /= length;
            constexpr int kSteps = 16;
            for (int k = 0; k < kSteps; ++k) {
                const auto d = derivativesAt(*its.curve, (k + 0.5) / kSteps);
                m_up += cross(d[0] - start, d[1]) / (length * length * kSteps);
            }
        }
        // Half a bowed one leans, unlike the whole.
        if (!m_isClosed)
            for (const size_t end : {size_t{0}, m_pieces.size()}) {
                const Vector way = unit(wayAt(profile(end)));
                m_up -= dot(m_up, way) * way;
            }
        constexpr double kStraight = 1e-3;
        m_isUsable = m_up.length() > kStraight && isSmooth() && goesRound();
        m_up.normalize();
    }

    /// Where it is smooth, and turns. Else it doesn't tell what lies outwards.
    bool isUsable() const { return isPoint() || m_isUsable; }
    bool isPoint() const { return m_pieces.empty(); }
    bool isClosed() const { return m_isClosed; }
    const Vector& up() const { return m_up; }
    /// Where a profile meets it.
    Spot profile(size_t number) const {
        return number < m_pieces.size() ? Spot{number, 0} : Spot{m_pieces.size() - 1, 1};
    }
    /// By the share of the way along it.
    Spot spotAt(double share) const {
        const auto its =
            std::ranges::upper_bound(m_pieces.begin(), m_pieces.end() - 1, share, {}, &Piece::end);
        const double from = startOf(its), t = (share - from) / (its->end - from);
        return {static_cast<size_t>(its - m_pieces.begin()), std::clamp(t, 0., 1.)};
    }
    Vector at(const Spot& spot) const {
        return isPoint() ? m_pole : derivativesAt(*m_pieces[spot.piece].curve, spot.t)[0];
    }
    Vector wayAt(const Spot& spot) const { return derivativesAt(*m_pieces[spot.piece].curve, spot.t)[1]; }
    std::vector<Point> places() const {
        constexpr int kSteps = 8;
        std::vector<Point> all;
        for (size_t piece = 0; piece < m_pieces.size(); ++piece)
            for (int k = 0; k < kSteps; ++k) all.emplace_back(at({piece, double(k) / kSteps}));
        return all;
    }
    bool isFlat() const {
        constexpr double kFlat = 1e-4;
        const Vector start = at({0, 0});
        double size = 0, off = 0;
        for (const Point& place : places()) {
            const Vector way = Vector(place.data()) - start;
            size = std::max(size, way.length()), off = std::max(off, std::abs(dot(way, m_up)));
        }
        return off <= kFlat * size;
    }
    /// What lies beside a place of another one: lines lie beside lines, and arcs beside arcs.
    Vector beside(const Outline& other, const Spot& spot) const {
        if (isPoint()) return m_pole;
        const std::vector<double>&own = m_pieces[spot.piece].bends, &its = other.m_pieces[spot.piece].bends;
        if (own.size() != its.size()) return at(spot);
        const auto next = std::upper_bound(its.begin() + 1, its.end() - 1, spot.t);
        const auto k = next - its.begin();
        return at({spot.piece, std::lerp(own[k - 1], own[k], (spot.t - next[-1]) / (*next - next[-1]))});
    }
    /// Shares at which it bends otherwise all at once, or pieces meet.
    std::vector<double> joints() const {
        std::vector<double> all;
        for (auto its = m_pieces.begin(); its != m_pieces.end(); ++its)
            for (const double t : its->bends) all.push_back(std::lerp(startOf(its), its->end, t));
        return all;
    }

 private:
    struct Piece {
        ZqOwned<zq_spline> curve;
        std::vector<double> bends;  ///< from 0 to 1
        double end;                 ///< as a share of the whole way
    };
    double startOf(std::vector<Piece>::const_iterator its) const {
        return its == m_pieces.begin() ? 0 : its[-1].end;
    }
    /// Between two mirrors that face each other a line may swing and end as it began: those up an intake do, and it has no rings there.
    bool goesRound() const {
        constexpr double kAlike = 0.1;  // radians
        return m_isClosed || angle(wayAt(profile(0)), wayAt(profile(m_pieces.size()))) > kAlike;
    }
    bool isSmooth() const {
        constexpr double kSmooth = 0.05;  // radians
        const size_t count = m_pieces.size();
        for (size_t i = m_isClosed ? 0 : 1; i < count; ++i)
            if (!(angle(wayAt({(i + count - 1) % count, 1}), wayAt({i, 0})) < kSmooth)) return false;
        return true;
    }

    Vector m_pole, m_up;
    const bool m_isClosed;
    bool m_isUsable = false;
    std::vector<Piece> m_pieces;
};

/// How a body stands beside a place of an outline: along an axis, or on a bent panel.
class Standing {
 public:
    Standing(const Vector& way, const Vector& across, const Vector& axis, const Vector& up)
        : m_axis(axis), m_up(up / dot(axis, up)), m_outwards(unit(cross(way, axis))) {
        m_outwards = levelOf(m_outwards);
        m_across = levelOf(across), m_rise = riseOf(across);
    }
    Standing(const Vector& way, const Vector& across, const Upside& upside)
        : m_panel(OverPanel(upside, across)),
          m_axis(m_panel->up()),
          m_up(m_axis),
          m_outwards(unit(cross(way, m_axis))),
          m_across(m_panel->level()),
          m_rise(m_panel->height()) {}

    /// Across its axis, as the next one.
    const Vector& outwards() const { return m_outwards; }
    const Vector& across() const { return m_across; }
    double rise() const { return m_rise; }
    /// Level, and how high.
    std::pair<Vector, double> seen(const Vector& way) const {
        const Vector its = m_panel ? m_panel->flattened(way) : way;
        return {levelOf(its), riseOf(its)};
    }
    Vector wayTo(const Vector& level, double height) const {
        return m_panel ? m_panel->placeOver(level, height) : level + height * m_axis;
    }

 private:
    double riseOf(const Vector& way) const { return dot(way, m_up); }
    Vector levelOf(const Vector& way) const { return way - riseOf(way) * m_axis; }

    std::optional<OverPanel> m_panel;
    Vector m_axis, m_up, m_outwards, m_across;
    double m_rise;
};

/// What tells how a body stands: an axis of length 1, or a bent panel.
struct Ground {
    Vector axis;
    std::optional<Panel> panel;
};

/// A ring through a place on each profile. It keeps its distance from the outline next to it, or is on its way to the other one: as these
/// places tell.
class MissingRing {
 public:
    MissingRing(const Outline& near, const Outline& far, const std::vector<Vector>& places,
                const Ground& ground)
        : m_near(near), m_far(far), m_ground(ground) {
        const Eigen::Index count = std::ssize(places);
        const Vector x = unit(standingAt({0, 0}, far.at({0, 0})).outwards()), y = cross(near.up(), x);
        Eigen::MatrixXd level(2 * count + 4, 4), rise(count + 2, 2);
        Eigen::VectorXd levelWay = Eigen::VectorXd::Zero(2 * count + 4),
                        riseWay = Eigen::VectorXd::Zero(count + 2);
        for (Eigen::Index i = 0; i < count; ++i) {
            const Outline::Spot spot = near.profile(i);
            const Vector start = near.at(spot);
            const Standing its = standingAt(spot, far.at(spot));
            const auto [way, height] = its.seen(places[i] - start);
            m_size = std::max(m_size, (start - near.at({0, 0})).length());
            level.row(2 * i) << dot(its.outwards(), x), dot(its.across(), x), 1, 0;
            level.row(2 * i + 1) << dot(its.outwards(), y), dot(its.across(), y), 0, 1;
            rise.row(i) << 1, its.rise();
            levelWay[2 * i] = dot(way, x), levelWay[2 * i + 1] = dot(way, y);
            riseWay[i] = height;
        }
        // Few places leave some of that open: then it keeps its distance from an outline, but shrinks towards a point.
        constexpr double kLittle = 1e-4, kRather = 1, kLess = 3, kHardly = 10;
        const double even = far.isPoint() ? kLess : kRather,
                     onItsWay = m_size * (far.isPoint() ? kRather : kLess);
        level.bottomRows<4>() = Eigen::Vector4d(even, onItsWay, kHardly, kHardly).asDiagonal();
        rise.bottomRows<2>() = Eigen::Vector2d(even, onItsWay).asDiagonal();
        level.bottomRows<4>() *= kLittle, rise.bottomRows<2>() *= kLittle;
        const Eigen::Vector4d a = level.colPivHouseholderQr().solve(levelWay);
        const Eigen::Vector2d b = rise.colPivHouseholderQr().solve(riseWay);
        m_outwards = a[0], m_across = a[1], m_up = b[0], m_rise = b[1];
        m_moved = a[2] * x + a[3] * y;
        for (Eigen::Index i = 0; i < count; ++i) m_left.push_back(places[i] - evenAt(near.profile(i)));
    }
    double size() const { return m_size; }
    /// By how much places leave such a ring, as a share of its size.
    double off() const {
        return std::ranges::max(m_left, {}, [](const Vector& its) { return its.length(); }).length() / m_size;
    }
    ZqOwned<zq_spline> fitted(double tolerance) const {
        nurbs::FittedFunction ring;
        ring.degree = 5, ring.periodic = m_near.isClosed(), ring.joints = m_near.joints();
        // Where it closes it can't bend otherwise all at once.
        const double start = ring.periodic ? ring.joints[1] / 2 : 0;
        if (ring.periodic) {
            for (double& its : ring.joints) its += its < start ? 1 - start : -start;
            std::ranges::sort(ring.joints);
        }
        ring.value = [&](double share, double* out) {
            const double its = start + share;
            std::copy_n(at(its > 1 ? its - 1 : its).data(), 3, out);
            return true;
        };
        constexpr int kMostSpans = 400;
        std::optional<nurbs::Polygon> found = nurbs::fitFunction(ring, tolerance, kMostSpans);
        return ZqOwned<zq_spline>(found ? nurbs::asSpline(std::move(*found), ring.periodic) : nullptr);
    }

 private:
    Standing standingAt(const Outline::Spot& spot, const Vector& beside) const {
        const Vector place = m_near.at(spot), way = m_near.wayAt(spot), across = beside - place;
        const auto& [axis, panel] = m_ground;
        if (!panel) return {way, across, axis, m_near.up()};
        return {way, across, {panel->upAt(Point(place)), panel->upAt(Point(beside))}};
    }
    Vector evenAt(const Outline::Spot& spot) const {
        const Standing its = standingAt(spot, m_far.beside(m_near, spot));
        return m_near.at(spot) + its.wayTo(m_outwards * its.outwards() + m_across * its.across() + m_moved,
                                           m_up + m_rise * its.rise());
    }
    /// What is left between places goes over from one to the next.
    Vector at(double share) const {
        const Outline::Spot spot = m_near.spotAt(share);
        return evenAt(spot) + (1 - spot.t) * m_left[spot.piece] +
               spot.t * m_left[(spot.piece + 1) % m_left.size()];
    }

    const Outline &m_near, &m_far;
    const Ground& m_ground;
    double m_size = 0, m_outwards, m_across, m_up, m_rise;
    Vector m_moved;
    std::vector<Vector> m_left;
};

/// Whether a woven face bends otherwise along the ring anyway, between these places.
bool bendsAlong(const zq_surface& woven, const nurbs::CurveSearch& ring, const Vector& from, const Vector& to,
                double near) {
    const nurbs::SurfaceSearch search(&woven, nurbs::SurfaceSearch::Use::Once);
    nurbs::SurfacePoint start;
    if (!search.closest(from.data(), start)) return false;
    const auto at = [&](bool alongU, double share) {
        Point place;
        zq_eval_srf_0(alongU ? std::abs(start.u - share) : start.u,
                      alongU ? start.v : std::abs(start.v - share), &woven, place.data());
        return place;
    };
    const bool alongU = distance(at(true, 1), Point(to)) < distance(at(false, 1), Point(to));
    return std::ranges::all_of(std::array{0.2, 0.4, 0.6, 0.8}, [&](double share) {
        nurbs::CurvePoint found;
        return ring.closest(at(alongU, share).data(), found, near);
    });
}
/// Whether a woven face has lines where a belt has outlines: its ribs take their bends along as these lead them, unless a panel bends below.
bool isLedAlong(const Face& face, const Side& outline) {
    return std::ranges::any_of(std::array{0, 2}, [&](int line) {
        return std::ranges::any_of(face.sides[line].parts,
                                   [&](const Part& its) { return its.edge == outline.parts[0].edge; });
    });
}
bool isWovenAlong(const Graph& graph, const std::vector<Cell>& cells, const zq_spline& ring,
                  const std::vector<Vector>& places, double near, bool isOnPanel) {
    const nurbs::CurveSearch search(&ring);
    for (size_t i = 0; i < cells.size(); ++i) {
        const Face& face = graph.faces[cells[i].face];
        if (!face.woven) return false;
        // Across a moulding, from one border to the other, it knows more than a ring.
        if (cells.size() > 1 && (isOnPanel || !isLedAlong(face, cells[i].high)) &&
            !bendsAlong(*face.woven, search, places[i], places[(i + 1) % places.size()], near))
            return false;
    }
    return true;
}

/// Where both outlines are bent, they may lie on a panel that is.
Ground groundOf(const Outline& near, const Outline& far) {
    constexpr double kEven = 1e-3;
    Ground ground{near.up(), std::nullopt};
    if (near.isPoint() || far.isPoint() || near.isFlat() || far.isFlat()) return ground;
    const Panel panel(near.places(), far.places(), near.up());
    if (panel.off() < kEven) ground.panel = panel;
    return ground;
}

/// Nothing where profiles don't tell of the same rings, and where all of these are woven.
std::vector<ZqOwned<zq_spline>> ringsIn(const Graph& graph, const Belt& belt, const Point& pole, double gap) {
    const size_t count = belt.bends[0].size();
    if (!std::ranges::all_of(belt.bends, [=](const auto& its) { return its.size() == count; })) return {};
    const Outline low(graph, belt, &Cell::low, pole), high(graph, belt, &Cell::high, pole);
    if (!low.isUsable() || !high.isUsable()) return {};
    Vector axis;
    for (size_t i = 0; i < belt.bends.size(); ++i) {
        const Outline::Spot spot = high.profile(i);
        axis += high.at(spot) - low.at(spot);
    }
    axis.normalize();
    std::vector<ZqOwned<zq_spline>> rings;
    bool areWoven = true;
    for (size_t k = 0; k < count; ++k) {
        std::vector<Vector> places;
        double toLow = 0, toHigh = 0;
        for (size_t i = 0; i < belt.bends.size(); ++i) {
            places.push_back(belt.bends[i][k]);
            toLow += (low.at(high.profile(i)) - places[i]).length();
            toHigh += (high.at(high.profile(i)) - places[i]).length();
        }
        const bool isLow = !low.isPoint() && toLow < toHigh;
        const Outline &near = isLow ? low : high, &far = isLow ? high : low;
        // Where a body is drawn aslant, its outlines don't lie across its axis.
        const Ground standing = groundOf(near, far), aslant{axis, std::nullopt};
        const MissingRing upright(near, far, places, standing), leaning(near, far, places, aslant);
        constexpr double kOff = 1e-3, kClear = 1e-5, kBeside = 1e-3;
        const bool leans = leaning.off() + (standing.panel ? kOff : kClear) < upright.off();
        const MissingRing& ring = leans ? leaning : upright;
        if (!(ring.off() < kOff)) return {};
        rings.push_back(ring.fitted(gap / 100));
        // Beside an outline that was fitted itself it can't be as exact.
        if (!rings.back() && standing.panel) rings.back() = ring.fitted(gap / 10);
        if (!rings.back()) return {};
        areWoven = areWoven && isWovenAlong(graph, belt.cells, *rings.back(), places, kBeside * ring.size(),
                                            standing.panel.has_value());
    }
    return areWoven ? std::vector<ZqOwned<zq_spline>>{} : std::move(rings);
}

}  // namespace

std::vector<ZqOwned<zq_spline>> missingRings(const Graph& graph, double gap) {
    std::vector<ZqOwned<zq_spline>> all;
    Belts belts(graph);
    const auto add = [&](const Side& profile, int face, int pole) {
        if (const std::optional<Belt> belt = belts.behind(profile, face, pole))
            std::ranges::move(ringsIn(graph, *belt, pole < 0 ? Point() : graph.vertices[pole].at, gap),
                              std::back_inserter(all));
    };
    // Those round a part of a body begin at its border.
    for (const bool atBorder : {true, false})
        for (int f = 0; f < std::ssize(graph.faces); ++f)
            for (const Side& side : graph.faces[f].sides)
                if (!side.parts.empty() && graph.edges[side.parts[0].edge].isInMirror == atBorder)
                    add(side, f, -1), add(side, f, belts.startOf(side));
    return all;
}

}  // namespace curvenet
