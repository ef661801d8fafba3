// What sweeps along one rail have in common with those along two: their curves put right, and the surface through the sections.
// For this folder.
#pragma once
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <vector>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/sweeps/rail_way.h"
#include "shapes/sweeps/sweep.h"

namespace sweeping {

using nurbs::pointAt, nurbs::controlPoint;
using qxLinear::Point, qxLinear::Vector;

/// Numbers of texts in construction_messages.h.
enum Text : uint32_t {
    MissesRail =
        4,  ///< then, for each: the only profile, the first and the second one; the second rail's follow each
    MeetsRailOften = 10,
    MeetsSecondOften = 13,
    RailHasCorner = 19,
    SecondHasCorner = 20,
    SpineHasBreak = 22,
    ProfileHasWeights = 26,
    ViewAlongRail = 35,
    RailNotRebuilt = 38,
    ProfileNotRebuilt = 39,
    OutOfOrder = 40,
    LeavesMode = 41,
    SpineExtended = 42,
    TooFewSpansForProfiles = 45,
    FirstTooShort = 52,
    SecondTooShort = 53,
    NoProfileBetweenRails = 54,
    RailsTouch = 57,
    RailsNotAligned = 58,
    NothingGiven = 84,
    RailTooShort = 88,
    RailHasManySpans = 92,
    RailNeedsSpans = 93,
    NoHoldWhileTurning = 102,
    NoSurface = 200,
    SpansRanOut = 201,
    MayFold = 202,
    HasFewSpans = 203,
};

/// Ends a sweep with the reason.
struct Refusal {
    ConstructionMessage message;
};
[[noreturn]] inline void refuse(uint32_t text) {
    throw Refusal{{ConstructionMessage::Error, text}};
}

using Curve = ZqOwned<zq_spline>;

/// Of length 1; at the end, as it arrives there.
inline Vector directionAt(const zq_spline& spline, double t) {
    return MC_way_beside(spline, t, t >= spline.end() ? nurbs::Side::Left : nurbs::Side::Right);
}
inline std::vector<Point> controlPoints(const zq_spline& spline) {
    std::vector<Point> points;
    for (int i = 0; i < spline.cvCount(); ++i) points.push_back(controlPoint(spline, i));
    return points;
}

/// The numbers that make a vector from three others, which needn't stand at right angles. Nothing where they lie in a plane.
inline std::optional<Vector> sharesOf(const Vector& v, const Vector& x, const Vector& y, const Vector& z) {
    const double volume = dot(x, cross(y, z));
    if (!(std::abs(volume) > 1e-9)) return std::nullopt;
    return Vector(dot(v, cross(y, z)), dot(v, cross(z, x)), dot(v, cross(x, y))) / volume;
}

/// How far from the start each control point has its strongest say.
inline std::vector<double> sharesAcross(const zq_spline& profile) {
    std::vector<double> shares;
    for (int i = 0; i < profile.cvCount(); ++i) {
        const double sum = std::accumulate(&profile.knots[i], &profile.knots[i] + profile.degree, 0.0);
        shares.push_back((sum / profile.degree - profile.start()) / (profile.end() - profile.start()));
    }
    // Where spans are joined, the points beside a joint lie on one line with it, and have to move as one. In a row of parabolas and arcs
    // they all do.
    const int degree = profile.degree, end = profile.cvCount() - degree;
    const auto isJoint = [&](int i) { return i < end && profile.knots[i] == profile.knots[i + degree - 1]; };
    for (int i = degree; degree > 1 && i < end; ++i) {
        if (!isJoint(i)) continue;
        const int from = i - 1;
        while (isJoint(i + 2)) i += 2;
        std::fill(&shares[from], &shares[i + 2], std::midpoint(shares[from], shares[i + 1]));
    }
    return shares;
}

// Places on rails, from 0 to 1

inline bool isStart(double place) {
    return place < 1e-9;
}
inline bool isEnd(double place) {
    return place > 1 - 1e-9;
}
inline bool isRound(const zq_spline& rail) {
    return zq_q_bs_clsd(&rail) == 1;
}

/// But for a corner that nobody sees, as where a fitted ring closes.
inline bool closesSmoothly(const zq_spline& rail) {
    constexpr double kSeen = 1e-4;  // radians
    const Vector out = directionAt(rail, rail.start()), in = directionAt(rail, rail.end());
    return isRound(rail) && cross(in, out).length() <= kSeen && dot(in, out) > 0;
}

/// The first profile was picked again as the last one, or a copy of it, whichever way that runs.
inline bool isPickedAgain(const zq_spline& first, const zq_spline& last) {
    if (first.degree != last.degree || first.stride() != last.stride()) return false;
    const Curve turned(zq_bs_copy(&last));
    zq_bs_dir_rev(turned.get());
    return first.cvs == last.cvs || first.cvs == turned->cvs;
}

class SweepSteps {
 protected:
    /// Writes the control points of the section at a place of the first rail.
    using Section = std::function<bool(double t, double* out)>;

    SweepSteps(const SweepCurves& curves, const SweepOptions& options);

    void warn(uint32_t text) {
        if (m_made.message.kind == ConstructionMessage::None)
            m_made.message = {ConstructionMessage::Warning, text};
    }
    /// The text for one profile of two; those for the first and the second one follow that for a lone one.
    uint32_t ofProfile(Text text, size_t number) const {
        return text + (m_curves.profiles.size() == 2 ? static_cast<uint32_t>(number) + 1 : 0);
    }
    /// Tells where no section can stand across the spine.
    void checkSpine();
    /// Turns a rail round, with the places on it.
    static void turnRound(zq_spline& rail, std::vector<double>& places);
    /// So that it runs from the first place to the last.
    static void orient(zq_spline& rail, std::vector<double>& places);
    static bool ascends(const std::vector<double>& places);
    /// A closed rail begins in the first place; the others follow.
    static void beginAt(zq_spline& rail, std::vector<double>& places);
    /// Where one of them has a joint all have a knot, be it that their shapes don't need it: then the same parameters belong together.
    /// False, and no change, where that isn't so. Arcs of the same angle, as at both ends of a pipe, have the same weights: nothing keeps
    /// those from staying arcs.
    static bool shareKnots(std::vector<Curve>& profiles);
    /// The same for profiles of lines and arcs that turn alike, as those of a beam that gets wider: where one becomes the other belongs
    /// together, or the flat parts would sag between them.
    bool shareJoints(std::vector<Curve>& profiles) const;
    /// Those that aren't to change, or don't need to, stay as they are.
    void putOnCommonKnots(std::vector<Curve>& profiles);
    void fit(const zq_spline& profile, const Section& section, const zq_spline& rail, bool isClosed);
    /// u along the rail.
    void finish();

    const SweepCurves& m_curves;
    const SweepOptions& m_options;
    std::vector<Curve> m_rails;  ///< from 0 to 1
    /// Where sections bend otherwise all at once, though the first rail runs evenly on and has no knot.
    std::vector<double> m_bends;
    Swept m_made;

 private:
    void check() const;
    int mostSpans(const zq_spline& rail);
    std::vector<double> sharesOfProfiles(const zq_spline& rail) const;
    /// Makes it anew with as few spans as it takes. Answers an AM_RebuildStatus.
    int thin(zq_spline& curve) const;
    /// As it will be used, from 0 to 1.
    Curve rail(size_t number);
    /// Curves made anew on given spans may leave the ones that were drawn, and so does the surface.
    void note(const CurvesOnKnots& made) { m_made.deviation = std::max(m_made.deviation, made.deviation); }
    void replace(std::vector<Curve>& profiles, CurvesOnKnots made);
};

Swept alongOneRail(const SweepCurves& curves, const SweepOptions& options);
Swept alongTwoRails(const SweepCurves& curves, const SweepOptions& options);

}  // namespace sweeping
