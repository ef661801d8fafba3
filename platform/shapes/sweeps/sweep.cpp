// A sweep is a function: from a place of the first rail to the control points of the section there. `fitSections` makes the surface;
// the ways to sweep differ in that function only.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/curves/picked_places.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/curves/seams.h"
#include "shapes/curves/segments.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/rebuild/curvature_rebuild.h"
#include "shapes/surfaces.h"
#include "shapes/sweeps/plain_profiles.h"
#include "shapes/sweeps/sections.h"
#include "shapes/sweeps/spine_sides.h"
#include "shapes/sweeps/sweep_steps.h"
#include "shapes/weights.h"

namespace sweeping {
namespace {

// The pointers are borrowed, in the order of the curves, and hold only until a curve is replaced.
std::vector<const zq_spline*> pointers(const std::vector<Curve>& curves) {
    std::vector<const zq_spline*> all;
    for (const Curve& curve : curves) all.push_back(curve.get());
    return all;
}

void addKnotsOfAll(std::vector<Curve>& profiles) {
    // The last one has all knots in the end; once more round, and all have them.
    for (int round = 0; round < 2; ++round)
        for (size_t i = 1; i < profiles.size(); ++i) zq_bs_compat(profiles[i - 1].get(), profiles[i].get());
    // With four profiles, the first still lacks the knots of the fourth after two rounds forward.
    // The way back brings them to it.
    for (size_t i = profiles.size(); i-- > 1;) zq_bs_compat(profiles[i - 1].get(), profiles[i].get());
}

/// Where a profile runs along its rail all the way, there is nothing but what the fit is off by.
bool isThread(const zq_surface& surface, double tolerance) {
    // A surface with area at this angle is no thread. Otherwise its area is held against a strip
    // as long as its hull and three tolerances wide: at a tolerance of 0.01 and a size of 100, up
    // to 3 counts as thread.
    constexpr double kAside = 0.05;  // radians
    if (MS_has_area(surface, kAside)) return false;
    const double length = MS_hull_size(surface);
    return !MS_has_area(surface) || zq_area_srf(&surface, tolerance * length) <= 3 * tolerance * length;
}

}  // namespace

SweepSteps::SweepSteps(const SweepCurves& curves, const SweepOptions& options)
    : m_curves(curves), m_options(options) {
    // This has to come first: rail() measures and rebuilds the given curves and relies on their
    // being usable.
    check();
    for (size_t i = 0; i < m_curves.rails.size(); ++i) m_rails.push_back(rail(i));
}

// Warns where the rail can't be met squarely from the spine. It looks at eight steps for every
// span of the rail and stops at the first place that gives a warning.
void SweepSteps::checkSpine() {
    const zq_spline& rail = *m_rails[0];
    const SpineSides sides(rail, *m_curves.spine);
    const zq_spline& whole = sides.spine();
    const bool turnTogether = m_rails.size() == 1 && sides.turnTogether();
    const int looks = 8 * rail.spans;
    for (int i = 0; i <= looks; ++i) {
        const double t = std::lerp(rail.start(), rail.end(), double(i) / looks);
        const zq_spline& spine = turnTogether ? *sides.sides()[sides.sideAt(t, nurbs::Side::Right)] : whole;
        const Point at = pointAt(rail, t);
        double foot = 0;
        if (zq_cls_pt_bs(&spine, at.data(), &foot) != 1) continue;
        // This is how far the place lies ahead of or behind its foot, along the spine. It is about
        // zero where the nearest point is a true perpendicular foot, and grows where the foot is
        // stuck at an end or in a corner.
        const double off = std::abs(dot(at - pointAt(spine, foot), directionAt(spine, foot)));
        if (off <= m_curves.reach) continue;
        const double range = ZQ_tol_knot * (whole.end() - whole.start());
        const bool isEnd = !isRound(whole) && (foot <= whole.start() + range || foot >= whole.end() - range);
        // Past an end of an open spine, the spine is extended. Elsewhere it is a break, which is
        // no matter where both turn together, since each side then goes straight on past its
        // corner.
        if (isEnd || !turnTogether) return warn(isEnd ? SpineExtended : SpineHasBreak);
    }
}

void SweepSteps::check() const {
    const auto isUsable = [](const zq_spline* spline) {
        return nurbs::isSound(spline) && spline->dim == 3 && zq_len_bs(spline, 1e-3) > ZQ_tol_dist;
    };
    if (m_curves.profiles.empty() || m_curves.rails.empty() || m_curves.rails.size() > 2)
        refuse(NothingGiven);
    for (const SweepCurves::Profile& profile : m_curves.profiles)
        if (!isUsable(profile.curve)) refuse(NothingGiven);
    for (const zq_spline* rail : m_curves.rails)
        if (!isUsable(rail)) refuse(RailTooShort);
    if (m_options.mode == SweepMode::Spine && !isUsable(m_curves.spine)) refuse(NothingGiven);
    // Written as a negation so that a length that is not a number is refused as well.
    if (m_options.mode == SweepMode::Direction && !(m_options.direction.length() > ZQ_tol_dist))
        refuse(ViewAlongRail);
}

/// Where several profiles stand inside of a rail: without a knot there the surface would leave them.
std::vector<double> SweepSteps::sharesOfProfiles(const zq_spline& rail) const {
    std::vector<double> shares;
    if (m_curves.profiles.size() < 2) return shares;
    const RailWays ways(rail);
    // Each profile gets the share of the rail's length at its nearest point: 25 along a rail of
    // 100 gives 0.25. Those within reach of an end are left out, since the rail has knots there
    // anyway.
    for (const SweepCurves::Profile& profile : m_curves.profiles) {
        const double way = ways.wayTo(MC_nearest_pair(*profile.curve, rail).t2);
        if (std::min(way, ways.length() - way) > m_curves.reach) shares.push_back(way / ways.length());
    }
    std::ranges::sort(shares);
    return shares;
}

// Makes the working copy of a rail, in one of three ways: without rests only, on an explicit
// number of spans, or thinned. The given curve stays as it was.
Curve SweepSteps::rail(size_t number) {
    const zq_spline& given = *m_curves.rails[number];
    Curve rail(MC_without_rests(given));
    // A rebuilt rail is smooth: slight angles, as between joined curves, go, but corners can't. Kept ones crease the surface.
    constexpr double kCorner = 4;  // degrees
    if (m_curves.rails.size() == 2 && (m_options.isExplicit || m_curves.rebuildsRail[number]) &&
        !nurbs::kinks(&given, std::cos(qxLinear::toRadians(kCorner))).empty())
        refuse(number ? SecondHasCorner : RailHasCorner);
    if (m_options.isExplicit) {
        const zq_spline* const one[] = {&given};
        const int profiles = static_cast<int>(m_curves.profiles.size());
        // There are at least as many spans as gaps between profiles: four profiles with one span
        // asked for still get three.
        CurvesOnKnots made =
            MC_on_common_knots(one, {.degree = std::clamp(m_options.railDegree, 1, 9),
                                     .tolerance = m_curves.tolerance,
                                     .spans = std::max({m_options.railSpans, profiles - 1, 1}),
                                     .at = sharesOfProfiles(given)});
        if (made.curves.empty()) refuse(RailNotRebuilt);
        note(made);
        rail = std::move(made.curves[0]);
    } else if (m_curves.rebuildsRail[number]) {
        const int status = thin(*rail);
        if (status == REBUILD_NEEDS_SPANS) refuse(RailNeedsSpans);
        if (status != REBUILT) refuse(RailNotRebuilt);
    }
    // Whichever way the rail was made, it ends up running from 0 to 1. The steps that turn it or
    // move its seam count places in that range.
    zq_bs_chv_ln01(rail.get());
    return rail;
}

void SweepSteps::turnRound(zq_spline& rail, std::vector<double>& places) {
    zq_bs_dir_rev(&rail);
    for (double& place : places) place = 1 - place;
}

// Turns the rail if the profiles don't already follow each other along it. The new order isn't
// tested here; ascends can tell whether turning was enough.
void SweepSteps::orient(zq_spline& rail, std::vector<double>& places) {
    if (ascends(places)) return;
    turnRound(rail, places);
    if (!isRound(rail)) return;
    // On a ring 0 and 1 are the same point, but turning swaps the numbers. Places 0, 0.7, 0.3
    // become 1, 0.3, 0.7, and the first has to be 0 again to ascend.
    if (places.front() == 1) places.front() = 0;
    if (places.size() > 1 && places.back() == 0) places.back() = 1;
}

// Places closer than 1e-9 count as equal and fail, for there would be no length between their
// profiles. A single place passes.
bool SweepSteps::ascends(const std::vector<double>& places) {
    for (size_t i = 1; i < places.size(); ++i)
        if (!(places[i] > places[i - 1] + 1e-9)) return false;
    return true;
}

// Lets a ring begin at its first profile. Needs at least one place; an open rail is left alone.
void SweepSteps::beginAt(zq_spline& rail, std::vector<double>& places) {
    if (!isRound(rail)) return;
    // This has to be a copy, since the loop below changes the first place before it reaches the
    // others.
    const double first = places[0];
    const bool isWhole = first > 1e-9 && first < 1 - 1e-9;
    if (isWhole && rail.form == ZQ_FORM_OPEN) zq_set_form_bs_value(&rail, ZQ_FORM_CLOSED);
    // A periodic ring has its seam moved, another is opened at the place. If that fails, the
    // places stay as they were, in step with the old start.
    if (isWhole &&
        !(rail.form == ZQ_FORM_PERIODIC ? MO_bs_move_seam(&rail, first) : MO_bs_open_at(&rail, first)))
        return;
    zq_bs_chv_ln01(&rail);
    for (double& place : places) {
        place -= isWhole ? first : 0;
        // What lay before the new start comes round at the end: 0.4, 0.7, 0.1 become 0, 0.3, 0.7.
        if (place < -1e-9) place += 1;
    }
    places[0] = 0;
    // A last profile at the start closes the round and belongs at its end: 0.4, 0.9, 0.4 become 0,
    // 0.5, 1.
    if (places.size() > 1 && places.back() < 1e-9) places.back() = 1;
}

void SweepSteps::replace(std::vector<Curve>& profiles, CurvesOnKnots made) {
    if (made.curves.empty()) refuse(made.lacksSpans ? TooFewSpansForProfiles : ProfileNotRebuilt);
    // The result is noted before its curves are moved out of it.
    note(made);
    profiles = std::move(made.curves);
}

// Tries to bring the profiles onto the same knots without refitting them. It works on copies and
// hands them over only when all tests have passed, so after false the profiles are unchanged.
bool SweepSteps::shareKnots(std::vector<Curve>& profiles) {
    constexpr double kSame = 1e-10;
    std::vector<double> joints;
    for (const Curve& profile : profiles) std::ranges::copy(jointsOf(*profile), std::back_inserter(joints));
    std::vector<Curve> made;
    for (const Curve& profile : profiles) {
        const auto isKnot = [&](double t) {
            const auto next = std::ranges::lower_bound(profile->knots, t - kSame);
            return next != profile->knots.end() && *next <= t + kSame;
        };
        // Every joint of any profile has to be a knot in each of them, to within 1e-10. Otherwise
        // one profile would get a joint in the middle of another's span.
        if (!std::ranges::all_of(joints, isKnot)) return false;
        zq_bs_wtab(made.emplace_back(zq_bs_copy(profile.get())).get(), 1);
    }
    addKnotsOfAll(made);
    // Weights are compared with the first profile's, point by point, which is possible only now
    // that all have the same number of points.
    for (const Curve& profile : made)
        for (int i = 0; i < profile->cvCount(); ++i)
            if (std::abs(profile->weight(i) - made[0]->weight(i)) > kSame) return false;
    profiles = std::move(made);
    return true;
}

// A second try for profiles that may all be rebuilt: corners are paired first, so that joints
// which lay at different parameters may meet. This too works on copies, and one profile that has
// to be kept rules it out.
bool SweepSteps::shareJoints(std::vector<Curve>& profiles) const {
    const auto isFree = [](const SweepCurves::Profile& profile) { return profile.isRebuilt; };
    if (!std::ranges::all_of(m_curves.profiles, isFree)) return false;
    std::vector<Curve> paired;
    std::vector<zq_spline*> all;
    for (const Curve& profile : profiles) {
        all.push_back(paired.emplace_back(zq_bs_copy(profile.get())).get());
        zq_bs_mek(all.back());
    }
    MC_pair_corners(all);
    if (!shareKnots(paired)) return false;
    profiles = std::move(paired);
    return true;
}

// Goes from the gentlest way to the strongest: shared knots as they are, then paired corners, then
// a refit of those that may be rebuilt. An explicit choice of degree and spans skips all that and
// refits every profile.
void SweepSteps::putOnCommonKnots(std::vector<Curve>& profiles) {
    // Inside of a lone one, a share of its parameters tells what touches the target.
    const SweepTarget& target = m_curves.target;
    const bool isTouchedInside =
        profiles.size() == 1 && target.isGiven() && target.place > 0 && target.place < 1;
    if (!isTouchedInside)
        for (Curve& profile : profiles) profile.reset(MC_without_rests(*profile));
    constexpr double kCorner = 1e-4;  // radians
    // Only smooth profiles that aren't periodic are thinned. Unlike with a rail, a failure here
    // refuses nothing.
    for (size_t i = 0; i < profiles.size(); ++i)
        if (m_curves.profiles[i].isThinned && !m_options.isExplicit &&
            profiles[i]->form != ZQ_FORM_PERIODIC &&
            nurbs::kinks(profiles[i].get(), std::cos(kCorner)).empty())
            thin(*profiles[i]);
    // The joints of different profiles are compared by parameter from here on, so all need the
    // same range.
    for (const Curve& profile : profiles) zq_bs_chv_ln01(profile.get());
    // Collected after the resets above, which would leave these pointers dangling. The two sharing
    // steps replace curves only when they succeed, and then nothing reads these lists again.
    std::vector<const zq_spline*> kept, free;
    for (size_t i = 0; i < profiles.size(); ++i)
        (m_curves.profiles[i].isRebuilt ? free : kept).push_back(profiles[i].get());
    CommonKnots how{.degree = 3, .tolerance = m_curves.tolerance / 4};
    if (m_options.isExplicit) {
        how.degree = std::clamp(m_options.profileDegree, 1, 9),
        how.spans = std::max(m_options.profileSpans, 1);
        const std::vector<const zq_spline*> all = pointers(profiles);
        replace(profiles, MC_on_common_knots(all, how));
        return;
    }
    if (profiles.size() == 1 || shareKnots(profiles) || shareJoints(profiles)) return;
    // A profile that has to keep its shape can't lose its weights, so it is refused by its number.
    for (size_t i = 0; i < profiles.size(); ++i)
        if (!m_curves.profiles[i].isRebuilt && MC_is_rational(profiles[i].get(), ZQ_tol_dist10))
            refuse(ofProfile(ProfileHasWeights, i));
    for (size_t i = 0; i < profiles.size(); ++i)
        if (m_curves.profiles[i].isRebuilt) zq_bs_mek(profiles[i].get()), makePlain({&profiles[i], 1});
    for (const Curve& profile : profiles) how.degree = std::max(how.degree, profile->degree);
    how.pairsCorners = true;
    if (kept.empty()) return replace(profiles, MC_on_common_knots(free, how));
    if (!free.empty()) {
        CurvesOnKnots made = MC_on_knots_of(*kept[0], free, how);
        if (made.curves.empty()) refuse(made.lacksSpans ? TooFewSpansForProfiles : ProfileNotRebuilt);
        // The first result is passed over; the rebuilt profiles follow from 1 in the order of the
        // free ones. With kept, rebuilt, kept, rebuilt, results 1 and 2 go to profiles 1 and 3.
        size_t next = 1;
        for (size_t i = 0; i < profiles.size(); ++i)
            if (m_curves.profiles[i].isRebuilt) profiles[i] = std::move(made.curves[next++]);
    }
    // Kept profiles may still differ from each other in knots, and the rebuilt ones match the
    // first kept one only.
    addKnotsOfAll(profiles);
}

int SweepSteps::thin(zq_spline& curve) const {
    AM_Rebuild how{
        .degree = std::max(curve.degree, 3), .mostSpans = curve.spans, .tolerance = m_curves.tolerance / 4};
    // The first try may use no more spans than the curve has. A smooth one of ten spans that would
    // need twelve stays as it is and still counts as rebuilt, if it has none of the flaws below.
    const int status = AM_rebuild_curve(&curve, how);
    if (status != REBUILD_NEEDS_SPANS) return status;
    // What can't do with its own spans stays as it is, unless something else speaks against that.
    constexpr int kHasToChange =
        CURVE_HAS_WEIGHTS | CURVE_HAS_MULTIPLE_KNOTS | CURVE_HAS_CORNERS | CURVE_STANDS_STILL;
    how.mostSpans = m_options.maxSpans;
    return MC_curve_quality_flags(&curve) & kHasToChange ? AM_rebuild_curve(&curve, how) : REBUILT;
}

int SweepSteps::mostSpans(const zq_spline& rail) {
    if (m_options.isExplicit) return rail.spans;
    // Without a limit the number grows with the rail: three spans allow 64 + 48 = 112.
    if (m_options.maxSpans == 0) return 64 + 16 * rail.spans;
    int most = m_options.maxSpans;
    constexpr double kInSpan = 36;  // degrees
    if (m_options.twistHasSpans)
        most = std::max(most, static_cast<int>(std::abs(m_options.twist) / kInSpan) + 2);
    if (rail.spans > most) warn(RailHasManySpans);
    // The rail's own spans are granted even beyond the limit: a limit of 10 and a rail of 14 give
    // a warning and 14.
    return std::max(most, rail.spans);
}

void SweepSteps::fit(const zq_spline& profile, const Section& section, const zq_spline& rail, bool isClosed) {
    const int most = mostSpans(rail);
    const Sections along{
        .section = profile, .at = section, .closed = isClosed, .rail = &rail, .bends = m_bends};
    // Explicit spans are fitted directly, since fitSmoothly may try again without the rail and so
    // give up its knots.
    SectionFit fitted = m_options.isExplicit ? fitSections(along, {.gap = m_curves.tolerance}, most)
                                             : fitSmoothly(along, m_curves.tolerance, most);
    if (!fitted.surface || isThread(*fitted.surface, m_curves.tolerance)) refuse(NoSurface);
    // Keeps the worst deviation so far, so a poor rebuild noted earlier isn't hidden by a good
    // fit.
    m_made.deviation = std::max(m_made.deviation, fitted.deviation);
    if (m_made.deviation > m_curves.tolerance) warn(SpansRanOut);
    if (foldsAlong(*fitted.surface, rail)) warn(MayFold);
    m_made.surface = std::move(fitted.surface);
    m_made.way.reset(zq_bs_copy(&rail)), zq_bs_chv_ln01(m_made.way.get());
}

// Swaps u and v, so that u runs along the rail and v along the profile. Needs the surface from
// fit. The swap also turns the surface's normal to the other side.
void SweepSteps::finish() {
    const zq_surface& made = *m_made.surface;
    ZqOwned<zq_surface> turned(zq_bld_srf(3, made.v.degree, made.u.degree, made.v.spans, made.u.spans,
                                          made.rational, made.v.form, made.u.form));
    turned->u.knots = made.v.knots, turned->v.knots = made.u.knots;
    turned->u.pole = made.v.pole, turned->v.pole = made.u.pole;
    for (int i = 0; i < made.u.cvCount(); ++i)
        for (int j = 0; j < made.v.cvCount(); ++j)
            std::copy_n(made.cv(i, j), made.stride(), turned->cv(j, i));
    zq_srf_chv_lnu(turned.get(), 0, 1), zq_srf_chv_lnv(turned.get(), 0, 1);
    m_made.surface = std::move(turned);
}

}  // namespace sweeping

Swept MO_sweep(const SweepCurves& curves, const SweepOptions& options) {
    try {
        // Any number of rails but two goes to the second branch; check refuses none and more than
        // two.
        return curves.rails.size() == 2 ? sweeping::alongTwoRails(curves, options)
                                        : sweeping::alongOneRail(curves, options);
    } catch (const sweeping::Refusal& refusal) {
        // A refusal at any step ends up here as a message with no surface, and what was made until
        // then is dropped. Other exceptions pass on to the caller.
        return {{}, {}, 0, refusal.message};
    }
}
