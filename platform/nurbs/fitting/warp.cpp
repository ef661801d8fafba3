// Sampled shapes keep place, slope and bend at their ends by the samples there. So rows along an edge are fits of the edge and of
// its derivatives across, and what held between those of two neighbours holds between their fits.
//
// Where knots may be added, edges come first: both neighbours find the same ones for an edge that they share, and each puts its
// own surface onto it.
#include "nurbs/fitting/warp.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <numeric>
#include <optional>

#include "base/finite.h"
#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/closest_search.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/sampled_fit.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"

using namespace nurbs;

namespace {

/// What is off between the places looked at, beside what is off there.
constexpr double kUnseen = 1.3;

constexpr int kMostHalvings = 4;  // in one round

struct Room {
    size_t enough;  ///< knots: with so many there are no more rounds
    size_t most;
};

/// The knots from the domain's start to its end, each as often as it counts.
struct Division {
    int degree;
    bool isPeriodic;
    std::vector<double> knots;

    Division(const Polygon& p, bool periodic)
        : degree(p.degree),
          isPeriodic(periodic),
          knots(p.knots.begin() + p.degree - 1, p.knots.begin() + p.degree + p.spans) {}

    double length() const { return knots.back() - knots.front(); }
    SampledFit fit() const { return {polygonOver(knots, degree, 0, isPeriodic), isPeriodic}; }

    /// Halves parts whose errors are above 1, as often as those ask for and there is room. False when none is halved.
    bool divide(const SampledFit& fit, const std::vector<double>& errors, const Room& room) {
        for (int fewer = 0; fewer < kMostHalvings; ++fewer)
            if (const auto added = halves(fit, errors, room, fewer);
                knots.size() + added.size() <= room.most) {
                insert(added);
                return !added.empty();
            }
        return false;
    }

    /// The knots that halve them: each part so many times fewer than it asks for, but once.
    std::vector<double> halves(const SampledFit& fit, const std::vector<double>& errors, const Room& room,
                               int fewer) const {
        // A warp with an edge would go on for ever.
        const double shortest = 2 * length() / (256 + 16 * static_cast<double>(room.enough));
        std::vector<double> added;
        if (knots.size() >= room.enough) return added;
        for (size_t i = 0; i < errors.size(); ++i) {
            const double from = fit.breaks()[i], to = fit.breaks()[i + 1];
            if (!(errors[i] > 1) || to - from < shortest) continue;
            constexpr double kLucky =
                0.3;  // the error of a fit falls a little faster than that of its worst case
            const int halvings = std::clamp(
                static_cast<int>(std::ceil(std::log2(errors[i]) / (degree + 1) - kLucky)), 1, kMostHalvings);
            const int times = std::max(halvings - fewer, 1);
            for (int k = 1; k < 1 << times; ++k) added.push_back(std::lerp(from, to, std::ldexp(k, -times)));
        }
        return added;
    }
    void insert(const std::vector<double>& added) {
        const size_t before = knots.size();
        knots.insert(knots.end(), added.begin(), added.end());
        std::inplace_merge(knots.begin(), knots.begin() + static_cast<std::ptrdiff_t>(before), knots.end());
    }

    /// The inner knots that another one over the same domain has beyond these.
    std::vector<double> missing(const Division& other) const {
        const double same = 1e-9 * length();
        std::vector<double> result;
        size_t own = 1;
        for (size_t i = 1; i + 1 < other.knots.size(); ++i) {
            while (own + 1 < knots.size() && knots[own] < other.knots[i] - same) ++own;
            if (own + 1 < knots.size() && knots[own] <= other.knots[i] + same)
                ++own;
            else
                result.push_back(other.knots[i]);
        }
        return result;
    }
    void unite(const Division& other) { insert(missing(other)); }

    /// Halves the parts about a place until they are no longer than that.
    void focus(double t, double longest, size_t most) {
        for (const double at : {t, t - longest / 2, t + longest / 2}) {
            if (at < knots.front() || at > knots.back()) continue;
            while (knots.size() < most) {
                const auto end = std::max(std::ranges::lower_bound(knots, at), knots.begin() + 1);
                if (end[0] - end[-1] <= longest) break;
                knots.insert(end, std::midpoint(end[-1], end[0]));
            }
        }
    }
};

/// How often knots may be halved until all keep the tolerance.
constexpr int kRounds = 8;
Room roomFor(const Division& own, int mostSpans) {
    const size_t count = own.knots.size();
    return {count + 48, std::max<size_t>(count, static_cast<size_t>(mostSpans) + 1)};
}

/// Points with their weights behind them, where they have any, are moved by the warp, and multiplied again.
bool warped(std::vector<double>& samples, int stride, const Warp& warp) {
    std::vector<qxLinear::Point> points(samples.size() / stride);
    for (size_t i = 0; i < points.size(); ++i) {
        const double* sample = &samples[i * stride];
        const double weight = stride == 4 ? sample[3] : 1;
        points[i].set(sample[0] / weight, sample[1] / weight, sample[2] / weight);
    }
    constexpr size_t kTogether = 512;
    std::atomic<bool> hasPlaces = true;
    qxUtil::parallelFor(points.size(), kTogether, [&](size_t begin, size_t end) {
        if (hasPlaces && !warp(std::span(points).subspan(begin, end - begin))) hasPlaces = false;
    });
    if (!hasPlaces) return false;
    for (size_t i = 0; i < points.size(); ++i) {
        double* sample = &samples[i * stride];
        const double weight = stride == 4 ? sample[3] : 1;
        for (int c = 0; c < 3; ++c) sample[c] = weight * points[i][c];
    }
    return qx::areFinite(samples);
}

/// How far a fit is off at one sample.
double distanceAt(const double* sample, const double* fit, int stride) {
    const double off = zq_v_dist(sample, fit, 3);
    return stride == 4 ? off / sample[3] : off;
}

/// Parts so many times as long as what happens in them are seen to need more knots.
constexpr double kInSight = 8;

/// By the points between which it runs.
double lengthOf(const Polygon& p, int first = 0) {
    double length = 0;
    for (int i = 1; i < p.cvCount(); ++i) {
        const double *a = &p.cv(i - 1)[first], *b = &p.cv(i)[first];
        length += zq_v_dist(a, b, 3);
    }
    return length;
}

/// A focus as a shape's parameters have it.
struct Sight {
    double at, longest;  ///< parts about it may be so long
};

std::vector<Sight> sightsOn(const zq_spline& line, std::span<const WarpFocus> foci) {
    const double length = lengthOf(polygonOf(line)), range = line.end() - line.start();
    std::vector<Sight> sights;
    for (const WarpFocus& focus : foci) {
        CurvePoint found;
        if (length > kInSight * focus.size &&
            closestOnSpline(SplineView(line), focus.at.data(), found, length / kInSight))
            sights.push_back({found.t, range * kInSight * (focus.size + found.distance) / length});
    }
    return sights;
}

/// Along u and along v.
std::vector<std::array<Sight, 2>> sightsOn(const zq_surface& s, std::span<const WarpFocus> foci) {
    if (foci.empty()) return {};
    const auto longest = [&](bool alongV) {
        const Polygon rows = polygonOf(s, alongV);
        double most = 0;
        for (const int first : {0, rows.size / s.stride() / 2 * s.stride(), rows.size - s.stride()})
            most = std::max(most, lengthOf(rows, first));
        return most;
    };
    const double lengthU = longest(false), lengthV = longest(true), length = std::max(lengthU, lengthV);
    const double rangeU = s.u.end() - s.u.start(), rangeV = s.v.end() - s.v.start();
    std::vector<std::array<Sight, 2>> sights;
    std::optional<SurfaceSearch> search;
    for (const WarpFocus& focus : foci) {
        if (!(length > kInSight * focus.size)) continue;
        if (!search) search.emplace(&s);
        SurfacePoint found;
        if (!search->closest(focus.at.data(), found, length / kInSight)) continue;
        const double wide = kInSight * (focus.size + found.distance);
        sights.push_back({Sight{found.u, rangeU * wide / lengthU}, Sight{found.v, rangeV * wide / lengthV}});
    }
    return sights;
}

/// The place itself, and one as far to either side as something happens there.
std::array<double, 3> looksAt(const Sight& sight, double start, double end) {
    const double aside = sight.longest / kInSight;
    return {std::max(sight.at - aside, start), sight.at, std::min(sight.at + aside, end)};
}

/// Whether a fit of moved places is off by more than the tolerance somewhere.
bool isOff(std::vector<qxLinear::Point> places, const std::vector<qxLinear::Point>& made, const Warp& warp,
           double tolerance) {
    if (places.empty() || !warp(places)) return false;
    for (size_t i = 0; i < places.size(); ++i)
        if (distance(places[i], made[i]) > tolerance) return true;
    return false;
}

bool misses(const zq_spline& line, Polygon fit, std::span<const Sight> sights, const Warp& warp,
            double tolerance) {
    const ZqOwned<zq_spline> fitted(zq_bs_copy(&line));
    setPolygon(*fitted, std::move(fit));
    std::vector<qxLinear::Point> places, made;
    for (const Sight& sight : sights)
        for (const double t : looksAt(sight, line.start(), line.end()))
            places.push_back(pointAt(line, t)), made.push_back(pointAt(*fitted, t));
    return isOff(std::move(places), made, warp, tolerance);
}

bool misses(const zq_surface& s, const zq_surface& fit, std::span<const std::array<Sight, 2>> sights,
            const Warp& warp, double tolerance) {
    std::vector<qxLinear::Point> places, made;
    for (const auto& [alongU, alongV] : sights)
        for (const double u : looksAt(alongU, s.u.start(), s.u.end()))
            for (const double v : looksAt(alongV, s.v.start(), s.v.end()))
                places.push_back(pointAt(s, u, v)), made.push_back(pointAt(fit, u, v));
    return isOff(std::move(places), made, warp, tolerance);
}

struct WarpedLine {
    Division division;
    Polygon points;
    double deviation = 0;
    bool isFull = false;  ///< there may be no more spans
};

std::optional<WarpedLine> warpedLine(const Polygon& line, Division division, const Warp& warp, bool mayDivide,
                                     double tolerance, int mostSpans) {
    const Room room = roomFor(division, mostSpans);
    for (int round = 0;; ++round) {
        const SampledFit fit = division.fit();
        std::vector<double> samples = pointsAt(line, fit.places());
        WarpedLine result{division, {}};
        if (!warped(samples, line.size, warp) || !fit.fit(samples, line.size, result.points))
            return std::nullopt;
        const std::vector<double> made = fit.at(result.points);
        std::vector<double> errors(fit.breaks().size() - 1);
        for (size_t i = 0; i < fit.places().size(); ++i) {
            const double off = kUnseen * distanceAt(&samples[i * line.size], &made[i * line.size], line.size);
            result.deviation = std::max(result.deviation, off);
            double& worst = errors[fit.partOf()[i]];
            worst = std::max(worst, off / tolerance);
        }
        result.isFull = 2 * division.knots.size() > room.most;
        if (!mayDivide || round == kRounds || !division.divide(fit, errors, room)) return result;
    }
}

/// Short spans where the warp does something small, but only if the others miss that.
std::optional<WarpedLine> warpedLine(const zq_spline& line, const Division& division, const Warp& warp,
                                     double tolerance, int mostSpans, std::span<const WarpFocus> foci) {
    const Polygon polygon = polygonOf(line);
    std::optional<WarpedLine> made = warpedLine(polygon, division, warp, true, tolerance, mostSpans);
    const std::vector<Sight> sights = sightsOn(line, foci);
    if (!made || !misses(line, made->points, sights, warp, tolerance)) return made;
    Division finer = division;
    for (const Sight& sight : sights)
        finer.focus(sight.at, sight.longest, static_cast<size_t>(mostSpans) + 1);
    return warpedLine(polygon, std::move(finer), warp, true, tolerance, mostSpans);
}

/// The edge's own division: whatever knots the surface has inside, both neighbours find the same.
Division neededKnots(const zq_spline& edge, double tolerance) {
    Polygon p = polygonOf(edge);
    const bool isPeriodic = edge.form == ZQ_FORM_PERIODIC;
    if (!isPeriodic) {
        clampStart(p), clampEnd(p);
        const RemovalBound bound(p.cvs, {edge.dim, edge.stride(), edge.rational > 0}, 1e-4 * tolerance);
        bound.enter(p);
        removeRedundant(p, bound.allowed());
    }
    return {p, isPeriodic};
}

/// A mesh of samples: lines along v side by side, each with the numbers of one place after the other.
struct Samples {
    int countU, countV, stride;
    std::vector<double> alongU;  ///< rows of one place in u
    std::vector<double> alongV;  ///< rows of one place in v
};

std::optional<Samples> sampled(const zq_surface& s, const SampledFit& u, const SampledFit& v,
                               const Warp& warp) {
    Samples result{
        static_cast<int>(u.places().size()), static_cast<int>(v.places().size()), s.stride(), {}, {}};
    const std::vector<double> rows = pointsAt(polygonOf(s, true), v.places());
    const Polygon lines{s.u.degree, s.u.spans, result.countV * s.stride(), s.u.knots,
                        transposed(rows, s.u.cvCount(), result.countV, s.stride())};
    result.alongU = pointsAt(lines, u.places());
    if (!warped(result.alongU, s.stride(), warp)) return std::nullopt;
    result.alongV = transposed(result.alongU, result.countV, result.countU, s.stride());
    return result;
}

/// Where a direction needs more knots: what it alone is off in each part, and by how much it turns tangents across both edges.
std::vector<double> errorsAlong(const SampledFit& along, const SampledFit& across,
                                const std::vector<double>& samples, const std::vector<double>& samplesAcross,
                                const Polygon& fit, int stride, bool hasEdges, double tolerance) {
    std::vector<double> errors(along.breaks().size() - 1);
    const size_t places = along.places().size(), others = across.places().size();
    const std::vector<double> made = along.at(fit);
    for (size_t i = 0; i < places; ++i) {
        double& worst = errors[along.partOf()[i]];
        for (size_t j = 0; j < others; ++j) {
            const size_t at = (i * others + j) * stride;
            worst = std::max(worst, kUnseen * distanceAt(&samples[at], &made[at], stride) / tolerance);
        }
    }
    if (!hasEdges) return errors;
    // Half of 0.01 degrees: both neighbours may turn.
    constexpr double kTurn = 0.87e-4;
    const int size = static_cast<int>(places) * stride;
    for (const bool atEnd : {false, true}) {
        const std::vector<double> slopes =
            atEnd ? across.slopeAtEnd(samplesAcross, size) : across.slopeAtStart(samplesAcross, size);
        Polygon fitted;
        if (!along.fit(slopes, stride, fitted)) continue;
        const std::vector<double> turned = along.at(fitted);
        double longest = 0;
        for (size_t i = 0; i < places; ++i) longest = std::max(longest, zq_v_len(&slopes[i * stride], 3));
        for (size_t i = 0; i < places; ++i) {
            const double length = zq_v_len(&slopes[i * stride], 3);
            if (!(length > 1e-6 * longest)) continue;
            double& worst = errors[along.partOf()[i]];
            worst = std::max(worst, zq_v_dist(&slopes[i * stride], &turned[i * stride], 3) / length / kTurn);
        }
    }
    return errors;
}

/// Moves the rows that hang on an edge so that it runs where its own fit does.
void putOnto(zq_surface& s, int edge, WarpedLine line, const Division& division, int rows) {
    const std::vector<double> more = line.division.missing(division);
    line.division.isPeriodic ? insertKnotsPeriodic(line.points, more) : insertKnots(line.points, more);
    const bool alongV = edge % 2, atEnd = edge == 1 || edge == 2;
    const int count = alongV ? s.v.cvCount() : s.u.cvCount(),
              last = (alongV ? s.u.cvCount() : s.v.cvCount()) - 1;
    for (int i = 0; i < count; ++i) {
        const auto cv = [&](int row) {
            const int across = atEnd ? last - row : row;
            return alongV ? s.cv(across, i) : s.cv(i, across);
        };
        double move[3];
        for (int c = 0; c < 3; ++c) move[c] = line.points.cv(i)[c] - cv(0)[c];
        for (int row = 0; row < rows; ++row)
            for (int c = 0; c < 3; ++c) cv(row)[c] += move[c];
    }
}

/// How far the surface is off at the samples.
double largestAt(const zq_surface& s, const SampledFit& u, const SampledFit& v, const Samples& samples) {
    const std::vector<double> rows = v.at(polygonOf(s, true));
    const Polygon lines{s.u.degree, s.u.spans, samples.countV * s.stride(), s.u.knots,
                        transposed(rows, s.u.cvCount(), samples.countV, s.stride())};
    const std::vector<double> made = u.at(lines);
    double most = 0;
    for (size_t i = 0; i < made.size(); i += s.stride())
        most = std::max(most, distanceAt(&samples.alongU[i], &made[i], s.stride()));
    return most;
}

/// Edges that are a point stay one to the last bit.
void closePoles(zq_surface& s, const zq_surface& like) {
    for (const bool v : {false, true})
        for (const int end : {1, 2}) {
            if (!((v ? like.v : like.u).pole & end)) continue;
            const int row = end == 1 ? 0 : (v ? s.v : s.u).cvCount() - 1, count = (v ? s.u : s.v).cvCount();
            const double* first = v ? s.cv(0, row) : s.cv(row, 0);
            for (int i = 1; i < count; ++i) {
                double* cv = v ? s.cv(i, row) : s.cv(row, i);
                for (int c = 0; c < 3; ++c) cv[c] = s.rational ? first[c] / first[3] * cv[3] : first[c];
            }
        }
}

using WarpedEdges = std::array<std::optional<WarpedLine>, 4>;
/// Those that there are.
WarpedEdges warpedEdges(const zq_surface& s, const Warp& warp, bool mayDivide, double tolerance,
                        int mostSpans, std::span<const WarpFocus> foci) {
    WarpedEdges edges;
    for (int e = 0; e < 4; ++e) {
        if ((e % 2 ? s.u : s.v).form == ZQ_FORM_PERIODIC) continue;
        const ZqOwned<zq_spline> edge(zq_bs_srf_e(&s, e));
        if (!edge) continue;
        const Division division = neededKnots(*edge, tolerance);
        edges[e] = mayDivide ? warpedLine(*edge, division, warp, tolerance / 2, mostSpans, foci)
                             : warpedLine(polygonOf(*edge), division, warp, false, tolerance / 2, mostSpans);
    }
    return edges;
}

/// Where a shape lies, if that is so far away that its own numbers would suffer.
std::optional<qxLinear::Vector> farAway(const std::vector<double>& cvs, int stride) {
    const auto at = [&](size_t i) { return qxLinear::Vector(&cvs[i]) / (stride == 4 ? cvs[i + 3] : 1); };
    const qxLinear::Vector first = at(0);
    double size = 0;
    for (size_t i = stride; i < cvs.size(); i += stride) size = std::max(size, (at(i) - first).length2());
    constexpr double kFar = 100;
    return size > 0 && first.length2() > kFar * kFar * size ? std::optional(first) : std::nullopt;
}

/// The shape is fitted at the origin, and put back.
template <class Shape>
ZqOwned<Shape> fitNearOrigin(const Shape& shape, const qxLinear::Vector& place, const Warp& warp,
                             WarpKnots knots, double tolerance, double& deviation, int mostSpans,
                             std::span<const WarpFocus> foci) {
    std::vector<WarpFocus> nearFoci(foci.begin(), foci.end());
    for (WarpFocus& focus : nearFoci) focus.at -= place;
    const ZqOwned<Shape> near(zq_copy(&shape));
    zq_translate(near.get(), (-place).data());
    const Warp there = [&](std::span<qxLinear::Point> points) {
        for (qxLinear::Point& point : points) point += place;
        if (!warp(points)) return false;
        for (qxLinear::Point& point : points) point -= place;
        return true;
    };
    ZqOwned<Shape> result = fitWarped(*near, there, knots, tolerance, deviation, mostSpans, nearFoci);
    if (result) zq_translate(result.get(), place.data());
    return result;
}

}  // namespace

ZqOwned<zq_surface> nurbs::fitWarped(const zq_surface& s, const Warp& warp, WarpKnots knots, double tolerance,
                                     double& deviation, int mostSpans, std::span<const WarpFocus> foci) {
    if (!isSound(&s) || s.dim != 3 || s.rational < 0 || !(tolerance > 0)) return nullptr;
    if (const auto place = farAway(s.cvs, s.stride()))
        return fitNearOrigin(s, *place, warp, knots, tolerance, deviation, mostSpans, foci);
    const auto isHopeless = [&](const std::optional<WarpedLine>& edge) {
        constexpr double kHopeless = 10;
        return edge && !edge->isFull && edge->deviation > kHopeless * tolerance;
    };
    WarpedEdges edges;
    if (knots != WarpKnots::Own) edges = warpedEdges(s, warp, true, tolerance, mostSpans, foci);
    // Where the warp has an edge, which no knots can follow, more of them would only take long.
    const bool hasEdge = std::ranges::any_of(edges, isHopeless);
    if (hasEdge) edges = warpedEdges(s, warp, false, tolerance, mostSpans, {});

    Division u(polygonOf(s, false), s.u.form == ZQ_FORM_PERIODIC),
        v(polygonOf(s, true), s.v.form == ZQ_FORM_PERIODIC);
    Room roomU = roomFor(u, mostSpans), roomV = roomFor(v, mostSpans);
    for (int e = 0; e < 4 && knots != WarpKnots::Own; ++e) {
        if ((e % 2 ? u : v).isPeriodic) continue;
        if (!edges[e]) return nullptr;
        (e % 2 ? v : u).unite(edges[e]->division);
    }
    std::vector<std::array<Sight, 2>> sights;
    if (knots == WarpKnots::AsNeeded && !hasEdge) sights = sightsOn(s, foci);
    for (int round = 0;; ++round) {
        const SampledFit alongU = u.fit(), alongV = v.fit();
        const std::optional<Samples> samples = sampled(s, alongU, alongV, warp);
        if (!samples) return nullptr;
        const int stride = s.stride();
        Polygon inU, inV;
        if (!alongU.fit(samples->alongU, samples->countV * stride, inU)) return nullptr;
        if (knots == WarpKnots::AsNeeded && !hasEdge && round < kRounds) {
            if (!alongV.fit(samples->alongV, samples->countU * stride, inV)) return nullptr;
            const std::vector<double> errorsU = errorsAlong(alongU, alongV, samples->alongU, samples->alongV,
                                                            inU, stride, !v.isPeriodic, tolerance),
                                      errorsV = errorsAlong(alongV, alongU, samples->alongV, samples->alongU,
                                                            inV, stride, !u.isPeriodic, tolerance);
            const bool moreU = u.divide(alongU, errorsU, roomU), moreV = v.divide(alongV, errorsV, roomV);
            if (moreU || moreV) continue;
        }
        const int columns = inU.cvCount();
        if (!alongV.fit(transposed(inU.cvs, samples->countV, columns, stride), columns * stride, inV))
            return nullptr;

        ZqOwned<zq_surface> result(
            zq_bld_srf(3, u.degree, v.degree, inU.spans, inV.spans, s.rational, s.u.form, s.v.form));
        if (!result) return nullptr;
        result->u.knots = std::move(inU.knots), result->v.knots = std::move(inV.knots);
        result->cvs = std::move(inV.cvs);
        for (int e = 0; e < 4; ++e) {
            if (!edges[e]) continue;
            const SampledFit& across = e % 2 ? alongU : alongV;
            putOnto(*result, e, *edges[e], e % 2 ? v : u,
                    e == 1 || e == 2 ? across.keptAtEnd() : across.keptAtStart());
        }
        if (!qx::areFinite(result->cvs)) return nullptr;
        if (misses(s, *result, sights, warp, tolerance)) {
            for (const auto& [inSightU, inSightV] : sights) {
                u.focus(inSightU.at, inSightU.longest, static_cast<size_t>(mostSpans) + 1);
                v.focus(inSightV.at, inSightV.longest, static_cast<size_t>(mostSpans) + 1);
            }
            roomU = roomFor(u, mostSpans), roomV = roomFor(v, mostSpans);
            sights.clear(), round = -1;
            continue;
        }
        closePoles(*result, s);
        deviation = kUnseen * largestAt(*result, alongU, alongV, *samples);
        zq_set_poleuv(result.get());
        return result;
    }
}

ZqOwned<zq_spline> nurbs::fitWarped(const zq_spline& spline, const Warp& warp, WarpKnots knots,
                                    double tolerance, double& deviation, int mostSpans,
                                    std::span<const WarpFocus> foci) {
    if (!isSound(&spline) || spline.dim != 3 || spline.rational < 0 || !(tolerance > 0)) return nullptr;
    if (const auto place = farAway(spline.cvs, spline.stride()))
        return fitNearOrigin(spline, *place, warp, knots, tolerance, deviation, mostSpans, foci);
    const bool isPeriodic = spline.form == ZQ_FORM_PERIODIC;
    const Division division(polygonOf(spline), isPeriodic);
    std::optional<WarpedLine> line =
        knots != WarpKnots::Own ? warpedLine(spline, division, warp, tolerance, mostSpans, foci)
                                : warpedLine(polygonOf(spline), division, warp, false, tolerance, mostSpans);
    if (!line || !qx::areFinite(line->points.cvs)) return nullptr;
    ZqOwned<zq_spline> result(zq_bs_copy(&spline));
    setPolygon(*result, std::move(line->points));
    deviation = line->deviation;
    return result;
}

bool nurbs::raiseDegrees(zq_surface& surface, int least) {
    const auto degree = [=](const zq_surface::Direction& d) {
        return d.form == ZQ_FORM_PERIODIC ? d.degree : std::max(least, d.degree);
    };
    return zq_srf_up_mu_mv(&surface, degree(surface.u), degree(surface.v)) == 0;
}

bool nurbs::raiseDegrees(zq_spline& spline, int least) {
    return spline.form == ZQ_FORM_PERIODIC || spline.degree >= least || zq_set_deg_bs(&spline, least) == 0;
}
