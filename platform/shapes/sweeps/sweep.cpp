// A sweep is a function: from a place of the first rail to the control points of the section there. `fitSections` makes the surface;
// the ways to sweep differ in that function only.
#include "shapes/sweeps/sweep.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numbers>
#include <numeric>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/curves/curvature_rebuild.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/seams.h"
#include "shapes/curves/segments.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/sweeps/profile_weights.h"
#include "shapes/sweeps/rail_corners.h"
#include "shapes/sweeps/rail_pairs.h"
#include "shapes/sweeps/sections.h"
#include "shapes/weights.h"

using nurbs::Side, qxLinear::Point, qxLinear::Vector;

namespace {

/// Numbers of texts in construction_messages.h.
enum Text : uint32_t {
    MissesRail =
        4,  ///< then, for each: the only profile, the first and the second one; the second rail's follow each
    MeetsRailOften = 10,
    MeetsSecondOften = 13,
    RailHasCorner = 19,
    SecondHasCorner = 20,
    ProfileHasWeights = 26,
    ViewAlongRail = 35,
    RailNotRebuilt = 38,
    ProfileNotRebuilt = 39,
    OutOfOrder = 40,
    TooFewSpansForProfiles = 45,
    FirstTooShort = 52,
    SecondTooShort = 53,
    NoProfileBetweenRails = 54,
    RailsTouch = 57,
    RailsNotAligned = 58,
    NothingGiven = 84,
    RailTooShort = 88,
    RailNeedsSpans = 93,
    NoHoldWhileTurning = 102,
    NoSurface = 200,
    SpansRanOut = 201,
    MayFold = 202,
};

/// Ends a sweep with the reason.
struct Refusal {
    ConstructionMessage message;
};
[[noreturn]] void refuse(uint32_t text) {
    throw Refusal{{ConstructionMessage::Error, text}};
}

using Curve = ZqOwned<zq_spline>;

Point pointAt(const zq_spline& spline, double t) {
    double out[5] = {};
    zq_eval_bs_0(t, &spline, out);
    return Point(out);
}
Vector wayAt(const zq_spline& spline, double t) {
    double point[5], way[5];
    zq_eval1_0tk(t, &spline, t >= spline.end() ? -1 : 1, point, way);
    Vector along(way);
    along.normalize();
    return along;
}
Point controlPoint(const zq_spline& spline, int i) {
    const double* cv = spline.cv(i);
    const double weight = spline.weightOf(cv);
    return Point(cv[0] / weight, cv[1] / weight, cv[2] / weight);
}
std::vector<Point> controlPoints(const zq_spline& spline) {
    std::vector<Point> points;
    for (int i = 0; i < spline.cvCount(); ++i) points.push_back(controlPoint(spline, i));
    return points;
}

/// The numbers that make a vector from three others, which needn't stand at right angles. Nothing where they lie in a plane.
std::optional<Vector> sharesOf(const Vector& v, const Vector& x, const Vector& y, const Vector& z) {
    const double volume = dot(x, cross(y, z));
    if (!(std::abs(volume) > 1e-9)) return std::nullopt;
    return Vector(dot(v, cross(y, z)), dot(v, cross(z, x)), dot(v, cross(x, y))) / volume;
}

/// How far from the start each control point has its strongest say.
std::vector<double> sharesAcross(const zq_spline& profile) {
    std::vector<double> shares;
    for (int i = 0; i < profile.cvCount(); ++i) {
        const double sum = std::accumulate(&profile.knots[i], &profile.knots[i] + profile.degree, 0.0);
        shares.push_back((sum / profile.degree - profile.start()) / (profile.end() - profile.start()));
    }
    return shares;
}

class Sweep {
 public:
    Sweep(const SweepCurves& curves, const SweepOptions& options) : m_curves(curves), m_options(options) {}

    Swept run() {
        check();
        for (size_t i = 0; i < m_curves.rails.size(); ++i) m_rails[i] = rail(i);
        m_rails.size() == 1 ? alongOne() : alongTwo();
        finish();
        return std::move(m_made);
    }

 private:
    using Section = std::function<bool(double t, double* out)>;

    void warn(uint32_t text) {
        if (m_made.message.kind == ConstructionMessage::None)
            m_made.message = {ConstructionMessage::Warning, text};
    }

    void check() {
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
        if (m_options.mode == SweepMode::Direction && !(m_options.direction.length() > ZQ_tol_dist))
            refuse(ViewAlongRail);
        m_rails.resize(m_curves.rails.size());
    }

    /// As it will be used, from 0 to 1.
    Curve rail(size_t number) {
        const zq_spline& given = *m_curves.rails[number];
        Curve rail(zq_bs_copy(&given));
        if (m_options.isExplicit) {
            const zq_spline* const one[] = {&given};
            CurvesOnKnots made = MC_on_common_knots(one, {.degree = std::clamp(m_options.railDegree, 1, 9),
                                                          .tolerance = m_curves.tolerance,
                                                          .spans = std::max(m_options.railSpans, 1)});
            if (made.curves.empty()) refuse(RailNotRebuilt);
            rail = std::move(made.curves[0]);
        } else if (m_curves.rebuildsRail[number]) {
            const int status = AM_rebuild_curve(rail.get(), {.degree = std::max(given.degree, 3),
                                                             .mostSpans = m_options.maxSpans,
                                                             .tolerance = m_curves.tolerance / 4});
            if (status == REBUILD_NEEDS_SPANS) refuse(RailNeedsSpans);
            if (status != REBUILT) refuse(RailNotRebuilt);
        }
        if (m_curves.rails.size() == 2 && !nurbs::kinks(rail.get(), ZQ_tol_parall).empty())
            refuse(number ? SecondHasCorner : RailHasCorner);
        zq_bs_chv_ln01(rail.get());
        return rail;
    }

    /// Turns a rail round, with the places on it.
    static void turnRound(zq_spline& rail, std::vector<double>& places) {
        zq_bs_dir_rev(&rail);
        for (double& place : places) place = 1 - place;
    }
    /// So that it runs from the first place to the last.
    static void orient(zq_spline& rail, std::vector<double>& places) {
        if (ascends(places)) return;
        turnRound(rail, places);
        if (!isRound(rail)) return;
        if (places.front() == 1) places.front() = 0;
        if (places.size() > 1 && places.back() == 0) places.back() = 1;
    }
    static bool ascends(const std::vector<double>& places) {
        for (size_t i = 1; i < places.size(); ++i)
            if (!(places[i] > places[i - 1] + 1e-9)) return false;
        return true;
    }
    /// A closed rail begins in the first place; the others follow.
    static void beginAt(zq_spline& rail, std::vector<double>& places) {
        if (zq_q_bs_clsd(&rail) != 1) return;
        const double first = places[0];
        const bool isWhole = first > 1e-9 && first < 1 - 1e-9;
        if (isWhole &&
            !(rail.form == ZQ_FORM_PERIODIC ? MO_bs_move_seam(&rail, first) : MO_bs_open_at(&rail, first)))
            return;
        zq_bs_chv_ln01(&rail);
        for (double& place : places) {
            place -= isWhole ? first : 0;
            if (place < -1e-9) place += 1;
        }
        places[0] = 0;
        if (places.size() > 1 && places.back() < 1e-9) places.back() = 1;
    }

    // ---- Profiles

    /// Those that aren't to change, or don't need to, stay as they are.
    void putOnCommonKnots(std::vector<Curve>& profiles) {
        for (const Curve& profile : profiles) zq_bs_chv_ln01(profile.get());
        std::vector<const zq_spline*> kept, free;
        for (size_t i = 0; i < profiles.size(); ++i)
            (m_curves.profiles[i].isRebuilt ? free : kept).push_back(profiles[i].get());
        CommonKnots how{.degree = 3, .tolerance = m_curves.tolerance / 4};
        for (const Curve& profile : profiles) how.degree = std::max(how.degree, profile->degree);
        if (m_options.isExplicit) {
            how.degree = std::clamp(m_options.profileDegree, 1, 9),
            how.spans = std::max(m_options.profileSpans, 1);
            const std::vector<const zq_spline*> all = pointers(profiles);
            replace(profiles, MC_on_common_knots(all, how));
            return;
        }
        const bool isAlike = std::ranges::all_of(profiles, [&](const Curve& profile) {
            return profile->degree == profiles[0]->degree && profile->knots == profiles[0]->knots &&
                   profile->form == profiles[0]->form && !MC_is_rational(profile.get(), ZQ_tol_dist10);
        });
        if (profiles.size() == 1 || isAlike) return;
        for (const zq_spline* profile : kept)
            if (MC_is_rational(profile, ZQ_tol_dist10)) refuse(ProfileHasWeights);
        if (kept.empty()) return replace(profiles, MC_on_common_knots(free, how));
        if (!free.empty()) {
            CurvesOnKnots made = MC_on_knots_of(*kept[0], free, how);
            if (made.curves.empty()) refuse(made.lacksSpans ? TooFewSpansForProfiles : ProfileNotRebuilt);
            size_t next = 1;
            for (size_t i = 0; i < profiles.size(); ++i)
                if (m_curves.profiles[i].isRebuilt) profiles[i] = std::move(made.curves[next++]);
        }
        // The last one has all knots in the end; once more round, and all have them.
        for (int round = 0; round < 2; ++round)
            for (size_t i = 1; i < profiles.size(); ++i)
                zq_bs_compat(profiles[i - 1].get(), profiles[i].get());
        for (size_t i = profiles.size(); i-- > 1;) zq_bs_compat(profiles[i - 1].get(), profiles[i].get());
    }
    static std::vector<const zq_spline*> pointers(const std::vector<Curve>& curves) {
        std::vector<const zq_spline*> all;
        for (const Curve& curve : curves) all.push_back(curve.get());
        return all;
    }
    static void replace(std::vector<Curve>& profiles, CurvesOnKnots made) {
        if (made.curves.empty()) refuse(made.lacksSpans ? TooFewSpansForProfiles : ProfileNotRebuilt);
        profiles = std::move(made.curves);
    }

    // ---- One rail

    RailCorners::Frames framesOf(const zq_spline& rail) {
        switch (m_options.mode) {
            case SweepMode::Direction: {
                Vector up = m_options.direction;
                up.normalize();
                return [&rail, up](double t, Side side) {
                    double point[5], way[5];
                    zq_eval1_0tk(t, &rail, side == Side::Left ? -1 : 1, point, way);
                    Vector along = Vector(way) - up * dot(Vector(way), up);
                    if (!along.normalize()) refuse(ViewAlongRail);
                    return RailFrame{Point(point), along, cross(up, along), up};
                };
            }
            case SweepMode::Spine: {
                const zq_spline& spine = *m_curves.spine;
                const auto frames = std::make_shared<RailFrames>(spine);
                // What winds about its spine keeps a side to it. Where both touch, there is no such side.
                const bool hasSide = MC_nearest_pair(rail, spine).distance > 1e-3 * frames->length();
                return [&rail, &spine, frames, hasSide](double t, Side) {
                    const Point at = pointAt(rail, t);
                    double foot = 0;
                    zq_cls_pt_bs(&spine, at.data(), &foot);
                    RailFrame frame = frames->at(foot);
                    Vector aside = at - frame.origin;
                    aside -= frame.along * dot(aside, frame.along);
                    if (hasSide && aside.normalize()) frame.x = aside, frame.y = cross(frame.along, aside);
                    frame.origin = at;
                    return frame;
                };
            }
            case SweepMode::Parallel:
                return [&rail](double t, Side) {
                    return RailFrame{pointAt(rail, t), {0, 0, 1}, {1, 0, 0}, {0, 1, 0}};
                };
            default: {
                const auto frames = std::make_shared<RailFrames>(rail);
                return [frames](double t, Side side) { return frames->at(t, side); };
            }
        }
    }

    void alongOne() {
        zq_spline& rail = *m_rails[0];
        std::vector<Curve> profiles;
        std::vector<double> places;
        std::vector<Point> contacts;
        for (const SweepCurves::Profile& profile : m_curves.profiles) {
            profiles.emplace_back(zq_bs_copy(profile.curve));
            const NearestPair pair = MC_nearest_pair(*profile.curve, rail);
            places.push_back(pair.t2), contacts.emplace_back(pair.places[0]);
        }
        const bool isClosed = zq_q_bs_clsd(&rail) == 1;
        if (isClosed && places.size() > 1) beginAt(rail, places);
        orient(rail, places);
        if (!ascends(places)) refuse(OutOfOrder);
        putOnCommonKnots(profiles);

        const RailCorners corners(rail, framesOf(rail));
        const RailWays ways(rail);
        std::vector<double> shares;
        for (const double place : places) shares.push_back(ways.shareAt(place));
        const bool runsOn = corners.isEndless() && places.size() > 1;
        const ProfileWeights weights(shares, {.closed = runsOn,
                                              .goesBefore = shares.front() > 1e-6,
                                              .goesBehind = shares.back() < 1 - 1e-6,
                                              .middle = m_options.middle});

        // Each profile as it is seen from its place, and how far the rail has to move to it.
        std::vector<std::vector<Vector>> seen;
        std::vector<Vector> moves;
        for (size_t i = 0; i < profiles.size(); ++i) {
            const SectionFrame frame = corners.at(places[i]);
            if (m_options.fit == SweepFit::Turned || m_options.fit == SweepFit::TurnedAndCut)
                contacts[i] = frame.origin;
            const bool railMoves = m_options.fit != SweepFit::ScaledAcross;
            moves.push_back(railMoves ? contacts[i] - frame.origin : Vector());
            std::vector<Vector>& points = seen.emplace_back();
            for (const Point& point : controlPoints(*profiles[i])) {
                const auto shares = sharesOf(point - contacts[i], frame.x, frame.y, frame.along);
                if (!shares) refuse(NoSurface);
                points.push_back(*shares);
            }
        }
        const bool isAlone = profiles.size() == 1;
        const double twist = isAlone ? qxLinear::toRadians(m_options.twist) : 0;
        // The size changes towards the end that is farther from the profile.
        const double end = shares[0] > 0.5 ? 1 / m_options.scale : m_options.scale;
        const auto sizeAt = [&](double share) { return isAlone && end > 0 ? 1 + (end - 1) * share : 1; };
        if (isAlone && !(m_options.scale >= 0)) refuse(NoSurface);
        const double own = std::max(sizeAt(shares[0]), 1e-9);

        const int count = profiles[0]->cvCount();
        std::vector<double> parts(profiles.size());
        const Section section = [&](double t, double* out) {
            const SectionFrame frame = corners.at(t);
            const double share = ways.shareAt(t), angle = twist * (share - shares[0]),
                         size = sizeAt(share) / own;
            weights.at(share, parts.data());
            if (parts.size() == 1) parts[0] = 1;
            Vector move;
            for (size_t k = 0; k < parts.size(); ++k) move += moves[k] * parts[k];
            const double cosine = std::cos(angle) * size, sine = std::sin(angle) * size;
            for (int i = 0; i < count; ++i) {
                Vector v;
                for (size_t k = 0; k < parts.size(); ++k) v += seen[k][i] * parts[k];
                v = {v.x() * cosine - v.y() * sine, v.x() * sine + v.y() * cosine, v.z() * size};
                out = std::copy_n((frame(v) + move).data(), 3, out);
            }
            return true;
        };
        const bool comesBack = corners.isEndless() && sizeAt(1) == sizeAt(0) &&
                               std::abs(std::remainder(twist, 2 * std::numbers::pi)) < 1e-12;
        fit(*profiles[0], section, corners.rail(), comesBack);
    }

    // ---- Two rails

    /// Where a profile meets a rail.
    struct Meeting {
        double onProfile, onRail;
    };
    Meeting meet(const zq_spline& profile, size_t number, size_t railNumber) {
        const MO_CurveMeeting met =
            MO_intersect_curves_scaled(&profile, m_rails[railNumber].get(), m_curves.reach);
        if (met.hits.empty() && !(met.nearest.distance >= 0 && met.nearest.distance <= m_curves.reach)) {
            const bool isOneOfTwo = m_curves.profiles.size() == 2;
            refuse(MissesRail + static_cast<uint32_t>(railNumber + (isOneOfTwo ? 2 * (number + 1) : 0)));
        }
        if (met.hits.empty()) return {met.nearest.t1, met.nearest.t2};
        if (met.hits.size() > 1 || met.hits[0].overlap) warn(railNumber ? MeetsSecondOften : MeetsRailOften);
        return {met.hits[0].t1, met.hits[0].t2};
    }

    void alongTwo() {
        std::vector<Curve> profiles;
        std::vector<double> places[2];
        const bool isCut = m_options.fit != SweepFit::Turned && m_options.fit != SweepFit::TurnedAndCut;
        Meeting ends[2] = {};
        for (size_t i = 0; i < m_curves.profiles.size(); ++i) {
            const zq_spline& profile = *m_curves.profiles[i].curve;
            for (const size_t k : {0, 1}) ends[k] = meet(profile, i, k), places[k].push_back(ends[k].onRail);
            if (std::abs(ends[0].onProfile - ends[1].onProfile) <= ZQ_tol_knot) refuse(NoProfileBetweenRails);
            const bool isWhole = !isCut && m_curves.profiles.size() == 1;
            profiles.emplace_back(isWhole ? zq_bs_copy(&profile)
                                          : MC_bs_segment(ends[0].onProfile, ends[1].onProfile, &profile));
            if (!profiles.back()) refuse(NoProfileBetweenRails);
        }
        const bool isAlone = profiles.size() == 1;
        for (const size_t k : {0, 1}) {
            beginAt(*m_rails[k], places[k]);
            if (isAlone && k == 1 && runsBack(places[0][0], places[1][0])) {
                turnRound(*m_rails[1], places[1]);
                if (isRound(*m_rails[1]) && isEnd(places[1][0])) places[1][0] = 0;
            }
            orient(*m_rails[k], places[k]);
            if (!ascends(places[k])) refuse(OutOfOrder);
            if (!isAlone) cutRail(*m_rails[k], places[k]);
        }
        if (isAlone && (m_options.mode == SweepMode::Parameters || m_options.mode == SweepMode::Lengths))
            endTogether(places);
        const double onProfile[2] = {ends[0].onProfile, ends[1].onProfile};
        if (isAlone && !isCut) return turnAlong(*profiles[0], onProfile, {places[0][0], places[1][0]});
        putOnCommonKnots(profiles);

        std::vector<RailPair> pairs;
        for (size_t i = 0; i < profiles.size(); ++i) pairs.push_back({places[0][i], places[1][i]});
        const Curve whole(zq_bs_copy(m_rails[0].get()));
        const RailPairs partners(*whole, *m_rails[1], pairs, m_options, m_curves.spine);
        takeStretch(partners);
        const RailWays ways(*whole);
        std::vector<double> shares;
        for (const double place : places[0]) shares.push_back(ways.shareAt(place));
        const ProfileWeights weights(shares, {.middle = m_options.middle});

        const std::vector<double> across = sharesAcross(*profiles[0]);
        const bool keepsHeight = m_options.fit == SweepFit::ScaledAcross;
        std::vector<std::vector<Vector>> seen;
        for (size_t k = 0; k < profiles.size(); ++k) {
            const Span span = spanAt(*whole, places[0][k], places[1][k]);
            if (!(span.width > ZQ_tol_dist)) refuse(NoProfileBetweenRails);
            std::vector<Vector>& points = seen.emplace_back();
            for (size_t i = 0; i < across.size(); ++i) {
                const Axes axes = span.axes(across[i]);
                const Vector v = controlPoint(*profiles[k], static_cast<int>(i)) - span.from;
                const double height = keepsHeight ? 1 : span.width;
                points.emplace_back(dot(v, axes.x) / span.width, dot(v, axes.y) / height,
                                    dot(v, axes.z) / height);
            }
        }
        std::vector<double> parts(profiles.size(), 1);
        const Section section = [&](double t, double* out) {
            const Span span = spanAt(*whole, t, partners.secondAt(t));
            if (parts.size() > 1) weights.at(ways.shareAt(t), parts.data());
            const double height = keepsHeight ? 1 : span.width;
            for (size_t i = 0; i < across.size(); ++i) {
                Point place = i == 0 ? span.from : span.to;
                if (i > 0 && i + 1 < across.size()) {
                    Vector v;
                    for (size_t k = 0; k < parts.size(); ++k) v += seen[k][i] * parts[k];
                    const Axes axes = span.axes(across[i]);
                    place = span.from + axes.x * (v.x() * span.width) +
                            (axes.y * v.y() + axes.z * v.z()) * height;
                }
                out = std::copy_n(place.data(), 3, out);
            }
            return true;
        };
        const bool comesBack =
            isAlone && m_rails[0]->form == ZQ_FORM_PERIODIC && m_rails[1]->form == ZQ_FORM_PERIODIC;
        fit(*profiles[0], section, *m_rails[0], comesBack);
    }

    static bool isStart(double place) { return place < 1e-9; }
    static bool isEnd(double place) { return place > 1 - 1e-9; }
    static bool isRound(const zq_spline& rail) { return zq_q_bs_clsd(&rail) == 1; }

    /// With a lone profile at an end of both, the rails leave it together.
    bool runsBack(double first, double second) const {
        if (!isRound(*m_rails[1]) && ((isStart(first) && isEnd(second)) || (isEnd(first) && isStart(second))))
            return true;
        return dot(wayAt(*m_rails[0], first), wayAt(*m_rails[1], second)) < 0;
    }
    /// Where a lone profile stands at the end of one rail, the other one ends there, too.
    void endTogether(std::vector<double>* places) {
        if (isRound(*m_rails[0]) || isRound(*m_rails[1])) return;
        const double at[2] = {places[0][0], places[1][0]};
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

    /// The first rail ends where the second one does.
    void takeStretch(const RailPairs& partners) {
        const auto stretch = partners.stretch();
        if (!stretch) refuse(RailsNotAligned);
        if (stretch->from <= 0 && stretch->to >= 1) return;
        zq_spline* part = zq_bs_trim(stretch->from, stretch->to, m_rails[0].get());
        if (!part) refuse(RailsNotAligned);
        zq_bs_transfer(&part, m_rails[0].get());
    }

    struct Axes {
        Vector x, y, z;
    };
    /// From one rail to the other.
    struct Span {
        Point from, to;
        Vector ways[2], x;
        double width;

        /// Beside a rail it counts more than the other one.
        Axes axes(double share) const {
            Vector y = ways[0] * (1 - share) + ways[1] * share;
            y -= x * dot(x, y);
            if (!y.normalize()) {
                y = ways[0] - x * dot(x, ways[0]);
                if (!y.normalize()) refuse(RailsNotAligned);
            }
            return {x, y, cross(x, y)};
        }
    };
    Span spanAt(const zq_spline& first, double t, double s) const {
        Span span{
            pointAt(first, t), pointAt(*m_rails[1], s), {wayAt(first, t), wayAt(*m_rails[1], s)}, {}, 0};
        span.x = span.to - span.from;
        span.width = span.x.length();
        // Rails may meet in an end.
        if (!(span.width > ZQ_tol_dist)) {
            if (t > 1e-9 && t < 1 - 1e-9) refuse(RailsTouch);
            span.x = span.ways[0].orthogonalVector(), span.width = 0;
        } else {
            span.x = span.x / span.width;
        }
        return span;
    }

    /// The profile keeps its shape, and turns about the first rail until a place of it lies on the second one.
    void turnAlong(const zq_spline& profile, const double* ends, const RailPair& pair) {
        const Curve whole(zq_bs_copy(m_rails[0].get()));
        const RailPairs partners(*whole, *m_rails[1], {pair}, m_options, m_curves.spine);
        takeStretch(partners);
        const Point pivot = pointAt(profile, ends[0]);
        const auto farAt = [&](double g) { return distance(pointAt(profile, g), pivot); };
        // Where the profile is as far from the first rail as the second one is: next to where it met that.
        const auto reachAt = [&](double width) {
            constexpr int kSteps = 200;
            double best = HUGE_VAL;
            for (const double limit : {profile.start(), profile.end()}) {
                const double step = (limit - ends[1]) / kSteps;
                for (int i = 0; i < kSteps && step != 0; ++i) {
                    double low = ends[1] + i * step, high = i + 1 == kSteps ? limit : low + step;
                    const bool isNearer = farAt(low) < width;
                    if (isNearer == (farAt(high) < width) && farAt(low) != width) continue;
                    for (int k = 0; k < 60; ++k) {
                        const double middle = std::midpoint(low, high);
                        ((farAt(middle) < width) == isNearer ? low : high) = middle;
                    }
                    if (std::abs(low - ends[1]) < std::abs(best - ends[1])) best = low;
                    break;
                }
            }
            // The profile's own end may just reach it.
            for (const double end : {profile.start(), profile.end()})
                if (best == HUGE_VAL && std::abs(farAt(end) - width) <= m_curves.reach) best = end;
            if (best == HUGE_VAL) refuse(NoHoldWhileTurning);
            return best;
        };
        const auto axesAt = [&](double t, const Point& at, const Point& to) {
            Vector x = to - at;
            if (!x.normalize()) refuse(RailsTouch);
            Vector z = m_options.direction;
            if (m_options.mode != SweepMode::Direction) {
                Vector lead = wayAt(*whole, t);
                if (m_options.mode == SweepMode::Spine) {
                    double foot = 0;
                    zq_cls_pt_bs(m_curves.spine, at.data(), &foot);
                    lead = wayAt(*m_curves.spine, foot);
                }
                z = cross(x, lead);
            }
            Vector y = cross(z, x);
            if (!z.normalize() || !y.normalize()) refuse(RailsNotAligned);
            return Axes{x, y, z};
        };
        const Axes first = axesAt(pair.first, pivot, pointAt(*m_rails[1], pair.second));

        const bool isCut = m_options.fit == SweepFit::TurnedAndCut;
        const Curve pattern =
            isCut ? Curve(MC_bs_segment(ends[0], ends[1], &profile)) : Curve(zq_bs_copy(&profile));
        if (!pattern) refuse(NoProfileBetweenRails);
        const std::vector<Point> own = controlPoints(*pattern);
        const Section section = [&](double t, double* out) {
            const Point at = pointAt(*whole, t), to = pointAt(*m_rails[1], partners.secondAt(t));
            const double reach = reachAt(distance(at, to));
            const Axes there = axesAt(t, at, to);
            // As the frames carry it, and then turned so that the place meets the rail.
            const auto carried = [&](const Point& point) {
                const Vector v = *sharesOf(point - pivot, first.x, first.y, first.z);
                return there.x * v.x() + there.y * v.y() + there.z * v.z();
            };
            const Axes met = axesAt(t, at, at + carried(pointAt(profile, reach)));
            const auto put = [&](const Point& point) {
                const auto v = sharesOf(carried(point), met.x, met.y, met.z);
                if (!v) refuse(RailsNotAligned);
                return at + there.x * v->x() + there.y * v->y() + there.z * v->z();
            };
            const std::vector<Point> points = isCut ? cutLike(*pattern, profile, ends[0], reach) : own;
            for (const Point& point : points) out = std::copy_n(put(point).data(), 3, out);
            return true;
        };
        fit(*pattern, section, *m_rails[0], false);
    }

    /// Another part of the profile, on the knots of the first one.
    static std::vector<Point> cutLike(const zq_spline& pattern, const zq_spline& profile, double from,
                                      double to) {
        nurbs::Polygon made{pattern.degree, pattern.spans, 3, pattern.knots,
                            std::vector<double>(static_cast<size_t>(pattern.cvCount()) * 3)};
        nurbs::NormalEquations equations(made, false);
        const double* knot = pattern.knots.data() + pattern.degree - 1;
        const auto place = [&](double t) {
            return pointAt(profile,
                           std::lerp(from, to, (t - pattern.start()) / (pattern.end() - pattern.start())));
        };
        for (int i = 0; i < pattern.spans; ++i)
            for (int k = 0; knot[i + 1] > knot[i] && k < pattern.degree + 3; ++k) {
                const double t = std::lerp(knot[i], knot[i + 1], (k + 0.5) / (pattern.degree + 3));
                equations.add(t, 0, place(t).data(), 1);
            }
        const int last = made.cvCount() - 1;
        std::copy_n(place(pattern.start()).data(), 3, made.cv(0)), equations.hold(0);
        std::copy_n(place(pattern.end()).data(), 3, made.cv(last)), equations.hold(last);
        equations.solve(made);
        std::vector<Point> points;
        for (int i = 0; i <= last; ++i) points.emplace_back(made.cv(i));
        return points;
    }

    // ---- The surface

    void fit(const zq_spline& profile, const Section& section, const zq_spline& rail, bool isClosed) {
        const int most =
            m_options.maxSpans > 0 ? std::max(m_options.maxSpans, rail.spans) : 64 + 16 * rail.spans;
        const auto made = [&](const zq_spline& on, int spans) {
            return fitSections({.section = profile, .at = section, .closed = isClosed, .rail = &on},
                               {.gap = m_curves.tolerance}, spans);
        };
        // What a rail of a low degree can't follow takes many spans: then a higher one is better.
        constexpr int kSmooth = 3;
        SectionFit fitted = made(rail, rail.degree < kSmooth ? rail.spans : most);
        if (rail.degree < kSmooth && !(fitted.surface && fitted.deviation <= m_curves.tolerance)) {
            const Curve higher(zq_bs_copy(&rail));
            if (zq_set_deg_bs(higher.get(), kSmooth) == 0) fitted = made(*higher, most);
        }
        if (!fitted.surface) refuse(NoSurface);
        if (fitted.deviation > m_curves.tolerance) warn(SpansRanOut);
        if (folds(*fitted.surface)) warn(MayFold);
        m_made.surface = std::move(fitted.surface), m_made.deviation = fitted.deviation;
    }

    /// Where a profile reaches further than the rail bends, its far side runs backwards.
    static bool folds(const zq_surface& surface) {
        constexpr int kAcross = 4, kInSpan = 2;
        const auto wayAt = [&](double u, double v) {
            double point[3], alongU[3], alongV[3];
            zq_eval2_1(u, v, &surface, point, alongU, alongV);
            return Vector(alongV);
        };
        const int steps = kInSpan * surface.v.spans;
        for (int j = 0; j < steps; ++j) {
            const double v = std::lerp(surface.v.start(), surface.v.end(), (j + 0.5) / steps);
            Vector before = wayAt(surface.u.start(), v);
            for (int i = 1; i <= kAcross; ++i) {
                const Vector way =
                    wayAt(std::lerp(surface.u.start(), surface.u.end(), double(i) / kAcross), v);
                if (dot(before, way) < 0) return true;
                before = way;
            }
        }
        return false;
    }

    /// u along the rail.
    void finish() {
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

    const SweepCurves& m_curves;
    const SweepOptions& m_options;
    std::vector<Curve> m_rails;
    Swept m_made;
};

}  // namespace

Swept MO_sweep(const SweepCurves& curves, const SweepOptions& options) {
    try {
        return Sweep(curves, options).run();
    } catch (const Refusal& refusal) {
        return {{}, 0, refusal.message};
    }
}

JointAlignment MO_join_sweep(zq_surface& surface, std::span<const JointTask> tasks,
                             const JointDeviation& tolerances, int mostSpans) {
    for (const JointTask& task : tasks) {
        const bool crossesV = task.edge.constantV;
        const zq_surface::Direction& across = crossesV ? surface.v : surface.u;
        if (across.form == ZQ_FORM_PERIODIC) continue;
        if (across.degree < 3)
            zq_srf_up_mu_mv(&surface, crossesV ? surface.u.degree : 3, crossesV ? 3 : surface.v.degree);
        for (const double share : {0.125, 0.25}) {
            const double t = std::lerp(across.start(), across.end(), task.edge.atEnd ? 1 - share : share);
            zq_srf_add_kn(t, 1, crossesV, &surface, 0.06 * (across.end() - across.start()));
        }
    }
    return alignEdges(surface, tasks, tolerances, mostSpans);
}
