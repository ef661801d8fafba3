#include "shapes/fillets/fillet_ends.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

double width(const zq_surface& fillet) {
    return fillet.u.end() - fillet.u.start();
}

/// v along a path over the share of u: a quintic. Its derivatives from 0 to 3 at one end.
std::array<double, 4> pathAt(const FilletEnd& path, double width, int end) {
    const double rise = path.at[1] - path.at[0], s0 = path.slope[0] * width, s1 = path.slope[1] * width,
                 b0 = path.bend[0] * width * width, b1 = path.bend[1] * width * width;
    if (end) return {path.at[1], s1, b1, 60 * rise - 24 * s0 - 36 * s1 - 3 * b0 + 9 * b1};
    return {path.at[0], s0, b0, 60 * rise - 36 * s0 - 24 * s1 - 9 * b0 + 3 * b1};
}

FilletEnd between(const FilletEnd& a, const FilletEnd& b, double share) {
    FilletEnd path;
    for (const int i : {0, 1}) {
        path.at[i] = std::lerp(a.at[i], b.at[i], share);
        path.slope[i] = std::lerp(a.slope[i], b.slope[i], share);
        path.bend[i] = std::lerp(a.bend[i], b.bend[i], share);
    }
    return path;
}

/// The surface along a path, told by its derivatives at both ends.
bool sectionAlong(const zq_surface& fillet, const FilletEnd& path, int degree, double* points) {
    for (const int end : {0, 1}) {
        const auto [v, first, second, third] = pathAt(path, width(fillet), end);
        const double uv[] = {end ? fillet.u.end() : fillet.u.start(),
                             std::clamp(v, fillet.v.start(), fillet.v.end())};
        const double velocity[] = {width(fillet), first}, acceleration[] = {0, second};
        double out[12], P[3], Pu[3], Pv[3];
        if (!nurbs::evaluateAlong(fillet, uv, velocity, acceleration, out) ||
            zq_eval2_1(uv[0], uv[1], &fillet, P, Pu, Pv) != 0)
            return false;
        // The derivatives of a Bezier curve at its end tell its points there; from the other end they run backwards.
        const int step = end ? -3 : 3;
        double* at = points + (end ? 3 * degree : 0);
        const double n = degree, sign = end ? -1 : 1;
        for (int c = 0; c < 3; ++c) {
            const double d1 = sign * out[3 + c], d2 = out[6 + c], d3 = sign * (out[9 + c] + third * Pv[c]);
            const double p1 = d1 / n, p2 = 2 * p1 + d2 / (n * (n - 1));
            at[c] = out[c];
            at[step + c] = out[c] + p1;
            at[2 * step + c] = out[c] + p2;
            if (degree >= 7) at[3 * step + c] = out[c] + 3 * p2 - 3 * p1 + d3 / (n * (n - 1) * (n - 2));
        }
    }
    return true;
}

bool isAhead(const FilletEnd& start, const FilletEnd& end) {
    return start.at[0] < end.at[0] && start.at[1] < end.at[1];
}

// ---- Corners

/// Where the contact lines of two fillets cross on a face that both lean on.
struct LineCrossing {
    int sides[2];          ///< of each fillet
    double at[2];          ///< its v
    Vector directions[2];  ///< of its contact line
};

std::optional<LineCrossing> crossingOf(const SurfaceFillet& a, const SurfaceFillet& b,
                                       const std::optional<Point>& near) {
    std::optional<LineCrossing> best;
    double least = HUGE_VAL;
    for (const int i : {0, 1})
        for (const int j : {0, 1})
            for (const FilletContact& one : a.contacts[i])
                for (const FilletContact& other : b.contacts[j]) {
                    if (one.surface != other.surface) continue;
                    const ZqOwned<zq_curve> first(zq_crv_bs(zq_bs_copy(one.line.get()))),
                        second(zq_crv_bs(zq_bs_copy(other.line.get())));
                    const auto meetings = zq_bld_ccxh(first.get(), second.get());
                    if (!meetings || zq_x_crv_crv_eps(meetings.get()) != 0) continue;
                    for (const zq_ccxd& hit : meetings->hits) {
                        LineCrossing crossing{{i, j}, {hit.t1, hit.t2}, {}};
                        const SurfaceFillet* fillets[] = {&a, &b};
                        double away = 0;
                        for (const int k : {0, 1}) {
                            const zq_surface& s = *fillets[k]->surface;
                            double P[3], Pu[3], Pv[3];
                            if (zq_eval2_1(crossing.sides[k] ? s.u.end() : s.u.start(), crossing.at[k], &s, P,
                                           Pu, Pv) != 0)
                                return std::nullopt;
                            crossing.directions[k] = Vector(Pv);
                            if (near) away = distance(Point(P), *near);
                        }
                        if (away < least) least = away, best = crossing;
                    }
                }
    return best;
}

/// How v changes with u on the way into a direction; nothing for one along the fillet.
std::optional<double> slopeAlong(const zq_surface& fillet, int side, double v, const Vector& direction) {
    double P[3], Pu[3], Pv[3];
    if (zq_eval2_1(side ? fillet.u.end() : fillet.u.start(), v, &fillet, P, Pu, Pv) != 0) return std::nullopt;
    const Vector du(Pu), dv(Pv);
    const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), a = dot(direction, du),
                 b = dot(direction, dv);
    const double across = G * a - F * b, along = E * b - F * a;
    constexpr double kLeast = 0.05;  // of the direction
    if (std::abs(across) * std::sqrt(E) < kLeast * std::abs(along) * std::sqrt(G)) return std::nullopt;
    return along / across;
}

/// The end leaves one side here, in this direction. False for one along the fillet.
bool leave(const zq_surface& fillet, int side, double at, const Vector& direction, FilletEnd& end) {
    const auto slope = slopeAlong(fillet, side, at, direction);
    end.at[side] = at, end.slope[side] = slope.value_or(0);
    return slope.has_value();
}

/// Without a corner the shorter part goes.
bool isNearStart(const zq_surface& fillet, const FilletEnd& end, const std::optional<Point>& corner) {
    if (corner) return MS_is_near_start(fillet, *corner);
    const double middle = (end.at[0] + end.at[1]) / 2;
    return middle - fillet.v.start() < fillet.v.end() - middle;
}

/// Where a fillet meets another one, as v over u. It is followed from place to place, and a polynomial tells its derivatives.
class Mitre {
 public:
    Mitre(const zq_surface& fillet, const zq_surface& other, int shared, double from, double to)
        : m_fillet(fillet), m_other(other), m_search(&other), m_shared(shared), m_from(from), m_to(to) {}

    std::optional<FilletEnd> run() {
        // Chebyshev's places, but for the ends: there both fillets touch, or one has its border.
        constexpr int kPlaces = 9;
        Eigen::Matrix<double, kPlaces, kPlaces> powers;
        Eigen::Matrix<double, kPlaces, 1> values;
        for (int i = 0; i < kPlaces; ++i) {
            const double share = i == 0 ? 0
                                 : i == kPlaces - 1
                                     ? 1
                                     : (1 - std::cos(i * std::numbers::pi / (kPlaces - 1))) / 2;
            const auto v = i == 0 ? m_from : i == kPlaces - 1 ? m_to : meeting(share);
            if (!std::isfinite(v)) return std::nullopt;
            values[i] = v;
            for (int k = 0; k < kPlaces; ++k) powers(i, k) = std::pow(share, k);
        }
        const Eigen::Matrix<double, kPlaces, 1> factors = powers.partialPivLu().solve(values);
        FilletEnd end;
        for (const int far : {0, 1}) {
            double first = 0, second = 0;
            for (int k = 1; k < kPlaces; ++k) first += far || k == 1 ? k * factors[k] : 0;
            for (int k = 2; k < kPlaces; ++k) second += far || k == 2 ? k * (k - 1) * factors[k] : 0;
            const int side = far ? 1 - m_shared : m_shared;
            const double w = m_shared ? -width(m_fillet) : width(m_fillet);
            end.at[side] = far ? m_to : m_from;
            end.slope[side] = first / w, end.bend[side] = second / (w * w);
        }
        return end;
    }

 private:
    /// v where the fillet at this share of the way across lies on the other one.
    double meeting(double share) const {
        const double u = m_shared ? std::lerp(m_fillet.u.end(), m_fillet.u.start(), share)
                                  : std::lerp(m_fillet.u.start(), m_fillet.u.end(), share);
        const auto above = [&](double v) {
            double P[3], Q[3], N[3];
            nurbs::SurfacePoint near;
            if (zq_eval2_0(u, v, &m_fillet, P) != 0 || !m_search.closest(P, near) ||
                zq_eval2_0normal(near.u, near.v, &m_other, Q, N) != 0)
                return std::nan("");
            return dot(Point(P) - Point(Q), Vector(N));
        };
        const double size = std::max(std::abs(m_to - m_from), 0.01 * (m_fillet.v.end() - m_fillet.v.start()));
        double v = std::lerp(m_from, m_to, share), step = 1e-3 * size, value = above(v);
        for (int i = 0; i < 60; ++i) {  // a secant's way
            const double next = above(v + step);
            if (!std::isfinite(next) || next == value) return std::nan("");
            const double move = std::clamp(-value * step / (next - value), -0.25 * size, 0.25 * size);
            v += move, value = above(v);
            if (std::abs(move) < 1e-10 * size) return v;
            step = std::clamp(0.1 * move, -1e-3 * size, 1e-3 * size);
            if (std::abs(step) < 1e-7 * size) step = 1e-7 * size;
        }
        return std::nan("");
    }

    const zq_surface &m_fillet, &m_other;
    const nurbs::SurfaceSearch m_search;
    const int m_shared;
    const double m_from, m_to;
};

/// Both end on the line in which they meet. It begins where their lines cross on the face that they share, and ends on the edge of the two
/// others, where the fillets have to come to one place.
std::vector<CornerEnd> mitredEnds(const SurfaceFillet& a, const SurfaceFillet& b,
                                  const std::optional<Point>& near) {
    const auto crossing = crossingOf(a, b, near);
    if (!crossing) return {};
    const SurfaceFillet* const fillets[] = {&a, &b};
    Point corner, far[2];
    std::vector<CornerEnd> ends(2);
    double to[2];
    for (const int i : {0, 1}) {
        const zq_surface& s = *fillets[i]->surface;
        const int shared = crossing->sides[i];
        const double at = crossing->at[i];
        ends[i].atStart = near ? MS_is_near_start(s, *near) : at - s.v.start() < s.v.end() - at;
        const std::vector<FilletContact>& others = fillets[i]->contacts[1 - shared];
        if (others.empty()) return {};
        to[i] = ends[i].atStart ? others.front().line->start() : others.back().line->end();
        double P[3];
        zq_eval_srf_0(shared ? s.u.end() : s.u.start(), at, &s, P);
        corner = Point(P);
        zq_eval_srf_0(shared ? s.u.start() : s.u.end(), to[i], &s, P);
        far[i] = Point(P);
    }
    constexpr double kTogether = 1e-3;                                               // of the way to there
    if (distance(far[0], far[1]) > kTogether * distance(corner, far[0])) return {};  // other radii
    for (const int i : {0, 1}) {
        const auto line =
            Mitre(*fillets[i]->surface, *fillets[1 - i]->surface, crossing->sides[i], crossing->at[i], to[i])
                .run();
        if (!line) return {};
        ends[i].line = *line;
    }
    return ends;
}

}  // namespace

FilletEnd FilletEnd::straight(const zq_surface& fillet, double atFirst, double atSecond) {
    const double slope = (atSecond - atFirst) / width(fillet);
    return {{atFirst, atSecond}, {slope, slope}, {0, 0}};
}

FilletEnd FilletEnd::calm(const zq_surface& fillet, const double (&at)[2], const double (&slope)[2]) {
    const double w = width(fillet), rise = (at[1] - at[0]) / w;
    return {{at[0], at[1]},
            {slope[0], slope[1]},
            {(6 * rise - 4 * slope[0] - 2 * slope[1]) / w, (2 * slope[0] + 4 * slope[1] - 6 * rise) / w}};
}

ZqOwned<zq_surface> MS_fillet_between(const zq_surface& fillet, const FilletEnd& start, const FilletEnd& end,
                                      const FilletOptions& options) {
    if (!isAhead(start, end)) return nullptr;
    const int degree = MS_section_degree(options.order);
    const auto section = MS_empty_section(degree);
    const Sections sections{*section, [&](double share, double* points) {
                                return sectionAlong(fillet, between(start, end, share), degree, points);
                            }};
    return fitSections(sections, options.tolerances(), options.mostSpans).surface;
}

bool MS_cut_fillet(SurfaceFillet& fillet, const FilletEnd& start, const FilletEnd& end,
                   const FilletOptions& options) {
    auto part = MS_fillet_between(*fillet.surface, start, end, options);
    if (!part) return false;
    const double first = part->v.start(), length = part->v.end() - first;
    fillet.surface = std::move(part);
    for (const int side : {0, 1}) {
        const double low = start.at[side], high = end.at[side];
        for (FilletContact& contact : fillet.contacts[side]) {
            const double from = std::max(low, contact.line->start()),
                         to = std::min(high, contact.line->end());
            contact.line.reset(from < to ? zq_bs_trim(from, to, contact.line.get()) : nullptr);
            const auto along = [&](double v) { return first + (v - low) / (high - low) * length; };
            if (contact.line) zq_bs_chv_ln(contact.line.get(), along(from), along(to));
        }
        std::erase_if(fillet.contacts[side], [](const FilletContact& contact) { return !contact.line; });
    }
    return true;
}

std::optional<FilletEnd> MS_end_on(const SurfaceFillet& fillet, bool atStart, const zq_surface& other) {
    double at[2];
    for (const int side : {0, 1}) {
        const std::vector<FilletContact>& contacts = fillet.contacts[side];
        if (contacts.empty()) return std::nullopt;
        at[side] = atStart ? contacts.front().line->start() : contacts.back().line->end();
    }
    return Mitre(*fillet.surface, other, 0, at[0], at[1]).run();
}

bool MS_is_near_start(const zq_surface& fillet, const Point& place) {
    double away[2];
    for (const bool atEnd : {false, true}) {
        double P[3] = {};
        zq_eval_srf_0(std::midpoint(fillet.u.start(), fillet.u.end()),
                      atEnd ? fillet.v.end() : fillet.v.start(), &fillet, P);
        away[atEnd] = distance(Point(P), place);
    }
    return away[0] < away[1];
}

std::vector<CornerEnd> MS_corner_ends(std::span<const SurfaceFillet* const> fillets,
                                      const std::optional<Point>& corner) {
    const size_t count = fillets.size();
    if (count == 2) return mitredEnds(*fillets[0], *fillets[1], corner);
    std::vector<LineCrossing> crossings;  // of each with the next one
    for (size_t i = 0; i < count; ++i) {
        const auto crossing = crossingOf(*fillets[i], *fillets[(i + 1) % count], corner);
        if (!crossing) return {};
        crossings.push_back(*crossing);
    }
    std::vector<CornerEnd> ends;
    for (size_t i = 0; i < count; ++i) {
        const zq_surface& fillet = *fillets[i]->surface;
        const LineCrossing &before = crossings[(i + count - 1) % count], &after = crossings[i];
        CornerEnd& end = ends.emplace_back();
        if (before.sides[1] == after.sides[0] ||
            !leave(fillet, before.sides[1], before.at[1], before.directions[0], end.line) ||
            !leave(fillet, after.sides[0], after.at[0], after.directions[1], end.line))
            return {};
        end.line = FilletEnd::calm(fillet, end.line.at, end.line.slope);
        end.atStart = isNearStart(fillet, end.line, corner);
    }
    return ends;
}

std::vector<CutFillet> MS_cut_at_corner(std::span<const SurfaceFillet* const> fillets,
                                        const FilletOptions& options) {
    std::vector<CutFillet> cut;
    const std::vector<CornerEnd> ends = MS_corner_ends(fillets);
    for (size_t i = 0; i < ends.size(); ++i) {
        const zq_surface& fillet = *fillets[i]->surface;
        const double other = ends[i].atStart ? fillet.v.end() : fillet.v.start();
        const FilletEnd rest = FilletEnd::straight(fillet, other, other);
        cut.push_back({MS_fillet_between(fillet, ends[i].atStart ? ends[i].line : rest,
                                         ends[i].atStart ? rest : ends[i].line, options),
                       ends[i].atStart});
        if (!cut.back().surface) return {};
    }
    return cut;
}

CornerPatch MS_corner_between(std::span<const FilletEdge> ends, const FilletOptions& options) {
    if (ends.size() < 3 || ends.size() > 4) return {};
    ZqOwned<zq_spline> edges[4];
    PatchTask task;
    for (size_t i = 0; i < ends.size(); ++i) {
        const zq_surface& fillet = ends[i].fillet;
        const bool atEnd = !ends[i].atStart;
        edges[i].reset(zq_bs_srf_v(atEnd ? fillet.v.end() : fillet.v.start(), &fillet));
        task.neighbours[i] = {jointOnEdge(fillet, {true, atEnd}), options.order >= SectionOrder::Curvature
                                                                      ? JointOrder::Curvature
                                                                      : JointOrder::Tangent};
    }
    const ZqOwned<zq_surface> start(
        zq_srf_4bs(edges[0].get(), edges[1].get(), edges[2].get(), edges[3].get()));
    task.tolerances = {options.gap, options.angle, 0.01};
    CornerPatch patch = MS_fit_corner_patch(start.get(), task);
    if (ends.size() == 3 && patch.surface) {  // where two of them cross they differ by rounding
        zq_surface& s = *patch.surface;
        for (int j = 1; j < s.v.cvCount(); ++j) std::copy_n(s.cv(0, 0), s.stride(), s.cv(0, j));
        zq_boxdel(&s);
    }
    return patch;
}
