#include "shapes/offsets/offset_poles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/faces.h"

using qxLinear::Point;
using qxLinear::Vector;
using Direction = zq_surface::Direction;

namespace {

/// Lines of constant u (or v), which lead round an axis, and their offsets.
class Rings {
 public:
    Rings(const zq_surface& surface, bool inV, double distance)
        : m_surface(surface), m_inV(inV), m_distance(distance) {}

    double spread(double at) const {
        return spreadOf([&](double share) { return placeAt(at, share); });
    }
    double spreadOnOffset(double at) const {
        return spreadOf([&](double share) { return offsetAt(at, share); });
    }
    /// How far two places of the offset lie apart, negative where they have changed sides.
    double width(double at) const {
        const auto a = offsetAt(at, kFirst), b = offsetAt(at, kSecond);
        Vector way = placeAt(at, kSecond) - placeAt(at, kFirst);
        return a && b && way.normalize() ? dot(*b - *a, way) : 0;
    }

    struct Tip {
        double at;
        Point place;
    };
    /// Behind a pole that opens, the offset goes straight on to where its lines come together again, or nearest if they lead all round. None
    /// where that is nowhere, or far off.
    std::optional<Tip> tipBeyond(double pole, double end, double near) const {
        constexpr double kStep = 1e-3, kFarthest = 10;  // distances: so sheets at an angle have it, too
        const double step = kStep * (end - pole);
        std::array<Point, kPlaces + 1> places;
        std::array<Vector, kPlaces + 1> ways;
        Vector middle, way;
        for (int i = 0; i <= kPlaces; ++i) {
            const double share = double(i) / kPlaces;
            const auto here = offsetAt(pole, share), next = offsetAt(pole + step, share),
                       after = offsetAt(pole + 2 * step, share);
            if (!here || !next || !after) return {};
            places[i] = *here, ways[i] = (4 * (*next - *here) - (*after - *here)) / (2 * step);
            middle += Vector(*here) / (kPlaces + 1), way += ways[i] / (kPlaces + 1);
        }
        double grown = 0, grows = 0;
        for (int i = 0; i <= kPlaces; ++i) {
            grown += dot(Vector(places[i]) - middle, ways[i] - way);
            grows += (ways[i] - way).length2();
        }
        const double by = -grown / grows, length = std::abs(by) * ways[0].length();
        if (!(by * (end - pole) < 0) || length > kFarthest * std::abs(m_distance)) return {};
        const Vector tip = middle + by * way;
        double apart = 0;
        bool areInOrder = leadAllRound(std::midpoint(pole, end));
        constexpr double kOnTheWay = 2. / 3;  // from there on they bend towards the tip
        for (int i = 0; i < kPlaces; ++i) {
            apart = std::max(apart, distance(places[i + 1] + by * ways[i + 1], places[0] + by * ways[0]));
            const auto turn = [&](double share, const Vector& centre) {
                const auto out = [&](int k) { return Vector(places[k]) + share * by * ways[k] - centre; };
                return dot(cross(out(i), out(i + 1)), way);
            };
            areInOrder &= turn(0, middle) * turn(kOnTheWay, tip) > 0;
        }
        if (apart > near && !areInOrder) return {};
        return Tip{pole + by, Point(tip.data())};
    }
    std::optional<Tip> tipAt(double line) const {
        const auto place = offsetAt(line, kFirst);
        return place ? std::optional(Tip{line, *place}) : std::nullopt;
    }
    OffsetPole poleAt(double pole, double end, const Tip& tip, double room) const {
        const Point place = placeAt(pole, kFirst);
        Vector axis = tip.place - place;
        axis.normalize();
        return {m_inV, pole > end, pole, tip.at, room, place, axis};
    }

 private:
    static constexpr int kPlaces = 17;                  ///< seldom as many as there are spans
    static constexpr double kFirst = 0, kSecond = 0.4;  ///< of the ring: nowhere the same, even if it closes

    bool leadAllRound(double at) const { return distance(placeAt(at, 0), placeAt(at, 1)) <= ZQ_tol_dist; }
    std::pair<double, double> uvAt(double at, double share) const {
        const Direction& round = nurbs::directionOf(m_surface, !m_inV);
        const double t = std::lerp(round.start(), round.end(), share);
        return m_inV ? std::pair(t, at) : std::pair(at, t);
    }
    Point placeAt(double at, double share) const {
        const auto [u, v] = uvAt(at, share);
        Point point;
        zq_eval_srf_0(u, v, &m_surface, point.data());
        return point;
    }
    std::optional<Point> offsetAt(double at, double share) const {
        const auto [u, v] = uvAt(at, share);
        Point point;
        Vector normal;
        if (zq_eval2_0normal(u, v, &m_surface, point.data(), normal.data()) != 0) return {};
        return point + m_distance * normal;
    }
    template <class At>
    static double spreadOf(const At& at) {
        const std::optional<Point> first = at(0);
        double most = 0;
        for (int i = 1; i <= kPlaces; ++i) {
            const std::optional<Point> next = at(double(i) / kPlaces);
            if (!first || !next) return HUGE_VAL;
            most = std::max(most, distance(*first, *next));
        }
        return most;
    }

    const zq_surface& m_surface;
    const bool m_inV;
    const double m_distance;
};

/// The first line from the pole on behind which the offset's rings are the right way round. None where they are so from the start, or only
/// fits have left them otherwise.
std::optional<double> lineWithoutWidth(const Rings& rings, double pole, double end, double tolerance) {
    constexpr double kBeside = 1e-6, kLeft = 0.1;
    constexpr int kSteps = 200, kHalvings = 60;
    double crossed = std::lerp(pole, end, kBeside);
    if (!(rings.width(crossed) < -kLeft * tolerance)) return {};
    for (int i = 1; i <= kSteps; ++i) {
        double right = std::lerp(pole, end, std::min(double(i) / kSteps, 1 - kBeside));
        if (rings.width(right) < 0) {
            crossed = right;
            continue;
        }
        for (int k = 0; k < kHalvings; ++k) {
            const double middle = std::midpoint(crossed, right);
            (rings.width(middle) < 0 ? crossed : right) = middle;
        }
        return right;
    }
    return {};
}

/// The first line behind that from which on rings are much wider than they are uneven.
std::optional<double> lineWithRoom(const Rings& rings, double line, double end, double spread) {
    constexpr double kNarrow = 200;  // their curvature is more uneven than they are
    for (double share = 1e-3; share < 1; share *= 2)
        if (const double at = std::lerp(line, end, share); rings.width(at) > kNarrow * spread) return at;
    return {};
}

}  // namespace

/// Turns without weights are only nearly round, and so are their offsets.
static double roundWithin(double distance, double tolerance) {
    constexpr double kRound = 0.05;
    return std::max(tolerance, kRound * std::abs(distance));
}

std::vector<OffsetPole> MS_offset_poles(const zq_surface& surface, double distance, double tolerance) {
    std::vector<OffsetPole> poles;
    for (const bool inV : {false, true}) {
        const Direction& d = nurbs::directionOf(surface, inV);
        if (d.form == ZQ_FORM_PERIODIC || distance == 0) continue;
        const Rings rings(surface, inV, distance);
        for (const auto& [pole, end] : {std::pair(d.start(), d.end()), {d.end(), d.start()}}) {
            if (rings.spread(pole) > ZQ_tol_dist) continue;
            const double near = roundWithin(distance, tolerance);
            const auto line = lineWithoutWidth(rings, pole, end, tolerance);
            const double spread = line ? rings.spreadOnOffset(*line) : HUGE_VAL;
            const auto room = spread <= near ? lineWithRoom(rings, *line, end, spread) : std::nullopt;
            if (const auto tip = room ? rings.tipAt(*line) : std::nullopt)
                poles.push_back(rings.poleAt(pole, end, *tip, *room));
            if (line || rings.spreadOnOffset(pole) <= tolerance) continue;
            if (const auto tip = rings.tipBeyond(pole, end, near))
                poles.push_back(rings.poleAt(pole, end, *tip, pole));
        }
    }
    return poles;
}

SurfacePiece MS_between_poles(const zq_surface& surface, const zq_face* faces,
                              std::span<const OffsetPole> poles) {
    SurfacePiece whole{ZqOwned<zq_surface>(zq_srf_copy(&surface)),
                       ZqOwnedFaces(faces ? TR_face_list_copy(const_cast<zq_face*>(faces)) : nullptr)};
    if (poles.empty()) return whole;
    std::vector<double> cuts[2];
    for (const OffsetPole& pole : poles)
        if (!pole.isBeyond()) cuts[pole.inV].push_back(pole.at);
    for (std::vector<double>& its : cuts) std::ranges::sort(its);
    TR_setFaceSurface(whole.faces.get(), whole.surface.get());
    for (SurfacePiece& piece : MS_cut_along_lines(*whole.surface, whole.faces.get(), cuts)) {
        const bool isBetween = std::ranges::all_of(poles, [&](const OffsetPole& pole) {
            const Direction& d = nurbs::directionOf(*piece.surface, pole.inV);
            return pole.isBeyond() || (std::midpoint(d.start(), d.end()) < pole.at) == pole.atEnd;
        });
        if (isBetween) return std::move(piece);
    }
    return {};
}

namespace {

/// The ends of an edge in the parameters.
struct EdgeEnds {
    std::array<double, 2> from, to;
};
std::optional<EdgeEnds> endsOf(const zq_tedge& edge) {
    EdgeEnds its;
    if (!edge.pedge || zq_set_pt_soe_crv(edge.pedge, 0, its.from.data()) != 0 ||
        zq_set_pt_soe_crv(edge.pedge, 1, its.to.data()) != 0)
        return {};
    return its;
}
void draw(zq_tedge& edge, const EdgeEnds& ends) {
    delete edge.pedge;
    edge.pedge = zq_crv_line_2pt(ends.from.data(), ends.to.data(), 2);
}

/// A line that comes straight to the pole goes on to the tip. False for others.
bool leadOn(zq_tedge& edge, bool atEnd, const OffsetPole& pole) {
    auto ends = endsOf(edge);
    const zq_spline* const line = ends ? edge.pedge->first : nullptr;
    if (!line || (line->next && line->next != line) || line->cvCount() != 2 ||
        std::abs(ends->from[!pole.inV] - ends->to[!pole.inV]) > ZQ_tol_knot)
        return false;
    (atEnd ? ends->to : ends->from)[pole.inV] = pole.at;
    draw(edge, *ends);
    return true;
}

void leadToTip(zq_tedge& edge, const EdgeEnds& ends, const OffsetPole& pole) {
    EdgeEnds there = ends;
    there.from[pole.inV] = there.to[pole.inV] = pole.at;
    const auto add = [&](zq_tedge* next, zq_tedge* prev, const EdgeEnds& its) {
        zq_bld_te(next, prev, edge.boundary, nullptr, 0, 0, 0, 3,
                  zq_crv_line_2pt(its.from.data(), its.to.data(), 2), 0);
    };
    if (!leadOn(*edge.prev, true, pole)) add(&edge, edge.prev, {ends.from, there.from});
    if (!leadOn(*edge.next, false, pole)) add(edge.next, &edge, {there.to, ends.to});
    draw(edge, there);
}

}  // namespace

void MS_lead_to_tips(zq_face* faces, std::vector<OffsetPole>& poles) {
    if (!faces) return;
    std::erase_if(poles, [&](const OffsetPole& pole) {
        if (!pole.isBeyond()) return false;
        std::vector<std::pair<zq_tedge*, EdgeEnds>> round;
        const auto isThere = [&](const auto& uv) {
            return std::abs(uv[pole.inV] - pole.from) <= ZQ_tol_knot;
        };
        zq_for_ring_edges(faces, [&](zq_tedge* edge) {
            const auto ends = endsOf(*edge);
            if (ends && isThere(ends->from) && isThere(ends->to)) round.emplace_back(edge, *ends);
        });
        for (const auto& [edge, ends] : round) leadToTip(*edge, ends, pole);
        return round.empty();
    });
}

double MS_widest_open_tip(const SurfacePiece& piece, double distance, double tolerance,
                          std::span<const OffsetPole> poles) {
    double widest = 0;
    for (const bool inV : {false, true}) {
        const Direction& d = nurbs::directionOf(*piece.surface, inV);
        if (d.form == ZQ_FORM_PERIODIC) continue;
        const Rings rings(*piece.surface, inV, distance);
        for (const bool atEnd : {false, true}) {
            const double pole = atEnd ? d.end() : d.start();
            const bool isClosed = std::ranges::any_of(
                poles, [=](const OffsetPole& its) { return its.inV == inV && its.atEnd == atEnd; });
            if (isClosed || rings.spread(pole) > ZQ_tol_dist) continue;
            bool isThere = !piece.faces;
            zq_for_ring_edges(piece.faces.get(), [&](zq_tedge* edge) {
                const auto ends = endsOf(*edge);
                isThere |= ends && std::abs(ends->from[inV] - pole) <= ZQ_tol_knot &&
                           std::abs(ends->to[inV] - pole) <= ZQ_tol_knot;
            });
            const double width = isThere ? rings.spreadOnOffset(pole) : 0;
            if (std::isfinite(width) && width > roundWithin(distance, tolerance))
                widest = std::max(widest, width);
        }
    }
    return widest;
}
