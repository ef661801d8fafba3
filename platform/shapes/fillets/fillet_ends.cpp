#include "shapes/fillets/fillet_ends.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/intersect.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

double width(const zq_surface& fillet) {
    return fillet.u.end() - fillet.u.start();
}

/// v along a path over the share of u: a cubic. Its derivatives from 0 to 3 at one end.
std::array<double, 4> pathAt(const FilletEnd& path, double width, int end) {
    const double rise = path.at[1] - path.at[0], from = path.slope[0] * width, to = path.slope[1] * width;
    const double second = 6 * rise - 4 * from - 2 * to, third = 6 * (from + to) - 12 * rise;
    return end ? std::array{path.at[1], to, second + third, third}
               : std::array{path.at[0], from, second, third};
}

FilletEnd between(const FilletEnd& a, const FilletEnd& b, double share) {
    FilletEnd path;
    for (const int i : {0, 1}) {
        path.at[i] = std::lerp(a.at[i], b.at[i], share);
        path.slope[i] = std::lerp(a.slope[i], b.slope[i], share);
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

std::optional<LineCrossing> crossingOf(const SurfaceFillet& a, const SurfaceFillet& b) {
    for (const int i : {0, 1})
        for (const int j : {0, 1})
            for (const FilletContact& one : a.contacts[i])
                for (const FilletContact& other : b.contacts[j]) {
                    if (one.surface != other.surface) continue;
                    const ZqOwned<zq_curve> first(zq_crv_bs(zq_bs_copy(one.line.get()))),
                        second(zq_crv_bs(zq_bs_copy(other.line.get())));
                    const auto meetings = zq_bld_ccxh(first.get(), second.get());
                    if (!meetings || zq_x_crv_crv_eps(meetings.get()) != 0 || meetings->hits.empty())
                        continue;
                    const zq_ccxd& hit = meetings->hits.front();
                    LineCrossing crossing{{i, j}, {hit.t1, hit.t2}, {}};
                    const SurfaceFillet* fillets[] = {&a, &b};
                    for (const int k : {0, 1}) {
                        const zq_surface& s = *fillets[k]->surface;
                        double P[3], Pu[3], Pv[3];
                        if (zq_eval2_1(crossing.sides[k] ? s.u.end() : s.u.start(), crossing.at[k], &s, P, Pu,
                                       Pv) != 0)
                            return std::nullopt;
                        crossing.directions[k] = Vector(Pv);
                    }
                    return crossing;
                }
    return std::nullopt;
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

}  // namespace

FilletEnd FilletEnd::straight(const zq_surface& fillet, double atFirst, double atSecond) {
    const double slope = (atSecond - atFirst) / width(fillet);
    return {{atFirst, atSecond}, {slope, slope}};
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

std::vector<CutFillet> MS_cut_at_corner(std::span<const SurfaceFillet* const> fillets,
                                        const FilletOptions& options) {
    const size_t count = fillets.size();
    std::vector<LineCrossing> crossings;  // of each with the next one
    for (size_t i = 0; i < count; ++i) {
        const auto crossing = crossingOf(*fillets[i], *fillets[(i + 1) % count]);
        if (!crossing) return {};
        crossings.push_back(*crossing);
    }
    std::vector<CutFillet> cut;
    for (size_t i = 0; i < count; ++i) {
        const zq_surface& fillet = *fillets[i]->surface;
        const LineCrossing &before = crossings[(i + count - 1) % count], &after = crossings[i];
        if (before.sides[1] == after.sides[0]) return {};
        FilletEnd corner;
        const auto set = [&](int side, double at, const Vector& direction) {
            const auto slope = slopeAlong(fillet, side, at, direction);
            corner.at[side] = at, corner.slope[side] = slope.value_or(0);
            return slope.has_value();
        };
        if (!set(before.sides[1], before.at[1], before.directions[0]) ||
            !set(after.sides[0], after.at[0], after.directions[1]))
            return {};
        CutFillet& result = cut.emplace_back();
        const double start = fillet.v.start(), end = fillet.v.end(),
                     middle = (corner.at[0] + corner.at[1]) / 2;
        result.atStart = middle - start < end - middle;  // the shorter part goes
        result.turned = before.sides[1] == 1;
        const double other = result.atStart ? end : start;
        const FilletEnd rest = FilletEnd::straight(fillet, other, other);
        result.surface = result.atStart ? MS_fillet_between(fillet, corner, rest, options)
                                        : MS_fillet_between(fillet, rest, corner, options);
        if (!result.surface) return {};
    }
    return cut;
}
