// Sections between two rails.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/segments.h"
#include "shapes/curves/smooth_joints.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/sweeps/plain_profiles.h"
#include "shapes/sweeps/rail_folds.h"
#include "shapes/sweeps/rail_mitres.h"
#include "shapes/sweeps/rail_pairs.h"
#include "shapes/sweeps/rail_way.h"
#include "shapes/sweeps/room_on_side.h"
#include "shapes/sweeps/scaled_profiles.h"
#include "shapes/sweeps/section_stand.h"
#include "shapes/sweeps/sweep_steps.h"
#include "shapes/sweeps/turned_profile.h"
#include "shapes/weights.h"

namespace sweeping {
namespace {

class AlongTwo final : SweepSteps {
 public:
    /// `mayMove`: a lone profile goes along its side to where it has room.
    AlongTwo(const SweepCurves& curves, const SweepOptions& options, bool staysUpright, bool mayMove)
        : SweepSteps(curves, options), m_staysUpright(staysUpright), m_mayMove(mayMove) {}

    Swept run() {
        sweep();
        finish();
        m_hasLostProfile =
            m_hasMoved && !liesOn(*m_curves.profiles[0].curve, *m_made.surface, 2 * m_curves.tolerance);
        return std::move(m_made);
    }
    /// It has moved, and the surface doesn't pass through where it was drawn, as where it reaches over the end of its side.
    bool hasLostProfile() const { return m_hasLostProfile; }

 private:
    /// Where a profile meets a rail.
    struct Meeting {
        double onProfile, onRail;
    };
    Meeting meet(const zq_spline& profile, size_t number, size_t railNumber) {
        // On given spans a rail may have left what met it.
        const double reach = m_curves.reach + m_made.deviation;
        const MO_CurveMeeting met = MO_intersect_curves_scaled(&profile, m_rails[railNumber].get(), reach);
        if (met.hits.empty() && !(met.nearest.distance >= 0 && met.nearest.distance <= reach)) {
            const bool isOneOfTwo = m_curves.profiles.size() == 2;
            refuse(MissesRail + static_cast<uint32_t>(railNumber + (isOneOfTwo ? 2 * (number + 1) : 0)));
        }
        if (met.hits.empty()) return {met.nearest.t1, met.nearest.t2};
        if (met.hits.size() > 1 || met.hits[0].overlap)
            warn(ofProfile(railNumber ? MeetsSecondOften : MeetsRailOften, number));
        return {met.hits[0].t1, met.hits[0].t2};
    }

    /// From rail to rail. A lone one that turns is still whole.
    struct Profiles {
        std::vector<Curve> curves;
        std::vector<double> places[2];  ///< on the rails
        std::array<double, 2> ends;     ///< the last one's parameters there

        std::vector<RailPair> pairs() const {
            std::vector<RailPair> all;
            for (size_t i = 0; i < curves.size(); ++i) all.push_back({places[0][i], places[1][i]});
            return all;
        }
    };
    bool isAlone() const { return m_curves.profiles.size() == 1; }
    /// It keeps its size. Of several profiles none does.
    bool turns() const {
        return isAlone() && (m_options.fit == SweepFit::Turned || m_options.fit == SweepFit::TurnedAndCut);
    }

    void sweep() {
        Profiles profiles;
        for (size_t i = 0; i < m_curves.profiles.size(); ++i) addProfile(i, profiles);
        layRails(profiles.places);
        if (turns())
            turnAlong(*profiles.curves[0], profiles.ends.data(), profiles.pairs()[0]);
        else
            scaleAlong(profiles.curves, profiles.pairs());
    }

    void addProfile(size_t number, Profiles& profiles) {
        const Curve plain = withoutWeights(*m_curves.profiles[number].curve);
        zq_spline& profile = *plain;
        Meeting ends[] = {meet(profile, number, 0), meet(profile, number, 1)};
        m_hasMoved = m_mayMove && isAlone() && giveRoom(profile, ends);
        if (m_hasMoved)
            for (const size_t k : {0, 1}) ends[k] = meet(profile, number, k);
        for (const size_t k : {0, 1})
            profiles.places[k].push_back(ends[k].onRail), profiles.ends[k] = ends[k].onProfile;
        if (std::abs(ends[0].onProfile - ends[1].onProfile) <= ZQ_tol_knot)
            refuse(ofProfile(NoProfileBetweenRails, number));
        profiles.curves.push_back(turns()
                                      ? Curve(zq_bs_copy(&profile))
                                      : between(profile, ends, number, profiles.curves, profiles.places[0]));
        if (!profiles.curves.back()) refuse(ofProfile(NoProfileBetweenRails, number));
    }

    /// They run alike, from the first profile to the last.
    void layRails(std::vector<double> (&places)[2]) {
        for (const size_t k : {0, 1}) {
            beginAt(*m_rails[k], places[k]);
            if (isAlone() && k == 1 && runsBack(places[0][0], places[1][0])) {
                turnRound(*m_rails[1], places[1]);
                if (isRound(*m_rails[1]) && isEnd(places[1][0])) places[1][0] = 0;
            }
            orient(*m_rails[k], places[k]);
            if (!ascends(places[k])) refuse(OutOfOrder);
            chooseArc(k, places[k]);
            if (!isAlone()) cutRail(*m_rails[k], places[k]);
        }
        if (isAlone() && m_options.mode != SweepMode::Spine) endTogether(places);
    }

    /// Profiles are as wide everywhere as the rails are apart.
    void scaleAlong(std::vector<Curve>& profiles, const std::vector<RailPair>& pairs) {
        putOnCommonKnots(profiles);
        Curve described(zq_bs_copy(profiles[0].get()));
        std::vector<double> knots = described->knots;  // by the parameters that the profile has from here on
        if (!m_options.isExplicit && isAlone()) {
            const std::vector<PassedJoint> joints = MC_join_pieces(*profiles[0]);
            if (joints.empty()) described.reset(zq_bs_copy(profiles[0].get())), knots = described->knots;
            for (double& knot : knots)
                if (!joints.empty()) knot = MC_passed(knot, joints);
        }
        if (!m_options.isExplicit) makePlain(profiles);

        const Curve whole(zq_bs_copy(m_rails[0].get()));
        RailPairs partners(*whole, *m_rails[1], pairs, m_options, m_curves.spine, m_staysUpright, true);
        bool areFlat = true;
        for (size_t i = 0; i < profiles.size(); ++i) areFlat = areFlat && liesAcross(*profiles[i], pairs[i]);
        const SectionStand& stand =
            standUp(*whole, partners,
                    {profiles, pairs,
                     m_options.fit == SweepFit::ScaledAcross ? RailMitres::Profile::Height
                                                             : RailMitres::Profile::Shape},
                    areFlat && areAlike(profiles));
        // Picked again to close the surface, the first profile comes behind the last one without a crease.
        const bool goesRound =
            !isAlone() && isRound(*whole) && isRound(*m_rails[1]) &&
            isPickedAgain(*m_curves.profiles.front().curve, *m_curves.profiles.back().curve);
        const ScaledProfiles scaled(stand, profiles, pairs, m_options, goesRound);
        if (scaled.swing()) warn(HasFewSpans);
        const Section section = [&](double t, double* out) { return scaled.sectionAt(t, out), true; };
        const bool comesBack =
            isAlone() && m_rails[0]->form == ZQ_FORM_PERIODIC && m_rails[1]->form == ZQ_FORM_PERIODIC;
        fit(*profiles[0], section, *m_rails[0], comesBack);
        zq_surface& made = *m_made.surface;
        if (made.u.knots == described->knots) return;
        nurbs::Polygon across = nurbs::onKnots(nurbs::polygonOf(made, false), described->degree, knots);
        across.knots = described->knots;
        nurbs::setPolygon(made, false, std::move(across));
    }

    /// A lone profile close to a corner goes on along its side. One where a rail ends has to stay there.
    bool giveRoom(zq_spline& profile, const Meeting* ends) const {
        for (const size_t k : {0, 1})
            if (!isRound(*m_rails[k]) && (isStart(ends[k].onRail) || isEnd(ends[k].onRail))) return false;
        if (m_options.mode == SweepMode::Direction || m_options.mode == SweepMode::Spine) return false;
        const Vector way = wayToRoom(profile, {*m_rails[0], ends[0].onRail}, {*m_rails[1], ends[1].onRail});
        return way.length() > m_curves.reach && zq_translate(&profile, way.data()) == 1;
    }

    /// The parts that a lone profile is cut to have knots in common, but no weights.
    Curve withoutWeights(const zq_spline& profile) const {
        const bool changes = isAlone() && m_options.fit == SweepFit::TurnedAndCut;
        if (!changes || !MC_is_rational(&profile, ZQ_tol_dist10)) return Curve(zq_bs_copy(&profile));
        const zq_spline* const one[] = {&profile};
        CurvesOnKnots made = MC_on_common_knots(
            one, {.degree = std::max(profile.degree, 3), .tolerance = m_curves.tolerance / 4});
        if (made.curves.empty()) refuse(ProfileNotRebuilt);
        return std::move(made.curves[0]);
    }

    /// From rail to rail; of a closed one, the arc that was picked, or else the one on the side of the first profile.
    Curve between(const zq_spline& profile, const Meeting* ends, size_t number,
                  const std::vector<Curve>& before, const std::vector<double>& onRail) const {
        // A ring that begins on a rail also ends there: a search may find either.
        const auto placeOf = [&](const Meeting& end) {
            constexpr double kSame = 1e-6;
            const bool isLast = profile.end() - end.onProfile < kSame * (profile.end() - profile.start());
            return isRound(profile) && isLast ? profile.start() : end.onProfile;
        };
        const double picked = m_curves.profiles[number].picked, from = placeOf(ends[0]),
                     to = placeOf(ends[1]);
        if (picked >= 0)
            return Curve(
                MC_arc_through(from, to, std::lerp(profile.start(), profile.end(), picked), profile));
        Curve direct(MC_bs_segment(from, to, &profile));
        if (!direct || before.empty() || !isRound(profile)) return direct;
        const double length = profile.end() - profile.start(),
                     beyond = std::max(from, to) + (length - std::abs(to - from)) / 2;
        Curve other(MC_arc_through(from, to, beyond > profile.end() ? beyond - length : beyond, profile));
        if (!other) return direct;
        const auto aside = [](const zq_spline& arc) {
            const Point start = pointAt(arc, arc.start()), end = pointAt(arc, arc.end());
            return pointAt(arc, std::midpoint(arc.start(), arc.end())) - (start + (end - start) / 2);
        };
        const Vector side = MC_turned_along(aside(*before[0]), directionAt(*m_rails[0], onRail.front()),
                                            directionAt(*m_rails[0], onRail.back()));
        return dot(side, aside(*other)) > dot(side, aside(*direct)) ? std::move(other) : std::move(direct);
    }

    /// The first rail is nearer to the way that leads back from the second one's seam to a place than to the other one. Directions at the
    /// seam don't tell: a profile may stand in a corner.
    bool goesBackTo(double place, const zq_spline& ring) const {
        const auto apart = [&](double from, double to) {
            double sum = 0;
            for (const double share : {0.25, 0.5, 0.75})
                sum += distance(pointAt(*m_rails[0], share), pointAt(ring, std::lerp(from, to, share)));
            return sum;
        };
        return apart(1, isEnd(place) ? 0 : place) < apart(0, place);
    }

    /// Between two profiles a closed rail has two ways: it takes the one that was picked, and the second rail else that of the first. So it
    /// does where the first profile comes again as the last one, with at most one between them.
    void chooseArc(size_t number, std::vector<double>& places) {
        zq_spline& rail = *m_rails[number];
        const bool isRing = isEnd(places.back());
        if (places.size() < 2 || places.size() > (isRing ? 3 : 2) || !isRound(rail)) return;
        const double picked = isRing ? -1 : m_curves.pickedRail[number];
        bool goesBack = number == 1 && goesBackTo(places.back(), rail);
        if (picked >= 0) {
            const zq_spline& given = *m_curves.rails[number];
            double there = 0;
            zq_cls_pt_bs(&rail, pointAt(given, std::lerp(given.start(), given.end(), picked)).data(), &there);
            goesBack = there > places[1];
        }
        if (!goesBack) return;
        turnRound(rail, places);
        places.front() = 0;
        if (isRing) places.back() = 1;
    }

    /// With a lone profile at an end of both, the rails leave it together.
    bool runsBack(double first, double second) const {
        if (isRound(*m_rails[0]) && isRound(*m_rails[1])) return goesBackTo(1, *m_rails[1]);
        if (!isRound(*m_rails[1]) && (isStart(first) || isEnd(first)) && (isStart(second) || isEnd(second)))
            return isStart(first) != isStart(second);
        return dot(RailWay(*m_rails[0]).at(first), RailWay(*m_rails[1]).at(second)) < 0;
    }
    /// The surface ends before the rail does.
    void tellOfRests(const zq_spline& rail, double from, double to) {
        const double rest = std::max(distance(pointAt(rail, rail.start()), pointAt(rail, from)),
                                     distance(pointAt(rail, to), pointAt(rail, rail.end())));
        if (rest > m_curves.reach) warn(LeavesMode);
    }
    /// Where a lone profile stands at the end of one rail, the other one ends there, too. By parameters, the rails go as far from it as
    /// both have some.
    void endTogether(std::vector<double>* places) {
        if (isRound(*m_rails[0]) || isRound(*m_rails[1])) return;
        const double at[2] = {places[0][0], places[1][0]};
        if (m_options.mode == SweepMode::Parameters && std::ranges::none_of(at, isStart) &&
            std::ranges::none_of(at, isEnd)) {
            // Both have the same way from their start to the profile.
            const double ratio = at[0] / at[1], behind = std::min(1 - at[0], (1 - at[1]) * ratio);
            for (const size_t k : {0, 1}) {
                std::vector<double> ends{0, at[k], at[k] + behind / (k ? ratio : 1)};
                if (isEnd(ends[2])) ends[2] = 1;
                tellOfRests(*m_rails[k], 0, ends[2]);
                cutRail(*m_rails[k], ends);
                places[k][0] = ends[1];
            }
            return;
        }
        for (const size_t k : {0, 1}) {
            const double from = isStart(at[1 - k]) ? at[k] : 0, to = isEnd(at[1 - k]) ? at[k] : 1;
            if (!(to > from + 1e-9)) refuse(k ? SecondTooShort : FirstTooShort);
            std::vector<double> ends{from, at[k], to};
            cutRail(*m_rails[k], ends);
            places[k][0] = ends[1];
        }
    }

    static void cutRail(zq_spline& rail, std::vector<double>& places) {
        const double from = places.front(), to = places.back();
        if (from > 0 || to < 1) {
            zq_spline* part = zq_bs_trim(from, to, &rail);
            if (!part) refuse(RailTooShort);
            zq_bs_transfer(&part, &rail);
            zq_bs_chv_ln01(&rail);
        } else if (rail.form == ZQ_FORM_PERIODIC) {
            zq_bs_mek(&rail, 0);
        }
        for (double& place : places) place = (place - from) / (to - from);
    }

    /// Whether a profile lies in the plane across the rails where it meets these.
    bool liesAcross(const zq_spline& profile, const RailPair& at) const {
        constexpr double kFlat = 1e-3;  // of its width
        const Point from = pointAt(*m_rails[0], at.first);
        const Vector way = directionAt(*m_rails[0], at.first);
        const double width = distance(from, pointAt(*m_rails[1], at.second));
        return std::ranges::all_of(controlPoints(profile), [&](const Point& point) {
            return std::abs(dot(point - from, way)) <= kFlat * width;
        });
    }
    /// Sections that change on their way would have a crease where the way turns at another speed all at once.
    static bool areAlike(const std::vector<Curve>& profiles) {
        constexpr double kSame = 1e-6;
        return std::ranges::all_of(profiles, [&](const Curve& profile) {
            const int last = profile->cvCount() - 1;
            for (int i = 0; i <= last; ++i)
                for (const int end : {0, last})
                    if (std::abs(distance(controlPoint(*profile, i), controlPoint(*profile, end)) -
                                 distance(controlPoint(*profiles[0], i), controlPoint(*profiles[0], end))) >
                        kSame)
                        return false;
            return true;
        });
    }
    /// Flat sections that stand across both rails go along exactly with these, as along one of them. Others have to pass bends evenly, or
    /// the surface would have creases there.
    static RailWay::Turns passBends(RailPairs& partners, bool areFlat, bool mayLean) {
        if (!partners.goByBends()) return RailWay::Evenly;
        if (areFlat && partners.areAcrossAtBends(mayLean)) return RailWay::AsDrawn;
        partners.easeBends();
        return RailWay::Evenly;
    }

    /// `first`: the rail before it is cut. It has to live as long as the answer, and so do the partners.
    const SectionStand& standUp(const zq_spline& first, RailPairs& partners,
                                const SectionStand::Profiles& profiles, bool areFlat) {
        const RailWay::Turns turns = passBends(partners, areFlat, partners.sharedCorners().has_value());
        takeStretch(partners);
        m_stand.emplace(first, *m_rails[1], partners, turns, profiles);
        if (turns == RailWay::AsDrawn && m_stand->mitres.leaveCreases()) {
            partners.easeBends();
            m_stand.emplace(first, *m_rails[1], partners, RailWay::Evenly, profiles);
        }
        followSecond(partners);
        return *m_stand;
    }

    /// The first rail ends where the second one does.
    void takeStretch(const RailPairs& partners) {
        if (partners.mode() == SweepMode::Spine) checkSpine();
        const auto stretch = partners.stretch();
        if (!stretch) refuse(RailsNotAligned);
        if (stretch->from > 0 || stretch->to < 1) {
            tellOfRests(*m_rails[0], stretch->from, stretch->to);
            zq_spline* part = zq_bs_trim(stretch->from, stretch->to, m_rails[0].get());
            if (!part) refuse(RailsNotAligned);
            zq_bs_transfer(&part, m_rails[0].get());
        }
        if (partners.mode() == SweepMode::Spine)
            tellOfRests(*m_rails[1], partners.secondAt(stretch->from), partners.secondAt(stretch->to));
    }
    /// The surface has knots where that one needs them, and a message where it folds between both.
    void followSecond(const RailPairs& partners) {
        takeCorners(partners);
        const bool areLed = partners.mode() == SweepMode::Direction || partners.mode() == SweepMode::Spine;
        if (foldsBetween(*m_rails[0], *m_rails[1], partners, areLed)) warn(MayFold);
    }
    /// The surface has the knots of the first rail: it can only follow a corner of the second one, or where a line becomes an arc, with
    /// a knot there as well.
    void takeCorners(const RailPairs& partners) {
        const int degree = m_rails[0]->degree;
        for (const double corner : nurbs::kinks(m_rails[1].get(), ZQ_tol_parall))
            takeKnot(partners, corner, degree);
        for (const CurveBend& bend : MC_bends_along(*m_rails[1])) takeKnot(partners, bend.t, degree);
    }
    /// Where the second rail has this parameter.
    void takeKnot(const RailPairs& partners, double second, int copies) {
        zq_spline& rail = *m_rails[0];
        const auto first = partners.firstAt(second);
        if (!first) return;
        // Sections would turn over in a span that is shorter than what they may be off by.
        const double same = m_curves.tolerance / zq_len_bs(&rail, m_curves.tolerance);
        const double at = nurbs::snapToKnot(rail.knots, *first, same);
        if (copies == 0) m_bends.push_back(at);
        const int there = static_cast<int>(std::ranges::count(rail.knots, at));
        if (there < copies) zq_bs_add_kn(at, copies - there, &rail);
    }

    /// What a turning profile's coordinates count along, and how far along x the second rail is. Beside a corner sections lean: all is
    /// seen along the way there, as a bar's section is, or the profile wouldn't reach from rail to rail.
    struct Seen {
        Point from;
        Axes axes;
        double width;

        Point at(const Vector& v) const { return from + axes.x * v.x() + axes.y * v.y() + axes.z * v.z(); }
    };
    Seen seenAt(const SectionStand& stand, const RailPair& at, bool isDrawn) const {
        const RailMitres& mitres = stand.mitres;
        const Span span = stand.spanAt(at);
        if (!(span.width > ZQ_tol_dist)) refuse(RailsTouch);
        if (mitres.areThere()) {
            RailMitres::Place place = mitres.placeAt(at.first, at.second, span.x, span.width);
            if (isDrawn) place.standUpright();
            const double width = mitres.widthAt(place);
            if (!(width > ZQ_tol_dist)) refuse(RailsNotAligned);
            return {span.from, {place.span / width, span.ways[0], mitres.heightAt(place, 0)}, width};
        }
        // Upright to a direction, its plane holds that and x. What isn't at right angles there would get other lengths.
        Vector z = m_options.direction - span.x * dot(m_options.direction, span.x);
        if (m_options.mode != SweepMode::Direction) {
            Vector lead = span.ways[0];
            if (m_options.mode == SweepMode::Spine) {
                double foot = 0;
                zq_cls_pt_bs(m_curves.spine, span.from.data(), &foot);
                lead = directionAt(*m_curves.spine, foot);
            }
            z = cross(span.x, lead);
        }
        if (!z.normalize()) refuse(RailsNotAligned);
        return {span.from, {span.x, cross(z, span.x), z}, span.width};
    }

    std::vector<double> alongRail(const std::function<double(double)>& value) const {
        constexpr int kInSpan = 8;
        const zq_spline& rail = *m_rails[0];
        std::vector<double> values;
        for (int i = 0, looks = kInSpan * rail.spans; i <= looks; ++i)
            values.push_back(value(std::lerp(rail.start(), rail.end(), double(i) / looks)));
        return values;
    }

    /// The profile keeps its shape, and turns about the first rail until a place of it lies on the second one.
    void turnAlong(const zq_spline& drawn, const double* ends, const RailPair& pair) {
        const Curve whole(zq_bs_copy(m_rails[0].get()));
        RailPairs partners(*whole, *m_rails[1], {pair}, m_options, m_curves.spine, m_staysUpright);
        const Curve profile(zq_bs_copy(&drawn));
        const SectionStand& stand =
            standUp(*whole, partners, {{&profile, 1}, {&pair, 1}, RailMitres::Profile::Size},
                    liesAcross(drawn, pair));

        // As it is seen where it was drawn, from where it met the first rail
        Curve own(zq_bs_copy(&drawn));
        const Seen there = seenAt(stand, pair, true);
        const Point pivot = pointAt(drawn, ends[0]);
        for (int i = 0; i < own->cvCount(); ++i) {
            const auto v = sharesOf(controlPoint(drawn, i) - pivot, there.axes.x, there.axes.y, there.axes.z);
            if (!v) refuse(RailsNotAligned);
            const double weight = own->weightOf(own->cv(i));
            for (const int k : {0, 1, 2}) own->cv(i)[k] = (*v)[k] * weight;
        }
        TurnedProfile turned(std::move(own), {ends[0], ends[1]}, m_curves.profiles[0], m_options.fit,
                             m_curves.reach);
        const auto widthAt = [&](double t) { return seenAt(stand, {t, partners.secondAt(t)}, false).width; };
        if (m_options.fit == SweepFit::TurnedAndCut && !turned.keepCorners(alongRail(widthAt)))
            warn(HasFewSpans);
        const Section section = [&](double t, double* out) {
            const Seen here = seenAt(stand, {t, partners.secondAt(t)}, false);
            for (const Vector& v : turned.at(here.width)) out = std::copy_n(here.at(v).data(), 3, out);
            return true;
        };
        fit(turned.shown(), section, *m_rails[0], false);
    }

    const bool m_staysUpright, m_mayMove;
    bool m_hasMoved = false, m_hasLostProfile = false;
    std::optional<SectionStand> m_stand;
};

Swept sweptBetween(const SweepCurves& curves, const SweepOptions& options, bool staysUpright) {
    AlongTwo sweep(curves, options, staysUpright, true);
    Swept made = sweep.run();
    return sweep.hasLostProfile() ? AlongTwo(curves, options, staysUpright, false).run() : std::move(made);
}

/// Its text names the other rail.
void swapRails(ConstructionMessage& message) {
    constexpr uint32_t kTexts = MeetsSecondOften - MeetsRailOften;
    if (message.number >= MeetsRailOften && message.number < MeetsSecondOften)
        message.number += kTexts;
    else if (message.number >= MeetsSecondOften && message.number < MeetsSecondOften + kTexts)
        message.number -= kTexts;
}

/// With the second rail as the first one.
Swept sweptFromOther(SweepCurves curves, const SweepOptions& options, bool staysUpright) {
    std::swap(curves.rails[0], curves.rails[1]);
    std::swap(curves.rebuildsRail[0], curves.rebuildsRail[1]);
    std::swap(curves.pickedRail[0], curves.pickedRail[1]);
    Swept made;
    try {
        made = sweptBetween(curves, options, staysUpright);
    } catch (const Refusal&) {
        return {};
    }
    swapRails(made.message);
    zq_surface& surface = *made.surface;
    zq_srf_rev_dir_v(&surface);
    const auto way = [&] { return Curve(zq_bs_srf_v(surface.v.start(), &surface)); };
    made.way = way();
    // A lone profile has both rails run as the first one does.
    const zq_spline& rail = *curves.rails[1];
    const double middle = std::midpoint(made.way->start(), made.way->end());
    double there = 0;
    zq_cls_pt_bs(&rail, pointAt(*made.way, middle).data(), &there);
    const bool runsBack = dot(directionAt(*made.way, middle), directionAt(rail, there)) < 0;
    if (curves.profiles.size() == 1 && runsBack) zq_srf_rev_dir_u(&surface);
    zq_srf_chv_lnu(&surface, 0, 1), zq_srf_chv_lnv(&surface, 0, 1);
    made.way = way();
    return made;
}

bool isMissed(const Swept& made) {
    const uint32_t told = made.message.number;
    return told == LeavesMode || told == MayFold || told == SpansRanOut;
}

/// Sections that a spine leads are told along one rail: the one that keeps closer to it, whichever was picked first.
bool isLedAlongSecond(const SweepCurves& curves) {
    constexpr int kInSpan = 10;
    const auto off = [&](int rail) { return MO_crv_deviation(curves.rails[rail], curves.spine, kInSpan); };
    return off(1) < off(0);
}

/// What stands upright across one rail may miss the other one outside of a bend, or turn over there, though all that stands across that one
/// is fine.
Swept sweptFromEither(const SweepCurves& curves, const SweepOptions& options, bool staysUpright) {
    const bool isScaled = options.fit == SweepFit::Scaled || options.fit == SweepFit::ScaledAcross;
    if (options.mode == SweepMode::Spine && isScaled && isLedAlongSecond(curves))
        if (Swept made = sweptFromOther(curves, options, staysUpright); made.surface) return made;
    if (options.mode != SweepMode::Direction || (curves.profiles.size() == 1 && !isScaled))
        return sweptBetween(curves, options, staysUpright);
    Swept made;
    std::optional<Refusal> refusal;
    try {
        made = sweptBetween(curves, options, staysUpright);
        if (!isMissed(made)) return made;
    } catch (const Refusal& its) {
        refusal = its;
    }
    Swept other = sweptFromOther(curves, options, staysUpright);
    if (other.surface && (refusal || other.message.kind == ConstructionMessage::None)) return other;
    if (refusal) throw *refusal;
    return made;
}

}  // namespace

Swept alongTwoRails(const SweepCurves& curves, const SweepOptions& options) {
    Swept made = sweptFromEither(curves, options, false);
    if (options.mode != SweepMode::Direction || !isMissed(made) ||
        !haveSameRounds(*curves.rails[0], *curves.rails[1]))
        return made;
    // Between profiles that lean far, sections that turn round corners with both rails may lie on each other, though upright ones don't.
    try {
        Swept upright = sweptFromEither(curves, options, true);
        if (upright.surface && upright.message.kind == ConstructionMessage::None) return upright;
    } catch (const Refusal&) {
    }
    return made;
}

}  // namespace sweeping
