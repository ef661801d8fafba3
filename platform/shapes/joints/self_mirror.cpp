#include "shapes/joints/self_mirror.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Plane;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

int wrap(int i, int count) {
    return ((i % count) + count) % count;
}

/// How far it is from one knot to the next; on a ring, of its spans alone.
std::vector<double> stepsOf(const zq_surface::Direction& d, bool isRing) {
    const auto first = d.knots.begin() + (isRing ? d.degree - 1 : 0);
    const int count = isRing ? d.spans : d.knotCount() - 1;
    std::vector<double> steps(count);
    for (int i = 0; i < count; ++i) steps[i] = first[i + 1] - first[i];
    return steps;
}
/// The step that mirrors another one.
int partnerOfStep(const SelfMirror& how, int step, int count) {
    return how.isRing ? wrap(how.sum - how.degree - step, count) : count - 1 - step;
}

/// Multiple knots have to mirror each other, or creases would.
bool hasMirroredKnots(const zq_surface::Direction& d, const SelfMirror& how) {
    const std::vector<double> steps = stepsOf(d, how.isRing);
    const int count = static_cast<int>(steps.size());
    for (int i = 0; i < count; ++i)
        if ((steps[i] > 0) != (steps[partnerOfStep(how, i, count)] > 0)) return false;
    return true;
}

void mirrorKnots(zq_surface::Direction& d, const SelfMirror& how, bool upperLeads) {
    std::vector<double> steps = stepsOf(d, how.isRing);
    const int count = static_cast<int>(steps.size());
    const std::vector<double> before = steps;
    for (int i = 0; i < count; ++i) {
        const int other = partnerOfStep(how, i, count);
        // As for points: those of the leading half stay.
        const int place = how.isRing ? wrap(2 * i + how.degree - how.sum, 2 * count) : 2 * i - (count - 1);
        const bool isUpper = how.isRing ? place > 0 && place < count : place > 0;
        if (isUpper != upperLeads) steps[i] = before[other];
    }
    if (steps == before) return;
    const double start = d.start(), length = d.end() - start;
    const int first = how.isRing ? d.degree - 1 : 0;
    std::vector<double> knots(d.knots.size());
    knots[first] = 0;
    for (int i = 0; i < count; ++i) knots[first + i + 1] = knots[first + i] + steps[i];
    const double period = how.isRing ? knots[first + count] : 0;
    for (int i = 0; how.isRing && i < first; ++i) {
        knots[first - 1 - i] = knots[first + count - 1 - i] - period;
        knots[first + count + 1 + i] = knots[first + 1 + i] + period;
    }
    const double from = knots[d.degree - 1], scale = length / (knots[d.degree - 1 + d.spans] - from);
    for (double& knot : knots) knot = start + (knot - from) * scale;
    d.knots = std::move(knots);
}

double* cvAt(zq_surface& s, bool alongV, int i, int row) {
    return alongV ? s.cv(row, i) : s.cv(i, row);
}
Point placeAt(const zq_surface& s, bool alongV, int i, int row) {
    return alongV ? nurbs::controlPoint(s, row, i) : nurbs::controlPoint(s, i, row);
}

/// How far partners are from standing opposite each other, on the average, and whether the plane lies between all of them.
struct Fit {
    double apart = HUGE_VAL;
    bool isParted = false;
};
Fit fitOf(const zq_surface& s, const SelfMirror& how, const Plane& plane, int rows) {
    Fit fit{0, true};
    for (int row = 0; row < rows; ++row)
        for (int i = 0; i < how.count; ++i) {
            const int other = how.partner(i);
            const Point a = placeAt(s, how.alongV, i, row), b = placeAt(s, how.alongV, other, row);
            const double heightA = plane.eval(a), heightB = plane.eval(b);
            const Vector way = b - a;
            fit.apart += other == i
                             ? std::abs(heightA)
                             : (way - Vector(plane.normal()) * dot(way, Vector(plane.normal()))).length();
            fit.isParted = fit.isParted && (other == i || heightA * heightB < 0);
        }
    fit.apart /= rows * how.count;
    return fit;
}

}  // namespace

int SelfMirror::partner(int i) const {
    return isRing ? wrap(sum - i, count) : sum - i;
}

int SelfMirror::half(int i) const {
    if (!isRing) return 2 * i > sum ? 1 : 2 * i < sum ? -1 : 0;
    const int place = wrap(2 * i - sum, 2 * count);
    return place == 0 || place == count ? 0 : place < count ? 1 : -1;
}

bool SelfMirror::fits(const zq_surface& shape) const {
    const auto& d = nurbs::directionOf(shape, alongV);
    if (degree != d.degree || isRing != (d.form == ZQ_FORM_PERIODIC)) return false;
    if (isRing) return count == d.spans && sum >= 0 && sum < count;
    return count == d.cvCount() && sum == count - 1;
}

std::optional<SelfMirror> findSelfMirror(const zq_surface& s, const Plane& plane, bool isCurve) {
    if (!nurbs::isSound(&s) || s.dim != 3 || s.rational < 0) return std::nullopt;
    std::optional<SelfMirror> best;
    Fit least;
    for (const bool v : {false, true}) {
        if (v && isCurve) break;
        const auto& d = nurbs::directionOf(s, v);
        const int rows = isCurve ? 1 : nurbs::directionOf(s, !v).cvCount();
        SelfMirror how{v, d.cvCount(), d.cvCount() - 1, d.form == ZQ_FORM_PERIODIC, d.degree};
        if (how.isRing) how.count = d.spans;
        std::optional<SelfMirror> own;
        Fit nearest;
        for (int turn = 0; turn < (how.isRing ? how.count : 1); ++turn) {
            if (how.isRing) how.sum = turn;
            if (!hasMirroredKnots(d, how)) continue;
            const Fit fit = fitOf(s, how, plane, rows);
            if (fit.apart < nearest.apart) nearest = fit, own = how;
        }
        if (!own) continue;
        const bool isBetter =
            !best || (nearest.isParted != least.isParted ? nearest.isParted : nearest.apart < least.apart);
        if (isBetter) best = own, least = nearest;
    }
    return best;
}

void mirrorHalf(zq_surface& s, const SelfMirror& how, const Plane& plane, bool upperLeads) {
    mirrorKnots(nurbs::directionOf(s, how.alongV), how, upperLeads);
    const int rows = nurbs::directionOf(s, !how.alongV).cvCount(), stride = s.stride();
    const Vector normal(plane.normal());
    for (int row = 0; row < rows; ++row) {
        for (int i = 0; i < how.count; ++i) {
            const int half = how.half(i);
            if (half == (upperLeads ? 1 : -1)) continue;
            const int from = how.partner(i);
            const Point place = placeAt(s, how.alongV, from, row);
            const Point made = place - normal * ((half == 0 ? 1 : 2) * plane.eval(place));
            double* cv = cvAt(s, how.alongV, i, row);
            const double weight = s.weightOf(cvAt(s, how.alongV, from, row));
            for (int c = 0; c < 3; ++c) cv[c] = made[c] * weight;
            if (s.rational) cv[3] = weight;
        }
        const int all = nurbs::directionOf(s, how.alongV).cvCount();
        for (int i = how.count; i < all; ++i)
            std::copy_n(cvAt(s, how.alongV, i - how.count, row), stride, cvAt(s, how.alongV, i, row));
    }
    zq_boxdel(&s);
}
