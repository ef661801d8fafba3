/*
 * Pairs the control points of a surface, or of a curve's sheet, across a plane and rebuilds one
 * half as the reflection of the other. The pairing is a SelfMirror: numbers i and sum - i belong
 * together, and the pairing of the knots follows from sum and degree. findSelfMirror chooses it by
 * trying the directions and the turns of a ring. pairKnots and keepLeadingPart may replace the
 * shape, and then the SelfMirror with it, so they have to run before mirrorHalf, which overwrites
 * the half that doesn't lead.
 */
#include "shapes/joints/self_mirror.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/distances/distances.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/cutting.h"
#include "shapes/curves/segments.h"
#include "shapes/joints/joined_rows.h"

using qxLinear::Plane;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// In C++ -1 % 8 is -1, so count is added before the second remainder: the result runs from 0 to
// count - 1.
int wrap(int i, int count) {
    return ((i % count) + count) % count;
}

/// How far it is from one knot to the next; on a ring, once round it.
std::vector<double> stepsOf(const zq_surface::Direction& d, const SelfMirror& how) {
    // Further steps of a ring only repeat its first ones, so they are left out here, and
    // mirrorKnots repeats them again.
    const int count = how.isRing ? how.count : d.knotCount() - 1;
    std::vector<double> steps(count);
    for (int i = 0; i < count; ++i) steps[i] = d.knots[i + 1] - d.knots[i];
    return steps;
}
/// Of the numbers of two steps that mirror each other, but for whole turns of a ring.
int sumOfSteps(const SelfMirror& how, int count) {
    // Control point i has the knots i to i + degree - 1, so the steps i to i + degree - 2. Where
    // it goes with sum - i, these swap in reverse order, and their numbers add up to sum + degree
    // - 2. With degree 3 and sum 0, point 0 is its own partner and its steps 0 and 1 trade places.
    return how.isRing ? how.sum + how.degree - 2 : count - 1;
}

/// Multiple knots have to mirror each other, or creases would.
bool hasMirroredKnots(const zq_surface::Direction& d, const SelfMirror& how) {
    const std::vector<double> steps = stepsOf(d, how);
    const int count = static_cast<int>(steps.size()), sum = sumOfSteps(how, count);
    // Only whether a step is zero matters here. Lengths that differ are evened out by mirrorKnots.
    for (int i = 0; i < count; ++i)
        if ((steps[i] > 0) != (steps[wrap(sum - i, count)] > 0)) return false;
    return true;
}

// Copies the steps of the leading half to the other one, adds up the knots anew and fits them into
// the old domain. A step that is its own partner keeps its length, whichever half leads.
void mirrorKnots(zq_surface::Direction& d, const SelfMirror& how, bool upperLeads) {
    std::vector<double> steps = stepsOf(d, how);
    const int count = static_cast<int>(steps.size()), sum = sumOfSteps(how, count);
    const std::vector<double> before = steps;
    for (int i = 0; i < count; ++i) {
        // As for points: those of the leading half stay.
        const int place = how.isRing ? wrap(2 * i - sum, 2 * count) : 2 * i - sum;
        const bool isUpper = how.isRing ? place > 0 && place < count : place > 0;
        if (isUpper != upperLeads) steps[i] = before[wrap(sum - i, count)];
    }
    // Knots that mirror each other already are spared the rounding of adding up and scaling.
    if (steps == before) return;
    const double start = d.start(), length = d.end() - start;
    std::vector<double> knots(d.knots.size());
    for (size_t i = 1; i < knots.size(); ++i) knots[i] = knots[i - 1] + steps[(i - 1) % count];
    // The domain begins at knot degree - 1 and ends spans later. In degree 1, knots 0, 1, 4 with
    // the lower half leading get the steps 1 and 1, and scaling by 2 makes them 0, 2, 4.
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
/// Nothing where others are nearer.
struct Fit {
    double apart = HUGE_VAL;
    bool isParted = false;
    bool hasHalves =
        false;  ///< else one would be folded onto the other, as of a curve in the plane, or on one side of it
};
Fit fitOf(const zq_surface& s, const SelfMirror& how, const Plane& plane, int rows, double best) {
    Fit fit{0, true};
    double across = 0, aside = 0;
    for (int row = 0; row < rows; ++row) {
        for (int i = 0; i < how.count; ++i) {
            const int other = how.partner(i);
            const Point a = placeAt(s, how.alongV, i, row), b = placeAt(s, how.alongV, other, row);
            const double heightA = plane.eval(a), heightB = plane.eval(b);
            const Vector way = b - a;
            // A point that is its own partner belongs on the plane, so its height counts. For a
            // pair only the shift along the plane does; their heights go into across and aside.
            fit.apart += other == i
                             ? std::abs(heightA)
                             : (way - Vector(plane.normal()) * dot(way, Vector(plane.normal()))).length();
            const bool lieOnIt = std::max(std::abs(heightA), std::abs(heightB)) <= ZQ_tol_dist;
            fit.isParted = fit.isParted && (other == i || lieOnIt || heightA * heightB < 0);
            if (other != i) across += std::abs(heightA - heightB), aside += std::abs(heightA + heightB);
        }
        // The sum can only grow, so a try that is no better than the best one ends early. NaN
        // fails this test too, and of equal tries the first one wins.
        if (!(fit.apart < best * rows * how.count)) return {};
    }
    constexpr double kHardly = 0.1;
    // Heights 3 and -3 add 6 to across and 0 to aside, heights 3 and 1 add 2 and 4. So pairs on
    // one side of the plane fail the first test. The second one compares two sums, which is why
    // apart becomes an average only afterwards.
    fit.hasHalves = across > (1 + 1e-6) * aside && across > kHardly * fit.apart;
    fit.apart /= rows * how.count;
    return fit;
}

/// Both ends of the rows lie in the same places, whatever form is noted.
bool closes(const zq_surface& s, bool alongV, int rows) {
    const auto& d = nurbs::directionOf(s, alongV);
    // With knots beyond the domain, the outer control points needn't be where the shape ends, and
    // comparing them would tell nothing.
    if (d.knots.front() != d.start() || d.knots.back() != d.end()) return false;
    for (int row = 0; row < rows; ++row)
        if (distance(placeAt(s, alongV, 0, row), placeAt(s, alongV, d.cvCount() - 1, row)) > ZQ_tol_dist)
            return false;
    return true;
}

}  // namespace

int SelfMirror::partner(int i) const {
    return isRing ? wrap(sum - i, count) : sum - i;
}

int SelfMirror::half(int i) const {
    if (!isRing) return 2 * i > sum ? 1 : 2 * i < sum ? -1 : 0;
    // Doubled numbers keep a middle between two points whole. On a ring of 8 with sum 0, points 0
    // and 4 get places 0 and 8, on the plane; 1 to 3 get 2 to 6, the upper half; 5 to 7 get 10 to
    // 14, the lower one.
    const int place = wrap(2 * i - sum, 2 * count);
    return place == 0 || place == count ? 0 : place < count ? 1 : -1;
}

bool SelfMirror::fits(const zq_surface& shape) const {
    const auto& d = nurbs::directionOf(shape, alongV);
    if (degree != d.degree) return false;
    const bool isPeriodic = d.form == ZQ_FORM_PERIODIC;
    // A sum equal to count pairs the same points as 0 but swaps the halves, so both ends of the
    // range are valid.
    if (isRing) return count == (isPeriodic ? d.spans : d.cvCount() - 1) && sum >= 0 && sum <= count;
    return !isPeriodic && count == d.cvCount() && sum == count - 1;
}

// Within one direction the smallest average distance wins. Between the two, one whose pairs are
// all parted by the plane goes before a nearer one where they aren't. A curve's sheet is judged
// along u by its first row alone.
std::optional<SelfMirror> findSelfMirror(const zq_surface& s, const Plane& plane, bool isCurve) {
    if (!nurbs::isSound(&s) || s.dim != 3 || s.rational < 0) return std::nullopt;
    std::optional<SelfMirror> best;
    Fit least;
    bool hasSeam = false;
    for (const bool v : {false, true}) {
        if (v && isCurve) break;
        const auto& d = nurbs::directionOf(s, v);
        const int rows = isCurve ? 1 : nurbs::directionOf(s, !v).cvCount();
        const bool isPeriodic = d.form == ZQ_FORM_PERIODIC;
        const bool closesHere = !isPeriodic && closes(s, v, rows);
        hasSeam |= closesHere;
        SelfMirror how{v, d.cvCount(), d.cvCount() - 1, isPeriodic || closesHere, d.degree};
        if (how.isRing) how.count = isPeriodic ? d.spans : d.cvCount() - 1;
        std::optional<SelfMirror> own;
        Fit nearest;
        for (int turn = 0; turn < (how.isRing ? how.count : 1); ++turn) {
            // On a closed ring of 8 the sums run from 1 to 8, not from 0 to 7. With 8, points 5 to
            // 7 are the upper half, as in an open row; with 0 they would be the lower one.
            if (how.isRing)
                how.sum = turn + closesHere;  // begun on the plane, its halves count as an open one's
            if (!hasMirroredKnots(d, how)) continue;
            const Fit fit = fitOf(s, how, plane, rows, nearest.apart);
            if (fit.apart < nearest.apart) nearest = fit, own = how;
        }
        if (!own) continue;
        const bool isBetter =
            !best || (nearest.isParted != least.isParted ? nearest.isParted : nearest.apart < least.apart);
        if (isBetter) best = own, least = nearest;
    }
    // Where the knots beside a seam have no partners, only pairs are left that would tear the ring apart.
    return !least.hasHalves || (hasSeam && !least.isParted) ? std::nullopt : best;
}

// Works in place, since it reads from the leading half, which it doesn't write, or from the very
// point it is about to write. The numbers in `how` are used as indices unchecked, so it has to fit
// the shape.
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
            // Taking away the height once puts a point on the plane, twice takes it to the other
            // side: 3 becomes 0 or -3.
            const Point made = place - normal * ((half == 0 ? 1 : 2) * plane.eval(place));
            double* cv = cvAt(s, how.alongV, i, row);
            const double weight = s.weightOf(cvAt(s, how.alongV, from, row));
            // Control points are stored multiplied by their weights, and the weight is the
            // partner's.
            for (int c = 0; c < 3; ++c) cv[c] = made[c] * weight;
            if (s.rational) cv[3] = weight;
        }
        // What a ring stores again behind its first count points has to follow them, or it would
        // come apart at the seam.
        const int all = nurbs::directionOf(s, how.alongV).cvCount();
        for (int i = how.count; i < all; ++i)
            std::copy_n(cvAt(s, how.alongV, i - how.count, row), stride, cvAt(s, how.alongV, i, row));
    }
    zq_boxdel(&s);
}

namespace {

/// How far a control point would go at most.
double movedByMirroring(const zq_surface& s, const SelfMirror& how, const Plane& plane) {
    // Tried on a copy, with the lower half leading. A shape that is symmetric already hardly
    // moves.
    const ZqOwned<zq_surface> mirrored(zq_srf_copy(&s));
    mirrorHalf(*mirrored, how, plane, false);
    double most = 0;
    for (int j = 0; j < s.v.cvCount(); ++j)
        for (int i = 0; i < s.u.cvCount(); ++i)
            most =
                std::max(most, distance(nurbs::controlPoint(s, i, j), nurbs::controlPoint(*mirrored, i, j)));
    return most;
}

/// Both halves begin on the plane and end there, at knots that part them: one of them can change while the other stays.
bool isPartedByPlane(const zq_surface& s, const SelfMirror& how, const Plane& plane, bool isCurve) {
    const auto& d = nurbs::directionOf(s, how.alongV);
    const int rows = isCurve ? 1 : nurbs::directionOf(s, !how.alongV).cvCount();
    int onPlane = 0;
    for (int i = 0; i < how.count; ++i) {
        if (how.half(i) != 0) continue;
        // Where all the knots of a control point coincide, the shape passes through it, and points
        // on one side don't affect the other. In degree 3 these are knots i, i + 1 and i + 2.
        if (d.knots[i + d.degree - 1] - d.knots[i] > ZQ_tol_knot) return false;
        for (int row = 0; row < rows; ++row)
            if (std::abs(plane.eval(placeAt(s, how.alongV, i, row))) > ZQ_tol_dist) return false;
        ++onPlane;
    }
    // A ring with an odd count has one such point, and one with an even count and an odd sum has
    // none; neither is parted in two.
    return onPlane == 2;
}

}  // namespace

// Works on a finer copy and takes it over only if its halves are parted by the plane or mirroring
// moves no control point beyond the tolerance. Otherwise shape and `how` stay as they were.
void pairKnots(zq_surface& s, SelfMirror& how, const Plane& plane, bool isCurve) {
    const auto& d = nurbs::directionOf(s, how.alongV);
    const auto keepsHalf = [&](const zq_surface& shape, const SelfMirror& its) {
        return isPartedByPlane(shape, its, plane, isCurve) ||
               movedByMirroring(shape, its, plane) <= ZQ_tol_dist;
    };
    if (!how.isRing || d.form == ZQ_FORM_PERIODIC || keepsHalf(s, how)) return;
    const ZqOwned<zq_spline> row(zq_bs_srf_e(&s, how.alongV ? 3 : 0));
    const CurveCutter cutter{.plane = plane};
    const CurveCuts cuts(*row, {&cutter, 1}, nullptr, ZQ_tol_dist);
    std::vector<double> places;
    for (const CurvePiece& piece : cuts.pieces()) places.push_back(cuts.find(piece)->from);
    // Each knot asks for another one at the point of the row nearest to its reflection. The first
    // span starts at the seam, so the place opposite the seam gets one as well.
    for (int span = 0; span < d.spans; ++span) {
        const double t = d.knots[d.degree - 1 + span];
        const Point place = nurbs::pointAt(*row, t);
        const Point opposite = place - Vector(plane.normal()) * (2 * plane.eval(place));
        double other = t;
        zq_cls_pt_bs(row.get(), opposite.data(), &other);
        places.insert(places.end(), {t, other});
    }
    const ZqOwned<zq_surface> finer(zq_srf_copy(&s));
    // Old knots are raised to the same multiplicity as new ones. If they stayed simple,
    // hasMirroredKnots would refuse a pair of which one is multiple.
    for (const double t : places)
        if (t > d.start() + ZQ_tol_knot && t < d.end() - ZQ_tol_knot)
            zq_srf_add_kn(t, d.degree, how.alongV, finer.get(), ZQ_tol_knot);
    const auto found = findSelfMirror(*finer, plane, isCurve);
    if (!found || !keepsHalf(*finer, *found)) return;
    how = *found;
    std::swap(s.u, finer->u), std::swap(s.v, finer->v), s.cvs.swap(finer->cvs);
    zq_boxdel(&s);
}

namespace {

/// Nothing where the plane crosses the curve more often.
std::optional<double> onlyCrossing(const zq_spline& curve, const Plane& plane) {
    const CurveCutter cutter{.plane = plane};
    const CurveCuts cuts(curve, {&cutter, 1}, nullptr, ZQ_tol_dist);
    // Two pieces mean one crossing, where the first piece ends.
    if (cuts.pieces().size() != 2) return std::nullopt;
    return cuts.find(cuts.pieces()[0])->to;
}

/// With the other half as its reflection: how far the one that leads comes to lie from the curve as it was drawn, as a share of its size.
double leadingHalfOff(const zq_surface& sheet, const SelfMirror& how, const Plane& plane, bool upperLeads,
                      const zq_spline& drawn) {
    const ZqOwned<zq_surface> mirrored(zq_srf_copy(&sheet));
    mirrorHalf(*mirrored, how, plane, upperLeads);
    const ZqOwned<zq_spline> whole = curveOf(*mirrored);
    // After mirrorHalf the knots are symmetric, so the halves meet in the middle of the domain,
    // wherever the drawn curve crosses the plane.
    const double middle = std::midpoint(whole->start(), whole->end());
    const ZqOwned<zq_spline> half(upperLeads ? MC_bs_segment(middle, whole->end(), whole.get())
                                             : MC_bs_segment(whole->start(), middle, whole.get()));
    const nurbs::Measured from(half.get()), to(&drawn);
    constexpr double kPrecise = 1e-4;
    const auto off =
        nurbs::largestDeviation(from, to, {.precision = kPrecise * to.size(), .withBeyond = true});
    // Without a measured deviation it is 0, which keepLeadingPart takes for a close match.
    return off ? off->distance / to.size() : 0;
}

ZqOwned<zq_spline> reflected(const zq_spline& curve, const Plane& plane) {
    ZqOwned<zq_spline> image(zq_bs_copy(&curve));
    for (int i = 0; i < image->cvCount(); ++i) {
        const Point place = nurbs::controlPoint(curve, i);
        const Point made = place - Vector(plane.normal()) * (2 * plane.eval(place));
        for (int c = 0; c < 3; ++c) image->cv(i)[c] = made[c] * curve.weight(i);
    }
    // Turned round, the image runs on from a part that ends on the plane, or leads up to one that
    // begins there.
    zq_bs_dir_rev(image.get());
    zq_boxdel(image.get());
    return image;
}

}  // namespace

// True also covers a sheet left as it is: when the leading half is near enough, there isn't just
// one crossing, joining fails, or the new curve comes no nearer to the drawn one.
bool keepLeadingPart(zq_surface& sheet, SelfMirror& how, const Plane& plane, bool upperLeads) {
    if (how.isRing) return true;
    const ZqOwned<zq_spline> drawn = curveOf(sheet);
    constexpr double kNear = 0.01;
    const double off = leadingHalfOff(sheet, how, plane, upperLeads, *drawn);
    if (off <= kNear) return true;
    const double start = drawn->start(), end = drawn->end();
    if (plane.eval(nurbs::pointAt(*drawn, start)) * plane.eval(nurbs::pointAt(*drawn, end)) > 0) return false;
    const auto crossing = onlyCrossing(*drawn, plane);
    constexpr double kAside = 0.05;  // else the halves are only unlike, and their control points stay
    // On a domain from 0 to 10, a crossing at 5.4 is within 0.5 of the middle and the curve stays;
    // one at 7 leads to a cut.
    if (!crossing || std::abs(*crossing - std::midpoint(start, end)) <= kAside * (end - start)) return true;
    const ZqOwned<zq_spline> part(upperLeads ? MC_bs_segment(*crossing, end, drawn.get())
                                             : MC_bs_segment(start, *crossing, drawn.get()));
    const ZqOwned<zq_spline> image = reflected(*part, plane);
    // It runs smoothly through the plane, unless it is a polyline.
    constexpr double kUpright = 1 - 1e-8;
    Vector place, way;
    zq_eval_bs_1(*crossing, drawn.get(), place.data(), way.data());
    // A curve and its reflection meet without a kink only where the curve stands upright on the
    // plane.
    const bool isSmooth =
        drawn->degree == 1 || std::abs(dot(way, Vector(plane.normal()))) >= kUpright * way.length();
    const ZqOwned<zq_spline> whole(MC_merge_with_continuity(upperLeads ? image.get() : part.get(),
                                                            upperLeads ? part.get() : image.get(),
                                                            isSmooth ? drawn->degree : drawn->degree - 1));
    const ZqOwned<zq_surface> made = whole ? sheetOf(*whole) : nullptr;
    if (!made) return true;
    const SelfMirror its{false, made->u.cvCount(), made->u.cvCount() - 1, false, made->u.degree};
    // One that leans there has to turn upright, and may lose more by that.
    if (leadingHalfOff(*made, its, plane, upperLeads, *drawn) >= off) return true;
    // The new sheet has other control points, so the pairing has to change along with it.
    how = its;
    std::swap(sheet.u, made->u), std::swap(sheet.v, made->v), sheet.cvs.swap(made->cvs);
    zq_boxdel(&sheet);
    return true;
}

// Compares parameters, not lengths along the curve. From 0 to 10, a crossing at 3 leaves 7 behind
// it, more than twice 3; one at 4 leaves 6, less than twice 4.
bool isLongerBehind(const zq_spline& curve, const Plane& plane) {
    constexpr double kMuch = 2;
    const auto crossing = onlyCrossing(curve, plane);
    return crossing && curve.end() - *crossing > kMuch * (*crossing - curve.start());
}
