#include "shapes/offsets/shell_edges.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/fillets/face_side.h"

using qxLinear::Point;
using qxLinear::Vector;
using Uv = std::array<double, 2>;

namespace {

FaceSide sideAt(std::span<const zq_surface* const> surfaces, std::span<const char> isTurned,
                double distance) {
    std::vector<SideFace> faces;
    for (size_t i = 0; i < surfaces.size(); ++i)
        faces.push_back({surfaces[i], nullptr, isTurned[i] != 0, distance});
    return FaceSide(faces);
}

}  // namespace

double EdgeStretch::length() const {
    double sum = 0, uv[2];
    Point before, at;
    constexpr int kPlaces = 4;
    for (int i = 0; i <= kPlaces; ++i, before = at)
        if (curve.at(std::lerp(from, to, double(i) / kPlaces), uv, at.data()) && i > 0)
            sum += distance(before, at);
    return sum;
}

struct OffsetEdges::Feet {
    Uv here, there;
    Foot a, b;
};
struct OffsetEdges::Across {
    Vector along;
    Vector gap;        ///< that stays between the offsets
    Vector toCorner;   ///< of the tangent planes
    Point place = {};  ///< below which the middle of the feet lies
};

OffsetEdges::OffsetEdges(std::span<const zq_surface* const> surfaces, std::span<const char> isTurned,
                         double distance, double tolerance)
    : m_side(std::make_unique<const FaceSide>(sideAt(surfaces, isTurned, distance))),
      m_distance(distance),
      m_tolerance(tolerance) {
    for (size_t i = 0; i < surfaces.size(); ++i)
        m_poles.push_back(MS_offset_poles(*surfaces[i], isTurned[i] ? -distance : distance, tolerance));
}
OffsetEdges::~OffsetEdges() = default;
OffsetEdges::OffsetEdges(OffsetEdges&&) noexcept = default;

bool OffsetEdges::isMoved(const EdgeStretch& stretch) const {
    return stretch.kind == EdgeStretch::Sharp || poleAt(stretch);
}

/// Both surfaces where they meet.
struct OffsetEdges::Corner {
    Point place;
    Vector along;
    Foot a, b;
};

std::optional<OffsetEdges::Corner> OffsetEdges::cornerAt(const EdgeStretch& stretch, double t) const {
    Corner corner;
    Uv here, there;
    Point beside;
    double way[2], gap;
    const double share = (t - stretch.from) / (stretch.to - stretch.from);
    if (!stretch.curve.at(t, here.data(), corner.place.data(), way, corner.along.data()) ||
        !corner.along.normalize())
        return {};
    const double guess = std::lerp(stretch.besideFrom, stretch.besideTo, share);
    if (!stretch.beside.at(stretch.beside.nearestFrom(corner.place.data(), guess, &gap), there.data(),
                           beside.data()) ||
        !m_side->footAt(stretch.piece, here.data(), corner.a) ||
        !m_side->footAt(stretch.other, there.data(), corner.b))
        return {};
    return corner;
}

bool OffsetEdges::curlsBeyond(const EdgeStretch& stretch, const Uv& out) const {
    constexpr int kPlaces = 8;
    for (int i = 0; i <= kPlaces; ++i) {
        const auto corner = cornerAt(stretch, std::lerp(stretch.from, stretch.to, double(i) / kPlaces));
        if (!corner) continue;
        const auto& [place, along, a, b] = *corner;
        Vector across = out[0] * (a.du - m_distance * a.normalU) + out[1] * (a.dv - m_distance * a.normalV);
        across -= along * dot(across, along);
        if (!across.normalize()) continue;
        const double reach = m_distance * dot(across, b.normal) / (1 + dot(a.normal, b.normal)),
                     bend = a.bendAlong(across) * (m_distance > 0 ? 1 : -1);
        if (reach > 0 && reach * reach * bend / 2 > m_tolerance) return true;
    }
    return false;
}

bool OffsetEdges::isFilledBeside(const EdgeStretch& stretch, const Point& point, double slack) const {
    double gap;
    const double t = stretch.curve.nearest(point.data(), stretch.from, stretch.to, &gap);
    if (gap >= std::abs(m_distance) - slack) return false;
    const auto corner = cornerAt(stretch, t);
    if (!corner) return false;
    const Vector way = (m_distance > 0 ? 1 : -1) * (point - corner->place);
    const double onA = dot(way, corner->a.normal), onB = dot(way, corner->b.normal),
                 turn = dot(corner->a.normal, corner->b.normal);
    return std::abs(dot(way, corner->along)) <= slack && onA - turn * onB > 0 && onB - turn * onA > 0;
}

const OffsetPole* OffsetEdges::tipBeyond(const EdgeStretch& stretch) const {
    const OffsetPole* const pole = poleAt(stretch);
    return pole && pole->isBeyond() ? pole : nullptr;
}

const OffsetPole* OffsetEdges::poleAt(const EdgeStretch& stretch) const {
    if (stretch.kind != EdgeStretch::Pole || m_poles[stretch.piece].empty()) return nullptr;
    double uv[2], point[3];
    if (!stretch.curve.at(std::midpoint(stretch.from, stretch.to), uv, point)) return nullptr;
    for (const OffsetPole& pole : m_poles[stretch.piece])
        if (std::abs(uv[pole.inV] - pole.from) <= ZQ_tol_knot) return &pole;
    return nullptr;
}

std::optional<Uv> OffsetEdges::at(const EdgeStretch& stretch, double share) const {
    if (stretch.kind == EdgeStretch::Sharp) return mitre(stretch, share);
    const double on = std::clamp(share, 0., 1.), length = stretch.to - stretch.from;
    double uv[2], way[2], point[3], derivative[3];
    if (!stretch.curve.at(stretch.from + on * length, uv, point, way, derivative,
                          on == 1 ? nurbs::Side::Left : nurbs::Side::Right))
        return {};
    const double beyond = (share - on) * length;
    Uv there{uv[0] + beyond * way[0], uv[1] + beyond * way[1]};
    if (const OffsetPole* const pole = poleAt(stretch)) there[pole->inV] = pole->at;
    return there;
}

bool OffsetEdges::areTogether(int piece, const Uv& a, const Uv& b) const {
    Foot there, other;
    return m_side->footAt(piece, a.data(), there) && m_side->footAt(piece, b.data(), other) &&
           qxLinear::distance(there.at, other.at) <= m_tolerance;
}

/// An edge lies on a knot where its surface stands still and was made longer. Rounding mustn't lead beside that.
Uv OffsetEdges::onKnots(int piece, Uv uv) const {
    for (const int c : {0, 1}) {
        const std::vector<double>& knots = nurbs::directionOf(*(*m_side)[piece].surface, c).knots;
        const auto knot = std::ranges::lower_bound(knots, uv[c] - ZQ_tol_knot);
        if (knot != knots.end() && *knot <= uv[c] + ZQ_tol_knot) uv[c] = *knot;
    }
    return uv;
}

/// Beside their ends surfaces may run ever faster: a step leads not much farther than it was meant to.
bool OffsetEdges::go(int piece, Uv& uv, Uv by, Foot& foot) const {
    constexpr double kFarther = 2;
    constexpr int kMostHalvings = 20;
    const Vector meant =
        by[0] * (foot.du - m_distance * foot.normalU) + by[1] * (foot.dv - m_distance * foot.normalV);
    const double most = kFarther * meant.length() + m_tolerance;
    const Uv from = uv;
    const Point start = foot.onFace;
    for (int i = 0; i <= kMostHalvings; ++i, by[0] /= 2, by[1] /= 2) {
        uv = {from[0] + by[0], from[1] + by[1]};
        if (!m_side->footAt(piece, uv.data(), foot)) return false;
        if (distance(start, foot.onFace) <= most) break;
    }
    return true;
}

/// Which way to measure along an edge. Beside the tip of a cone the offsets of sheets through its axis have edges that pass that and come
/// back: seen from the axis they only go on.
Vector OffsetEdges::wayMeasured(const EdgeStretch& stretch, const Point& place, const Vector& along) const {
    constexpr double kBeside = 8, kLeast = 0.05;  // distances
    Vector way = along;
    for (const int piece : {stretch.piece, stretch.other})
        for (const OffsetPole& pole : m_poles[piece]) {
            const double away = std::min(1., distance(place, pole.place) / (kBeside * std::abs(m_distance)));
            way -= pole.axis * (dot(way, pole.axis) * std::pow(1 - away * away, 3));
        }
    return way.length() > kLeast && way.normalize() ? way : along;
}

/// At a tip all directions are one place: feet are looked for from a little inside.
double OffsetEdges::besideTips(const EdgeStretch& stretch, double share) const {
    constexpr double kAway = 2, kMost = 0.4;
    double uv[2];
    Point ends[2];
    for (const int piece : {stretch.piece, stretch.other})
        for (const OffsetPole& pole : m_poles[piece]) {
            if (!stretch.curve.at(stretch.from, uv, ends[0].data()) ||
                !stretch.curve.at(stretch.to, uv, ends[1].data()))
                return share;
            const double away = std::min(kMost, kAway * std::abs(m_distance) / distance(ends[0], ends[1]));
            if (distance(ends[0], pole.place) <= m_tolerance) share = std::max(share, away);
            if (distance(ends[1], pole.place) <= m_tolerance) share = std::min(share, 1 - away);
        }
    return share;
}

/// Both offsets come together above feet whose middle lies across the edge. Where they lie nearly in each other that could be anywhere:
/// what little it says about the place then yields to where the corner of their tangent planes is. A gap between the surfaces can't be
/// closed there without going far to the side: it stays as it is.
std::optional<Uv> OffsetEdges::mitre(const EdgeStretch& stretch, double share) const {
    const double end = std::clamp(share, 0., 1.), on = besideTips(stretch, end),
                 length = stretch.to - stretch.from;
    const nurbs::Side side = on == 1 ? nurbs::Side::Left : nurbs::Side::Right;
    Feet feet;
    Point place, beside;
    double way[2], gap;
    Vector along;
    if (!stretch.curve.at(stretch.from + on * length, feet.here.data(), place.data(), way, along.data(),
                          side))
        return {};
    const double guess = std::lerp(stretch.besideFrom, stretch.besideTo, on);
    if (!stretch.beside.at(stretch.beside.nearestFrom(place.data(), guess, &gap), feet.there.data(),
                           beside.data()))
        return {};
    feet.here = onKnots(stretch.piece, feet.here), feet.there = onKnots(stretch.other, feet.there);
    const Vector gapThere = place - beside, beyond = (share - on) * length * along;
    const Point nearest = place + (end - on) * length * along;
    if (!along.normalize() || !m_side->footAt(stretch.piece, feet.here.data(), feet.a) ||
        !m_side->footAt(stretch.other, feet.there.data(), feet.b))
        return {};
    const Vector &a = feet.a.normal, &b = feet.b.normal;
    constexpr double kFlat = 0.05;  // radians
    Across across{.along = wayMeasured(stretch, nearest, along),
                  .gap = gapThere / (1 + (a - b).length2() / (kFlat * kFlat)),
                  .toCorner = m_distance / (1 + dot(a, b)) * (a + b)};
    if (stretch.isOverRound) {
        const double turn = dot(a, b), height = m_distance - dot(gapThere, b), left = 1 - turn * turn;
        constexpr double kOnePlane = 1e-10;
        across.gap = {};
        across.toCorner = (m_distance - turn * height) / left * a + (height - turn * m_distance) / left * b;
        if (left < kOnePlane) {  // as on both sides of a groove, which goes: they meet in its middle
            if (std::abs(height - m_distance) > m_tolerance) return {};
            across.toCorner = m_distance * a - (gapThere - along * dot(gapThere, along)) / 2;
        }
    }

    // Feet go as far as on the surface or on its offset, whichever is longer: on the other a step would lead round the whole bend.
    const auto step = [&](int piece, Uv& uv, Foot& foot, const Vector& tangent) {
        Foot longer = foot;
        const auto lengthen = [&](Vector& way, const Vector& normalBy) {
            if (const Vector onFace = way - m_distance * normalBy; onFace.length2() > way.length2())
                way = onFace;
        };
        lengthen(longer.du, foot.normalU), lengthen(longer.dv, foot.normalV);
        return go(piece, uv, longer.along(tangent), foot);
    };
    constexpr int kLegsFromTip = 8;
    const int legs = on == end ? 1 : kLegsFromTip;
    across.place = place + beyond / legs;
    const Point corner = across.place + across.toCorner;
    if (!step(stretch.piece, feet.here, feet.a, corner - feet.a.at) ||
        !step(stretch.other, feet.there, feet.b, corner - feet.b.at))
        return {};
    for (int leg = 1; leg <= legs; ++leg) {
        across.place = place + beyond * (double(leg) / legs);
        if (!comeTogether(stretch, across, feet)) return {};
    }
    return feet.here;
}

/// False where they come together nowhere.
bool OffsetEdges::comeTogether(const EdgeStretch& stretch, const Across& across, Feet& feet) const {
    auto& [here, there, a, b] = feet;
    const Point corner = across.place + across.toCorner;
    constexpr double kYields = 1e-3;
    constexpr int kMostSteps = 20;
    double moved = 0;
    for (int i = 0; i < kMostSteps; ++i) {
        Eigen::Matrix<double, 10, 4> change = Eigen::Matrix<double, 10, 4>::Zero();
        Eigen::Matrix<double, 10, 1> off;
        const Vector apart = a.at - b.at - across.gap, fromA = a.at - corner, fromB = b.at - corner;
        const Vector* const ways[] = {&a.du, &a.dv, &b.du, &b.dv};
        for (int k = 0; k < 3; ++k) {
            off[k] = apart[k], off[4 + k] = kYields * fromA[k], off[7 + k] = kYields * fromB[k];
            for (int j = 0; j < 4; ++j) {
                change(k, j) = j < 2 ? (*ways[j])[k] : -(*ways[j])[k];
                change(j < 2 ? 4 + k : 7 + k, j) = kYields * (*ways[j])[k];
            }
        }
        // Near the centre of a bend offsets hardly move along the edge, but their feet do.
        const Vector onFaces[] = {a.du - m_distance * a.normalU, a.dv - m_distance * a.normalV,
                                  b.du - m_distance * b.normalU, b.dv - m_distance * b.normalV};
        off[3] = dot((a.onFace - across.place) + (b.onFace - across.place), across.along);
        for (int j = 0; j < 4; ++j) change(3, j) = dot(onFaces[j], across.along);
        const Eigen::Vector4d by = change.colPivHouseholderQr().solve(-off);
        if (!by.allFinite()) return false;
        constexpr double kStill = 1e-12;
        moved = (by[0] * a.du + by[1] * a.dv).length();
        if (moved <= kStill * (std::abs(m_distance) + distance(across.place, a.at))) {
            here = {here[0] + by[0], here[1] + by[1]};
            return true;
        }
        if (!go(stretch.piece, here, {by[0], by[1]}, a) || !go(stretch.other, there, {by[2], by[3]}, b))
            return false;
    }
    return moved <= m_tolerance;
}

namespace {

constexpr double kStep = 1e-4;

/// How both edges run, the second one backwards.
std::optional<Eigen::Matrix2d> waysAt(const OffsetEdges& edges, const EdgeStretch& before, double s,
                                      const EdgeStretch& behind, double t) {
    const auto a0 = edges.at(before, s - kStep), a1 = edges.at(before, s + kStep),
               b0 = edges.at(behind, t - kStep), b1 = edges.at(behind, t + kStep);
    if (!a0 || !a1 || !b0 || !b1) return {};
    Eigen::Matrix2d ways;
    for (const int c : {0, 1}) {
        ways(c, 0) = ((*a1)[c] - (*a0)[c]) / (2 * kStep);
        ways(c, 1) = -((*b1)[c] - (*b0)[c]) / (2 * kStep);
    }
    return ways;
}

bool areParallel(const Eigen::Matrix2d& ways) {
    constexpr double kParallel = 1e-3;
    return !(std::abs(ways.determinant()) > kParallel * ways.col(0).norm() * ways.col(1).norm());
}
bool isGoingOn(const Eigen::Matrix2d& ways) {
    return areParallel(ways) && ways.col(0).dot(ways.col(1)) < 0;
}

}  // namespace

bool runsOn(const OffsetEdges& edges, const EdgeStretch& before, double s, const EdgeStretch& behind,
            double t) {
    const auto ways = waysAt(edges, before, s, behind, t);
    return ways && isGoingOn(*ways);
}

/// Over a seam that has a crease below the tolerance an edge leaps by as little. So where nothing comes nearer any more, what is within the
/// tolerance will do. Edges that run on into each other have no corner, but neither of them may go back along the other.
std::optional<std::pair<double, double>> cornerBetween(const OffsetEdges& edges, const EdgeStretch& before,
                                                       const EdgeStretch& behind) {
    double s = 1, t = 0;
    // Offsets of sheets that end in the tip of a cone meet nowhere beside that, but farther on.
    bool isTip = false;
    for (const double inside : {0.1, 0.2, 0.4, 0.7}) {
        if (edges.at(before, s) && edges.at(behind, t)) break;
        s = 1 - inside, t = inside, isTip = true;
    }
    double lastS = s, lastT = t;
    constexpr int kMostSteps = 30;
    constexpr double kStill = 1e-11, kRounding = 1e-7;  // far from the origin
    double last = HUGE_VAL, least = HUGE_VAL;
    std::optional<std::pair<double, double>> nearest;
    for (int i = 0; i < kMostSteps; ++i) {
        const auto a = edges.at(before, s), b = edges.at(behind, t);
        const auto ways = waysAt(edges, before, s, behind, t);
        if (!a || !b || !ways) {
            if (!isTip || i == 0) return {};
            s = std::midpoint(s, lastS), t = std::midpoint(t, lastT);
            continue;
        }
        lastS = s, lastT = t;
        const Eigen::Vector2d off((*b)[0] - (*a)[0], (*b)[1] - (*a)[1]);
        const double scale = ways->col(0).norm() + ways->col(1).norm();
        if (off.norm() <= kStill * scale || (off.norm() <= kRounding * scale && off.norm() > last / 2))
            return std::pair(s, t);
        last = off.norm();
        const bool areTogether = edges.areTogether(before.piece, *a, *b);
        if (last < least) {
            least = last, nearest.reset();
            if (areTogether) nearest.emplace(s, t);
        }
        if (areParallel(*ways)) {
            const bool comeNearer = isTip && !areTogether && isGoingOn(*ways);
            if (i > 0 && !comeNearer) return nearest;
            if (areTogether || !isGoingOn(*ways)) return {};
            const Eigen::Vector2d way = (ways->col(0) - ways->col(1)).normalized();
            const double half = off.dot(way) / 2;
            s += half / ways->col(0).norm(), t -= half / ways->col(1).norm();
            continue;
        }
        const Eigen::Vector2d by = ways->inverse() * off;
        s += by[0], t += by[1];
    }
    return nearest;
}
