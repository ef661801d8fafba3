/*
 * Decides by distances and tangents how curves of a boundary run, and reverses them in place where
 * they have to follow each other. The general ordering chains sides greedily into a loop; the
 * versions for four and three sides call it and then turn some sides back, so that their ends no
 * longer follow one another round. The turning sense is separate and changes nothing.
 */
#include "shapes/chains/chains.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/chains/curve_ends.h"

// Sums the distances between eleven places on both curves, once with equal steps and once with the
// second curve taken backwards. A tie counts as not opposite.
bool MC_curves_run_opposite(const zq_spline* a, const zq_spline* b) {
    if (!a || !b || a->spans < 1 || b->spans < 1) return false;
    constexpr int kSteps = 10;
    const auto place = [](const zq_spline* s, int step) {
        return nurbs::pointAt(*s, std::lerp(s->start(), s->end(), step / double{kSteps}));
    };
    double same = 0, opposite = 0;
    for (int i = 0; i <= kSteps; ++i) {
        same += distance(place(a, i), place(b, i));
        opposite += distance(place(a, i), place(b, kSteps - i));
    }
    return same > opposite;
}

namespace {

void turn(MC_ChainEntry& side) {
    zq_bs_dir_rev(side.curve);
    if (side.companion) zq_bs_dir_rev(side.companion);
}

double gap(const MC_ChainEntry& a, int endOfA, const MC_ChainEntry& b, int endOfB) {
    return distance(MC_ends_of(a.curve)[endOfA], MC_ends_of(b.curve)[endOfB]);
}

}  // namespace

bool MC_chain_orient_curves(std::span<MC_ChainEntry> sides, double tolerance) {
    if (sides.empty() || std::ranges::any_of(sides, [](const auto& side) { return !side.curve; }))
        return false;
    // The side before is in its final place and direction by now, so its end is what the remaining
    // sides are measured from. The first side stays as it is.
    for (size_t i = 1; i < sides.size(); ++i) {
        size_t next = i;
        bool turned = false;
        double least = HUGE_VAL;
        for (size_t j = i; j < sides.size(); ++j)
            for (const int end : {0, 1}) {
                const double distance = gap(sides[i - 1], 1, sides[j], end);
                // On a tie the earlier side wins, and its start before its end, so nothing is
                // turned without need.
                if (distance < least) least = distance, next = j, turned = end == 1;
            }
        std::swap(sides[i], sides[next]);
        if (turned) turn(sides[i]);
    }
    bool closes = true;
    // The modulo compares the last side with the first. A single side is measured against its own
    // start.
    for (size_t i = 0; i < sides.size(); ++i)
        closes = closes && gap(sides[i], 1, sides[(i + 1) % sides.size()], 0) <= 10 * tolerance;
    return closes;
}

bool MC_chain_orient_four(std::span<MC_ChainEntry, 4> sides, double tolerance) {
    const bool closes = MC_chain_orient_curves(sides, tolerance);
    // Round the loop, facing sides run against each other. Turning the last two makes 2 run like 0
    // and 3 like 1; the gaps were measured before that.
    if (sides[0].curve) turn(sides[2]), turn(sides[3]);
    return closes;
}

bool MC_chain_orient_three(std::span<MC_ChainEntry, 3> sides, double tolerance) {
    if (!sides[0].curve || !sides[1].curve || !sides[2].curve) return false;
    const double fromStart = std::min(gap(sides[0], 0, sides[1], 0), gap(sides[0], 0, sides[1], 1));
    const double fromEnd = std::min(gap(sides[0], 1, sides[1], 0), gap(sides[0], 1, sides[1], 1));
    // The ordering leaves the first side's direction alone, so the end nearer to the second side
    // has to become its end beforehand.
    if (fromStart < fromEnd) turn(sides[0]);
    const bool closes = MC_chain_orient_curves(sides, tolerance);
    turn(sides[1]), turn(sides[2]);
    return closes;
}

std::optional<bool> MC_turning_sense(const zq_curve* curve, const double* axis) {
    if (!curve || !curve->first) return std::nullopt;
    constexpr int kStepsInPiece = 50;
    constexpr double kStraight = 1e-6;
    bool known = false, hasBefore = false;
    // `before` is kept from piece to piece, so that a corner between two pieces adds to the sum as
    // well.
    double sum = 0, before[3] = {};
    const zq_spline* piece = curve->first;
    do {
        for (int i = 0; i <= kStepsInPiece && piece->spans > 0; ++i) {
            double tangent[3] = {};
            const double t = std::lerp(piece->start(), piece->end(), i / double{kStepsInPiece});
            if (zq_eval1_t(t, piece, tangent) != 0) continue;
            double turned[3];
            zq_V_AxB(before, tangent, turned);
            // Places where the curve isn't square to the axis add nothing, but their tangents
            // still serve as `before` for the next place.
            if (hasBefore && std::abs(zq_v_dot(tangent, axis, 3)) < ZQ_tol_parall) {
                known = true;
                sum += zq_v_dot(turned, axis, 3);
            }
            zq_V_copy(tangent, before, 3);
            hasBefore = true;
        }
    } while ((piece = piece->next) && piece != curve->first);
    if (!known) return std::nullopt;
    return sum > kStraight;
}
