/*
 * Measures, repairs, refines, rebuilds and cuts spline surfaces, mostly in one parameter direction
 * at a time that a flag selects. Rebuilding fits new surfaces to the old one with more and more
 * spans until one is near enough, and only then replaces the contents of the caller's surface.
 * Repairs need nothing but matching array sizes, whereas refining asks for a sound surface.
 * Cutting at creases takes the surface over, moves the seam of a ring into a crease where that
 * helps, and then cuts in u and afterwards in v.
 */
#include "shapes/surfaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "base/linear/points.h"
#include "base/linear/shapes.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/steady_surface.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/knots/spline_knots.h"
#include "shapes/offsets/offset_surface.h"

using nurbs::directionOf;

// The diagonal of the box around the control points. With positive weights no two points of the
// surface are farther apart, but the true size may be smaller.
double MS_hull_size(const zq_surface& surface) {
    qxLinear::Range3d box;
    for (int j = 0; j < surface.v.cvCount(); ++j)
        for (int i = 0; i < surface.u.cvCount(); ++i) box.include(nurbs::controlPoint(surface, i, j));
    return distance(box.min(), box.max());
}

bool MS_has_area(const zq_surface& surface, double angle) {
    // Not at knots, where symmetric surfaces may have a fold.
    const int countU = 2 * surface.u.spans + 3, countV = 2 * surface.v.spans + 3;
    // With one span there are five samples in u, at 0.086, 0.286 and so on up to 0.886 of the
    // range, so the ends, where a pole may lie, are left out as well.
    for (int i = 0; i < countU; ++i)
        for (int j = 0; j < countV; ++j) {
            double point[3], alongU[3], alongV[3];
            if (zq_eval2_1(std::lerp(surface.u.start(), surface.u.end(), (i + 0.43) / countU),
                           std::lerp(surface.v.start(), surface.v.end(), (j + 0.57) / countV), &surface,
                           point, alongU, alongV) != 0)
                continue;
            const qxLinear::Vector u(alongU), v(alongV);
            // The product's length is the sine of the angle times both lengths, so `angle` is
            // compared with a sine and the surface's size doesn't matter. A vanishing derivative
            // gives 0 > 0 and never counts. One good sample settles it.
            if (cross(u, v).length() > angle * u.length() * v.length()) return true;
        }
    return false;
}

/// `visit` gets the numbers in u and v of each control point along one end.
template <class Visit>
static void atEndOf(const zq_surface& surface, bool inV, bool atEnd, const Visit& visit) {
    // `inV` names the direction whose end is meant, so the loop runs along the other one: an end
    // of v is a row of points in u.
    const int end = atEnd ? directionOf(surface, inV).cvCount() - 1 : 0;
    for (int i = 0; i < directionOf(surface, !inV).cvCount(); ++i) visit(inV ? i : end, inV ? end : i);
}

bool MS_has_pole(const zq_surface& surface, bool inV, bool atEnd, double within) {
    if (directionOf(surface, inV).form == ZQ_FORM_PERIODIC) return false;
    const int end = atEnd ? directionOf(surface, inV).cvCount() - 1 : 0;
    // All points are measured against this one, so two others may lie up to twice `within` apart.
    const auto first = nurbs::controlPoint(surface, inV ? 0 : end, inV ? end : 0);
    bool isPole = true;
    atEndOf(surface, inV, atEnd,
            [&](int i, int j) { isPole &= distance(nurbs::controlPoint(surface, i, j), first) <= within; });
    return isPole;
}

void MS_close_pole(zq_surface& surface, bool inV, bool atEnd) {
    // The plain mean of the places: each point counts the same, whatever its weight.
    qxLinear::Vector middle;
    atEndOf(surface, inV, atEnd, [&](int i, int j) {
        middle += qxLinear::Vector(nurbs::controlPoint(surface, i, j).data()) /
                  directionOf(surface, !inV).cvCount();
    });
    atEndOf(surface, inV, atEnd, [&](int i, int j) {
        double* const cv = surface.cv(i, j);
        // Multiplied by the point's own weight, as stored points are. The weights themselves stay.
        for (int c = 0; c < 3; ++c) cv[c] = middle[c] * surface.weightOf(cv);
    });
    zq_boxdel(&surface);
}

zq_snode* MS_find_snode_less_or_equal(zq_surface* surface, bool alongV, double t) {
    if (!nurbs::isMesh(surface)) return nullptr;
    const zq_surface::Direction& d = directionOf(*surface, alongV);
    // The search stops behind the end knot, so a parameter beyond the end finds the last node.
    // Degree 3 with knots 0, 0, 0, 1, 2, 2, 2 has five knots up to there: t = 0.5 finds 3 - 3 = 0,
    // t = 1 finds 1, and t = 2 or more finds 2. Parameters before the start, and NaN, give null.
    const auto end = d.knots.begin() + d.degree + d.spans;
    const int at = static_cast<int>(std::upper_bound(d.knots.begin(), end, t) - d.knots.begin()) - d.degree;
    return at < 0 || !(t >= d.start()) ? nullptr : zq_cv_node(surface, alongV ? 0 : at, alongV ? at : 0);
}

int MS_set_formuv(zq_surface* surface, double tolerance) {
    // Locals take the answers first, so both forms stay as they were when the query fails.
    int u, v;
    if (zq_q_srfp(surface, ZQ_tol_knot, tolerance, &u, &v) != 0) return -1;
    surface->u.form = static_cast<ZqForm>(u);
    surface->v.form = static_cast<ZqForm>(v);
    return 0;
}

namespace {

constexpr int kLeaveAsIs = -2;

int open(zq_surface* surface, bool v) {
    if (!surface) return -1;
    if (directionOf(*surface, v).form != ZQ_FORM_PERIODIC) return 0;
    // The direction that is asked for gets 0, and the other one the value that leaves it alone.
    return zq_srf_mek(surface, v ? kLeaveAsIs : 0, v ? 0 : kLeaveAsIs);
}

int raise(zq_surface* surface, bool v, int degree) {
    if (!surface) return -1;
    // A degree only rises: asking for 2 where it is 3 keeps 3. The other direction passes its own
    // degree and doesn't change.
    const int degreeU = v ? surface->u.degree : std::max(degree, surface->u.degree);
    const int degreeV = v ? std::max(degree, surface->v.degree) : surface->v.degree;
    return zq_srf_up_mu_mv(surface, degreeU, degreeV);
}

}  // namespace

int MS_periodic_convert_to_open_U(zq_surface* surface) {
    return open(surface, false);
}
int MS_periodic_convert_to_open_V(zq_surface* surface) {
    return open(surface, true);
}
int MS_raise_degree_U(zq_surface* surface, int degree) {
    return raise(surface, false, degree);
}
int MS_raise_degree_V(zq_surface* surface, int degree) {
    return raise(surface, true, degree);
}

namespace {

// Limits the directions whose number of spans is searched for. Numbers that the caller gives are
// limited by `kMostPatches` instead.
constexpr int kMostSpans = 256;
constexpr double kMostPatches = 1e6;  ///< that somebody can ask for

using Direction = zq_surface::Direction;
using Layout = Direction (*)(const Direction& own, nurbs::EvenSpans even);

/// So many even spans between neighbouring knots, at which it is as rough as the direction may be: what isn't smooth is never met by
/// simple knots, however many there are.
Direction withJoints(const Direction& own, nurbs::EvenSpans even) {
    // No spans asked for means that the direction keeps its own degree and knots.
    if (even.spans < 1) return own;
    Direction made = own;
    made.degree = even.degree;
    made.knots.assign(even.degree, own.start());
    // Walks from one distinct knot to the next. Degree 3 with knots 0, 0, 0, 1, 2, 2, 2 and two
    // even spans becomes 0, 0, 0, 0.5, 1, 1.5, 2, 2, 2, which is four spans.
    for (int i = own.degree - 1, next = i; i < own.degree - 1 + own.spans; i = next) {
        const double from = own.knots[i];
        while (next < own.degree - 1 + own.spans && own.knots[next] == from) ++next;
        const double to = own.knots[next];
        for (int k = 1; k < even.spans; ++k) made.knots.push_back(std::lerp(from, to, 1. * k / even.spans));
        const auto copies = static_cast<int>(std::ranges::count(own.knots, to));
        // A knot of multiplicity m leaves degree minus m continuous derivatives, and the new
        // degree must allow the same break. A double knot at degree 3 leaves one, so degree 5
        // needs 5 - 1 = 4 copies. The end gets as many copies as the degree, to be clamped.
        const int smoothness = std::max(own.degree - copies, 0);
        made.knots.insert(made.knots.end(),
                          to == own.end() ? even.degree : std::max(even.degree - smoothness, 1), to);
    }
    // Follows from the number of knots being spans + 2 * degree - 1.
    made.spans = static_cast<int>(made.knots.size()) - 2 * even.degree + 1;
    if (own.form == ZQ_FORM_PERIODIC) nurbs::repeatKnots(made.knots, made.degree, made.spans);
    return made;
}

/// With more spans where they aren't given, until it is near enough. Null where that takes too many.
ZqOwned<zq_surface> nearest(const zq_surface& surface, Layout layout, std::array<nurbs::EvenSpans, 2> even,
                            const std::array<bool, 2>& grows, double tolerance) {
    double deviation = 0;
    const auto fit = [&](const std::array<nurbs::EvenSpans, 2>& spans, double& off) -> ZqOwned<zq_surface> {
        Direction u = layout(surface.u, spans[0]), v = layout(surface.v, spans[1]);
        if ((grows[0] && u.spans > kMostSpans) || (grows[1] && v.spans > kMostSpans)) return nullptr;
        // Only a pattern of degrees, forms and knots for the fit. It is not rational, and its
        // control points are never set here.
        const ZqOwned<zq_surface> like(
            zq_bld_srf(3, u.degree, v.degree, u.spans, v.spans, 0, u.form, v.form));
        if (!like) return nullptr;
        like->u.knots = std::move(u.knots), like->v.knots = std::move(v.knots);
        return nurbs::fitLike(*like, nurbs::functionOf(surface), off);
    };
    const auto grown = [&](int d) {
        auto more = even;
        // A third more, rounded up, so at least one: 1, 2, 3, 4, 6, 8 and so on. The steady growth
        // ends the search, as `fit` gives null beyond `kMostSpans`.
        if (grows[d]) more[d].spans += (more[d].spans + 2) / 3;
        return more;
    };
    ZqOwned<zq_surface> best = fit(even, deviation);
    // With both numbers given there is nothing to search: the one fit is near enough or it isn't.
    if (!grows[0] && !grows[1]) return deviation <= tolerance ? std::move(best) : nullptr;
    while (best && deviation > tolerance) {
        // More spans go to the direction that gains more by them, or to both where neither does alone.
        constexpr double kGain = 0.9;
        const double before = deviation;
        best = nullptr;
        auto next = even;
        for (const int d : {0, 1}) {
            double off = 0;
            ZqOwned<zq_surface> tried = grows[d] ? fit(grown(d), off) : nullptr;
            // A trial must get below 0.9 of the deviation before this round and also beat the
            // other direction's trial. From 1.0, a trial in u with 0.8 is taken and one in v with
            // 0.85 isn't; 0.95 in both takes neither.
            if (tried && off < std::min(deviation, kGain * before))
                best = std::move(tried), deviation = off, next = grown(d);
        }
        if (!best) {
            // Takes the larger number in each direction that grows. This fit is accepted even if
            // it is no better, since only more spans can lead on from here.
            next = {grown(0)[0], grown(1)[1]};
            best = fit(next, deviation);
        }
        even = next;
    }
    // A direction that grew early may need fewer spans now that the other one has grown. Halving
    // goes 6, 3, 1 while the fit stays within the tolerance, and the last good surface is kept.
    for (const int d : {0, 1})
        while (best && grows[d] && even[d].spans > 1) {
            auto fewer = even;
            fewer[d].spans /= 2;
            ZqOwned<zq_surface> tried = fit(fewer, deviation);
            if (!tried || deviation > tolerance) break;
            best = std::move(tried), even = fewer;
        }
    return best;
}

}  // namespace

int MS_rebuild_surface(zq_surface* surface, double tolerance, int degreeU, int degreeV, int spansU,
                       int spansV, int directions) {
    if (!nurbs::isSound(surface) || surface->dim != 3 || directions < 1 || directions > 3 ||
        std::isnan(tolerance))
        return -1;
    const int degrees[] = {degreeU, degreeV}, given[] = {spansU, spansV};
    std::array<nurbs::EvenSpans, 2> kinds;
    std::array<bool, 2> grows{};
    for (const int d : {0, 1}) {
        // Bit 1 selects u and bit 2 selects v, so 3 means both. A number of spans below 1 leaves
        // it to the search, which starts at one.
        if (!(directions & (d + 1))) continue;
        if (degrees[d] < 1 || degrees[d] > nurbs::kMaxDegree) return -1;
        kinds[d] = {degrees[d], std::max(1, given[d])};
        grows[d] = given[d] < 1;
    }
    // Multiplied as doubles because the product of two large ints would overflow: 100000 by 100000
    // is refused here before anything is allocated.
    if (double(kinds[0].spans) * kinds[1].spans > kMostPatches) return -1;
    ZqOwned<zq_surface> made = nearest(*surface, nurbs::spacedEvenly, kinds, grows, tolerance);
    // Even spans can't follow a crease, so the second attempt keeps the surface's own joints. It
    // is made only where a number is free, since given numbers are meant for the whole direction.
    if (!made && (grows[0] || grows[1])) made = nearest(*surface, withJoints, kinds, grows, tolerance);
    if (!made) return -1;
    zq_surface* given_up = made.release();
    return zq_srf_transfer(&given_up, surface);
}

// Repairs

namespace {

/// How many knots at the start have its value, beyond those that clamp it.
int surplusAtStart(const zq_surface::Direction& d) {
    const auto other =
        std::find_if(d.knots.begin(), d.knots.end(), [&](double k) { return k != d.knots.front(); });
    // As many equal knots as the degree clamp the start, and the rest are surplus. Degree 2 with
    // knots 0, 0, 0, 1, 1 has 3 - 2 = 1. The limit of spans - 1 keeps at least one span even if
    // all knots are equal.
    return std::min(static_cast<int>(other - d.knots.begin()) - d.degree, d.spans - 1);
}

bool dropRowsAtStart(zq_surface& surface, bool v) {
    zq_surface::Direction& d = directionOf(surface, v);
    const int surplus = surplusAtStart(d);
    if (surplus <= 0) return false;
    nurbs::Polygon p = nurbs::polygonOf(surface, v);
    // Each knot that goes takes a row of control points and a span with it, which keeps the counts
    // in step: rows are spans plus degree. A row is `p.size` numbers long.
    p.cvs.erase(p.cvs.begin(), p.cvs.begin() + static_cast<std::ptrdiff_t>(surplus) * p.size);
    p.knots.erase(p.knots.begin(), p.knots.begin() + surplus);
    p.spans -= surplus;
    nurbs::setPolygon(surface, v, std::move(p));
    nurbs::rowsRemoved(surface, v, 0, surplus);
    return true;
}

// Checks counts alone and not the order or values of the knots, because the repairs have to accept
// surfaces that have these wrong. The counts are what keeps the indexing in range.
bool hasRoom(const zq_surface* s) {
    return s && s->u.degree >= 1 && s->v.degree >= 1 && s->u.spans >= 1 && s->v.spans >= 1 &&
           s->u.knots.size() == static_cast<size_t>(s->u.knotCount()) &&
           s->v.knots.size() == static_cast<size_t>(s->v.knotCount()) &&
           s->cvs.size() == static_cast<size_t>(s->u.cvCount()) * s->v.cvCount() * s->stride();
}

}  // namespace

void MS_mirror_fallen_knots(zq_surface* surface) {
    if (!hasRoom(surface)) return;
    for (const bool v : {false, true}) mirrorFallenKnots(directionOf(*surface, v).knots);
}

bool MS_drop_excess_start_knots(zq_surface* surface) {
    if (!hasRoom(surface)) return false;
    // Both calls stand outside the `||`, which would otherwise skip v once u had dropped
    // something.
    const bool inU = dropRowsAtStart(*surface, false), inV = dropRowsAtStart(*surface, true);
    if (inU || inV) zq_boxdel(surface);
    return inU || inV;
}

void MS_verify_surface(zq_surface* surface) {
    MS_drop_excess_start_knots(surface);
    MS_mirror_fallen_knots(surface);
    // Needed whatever happened before: dropping knots resets the box only when it changes
    // something, and mirroring doesn't reset it.
    zq_boxdel(surface);
}

// Knots

namespace {

int subdivideSpans(zq_surface* surface, bool v) {
    if (!nurbs::isSound(surface)) return -1;
    const zq_surface::Direction& d = directionOf(*surface, v);
    // A copy of the knots from start to end, since each insertion changes the surface's own list
    // during the loop. Of 0, 0, 0, 1, 2, 2, 2 at degree 3 it holds 0, 1, 2, and the new knots are
    // 0.5 and 1.5.
    const std::vector<double> knots(d.knots.begin() + d.degree - 1, d.knots.end() - d.degree + 1);
    int added = 0;
    for (size_t i = 1; i < knots.size(); ++i) {
        const double middle = knots[i - 1] + (knots[i] - knots[i - 1]) / 2;
        // Equal knots have no span between them, and between neighbouring doubles the middle
        // rounds to one of the two.
        if (middle <= knots[i - 1] || middle >= knots[i]) continue;
        const int count = zq_srf_add_kn(middle, 1, v, surface, ZQ_tol_knot);
        // Knots that were added before a failure stay in the surface.
        if (count < 0) return -1;
        added += count;
    }
    return added;
}

}  // namespace

int MS_subdivide_spans_u(zq_surface* surface) {
    return subdivideSpans(surface, false);
}
int MS_subdivide_spans_v(zq_surface* surface) {
    return subdivideSpans(surface, true);
}
int MS_subdivide_spans(zq_surface* surface) {
    const int inU = MS_subdivide_spans_u(surface);
    // v is left alone when u fails. Otherwise the sum counts the knots added in both directions.
    const int inV = inU < 0 ? -1 : MS_subdivide_spans_v(surface);
    return inV < 0 ? -1 : inU + inV;
}

int MS_knot_count_near(double t, const zq_surface* surface, bool alongV, double tolerance) {
    if (!surface) return 0;
    // Counts each copy of a multiple knot, those that clamp the ends included.
    return static_cast<int>(std::ranges::count_if(
        directionOf(*surface, alongV).knots, [=](double knot) { return std::abs(knot - t) <= tolerance; }));
}

double MS_snap_to_knot(const zq_surface* surface, double t, double relativeTolerance, bool alongV) {
    if (!nurbs::isSound(surface)) return t;
    const zq_surface::Direction& d = directionOf(*surface, alongV);
    return snapToKnot(d.knots, d.start(), d.end(), t, relativeTolerance);
}

bool MS_single_span_folds(const zq_surface* surface, int direction, double tolerance) {
    if (!nurbs::isMesh(surface)) return false;
    const zq_surface::Direction &along = direction == 0 ? surface->u : surface->v,
                                &across = direction == 0 ? surface->v : surface->u;
    // At degree 1 a single span has two control points and so no third that could turn back.
    if (along.spans != 1 || along.degree == 1) return false;
    if (!(direction == 0 ? zq_q_srf_mek_u(surface) : zq_q_srf_mek_v(surface))) return true;
    const double least = std::max(tolerance, ZQ_tol_dist);
    const int dim = surface->dim;
    const auto placeOf = [&](int i, int row, double* place) {
        const double* cv = direction == 0 ? surface->cv(i, row) : surface->cv(row, i);
        for (int c = 0; c < dim; ++c) place[c] = surface->rational ? cv[c] / cv[dim] : cv[c];
    };
    for (int row = 0; row < across.cvCount(); ++row) {
        double first[5], second[5], next[5];
        placeOf(0, row, first), placeOf(1, row, second);
        const double leg = zq_v_dist(first, second, dim);
        // Also keeps the division by `leg` below away from zero, as `least` is no smaller than
        // `ZQ_tol_dist`.
        if (leg < least) return true;
        double run = leg;
        // Measures how far each point lies along the first leg, which has to grow by `least` every
        // time. Points at 0, 1, 3, 2 on a line have the runs 1 and 3, and then 2 - 3 is negative:
        // a fold. One such row is enough.
        for (int i = 2; i < along.cvCount(); ++i) {
            placeOf(i, row, next);
            double here = 0;
            for (int c = 0; c < dim; ++c) here += (next[c] - first[c]) * (second[c] - first[c]) / leg;
            if (here - run < least) return true;
            run = here;
        }
    }
    return false;
}

void MS_split_folded_single_span(zq_surface* surface, double tolerance) {
    for (const int direction : {0, 1}) {
        // v is tested on the surface that u may have split already. A direction that was split has
        // two spans, so calling this again leaves it alone.
        if (!MS_single_span_folds(surface, direction, tolerance)) continue;
        const zq_surface::Direction& d = direction == 0 ? surface->u : surface->v;
        const double middle = 0.5 * (d.start() + d.end());
        direction == 0 ? zq_srf_add_knu(middle, 1, surface, ZQ_tol_knot)
                       : zq_srf_add_knv(middle, 1, surface, ZQ_tol_knot);
    }
}

/// A ring that begins within a smooth side begins in a crease from now on: that side stays whole.
static void beginInCrease(ZqOwned<zq_surface>& surface, bool inV, double angle) {
    // On a ring from 0 to 4 with creases at 1 and 3, the part from 0 to 1 is cut off and joined
    // behind the rest. The ring then runs from 1 round to 1, with the crease at 3 alone inside.
    const std::vector<double> creases = MS_creases(*surface, inV, angle);
    const auto closes = inV ? zq_q_srf_clsd_v_eps : zq_q_srf_clsd_u_eps;
    if (creases.empty() || closes(surface.get(), ZQ_tol_dist) != 1) return;
    // Works on a copy, so that a cut or merge that fails leaves the caller's surface as it was.
    zq_surface *start = zq_copy(surface.get()), *turned = nullptr;
    if (zq_srf_div(creases.front(), inV ? 2 : 1, &start, &turned) == 0 && turned)
        (inV ? zq_srf_mrg_v : zq_srf_mrg_u)(turned, &start);
    const ZqOwned<zq_surface> rest(start);
    ZqOwned<zq_surface> made(turned);
    // `rest` is empty only when the merge took the front part over. The creases must get fewer:
    // where the old seam was a crease itself, it now lies inside, nothing is gained, and the
    // surface stays.
    if (made && !rest && MS_creases(*made, inV, angle).size() < creases.size()) surface = std::move(made);
}

std::vector<ZqOwned<zq_surface>> MS_parts_between_creases(ZqOwned<zq_surface> surface, double angle) {
    std::vector<ZqOwned<zq_surface>> parts;
    if (!surface) return parts;
    // An empty result keeps the surface that was passed in.
    if (ZqOwned<zq_surface> steady = nurbs::SteadySurface(*surface, ZQ_tol_dist).take())
        surface = std::move(steady);
    // Must come before the creases are listed, since moving the seam changes the parameters at
    // which they lie.
    for (const bool inV : {false, true}) beginInCrease(surface, inV, angle);
    // Listed for the whole surface before any cut, so every strip in u is cut at the same places
    // in v, and neighbouring parts share their corners.
    const std::vector<double> all[] = {MS_creases(*surface, false, angle), MS_creases(*surface, true, angle)};
    parts.push_back(std::move(surface));
    for (const bool inV : {false, true}) {
        const std::vector<double>& creases = all[inV];
        std::vector<ZqOwned<zq_surface>> cut;
        for (ZqOwned<zq_surface>& part : parts) {
            zq_surface* rest = part.release();
            // Creases ascend: each cut leaves the front in `rest`, which goes to the list, and
            // goes on with what is behind. Creases at 1 and 3 on a range from 0 to 4 give three
            // parts. Where no cut is possible, `rest` simply runs on to the next crease.
            for (const double t : creases) {
                zq_surface* behind = nullptr;
                if (zq_srf_div(t, inV ? 2 : 1, &rest, &behind) != 0 || !behind) continue;
                cut.emplace_back(std::exchange(rest, behind));
            }
            cut.emplace_back(rest);
        }
        parts = std::move(cut);
    }
    return parts;
}
