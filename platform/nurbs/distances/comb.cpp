/*
 * Spreads places evenly over one shape and finds the nearest place of another shape for each. The
 * places are gathered in one list, curves before surfaces, then measured in parallel, and last
 * packed together without those in trimmed parts. Spacing goes by arc length, on a surface by that
 * of one middle line in each direction.
 */
#include "nurbs/distances/comb.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "nurbs/curves/measure.h"
#include "nurbs/distances/feet.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surfaces.h"

namespace nurbs {
namespace {

constexpr int kFewest = 5, kMostAlong = 10000, kMostAcross = 500;
constexpr double kLengths = 1e-3;  ///< they only say where the teeth stand

// Works by arc length, so teeth stay evenly spaced where the curve's speed varies. `count` must be
// at least 2, which `teethAlong` ensures.
std::vector<double> evenly(const zq_spline& curve, int count, double length) {
    std::vector<double> places(count);
    for (int i = 0; i < count; ++i) {
        const double share = double(i) / (count - 1);
        places[i] = std::lerp(curve.start(), curve.end(), share);
        // A curve without length keeps the evenly spread parameter from above.
        if (length > 0) zq_crvp_fs_bs(&curve, share * length, kLengths, nullptr, &places[i]);
    }
    // Lengths are only approximate, so the ends are set exactly.
    places.front() = curve.start(), places.back() = curve.end();
    return places;
}

/// Along the surface's middle. Its sides may be poles.
std::vector<double> evenly(const zq_surface& surface, int direction, double spacing) {
    const zq_surface::Direction& other = direction == 0 ? surface.v : surface.u;
    const ZqOwned<zq_spline> line(
        zq_bs_srf_u_v(direction == 0 ? 1 : 0, 0.5 * (other.start() + other.end()), &surface));
    if (!line) return {};
    const double length = zq_len_bs(line.get(), kLengths);
    return evenly(*line, teethAlong(length, spacing, kMostAcross), length);
}

}  // namespace

// Length 10 at spacing 2.5 gives 10 / 2.5 + 1 = 5 teeth, with one at each end. The added 1e-9
// saves the last tooth when the quotient lands just below a whole number. Clamping comes before
// the cast, since a huge quotient wouldn't fit an int.
int teethAlong(double length, double spacing, int most) {
    if (!(spacing > 1e-9)) return kFewest;
    return static_cast<int>(std::clamp(length / spacing + 1 + 1e-9, double(kFewest), double(most)));
}

Comb combBetween(const Measured& from, const Measured& to, double spacing, const DeviationRules& rules) {
    struct Place {
        const Measured::Sheet* sheet;
        const Measured::Line* line;
        double u, v;
    };
    std::vector<Place> places;
    Comb comb;
    for (const Measured::Line& line : from.lines()) {
        // Edges of a sheet are left out, as the sheet brings its own places.
        if (line.sheet) continue;
        const double length = zq_len_bs(line.record, kLengths);
        for (const double t : evenly(*line.record, teethAlong(length, spacing, kMostAlong), length))
            places.push_back({nullptr, &line, t, 0});
    }
    comb.count = static_cast<int>(places.size());
    for (const Measured::Sheet& sheet : from.sheets()) {
        const std::vector<double> us = evenly(*sheet.record, 0, spacing),
                                  vs = evenly(*sheet.record, 1, spacing);
        comb.count = std::max(comb.count, static_cast<int>(std::min(us.size(), vs.size())));
        for (const double u : us)
            for (const double v : vs) places.push_back({&sheet, nullptr, u, v});
    }

    const Ground ground(to);
    constexpr double kLean = 0.03;  // curves seldom end at just the same place
    const DeviationCounts counts(from, rules, kLean);
    comb.teeth.resize(places.size());
    // Not `bool`, whose vector packs bits: threads writing to neighbours would disturb each other.
    std::vector<char> isIn(places.size(), true);
    qxUtil::parallelFor(places.size(), 16, [&](size_t i) {
        const Place& at = places[i];
        Tooth& tooth = comb.teeth[i];
        if (at.sheet) {
            isIn[i] =
                at.sheet->contains(at.u, at.v, 1e-9) && evaluate(at.sheet->view, at.u, at.v, 0, tooth.place);
        } else {
            isIn[i] = evaluate(at.line->view, at.u, 0, tooth.place);
        }
        if (!isIn[i]) return;
        const Vector3 place = vectorOf(tooth.place);
        const Foot foot = ground.footOf(place);
        tooth.counts = counts(place, foot);
        // Teeth that don't count stay in the comb, with a zero way.
        const Vector3 way = tooth.counts ? foot.place - place : Vector3{};
        std::copy_n(way.data(), 3, tooth.way);
    });
    size_t kept = 0, counting = 0;
    for (size_t i = 0; i < places.size(); ++i) {
        if (!isIn[i]) continue;
        // `kept` never passes `i`, so packing in place keeps the order and overwrites nothing
        // still needed.
        const Tooth& tooth = comb.teeth[kept++] = comb.teeth[i];
        if (tooth.counts) comb.mean += length(vectorOf(tooth.way)), ++counting;
    }
    comb.teeth.resize(kept);
    if (counting) comb.mean /= static_cast<double>(counting);
    return comb;
}

}  // namespace nurbs
