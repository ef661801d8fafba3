#include "shapes/scans/scan_misfit.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/records.h"
#include "shapes/scans/scan_windows.h"

namespace {

constexpr int kMostParts = 8;     // of a span, in each direction
constexpr double kFewPoints = 4;  // in a part

/// So many deviations off is none of so many means by chance.
double sureAmong(double means) {
    return 1 + std::sqrt(2 * std::log(means));
}

/// The inner points that lie on the surface, and not on what goes on beyond it.
bool countsInside(const ScanPoint& point) {
    return point.weight > 0 && point.rim == ScanRim::Inside && point.neighbourAt < 0;
}

/// What the parts of spans tell, one after the other.
struct Verdict {
    explicit Verdict(const zq_surface& surface)
        : needsKnot{std::vector<char>(surface.u.spans), std::vector<char>(surface.v.spans)} {}

    double most = 0;
    std::array<std::vector<char>, 2> needsKnot;  ///< for each span along u, and along v
};

// ---- Over the surface

/// Heights in a small part of a span.
struct HeightsInPart {
    double weight = 0, sum = 0, squares = 0;
    double x = 0, y = 0, xx = 0, xy = 0, yy = 0, xh = 0, yh = 0;

    void add(double weightOfIt, double atX, double atY, double height) {
        weight += weightOfIt, sum += weightOfIt * height, squares += weightOfIt * height * height;
        x += weightOfIt * atX, y += weightOfIt * atY, xh += weightOfIt * atX * height;
        xx += weightOfIt * atX * atX, xy += weightOfIt * atX * atY, yy += weightOfIt * atY * atY;
        yh += weightOfIt * atY * height;
    }
    /// Of the plane through them.
    std::array<double, 2> slopes() const {
        const double a = xx - x * x / weight, b = xy - x * y / weight, c = yy - y * y / weight;
        const double u = xh - x * sum / weight, v = yh - y * sum / weight, area = a * c - b * b;
        constexpr double kLine = 1e-9;
        if (!(area > kLine * a * c)) return {};
        return {(c * u - b * v) / area, (a * v - b * u) / area};
    }
    /// Their square about that plane: what the surface is off by slopes, noise doesn't.
    double noise2() const {
        const auto [alongX, alongY] = slopes();
        const double level = squares - sum * sum / weight - alongX * (xh - x * sum / weight) -
                             alongY * (yh - y * sum / weight);
        return std::max(0., level) / weight;
    }
};

/// The parts of a span, by rows.
using SpanHeights = std::array<std::array<HeightsInPart, kMostParts>, kMostParts>;

std::vector<SpanHeights> heightsInSpans(const zq_surface& surface, std::span<const ScanPoint> points,
                                        int parts) {
    const auto placeIn = [=](const zq_surface::Direction& d, double t) {
        const int span = spanOf(d, t);
        const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
        return (t - from) / (to - from) * parts;
    };
    constexpr double kBeside = 0.137;  // rows of points: see scanOffs()
    const auto partAt = [=](double place) { return qx::wholeWithin(place + kBeside, 0, parts - 1); };
    std::vector<SpanHeights> spans(size_t(surface.u.spans) * surface.v.spans);
    for (const ScanPoint& point : points) {
        if (!countsInside(point)) continue;
        const double x = placeIn(surface.u, point.u), y = placeIn(surface.v, point.v);
        const int i = partAt(x), j = partAt(y);
        spans[spanOf(surface, point.u, point.v)][j][i].add(point.weight, x - i - 0.5, y - j - 0.5,
                                                           point.height);
    }
    return spans;
}

/// A quarter of all parts have less. Where points are few, bends of the surface pass for noise in many parts, but not in all.
double usualNoise2(const std::vector<SpanHeights>& spans) {
    std::vector<float> noises;
    for (const SpanHeights& span : spans)
        for (const auto& row : span)
            for (const HeightsInPart& part : row)
                if (part.weight > 2 * kFewPoints) noises.push_back(float(part.noise2()));
    if (noises.empty()) return 0;
    const auto quarter = noises.begin() + noises.size() / 4;
    std::nth_element(noises.begin(), quarter, noises.end());
    return *quarter;
}

/// How much the means of columns (0) and rows (1) are off.
std::array<double, 2> changesOf(const SpanHeights& span) {
    HeightsInPart sums[2][kMostParts];
    for (int j = 0; j < kMostParts; ++j)
        for (int i = 0; i < kMostParts; ++i)
            for (HeightsInPart* sum : {&sums[0][i], &sums[1][j]})
                sum->sum += span[j][i].sum, sum->weight += span[j][i].weight;
    std::array<double, 2> changes = {};
    for (const int direction : {0, 1})
        for (const HeightsInPart& sum : sums[direction])
            if (sum.weight > 0) changes[direction] += std::pow(sum.sum / sum.weight, 2);
    return changes;
}

/// In each span, as far as the windows tell that lie there. On an outline its noise tells where the surface ends.
std::vector<double> offInWindows(const zq_surface& surface, std::span<const ScanPoint> points) {
    const zq_surface::Direction &u = surface.u, &v = surface.v;
    std::vector<double> worst(size_t(u.spans) * v.spans);
    if (haveOutline(points)) return worst;
    const auto shareOf = [](const zq_surface::Direction& d, double t) {
        return (t - d.start()) / (d.end() - d.start());
    };
    std::vector<ScanHeight> heights;
    for (const ScanPoint& point : points)
        if (point.neighbourAt < 0)
            heights.push_back({shareOf(u, point.u), shareOf(v, point.v), point.height, point.weight});
    for (const ScanOff& off : scanOffs(std::move(heights))) {
        double& most = worst[spanOf(surface, std::lerp(u.start(), u.end(), off.x),
                                    std::lerp(v.start(), v.end(), off.y))];
        most = std::max(most, off.much);
    }
    return worst;
}

double rootMeanSquare(std::span<const ScanPoint> points) {
    double squares = 0, weights = 0;
    for (const ScanPoint& point : points)
        if (countsInside(point))
            squares += point.weight * point.height * point.height, weights += point.weight;
    return weights > 0 ? std::sqrt(squares / weights) : 0;
}

void lookOverSurface(const zq_surface& surface, std::span<const ScanPoint> points, double tolerance,
                     Verdict& verdict) {
    // With few spans, a fit can have nothing left in the mean of as many parts as it has control points.
    constexpr int kFewSpans = 2;
    const int parts = std::min(surface.u.spans, surface.v.spans) <= kFewSpans ? kMostParts : kMostParts / 2;
    const std::vector<SpanHeights> spans = heightsInSpans(surface, points, parts);
    const std::vector<double> inWindows = offInWindows(surface, points);
    const double usual2 = usualNoise2(spans), sure = sureAmong(double(spans.size()) * parts * parts);
    bool canTell = false;
    for (size_t number = 0; number < spans.size(); ++number) {
        double most = inWindows[number];
        for (const auto& row : spans[number])
            for (const HeightsInPart& part : row) {
                if (part.weight <= kFewPoints) continue;
                canTell = true;
                const double deviation = std::sqrt(std::max(part.noise2(), usual2) / part.weight);
                most = std::max(most, std::abs(part.sum / part.weight) - sure * deviation);
            }
        verdict.most = std::max(verdict.most, most);
        if (most <= tolerance) continue;
        const auto [alongU, alongV] = changesOf(spans[number]);
        if (alongU >= alongV / 2) verdict.needsKnot[0][number % surface.u.spans] = 1;
        if (alongV >= alongU / 2) verdict.needsKnot[1][number / surface.u.spans] = 1;
    }
    if (!canTell) verdict.most = rootMeanSquare(points);
}

// ---- Along the sides that lie on an outline

/// Of values in a row, without what changes slowly: each beside the mean of its neighbours.
double rowNoise2(const std::vector<const ScanPoint*>& row, double ScanPoint::*value) {
    double sum = 0;
    for (size_t i = 1; i + 1 < row.size(); ++i)
        sum += std::pow(row[i - 1]->*value - 2 * row[i]->*value + row[i + 1]->*value, 2);
    return row.size() > 2 ? sum / 6 / double(row.size() - 2) : 0;
}

/// Over the surface and across the side.
void lookAlongSide(const zq_surface& surface, std::span<const ScanPoint> points, ScanRim rim, bool atEnd,
                   double tolerance, Verdict& verdict) {
    const int direction = rim == ScanRim::ConstantU;
    const zq_surface::Direction &along = direction ? surface.v : surface.u,
                                &across = direction ? surface.u : surface.v;
    const auto on = direction ? &ScanPoint::v : &ScanPoint::u,
               off = direction ? &ScanPoint::u : &ScanPoint::v;
    std::vector<const ScanPoint*> side;
    for (const ScanPoint& point : points)
        if (point.weight > 0 && point.rim == rim && point.*off == (atEnd ? across.end() : across.start()))
            side.push_back(&point);
    std::ranges::sort(side, {}, [=](const ScanPoint* point) { return point->*on; });
    // As many as have enough points to tell
    const int parts =
        std::clamp(int(double(side.size()) / (kFewPoints + 2) / along.spans), 1, kMostParts / 2);
    struct Sum {
        double count = 0, sum = 0;
    };
    for (const auto value : {&ScanPoint::height, &ScanPoint::aside}) {
        std::vector<Sum> sums(size_t(along.spans) * parts);
        for (const ScanPoint* point : side) {
            const int span = spanOf(along, point->*on);
            const double from = along.knots[along.degree - 1 + span], to = along.knots[along.degree + span];
            const int part = qx::wholeWithin((point->*on - from) / (to - from) * parts, 0, parts - 1);
            Sum& sum = sums[size_t(span) * parts + part];
            ++sum.count, sum.sum += point->*value;
        }
        constexpr double kSides = 8;  // both ways
        const double noise2 = rowNoise2(side, value), sure = sureAmong(kSides * double(sums.size()));
        for (size_t i = 0; i < sums.size(); ++i) {
            const auto [count, sum] = sums[i];
            if (count <= kFewPoints) continue;
            const double most = std::abs(sum / count) - sure * std::sqrt(noise2 / count);
            verdict.most = std::max(verdict.most, most);
            if (most > tolerance) verdict.needsKnot[direction][i / parts] = 1;
        }
    }
}

}  // namespace

int spanOf(const zq_surface::Direction& direction, double t) {
    return nurbs::findSpan(direction.knots.data(), direction.degree, direction.spans, t);
}

size_t spanOf(const zq_surface& surface, double u, double v) {
    return size_t(spanOf(surface.v, v)) * surface.u.spans + spanOf(surface.u, u);
}

ScanMisfit scanMisfit(const zq_surface& surface, std::span<const ScanPoint> points, double tolerance) {
    Verdict verdict(surface);
    lookOverSurface(surface, points, tolerance, verdict);
    if (haveOutline(points))
        for (const ScanRim rim : {ScanRim::ConstantU, ScanRim::ConstantV})
            for (const bool atEnd : {false, true})
                lookAlongSide(surface, points, rim, atEnd, tolerance, verdict);

    ScanMisfit misfit{verdict.most, {}};
    for (const int direction : {0, 1}) {
        const zq_surface::Direction& d = direction ? surface.v : surface.u;
        for (int span = 0; span < d.spans; ++span)
            if (verdict.needsKnot[direction][span])
                misfit.knots[direction].push_back((d.knots[d.degree - 1 + span] + d.knots[d.degree + span]) /
                                                  2);
    }
    return misfit;
}
