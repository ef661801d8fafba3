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

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// A face between two profiles. Its outlines run to the right. Where all profiles begin in one point, the lower one is that.
struct Cell {
    int face;
    Side low, high;
    std::vector<Vector> bends;  ///< where the profile on the left bends otherwise all at once
};

/// Finds what lies round a body between two outlines.
class Belts {
 public:
    explicit Belts(const Graph& graph) : m_graph(graph) {}

    /// The one that a face belongs to, behind a profile that runs upwards. Nothing where that doesn't come back, where a profile has no bends, and where
    /// it was found before. `pole`: the crossing in which all profiles begin, or -1.
    std::vector<Cell> behind(Side left, int face, int pole) {
        std::vector<Cell> cells;
        const int first = left.parts[0].edge;
        do {
            const std::vector<Side> sides = fourSides(face, pole);
            const auto entered =
                std::ranges::find_if(sides, [&](const Side& its) { return areOne(its, left); });
            std::vector<Vector> bends = bendsOf(left);
            if (entered == sides.end() || bends.empty()) return {};
            const size_t at = entered - sides.begin();
            const bool isUpwards = entered->parts[0].edge == left.parts[0].edge &&
                                   entered->parts[0].isReversed == left.parts[0].isReversed;
            const auto ahead = [&](size_t by) {
                return isUpwards ? sides[(at + by) % 4] : sides[(at + 4 - by) % 4].turned();
            };
            cells.push_back({face, ahead(3).turned(), ahead(1), std::move(bends)});
            left = ahead(2).turned();
            const int edge = left.parts[0].edge;
            const auto& beside = m_graph.edges[edge].faces;
            face = beside[beside[0] == face];
            if (face < 0 || !m_passed.insert({edge, pole}).second) return {};
        } while (left.parts[0].edge != first);
        return cells;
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

/// A ring in pieces, one for each cell, or a point.
class Outline {
 public:
    Outline(const Graph& graph, const std::vector<Cell>& cells, Side Cell::*side, const Point& pole)
        : m_pole(pole) {
        if ((cells[0].*side).parts.empty()) return;
        double length = 0;
        for (const Cell& cell : cells) {
            Piece its{graph.curveOf(cell.*side), {0}, 0};
            for (const CurveBend& bend : MC_bends_along(*its.curve)) its.bends.push_back(bend.t);
            its.bends.push_back(1);
            its.end = length += EvenSpeed(*its.curve).length();
            m_pieces.push_back(std::move(its));
        }
        const Vector start = at(0, 0);
        for (Piece& its : m_pieces) {
            its.end /= length;
            constexpr int kSteps = 16;
            for (int k = 0; k < kSteps; ++k) {
                const auto d = derivativesAt(*its.curve, (k + 0.5) / kSteps);
                m_up += cross(d[0] - start, d[1]);
            }
        }
        m_up.normalize();
    }

    bool isPoint() const { return m_pieces.empty(); }
    bool isSmooth() const {
        constexpr double kSmooth = 0.05;  // radians
        for (size_t i = 0; i < m_pieces.size(); ++i)
            if (!(angle(wayAt(i, 1), wayAt((i + 1) % m_pieces.size(), 0)) < kSmooth)) return false;
        return true;
    }
    const Vector& up() const { return m_up; }
    Vector at(size_t i, double t) const {
        return isPoint() ? m_pole : derivativesAt(*m_pieces[i].curve, t)[0];
    }
    Vector outwardsAt(size_t i, double t) const { return unit(cross(wayAt(i, t), m_up)); }
    /// What lies beside a place of another one: lines lie beside lines, and arcs beside arcs.
    Vector beside(const Outline& other, size_t i, double t) const {
        if (isPoint()) return m_pole;
        const std::vector<double>&own = m_pieces[i].bends, &its = other.m_pieces[i].bends;
        if (own.size() != its.size()) return at(i, t);
        const auto next = std::upper_bound(its.begin() + 1, its.end() - 1, t);
        const auto k = next - its.begin();
        return at(i, std::lerp(own[k - 1], own[k], (t - next[-1]) / (*next - next[-1])));
    }
    /// A share of the way round as a piece and its parameter.
    std::pair<size_t, double> whereIs(double share) const {
        const auto its =
            std::ranges::upper_bound(m_pieces.begin(), m_pieces.end() - 1, share, {}, &Piece::end);
        const double from = startOf(its);
        return {its - m_pieces.begin(), std::clamp((share - from) / (its->end - from), 0., 1.)};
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
        double end;                 ///< as a share of the way round
    };
    double startOf(std::vector<Piece>::const_iterator its) const {
        return its == m_pieces.begin() ? 0 : its[-1].end;
    }
    Vector wayAt(size_t i, double t) const { return derivativesAt(*m_pieces[i].curve, t)[1]; }

    Vector m_pole, m_up;
    std::vector<Piece> m_pieces;
};

/// A ring through a place on each profile. It keeps its distance from the outline next to it, or is on its way to the other one: as these
/// places tell.
class MissingRing {
 public:
    MissingRing(const Outline& near, const Outline& far, const std::vector<Vector>& places)
        : m_near(near), m_far(far) {
        const Eigen::Index count = std::ssize(places);
        const Vector &up = near.up(), x = near.outwardsAt(0, 0), y = cross(up, x);
        Eigen::MatrixXd level(2 * count + 4, 4), rise(count + 2, 2);
        Eigen::VectorXd levelWay = Eigen::VectorXd::Zero(2 * count + 4),
                        riseWay = Eigen::VectorXd::Zero(count + 2);
        for (Eigen::Index i = 0; i < count; ++i) {
            const Vector start = near.at(i, 0), way = places[i] - start, across = far.at(i, 0) - start,
                         outwards = near.outwardsAt(i, 0);
            m_size = std::max(m_size, (start - near.at(0, 0)).length());
            level.row(2 * i) << dot(outwards, x), dot(across, x), 1, 0;
            level.row(2 * i + 1) << dot(outwards, y), dot(across, y), 0, 1;
            rise.row(i) << 1, dot(across, up);
            levelWay[2 * i] = dot(way, x), levelWay[2 * i + 1] = dot(way, y), riseWay[i] = dot(way, up);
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
        m_outwards = a[0], m_across = a[1], m_rise = b[1];
        m_moved = a[2] * x + a[3] * y + b[0] * up;
        for (Eigen::Index i = 0; i < count; ++i) m_left.push_back(places[i] - evenAt(i, 0));
    }
    double size() const { return m_size; }
    /// By how much places leave such a ring, as a share of its size.
    double off() const {
        return std::ranges::max(m_left, {}, [](const Vector& its) { return its.length(); }).length() / m_size;
    }
    ZqOwned<zq_spline> fitted(double tolerance) const {
        nurbs::FittedFunction ring;
        ring.degree = 5, ring.periodic = true, ring.joints = m_near.joints();
        ring.value = [&](double share, double* out) {
            std::copy_n(at(share).data(), 3, out);
            return true;
        };
        constexpr int kMostSpans = 400;
        std::optional<nurbs::Polygon> found = nurbs::fitFunction(ring, tolerance, kMostSpans);
        return ZqOwned<zq_spline>(found ? nurbs::asSpline(std::move(*found), true) : nullptr);
    }

 private:
    Vector evenAt(size_t i, double t) const {
        const Vector place = m_near.at(i, t), across = m_far.beside(m_near, i, t) - place,
                     rise = dot(across, m_near.up()) * m_near.up();
        return place + m_outwards * m_near.outwardsAt(i, t) + m_across * (across - rise) + m_rise * rise +
               m_moved;
    }
    /// What is left between places goes over from one to the next.
    Vector at(double share) const {
        const auto [i, t] = m_near.whereIs(share);
        return evenAt(i, t) + (1 - t) * m_left[i] + t * m_left[(i + 1) % m_left.size()];
    }

    const Outline &m_near, &m_far;
    double m_size = 0, m_outwards, m_across, m_rise;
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
bool isWovenAlong(const Graph& graph, const std::vector<Cell>& cells, const zq_spline& ring,
                  const std::vector<Vector>& places, double near) {
    const nurbs::CurveSearch search(&ring);
    for (size_t i = 0; i < cells.size(); ++i) {
        const auto& woven = graph.faces[cells[i].face].woven;
        if (!woven || !bendsAlong(*woven, search, places[i], places[(i + 1) % places.size()], near))
            return false;
    }
    return true;
}

/// Nothing where profiles don't tell of the same rings, and where all of these are woven.
std::vector<ZqOwned<zq_spline>> ringsIn(const Graph& graph, const std::vector<Cell>& cells, const Point& pole,
                                        double gap) {
    if (cells.empty() || !std::ranges::all_of(cells, [&](const Cell& its) {
            return its.bends.size() == cells[0].bends.size();
        }))
        return {};
    const Outline low(graph, cells, &Cell::low, pole), high(graph, cells, &Cell::high, pole);
    if (!low.isSmooth() || !high.isSmooth()) return {};
    std::vector<ZqOwned<zq_spline>> rings;
    bool areWoven = true;
    for (size_t k = 0; k < cells[0].bends.size(); ++k) {
        std::vector<Vector> places;
        double toLow = 0, toHigh = 0;
        for (size_t i = 0; i < cells.size(); ++i) {
            places.push_back(cells[i].bends[k]);
            toLow += (low.at(i, 0) - places[i]).length(), toHigh += (high.at(i, 0) - places[i]).length();
        }
        const bool isLow = !low.isPoint() && toLow < toHigh;
        const MissingRing ring(isLow ? low : high, isLow ? high : low, places);
        constexpr double kOff = 1e-3, kBeside = 1e-3;
        if (!(ring.off() < kOff)) return {};
        rings.push_back(ring.fitted(gap / 100));
        if (!rings.back()) return {};
        areWoven = areWoven && isWovenAlong(graph, cells, *rings.back(), places, kBeside * ring.size());
    }
    return areWoven ? std::vector<ZqOwned<zq_spline>>{} : std::move(rings);
}

}  // namespace

std::vector<ZqOwned<zq_spline>> missingRings(const Graph& graph, double gap) {
    std::vector<ZqOwned<zq_spline>> all;
    Belts belts(graph);
    const auto add = [&](const Side& profile, int face, int pole) {
        std::ranges::move(ringsIn(graph, belts.behind(profile, face, pole),
                                  pole < 0 ? Point() : graph.vertices[pole].at, gap),
                          std::back_inserter(all));
    };
    for (int f = 0; f < std::ssize(graph.faces); ++f)
        for (const Side& side : graph.faces[f].sides)
            if (!side.parts.empty()) add(side, f, -1), add(side, f, belts.startOf(side));
    return all;
}

}  // namespace curvenet
