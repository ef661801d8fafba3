#include "nurbs/triangles/bending.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/triangles/folded_rows.h"

namespace nurbs {
namespace {

/// One line of samples: its parameter, and the basis functions of the span it is seen from.
struct Station {
    double t;
    int span;
    std::vector<double> basis;  ///< values, first and second derivatives
};

struct Direction {
    const double* knots;
    int degree, spans;
    bool periodic, rational;
    double weights;  ///< the largest over the smallest

    double start() const { return knots[degree - 1]; }
    double end() const { return knots[degree - 1 + spans]; }
    int multiplicity(double t) const {
        return static_cast<int>(std::count(knots, knots + spans + 2 * degree - 1, t));
    }
};

double weightsOf(const SurfaceView& s) {
    if (s.stride == s.dim) return 1;
    double least = HUGE_VAL, most = 0;
    const size_t count = static_cast<size_t>(s.spansU + s.degreeU) * (s.spansV + s.degreeV);
    for (size_t i = 0; i < count; ++i) {
        const double weight = std::abs(s.cvs[i * s.stride + s.dim]);
        least = std::min(least, weight), most = std::max(most, weight);
    }
    return least > 0 ? most / least : 1;
}

Direction alongU(const SurfaceView& s) {
    return {s.knotsU, s.degreeU, s.spansU, s.periodicU, s.stride > s.dim, weightsOf(s)};
}
Direction alongV(const SurfaceView& s) {
    return {s.knotsV, s.degreeV, s.spansV, s.periodicV, s.stride > s.dim, weightsOf(s)};
}

/// Weights of very different size squeeze most of a span's surface into a small part of it near the ends. Lines that come
/// ever closer to both ends, where samples and cells can be as fine as that takes.
std::vector<double> steepLines(const Direction& d, int span) {
    constexpr double kMild = 100, kSteepest = 1e12;
    std::vector<double> lines;
    const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
    if (!(d.weights > kMild) || !(from < to)) return lines;
    const int steps = static_cast<int>(std::ceil(std::log(std::min(d.weights, kSteepest)) / std::log(16)));
    for (int i = -steps; i <= steps; ++i) {
        const double odds = std::pow(16.0, i);
        lines.push_back(from + (to - from) * odds / (1 + odds));
    }
    return lines;
}

/// Samples at span ends and between them, dense enough for the polynomials and for `least` steps in all. Spans that
/// meet less than twice smoothly are both seen at their joint.
std::vector<Station> stationsOf(const Direction& d, double from, double to, int least) {
    const double period = d.end() - d.start();
    const double none = 1e-12 * period;  // a span of that length is rounding, however steep it is
    const int turns = d.periodic ? static_cast<int>(std::floor((from - d.start()) / period)) : 0;
    std::vector<std::pair<double, int>> spans;  // its shift in whole periods, its number
    for (int turn = turns; turn == turns || (d.periodic && d.start() + turn * period < to); ++turn)
        for (int i = 0; i < d.spans; ++i) {
            const double a = d.knots[d.degree - 1 + i] + turn * period,
                         b = d.knots[d.degree + i] + turn * period;
            const bool first = i == 0 && !d.periodic, last = i == d.spans - 1 && !d.periodic;
            if (b - a > none && (a < to || last) && (b > from || first)) spans.push_back({turn * period, i});
        }
    const int needed = d.rational || d.degree > 3 ? 4 : d.degree;
    const int steps =
        std::max(needed, (least + static_cast<int>(spans.size()) - 1) / std::max<int>(1, spans.size()));

    std::vector<Station> stations;
    double last = -HUGE_VAL;
    for (const auto& [shift, i] : spans) {
        const double a = std::max(from, d.knots[d.degree - 1 + i] + shift);
        const double b = std::min(to, d.knots[d.degree + i] + shift);
        if (!(a < b)) continue;
        std::vector<double> ends;
        for (const double line : steepLines(d, i))
            if (line + shift > a && line + shift < b) ends.push_back(line + shift);
        ends.push_back(b);
        bool smooth = a == last && d.multiplicity(a - shift) <= d.degree - 2;
        double start = a;
        for (const double end : ends) {
            for (int k = smooth ? 1 : 0; k <= steps; ++k) {
                Station s{k == steps ? end : start + (end - start) * k / steps, i,
                          std::vector<double>(3 * (d.degree + 1))};
                basisDerivatives(d.knots, d.degree, i, s.t - shift, 2, s.basis.data());
                stations.push_back(std::move(s));
            }
            smooth = true, start = end;
        }
        last = b;
    }
    return stations;
}

/// Point, Pu, Pv, Puu, Puv, Pvv from weighted sums.
void divide(const double (*h)[4], double (*out)[3]) {
    const double w = 1 / h[0][3];
    for (int c = 0; c < 3; ++c) {
        const double p = out[0][c] = h[0][c] * w;
        const double pu = out[1][c] = (h[1][c] - h[1][3] * p) * w,
                     pv = out[2][c] = (h[2][c] - h[2][3] * p) * w;
        out[3][c] = (h[3][c] - 2 * h[1][3] * pu - h[3][3] * p) * w;
        out[4][c] = (h[4][c] - h[1][3] * pv - h[2][3] * pu - h[4][3] * p) * w;
        out[5][c] = (h[5][c] - 2 * h[2][3] * pv - h[5][3] * p) * w;
    }
}

/// What the derivatives cost in units of the limits. `size` is that of the rectangle.
Bending::Sample weigh(const double (*d)[3], const double* size, const MeshLimits& limits, bool isFolded) {
    constexpr double kShare = 0.90;  // leaves room for what lies between samples
    double normal[3];
    zq_V_AxB(d[1], d[2], normal);
    const double area = zq_v_len(normal, 3), su2 = zq_v_dot(d[1], d[1], 3), sv2 = zq_v_dot(d[2], d[2], 3);
    Bending::Sample s{.speedU = float(std::sqrt(su2)),
                      .speedV = float(std::sqrt(sv2)),
                      .lean = float(zq_v_dot(d[1], d[2], 3))};
    if (isFolded) {
        const double unit = 1 / (8 * kShare * limits.chord);
        s.a = float(unit * zq_v_len(d[3], 3)), s.b = float(unit * zq_v_len(d[4], 3));
        s.c = float(unit * zq_v_len(d[5], 3));
        return s;
    }
    // At a pole every direction is as good as its neighbours say. Far from the origin its speed is rounding.
    const double reach = std::min(s.speedU * size[0], s.speedV * size[1]);
    constexpr double kPole = 1e-12, kStill = 1e-11;
    if (!(area > kPole * (su2 + sv2)) || reach <= kStill * zq_v_len(d[0], 3)) return s;
    const double unit = 1 / (8 * kShare * limits.chord * area);
    double a = zq_v_dot(d[3], normal, 3) * unit, b = zq_v_dot(d[4], normal, 3) * unit,
           c = zq_v_dot(d[5], normal, 3) * unit;
    // Volumes over the area of a line's own direction and the normal leave the part beside both.
    const auto sideways = [&](const double* second, const double* first, double speed) {
        double across[3];
        zq_V_AxB(normal, first, across);
        return float(std::abs(zq_v_dot(second, across, 3)) / (area * speed));
    };
    if (su2 > 0) s.bowU = sideways(d[3], d[1], s.speedU);
    if (sv2 > 0) s.bowV = sideways(d[5], d[2], s.speedV);
    // Where the surface bends on the chord's scale, the turn of its normal limits the step: steps shrink by how much the normal
    // turns too far along the one that the chord allows.
    const double su = s.speedU, sv = s.speedV;
    const auto excess = [&](double bend, double speed2) {
        const double turn =
            std::sqrt(std::abs(bend) / std::max(speed2, 1e-300)) * 8 * limits.chord / limits.turn;
        s.turn = std::max(s.turn, float(turn));
        return std::max(1.0, turn);
    };
    const double fu = excess(a, su * su), fv = excess(c, sv * sv);
    // Twisted surfaces may be straight along u and v, and turn all the same.
    const double twist = excess(b, su * sv);
    a *= fu * fu, b *= std::max(fu * fv, twist * twist), c *= fv * fv;
    s.a = float(a), s.b = float(b), s.c = float(c);
    return s;
}

/// Whether the surface has an edge along a knot line that is as multiple as the degree: its normal jumps, or the way across turns. That
/// tells of the corners of a flat frame, and of those on the axis of a body that was turned about its own outline.
bool isCrease(const SurfaceView& s, bool alongV, double t, double from, double to) {
    constexpr int kSamples = 33;
    constexpr double kSmooth = 0.9999;  // the cosine of about 0.8 degrees
    for (int i = 0; i < kSamples; ++i) {
        const double other = from + (to - from) * (i + 0.5) / kSamples;
        double before[9], after[9], n[3], m[3];
        const double u = alongV ? t : other, v = alongV ? other : t;
        if (!evaluate(s, u, v, 1, before, alongV ? Side::Left : Side::Right,
                      alongV ? Side::Right : Side::Left))
            continue;
        if (!evaluate(s, u, v, 1, after)) continue;
        zq_V_AxB(before + 3, before + 6, n), zq_V_AxB(after + 3, after + 6, m);
        const int across = alongV ? 3 : 6;
        const auto turns = [](const double* a, const double* b) {
            const double sizes = zq_v_len(a, 3) * zq_v_len(b, 3);
            return sizes > 0 && zq_v_dot(a, b, 3) < kSmooth * sizes;
        };
        if (turns(n, m) || turns(before + across, after + across)) return true;
    }
    return false;
}

/// The largest extent of the control points.
double sizeOf(const SurfaceView& s) {
    const int points = (s.spansU + s.degreeU) * (s.spansV + s.degreeV);
    double size = 0;
    for (int c = 0; c < s.dim; ++c) {
        double low = HUGE_VAL, high = -HUGE_VAL;
        for (int i = 0; i < points; ++i) {
            const double* cv = s.cvs + static_cast<size_t>(i) * s.stride;
            const double value = s.stride > s.dim ? cv[c] / cv[s.dim] : cv[c];
            low = std::min(low, value), high = std::max(high, value);
        }
        size = std::max(size, high - low);
    }
    return std::isfinite(size) ? size : 0;
}

/// `across` is the range of the other parameter.
std::vector<double> creasesOf(const SurfaceView& s, const Direction& d, bool alongV, double from, double to,
                              std::pair<double, double> across) {
    std::vector<double> creases;
    const double rounding = kSameParameter * sizeOf(s);
    const double period = d.periodic ? d.end() - d.start() : 0;
    for (int i = d.periodic ? 0 : 1; i < d.spans; ++i) {
        const double knot = d.knots[d.degree - 1 + i];
        if (i > 0 && knot == d.knots[d.degree - 2 + i] && d.degree > 1) continue;
        if (!(knot < d.end()) || (!d.periodic && knot <= d.start())) continue;
        const int multiplicity = std::min(d.multiplicity(knot), d.degree);
        int next = i;  // the first span behind the knot that isn't empty
        while (next + 1 < d.spans && d.knots[d.degree + next] == knot) ++next;
        if (!isFoldedAlongRows(s, alongV, next, multiplicity, rounding) &&
            (multiplicity < d.degree || !isCrease(s, alongV, knot, across.first, across.second)))
            continue;
        double t = knot;
        if (period > 0) t += period * std::ceil((from - t) / period);
        for (; t < to; t += period) {
            if (t > from) creases.push_back(t);
            if (period <= 0) break;
        }
    }
    for (int i = 0; i < d.spans; ++i)
        for (const double line : steepLines(d, i))
            if (line > from && line < to) creases.push_back(line);
    std::sort(creases.begin(), creases.end());
    creases.erase(std::unique(creases.begin(), creases.end()), creases.end());
    return creases;
}

}  // namespace

Creases::Creases(const SurfaceView& s, const Rectangle& r)
    : u(creasesOf(s, alongU(s), true, r.u0, r.u1, {r.v0, r.v1})),
      v(creasesOf(s, alongV(s), false, r.v0, r.v1, {r.u0, r.u1})) {}

Creases Creases::withSides(const SurfaceView& surface, const Rectangle& r) {
    const double marginU = kSameParameter * (1 + std::abs(r.u0) + std::abs(r.u1)),
                 marginV = kSameParameter * (1 + std::abs(r.v0) + std::abs(r.v1));
    return Creases(surface, {r.u0 - marginU, r.v0 - marginV, r.u1 + marginU, r.v1 + marginV});
}

namespace {

/// Row by row. One sum over a row's functions serves every column.
std::vector<Bending::Sample> samplesAt(const SurfaceView& s, const std::vector<Station>& columns,
                                       const std::vector<Station>& rows, const double (&size)[2],
                                       const MeshLimits& limits, bool isFolded) {
    std::vector<Bending::Sample> samples;
    samples.reserve(columns.size() * rows.size());
    const bool rational = s.stride > s.dim;
    const int points = s.spansU + s.degreeU, m = s.degreeV + 1, n = s.degreeU + 1;
    std::vector<std::array<double, 4>> row(3 * points);
    for (size_t j = 0; j < rows.size(); ++j) {
        std::fill(row.begin(), row.end(), std::array<double, 4>{});
        for (int k = 0; k < m; ++k) {
            const double* cv = s.cvs + static_cast<size_t>(rows[j].span + k) * points * s.stride;
            const double f[3] = {rows[j].basis[k], rows[j].basis[m + k], rows[j].basis[2 * m + k]};
            for (int i = 0; i < points; ++i, cv += s.stride)
                for (int d = 0; d < 3; ++d)
                    for (int c = 0; c < s.stride; ++c) row[d * points + i][c] += f[d] * cv[c];
        }
        for (size_t i = 0; i < columns.size(); ++i) {
            double h[6][4] = {}, d[6][3];
            const double* basis = columns[i].basis.data();
            const auto* first = &row[columns[i].span];
            for (int k = 0; k < n; ++k)
                for (int c = 0; c < 4; ++c) {
                    const double p0 = first[k][c], p1 = first[points + k][c], p2 = first[2 * points + k][c];
                    h[0][c] += basis[k] * p0, h[1][c] += basis[n + k] * p0, h[2][c] += basis[k] * p1;
                    h[3][c] += basis[2 * n + k] * p0, h[4][c] += basis[n + k] * p1, h[5][c] += basis[k] * p2;
                }
            if (rational)
                divide(h, d);
            else
                for (int k = 0; k < 6; ++k) std::copy_n(h[k], 3, d[k]);
            samples.push_back(weigh(d, size, limits, isFolded));
        }
    }
    return samples;
}

/// Whether the control points lie in one plane, or nearly so.
bool isFlat(const SurfaceView& s, double tolerance) {
    const int count = (s.spansU + s.degreeU) * (s.spansV + s.degreeV);
    std::vector<std::array<double, 3>> points(count);
    for (int i = 0; i < count; ++i) {
        const double* cv = s.cvs + static_cast<size_t>(i) * s.stride;
        const double weight = s.stride > s.dim ? cv[s.dim] : 1;
        if (!(weight > 0)) return false;
        for (int c = 0; c < 3; ++c) points[i][c] = cv[c] / weight - (i > 0 ? points[0][c] : 0);
    }
    points[0] = {};
    // Through the point that lies furthest from the first one, and that furthest from the line through both.
    double way[3] = {}, normal[3] = {}, length = 0, area = 0;
    for (const auto& p : points)
        if (const double here = zq_v_len(p.data(), 3); here > length)
            length = here, zq_V_copy(p.data(), way, 3);
    for (const auto& p : points) {
        double across[3];
        zq_V_AxB(way, p.data(), across);
        if (const double here = zq_v_len(across, 3); here > area) area = here, zq_V_copy(across, normal, 3);
    }
    constexpr double kThin = 1e-3;  // of the length, however coarse the tolerance is
    const double most = std::min(tolerance, kThin * length) * area;
    return std::ranges::all_of(
        points, [&](const auto& p) { return std::abs(zq_v_dot(p.data(), normal, 3)) <= most; });
}

}  // namespace

bool liesFolded(const SurfaceView& s, double tolerance) {
    if (s.dim != 3 || !isFlat(s, tolerance)) return false;
    constexpr int kPlaces = 3;  // in each span
    constexpr double kParallel = 1e-12;
    double first[3];
    bool isAny = false;
    const auto placeIn = [](const double* knots, int degree, int i) {
        const double *span = knots + degree - 1 + i / kPlaces, share = (i % kPlaces + 0.5) / kPlaces;
        return std::lerp(span[0], span[1], share);
    };
    for (int j = 0; j < kPlaces * s.spansV; ++j)
        for (int i = 0; i < kPlaces * s.spansU; ++i) {
            double d[9], normal[3];
            if (!evaluate(s, placeIn(s.knotsU, s.degreeU, i), placeIn(s.knotsV, s.degreeV, j), 1, d))
                continue;
            zq_V_AxB(d + 3, d + 6, normal);
            if (!(zq_v_len(normal, 3) > kParallel * zq_v_len(d + 3, 3) * zq_v_len(d + 6, 3))) continue;
            if (!isAny) zq_V_copy(normal, first, 3);
            isAny = true;
            if (zq_v_dot(first, normal, 3) < 0) return true;
        }
    return !isAny;
}

Bending::Bending(const SurfaceView& s, const Rectangle& r, const MeshLimits& given)
    : surface(s), turn(given.turn) {
    MeshLimits limits = given;
    constexpr double kFinest = 1e-10;  // of the surface: second derivatives tell no more
    chord = limits.chord = std::max(given.chord, kFinest * sizeOf(s));
    isFolded = liesFolded(s, chord);
    if (given.maxEdge > 0) {
        constexpr double kShare = 0.95;  // leaves room for what lies between samples
        const double longest = kShare * std::max(given.maxEdge, kFinest * sizeOf(s));
        perLongest2 = 1 / (longest * longest);
    }
    const std::vector<Station> columns = stationsOf(alongU(s), r.u0, r.u1, limits.minSamples),
                               rows = stationsOf(alongV(s), r.v0, r.v1, limits.minSamples);
    if (columns.size() < 2 || rows.size() < 2) return;
    for (const Station& c : columns) u.push_back(c.t);
    for (const Station& c : rows) v.push_back(c.t);
    const double size[2] = {r.u1 - r.u0, r.v1 - r.v0};
    samples = samplesAt(s, columns, rows, size, limits, isFolded);
    coverLeaps();
    findTight();

    double sumA = 0, sumC = 0, sumU = 0, sumV = 0;
    for (const Sample& sample : samples) {
        sumA += std::max<double>(sample.isTight ? 0 : std::abs(sample.a), lengthOf(sample, 1, 0));
        sumC += std::max<double>(sample.isTight ? 0 : std::abs(sample.c), lengthOf(sample, 0, 1));
        sumU += sample.speedU, sumV += sample.speedV;
    }
    usable = std::isfinite(sumA + sumC + sumU + sumV);
    if (!usable) return;
    // More cells than fit into memory serve nobody: then the surface counts as less bent than it is.
    constexpr double kMostCells = 1e6;
    const double cells = size[0] * size[1] * std::sqrt(sumA * sumC) / samples.size();
    takesTooManyCells = cells > kMostCells;
    if (takesTooManyCells) {
        const double less = kMostCells / cells;
        bendLess(less);
        sumA *= less, sumC *= less;
    }
    coverPeaks();
    creases = Creases(s, r);

    // Straight directions take far longer steps than bent ones, but not endless ones.
    constexpr double kLongest = 1000;
    densityU = std::sqrt(sumA / samples.size()), densityV = std::sqrt(sumC / samples.size());
    const double ratio = sumU > 0 && sumV > 0 ? sumU / sumV : 1;
    densityU = std::max(densityU, densityV * ratio / kLongest);
    densityV = std::max(densityV, densityU / ratio / kLongest);
    if (!(densityU > 0)) densityU = ratio, densityV = 1;
}

void Bending::findTight() {
    const float most = 3 / turn;       // a radius as long as the chord
    constexpr float kSlow = 1.f / 16;  // of the highest speed: the surface nearly stands still
    float fastestU = 0, fastestV = 0;
    for (const Sample& s : samples)
        fastestU = std::max(fastestU, s.speedU), fastestV = std::max(fastestV, s.speedV);
    for (Sample& s : samples) {
        const bool isSlow = s.speedU < kSlow * fastestU || s.speedV < kSlow * fastestV;
        s.isTight = s.turn > (isSlow ? 1 : most);
    }
}

void Bending::bendLess(double share) {
    for (Sample& s : samples) s.a *= share, s.b *= share, s.c *= share;
    chord /= share, perLongest2 *= share;
}

/// Where the parameters' speed leaps at a knot, as between an arc and a line that were joined, a step across it is far longer than its part
/// on the slow side tells, and lies up to four times as far off.
void Bending::coverLeaps() {
    const auto moreAt = [](double slow, double fast) {
        double most = 1;
        for (const double share : {0.75, 0.8, 0.85, 0.9, 0.95}) {  // on the slow side
            const double beyond = (1 - share) * fast;
            if (slow > 0) most = std::max(most, 4 * share * share * beyond / (beyond + share * slow));
        }
        return float(most);
    };
    const size_t columns = u.size();
    const auto cover = [&](size_t at, size_t next, auto speed, auto bend) {
        Sample &a = samples[at], &b = samples[next];
        Sample& slow = a.*speed < b.*speed ? a : b;
        slow.*bend *= moreAt(slow.*speed, std::max(a.*speed, b.*speed));
    };
    for (size_t j = 0; j < v.size(); ++j)
        for (size_t i = 0; i < columns; ++i) {
            const size_t at = j * columns + i;
            if (i + 1 < columns && u[i] == u[i + 1]) cover(at, at + 1, &Sample::speedU, &Sample::a);
            if (j + 1 < v.size() && v[j] == v[j + 1]) cover(at, at + columns, &Sample::speedV, &Sample::c);
        }
}

/// Between two samples a curved function rises above both by an eighth of its second difference: that much is added.
void Bending::coverPeaks() {
    const auto lift = [](float before, float here, float after) {
        return 0.125f * std::abs(before - 2 * here + after);
    };
    const std::vector<Sample> plain = samples;
    const int columns = static_cast<int>(u.size()), rows = static_cast<int>(v.size());
    const auto add = [&](int i, int step, int place, const std::vector<double>& at, int count) {
        // At the ends, and where the curvature breaks, the nearest full set of three tells.
        int middle = std::clamp(place, 1, count - 2);
        if (at[middle] == at[middle + 1] && middle > 1) --middle;
        if (at[middle] == at[middle - 1] && middle < count - 2) ++middle;
        if (count < 3 || at[middle - 1] == at[middle] || at[middle] == at[middle + 1]) return;
        const Sample *s = &plain[i + (middle - place) * step], *p = s - step, *q = s + step;
        if (s->isTight || p->isTight || q->isTight) return;
        Sample& out = samples[i];
        out.a += std::copysign(lift(p->a, s->a, q->a), out.a);
        out.b += std::copysign(lift(p->b, s->b, q->b), out.b);
        out.c += std::copysign(lift(p->c, s->c, q->c), out.c);
    };
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < columns; ++i) {
            add(j * columns + i, 1, i, u, columns);
            add(j * columns + i, columns, j, v, rows);
        }
}

Bending::Span Bending::around(const std::vector<double>& at, double from, double to) {
    const auto first = std::upper_bound(at.begin(), at.end(), from),
               last = std::lower_bound(at.begin(), at.end(), to);
    return {std::max(0, int(first - at.begin()) - 1), std::min(int(at.size()) - 1, int(last - at.begin()))};
}

double Bending::ofStep(const double* e, Span columns, Span rows) const {
    double worst = 0;
    for (int j = rows.from; j <= rows.to; ++j)
        for (int i = columns.from; i <= columns.to; ++i) {
            const Sample& s = at(i, j);
            worst = std::max({worst, lengthOf(s, e[0], e[1]),
                              std::abs(s.a * e[0] * e[0] + 2 * s.b * e[0] * e[1] + s.c * e[1] * e[1])});
        }
    return worst;
}

Bending::Errors Bending::ofTriangle(const double (*uv)[2]) const {
    double low[2] = {uv[0][0], uv[0][1]}, high[2] = {uv[0][0], uv[0][1]}, side[3][2];
    for (int i = 0; i < 3; ++i)
        for (int c = 0; c < 2; ++c) {
            low[c] = std::min(low[c], uv[i][c]), high[c] = std::max(high[c], uv[i][c]);
            side[i][c] = uv[(i + 2) % 3][c] - uv[(i + 1) % 3][c];
        }
    constexpr double kDoubt = 16;  // in units of what the limits allow
    const Span i = around(u, low[0], high[0]), j = around(v, low[1], high[1]);
    const double twice = side[0][0] * side[1][1] - side[0][1] * side[1][0];
    Errors worst;
    for (int y = j.from; y <= j.to; ++y)
        for (int x = i.from; x <= i.to; ++x) {
            const Sample& s = at(x, y);
            if (s.isTight) {
                for (double& error : worst.atSide) error = std::max(error, kDoubt);
                worst.inMiddle = std::max(worst.inMiddle, kDoubt);
                continue;
            }
            double error[3];
            for (int k = 0; k < 3; ++k) {
                const double* e = side[k];
                error[k] = std::abs(s.a * e[0] * e[0] + 2 * s.b * e[0] * e[1] + s.c * e[1] * e[1]);
                worst.atSide[k] = std::max(worst.atSide[k], error[k]);
            }
            // Bent one way and with no blunt corner, the middle lies further off than the sides' middles.
            const double det = double(s.a) * s.c - double(s.b) * s.b,
                         largest = std::max({error[0], error[1], error[2]});
            if (det <= 0 || 2 * largest >= error[0] + error[1] + error[2]) continue;
            worst.inMiddle = std::max(worst.inMiddle, error[0] * error[1] * error[2] / (det * twice * twice));
        }
    return worst;
}

}  // namespace nurbs
