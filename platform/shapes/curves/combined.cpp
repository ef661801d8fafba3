// A drawing tells that the curve lies on a wall through it, which runs along the axis that it is seen along. Two walls meet in the
// curve.
#include "shapes/curves/combined.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/surfaces/primitives.h"
#include "shapes/curves/curvature_rebuild.h"
#include "shapes/curves/segments.h"

namespace {

/// A stretch of a drawing that stays at one height of the axis that both drawings show.
struct Level {
    // Both ends are knots of the drawing; the height is the lowest control point of the first
    // span.
    double from, to, height;
};

// With positive weights a span stays within the hull of its control points, so it is level if they
// are. The levels come in the order of the parameter, which partsWithout needs.
std::vector<Level> levelsOf(const zq_spline& curve, int up, double tolerance) {
    std::vector<Level> levels;
    // Offset so that span i runs from knot[i] to knot[i + 1] and has the control points i to i +
    // degree.
    const double* knot = curve.knots.data() + curve.degree - 1;
    for (int i = 0; i < curve.spans; ++i) {
        if (!(knot[i + 1] > knot[i])) continue;
        const auto heightAt = [&](int k) { return curve.cv(i + k)[up] / curve.weight(i + k); };
        double low = heightAt(0), high = low;
        for (int k = 1; k <= curve.degree; ++k)
            low = std::min(low, heightAt(k)), high = std::max(high, heightAt(k));
        if (high - low > tolerance) continue;
        // The height stays that of the first span, so a slow climb doesn't creep on as one level:
        // at a tolerance of 0.01, spans at 0, 0.008 and 0.016 give one level for the first two and
        // another for the third.
        if (!levels.empty() && levels.back().to == knot[i] &&
            std::abs(levels.back().height - low) <= tolerance)
            levels.back().to = knot[i + 1];
        else
            levels.push_back({knot[i], knot[i + 1], low});
    }
    return levels;
}

/// What is left of a drawing without the levels that the other one has, too.
std::vector<ZqOwned<zq_spline>> partsWithout(const zq_spline& curve, const std::vector<Level>& own,
                                             const std::vector<double>& common, double tolerance) {
    std::vector<ZqOwned<zq_spline>> parts;
    double from = curve.start();
    const auto add = [&](double to) {
        if (to > from) parts.emplace_back(zq_bs_trim(from, to, &curve));
    };
    for (const Level& level : own) {
        if (std::ranges::none_of(common, [&](double h) { return std::abs(h - level.height) <= tolerance; }))
            continue;
        add(level.from);
        from = level.to;
    }
    // Any level taken out moves this past the start, so here nothing was cut. A drawing from 0 to
    // 10 with a common level from 4 to 6 leaves 0 to 4 and 6 to 10, and one that is level
    // throughout leaves nothing.
    if (from == curve.start())
        parts.emplace_back(zq_bs_copy(&curve));
    else
        add(curve.end());
    std::erase(parts, nullptr);
    return parts;
}

struct Room {
    double low[3] = {HUGE_VAL, HUGE_VAL, HUGE_VAL}, high[3] = {-HUGE_VAL, -HUGE_VAL, -HUGE_VAL};

    void include(const zq_spline& curve) {
        for (int i = 0; i < curve.cvCount(); ++i)
            for (int k = 0; k < 3; ++k) {
                const double x = curve.cv(i)[k] / curve.weight(i);
                low[k] = std::min(low[k], x), high[k] = std::max(high[k], x);
            }
    }
    double size() const { return std::max({high[0] - low[0], high[1] - low[1], high[2] - low[2]}); }
};

ZqOwned<zq_surface> wall(const zq_spline& drawing, int axis, const Room& room) {
    ZqOwned<zq_spline> base(zq_bs_copy(&drawing));
    // The wall reaches past both drawings by a tenth of the largest side, so that what it meets
    // doesn't end on its edge. With a room from 0 to 100 it starts at -10 and is 120 high.
    const double beyond = 0.1 * room.size(), start = room.low[axis] - beyond;
    for (int i = 0; i < base->cvCount(); ++i) base->cv(i)[axis] = start * base->weight(i);
    double up[3] = {};
    up[axis] = 1;
    return ZqOwned<zq_surface>(zq_srf_extr_bs(base.get(), up, room.high[axis] + beyond - start, 0, 1));
}

/// Intersections have many spans: each piece from corner to corner is made anew.
ZqOwned<zq_curve> rebuilt(const zq_curve& branch, int degree, double tolerance) {
    ZqOwned<zq_curve> made;
    const zq_spline* piece = branch.first;
    do {
        zq_spline* plain = nullptr;
        // In a do loop this goes on to the condition, which also steps to the next piece.
        if (AM_curvature_rebuild(piece, &plain, {.degree = degree, .tolerance = tolerance}) != REBUILT)
            continue;
        if (made)
            zq_crv_app_bs(made.get(), plain);
        else
            made.reset(zq_crv_bs(plain));
    } while ((piece = piece->next) && piece != branch.first);
    if (made) zq_set_form_crv(made.get());
    return made;
}

/// Joins the two branches that end at a common level.
void bridge(std::vector<ZqOwned<zq_curve>>& curves, int up, double height, double tolerance) {
    struct End {
        size_t curve;
        int end;
        double point[3];
    };
    std::vector<End> ends;
    for (size_t i = 0; i < curves.size(); ++i)
        for (const int end : {0, 1}) {
            End found{i, end, {}};
            zq_set_pt_soe_crv(curves[i].get(), end, found.point);
            if (std::abs(found.point[up] - height) <= tolerance) ends.push_back(found);
        }
    // Only two ends of different curves can be joined without a choice. A closed curve that begins
    // at this height counts twice and is left alone.
    if (ends.size() != 2 || ends[0].curve == ends[1].curve) return;
    zq_curve &first = *curves[ends[0].curve], &second = *curves[ends[1].curve];
    // The first curve has to end at the level and the second to begin there. The points were taken
    // before, so turning a curve round doesn't change the line between them.
    if (ends[0].end == 0) zq_crv_rev_dir(&first);
    if (ends[1].end == 1) zq_crv_rev_dir(&second);
    if (zq_spline* line = zq_bs_line_2pt(ends[0].point, ends[1].point)) zq_crv_app_bs(&first, line);
    const zq_spline* piece = second.first;
    // Copies, because the second curve still holds its own pieces until it is erased below.
    do zq_crv_app_bs(&first, zq_bs_copy(piece));
    while ((piece = piece->next) != second.first);
    zq_crv_re_par(0, &first), zq_set_form_crv(&first);
    // Ends were gathered by rising index, so the second curve stands behind the first, and erasing
    // it doesn't shift that one.
    curves.erase(curves.begin() + static_cast<ptrdiff_t>(ends[1].curve));
}

}  // namespace

CombinedCurves MO_combine_curves_scaled(const CurveDrawing& a, const CurveDrawing& b, double tolerance) {
    constexpr uint32_t kNothingMade = 181;
    CombinedCurves made{{}, {ConstructionMessage::Warning, kNothingMade}};
    const auto isUsable = [](const CurveDrawing& drawing) {
        return nurbs::isSound(&drawing.curve) && drawing.curve.dim == 3 && drawing.axis >= 0 &&
               drawing.axis < 3;
    };
    if (!isUsable(a) || !isUsable(b) || a.axis == b.axis || !(tolerance > 0)) return made;
    Room room;
    room.include(a.curve), room.include(b.curve);
    // The axes 0, 1 and 2 add up to 3, so this is the one that is left: 0 and 2 give 1. It holds
    // only for two different axes, as tested above.
    const int up = 3 - a.axis - b.axis;

    const std::vector<Level> levelsA = levelsOf(a.curve, up, tolerance),
                             levelsB = levelsOf(b.curve, up, tolerance);
    // Where both drawings stay at the same height, both walls are flat there and lie in one plane
    // instead of crossing in a curve. Such stretches are cut out of both, and bridge() later
    // closes the gap with a line. A level that only one drawing has can stay.
    std::vector<double> common;
    for (const Level& level : levelsA)
        if (std::ranges::any_of(levelsB, [&](const Level& other) {
                return std::abs(other.height - level.height) <= tolerance;
            }))
            common.push_back(level.height);

    const int degree =
        a.curve.degree == 1 && b.curve.degree == 1 ? 1 : std::max({a.curve.degree, b.curve.degree, 3});
    // Half for what meets, half for what is made of that.
    const double half = tolerance / 2;
    // Each part of one drawing is tried against each of the other, and pairs that don't meet add
    // nothing.
    for (const ZqOwned<zq_spline>& partA : partsWithout(a.curve, levelsA, common, tolerance))
        for (const ZqOwned<zq_spline>& partB : partsWithout(b.curve, levelsB, common, tolerance)) {
            const ZqOwned<zq_surface> first = wall(*partA, a.axis, room), second = wall(*partB, b.axis, room);
            if (!first || !second) continue;
            const auto met = zq_bld_xss_Hsegs(first.get(), second.get(), half);
            if (!met) continue;
            for (const zq_xseg& branch : met->segments) {
                ZqOwned<zq_curve> curve = branch.space ? rebuilt(*branch.space, degree, half) : nullptr;
                if (curve) made.curves.push_back(std::move(curve));
            }
        }
    // The height is that of the first drawing. The other's level may be a tolerance away, and
    // meeting and rebuilding may use up another one between them, hence twice the tolerance.
    for (const double height : common) bridge(made.curves, up, height, 2 * tolerance);
    // The warning set at the beginning holds for each early return, too, and goes only when there
    // is a curve.
    if (!made.curves.empty()) made.message = {};
    return made;
}
